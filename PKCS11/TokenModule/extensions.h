// What programs of this system can ask and tell a card beyond PKCS#11, through libp11mux.
//
// "IAS" marks what only the module for IAS cards does, "P15" that for PKCS#15 cards. The other one
// answers CKR_FUNCTION_NOT_SUPPORTED.
#pragma once

#include <p11-kit/pkcs11.h>

#include <cstddef>

extern "C" {

// The library exports them, and lists them in this order behind the functions of
// C_GetFunctionList. They need C_Initialize, but no session. The handle of a session also stands
// for its slot.

// Reads a TokenParameter. *length is the size of the buffer, and becomes that of the value.
// CKR_BUFFER_TOO_SMALL brings the size, too: who needs it asks with a buffer and a length of 0. IAS
// leaves a length of 9999 as it is.
CK_RV C_VEX_GetSpecificParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG* length, CK_BYTE* value);

CK_RV C_VEX_SetSpecificParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG length, CK_BYTE* value);

// Does nothing. Programs may call it around other functions, which need no such lock.
CK_RV C_VEX_LockUnlock(CK_ULONG);

} // extern "C"

// With the form of the value. Numbers are in the machine's byte order, flags are bytes of 0 and 1.
// All can be read and none can be set, unless said otherwise.
enum TokenParameter : CK_ULONG {
    // ---- PINs ----

    // A flag: the user must change his PIN before he can use it. Can also be set to 1; 0 takes that
    // back with P15, and does nothing with IAS.
    TOKPARAM_PIN_TO_BE_CHANGED = 5,

    TOKPARAM_SECURE_PIN_INFO = 12, // CK_SECURE_PIN_INFO

    // How many tries are left: 4 bytes with IAS, 8 with P15. Where IAS cards take a finger instead
    // of the PIN, it's first those of what has just failed, and later the most that any has.
    TOKPARAM_USER_PIN_TRIES = 14,
    TOKPARAM_SO_PIN_TRIES = 15,
    TOKPARAM_SIGN_PIN_TRIES = 53, // IAS

    // IAS. What a new PIN must be like, in 22 bytes. The first is 1 for the card's own rules and 2
    // for what its description of the PIN says. From the third on: the tries that are left, the
    // shortest and the longest PIN, and 1 for digits only.
    TOKPARAM_USER_PIN_POLICY = 42,
    TOKPARAM_SO_PIN_POLICY = 43,
    TOKPARAM_SIGN_PIN_POLICY = 52,

    // IAS. The number of the card's rule that the last new PIN broke, in 8 bytes; empty without a
    // PIN.
    TOKPARAM_PIN_POLICY_ERROR = 44,

    // IAS. Two flags: the card has a PIN of its own for signatures, and that is in use. Can also be
    // set, to one flag: whether logins, PIN changes, tries and rules are about that PIN.
    TOKPARAM_AUX_PIN = 51,

    // ---- Fingers ----

    // Those that the user can show, and those that are blocked, from the thumb on: 5, 9, 13, 17 and
    // 21 of the right hand, 6, 10, 14, 18 and 22 of the left one. Zeros may stand at the end.
    //
    // Each is a byte with P15. With IAS the card's number for it follows, and 0x80 with such a
    // number stands before fingers that the card takes for one. If a P15 card compares none, the
    // length of the first becomes 9999.
    TOKPARAM_BIO_FINGERS = 33,
    TOKPARAM_BIO_FINGERS_BLOCKED = 35,

    TOKPARAM_BIO_LAST_FAILED = 55, // IAS. A flag: the finger that was shown last was refused

    // Can only be set, to the code that unblocks them: with IAS two digits in each byte, with P15
    // as the card takes it.
    TOKPARAM_UNBLOCK_FINGERPRINTS = 6,

    // ---- Files ----

    // Can only be set: selects a file or an application. The value begins with a byte: 0 before the
    // path of a file that is to be read afterwards, 1 before any other path, 2 before the
    // identifier of an application. Paths are two bytes for each file, from 3F00 on.
    TOKPARAM_SELECT_PATH = 46,

    // Can only be set: reads the whole file with that path; without one, the file that was selected
    // or read last.
    TOKPARAM_READ_FILE = 47,

    // What these two have found: the card's description of the file, or its content. After a
    // refusal it is the card's status, two bytes, with P15 only that of a selection.
    TOKPARAM_FILE_DATA = 45,

    // ---- The card ----

    TOKPARAM_TOKEN_EXT_INFO = 13, // CK_TOKEN_EXT_INFO

    // Can only be set, to anything. With P15 every process reads its cards anew, and the readers
    // seem empty until it is told to resume. IAS accepts both and does nothing.
    TOKPARAM_SUSPEND = 16,
    TOKPARAM_RESUME = 17,

    // P15. Can only be set, to anything: keeps other programs from the card until as many unlocks.
    TOKPARAM_LOCK = 20,
    TOKPARAM_UNLOCK = 21,

    // ---- Nobody knows any more what these say, but programs still use them ----

    TOKPARAM_ALWAYS_0 = 10,    // a byte
    TOKPARAM_ALWAYS_8 = 11,    // 8 bytes
    TOKPARAM_ALWAYS_0228 = 24, // IAS. 02 28
    TOKPARAM_ALWAYS_1 = 31,    // IAS. A byte
    TOKPARAM_IGNORED_8 = 8,    // these can only be set, to anything, and do nothing
    TOKPARAM_IGNORED_9 = 9,
    TOKPARAM_IGNORED_34 = 34, // P15
};

// How PINs can be entered, in flags. "Securely" is on the reader's keys, with IAS also on a pad in
// a window.
struct CK_SECURE_PIN_INFO {
    CK_BYTE userLogin; // the user's PIN can be entered securely
    CK_BYTE administratorLogin;
    CK_BYTE reserved1;
    CK_BYTE userChange;
    CK_BYTE administratorChange;
    CK_BYTE reserved2;
    CK_BYTE unblocking;
    CK_BYTE finger;     // the user can show a finger, and there is a sensor
    CK_BYTE otherBio;   // IAS. The same for what isn't a finger
    CK_BYTE screenPad;  // IAS. The user's PIN is entered on a pad in a window
    CK_BYTE onlyFinger; // IAS. The user has no PIN
};
static_assert(sizeof(CK_SECURE_PIN_INFO) == 11);

// A key pair, or a place for one.
struct CK_KEY_EXT_INFO {
    // "Consent" is for keys that don't decrypt, and want the PIN each time.
    enum KeyCode : CK_BYTE {
        RsaPrivate = 1,
        RsaPublic = 2,
        RsaConsent = 6,
        EcPrivate = 7,
        EcPublic = 8,
        EcConsent = 9,
    };
    enum KeyBits : CK_BYTE { IsThere = 1, HasKey = 2, IsFixed = 4 /* IAS: nobody may change it */ };

    CK_ULONG ulKeySize; // in bits
    CK_BYTE bSign;
    CK_BYTE bDecrypt; // or derives, with elliptic curves
    CK_BYTE bKeyCode;
    CK_BYTE bKeyBits;
    CK_BYTE reserved[4];
};

struct CK_TOKEN_EXT_INFO {
    static constexpr std::size_t kMaxKeys = 32;
    enum KeyFlags : CK_BYTE { Always = 0x20, HasConsentKey = 1 };

    CK_BYTE bHeader; // IAS: 0xFF
    CK_BYTE bKeyFlags;
    CK_BYTE bPinPadding; // IAS. Of the user's PIN: 0 for 00, 1 for FF, 0x0F none, 0xFF unknown
    CK_BYTE bPinEntry;   // IAS. 1 if it can be entered securely, 0 if not, 0xFF without a PIN
    CK_BYTE reserved[4];
    CK_ULONG ulReserved[3]; // IAS: CK_UNAVAILABLE_INFORMATION
    CK_ULONG ulKeyCount;
    CK_KEY_EXT_INFO keys[kMaxKeys];
};
static_assert(sizeof(CK_KEY_EXT_INFO) == 16 && sizeof(CK_TOKEN_EXT_INFO) == 552 &&
              offsetof(CK_TOKEN_EXT_INFO, keys) == 40);

// Attributes of private keys.

// Whether the key wants the PIN each time. CKA_ALWAYS_AUTHENTICATE may be false all the same: then
// the program needn't see to it.
constexpr CK_ATTRIBUTE_TYPE CKA_VC = CKA_VENDOR_DEFINED | 3;

// The pair's public point, for elliptic curves: 04, x, y.
constexpr CK_ATTRIBUTE_TYPE CKA_PUK_EC_POINT = CKA_VENDOR_DEFINED | 4;
