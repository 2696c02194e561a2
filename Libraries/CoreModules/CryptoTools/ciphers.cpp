// Single DES is offered by the low-level calls alone unless the host program has loaded OpenSSL's
// legacy provider.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "crypto_openssl.h"
#include "openssl_support.h"

#include <openssl/des.h>

#include <algorithm>
#include <cstring>
#include <memory>

namespace {

using crypto::SecretBytes;

// 8 bytes: the step of the DES loops and the size of an IV, a chaining value and a MAC.
constexpr std::size_t desBlock = sizeof(DES_cblock);
constexpr std::size_t aesBlock = 16;

// OpenSSL reads these blocks only, but its types don't say so.
const_DES_cblock* AsBlock(const unsigned char* bytes) {
    return reinterpret_cast<const_DES_cblock*>(const_cast<unsigned char*>(bytes));
}

// Writable bytes select this overload, as for the output of Block and the chaining value of Cbc,
// both of which OpenSSL writes to.
DES_cblock* AsBlock(unsigned char* bytes) {
    return reinterpret_cast<DES_cblock*>(bytes);
}

// One expanded DES key. The schedule is as secret as the key itself, so the destructor wipes it,
// and copying is barred to keep it in one place.
class DesKey {
public:
    // The unchecked call ignores parity bits and accepts weak keys, so there is no failure to
    // report and the schedule is set whenever the object exists.
    explicit DesKey(const unsigned char* key) { DES_set_key_unchecked(AsBlock(key), &m_schedule); }
    ~DesKey() { OPENSSL_cleanse(&m_schedule, sizeof m_schedule); }
    DesKey(const DesKey&) = delete;
    DesKey& operator=(const DesKey&) = delete;

    DES_key_schedule* Schedule() { return &m_schedule; }

private:
    DES_key_schedule m_schedule;
};

// Offers the same Block and Cbc as TripleDes, which is all that the templates Ecb, Cbc and CbcMac
// below ask of a cipher.
class Des {
public:
    explicit Des(const unsigned char* key) : m_key(key) {}

    // Input and output may be the same block; CbcMac relies on that.
    void Block(const unsigned char* input, unsigned char* output, int encrypt) {
        DES_ecb_encrypt(AsBlock(input), AsBlock(output), m_key.Schedule(), encrypt);
    }
    void Cbc(const unsigned char* input, std::size_t length, unsigned char* output,
             unsigned char* chain, int encrypt) {
        // The ncbc variant writes the last ciphertext block back to chain, so chain must be a
        // writable copy and never the caller's IV.
        DES_ncbc_encrypt(input, output, static_cast<long>(length), m_key.Schedule(), AsBlock(chain),
                         encrypt);
    }

private:
    DesKey m_key;
};

// Enciphers with key1, deciphers with key2 and enciphers with key3; the other direction undoes
// these steps from key3 back to key1. With three equal keys the result is that of single DES, and
// two-key triple DES is had by passing key1 again as key3.
class TripleDes {
public:
    TripleDes(const unsigned char* key1, const unsigned char* key2, const unsigned char* key3)
        : m_key1(key1), m_key2(key2), m_key3(key3) {}

    void Block(const unsigned char* input, unsigned char* output, int encrypt) {
        DES_ecb3_encrypt(AsBlock(input), AsBlock(output), m_key1.Schedule(), m_key2.Schedule(),
                         m_key3.Schedule(), encrypt);
    }
    // One chain runs around the three steps as a whole, not one for each key. It is updated as in
    // Des::Cbc.
    void Cbc(const unsigned char* input, std::size_t length, unsigned char* output,
             unsigned char* chain, int encrypt) {
        DES_ede3_cbc_encrypt(input, output, static_cast<long>(length), m_key1.Schedule(),
                             m_key2.Schedule(), m_key3.Schedule(), AsBlock(chain), encrypt);
    }

private:
    DesKey m_key1;
    DesKey m_key2;
    DesKey m_key3;
};

// Runs each block through the cipher on its own. With 24 bytes Block is called at offsets 0, 8 and
// 16; 20 bytes are refused before anything is written, as 20 % 8 is 4. Empty data succeed without
// a call.
template <typename Cipher>
int Ecb(Cipher&& cipher, const unsigned char* input, std::size_t length, unsigned char* output,
        int encrypt) {
    if (length % desBlock != 0)
        return 1;
    for (std::size_t i = 0; i < length; i += desBlock)
        cipher.Block(input + i, output + i, encrypt);
    return 0;
}

template <typename Cipher>
int Cbc(Cipher&& cipher, const unsigned char* input, std::size_t length, unsigned char* output,
        const unsigned char* iv, int encrypt) {
    if (length % desBlock != 0)
        return 1;
    // The cipher overwrites its chaining value, so it works on a copy and the caller's IV stays as
    // it was. The IV is read even when length is 0.
    SecretBytes<desBlock> chain;
    std::memcpy(chain.bytes, iv, desBlock);
    cipher.Cbc(input, length, output, chain.bytes, encrypt);
    return 0;
}

// Keeps only the last chaining value. For two blocks B1 and B2 the MAC is E(E(IV xor B1) xor B2),
// where E is the cipher in the direction that encrypt selects.
template <typename Cipher>
int CbcMac(Cipher&& cipher, const unsigned char* input, std::size_t length, unsigned char* mac,
           const unsigned char* iv, int encrypt) {
    if (length % desBlock != 0)
        return 1;
    // Success, but neither is the IV read nor mac written: a caller that may pass empty data has
    // to set mac beforehand.
    if (length == 0)
        return 0;
    // Intermediate results stay in this buffer, which is wiped on return; mac receives nothing but
    // the final value.
    SecretBytes<desBlock> chain;
    std::memcpy(chain.bytes, iv, desBlock);
    for (std::size_t i = 0; i < length; i += desBlock) {
        for (std::size_t j = 0; j < desBlock; ++j)
            chain.bytes[j] ^= input[i + j];
        cipher.Block(chain.bytes, chain.bytes, encrypt);
    }
    std::memcpy(mac, chain.bytes, desBlock);
    return 0;
}

// What depends on the AES key length, which is in bytes. The ciphers are held as functions, so
// nothing in OpenSSL is called until Aes has seen that the library is available.
struct AesModes {
    std::size_t keyLength;
    const EVP_CIPHER* (*ecb)();
    const EVP_CIPHER* (*cbc)();
    // For CMAC, which takes its cipher by name.
    const char* cbcName;
};

constexpr AesModes aesModes[] = {
    {16, EVP_aes_128_ecb, EVP_aes_128_cbc, "AES-128-CBC"},
    {24, EVP_aes_192_ecb, EVP_aes_192_cbc, "AES-192-CBC"},
    {32, EVP_aes_256_ecb, EVP_aes_256_cbc, "AES-256-CBC"},
};

// Finds the row for a key length: 24 gives the AES-192 row, while 128, a length in bits, gives
// null. The callers answer null with 1.
const AesModes* ModesFor(std::size_t keyLength) {
    for (const AesModes& modes : aesModes)
        if (modes.keyLength == keyLength)
            return &modes;
    return nullptr;
}

// EVP, because the low-level AES calls don't use the processor's AES instructions: they are several
// times slower and their timing depends on the data.
int Aes(const EVP_CIPHER* (*cipher)(), const unsigned char* input, std::size_t length,
        unsigned char* output, const unsigned char* iv, const unsigned char* key, int encrypt) {
    // Checked before the first OpenSSL call and before any output is written.
    if (length % aesBlock != 0 || !crypto::OpenSslAvailable())
        return 1;
    // Declared ahead of the context, so it is destroyed last and spans the freeing of the context
    // too.
    const crypto::ErrorQueueGuard guard;
    const std::unique_ptr<EVP_CIPHER_CTX, crypto::ReleaseWith<EVP_CIPHER_CTX_free>> context(
        EVP_CIPHER_CTX_new());
    // The direction is reduced to 0 or 1 because OpenSSL takes -1 as "leave unchanged". With
    // padding off, Update hands out every whole block at once; otherwise deciphering would hold
    // back the last block for a Final call, which isn't made here.
    if (!context ||
        EVP_CipherInit_ex(context.get(), cipher(), nullptr, key, iv, encrypt != 0) != 1 ||
        EVP_CIPHER_CTX_set_padding(context.get(), 0) != 1)
        return 1;
    constexpr std::size_t largestPiece = std::size_t{1} << 30; // OpenSSL counts in int
    // A full piece is a multiple of 16 bytes, so each call writes as much as it reads and both
    // pointers can advance by piece. 2.5 GiB go in as 1, 1 and 0.5 GiB, with the CBC chain carried
    // on in the context. If a later piece fails, the output of the earlier ones remains.
    while (length > 0) {
        const std::size_t piece = std::min(length, largestPiece);
        int written = 0;
        if (EVP_CipherUpdate(context.get(), output, &written, input, static_cast<int>(piece)) != 1)
            return 1;
        input += piece;
        output += piece;
        length -= piece;
    }
    return 0;
}

} // namespace

int SYS_DES_ecb(const unsigned char* input, std::size_t length, unsigned char* output,
                const unsigned char* key, int encrypt) {
    // The temporary cipher lives until the call has returned, so its key schedule is wiped then,
    // for a refused length as well. The other DES functions work the same way.
    return Ecb(Des(key), input, length, output, encrypt);
}

int SYS_DES_cbc(const unsigned char* input, std::size_t length, unsigned char* output,
                const unsigned char* iv, const unsigned char* key, int encrypt) {
    return Cbc(Des(key), input, length, output, iv, encrypt);
}

int SYS_DES_mac(const unsigned char* input, std::size_t length, unsigned char* mac,
                const unsigned char* iv, const unsigned char* key, int encrypt) {
    return CbcMac(Des(key), input, length, mac, iv, encrypt);
}

int SYS_DES3_ecb(const unsigned char* input, std::size_t length, unsigned char* output,
                 const unsigned char* key1, const unsigned char* key2, const unsigned char* key3,
                 int encrypt) {
    return Ecb(TripleDes(key1, key2, key3), input, length, output, encrypt);
}

int SYS_DES3_cbc(const unsigned char* input, std::size_t length, unsigned char* output,
                 const unsigned char* iv, const unsigned char* key1, const unsigned char* key2,
                 const unsigned char* key3, int encrypt) {
    return Cbc(TripleDes(key1, key2, key3), input, length, output, iv, encrypt);
}

int SYS_DES3_mac(const unsigned char* input, std::size_t length, unsigned char* mac,
                 const unsigned char* iv, const unsigned char* key1, const unsigned char* key2,
                 const unsigned char* key3, int encrypt) {
    return CbcMac(TripleDes(key1, key2, key3), input, length, mac, iv, encrypt);
}

int SYS_AES_ecb(const unsigned char* input, std::size_t length, unsigned char* output,
                const unsigned char* key, std::size_t keyLength, int encrypt) {
    const AesModes* modes = ModesFor(keyLength);
    // ECB has no IV, hence the null.
    return modes == nullptr ? 1 : Aes(modes->ecb, input, length, output, nullptr, key, encrypt);
}

int SYS_AES_cbc(const unsigned char* input, std::size_t length, unsigned char* output,
                const unsigned char* iv, const unsigned char* key, std::size_t keyLength,
                int encrypt) {
    const AesModes* modes = ModesFor(keyLength);
    return modes == nullptr ? 1 : Aes(modes->cbc, input, length, output, iv, key, encrypt);
}

int SYS_CMAC_aes(const unsigned char* data, std::size_t length, unsigned char* mac,
                 const unsigned char* key, std::size_t keyLength, int compute) {
    const AesModes* modes = ModesFor(keyLength);
    if (modes == nullptr)
        return 1;
    // Comes after the key length check, so a wrong length is reported in this mode too; mac is not
    // touched.
    if (compute == 0)
        return 0;
    if (!crypto::OpenSslAvailable())
        return 1;
    const crypto::ErrorQueueGuard guard;
    std::size_t written = 0;
    // CMAC is built on the CBC form of the cipher. aesBlock is the capacity of mac, all 16 bytes
    // of which are filled; the returned pointer serves only to tell failure.
    const unsigned char* result = EVP_Q_mac(nullptr, "CMAC", nullptr, modes->cbcName, nullptr, key,
                                            keyLength, data, length, mac, aesBlock, &written);
    return result == nullptr ? 1 : 0;
}
