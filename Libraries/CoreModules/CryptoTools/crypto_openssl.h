// Cryptography for the rest of the system: digests, ciphers, MACs, RSA, random bytes, and the
// protection of secrets that stay in memory.
//
// Every function may be called from any thread and keeps no reference to what it is given. Buffers
// belong to the caller and are not checked for size unless a capacity is passed. Unless stated
// otherwise the result is 0 on success. OpenSSL's error queue is left as it was found.
#pragma once

#include <openssl/md5.h>
#include <openssl/sha.h>

#include <cstddef>
#include <cstdint>

// The numbers of the digests; VC::CDigest uses the same. MD2 is known by number only: no function
// computes it.
enum SYS_HashAlgo : int {
    SYS_HASH_MD2 = 1,
    SYS_HASH_MD5 = 2,
    SYS_HASH_SHA1 = 3,
    SYS_HASH_SHA224 = 4,
    SYS_HASH_SHA256 = 5,
    SYS_HASH_SHA384 = 6,
    SYS_HASH_SHA512 = 7,
};

// A running digest of any algorithm. Zero-initialize it; SYS_Hash_Init starts it. It may be copied
// at any moment, and both copies continue on their own.
struct SYS_HashContext {
    std::int32_t algorithm;
    union {
        MD5_CTX md5;
        SHA_CTX sha1;
        SHA256_CTX sha256;
        SHA512_CTX sha512;
    } state;
};

extern "C" {

// ---- Digests ----

// The digest of the data, in one call.
int SYS_MD5(const void* data, std::size_t length, unsigned char* digest);
int SYS_SHA1(const void* data, std::size_t length, unsigned char* digest);
int SYS_SHA224(const void* data, std::size_t length, unsigned char* digest);
int SYS_SHA256(const void* data, std::size_t length, unsigned char* digest);
int SYS_SHA384(const void* data, std::size_t length, unsigned char* digest);
int SYS_SHA512(const void* data, std::size_t length, unsigned char* digest);

// The digest of data that comes in pieces. After Final a context must be started again before it
// takes more data.
int SYS_MD5_Init(MD5_CTX* context);
int SYS_MD5_Update(MD5_CTX* context, const void* data, std::size_t length);
int SYS_MD5_Final(unsigned char* digest, MD5_CTX* context);
int SYS_SHA1_Init(SHA_CTX* context);
int SYS_SHA1_Update(SHA_CTX* context, const void* data, std::size_t length);
int SYS_SHA1_Final(unsigned char* digest, SHA_CTX* context);
int SYS_SHA224_Init(SHA256_CTX* context);
int SYS_SHA224_Update(SHA256_CTX* context, const void* data, std::size_t length);
int SYS_SHA224_Final(unsigned char* digest, SHA256_CTX* context);
int SYS_SHA256_Init(SHA256_CTX* context);
int SYS_SHA256_Update(SHA256_CTX* context, const void* data, std::size_t length);
int SYS_SHA256_Final(unsigned char* digest, SHA256_CTX* context);
int SYS_SHA384_Init(SHA512_CTX* context);
int SYS_SHA384_Update(SHA512_CTX* context, const void* data, std::size_t length);
int SYS_SHA384_Final(unsigned char* digest, SHA512_CTX* context);
int SYS_SHA512_Init(SHA512_CTX* context);
int SYS_SHA512_Update(SHA512_CTX* context, const void* data, std::size_t length);
int SYS_SHA512_Final(unsigned char* digest, SHA512_CTX* context);

// The chaining values of a running digest and the number of message bits it has taken, as a low and
// a high word. The chaining values cover whole blocks only. -1 for a null context. The SHA-256
// function serves SHA-224 as well, the SHA-512 function SHA-384.
int SYS_SHA1_GetContext(const SHA_CTX* context, std::uint32_t* h0, std::uint32_t* h1,
                        std::uint32_t* h2, std::uint32_t* h3, std::uint32_t* h4,
                        std::uint32_t* bitsLow, std::uint32_t* bitsHigh);
int SYS_SHA256_GetContext(const SHA256_CTX* context, std::uint32_t* h0, std::uint32_t* h1,
                          std::uint32_t* h2, std::uint32_t* h3, std::uint32_t* h4,
                          std::uint32_t* h5, std::uint32_t* h6, std::uint32_t* h7,
                          std::uint32_t* bitsLow, std::uint32_t* bitsHigh);
int SYS_SHA512_GetContext(const SHA512_CTX* context, std::uint64_t* h0, std::uint64_t* h1,
                          std::uint64_t* h2, std::uint64_t* h3, std::uint64_t* h4,
                          std::uint64_t* h5, std::uint64_t* h6, std::uint64_t* h7,
                          std::uint64_t* bitsLow, std::uint64_t* bitsHigh);

// The same digests, chosen by SYS_HashAlgo number. -1 for a null context and for a number that has
// no digest, MD2 included; a refused Init leaves the context as it was.
int SYS_Hash(int algorithm, const void* data, std::size_t length, unsigned char* digest);
int SYS_Hash_Init(int algorithm, SYS_HashContext* context);
int SYS_Hash_Update(SYS_HashContext* context, const void* data, std::size_t length);
int SYS_Hash_Final(unsigned char* digest, SYS_HashContext* context);

// The digest length in bytes, or -1 as above.
int SYS_Hash_Algo_Length(int algorithm);
int SYS_Hash_Length(const SYS_HashContext* context);

// The HMAC of the data, as long as the digest. -1 for an unknown algorithm or when OpenSSL fails.
int SYS_HMAC(int algorithm, const unsigned char* key, std::int32_t keyLength, const void* data,
             std::size_t length, unsigned char* mac);

// ---- Ciphers and MACs ----

// encrypt: 0 deciphers, anything else enciphers. Data must be whole blocks (8 bytes for DES, 16 for
// AES) and an AES key 16, 24 or 32 bytes long; otherwise, or when OpenSSL fails, the result is 1.
// Refused lengths write nothing. IVs are one block long and are not changed. Output may be the
// input buffer itself.
int SYS_DES_ecb(const unsigned char* input, std::size_t length, unsigned char* output,
                const unsigned char* key, int encrypt);
int SYS_DES_cbc(const unsigned char* input, std::size_t length, unsigned char* output,
                const unsigned char* iv, const unsigned char* key, int encrypt);
int SYS_DES3_ecb(const unsigned char* input, std::size_t length, unsigned char* output,
                 const unsigned char* key1, const unsigned char* key2, const unsigned char* key3,
                 int encrypt);
int SYS_DES3_cbc(const unsigned char* input, std::size_t length, unsigned char* output,
                 const unsigned char* iv, const unsigned char* key1, const unsigned char* key2,
                 const unsigned char* key3, int encrypt);
int SYS_AES_ecb(const unsigned char* input, std::size_t length, unsigned char* output,
                const unsigned char* key, std::size_t keyLength, int encrypt);
int SYS_AES_cbc(const unsigned char* input, std::size_t length, unsigned char* output,
                const unsigned char* iv, const unsigned char* key, std::size_t keyLength,
                int encrypt);

// The 8-byte CBC-MAC: each block is combined with the result before it, the IV first, and run
// through the cipher in the given direction. Empty data write no MAC. Lengths as above.
int SYS_DES_mac(const unsigned char* input, std::size_t length, unsigned char* mac,
                const unsigned char* iv, const unsigned char* key, int encrypt);
int SYS_DES3_mac(const unsigned char* input, std::size_t length, unsigned char* mac,
                 const unsigned char* iv, const unsigned char* key1, const unsigned char* key2,
                 const unsigned char* key3, int encrypt);

// The 16-byte AES-CMAC of data of any length. With compute 0 only the key length is checked. 1 for
// a wrong key length or when OpenSSL fails.
int SYS_CMAC_aes(const unsigned char* data, std::size_t length, unsigned char* mac,
                 const unsigned char* key, std::size_t keyLength, int compute);

// ---- RSA ----

// Big numbers are unsigned big-endian bytes. Padding is an OpenSSL padding number (RSA_NO_PADDING
// and so on). Outputs take as many bytes as the modulus has. Failures answer -1; all but those of
// SYS_RSA_PSS_Verify and of the OAEP encoding also write OpenSSL's reason to standard error.

// The public-key operation.
int SYS_RSA_exp(const unsigned char* input, std::int32_t inputLength, const unsigned char* exponent,
                std::int32_t exponentLength, const unsigned char* modulus,
                std::int32_t modulusLength, unsigned char* output, int padding);

// The private-key operation. All components are needed.
int SYS_RSA_exp_crt(const unsigned char* input, std::int32_t inputLength,
                    const unsigned char* publicExponent, std::int32_t publicExponentLength,
                    const unsigned char* privateExponent, std::int32_t privateExponentLength,
                    const unsigned char* p, std::int32_t pLength, const unsigned char* q,
                    std::int32_t qLength, const unsigned char* pExponent,
                    std::int32_t pExponentLength, const unsigned char* qExponent,
                    std::int32_t qExponentLength, const unsigned char* coefficient,
                    std::int32_t coefficientLength, unsigned char* output, int padding);

// Makes a key pair with the given public exponent of at most 8 bytes. Every component is written
// without leading zeros, with its length: the private exponent and the modulus take up to the size
// of the modulus, the others half of it. The caller wipes them (SYS_CLEAN).
int SYS_RSA_generate_key(int modulusBits, const unsigned char* publicExponent,
                         std::int32_t publicExponentLength, unsigned char* privateExponent,
                         std::int32_t* privateExponentLength, unsigned char* p,
                         std::int32_t* pLength, unsigned char* q, std::int32_t* qLength,
                         unsigned char* pExponent, std::int32_t* pExponentLength,
                         unsigned char* qExponent, std::int32_t* qExponentLength,
                         unsigned char* coefficient, std::int32_t* coefficientLength,
                         unsigned char* modulus, std::int32_t* modulusLength);

// RSAES-OAEP; label and mask generation use the digest of that SYS_HashAlgo number. The message may
// have the modulus length - 2 * digest length - 2 bytes. Errors of the encoding, a longer message
// among them, are left in OpenSSL's error queue.
int SYS_RSA_OAEP_Encrypt(const unsigned char* message, std::int32_t messageLength,
                         const unsigned char* exponent, std::int32_t exponentLength,
                         const unsigned char* modulus, std::int32_t modulusLength,
                         const unsigned char* label, std::int32_t labelLength, int algorithm,
                         unsigned char* output);

// RSASSA-PSS: 0 only for a valid signature. The hash is that of the message; its length follows
// from the algorithm, so hashLength is ignored. saltLength is handed to OpenSSL, where negative
// values have meanings of their own (-2 accepts any length): callers check what they were given.
int SYS_RSA_PSS_Verify(const unsigned char* hash, std::int32_t hashLength,
                       const unsigned char* signature, std::int32_t signatureLength,
                       const unsigned char* exponent, std::int32_t exponentLength,
                       const unsigned char* modulus, std::int32_t modulusLength, int saltLength,
                       int algorithm);

// ---- Random bytes and secrets ----

// Fills the buffer with random bytes fit for keys. -1 when the generator fails: the buffer must not
// be used then.
int SYS_RAND(void* buffer, std::int32_t length);

// Mixes the bytes into the generator, which seeds itself and doesn't depend on them.
int SYS_RAND_seed(const void* buffer, std::int32_t length);

// Overwrites the buffer in a way the compiler can't drop.
void SYS_CLEAN(void* buffer, std::size_t length);

// Masks (mode 1) up to 503 bytes with a repeated key after padding them to a multiple of 8, or
// removes mask and padding (mode 0). This hides, it doesn't encrypt. outputLength holds the
// capacity and receives the length; a null output only asks for the length. 1 for a refused input,
// an empty key, a wrong padding or too small a capacity; the latter sets outputLength to a
// sufficient one.
int SYS_MASK(const unsigned char* input, std::uint32_t inputLength, const unsigned char* key,
             std::uint32_t keyLength, unsigned char* output, std::uint32_t* outputLength,
             std::uint32_t mode);

// Protects a secret kept in memory (mode 1) or recovers it (any other mode). Every library or
// program that contains this code has a key of its own, made at the first call: only it, or a fork
// of it, can recover what it protected. Equal secrets look equal. The protected form has up to 16
// bytes more. outputLength holds the capacity and receives the length; a null output only asks for
// the length. Output may be the input buffer itself. -1 for a refused input, too small a capacity,
// damaged data, or a failed random generator; a later call may then succeed.
int SYS_Secure_Memory(const unsigned char* input, std::uint32_t inputLength, unsigned char* output,
                      std::uint32_t* outputLength, int mode);

} // extern "C"
