// What a Kestrel card tells about itself and its objects, as PKCS #15 describes it.
#pragma once

#include "KestrelCard.h"

#include <cstddef>
#include <cstdint>
#include <string>

namespace test {

// The objects are the keys and the PINs of KestrelCard::Issued, and others that go with them. All
// can read the public ones; what is private needs the PIN. Changes come through the channel.
struct P15Information {
    // No two cards have the same; 8 bytes.
    Bytes serialNumber = {1, 2, 3, 4, 5, 6, 7, 8};
    // A further RSA key, "Consent key", that wants the user's consent for each signature.
    bool hasConsentKey = false;
    static constexpr std::uint8_t kConsentKey = 3;
    // The user can log in with his left index finger, of which sensors give 8 bytes 'F'. His PIN is
    // that of all applications.
    bool hasFinger = false;
    static constexpr std::uint8_t kFinger = 10;
    // The user has changed the PIN since he got the card.
    bool hasChangedPin = true;
    // Whether commands with that PIN come through the channel, and are enciphered there.
    enum class Protection { None, Mac, Encryption } pinProtection = Protection::None;
    // How many applications the card lists. All have the same files.
    int applications = 1;
    // How long the file with the card's information is; 0: as long as that is now.
    std::size_t cardInfoSize = 256;

    // Puts everything on a card that KestrelCard::Issued has made.
    void PutOn(KestrelCard& card) const;

    // "1234" is the user's PIN, and "12345678" the administrator's, each filled up with ff.
    static constexpr std::size_t kPinLength = 8;

    static constexpr const char* kApplications = "2f00";
    static constexpr const char* kObjectDirectory = "50155031";
    static constexpr const char* kCardInfo = "50155032";
    static constexpr const char* kUnusedSpace = "50155033";
    static constexpr const char* kKeyContainers = "50155034";
    static constexpr const char* kPrivateKeys = "50154411";
    static constexpr const char* kPublicKeys = "50154412";
    static constexpr const char* kCertificates = "50154413";
    static constexpr const char* kPublicData = "50154414"; // lists, as the others
    static constexpr const char* kPrivateData = "50154415";
    static constexpr const char* kAuthentication = "50154416";
    static constexpr const char* kPublicValues = "50154301";
    static constexpr const char* kPrivateValues = "50154302";
};

// The certificate on the card for its key "Signing key".
Bytes P15Certificate();

} // namespace test
