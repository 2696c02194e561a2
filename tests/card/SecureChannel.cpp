/*
 * Turns protected commands into plain ones and wraps the answers to them, with two session keys
 * and a counter that both directions share. A Dialect, picked by DialectOf or given by the caller,
 * selects the differences in format. Unwrap moves the counter on, checks the MAC and only then
 * deciphers; Wrap moves it on again unless the answer goes out bare. Vector and Mac read the
 * counter as it stands, so a message must be counted before it is ciphered. If one end counts a
 * message that the other doesn't, the next MAC fails.
 */
#include "SecureChannel.h"

#include "Tlv.h"

#include <stdexcept>

namespace test {

// Header block always, length beside data, bare cryptograms, counter in vectors, protected parts,
// plain commands, plain selection.
const SecureChannel::Dialect SecureChannel::kVersion0TripleDes = {
    Cipher::TripleDes, false, true, false, false, false, false, true};
const SecureChannel::Dialect SecureChannel::kVersion0Aes = {Cipher::Aes, false, true,  false,
                                                            false,       false, false, true};
const SecureChannel::Dialect SecureChannel::kVersion1TripleDes = {
    Cipher::TripleDes, false, true, true, false, true, false, true};
const SecureChannel::Dialect SecureChannel::kVersion1Aes = {Cipher::Aes, false, true,  true,
                                                            false,       true,  false, true};
// The one dialect here without a length beside data: Unwrap then sets the expected length to 65536
// itself and refuses an object for it.
const SecureChannel::Dialect SecureChannel::kVersion2TripleDes = {
    Cipher::TripleDes, true, false, false, false, false, true, true};
const SecureChannel::Dialect SecureChannel::kVersion2Aes = {Cipher::Aes, false, true,  true,
                                                            true,        false, false, true};
const SecureChannel::Dialect SecureChannel::kVersion3TripleDes = {
    Cipher::TripleDes, false, true, true, false, false, false, false};
const SecureChannel::Dialect SecureChannel::kVersion3Aes = {Cipher::Aes, false, true,  true,
                                                            true,        false, false, false};
// The last two values turn on plain answers and the whole length under the MAC; bareAnswers keeps
// its default, None.
const SecureChannel::Dialect SecureChannel::kKestrel = {
    Cipher::TripleDes, false, true, false, false, false, true, true, 8, true, true};

namespace {

constexpr std::uint32_t kPlainData = 0x81;
constexpr std::uint32_t kBareCryptogram = 0x85;
constexpr std::uint32_t kCryptogram = 0x87;
constexpr std::uint32_t kMac = 0x8e;
constexpr std::uint32_t kExpectedLength = 0x97;
constexpr std::uint32_t kStatus = 0x99;
constexpr std::uint8_t kAnswerOverhead = 12; // the MAC, and the header of the data

void Require(bool condition) {
    if (!condition)
        throw std::invalid_argument("not a protected command of this channel");
}

void Unpad(Bytes& data) {
    // The marker 0x80 ends the data, so zeros of the data itself survive: 12 00 80 00 gives 12 00.
    // Empty or all-zero input throws.
    while (!data.empty() && data.back() == 0)
        data.pop_back();
    Require(!data.empty() && data.back() == 0x80);
    data.pop_back();
}

std::size_t ExpectedLength(const Bytes& value) {
    Require(value.size() == 1 || value.size() == 2);
    const std::size_t length = NumberIn(value);
    // Zero stands for the most that the field can express: 00 gives 256, 00 00 gives 65536.
    return length != 0 ? length : std::size_t(1) << 8 * value.size();
}

} // namespace

SecureChannel::SecureChannel(const Dialect& dialect, const Bytes& encryptionKey,
                             const Bytes& macKey, const Bytes& counter)
    : m_dialect(dialect), m_encryptionKey(encryptionKey), m_macKey(macKey), m_counter(counter) {
    const bool isAes = dialect.cipher == Cipher::Aes;
    const std::size_t length = macKey.size();
    // The counter must have the length of a block because the other methods take m_counter.size()
    // as the block length for padding and vectors.
    if (encryptionKey.size() != length || counter.size() != BlockLength(dialect.cipher) ||
        !(length == 16 || (isAes && (length == 24 || length == 32))))
        throw std::invalid_argument("not the keys and the counter of such a channel");
}

SecureChannel SecureChannel::FromSecret(const Dialect& dialect, const Bytes& secret,
                                        const EVP_MD* digest, std::size_t keyLength,
                                        const Bytes& counter) {
    // The numbers 1 and 2 make two different keys from one secret; the terminal must use the same
    // number for the same purpose.
    return {dialect, DeriveKey(secret, 1, digest, keyLength),
            DeriveKey(secret, 2, digest, keyLength), counter};
}

SecureChannel::Dialect SecureChannel::DialectOf(int version, Cipher cipher) {
    // The comparison that picks the column gives 0 for triple DES and 1 for AES. The caller gets a
    // copy, which it may adjust without touching the constants.
    static constexpr const Dialect* kDialects[][2] = {
        {&kVersion0TripleDes, &kVersion0Aes},
        {&kVersion1TripleDes, &kVersion1Aes},
        {&kVersion2TripleDes, &kVersion2Aes},
        {&kVersion3TripleDes, &kVersion3Aes},
    };
    return *kDialects[version][cipher == Cipher::Aes];
}

bool SecureChannel::IsAnnounced(const FileCard::Command& command) {
    constexpr std::uint8_t kCommandAndAnswer = 0x30;
    const Bytes& data = command.data;
    // The size is checked before data[2] is read. That byte may have any value with bit 0x10 or
    // 0x20 set, as it is compared with itself: 95 01 30 83 01 00 80 01 00 passes, with 40 in place
    // of 30 it doesn't.
    return command.ins == 0x22 && (command.p2 == 0xb4 || command.p2 == 0xb8) && data.size() == 9 &&
           (data[2] & kCommandAndAnswer) != 0 &&
           data == Bytes{0x95, 1, data[2], 0x83, 1, 0, 0x80, 1, 0};
}

FileCard::Command SecureChannel::Unwrap(const FileCard::Command& command) {
    // Comes first, since MAC and vector of this command are made with the new value. It isn't
    // taken back when a check below throws, which is why the channel is lost then.
    Count();
    std::vector<Tlv> objects = ReadTlvs(command.data);
    Require(!objects.empty() && objects.back().tag == kMac);
    const Bytes mac = objects.back().value;
    objects.pop_back();

    Bytes covered = {command.cla, command.ins, command.p1, command.p2};
    // With objects to follow, the header is padded to a block before them. With the MAC alone it
    // stays at four bytes, and Mac pads it, unless the dialect wants the separate block.
    if (!objects.empty() || m_dialect.hasHeaderBlockAlways)
        Pad(covered, m_counter.size());
    // The objects are taken as they were sent, up to the MAC object, and not encoded anew, so that
    // the MAC covers the terminal's own bytes.
    covered.insert(covered.end(), command.data.begin(),
                   command.data.end() - Encode(kMac, mac).size());
    // In such a command the last covered byte is the end of the expected length. A length of 10
    // for the plain answer is thus covered as 1c, 12 bytes more.
    const bool hasBoth = objects.size() == 2 && objects.front().tag == kCryptogram;
    if (m_dialect.coversWholeLength && hasBoth)
        covered.back() += kAnswerOverhead;
    Require(mac == Mac(covered));

    FileCard::Command inner = command;
    inner.data.clear();
    inner.expected = 0;
    inner.cameByChannel = true;
    auto object = objects.begin();
    if (object != objects.end() && object->tag != kExpectedLength) {
        Require(object->tag == kPlainData || object->tag == CryptogramTag(command.ins));
        if (object->tag == kCryptogram) {
            // The byte 01 in front tells that the cryptogram is padded. It isn't part of the
            // cipher's input and must go before Decrypt; tag 85 comes without it.
            Require(!object->value.empty() && object->value.front() == 1);
            object->value.erase(object->value.begin());
        }
        inner.data = object->tag == kPlainData ? object->value : Decrypt(object->value);
        if (!m_dialect.hasLengthBesideData)
            inner.expected = 65536;
        ++object;
    }
    if (object != objects.end()) {
        // The length is still 0 here unless the dialect has set it for a command with data; then a
        // length object is an error.
        Require(object->tag == kExpectedLength && inner.expected == 0);
        inner.expected = ExpectedLength(object->value);
        ++object;
    }
    // Refuses leftovers, such as a third object or one after the expected length.
    Require(object == objects.end());
    return inner;
}

FileCard::Answer SecureChannel::Wrap(const FileCard::Answer& answer,
                                     const FileCard::Command& command) {
    constexpr std::uint8_t kPerformOperation = 0x2a;
    // These answers leave before Count, so the counter stays where the command's Unwrap has put
    // it.
    if (m_dialect.hasPlainAnswers && command.cameInParts && command.ins == kPerformOperation)
        return {answer.status, answer.data.empty() ? Bytes() : Encode(kPlainData, answer.data)};
    const bool mayBeBare =
        m_dialect.bareAnswers == Dialect::Bare::All ||
        (m_dialect.bareAnswers == Dialect::Bare::Failures && answer.status != 0x9000);
    // Bare answers aren't counted either. With Failures, 6a82 without data goes out as it is,
    // while 9000 without data still gets a MAC.
    if (mayBeBare && answer.data.empty())
        return answer;
    Count();
    Bytes data;
    if (m_dialect.hasPlainAnswers) {
        if (!answer.data.empty())
            data = Encode(kPlainData, answer.data);
        Append(data, Encode(kMac, Mac(data)));
        return {answer.status, data};
    }
    if (!answer.data.empty()) {
        const std::uint32_t tag = CryptogramTag(command.ins);
        // Parentheses matter: this is a count and a value, so one byte 01 for tag 87 and none for
        // 85.
        Bytes value(tag == kCryptogram ? 1 : 0, 1);
        Append(value, Encrypt(answer.data));
        data = Encode(tag, value);
    }
    // The status goes in before the MAC is computed, so that the MAC covers it: 9000 becomes 99 02
    // 90 00.
    Append(data, Encode(kStatus, BigEndian(answer.status, 2)));
    Append(data, Encode(kMac, Mac(data)));
    return {answer.status, data};
}

bool SecureChannel::Allows(const FileCard::Command& command) const {
    const bool isSelectionByName = command.ins == 0xa4 && command.p1 == 0x04;
    return m_dialect.allowsPlainCommands || (m_dialect.allowsPlainSelection && isSelectionByName);
}

std::uint32_t SecureChannel::CryptogramTag(std::uint8_t ins) const {
    // Where the dialect has bare cryptograms, instruction b1 takes tag 85 and b0 takes 87. Unwrap
    // and Wrap both ask here, so command and answer agree.
    return m_dialect.hasBareCryptograms && (ins & 1) != 0 ? kBareCryptogram : kCryptogram;
}

void SecureChannel::Count() {
    // Adds one to a big-endian number: a byte that turns to 0 carries into the one before, so 01
    // ff becomes 02 00. All ff wraps around to zeros.
    for (auto byte = m_counter.rbegin(); byte != m_counter.rend() && ++*byte == 0; ++byte)
        continue;
}

// What the cipher of a message starts from.
Bytes SecureChannel::Vector() const {
    const Bytes zeros(m_counter.size());
    return m_dialect.hasCounterInVectors
               ? test::Encrypt(m_dialect.cipher, m_encryptionKey, zeros, m_counter)
               : zeros;
}

Bytes SecureChannel::Encrypt(Bytes data) const {
    Pad(data, m_counter.size());
    return test::Encrypt(m_dialect.cipher, m_encryptionKey, Vector(), data);
}

Bytes SecureChannel::Decrypt(const Bytes& cryptogram) const {
    Bytes data = test::Decrypt(m_dialect.cipher, m_encryptionKey, Vector(), cryptogram);
    Unpad(data);
    return data;
}

Bytes SecureChannel::Mac(const Bytes& data) const {
    // The counter goes in front of the data, so the same message has another MAC each time and a
    // replayed one fails.
    Bytes covered = m_counter;
    Append(covered, data);
    Pad(covered, m_counter.size());
    Bytes mac = test::Mac(m_dialect.cipher, m_macKey, covered);
    // Keeps the first bytes of the MAC, as many as the dialect sends.
    mac.resize(m_dialect.macLength);
    return mac;
}

} // namespace test
