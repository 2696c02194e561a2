// What an IAS card tells about itself and its objects, as ISO 7816-15 describes it.
#pragma once

#include "IasCard.h"

#include <cstdint>
#include <initializer_list>
#include <string>

namespace test {

// The objects are the keys and the PIN of IasCard::Issued, and others that go with them. All can
// read the files; changing one needs the PIN, as creating one does. Only the files with the value
// of an object can be deleted. There are three security environments: for the PIN, for the
// unblocking PIN, and for either. The records themselves stand in CardInformation.cpp.
struct CardInformation {
    // What a file has behind its last record.
    std::uint8_t filler = 0x00;
    // The lists of certificates and of data containers lie in one file, kCertificates. The object
    // directory tells the window of each.
    bool hasSharedFile = false;
    // No two cards have the same; 8 bytes.
    Bytes serialNumber = {1, 2, 3, 4, 5, 6, 7, 8};
    // The PIN that can be had for a session; 0 for none. See also SymmetricAuthentication.
    std::uint8_t sessionPin = 0;
    // The user's PIN is filled up to 8 bytes with ff.
    bool hasPaddedPin = false;
    // He has changed it since he got the card.
    bool hasChangedPin = true;
    // What the card tells of itself and its objects stays as it is.
    bool isReadOnly = false;
    // The RSA key wants the PIN for each signature.
    bool asksEachTime = false;
    // Programs may read the public halves of the private keys only after the PIN.
    bool hidesPublicHalves = false;
    // A further RSA key, "Signature key", that wants a PIN of its own for each signature.
    bool hasSignaturePin = false;
    static constexpr std::uint8_t kSignaturePin = 4; // "567890"
    static constexpr std::uint8_t kSignatureKey = 5;
    // It is unblocked by the administrator's key, and not by kUnblockingPin.
    bool isUnblockedByKey = false;
    // How the security environments name the key of terminals that open channels, as a data object:
    // "830101" for a symmetric key. Without it there is none for which a condition could ask.
    Bytes terminalKey = {};
    // The entries that tell terminals how to open a channel, one behind the other. Without any
    // there is no file for them.
    Bytes deviceAuthentication = {};

    // What writing kLastUpdate takes. With a channel that is what reading takes, too.
    enum class LastUpdate { Pin, Impossible, PinAndChannel };
    LastUpdate lastUpdate = LastUpdate::Pin;

    // Another application, in 5016, with two key pairs and their certificates, and kSecondPin. Its
    // files, keys and environments have the names of the first one's.
    bool hasSecondApplication = false;
    static constexpr const char* kSecondApplication = "e828bd080f025345434f4e44";
    static constexpr std::uint8_t kSecondPin = 3; // "4321"
    // It takes the first one's PIN instead, which both list.
    bool hasCommonPin = false;

    // Puts everything on a card that IasCard::Issued has made.
    void PutOn(IasCard& card) const;

    static constexpr const char* kSerialNumber = "0001";
    static constexpr const char* kLastUpdate = "0002";
    static constexpr const char* kDeviceAuthentication = "0003";
    static constexpr const char* kApplications = "2f00";
    static constexpr const char* kObjectDirectory = "50155031";
    static constexpr const char* kCardInfo = "50155032";
    static constexpr const char* kKeyContainers = "50155034";
    static constexpr const char* kPrivateKeys = "50154404";
    static constexpr const char* kPublicKeys = "50154405";
    static constexpr const char* kSecretKeys = "50154406";
    static constexpr const char* kCertificates = "50154407";
    static constexpr const char* kDataContainers = "50154408";
    static constexpr const char* kAuthentication = "50154409";
    static constexpr const char* kRsaCertificate = "5015b001";
    static constexpr const char* kEcCertificate = "5015b002";
    static constexpr const char* kPublicData = "5015b101";
    static constexpr const char* kPrivateData = "5015b102"; // needs the PIN to be read, too

    // What device authentication takes for the card's serial number; not the one in kSerialNumber.
    static constexpr const char* kChipNumber = "1112131415161718";

    static constexpr std::uint8_t kUnblockingPin = 2; // "12345678"

private:
    void PutChipOn(IasCard& card) const;
    void PutSecondOn(IasCard& card) const;
    void PutSignatureKeyOn(IasCard& card) const;
    Bytes Filled(Bytes records, std::size_t size) const;
    Bytes Environment(std::initializer_list<std::uint8_t> pins) const;
};

} // namespace test
