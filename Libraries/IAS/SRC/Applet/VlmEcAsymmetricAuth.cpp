#include "IAS/SRC/Applet/VlmEcAsymmetricAuth.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CryptLib/EcCrypto.h"
#include "IAS/SRC/Applet/CardKeys.h"
#include "IAS/SRC/Commands/Failures.h"

#include <algorithm>

namespace IAS {

using VC::ByteVector;

VlmEcAsymmetricAuth::VlmEcAsymmetricAuth() = default;
VlmEcAsymmetricAuth::~VlmEcAsymmetricAuth() = default;

void VlmEcAsymmetricAuth::setIfdParameters(unsigned char keyRef, VC::CDigest::Algorithm digest,
                                           const std::vector<ByteVector>& certificates,
                                           const EcPrivateKeyBlob& key) {
    auto pair = std::make_unique<VC::CEcCrypto>();
    pair->SetParameters(VC::AsString(key.curve));
    pair->SetPublicKey(key.x, key.y);
    pair->SetPrivateKey(key.d, false);
    CSmEcAsymmetricAuth::setIfdParameters(keyRef, digest, certificates, pair.get());
    m_key = std::move(pair);
}

void VlmEcAsymmetricAuth::setIccParameters(unsigned char keyRef,
                                           const std::vector<PublicKey>& trustedKeys) {
    CSmEcAsymmetricAuth::setIccParameters(keyRef);
    m_cardKeyRef = keyRef;
    m_trustedKeys = trustedKeys;
    m_cardKey = {std::string(), ByteVector()};
}

void VlmEcAsymmetricAuth::getIccEcPublicKey(CCard& card, std::string& curve, ByteVector& x,
                                            ByteVector& y) {
    const bool isKnown =
        !m_cardKey.first.empty() || Succeeds([&] { m_cardKey = ReadTrustedKey(card); });
    VC::Require(isKnown, VC::ExcFunctionNotAllowed);
    const ByteVector& point = m_cardKey.second;
    const int size = (point.size() - 1) / 2;
    curve = m_cardKey.first;
    x = point.substr(1, size);
    y = point.substr(1 + size, size);
}

VlmEcAsymmetricAuth::PublicKey VlmEcAsymmetricAuth::ReadTrustedKey(CCard& card) const {
    const PublicKey key(ReadCurve(card, kAuthentication, m_cardKeyRef),
                        ReadKeyObject(card, kAuthentication, m_cardKeyRef, 0x86));
    VC::Require(std::find(m_trustedKeys.begin(), m_trustedKeys.end(), key) != m_trustedKeys.end() &&
                key.second.at(0) == kUncompressed);
    return key;
}

} // namespace IAS
