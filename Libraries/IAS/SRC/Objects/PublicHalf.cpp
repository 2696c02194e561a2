#include "IAS/SRC/Objects/PublicHalf.h"

#include "CoreLib/ByteVectorUtils.h"
#include "IAS/SRC/Card/OperationTable.h"
#include "IAS/SRC/CardInformation/AlgorithmIdentifier.h"

namespace IAS {

using VC::ByteVector;

ByteVector SignedBlock(CryptoOperation operation, const ByteVector& hash) {
    if (operation == RsaPkcsSign)
        return hash;
    VC::Require(RowOf(operation).family == Family::Pkcs1Signature, VC::ExcIllegalParameter);
    DigestInfo info;
    info.setDigestAlgorithm(CAlgId(HashOf(operation).name, ByteVector("0500")));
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
    const Family family = RowOf(operation).family;
    if (family == Family::Ecdsa) {
        const int half = signature.size() / 2;
        return m_ec.Verify(hash, signature.substr(0, half), signature.substr(half, half));
    }
    if (family == Family::Pss) {
        const VC::CDigest::Algorithm algorithm = HashOf(operation).algorithm;
        return m_rsa.PublicVerifyPSS(signature, algorithm, hash, VC::CDigest::length(algorithm));
    }
    return m_rsa.PublicDecryptPKCS1(signature) == SignedBlock(operation, hash);
}

} // namespace IAS
