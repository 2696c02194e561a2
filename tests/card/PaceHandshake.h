// The card's side of PACE on elliptic curves: a channel for terminals that know a password.
#pragma once

#include "Handshake.h"
#include "TestSupport.h"
#include "Tlv.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace test {

class IasCard;

// Set it up before it gets commands:
//
//     auto pace = std::make_shared<PaceHandshake>(std::vector{PaceHandshake::Protocol()});
//     pace->SetPassword(PaceHandshake::kCan, {'1', '2', '3', '4', '5', '6'});
//     pace->Publish(*card);
//     card->AddHandshake(pace);
class PaceHandshake : public Handshake {
public:
    // The numbers are those at the end of a protocol's object identifier.
    enum class Mapping : std::uint8_t { Generic = 2, Integrated = 4 };
    enum class Cipher : std::uint8_t { TripleDes = 1, Aes128, Aes192, Aes256 };

    struct Protocol {
        Mapping mapping = Mapping::Generic;
        Cipher cipher = Cipher::Aes128;
        // 8 to 18 are the standardized curves; 13 is brainpoolP256r1.
        std::optional<std::uint8_t> parameterId = 13;
        // A curve of the card's own, as OpenSSL calls it. EF.CardAccess names it, or has its
        // parameters.
        const char* ownCurve = nullptr;
        bool hasExplicitParameters = false;
    };

    static constexpr std::uint8_t kMrz = 1;
    static constexpr std::uint8_t kCan = 2;
    static constexpr std::uint8_t kPin = 3;

    enum class Fault {
        None,
        MappingPointOffCurve, // of the generic mapping
        KeyOffCurve,
        // What a card without the password can do: it sends back the terminal's key and token.
        Echo,
        WrongToken,
    };

    // Throws std::invalid_argument for curves that there aren't.
    explicit PaceHandshake(std::vector<Protocol> protocols);

    // What the key is derived from: of the MRZ that is its digest. Only the PIN counts its tries,
    // three of them. For the last one the terminal has to be in a channel that it opened with the
    // CAN.
    void SetPassword(std::uint8_t reference, const Bytes& password);
    void Misbehave(Fault fault) { m_fault = fault; }

    // EF.CardAccess, and the same as a file of the card.
    Bytes CardAccess() const;
    void Publish(IasCard& card) const;
    // Makes the card's applet one that only terminals with one of these passwords can select, as
    // contactless cards do.
    static std::shared_ptr<PaceHandshake>
    Guard(IasCard& card, const std::map<std::uint8_t, std::string>& passwords);

    void Reset() override;
    std::optional<FileCard::Answer> Execute(const FileCard::Command& command) override;

    // The key for the counter: 1 enciphers, 2 makes MACs, 3 enciphers the nonce.
    static Bytes DeriveKey(Cipher cipher, const Bytes& secret, std::uint8_t counter);
    // The generator that both nonces give on that curve, as an uncompressed point.
    static Bytes IntegratedGenerator(const char* curve, Cipher cipher, const Bytes& cardNonce,
                                     const Bytes& terminalNonce);

private:
    enum class Step { Nonce, Mapping, Agreement, Token };
    // A run from the choice of the password up to the terminal's token.
    struct Run {
        Protocol protocol;
        std::uint8_t password;
        Step step = Step::Nonce;
        Bytes nonce = {};
        Bytes generator = {};
        Bytes terminalKey = {};
        Bytes cardKey = {};
        Bytes secret = {};
    };

    FileCard::Answer Choose(const Bytes& data);
    FileCard::Answer Authenticate(const FileCard::Command& command);
    static bool IsNext(Step step, std::uint8_t cla, const std::vector<Tlv>& objects);
    FileCard::Answer SendNonce(Run& run, bool isInChannel) const;
    Bytes Map(Run& run, const Bytes& data) const;
    Bytes Agree(Run& run, const Bytes& data) const;
    FileCard::Answer CheckToken(const Run& run, const Bytes& token);

    std::vector<Protocol> m_protocols;
    std::map<std::uint8_t, Bytes> m_passwords;
    int m_pinTries;
    Fault m_fault = Fault::None;
    std::optional<Run> m_run;
    std::uint8_t m_channelPassword = 0; // that the last channel was opened with
};

} // namespace test
