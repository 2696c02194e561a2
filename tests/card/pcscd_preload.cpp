// Loaded into the test's PC/SC service, to which the test then speaks on standard input:
// '.' - a card was moved: look now, not up to 400 ms later;
// '+' and '-' - a reader is plugged in or out. It hides the machine's own USB devices and drivers.
#include <dirent.h>
#include <dlfcn.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <string>

namespace {

struct Device {
    const char* action;
};
Device g_plugged = {"add"};
Device g_unplugged = {"remove"};

// Stands for every object that the service only passes on.
int g_object;

std::atomic<int> g_wantedLooks{0};

template <typename Function>
Function* Original(Function*, const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

// The place of the test's driver for a path among the drivers of USB readers.
std::string Moved(const std::string& path) {
    const std::string drivers = "/usr/lib/pcsc/drivers";
    if (path != drivers && path.rfind(drivers + "/reader.bundle/", 0) != 0)
        return path;
    return USB_DRIVERS + path.substr(drivers.size());
}

} // namespace

#define EXPORT extern "C" __attribute__((visibility("default")))

// The service sleeps between two looks at a reader.
EXPORT int nanosleep(const timespec* time, timespec*) {
    static thread_local int looks = 0;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(time->tv_sec) +
                     std::chrono::nanoseconds(time->tv_nsec);
    const timespec slice = {0, 2'000'000};
    while (looks == g_wantedLooks && std::chrono::steady_clock::now() < end)
        clock_nanosleep(CLOCK_MONOTONIC, 0, &slice, nullptr);
    looks = g_wantedLooks;
    return 0;
}

EXPORT DIR* opendir(const char* path) {
    return Original(opendir, "opendir")(Moved(path).c_str());
}
EXPORT FILE* fopen(const char* path, const char* mode) {
    return Original(fopen, "fopen")(Moved(path).c_str(), mode);
}
EXPORT FILE* fopen64(const char* path, const char* mode) {
    return Original(fopen64, "fopen64")(Moved(path).c_str(), mode);
}
EXPORT void* dlopen(const char* path, int mode) {
    if (path != nullptr && std::strcmp(path, "/usr/lib/pcsc/drivers/serial/libifdvpcd.so") == 0)
        path = USB_DRIVERS "/libvirtual_reader.so";
    return Original(dlopen, "dlopen")(path != nullptr ? Moved(path).c_str() : nullptr, mode);
}

EXPORT void* udev_new() {
    return &g_object;
}
EXPORT void* udev_unref(void*) {
    return nullptr;
}

// No device is there when the service starts.
EXPORT void* udev_enumerate_new(void*) {
    return &g_object;
}
EXPORT int udev_enumerate_add_match_subsystem(void*, const char*) {
    return 0;
}
EXPORT int udev_enumerate_scan_devices(void*) {
    return 0;
}
EXPORT void* udev_enumerate_get_list_entry(void*) {
    return nullptr;
}
EXPORT void* udev_enumerate_unref(void*) {
    return nullptr;
}

EXPORT void* udev_monitor_new_from_netlink(void*, const char*) {
    return &g_object;
}
EXPORT int udev_monitor_filter_add_match_subsystem_devtype(void*, const char*, const char*) {
    return 0;
}
EXPORT int udev_monitor_enable_receiving(void*) {
    return 0;
}
EXPORT int udev_monitor_get_fd(void*) {
    return STDIN_FILENO;
}
EXPORT void* udev_monitor_unref(void*) {
    return nullptr;
}
EXPORT Device* udev_monitor_receive_device(void*) {
    char change;
    if (read(STDIN_FILENO, &change, 1) != 1)
        return nullptr;
    if (change != '.')
        return change == '+' ? &g_plugged : &g_unplugged;
    ++g_wantedLooks;
    return nullptr;
}

EXPORT Device* udev_device_get_parent_with_subsystem_devtype(Device* device, const char*,
                                                             const char*) {
    return device;
}
EXPORT Device* udev_device_unref(Device*) {
    return nullptr;
}
EXPORT const char* udev_device_get_action(Device* device) {
    return device->action;
}
EXPORT const char* udev_device_get_devnode(Device*) {
    return "/dev/null";
}
EXPORT const char* udev_device_get_sysname(Device*) {
    return "reader";
}
EXPORT const char* udev_device_get_property_value(Device*, const char*) {
    return nullptr;
}
EXPORT const char* udev_device_get_sysattr_value(Device*, const char* name) {
    constexpr const char* kValues[][2] = {
        {"idVendor", "1209"}, {"idProduct", "0001"}, {"bInterfaceNumber", "00"}};
    for (const auto& [key, value] : kValues)
        if (std::strcmp(name, key) == 0)
            return value;
    return nullptr;
}
