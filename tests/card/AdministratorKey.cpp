/*
 * Plays a card's part in authenticating an administrator by triple DES and in changing that key.
 * Execute picks out its commands and returns nullopt for others. GiveChallenge stores a random
 * challenge, Check compares the answer with its own, and success sets m_isVerified, which
 * ChangeKey requires.
 */
#include "AdministratorKey.h"

#include "Ciphers.h"
#include "Tlv.h"

#include <utility>

namespace test {

namespace {

constexpr std::size_t kChallengeLength = 8;

// All three keys of triple DES from those that there are.
Bytes WholeKey(Bytes key) {
    // A key of 16 bytes, K1 K2, becomes K1 K2 K1; one of 8 bytes is repeated three times.
    const Bytes first(key.begin(), key.begin() + 8);
    while (key.size() < 24)
        Append(key, first);
    return key;
}

} // namespace

Bytes AdministratorKey::Answer(const Bytes& key, const Bytes& challenge) {
    return Encrypt(Cipher::TripleDes, WholeKey(key), Bytes(8), challenge);
}

void AdministratorKey::Reset() {
    m_challenge.clear();
    m_isVerified = false;
}

std::optional<FileCard::Answer> AdministratorKey::Execute(const FileCard::Command& command) {
    if (command.ins == 0x84 && command.cla == 0x80)
        return GiveChallenge(command);
    if (command.cla != 0)
        return std::nullopt;
    if (command.ins == 0x82 && command.p2 == kReference)
        return FileCard::Answer{Authenticate(command)};
    if (command.ins == 0x88 && command.p2 == kReference && !command.data.empty())
        return FileCard::Answer{0x9000, Answer(m_key, command.data)};
    if (command.ins == 0xdb && !command.data.empty() && command.data.front() == 0xa5)
        return FileCard::Answer{ChangeKey(ValueOf(0xdf29, ValueOf(0xa5, command.data)))};
    return std::nullopt;
}

FileCard::Answer AdministratorKey::GiveChallenge(const FileCard::Command& command) {
    if (command.p1 != 0 || command.p2 != 0)
        return {0x6a86};
    if (command.expected != kChallengeLength)
        return {0x6700};
    m_challenge = Random(kChallengeLength);
    return {0x9000, m_challenge};
}

std::uint16_t AdministratorKey::Authenticate(const FileCard::Command& command) {
    // P1 0xff withdraws the verification. Without data the command asks for the state: with 3
    // tries left and no verification, the answer is 0x63c3.
    if (command.p1 == 0xff)
        m_isVerified = false;
    else if (!command.data.empty())
        return Check(command.data);
    else if (!m_isVerified)
        return static_cast<std::uint16_t>(0x63c0 | m_triesLeft);
    return 0x9000;
}

std::uint16_t AdministratorKey::Check(const Bytes& answer) {
    m_isVerified = false;
    // Taken out before the comparison, so a challenge serves one attempt, right or wrong.
    const Bytes challenge = std::exchange(m_challenge, {});
    if (m_triesLeft == 0)
        return 0x6983;
    if (challenge.empty() || answer != Answer(m_key, challenge)) {
        --m_triesLeft;
        return 0x6985;
    }
    m_triesLeft = kTries;
    m_isVerified = true;
    return 0x9000;
}

std::uint16_t AdministratorKey::ChangeKey(const Bytes& key) {
    if (!m_isVerified)
        return 0x6982;
    if (key.empty() || key.size() % 8 != 0 || key.size() > 24)
        return 0x6a80;
    m_key = key;
    // The new key has to be proved by a new authentication.
    m_isVerified = false;
    return 0x9000;
}

} // namespace test
