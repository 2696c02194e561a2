/*
 * Finds the digest that a signing request uses, either from its mechanism or from the header
 * inside raw RSA data, and passes the token the hash in the form that the card takes. Requests
 * that fit no known digest go on unchanged.
 */
#include "TokenPKCS15/Classes/TokCrypto_PKCS15.h"

#include "CoreLib/Digest.h"

namespace {

using VC::ByteVector;
using VC::ByteVectorBase;
using VC::CDigest;

struct Digest {
    CDigest::Algorithm algorithm;
    CK_MECHANISM_TYPE mechanism;
    const char* derHeader; // stands before the digest in what is signed
    bool isKnownToCard;    // which puts the header there itself
};
constexpr Digest kDigests[] = {
    {CDigest::MD5, CKM_MD5_RSA_PKCS, "3020300C06082A864886F70D020505000410", false},
    {CDigest::SHA1, CKM_SHA1_RSA_PKCS, "3021300906052B0E03021A05000414", true},
    {CDigest::SHA256, CKM_SHA256_RSA_PKCS, "3031300D060960864801650304020105000420", true},
};

} // namespace

CK_RV CTokCrypto_PKCS15::SignWith(CTokInterface& token, CTokObject& key,
                                  const SOperation& operation, const ByteVectorBase& data,
                                  CK_BYTE* signature, CK_ULONG* length) {
    for (const Digest& digest : kDigests) {
        const ByteVector header(digest.derHeader, 0);
        const int size = header.size() + CDigest::length(digest.algorithm);
        // For SHA-256 this means 19 bytes of header and 32 of digest, 51 in all. The size is
        // compared first, so that the header's bytes surely exist.
        const bool isWrapped = operation.mechanism == CKM_RSA_PKCS && data.size() == size &&
                               ByteVectorBase(data.begin(), header.size()) == header;
        if (operation.mechanism != digest.mechanism && !isWrapped)
            continue;
        ByteVector hash = isWrapped ? ByteVector(ByteVectorBase(header.size(), data))
                                    : ByteVector(CDigest(digest.algorithm, data));
        // MD5 gets its header here, which makes 34 bytes. For the others the digest goes alone.
        if (!digest.isKnownToCard)
            hash = ByteVector(header) += hash;
        SOperation prepared = operation;
        // The algorithm follows the digest that was found, also when the program asked for plain
        // CKM_RSA_PKCS.
        prepared.algorithm = SigningAlgorithm(digest.mechanism);
        return token.Sign(key, prepared, hash, signature, length);
    }
    return token.Sign(key, operation, data, signature, length);
}
