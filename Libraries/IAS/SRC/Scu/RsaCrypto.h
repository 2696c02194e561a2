// RSA keys in software, for the channel to a card and for what cards leave to the terminal.
#pragma once

#include "CoreLib/ByteVector.h"
#include "CoreLib/Digest.h"

#include <cstdint>
#include <memory>

struct rsa_st;

namespace IASSCU {

// One key, public or a pair. Numbers are unsigned big-endian bytes, returned without leading zeros.
// A modulus must be given without them as well: its length is that of all data.
//
// Failures are VC::CardFrameworkExceptions: "An unknown error occurred." unless stated otherwise,
// also when the key or the part of it that an operation needs isn't there, and for a lack of
// randomness. An object needs a lock of its owner when threads share it.
class CRsaCrypto {
public:
    // These replace the key; when one fails, there is none. Public exponents have at most 8 bytes
    // besides leading zeros.
    void SetPublKey(const VC::ByteVector& modulus, std::uint64_t exponent);
    void SetPublKey(const VC::ByteVector& modulus, const VC::ByteVector& exponent);
    // The modulus, the exponents, the primes, d mod (p - 1), d mod (q - 1) and 1/q mod p.
    void SetKeyPair(const VC::ByteVector& n, const VC::ByteVector& e, const VC::ByteVector& d,
                    const VC::ByteVector& p, const VC::ByteVector& q, const VC::ByteVector& dmp1,
                    const VC::ByteVector& dmq1, const VC::ByteVector& iqmp);
    // The length of the modulus as it was given; 0 without a key.
    int ModulusBytes() const { return m_modulusBytes; }

    // Signs a block as long as the modulus: zeros, and then the data. More data than that throws
    // "Length of data not consistent with mechanism.".
    VC::ByteVector PrivateEncryptRaw(const VC::ByteVector& data) const;

    // Open a signature, which has the length of the modulus: others throw "Length of encrypted data
    // not consistent with mechanism". The first gives the data in its block of type 1, or throws
    // "Encrypted data not valid."; the raw one gives as many bytes as the modulus has.
    VC::ByteVector PublicDecryptPKCS1(const VC::ByteVector& data) const;
    VC::ByteVector PublicDecryptRaw(const VC::ByteVector& data) const;

    // Whether it is a signature of that hash. Throws "Length of signature not consistent with
    // mechanism." for one that isn't as long as the modulus, and "Illegal parameter in function
    // call." for MD2 and unknown digests. The salt length may be one of OpenSSL's RSA_PSS_SALTLEN_
    // numbers.
    bool PublicVerifyPSS(const VC::ByteVector& signature, VC::CDigest::Algorithm algorithm,
                         const VC::ByteVector& hash, int saltLength) const;

    // ---- For callers to come: nothing here needs these ----

    // Adds to the random generator's entropy, which doesn't depend on it.
    void AddSeed(const VC::ByteVector& seed);
    // A modulus with an odd number of bytes throws "Illegal parameter in function call." and keeps
    // the old key.
    void GenKeyPair(int bits, std::uint64_t exponent);
    void GetPublKey(VC::ByteVector& modulus, std::uint64_t& exponent) const;
    void GetPrivKey(VC::ByteVector& d, VC::ByteVector& p, VC::ByteVector& q, VC::ByteVector& dmp1,
                    VC::ByteVector& dmq1, VC::ByteVector& iqmp) const;

    // Encipher data for the owner of the key, as many as PrivateEncryptRaw takes, less the padding.
    // Label and mask generation use the same digest, one that PublicVerifyPSS takes.
    VC::ByteVector PublicEncryptPKCS1(const VC::ByteVector& data) const;
    VC::ByteVector PublicEncryptRaw(const VC::ByteVector& data) const;
    VC::ByteVector PublicEncryptOAEP(const VC::ByteVector& data, const VC::ByteVector& label,
                                     VC::CDigest::Algorithm algorithm) const;

private:
    struct Release {
        void operator()(rsa_st* key) const;
    };
    using Key = std::unique_ptr<rsa_st, Release>;

    void Replace(Key key, int modulusBytes, std::uint64_t exponent);
    rsa_st* RequiredKey() const;
    VC::ByteVector AsBlock(const VC::ByteVector& data) const;

    Key m_key;
    std::uint64_t m_exponent = 0;
    int m_modulusBytes = 0;
};

} // namespace IASSCU
