// The card's side of device authentication with symmetric keys: card and terminal prove that they
// know the same two.
#pragma once

#include "Handshake.h"

#include <cstdint>
#include <optional>

namespace test {

// The last command, MUTUAL AUTHENTICATE, opens the channel.
class SymmetricAuthentication : public Handshake {
public:
    // Where the card's answer has its part of the secret when challenges have 16 bytes: at the end,
    // as the terminal's command does, or from byte 32 on, behind both challenges.
    enum class Layout { Mirrored, KeyBeforeSerialNumbers };

    struct Profile {
        Bytes serialNumber; // of the card, 8 bytes
        SecureChannel::Cipher cipher = SecureChannel::Cipher::TripleDes;
        Bytes encryptionKey; // both with 16 bytes, for AES also with 24 or 32
        Bytes macKey;
        int version = 2; // of the cards' generation: 0, 1 or 2
        std::uint8_t keyReference = 1;
        std::size_t challengeLength = 8; // or 16, with AES and version 2
        Layout layout = Layout::Mirrored;
        // What CardInformation::sessionPin is for other cards: version 2 tells both with one
        // answer.
        std::uint8_t sessionPin = 0;
        int tries = 3; // wrong MACs or secrets answer 6300, and all that follows the last one 6983
        // Else the status word of a wrong one tells how many are left: 63c2.
        bool hidesTries = true;
        // Of the channel, for cards that don't speak as their generation does.
        std::optional<SecureChannel::Dialect> dialect = std::nullopt;
    };

    enum class Fault {
        None,
        WrongMac,
        StaleChallenge, // the answer is for another challenge of the terminal
        ShortAnswer,
        WantsExactLength, // GET DATA answers 6cxx first
        WantsBareSet,     // version 0: templates for the channel come with P1 41 or are refused
    };

    explicit SymmetricAuthentication(const Profile& profile)
        : m_profile(profile), m_triesLeft(profile.tries) {}

    void Misbehave(Fault fault) { m_fault = fault; }
    // What MUTUAL AUTHENTICATE answers from now on; 9000 ends that.
    void Refuse(std::uint16_t status) { m_refusal = status; }
    // The card gets other keys or another number.
    void SetProfile(const Profile& profile) { m_profile = profile; }

    void Reset() override { m_run = {}; }
    std::optional<FileCard::Answer> Execute(const FileCard::Command& command) override;

private:
    struct Run {
        std::optional<std::uint8_t> algorithm; // once the terminal has chosen the key
        Bytes challenge;
        Bytes terminalChallenge;
        Bytes terminalNumber;
    };

    std::optional<FileCard::Answer> Choose(const FileCard::Command& command);
    FileCard::Answer TellChallengeLength(std::size_t expected) const;
    FileCard::Answer GiveChallenge(std::size_t length);
    FileCard::Answer Authenticate(const Bytes& data);
    Bytes Mac(const Bytes& cryptogram) const;
    Bytes Respond(const Bytes& secret) const;
    void OpenChannel(const Bytes& secret);

    Profile m_profile;
    int m_triesLeft;
    Fault m_fault = Fault::None;
    std::uint16_t m_refusal = 0x9000;
    Run m_run;
};

} // namespace test
