/*
 * Plays the card in a mutual authentication with symmetric keys and opens a secure channel from
 * its result. Execute directs the commands: Choose fixes the algorithm, GiveChallenge stores a
 * random number, and Authenticate checks the terminal's cryptogram against it, opens the channel
 * and has Respond build the card's proof. These steps share m_run and must come in that order; an
 * authentication clears it whether it succeeds or not. The count of tries lies outside m_run and
 * so outlasts a run.
 */
#include "SymmetricAuthentication.h"

#include "Tlv.h"

#include <algorithm>

namespace test {

namespace {

using Answer = FileCard::Answer;

constexpr std::size_t kNumberLength = 8;
constexpr std::size_t kSecretLength = 32;
constexpr std::uint8_t kLongKeys = 0xac; // AES sessions with keys of 32 bytes

// Takes what the terminal's text begins with.
Bytes Take(Bytes& text, std::size_t length) {
    // The text must have at least that many bytes; Authenticate ensures it by checking the length
    // first.
    const Bytes start(text.begin(), text.begin() + length);
    text.erase(text.begin(), text.begin() + length);
    return start;
}

} // namespace

std::optional<Answer> SymmetricAuthentication::Execute(const FileCard::Command& command) {
    const unsigned place = command.p1 << 8 | command.p2;
    if (command.ins == 0x22)
        return Choose(command);
    // Stands before the check of the algorithm, so a terminal can ask for the length before it has
    // chosen a key.
    if (command.ins == 0xca && place == 0xdfa5 && m_profile.version == 2)
        return TellChallengeLength(command.expected);
    if (!m_run.algorithm || (command.ins != 0x84 && command.ins != 0x82))
        return std::nullopt;

    if (command.cla != (m_profile.version == 2 ? 0x80 : 0x00))
        return Answer{0x6e00};
    if (command.ins == 0x84)
        return place == 0 ? GiveChallenge(command.expected) : Answer{0x6a86};
    if (place != (m_profile.version == 0 ? 0x1c00 : 0x0000))
        return Answer{0x6a86};
    const Answer answer = Authenticate(command.data);
    // Each attempt uses up the choice and the challenge, so the next one must start again with
    // Choose. The answer is complete by now, since Respond still needs the run.
    m_run = {};
    return answer;
}

std::optional<Answer> SymmetricAuthentication::Choose(const FileCard::Command& command) {
    // Such an announcement gets its status without touching the run, so a choice already made
    // stays valid.
    if (m_profile.version == 0 && SecureChannel::IsAnnounced(command)) {
        const bool isRefused = m_fault == Fault::WantsBareSet && command.p1 != 0x41;
        return Answer{static_cast<std::uint16_t>(isRefused ? 0x6a86 : 0x9000)};
    }
    if (command.p2 != 0xa4)
        return std::nullopt;
    // Cleared before the checks, so that a refused choice doesn't leave an older algorithm or
    // challenge in force.
    m_run = {};
    if (ValueOf(0x83, command.data) != Bytes{m_profile.keyReference})
        return std::nullopt;

    const bool isAes = m_profile.cipher == Cipher::Aes;
    const Bytes usage = ValueOf(0x95, command.data);
    const Bytes algorithm = ValueOf(0x80, command.data);
    // Indexed by version. With triple DES, version 2 has a list of one empty entry, which matches
    // an empty algorithm; an empty list would refuse everything.
    const struct {
        std::uint8_t p1;
        Bytes usage;
        std::vector<Bytes> algorithms;
    } generations[] = {
        {0xc1, {0xc0}, {{0x1c}}},
        {0xc1, {}, {{0x0c}, {0x8c}}},
        {0x41, {0x80}, isAes ? std::vector<Bytes>{{0x8c}, {kLongKeys}} : std::vector<Bytes>{{}}},
    };
    const auto& expected = generations[m_profile.version];
    if (command.p1 != expected.p1)
        return Answer{0x6a86};
    if (usage != expected.usage ||
        std::count(expected.algorithms.begin(), expected.algorithms.end(), algorithm) == 0)
        return Answer{0x6a80};
    // OpenChannel reads this later to choose the digest and the key length; 0 stands for an empty
    // algorithm.
    m_run.algorithm = algorithm.empty() ? 0 : algorithm.front();
    return Answer{};
}

Answer SymmetricAuthentication::TellChallengeLength(std::size_t expected) const {
    const bool isLong = m_profile.challengeLength == 16;
    Bytes capabilities = Encode(0xdf39, {static_cast<std::uint8_t>(isLong)});
    if (m_profile.sessionPin != 0)
        Append(capabilities, Encode(0xdf2a, {m_profile.sessionPin}));
    const Bytes object = Encode(0x70, capabilities);
    // Without a session PIN the object has 6 bytes, 70 04 df 39 01 and the flag, so another length
    // is answered with 6c06; with the PIN it has 10, and the answer is 6c0a.
    if (m_fault == Fault::WantsExactLength && expected != object.size())
        return {static_cast<std::uint16_t>(0x6c00 | object.size())};
    return {0x9000, object};
}

Answer SymmetricAuthentication::GiveChallenge(std::size_t length) {
    if (length != m_profile.challengeLength)
        return {0x6700};
    m_run.challenge = Random(length);
    return {0x9000, m_run.challenge};
}

Answer SymmetricAuthentication::Authenticate(const Bytes& data) {
    const Bytes& challenge = m_run.challenge;
    if (m_refusal != 0x9000)
        return {m_refusal};
    if (m_triesLeft == 0)
        return {0x6983};
    if (challenge.empty())
        return {0x6985};
    const std::size_t textLength = 2 * (challenge.size() + kNumberLength) + kSecretLength;
    // Challenges of 8 bytes make a text of 2 * (8 + 8) + 32 = 64 bytes, those of 16 make 80; the
    // MAC adds a block. A wrong length costs no try.
    if (data.size() != textLength + BlockLength(m_profile.cipher))
        return {0x6700};

    const Bytes cryptogram(data.begin(), data.begin() + textLength);
    const Bytes mac(data.begin() + textLength, data.end());
    const Bytes zeros(BlockLength(m_profile.cipher));
    Bytes text = Decrypt(m_profile.cipher, m_profile.encryptionKey, zeros, cryptogram);
    // Take shortens the text, so these lines must keep the order of the fields: the terminal's
    // challenge and number, then the card's. What remains is the terminal's secret of 32 bytes.
    m_run.terminalChallenge = Take(text, challenge.size());
    m_run.terminalNumber = Take(text, kNumberLength);
    const bool isFresh = Take(text, challenge.size()) == challenge;
    const bool isForThisCard = Take(text, kNumberLength) == m_profile.serialNumber;
    // Both comparisons were made above and not in this condition, where a wrong MAC would skip
    // their calls of Take.
    if (mac != Mac(cryptogram) || !isFresh || !isForThisCard) {
        // Counts before the status is made: a failure with 3 tries left answers 63c2. The check
        // for 0 above keeps the count from going below zero.
        --m_triesLeft;
        return {static_cast<std::uint16_t>(m_profile.hidesTries ? 0x6300 : 0x63c0 | m_triesLeft)};
    }
    m_triesLeft = m_profile.tries;

    const Bytes secret = Random(kSecretLength);
    // The channel's secret is the XOR of both sides' parts. Respond sends just the card's part,
    // from which the terminal computes the same value.
    for (std::size_t i = 0; i < text.size(); ++i)
        text[i] ^= secret[i];
    OpenChannel(text);
    return {0x9000, Respond(secret)};
}

Bytes SymmetricAuthentication::Respond(const Bytes& secret) const {
    const auto& [algorithm, challenge, terminalChallenge, terminalNumber] = m_run;
    const Bytes& number = m_profile.serialNumber;
    const Bytes echo =
        m_fault == Fault::StaleChallenge ? Random(challenge.size()) : terminalChallenge;
    // The other order needs challenges of 16 bytes; with 8 the layout of the profile has no
    // effect.
    const bool isMirrored = m_profile.layout == Layout::Mirrored || challenge.size() != 16;
    const Bytes text = isMirrored ? Joined({challenge, number, echo, terminalNumber, secret})
                                  : Joined({challenge, echo, secret, number, terminalNumber});
    Bytes answer = Encrypt(m_profile.cipher, m_profile.encryptionKey,
                           Bytes(BlockLength(m_profile.cipher)), text);
    Append(answer, Mac(answer));
    // The faults come after the MAC is appended, so they spoil its last byte and leave the
    // cryptogram intact.
    if (m_fault == Fault::WrongMac)
        answer.back() ^= 1;
    if (m_fault == Fault::ShortAnswer)
        answer.pop_back();
    return answer;
}

// A block stands in front of the cryptogram, except with triple DES before version 2.
Bytes SymmetricAuthentication::Mac(const Bytes& cryptogram) const {
    const bool isAes = m_profile.cipher == Cipher::Aes;
    Bytes covered(isAes || m_profile.version == 2 ? BlockLength(m_profile.cipher) : 0);
    Append(covered, cryptogram);
    // With AES the cryptogram goes on unpadded, unlike in the channel's Mac, which pads for both
    // ciphers.
    if (!isAes)
        Pad(covered, BlockLength(m_profile.cipher));
    return test::Mac(m_profile.cipher, m_profile.macKey, covered);
}

void SymmetricAuthentication::OpenChannel(const Bytes& secret) {
    const bool isAes = m_profile.cipher == Cipher::Aes;
    // The last half block of each challenge, the card's first, makes a counter of one block, as
    // the channel demands: 4 + 4 bytes with triple DES, 8 + 8 with AES.
    const std::size_t half = BlockLength(m_profile.cipher) / 2;
    Bytes counter;
    for (const Bytes& challenge : {m_run.challenge, m_run.terminalChallenge})
        counter.insert(counter.end(), challenge.end() - half, challenge.end());
    // In version 1 the algorithm decides, 8c for SHA-256 and 0c for SHA-1, whatever the cipher; in
    // the others the cipher does.
    const bool hasSha256 = m_profile.version == 1 ? m_run.algorithm == 0x8c : isAes;
    SecureChannel::Dialect dialect =
        m_profile.dialect.value_or(SecureChannel::DialectOf(m_profile.version, m_profile.cipher));
    // Replaces the length also in a dialect that the profile brings along: challenges of 16 bytes
    // go with MACs of 16.
    dialect.macLength = m_profile.challengeLength;
    Open(SecureChannel::FromSecret(dialect, secret, hasSha256 ? EVP_sha256() : EVP_sha1(),
                                   m_run.algorithm == kLongKeys ? 32 : 16, counter),
         true);
}

} // namespace test
