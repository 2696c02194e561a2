#include "IAS/SRC/Applet/VlmAsymmetricAuth.h"

#include "IAS/SRC/Applet/CardKeys.h"
#include "IAS/SRC/Channels/Signature9796_2.h"
#include "IAS/SRC/Commands/Failures.h"
#include "IAS/SRC/Scu/RsaCrypto.h"

#include <algorithm>

namespace IAS {

namespace {

using VC::ByteVector;

class CRsaSign9796_2 : public CSignature9796_2 {
public:
    explicit CRsaSign9796_2(std::unique_ptr<const IASSCU::CRsaCrypto> key)
        : CSignature9796_2(Scheme1, key->ModulusBytes()), m_key(std::move(key)) {}
    ByteVector signature() override { return m_key->PrivateEncryptRaw(toBeSigned()); }

private:
    std::unique_ptr<const IASSCU::CRsaCrypto> m_key;
};

// Cards and certificates may write zeros before it.
ByteVector Number(const ByteVector& bytes) {
    const auto* const first =
        std::find_if(bytes.begin(), bytes.end(), [](unsigned char byte) { return byte != 0; });
    return VC::ByteVectorBase(first, static_cast<int>(bytes.end() - first));
}

} // namespace

VlmAsymmetricAuth::VlmAsymmetricAuth() = default;
VlmAsymmetricAuth::~VlmAsymmetricAuth() = default;

void VlmAsymmetricAuth::setIfdParameters(unsigned char keyRef, VC::CDigest::Algorithm digest,
                                         const std::vector<Certificate>& certificates,
                                         const RsaPrivateKeyBlob& key) {
    auto pair = std::make_unique<IASSCU::CRsaCrypto>();
    pair->SetKeyPair(Number(key.modulus), key.publicExponent, key.privateExponent, key.p, key.q,
                     key.dP, key.dQ, key.qInv);
    auto signer = std::make_unique<CRsaSign9796_2>(std::move(pair));
    CSmAsymmetricAuth::setIfdParameters(keyRef, digest, certificates, signer.get());
    m_signer = std::move(signer);
}

void VlmAsymmetricAuth::setIccParameters(unsigned char keyRef,
                                         const std::vector<PublicKey>& trustedKeys) {
    CSmAsymmetricAuth::setIccParameters(keyRef);
    m_cardKeyRef = keyRef;
    m_trustedKeys = trustedKeys;
    m_cardKey = {};
}

void VlmAsymmetricAuth::getIccRsaPublicKey(CCard& card, ByteVector& modulus, ByteVector& exponent) {
    const bool isKnown =
        m_cardKey.publicKeySet() || Succeeds([&] { m_cardKey = ReadTrustedKey(card); });
    VC::Require(isKnown, VC::ExcFunctionNotAllowed);
    modulus = m_cardKey.modulus;
    exponent = m_cardKey.publicExponent;
}

RsaPublicKeyBlob VlmAsymmetricAuth::ReadTrustedKey(CCard& card) const {
    RsaPublicKeyBlob key;
    key.modulus = Number(ReadKeyObject(card, kAuthentication, m_cardKeyRef, 0x81));
    key.publicExponent = Number(ReadKeyObject(card, kAuthentication, m_cardKeyRef, 0x82));
    const bool isTrusted =
        std::any_of(m_trustedKeys.begin(), m_trustedKeys.end(), [&](const PublicKey& trusted) {
            return Number(trusted.first) == key.modulus &&
                   Number(trusted.second) == key.publicExponent;
        });
    VC::Require(isTrusted && key.publicKeySet());
    return key;
}

} // namespace IAS
