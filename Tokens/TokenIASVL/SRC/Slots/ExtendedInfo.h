// Records of this system's own that programs read with C_VEX_GetSpecificParam. Each is zero before
// it is filled in.
#pragma once

#include <p11-kit/pkcs11.h>

#include <cstddef>
#include <cstdint>

namespace TokenIAS {

// How PINs are entered, as flags of 0 and 1. "Securely" is on the reader's keys or on a pad in a
// window.
struct CK_SECURE_PIN_INFO {
    CK_BYTE userLogin; // the user's PIN can be entered securely
    CK_BYTE administratorLogin;
    CK_BYTE reserved1;
    CK_BYTE userChange;
    CK_BYTE administratorChange;
    CK_BYTE reserved2;
    CK_BYTE unblocking;
    CK_BYTE finger;     // the user can show a finger, and there is a sensor
    CK_BYTE otherBio;   // the same for what isn't a finger
    CK_BYTE screenPad;  // the user's PIN is entered on a pad in a window
    CK_BYTE onlyFinger; // the user has no PIN
};
static_assert(sizeof(CK_SECURE_PIN_INFO) == 11);

struct CK_KEY_EXT_INFO {
    CK_ULONG ulKeySize;
    CK_BYTE bSign;
    CK_BYTE bDecrypt;
    CK_BYTE bKeyCode; // kind, and whether it wants the PIN each time
    CK_BYTE bKeyBits; // 1 always, 2 there is a key, 4 nobody may change it
    CK_BYTE reserved[4];
};

struct CK_TOKEN_EXT_INFO {
    static constexpr std::size_t kMaxKeys = 32;

    CK_BYTE bHeader;
    CK_BYTE bKeyFlags;
    CK_BYTE bPinPadding;
    CK_BYTE bPinEntry;
    CK_BYTE reserved[4];
    CK_ULONG ulReserved[3];
    CK_ULONG ulKeyCount;
    CK_KEY_EXT_INFO keys[kMaxKeys];
};
static_assert(sizeof(CK_KEY_EXT_INFO) == 16 && sizeof(CK_TOKEN_EXT_INFO) == 552 &&
              offsetof(CK_TOKEN_EXT_INFO, keys) == 40);

} // namespace TokenIAS
