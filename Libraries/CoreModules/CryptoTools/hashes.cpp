// The low-level digest calls are deprecated, but only they let the inner state be read.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "crypto_openssl.h"
#include "openssl_support.h"

#include <openssl/hmac.h>

namespace {

// Starts, feeds and finishes a context on the stack. The type of the context follows from the
// functions passed in: SHA224_Init yields SHA256_CTX, for example. OpenSSL's calls answer 1 for
// success, the functions here 0, so their results are not passed on.
template <typename Context>
int DigestAtOnce(int (*init)(Context*), int (*update)(Context*, const void*, std::size_t),
                 int (*final)(unsigned char*, Context*), const void* data, std::size_t length,
                 unsigned char* digest) {
    Context context;
    init(&context);
    update(&context, data, length);
    final(digest, &context);
    // The context has held chaining values and pieces of the message, which may be secret.
    OPENSSL_cleanse(&context, sizeof context);
    return 0;
}

} // namespace

// The EVP form of a SYS_HashAlgo number, as SYS_HMAC needs it. The objects are OpenSSL's own and
// must not be freed. Null for MD2 and for unknown numbers.
const EVP_MD* crypto::DigestOf(int algorithm) {
    switch (algorithm) {
    case SYS_HASH_MD5:
        return EVP_md5();
    case SYS_HASH_SHA1:
        return EVP_sha1();
    case SYS_HASH_SHA224:
        return EVP_sha224();
    case SYS_HASH_SHA256:
        return EVP_sha256();
    case SYS_HASH_SHA384:
        return EVP_sha384();
    case SYS_HASH_SHA512:
        return EVP_sha512();
    default:
        return nullptr;
    }
}

// Writes 16 bytes.
int SYS_MD5(const void* data, std::size_t length, unsigned char* digest) {
    return DigestAtOnce(MD5_Init, MD5_Update, MD5_Final, data, length, digest);
}

// Writes 20 bytes.
int SYS_SHA1(const void* data, std::size_t length, unsigned char* digest) {
    return DigestAtOnce(SHA1_Init, SHA1_Update, SHA1_Final, data, length, digest);
}

// SHA-256 with other starting values and a shortened result: 28 bytes are written.
int SYS_SHA224(const void* data, std::size_t length, unsigned char* digest) {
    return DigestAtOnce(SHA224_Init, SHA224_Update, SHA224_Final, data, length, digest);
}

// Writes 32 bytes.
int SYS_SHA256(const void* data, std::size_t length, unsigned char* digest) {
    return DigestAtOnce(SHA256_Init, SHA256_Update, SHA256_Final, data, length, digest);
}

// SHA-512 with other starting values and a shortened result: 48 bytes are written.
int SYS_SHA384(const void* data, std::size_t length, unsigned char* digest) {
    return DigestAtOnce(SHA384_Init, SHA384_Update, SHA384_Final, data, length, digest);
}

// Writes 64 bytes.
int SYS_SHA512(const void* data, std::size_t length, unsigned char* digest) {
    return DigestAtOnce(SHA512_Init, SHA512_Update, SHA512_Final, data, length, digest);
}

// This and the functions for pieces below turn OpenSSL's 1 for success into the 0 of this
// interface. None of them checks the context for null; the SYS_Hash functions do.
int SYS_MD5_Init(MD5_CTX* context) {
    MD5_Init(context);
    return 0;
}

int SYS_MD5_Update(MD5_CTX* context, const void* data, std::size_t length) {
    MD5_Update(context, data, length);
    return 0;
}

int SYS_MD5_Final(unsigned char* digest, MD5_CTX* context) {
    MD5_Final(digest, context);
    return 0;
}

int SYS_SHA1_Init(SHA_CTX* context) {
    SHA1_Init(context);
    return 0;
}

int SYS_SHA1_Update(SHA_CTX* context, const void* data, std::size_t length) {
    SHA1_Update(context, data, length);
    return 0;
}

int SYS_SHA1_Final(unsigned char* digest, SHA_CTX* context) {
    SHA1_Final(digest, context);
    return 0;
}

// Shares its context type with SHA-256, but sets other starting values and records a digest length
// of 28 bytes in the context. The compiler can't tell the two apart, so a context must stay with
// the functions of the algorithm that started it.
int SYS_SHA224_Init(SHA256_CTX* context) {
    SHA224_Init(context);
    return 0;
}

int SYS_SHA224_Update(SHA256_CTX* context, const void* data, std::size_t length) {
    SHA224_Update(context, data, length);
    return 0;
}

int SYS_SHA224_Final(unsigned char* digest, SHA256_CTX* context) {
    SHA224_Final(digest, context);
    return 0;
}

int SYS_SHA256_Init(SHA256_CTX* context) {
    SHA256_Init(context);
    return 0;
}

int SYS_SHA256_Update(SHA256_CTX* context, const void* data, std::size_t length) {
    SHA256_Update(context, data, length);
    return 0;
}

int SYS_SHA256_Final(unsigned char* digest, SHA256_CTX* context) {
    SHA256_Final(digest, context);
    return 0;
}

// Related to SHA-512 as SHA-224 is to SHA-256: the same context type, other starting values and a
// recorded length of 48 bytes.
int SYS_SHA384_Init(SHA512_CTX* context) {
    SHA384_Init(context);
    return 0;
}

int SYS_SHA384_Update(SHA512_CTX* context, const void* data, std::size_t length) {
    SHA384_Update(context, data, length);
    return 0;
}

int SYS_SHA384_Final(unsigned char* digest, SHA512_CTX* context) {
    SHA384_Final(digest, context);
    return 0;
}

int SYS_SHA512_Init(SHA512_CTX* context) {
    SHA512_Init(context);
    return 0;
}

int SYS_SHA512_Update(SHA512_CTX* context, const void* data, std::size_t length) {
    SHA512_Update(context, data, length);
    return 0;
}

int SYS_SHA512_Final(unsigned char* digest, SHA512_CTX* context) {
    SHA512_Final(digest, context);
    return 0;
}

// Reads the state without changing it, so the digest can go on afterwards. After 100 bytes the
// count is 800 bits, but the chaining values cover the first 64 bytes only; the other 36 wait in
// the context and are not handed out. The output pointers are not checked for null.
int SYS_SHA1_GetContext(const SHA_CTX* context, std::uint32_t* h0, std::uint32_t* h1,
                        std::uint32_t* h2, std::uint32_t* h3, std::uint32_t* h4,
                        std::uint32_t* bitsLow, std::uint32_t* bitsHigh) {
    if (context == nullptr)
        return -1;
    *h0 = context->h0;
    *h1 = context->h1;
    *h2 = context->h2;
    *h3 = context->h3;
    *h4 = context->h4;
    *bitsLow = context->Nl;
    *bitsHigh = context->Nh;
    return 0;
}

// Blocks are 64 bytes: after 200 bytes the count is 1600 bits, the chaining values cover 192 bytes
// and 8 are waiting. For SHA-224 all eight words are given, although its digest uses seven.
int SYS_SHA256_GetContext(const SHA256_CTX* context, std::uint32_t* h0, std::uint32_t* h1,
                          std::uint32_t* h2, std::uint32_t* h3, std::uint32_t* h4,
                          std::uint32_t* h5, std::uint32_t* h6, std::uint32_t* h7,
                          std::uint32_t* bitsLow, std::uint32_t* bitsHigh) {
    if (context == nullptr)
        return -1;
    // The order matters: entry i receives chaining value i.
    std::uint32_t* const words[] = {h0, h1, h2, h3, h4, h5, h6, h7};
    for (int i = 0; i < 8; ++i)
        *words[i] = context->h[i];
    *bitsLow = context->Nl;
    *bitsHigh = context->Nh;
    return 0;
}

// Blocks are 128 bytes and words 64 bits here: after 200 bytes the count is 1600 bits, the
// chaining values cover 128 bytes and 72 are waiting.
int SYS_SHA512_GetContext(const SHA512_CTX* context, std::uint64_t* h0, std::uint64_t* h1,
                          std::uint64_t* h2, std::uint64_t* h3, std::uint64_t* h4,
                          std::uint64_t* h5, std::uint64_t* h6, std::uint64_t* h7,
                          std::uint64_t* bitsLow, std::uint64_t* bitsHigh) {
    if (context == nullptr)
        return -1;
    std::uint64_t* const words[] = {h0, h1, h2, h3, h4, h5, h6, h7};
    for (int i = 0; i < 8; ++i)
        *words[i] = context->h[i];
    *bitsLow = context->Nl;
    *bitsHigh = context->Nh;
    return 0;
}

// The digest buffer must fit the chosen algorithm, see SYS_Hash_Algo_Length. With a refused number
// it is not written.
int SYS_Hash(int algorithm, const void* data, std::size_t length, unsigned char* digest) {
    switch (algorithm) {
    case SYS_HASH_MD5:
        return SYS_MD5(data, length, digest);
    case SYS_HASH_SHA1:
        return SYS_SHA1(data, length, digest);
    case SYS_HASH_SHA224:
        return SYS_SHA224(data, length, digest);
    case SYS_HASH_SHA256:
        return SYS_SHA256(data, length, digest);
    case SYS_HASH_SHA384:
        return SYS_SHA384(data, length, digest);
    case SYS_HASH_SHA512:
        return SYS_SHA512(data, length, digest);
    default:
        return -1;
    }
}

// Starts the union member that belongs to the algorithm. Update and Final must pick the same
// member for the same number, so a new algorithm has to be added to all three switches, and to
// DigestOf, SYS_Hash and SYS_Hash_Algo_Length.
int SYS_Hash_Init(int algorithm, SYS_HashContext* context) {
    if (context == nullptr)
        return -1;
    switch (algorithm) {
    case SYS_HASH_MD5:
        SYS_MD5_Init(&context->state.md5);
        break;
    case SYS_HASH_SHA1:
        SYS_SHA1_Init(&context->state.sha1);
        break;
    // SHA-224 lives in the sha256 member, and SHA-384 in the sha512 member.
    case SYS_HASH_SHA224:
        SYS_SHA224_Init(&context->state.sha256);
        break;
    case SYS_HASH_SHA256:
        SYS_SHA256_Init(&context->state.sha256);
        break;
    case SYS_HASH_SHA384:
        SYS_SHA384_Init(&context->state.sha512);
        break;
    case SYS_HASH_SHA512:
        SYS_SHA512_Init(&context->state.sha512);
        break;
    default:
        return -1;
    }
    // Stored only once the number is known to be good, so a refused call changes nothing. Update,
    // Final and SYS_Hash_Length go by this field.
    context->algorithm = algorithm;
    return 0;
}

// The algorithm comes from the context. One that was zero-initialized but never started holds 0,
// which matches no case, and is refused with -1.
int SYS_Hash_Update(SYS_HashContext* context, const void* data, std::size_t length) {
    if (context == nullptr)
        return -1;
    switch (context->algorithm) {
    case SYS_HASH_MD5:
        return SYS_MD5_Update(&context->state.md5, data, length);
    case SYS_HASH_SHA1:
        return SYS_SHA1_Update(&context->state.sha1, data, length);
    case SYS_HASH_SHA224:
        return SYS_SHA224_Update(&context->state.sha256, data, length);
    case SYS_HASH_SHA256:
        return SYS_SHA256_Update(&context->state.sha256, data, length);
    case SYS_HASH_SHA384:
        return SYS_SHA384_Update(&context->state.sha512, data, length);
    case SYS_HASH_SHA512:
        return SYS_SHA512_Update(&context->state.sha512, data, length);
    default:
        return -1;
    }
}

// Writes as many bytes as SYS_Hash_Length tells. The algorithm number stays in the context, so the
// length can still be asked for afterwards, but the state must be started again before more data.
int SYS_Hash_Final(unsigned char* digest, SYS_HashContext* context) {
    if (context == nullptr)
        return -1;
    switch (context->algorithm) {
    case SYS_HASH_MD5:
        return SYS_MD5_Final(digest, &context->state.md5);
    case SYS_HASH_SHA1:
        return SYS_SHA1_Final(digest, &context->state.sha1);
    case SYS_HASH_SHA224:
        return SYS_SHA224_Final(digest, &context->state.sha256);
    case SYS_HASH_SHA256:
        return SYS_SHA256_Final(digest, &context->state.sha256);
    case SYS_HASH_SHA384:
        return SYS_SHA384_Final(digest, &context->state.sha512);
    case SYS_HASH_SHA512:
        return SYS_SHA512_Final(digest, &context->state.sha512);
    default:
        return -1;
    }
}

// 16, 20, 28, 32, 48 and 64 bytes, in the order of the cases. Callers can size their buffers by it
// and test whether a number is supported.
int SYS_Hash_Algo_Length(int algorithm) {
    switch (algorithm) {
    case SYS_HASH_MD5:
        return MD5_DIGEST_LENGTH;
    case SYS_HASH_SHA1:
        return SHA_DIGEST_LENGTH;
    case SYS_HASH_SHA224:
        return SHA224_DIGEST_LENGTH;
    case SYS_HASH_SHA256:
        return SHA256_DIGEST_LENGTH;
    case SYS_HASH_SHA384:
        return SHA384_DIGEST_LENGTH;
    case SYS_HASH_SHA512:
        return SHA512_DIGEST_LENGTH;
    default:
        return -1;
    }
}

// Also -1 for a zeroed context that was not started, as its algorithm is 0.
int SYS_Hash_Length(const SYS_HashContext* context) {
    return context == nullptr ? -1 : SYS_Hash_Algo_Length(context->algorithm);
}

// Computes the whole HMAC in one call through EVP, unlike the digests above, which use the
// low-level calls. The key may be empty.
int SYS_HMAC(int algorithm, const unsigned char* key, std::int32_t keyLength, const void* data,
             std::size_t length, unsigned char* mac) {
    // OpenSSL takes the key length as an int, so a negative one is turned away before it gets
    // there.
    if (keyLength < 0 || !crypto::OpenSslAvailable())
        return -1;
    const crypto::ErrorQueueGuard guard;
    const EVP_MD* digest = crypto::DigestOf(algorithm);
    if (digest == nullptr)
        return -1;
    const auto* message = static_cast<const unsigned char*>(data);
    // Only lends an empty key an address: with keyLength 0 the byte is not read.
    constexpr unsigned char kEmpty = 0;
    if (key == nullptr) // which would stand for a key set before
        key = &kEmpty;
    // The length of the result isn't asked for, as it follows from the algorithm: 32 bytes for
    // SHA-256, for example. mac must have room for it.
    return HMAC(digest, key, keyLength, message, length, mac, nullptr) == nullptr ? -1 : 0;
}
