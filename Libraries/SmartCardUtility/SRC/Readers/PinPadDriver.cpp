/*
 * Loads the driver library of a PIN pad for a single question, lets its entry point fill a block
 * of bytes and reads the limits for PINs out of that block. A missing library, a missing entry
 * point or an unexpected result all end as no value.
 */
#include "SmartCardUtility/SRC/Readers/PinPadDriver.h"

#include "Platform/dyn.h"

#include <cstdint>
#include <cstring>

namespace SCU {

namespace {

constexpr char kLibrary[] = "VexPPM.dll";
constexpr char kEntry[] = "PPCRead2";

using Read = std::uint16_t (*)(void* block, long, const char* kind, const char* which);

struct Library {
    // Runs on each way out of PinPadDriverLengths, also when the library was loaded but lacks the
    // entry point.
    ~Library() {
        if (handle != nullptr)
            SYS_dyn_CloseLibrary(&handle);
    }
    void* handle = nullptr;
};

std::uint16_t NumberAt(const unsigned char* bytes) {
    std::uint16_t number;
    std::memcpy(&number, bytes, sizeof number);
    return number;
}

} // namespace

std::optional<PinLengths> PinPadDriverLengths(bool isAdministrators) {
    constexpr int kLimitsAt = 260; // whether there are any, the shortest and the longest
    constexpr int kAlsoRead = 2;
    Library library;
    void* entry = nullptr;
    if (SYS_dyn_LoadLibrary(&library.handle, kLibrary) != 0 ||
        SYS_dyn_GetAddress(&library.handle, &entry, kEntry) != 0)
        return std::nullopt;

    unsigned char block[4096] = {}; // it has no stated size
    const int result = reinterpret_cast<Read>(entry)(block, 0, isAdministrators ? "0" : "1",
                                                     isAdministrators ? "9" : "8");
    const unsigned char* const limits = block + kLimitsAt;
    if (result != 0 && result != kAlsoRead)
        return std::nullopt;
    // With 1, 4 and 8 stored from byte 260 on, the result is {4, 8}; a leading 0 gives {0, 0},
    // whatever follows.
    return NumberAt(limits) == 0 ? PinLengths{0, 0}
                                 : PinLengths{NumberAt(limits + 2), NumberAt(limits + 4)};
}

} // namespace SCU
