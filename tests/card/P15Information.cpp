/*
 * Fills a card with PKCS #15 lists and with the keys, PINs and values that they describe. Small
 * helpers build text such as 30(04(...)), tags in hex with their contents in brackets, which Der
 * turns into bytes. PutOn joins these texts to lists, writes each to a file of fixed size, then
 * sets access rules, PINs and keys. References, offsets and lengths appear both in a list and in
 * what is stored, so a change to one needs the same change to the other.
 */
#include "P15Information.h"

#include "Der.h"
#include "Tlv.h"

#include <stdexcept>

namespace test {

namespace {

constexpr std::size_t kListSize = 1500;
constexpr std::size_t kValuesSize = 8192;
constexpr std::uint8_t kPadding = 0xff;

// The width counts bytes, not digits: 8186 in 2 bytes is 1ffa.
std::string Hex(std::size_t number, std::size_t width) {
    return ToHex(BigEndian(number, width));
}

std::string Path(const std::string& file) {
    return "30(04(3f00" + file + "))";
}

// A part of a file, so that several objects can share one. Offset and length have two bytes each,
// enough for 8192, which is 2000 in hex.
std::string Window(const std::string& file, std::size_t offset, std::size_t length) {
    return "30(04(3f00" + file + ") 02(" + Hex(offset, 2) + ") 80(" + Hex(length, 2) + "))";
}

// ---- What the entries have in common ----

constexpr const char* kPublic = "03(0640)"; // who logs in can change it, as also the next one
constexpr const char* kPrivate = "03(06c0) 04(01)";

std::string Common(const std::string& label, const std::string& flags) {
    return "30(0c('" + label + "') " + flags + ")";
}

// The 0800 is the length of the modulus, 2048 bits, so keys listed here must have that size.
std::string RsaKey(const std::string& common, const std::string& attributes) {
    return "30(" + common + "30(" + attributes + ") a1(30(" + Path("5015") + "02(0800))))";
}

// ---- Keys: their identifiers are 45, 46 ... ----

struct KeyPair {
    const char* label;
    std::uint8_t reference;

    // The consent key has reference 3, so its identifier is 44 + 3 = 47.
    std::string Id() const { return "04(" + Hex(0x44U + reference, 1) + ")"; }
    std::string Reference() const { return "02(" + Hex(reference, 1) + ")"; }
};
constexpr KeyPair kSigning = {"Signing key", KestrelCard::kRsaKey};
constexpr KeyPair kConsent = {"Consent key", P15Information::kConsentKey};
constexpr KeyPair kEmptyPlace = {"", KestrelCard::kEmptyKey};

std::string PrivateKey(const KeyPair& key) {
    // Such a key is listed for signing only, and with a user consent of 1: a PIN entry serves for
    // one use.
    const bool needsConsent = key.reference == P15Information::kConsentKey;
    const char* const usage = needsConsent ? "03(0520)" : "03(0264)"; // sign; also decrypt, unwrap
    return RsaKey(Common(key.label, std::string(kPrivate) + (needsConsent ? "02(01)" : "")),
                  key.Id() + usage + "03(04b0)" + key.Reference());
}

std::string PublicKey(const KeyPair& key) {
    return RsaKey(Common(key.label, kPublic), key.Id() + "03(0102)" + key.Reference());
}

// ---- PINs ----

std::string Pin(const char* label, const char* id, std::uint8_t reference, const std::string& flags,
                std::size_t least) {
    return "30(30(0c('" + std::string(label) + "') 03(0640)) 30(04(" + id + ")) a1(30(03(" + flags +
           ") 0a(01) 02(" + Hex(least, 1) + ") 02(08) 02(08) 80(00" + Hex(reference, 1) +
           ") 04(ff))))";
}

// "1234" becomes 31 32 33 34 ff ff ff ff. Anything longer than 8 would be cut.
std::string Padded(std::string pin) {
    pin.resize(P15Information::kPinLength, static_cast<char>(kPadding));
    return pin;
}

} // namespace

// The 0x45 has to equal kSigning.Id(), by which the list of certificates ties this one to its key.
Bytes P15Certificate() {
    return DerOf(NewCertificate("Holder of the signing key", 0x45, TestRsaKey()));
}

void P15Information::PutOn(KestrelCard& card) const {
    // Checks the size first, because resize would cut longer content silently. Shorter content is
    // followed by zeros up to the file's size.
    const auto add = [&card](const char* path, Bytes content, std::size_t size) {
        if (content.size() > size)
            throw std::length_error("no room for the entries");
        content.resize(size);
        card.AddFile(path, content);
        card.DemandChannelForChanges(path);
    };
    const auto addList = [&](const char* path, const std::string& entries) {
        add(path, Der(entries), kListSize);
    };

    // Used below for the PIN's entry, the private files and the keys alike; they must name the
    // same PIN.
    const std::uint8_t pin = hasFinger ? KestrelCard::kCommonPin : KestrelCard::kPin;
    std::string list;
    // The number is the last byte of the application's identifier: with two applications they end
    // in 00 and 01.
    for (int i = 0; i < applications; ++i)
        list += "61(4f(" + KestrelCard::Applet() + Hex(static_cast<std::size_t>(i), 1) +
                ") 50('Test') 51(3f005015))";
    card.SetSerialNumber(serialNumber);
    addList(kApplications, list);
    addList(kObjectDirectory, "a0(" + Path(kPrivateKeys) + ") a1(" + Path(kPublicKeys) + ") a4(" +
                                  Path(kCertificates) + ") a7(" + Path(kPublicData) + ") a7(" +
                                  Path(kPrivateData) + ") a8(" + Path(kAuthentication) + ")");
    const Bytes info = Der("30(02(00) 04(" + ToHex(serialNumber) +
                           ") 0c('Test maker') 80('Test card')"
                           "03(0560) 30(30(02(01))) a5('20240229120000Z') 13('en'))");
    add(kCardInfo, info, cardInfoSize != 0 ? cardInfoSize : info.size());

    addList(kPrivateKeys, PrivateKey(kSigning) + (hasConsentKey ? PrivateKey(kConsent) : ""));
    addList(kPublicKeys, PublicKey(kSigning) + (hasConsentKey ? PublicKey(kConsent) : ""));
    addList(kKeyContainers, PrivateKey(kSigning) + PrivateKey(kEmptyPlace) +
                                (hasConsentKey ? PrivateKey(kConsent) : ""));
    // In the order of Protection's values, which serve as the index. A changed PIN with Encryption
    // gets the flags 050c20; an unchanged one gets 050420, without the bit for an initialized PIN.
    const char* const protections[] = {"00", "40", "20"};
    addList(kAuthentication,
            Pin("User PIN", "01", pin,
                std::string(hasChangedPin ? "050c" : "0504") +
                    protections[static_cast<int>(pinProtection)],
                4) +
                Pin("Administrator PIN", "02", KestrelCard::kAdministratorPin, "000f", 8));

    const Bytes certificate = P15Certificate();
    const Bytes publicData = {'p', 'u', 'b', 'l', 'i', 'c'};
    const Bytes privateData = {'s', 'e', 'c', 'r', 'e', 't'};
    // The public data follow the certificate directly. With a certificate of 800 bytes they start
    // at 800, and the free space at 806 with 7386 bytes.
    const std::size_t used = certificate.size() + publicData.size();
    addList(kCertificates, "30(" + Common("Signing certificate", kPublic) + "30(" + kSigning.Id() +
                               ") a1(30(" + Window(kPublicValues, 0, certificate.size()) + ")))");
    addList(kPublicData, "30(" + Common("Public data", kPublic) + "30(0c('Test')) a1(" +
                             Window(kPublicValues, certificate.size(), publicData.size()) + "))");
    addList(kPrivateData, "30(" + Common("Private data", kPrivate) + "30(0c('Test')) a1(" +
                              Window(kPrivateValues, 0, privateData.size()) + "))");
    // The six private bytes leave a window with offset 0006 and length 1ffa in their file.
    addList(kUnusedSpace,
            "30(" + Window(kPublicValues, used, kValuesSize - used) + ") 30(" +
                Window(kPrivateValues, privateData.size(), kValuesSize - privateData.size()) +
                "04(81)) 30(30(04()) 04(81) 02(02))");
    add(kPublicValues, Joined({certificate, publicData}), kValuesSize);
    add(kPrivateValues, privateData, kValuesSize);
    // The list needs the PIN as well as the values, so labels of private objects aren't readable
    // before login.
    for (const char* file : {kPrivateData, kPrivateValues})
        card.Protect(file, pin);

    card.SetPin(pin, Padded("1234"), Padded("12345678"));
    card.SetPin(KestrelCard::kAdministratorPin, Padded("12345678"), Padded("12345678"));
    if (hasFinger) {
        card.AddKey(KestrelCard::kRsaKey, TestRsaKey(), pin);
        card.SetData("a003830101", FromHex("8c0403000000"));
        card.AddFinger(kFinger, Bytes(8, 'F'));
    }
    if (hasConsentKey) {
        card.AddKey(P15Information::kConsentKey, LoadKey("other-rsa.pem"), pin);
        // Makes the card itself keep what the consent entry in the key's description says.
        card.DemandPinEachTime(P15Information::kConsentKey);
    }
}

} // namespace test
