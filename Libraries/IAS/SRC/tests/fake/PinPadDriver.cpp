// Stands in for the driver of a PIN pad, which takes PINs of 5 to 7 digits.
#include <cstdint>
#include <cstring>
#include <string_view>

extern "C" __attribute__((visibility("default"))) std::uint16_t
PPCRead2(void* block, long, const char* kind, const char* which) {
    if (std::string_view(kind) != "1" || std::string_view(which) != "8")
        return 1;
    const std::uint16_t limits[] = {1, 5, 7};
    std::memcpy(static_cast<char*>(block) + 260, limits, sizeof limits);
    return 2;
}
