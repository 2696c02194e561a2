// The module for PKCS #15 cards: its tokens, and how its managers differ.
#include "CoreLib/CardFrameworkException.h"
#include "CryptoTools/crypto_openssl.h"
#include "TokenPKCS15/Classes/tokinterface_PKCS15.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <array>

namespace {

using VC::ByteVector;
using VC::ByteVectorBase;

// What stands before a digest when it is signed, and how the card is told of such a digest instead.
struct Digest {
    SYS_HashAlgo algorithm;
    CK_MECHANISM_TYPE mechanism;
    const char* derHeader;
    CK_ULONG cardAlgorithm; // 0: the card doesn't know it
};
constexpr Digest kDigests[] = {
    {SYS_HASH_MD5, CKM_MD5_RSA_PKCS, "3020300C06082A864886F70D020505000410", 0},
    {SYS_HASH_SHA1, CKM_SHA1_RSA_PKCS, "3021300906052B0E03021A05000414", 0x12},
    {SYS_HASH_SHA256, CKM_SHA256_RSA_PKCS, "3031300D060960864801650304020105000420", 0x42},
};

ByteVector Hash(const Digest& digest, const ByteVectorBase& data) {
    ByteVector hash(static_cast<unsigned char>(0), SYS_Hash_Algo_Length(digest.algorithm));
    VC::Require(SYS_Hash(digest.algorithm, data.begin(), static_cast<std::size_t>(data.size()),
                         hash.begin()) == 0);
    return hash;
}

class CTokCrypto_PKCS15 : public CTokCrypto {
protected:
    // The card gets a digest, or what the program has made of one.
    CK_RV SignWith(CTokInterface& token, CTokObject& key, const SOperation& operation,
                   const ByteVectorBase& data, CK_BYTE* signature, CK_ULONG* length) override {
        constexpr CK_ULONG kWhole = 0x02;
        SOperation prepared = operation;
        for (const Digest& digest : kDigests) {
            const ByteVector header(digest.derHeader, 0);
            const int size = header.size() + SYS_Hash_Algo_Length(digest.algorithm);
            const bool isWrapped = operation.mechanism == CKM_RSA_PKCS && data.size() == size &&
                                   ByteVectorBase(data.begin(), header.size()) == header;
            if (operation.mechanism != digest.mechanism && !isWrapped)
                continue;
            ByteVector hash =
                isWrapped ? ByteVector(ByteVectorBase(header.size(), data)) : Hash(digest, data);
            prepared.algorithm = digest.cardAlgorithm != 0 ? digest.cardAlgorithm : kWhole;
            if (digest.cardAlgorithm == 0)
                hash = ByteVector(header) += hash;
            return token.Sign(key, prepared, hash, signature, length);
        }
        prepared.algorithm = kWhole;
        return token.Sign(key, prepared, data, signature, length);
    }
};

class CTokFactory_PKCS15 : public CTokFactory {
    std::unique_ptr<CTokInterface> NewToken() override {
        return std::make_unique<CTokenInterface_PKCS15>();
    }
    std::unique_ptr<CTokCrypto> NewCrypto() override {
        return std::make_unique<CTokCrypto_PKCS15>();
    }
};

} // namespace

std::unique_ptr<CTokFactory> NewTokFactory() {
    return std::make_unique<CTokFactory_PKCS15>();
}
