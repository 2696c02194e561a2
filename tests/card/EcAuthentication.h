// The card's side of device authentication on elliptic curves: card and terminal prove who they
// are, the terminal with a card-verifiable certificate.
#pragma once

#include "CardKeys.h"
#include "Handshake.h"

#include <cstdint>
#include <optional>
#include <string>

namespace test {

class IasCard;

// The channel opens with the key agreement, and what follows must come through it. The last
// command, INTERNAL AUTHENTICATE, sets the channel's counter anew.
class EcAuthentication : public Handshake {
public:
    // The references are those that commands name the keys with.
    struct Profile {
        Bytes serialNumber; // of the card, 8 bytes
        Key cardKey;
        Key issuer; // of the terminals' certificates; its public part is enough
        std::string agreementCurve = "P-256";
        std::uint8_t agreementReference = 1;
        std::uint8_t issuerReference = 2;
        std::uint8_t cardReference = 3;
        SecureChannel::Dialect dialect = SecureChannel::kVersion2Aes;
    };

    enum class Fault { None, KeyOffCurve, OtherSerialNumber, WrongSignature };

    explicit EcAuthentication(const Profile& profile) : m_profile(profile) {}

    void Misbehave(Fault fault) { m_fault = fault; }

    // The data objects in which terminals read the curve, "a603830101", and the card's public key,
    // "a403830103".
    void Publish(IasCard& card) const;

    void Reset() override { m_run = {}; }
    std::optional<FileCard::Answer> Execute(const FileCard::Command& command) override;

private:
    // What the terminal has reached; each part needs the ones before.
    struct Run {
        bool hasChosenAgreement = false;
        Bytes terminalX;
        Bytes cardX;
        Bytes secret; // while not empty, the channel is this run's
        std::optional<std::uint8_t> issuerAlgorithm;
        Key terminalKey;
        Bytes terminalSerialNumber; // in its certificate
        std::uint8_t terminalAlgorithm = 0;
        bool hasChosenTerminal = false;
        Bytes challenge;
        bool isTerminalProven = false;
        bool hasChosenCardKey = false;
    };

    bool IsRunning(const FileCard::Command& command) const;
    std::optional<FileCard::Answer> Choose(const FileCard::Command& command);
    FileCard::Answer Agree(const Bytes& data);
    void OpenChannel(const Bytes& counter);
    FileCard::Answer VerifyCertificate(const FileCard::Command& command);
    FileCard::Answer SendChallenge();
    FileCard::Answer VerifyTerminal(const Bytes& data);
    FileCard::Answer ProveCard(const Bytes& terminalChallenge);

    const Profile m_profile;
    Fault m_fault = Fault::None;
    Run m_run;
};

// A certificate (7f21) for the terminal with that serial number of 8 bytes. What the template holds
// is the same certificate in the other form that cards take. Digests are as long as the terminal's
// curve asks for: SHA-256 on P-256.
Bytes MakeTerminalCertificate(const Key& terminal, const Bytes& serialNumber, const Key& issuer);

} // namespace test
