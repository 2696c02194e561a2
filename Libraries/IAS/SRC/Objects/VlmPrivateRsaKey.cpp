/*
 * Supplies the RSA side of a private key: where a new pair comes from, how its public numbers are
 * read back, and how a signature is checked against them. A pair that is generated or given only
 * waits in m_pair; the card is not involved at that point. The public numbers come from the card,
 * for the current record or for one that the caller hands in.
 */
#include "IAS/SRC/Objects/VlmPrivateRsaKey.h"

#include "IAS/SRC/Card/OperationTable.h"
#include "IAS/SRC/Commands/Failures.h"
#include "IAS/SRC/Scu/RsaCrypto.h"

namespace IAS {

using VC::ByteVector;

VlmPrivateRsaKey::VlmPrivateRsaKey(VlmCard& card, int cia, ProtectionClass read,
                                   ProtectionClass update)
    : VlmPrivateKey(card, cia, read, update) {}

VlmPrivateRsaKey::VlmPrivateRsaKey(VlmCard& card, const ObjectHandle& handle)
    : VlmPrivateKey(card, handle) {
    // Runs here and not in the base constructor, where virtual calls would not yet reach this
    // class's overrides.
    LearnProtection();
}

const CCioPrivateRSAKey& VlmPrivateRsaKey::Record() const {
    return m_record.CurrentAs<CCioPrivateRSAKey>(VC::ExcFail);
}

std::unique_ptr<CCioPrivateKey> VlmPrivateRsaKey::EmptyRecord() const {
    return std::make_unique<CCioPrivateRSAKey>();
}

int VlmPrivateRsaKey::keySizeBits() const {
    return Record().modulusLength();
}

void VlmPrivateRsaKey::generateKeyPair(int bits, const ByteVector& publicExponent) {
    RequireNew();
    // Replaces a pair that was made or given earlier, so the last call counts.
    m_pair = NewKeyPair::MadeRsa(bits, publicExponent);
}

void VlmPrivateRsaKey::value(const RsaPrivateKeyBlob& key) {
    RequireNew();
    m_pair = NewKeyPair::Given(key);
}

RsaPrivateKeyBlob VlmPrivateRsaKey::value() const {
    RsaPrivateKeyBlob key;
    const CCioPrivateRSAKey record = Record();
    // Only the public numbers are filled in; the private members stay as the blob's constructor
    // left them.
    m_record.card().getRsaPublicKey(cia(), record, key);
    return key;
}

ByteVector VlmPrivateRsaKey::PublicNumbers(const CCioPrivateKey& record) const {
    RsaPublicKeyBlob key;
    m_record.card().getRsaPublicKey(cia(), record, key);
    return key.modulus;
}

// No other key's signature has the padding of PKCS #1 in its block.
bool VlmPrivateRsaKey::HasSigned(const CCioPrivateKey& record, CryptoOperation operation,
                                 const ByteVector& hash, const ByteVector& signature) const {
    // Read outside of Succeeds, so that a failure to get the key reaches the caller and is not
    // taken for a wrong signature.
    RsaPublicKeyBlob key;
    m_record.card().getRsaPublicKey(cia(), record, key);
    return Succeeds([&] {
        IASSCU::CRsaCrypto rsa;
        rsa.SetPublKey(key.modulus, key.publicExponent);
        if (RowOf(operation).family != Family::Pss)
            return void(rsa.PublicDecryptPKCS1(signature));
        const VC::CDigest::Algorithm algorithm = HashOf(operation).algorithm;
        // With PSS the hash takes part in the check, and the last argument is the digest's length,
        // 32 bytes for SHA-256.
        VC::Require(
            rsa.PublicVerifyPSS(signature, algorithm, hash, VC::CDigest::length(algorithm)));
    });
}

} // namespace IAS
