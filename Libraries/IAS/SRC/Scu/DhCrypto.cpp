// The low-level calls take a group as cards give it: two bare numbers.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "IAS/SRC/Scu/DhCrypto.h"

#include "IAS/SRC/Scu/OpenSsl.h"
#include "IAS/SRC/Scu/Random.h"

#include <openssl/dh.h>

namespace IASSCU {

// Once OpenSSL has shut down, the key is left alone, as DH_free would call into a library that has
// already cleaned up.
void CDhCrypto::Release::operator()(dh_st* key) const {
    if (crypto::OpenSslAvailable())
        DH_free(key);
}

void CDhCrypto::AddSeed(const VC::ByteVector& seed) {
    SeedRandom(seed);
}

void CDhCrypto::SetParameters(const VC::ByteVector& p, const VC::ByteVector& g) {
    const OpenSslCall call;
    Number prime = ByteVector2BN(p);
    Number generator = ByteVector2BN(g);
    std::unique_ptr<dh_st, Release> key(DH_new());
    // DH_set0_pqg takes the numbers over only when it succeeds. They are released after the check,
    // so a failure still frees them here and success doesn't free them twice.
    Require(key && DH_set0_pqg(key.get(), prime.get(), nullptr, generator.get()) == 1);
    prime.release();
    generator.release();
    m_key = std::move(key);
}

void CDhCrypto::GenerateKey() {
    const OpenSslCall call;
    Require(m_key != nullptr);
    // OpenSSL would keep the private value that an object already has.
    std::unique_ptr<dh_st, Release> key(DHparams_dup(m_key.get()));
    Require(key && DH_generate_key(key.get()) == 1);
    m_key = std::move(key);
}

VC::ByteVector CDhCrypto::PublicKey() const {
    const OpenSslCall call;
    Require(m_key != nullptr);
    // Before GenerateKey the number is null, which BN2ByteVector refuses.
    return BN2ByteVector(DH_get0_pub_key(m_key.get()));
}

VC::ByteVector CDhCrypto::ComputeKey(const VC::ByteVector& peerPublic) const {
    const OpenSslCall call;
    Require(m_key != nullptr);
    const Number peer = ByteVector2BN(peerPublic);
    VC::ByteVector secret = VC::ByteVector::Zeros(DH_size(m_key.get()));
    // DH_compute_key drops leading zeros and returns the length: 255 for a p of 256 bytes shows a
    // lost zero, and -1 a failure. One comparison catches both.
    Require(DH_compute_key(secret.begin(), peer.get(), m_key.get()) == secret.size());
    return secret;
}

} // namespace IASSCU
