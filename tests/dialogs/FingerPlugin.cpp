// A camera and a fingerprint sensor for tests. Each capture does what the next character of the
// variable FINGERS says: a digit is its result, "w" waits until it is cancelled, and "h" hangs for
// a minute. There is no camera with the variable WITHOUT_CAMERA.
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <string>

#define EXPORT extern "C" __attribute__((visibility("default")))

namespace {

constexpr unsigned kSensor = 2;
constexpr int kFailed = 1;
constexpr int kCancelled = 3;

std::atomic<bool> g_isCancelled{false};

} // namespace

struct Info {
    char* name;
    char* manufacturer;
    unsigned numbers[4];
};

EXPORT int VBioFree(void* memory) {
    std::free(memory);
    return 0;
}

EXPORT int VBioEnumUnits(unsigned** units, unsigned* count) {
    *count = std::getenv("WITHOUT_CAMERA") != nullptr ? 1 : 2;
    *units = static_cast<unsigned*>(std::malloc(2 * sizeof(unsigned)));
    (*units)[0] = kSensor + 1;
    (*units)[*count - 1] = kSensor;
    return 0;
}

EXPORT int VBioGetInfo(unsigned unit, Info* info) {
    *info = {strdup(unit == kSensor ? "2 fingers" : "3 faces"), nullptr, {}};
    return 0;
}

EXPORT int VBioConnect(unsigned unit, unsigned, long, long) {
    g_isCancelled = false;
    return unit == kSensor ? 0 : kFailed;
}

EXPORT int VBioDisconnect(unsigned) {
    return 0;
}

EXPORT int VBioCancel(unsigned) {
    g_isCancelled = true;
    return 0;
}

EXPORT int VBioSensorCaptureSample(unsigned, unsigned, unsigned, unsigned char** sample,
                                   unsigned* length, unsigned*) {
    const std::string script = std::getenv("FINGERS");
    setenv("FINGERS", script.substr(1).c_str(), 1);
    if (script[0] == 'h')
        sleep(60);
    while (script[0] == 'w' && !g_isCancelled)
        usleep(1000);
    if (script[0] > '9')
        return kCancelled;
    if (*length == 0) // any length will do
        *length = 8;
    *sample = static_cast<unsigned char*>(std::malloc(*length));
    std::memset(*sample, 'F', *length);
    return script[0] - '0';
}

EXPORT int VBioExtractSample(unsigned, unsigned, unsigned, unsigned char*, unsigned, unsigned,
                             unsigned char**, unsigned*, unsigned*) {
    return kFailed;
}
