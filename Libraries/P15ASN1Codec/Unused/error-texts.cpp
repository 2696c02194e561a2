/*
 * Turns an error number into a constant text. Each range of numbers has an array, in which a
 * text's place is the number's distance from the range's base, and kGroups ties bases to arrays.
 * cc_strerror drops the sign, picks the group and looks up the place; whatever falls outside gets
 * the unknown text.
 */
#include "P15ASN1Codec/Unused/error-texts.h"

#include <array>
#include <cstddef>

namespace {

const char* const kUnknownError = "Unknown error";

// The order is part of the meaning: "Slot not found" stands at place 2 and so belongs to 1102. A
// text put in the middle would shift all that follow, so new ones go at the end. The array's size
// follows from the texts.
const std::array kReaderErrors{
    "Generic reader error",
    "No readers found",
    "Slot not found",
    "Slot already connected",
    "Card not present",
    "Card removed",
    "Card reset",
    "Transmit failed",
    "Timed out while waiting for user input",
    "Input operation cancelled by user",
    "The two PINs did not match",
    "Message too long (keypad)",
    "Timeout while waiting for event from card reader",
    "Unresponsive card (correctly inserted?)",
    "Reader detached (hotplug device?)",
    "Reader reattached (hotplug device?)",
};

// Counted from 1200, so "Not allowed" at place 9 is 1209.
const std::array kCardErrors{
    "Card command failed",
    "File not found",
    "Record not found",
    "Unsupported CLA byte in APDU",
    "Unsupported INS byte in APDU",
    "Incorrect parameters in APDU",
    "Wrong length",
    "Card memory failure",
    "Card does not support the requested operation",
    "Not allowed",
    "Card is invalid or cannot be handled",
    "Security status not satisfied",
    "Authentication method blocked",
    "Unknown data received from card",
    "PIN code or key incorrect",
    "File already exists",
    "Data object not found",
};

// Counted from 1300: "Buffer too small" is 1303.
const std::array kArgumentErrors{
    "Invalid arguments", "Command too short",  "Command too long",
    "Buffer too small",  "Invalid PIN length", "Invalid data",
};

const std::array kCodecErrors{
    "Internal error",
    "Invalid ASN.1 object",
    "Required ASN.1 object not found",
    "Premature end of ASN.1 stream",
    "Out of memory",
    "Object not valid",
    "Object not found",
    "Requested object not found",
    "Not supported",
    "Passphrase required",
    "The key is extractable",
    "Decryption failed",
    "Wrong padding",
    "Unsupported card",
    "Unable to load external module",
};

// Counted from 1500, up to 1510 for "File too small".
const std::array kProfileErrors{
    "Generic PKCS #15 initialization error",
    "Syntax error",
    "Inconsistent or incomplete pkcs15 profile",
    "Key length/algorithm not supported by card",
    "No default (transport) key available",
    "The PKCS#15 Key/certificate ID specified is not unique",
    "Unable to load key and certificate(s) from file",
    "Object is not compatible with intended use",
    "File template not found",
    "Invalid PIN reference",
    "File too small",
};

// 1900 itself has the unknown text; it fills place 0 so that the next one lands on 1901.
const std::array kGeneralErrors{
    kUnknownError,
    "PKCS#15 compatible smart card not found",
};

struct ErrorGroup {
    unsigned base;
    const char* const* texts;
    std::size_t count;
};

// The bases must fall from top to bottom, since the first one that isn't above the number is
// taken. If 1100 came first, 1404 would end up there at place 304 and be unknown instead of "Out
// of memory".
const ErrorGroup kGroups[] = {
    {1900, kGeneralErrors.data(), kGeneralErrors.size()},
    {1500, kProfileErrors.data(), kProfileErrors.size()},
    {1400, kCodecErrors.data(), kCodecErrors.size()},
    {1300, kArgumentErrors.data(), kArgumentErrors.size()},
    {1200, kCardErrors.data(), kCardErrors.size()},
    {1100, kReaderErrors.data(), kReaderErrors.size()},
};

} // namespace

const char* cc_strerror(int code) {
    // Negating as unsigned also works for the lowest int, whose positive value doesn't fit an int.
    // -1404 becomes 1404.
    const unsigned number =
        code < 0 ? 0u - static_cast<unsigned>(code) : static_cast<unsigned>(code);
    for (const ErrorGroup& group : kGroups) {
        if (number < group.base)
            continue;
        const unsigned index = number - group.base;
        // A number in the gap between two groups stops here: 1116 gives place 16 of the 16 reader
        // texts, one past the last. Numbers below 1100, 0 among them, match no group and leave the
        // loop.
        return index < group.count ? group.texts[index] : kUnknownError;
    }
    return kUnknownError;
}
