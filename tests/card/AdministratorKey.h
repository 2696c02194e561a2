// The card's side of authentication with a triple DES key: terminals prove that they know it, or
// have the card prove that.
#pragma once

#include "Handshake.h"

#include <cstdint>
#include <optional>

namespace test {

// Understands GET CHALLENGE (class 80), EXTERNAL AUTHENTICATE with the enciphered challenge, alone
// and with P1 FF, INTERNAL AUTHENTICATE, and PUT DATA of a new key by who has authenticated.
class AdministratorKey : public Handshake {
public:
    static constexpr std::uint8_t kReference = 6; // as CardInformation names it
    static constexpr int kTries = 3;

    // 8, 16 or 24 bytes.
    explicit AdministratorKey(const Bytes& key) : m_key(key) {}

    // What a terminal answers the challenge with.
    static Bytes Answer(const Bytes& key, const Bytes& challenge);
    // Uses up the challenge. The status word: 6985 for a wrong answer, which costs a try, and 6983
    // when none is left.
    std::uint16_t Check(const Bytes& answer);
    int TriesLeft() const { return m_triesLeft; }

    void Reset() override;
    std::optional<FileCard::Answer> Execute(const FileCard::Command& command) override;

private:
    FileCard::Answer GiveChallenge(const FileCard::Command& command);
    std::uint16_t Authenticate(const FileCard::Command& command);
    std::uint16_t ChangeKey(const Bytes& key);

    Bytes m_key;
    int m_triesLeft = kTries;
    Bytes m_challenge;
    bool m_isVerified = false;
};

} // namespace test
