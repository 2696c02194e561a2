#include "IAS/SRC/Objects/PublicHalf.h"

#include "CoreLib/ByteVectorUtils.h"
#include "IAS/SRC/CardInformation/AlgorithmIdentifier.h"
#include "IAS/SRC/Objects/OperationHashes.h"

namespace IAS {

using VC::ByteVector;

ByteVector SignedBlock(CryptoOperation operation, const ByteVector& hash) {
    if (operation == RsaPkcsSign)
        return hash;
    VC::Require(IsOfFamily(RsaPkcsSha1, operation), VC::ExcIllegalParameter);
    DigestInfo info;
    info.setDigestAlgorithm(CAlgId(kHashes[operation - RsaPkcsSha1].name, ByteVector("0500")));
    info.setDigest(hash);
    return info.encode();
}

PublicHalf::PublicHalf(const RsaPublicKeyBlob& key) {
    m_rsa.SetPublKey(key.modulus, key.publicExponent);
}

PublicHalf::PublicHalf(const EcPublicKeyBlob& key) {
    m_ec.SetParameters(VC::AsString(key.curve));
    m_ec.SetPublicKey(key.x, key.y);
}

bool PublicHalf::HasSigned(CryptoOperation operation, const ByteVector& hash,
                           const ByteVector& signature) const {
    if (IsOfFamily(EcdsaSha1, operation)) {
        const int half = signature.size() / 2;
        return m_ec.Verify(hash, signature.substr(0, half), signature.substr(half, half));
    }
    if (IsOfFamily(RsaPssSha1, operation)) {
        const VC::CDigest::Algorithm algorithm = HashOf(operation);
        return m_rsa.PublicVerifyPSS(signature, algorithm, hash, VC::CDigest::length(algorithm));
    }
    return m_rsa.PublicDecryptPKCS1(signature) == SignedBlock(operation, hash);
}

} // namespace IAS
