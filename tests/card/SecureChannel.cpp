#include "SecureChannel.h"

#include "Tlv.h"

#include <openssl/evp.h>

#include <algorithm>
#include <memory>
#include <stdexcept>

namespace test {

// Header block always, length beside data, bare cryptograms, plain commands, plain selection.
const SecureChannel::Dialect SecureChannel::kVersion2TripleDes = {
    Cipher::TripleDes, true, false, false, true, true};
const SecureChannel::Dialect SecureChannel::kVersion2Aes = {Cipher::Aes, false, true,
                                                            true,        false, true};
const SecureChannel::Dialect SecureChannel::kVersion3TripleDes = {
    Cipher::TripleDes, false, true, true, false, false};
const SecureChannel::Dialect SecureChannel::kVersion3Aes = {Cipher::Aes, false, true,
                                                            true,        false, false};

namespace {

constexpr const char* kTripleDes = "DES-EDE-CBC";
constexpr std::uint32_t kPlainData = 0x81;
constexpr std::uint32_t kBareCryptogram = 0x85;
constexpr std::uint32_t kCryptogram = 0x87;
constexpr std::uint32_t kMac = 0x8e;
constexpr std::uint32_t kExpectedLength = 0x97;
constexpr std::uint32_t kStatus = 0x99;

void Require(bool condition) {
    if (!condition)
        throw std::invalid_argument("not a protected command of this channel");
}

// Padding and its removal as ISO/IEC 7816-4 does it.
void Pad(Bytes& data, std::size_t block) {
    data.push_back(0x80);
    data.resize((data.size() + block - 1) / block * block);
}

void Unpad(Bytes& data) {
    while (!data.empty() && data.back() == 0)
        data.pop_back();
    Require(!data.empty() && data.back() == 0x80);
    data.pop_back();
}

// CBC without padding.
Bytes Crypt(const char* cipher, const Bytes& key, const Bytes& vector, const Bytes& data,
            bool encrypts) {
    const std::unique_ptr<EVP_CIPHER, decltype(&EVP_CIPHER_free)> algorithm(
        EVP_CIPHER_fetch(nullptr, cipher, nullptr), EVP_CIPHER_free);
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(
        EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    Bytes result(data.size() + vector.size());
    int length = 0;
    Require(EVP_CipherInit_ex2(context.get(), algorithm.get(), key.data(), vector.data(), encrypts,
                               nullptr) == 1);
    EVP_CIPHER_CTX_set_padding(context.get(), 0);
    Require(EVP_CipherUpdate(context.get(), result.data(), &length, data.data(),
                             static_cast<int>(data.size())) == 1 &&
            static_cast<std::size_t>(length) == data.size());
    result.resize(data.size());
    return result;
}

const char* AesCbc(std::size_t keyLength) {
    return keyLength == 16 ? "AES-128-CBC" : keyLength == 24 ? "AES-192-CBC" : "AES-256-CBC";
}

// ISO/IEC 9797-1 algorithm 3: single DES up to the last block, which gets all of triple DES.
Bytes RetailMac(const Bytes& key, const Bytes& data) {
    constexpr std::size_t kBlock = 8;
    Bytes singleKey(key.begin(), key.begin() + kBlock);
    Append(singleKey, singleKey);
    const Bytes chain =
        Crypt(kTripleDes, singleKey, Bytes(kBlock), {data.begin(), data.end() - kBlock}, true);
    return Crypt(kTripleDes, key, {chain.end() - kBlock, chain.end()},
                 {data.end() - kBlock, data.end()}, true);
}

std::size_t ExpectedLength(const Bytes& value) {
    Require(value.size() == 1 || value.size() == 2);
    const std::size_t length = NumberIn(value);
    return length != 0 ? length : std::size_t(1) << 8 * value.size();
}

} // namespace

SecureChannel::SecureChannel(const Dialect& dialect, const Bytes& encryptionKey,
                             const Bytes& macKey, const Bytes& counter)
    : m_dialect(dialect), m_encryptionKey(encryptionKey), m_macKey(macKey), m_counter(counter) {
    const bool isAes = dialect.cipher == Cipher::Aes;
    const std::size_t length = macKey.size();
    if (encryptionKey.size() != length || counter.size() != (isAes ? 16 : 8) ||
        !(length == 16 || (isAes && (length == 24 || length == 32))))
        throw std::invalid_argument("not the keys and the counter of such a channel");
    m_algorithm = isAes ? AesCbc(length) : kTripleDes;
}

FileCard::Command SecureChannel::Unwrap(const FileCard::Command& command) {
    Count();
    std::vector<Tlv> objects = ReadTlvs(command.data);
    Require(!objects.empty() && objects.back().tag == kMac);
    const Bytes mac = objects.back().value;
    objects.pop_back();

    Bytes covered = {command.cla, command.ins, command.p1, command.p2};
    if (!objects.empty() || m_dialect.hasHeaderBlockAlways)
        Pad(covered, m_counter.size());
    covered.insert(covered.end(), command.data.begin(),
                   command.data.end() - Encode(kMac, mac).size());
    Require(mac == Mac(covered));

    FileCard::Command inner = command;
    inner.data.clear();
    inner.expected = 0;
    inner.cameByChannel = true;
    auto object = objects.begin();
    if (object != objects.end() && object->tag != kExpectedLength) {
        Require(object->tag == kPlainData || object->tag == CryptogramTag(command.ins));
        if (object->tag == kCryptogram) {
            Require(!object->value.empty() && object->value.front() == 1);
            object->value.erase(object->value.begin());
        }
        inner.data = object->tag == kPlainData ? object->value : Decrypt(object->value);
        if (!m_dialect.hasLengthBesideData)
            inner.expected = 65536;
        ++object;
    }
    if (object != objects.end()) {
        Require(object->tag == kExpectedLength && inner.expected == 0);
        inner.expected = ExpectedLength(object->value);
        ++object;
    }
    Require(object == objects.end());
    return inner;
}

FileCard::Answer SecureChannel::Wrap(const FileCard::Answer& answer,
                                     const FileCard::Command& command) {
    Count();
    Bytes data;
    if (!answer.data.empty()) {
        const std::uint32_t tag = CryptogramTag(command.ins);
        Bytes value(tag == kCryptogram ? 1 : 0, 1);
        Append(value, Encrypt(answer.data));
        data = Encode(tag, value);
    }
    Append(data, Encode(kStatus, BigEndian(answer.status, 2)));
    Append(data, Encode(kMac, Mac(data)));
    return {answer.status, data};
}

bool SecureChannel::Allows(const FileCard::Command& command) const {
    const bool isSelectionByName = command.ins == 0xa4 && command.p1 == 0x04;
    return m_dialect.allowsPlainCommands || (m_dialect.allowsPlainSelection && isSelectionByName);
}

std::uint32_t SecureChannel::CryptogramTag(std::uint8_t ins) const {
    return m_dialect.hasBareCryptograms && (ins & 1) != 0 ? kBareCryptogram : kCryptogram;
}

void SecureChannel::Count() {
    for (auto byte = m_counter.rbegin(); byte != m_counter.rend() && ++*byte == 0; ++byte)
        continue;
}

// What the cipher of a message starts from.
Bytes SecureChannel::Vector() const {
    const Bytes zeros(m_counter.size());
    return m_dialect.cipher == Cipher::TripleDes
               ? zeros
               : Crypt(m_algorithm, m_encryptionKey, zeros, m_counter, true);
}

Bytes SecureChannel::Encrypt(Bytes data) const {
    Pad(data, m_counter.size());
    return Crypt(m_algorithm, m_encryptionKey, Vector(), data, true);
}

Bytes SecureChannel::Decrypt(const Bytes& cryptogram) const {
    Bytes data = Crypt(m_algorithm, m_encryptionKey, Vector(), cryptogram, false);
    Unpad(data);
    return data;
}

Bytes SecureChannel::Mac(const Bytes& data) const {
    Bytes covered = m_counter;
    Append(covered, data);
    Pad(covered, m_counter.size());
    Bytes mac;
    if (m_dialect.cipher == Cipher::TripleDes) {
        mac = RetailMac(m_macKey, covered);
    } else {
        mac.resize(m_counter.size());
        std::size_t length = 0;
        Require(EVP_Q_mac(nullptr, "CMAC", nullptr, m_algorithm, nullptr, m_macKey.data(),
                          m_macKey.size(), covered.data(), covered.size(), mac.data(), mac.size(),
                          &length) != nullptr);
    }
    mac.resize(m_dialect.macLength);
    return mac;
}

} // namespace test
