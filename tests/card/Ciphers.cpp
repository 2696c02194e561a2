/*
 * Encrypts, decrypts and authenticates messages with keys that can be derived from a shared
 * secret. Encrypt and Decrypt both go through Crypt, which adds no padding, so callers bring the
 * data to whole blocks with Pad first. Mac uses a CMAC for AES, and for triple DES builds its
 * result from two calls of Encrypt.
 */
#include "Ciphers.h"

#include "OpenSsl.h"
#include "Tlv.h"

#include <openssl/rand.h>

#include <stdexcept>

namespace test {

namespace {

void Require(bool condition) {
    if (!condition)
        throw std::invalid_argument("not what this cipher takes");
}

// Any other key length ends up at the last name of its cipher, and the check of the key's length
// in Crypt then refuses it.
const char* NameOf(Cipher cipher, std::size_t keyLength) {
    if (cipher == Cipher::TripleDes)
        return keyLength == 24 ? "DES-EDE3-CBC" : "DES-EDE-CBC";
    return keyLength == 16 ? "AES-128-CBC" : keyLength == 24 ? "AES-192-CBC" : "AES-256-CBC";
}

Bytes Crypt(Cipher cipher, const Bytes& key, const Bytes& vector, const Bytes& data,
            bool encrypts) {
    const Handle<EVP_CIPHER> algorithm(
        EVP_CIPHER_fetch(nullptr, NameOf(cipher, key.size()), nullptr), EVP_CIPHER_free);
    Require(static_cast<std::size_t>(EVP_CIPHER_get_key_length(algorithm.get())) == key.size() &&
            vector.size() == BlockLength(cipher));
    const Handle<EVP_CIPHER_CTX> context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    Bytes result(data.size() + vector.size());
    int length = 0;
    Require(EVP_CipherInit_ex2(context.get(), algorithm.get(), key.data(), vector.data(), encrypts,
                               nullptr) == 1);
    // Without padding the output is as long as the input, and no final call is needed. Data that
    // aren't whole blocks show up below, as less comes out than went in.
    EVP_CIPHER_CTX_set_padding(context.get(), 0);
    Require(EVP_CipherUpdate(context.get(), result.data(), &length, data.data(),
                             static_cast<int>(data.size())) == 1 &&
            static_cast<std::size_t>(length) == data.size());
    result.resize(data.size());
    return result;
}

// Single DES up to the last block, which gets all of triple DES.
Bytes RetailMac(const Bytes& key, const Bytes& data) {
    constexpr std::size_t kBlock = 8;
    Require(key.size() == 2 * kBlock && data.size() >= kBlock);
    // With the same key in both halves, encrypting, decrypting and encrypting again amounts to
    // single DES.
    Bytes singleKey(key.begin(), key.begin() + kBlock);
    Append(singleKey, singleKey);
    // Starts as the zero vector, and the encrypted blocks go behind it. With a single block of
    // data nothing is added, and the last 8 bytes are still that vector.
    Bytes chain(kBlock);
    Append(chain,
           Encrypt(Cipher::TripleDes, singleKey, chain, {data.begin(), data.end() - kBlock}));
    return Encrypt(Cipher::TripleDes, key, {chain.end() - kBlock, chain.end()},
                   {data.end() - kBlock, data.end()});
}

} // namespace

Bytes Random(std::size_t length) {
    Bytes bytes(length);
    RAND_bytes(bytes.data(), static_cast<int>(length));
    return bytes;
}

std::size_t BlockLength(Cipher cipher) {
    return cipher == Cipher::TripleDes ? 8 : 16;
}

Bytes DeriveKey(const Bytes& secret, std::uint8_t number, const EVP_MD* digest,
                std::size_t length) {
    // The number follows the secret as four bytes, 00 00 00 01 for the first key, and the key is
    // the start of the digest.
    Bytes key = Digest(digest, Joined({secret, BigEndian(number, 4)}));
    key.resize(length);
    return key;
}

// Adds at least one byte, even to whole blocks. For blocks of 8, 5 bytes become 6 and then 8,
// while 8 become 9 and then 16.
void Pad(Bytes& data, std::size_t block) {
    data.push_back(0x80);
    data.resize((data.size() + block - 1) / block * block);
}

Bytes Encrypt(Cipher cipher, const Bytes& key, const Bytes& vector, const Bytes& data) {
    return Crypt(cipher, key, vector, data, true);
}

Bytes Decrypt(Cipher cipher, const Bytes& key, const Bytes& vector, const Bytes& data) {
    return Crypt(cipher, key, vector, data, false);
}

Bytes Mac(Cipher cipher, const Bytes& key, const Bytes& data) {
    if (cipher == Cipher::TripleDes)
        return RetailMac(key, data);
    Bytes mac(BlockLength(cipher));
    std::size_t length = 0;
    // A CMAC is set up with the name of the CBC cipher, so NameOf serves here too.
    Require(EVP_Q_mac(nullptr, "CMAC", nullptr, NameOf(cipher, key.size()), nullptr, key.data(),
                      key.size(), data.data(), data.size(), mac.data(), mac.size(),
                      &length) != nullptr);
    return mac;
}

} // namespace test
