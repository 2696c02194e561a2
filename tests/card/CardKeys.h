// What a card computes with its private keys.
#pragma once

#include "TestSupport.h"

#include <openssl/evp.h>
#include <openssl/x509.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

namespace test {

using Key = std::shared_ptr<EVP_PKEY>;

// Key pairs for test cards, always the same: RSA with 2048 bits, and on the curve P-256.
Key TestRsaKey();
Key TestEcKey();
Key LoadKey(const std::string& name); // one of the files in keys

// New ones. Those for RSA take long.
Key NewRsaKey(std::size_t bits = 1024);
Key NewEcKey(const char* curve = "prime256v1");

// Signed with the key itself.
using Certificate = std::unique_ptr<X509, decltype(&X509_free)>;
constexpr const char* kNotBefore = "20200101000000Z";
constexpr const char* kNotAfter = "20491231235959Z";
Certificate NewCertificate(const std::string& holder, long serialNumber, const Key& key);
Bytes DerOf(const Certificate& certificate);

// What the algorithm reference of a security environment names: 42 is PKCS #1 signatures of SHA-256
// digests, 1a is decryption with PKCS #1 padding. The operations throw std::invalid_argument for
// what a key can't do.
class CardAlgorithm {
public:
    explicit CardAlgorithm(std::uint8_t reference);

    bool Signs() const;
    bool Fits(const Key& key) const;

    // The digest of a message of which the terminal hashed all but the rest: it gives the chaining
    // value and behind it the number of bits.
    Bytes FinishDigest(const Bytes& state, const Bytes& rest) const;
    Bytes Digest(const Bytes& message) const;
    // ECDSA gives both numbers, each as long as the curve's order.
    Bytes Sign(const Key& key, const Bytes& digest) const;
    // Whether that is such a signature; ECDSA only.
    bool Verify(const Key& key, const Bytes& digest, const Bytes& signature) const;
    // The other party's point gives the shared secret.
    Bytes Decipher(const Key& key, const Bytes& cryptogram) const;

private:
    struct Scheme;

    const Scheme* m_scheme;
    const EVP_MD* m_digest; // null for data that aren't a digest
};

// The data objects in which a card gives the public key.
Bytes PublicKeyObjects(const Key& key);

} // namespace test
