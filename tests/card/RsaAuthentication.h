// The card's side of device authentication with RSA: card and terminal agree on a secret and sign
// it, the terminal with a key that has a card-verifiable certificate.
#pragma once

#include "CardKeys.h"
#include "Handshake.h"

#include <openssl/evp.h>

#include <cstdint>
#include <map>
#include <optional>
#include <string>

namespace test {

class IasCard;

// With version 2 the channel opens when the terminal has proven itself, before with the key
// agreement; what follows must come through it. The last command, INTERNAL AUTHENTICATE, sets the
// channel's counter anew.
class RsaAuthentication : public Handshake {
public:
    // The references are those that commands name the keys with.
    struct Profile {
        Bytes serialNumber; // of the card, 8 bytes
        Key cardKey;
        Key issuer;      // of the terminals' certificates; its public part is enough
        int version = 2; // of the cards' generation: 0, 1 or 2
        // The group of the key agreement, as OpenSSL calls it: "dh_1024_160" has a prime of 1024
        // bits, "dh_2048_256" and "modp_2048" have 2048. With version 2 the longer ones go with
        // AES, the other with triple DES.
        std::string group = "dh_1024_160";
        SecureChannel::Cipher cipher = SecureChannel::Cipher::TripleDes; // of versions 0 and 1
        std::uint8_t agreementReference = 1;
        std::uint8_t issuerReference = 2;
        std::uint8_t cardReference = 3;
    };

    enum class Fault {
        None,
        ShortSecret,    // the first secret has a leading zero, so that both sides need new keys
        StaleChallenge, // the card signs another challenge than the terminal's
        WrongSignature,
        ShortAnswer, // a signature without the serial number
    };

    // Throws std::invalid_argument for a group that there isn't.
    explicit RsaAuthentication(const Profile& profile);

    void Misbehave(Fault fault) { m_fault = fault; }

    // The data objects in which terminals read the group, "a603830101", and the card's public key,
    // "a403830103".
    void Publish(IasCard& card) const;

    void Reset() override { m_run = {}; }
    std::optional<FileCard::Answer> Execute(const FileCard::Command& command) override;

private:
    struct Group {
        Bytes p;
        Bytes q;
        Bytes g;
    };
    struct Verifier {
        Key key;
        const EVP_MD* digest = nullptr;
    };
    // What the terminal has reached; each part needs the ones before.
    struct Run {
        Bytes terminalPublic; // numbers as they were sent
        Bytes cardPublic;
        Bytes secret;
        Verifier issuer;                    // of the next certificate
        std::map<Bytes, Verifier> verified; // by the names in the certificates
        Verifier terminal;
        Bytes terminalNumber;
        Bytes challenge;
        bool hasOpenedChannel = false;
        bool isTerminalProven = false;
        bool hasChosenCardKey = false;
    };

    bool IsVersion2() const { return m_profile.version == 2; }
    std::optional<FileCard::Answer> Choose(const FileCard::Command& command);
    std::optional<FileCard::Answer> ChooseAgreement(const Bytes& data);
    std::optional<FileCard::Answer> ChooseIssuer(const Bytes& data);
    std::optional<FileCard::Answer> ChooseTerminal(const Bytes& data);
    std::optional<FileCard::Answer> ChooseCardKey(const Bytes& data);
    FileCard::Answer Agree(std::uint8_t ins, unsigned place);
    FileCard::Answer VerifyCertificate(const Bytes& data);
    FileCard::Answer GiveChallenge(std::size_t length);
    FileCard::Answer VerifyTerminal(const Bytes& data);
    FileCard::Answer ProveCard(const Bytes& terminalChallenge);
    Cipher CipherOfChannel() const;
    void OpenChannel(const Bytes& counter);

    const Profile m_profile;
    Group m_group;
    Fault m_fault = Fault::None;
    Run m_run;
};

// A certificate in the two forms that terminals keep: what they read of it, and what they send to
// the card. Both are templates 7f21.
struct RsaCertificate {
    Bytes fields;
    Bytes sent;
};

// Whoever a certificate is for, or has signed it.
struct RsaHolder {
    Key key;
    Bytes number;         // 8 bytes; the one of a terminal is its serial number
    const EVP_MD* digest; // of its signatures: SHA-1 or SHA-256
};

// Throws std::invalid_argument when the issuer's key is longer than the holder's. The issuer of a
// chain's first certificate has the key that the card knows.
RsaCertificate MakeRsaCertificate(const RsaHolder& holder, const RsaHolder& issuer);

} // namespace test
