// A running hash whose state can be handed to a card, which then finishes the hash itself.
#pragma once

#include "CoreLib/ByteVector.h"
#include "CryptoTools/crypto_openssl.h"

namespace VC {

// Messages may be secret: what the object kept of one is wiped at its end. A copy goes on
// independently. Failures are CardFrameworkExceptions.
class CDigest {
public:
    // The numbers of SYS_HashAlgo.
    enum Algorithm : int {
        MD2 = SYS_HASH_MD2, // known by its length only: there is no such digest
        MD5 = SYS_HASH_MD5,
        SHA1 = SYS_HASH_SHA1,
        SHA224 = SYS_HASH_SHA224,
        SHA256 = SYS_HASH_SHA256,
        SHA384 = SYS_HASH_SHA384,
        SHA512 = SYS_HASH_SHA512,
    };

    // Throw ExcIllegalParameter for an unknown algorithm and ExcNotImplemented for MD2.
    explicit CDigest(Algorithm a);
    CDigest(Algorithm a, const ByteVector& data);
    CDigest(const CDigest&) = default;
    CDigest& operator=(const CDigest&) = default;
    virtual ~CDigest();

    Algorithm alg() const { return m_algorithm; }
    // The length of the digest in bytes. Throws ExcIllegalParameter for an unknown algorithm.
    static int length(Algorithm a);
    int length() const { return length(m_algorithm); }

    // Starts again with an empty message.
    void init();
    void update(const unsigned char* data, unsigned long n);
    void update(const ByteVector& data);

    // The digest of the message so far, which may still be continued.
    operator ByteVector() const;

    // What a card needs to finish the hash: the message bits already hashed (8 bytes, 16 for
    // SHA-384 and SHA-512), the chaining value after them, and the rest of the message, which is
    // empty only when the message is. Throws ExcFail for MD5.
    void getState(ByteVector& bitCount, ByteVector& chainingValue, ByteVector& remainder) const;

    // Throws ExcIllegalParameter for an unknown algorithm and ExcFail for MD2.
    static ByteVector hmac(Algorithm a, const ByteVector& key, const ByteVector& data);

private:
    Algorithm m_algorithm;
    SYS_HashContext m_context{};   // has taken whole blocks only
    unsigned char m_buffer[128]{}; // the message after them, up to a whole block
    unsigned long m_buffered = 0;
};

} // namespace VC
