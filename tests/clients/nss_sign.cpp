// Signs as a mail program that stays open: nss-sign PROFILE CERTIFICATE. Each line that it reads is
// the PIN that its user types when he is asked, and he refuses with an empty one. For each it
// prints "signed", "refused", or "no card".
#include <cert.h>
#include <cryptohi.h>
#include <keyhi.h>
#include <nss.h>
#include <pk11pub.h>

#include <iostream>
#include <iterator>
#include <memory>
#include <string>

namespace {

template <typename T, void (*Destroy)(T*)>
struct Deleter {
    void operator()(T* object) const { Destroy(object); }
};
using Certificate =
    std::unique_ptr<CERTCertificate, Deleter<CERTCertificate, CERT_DestroyCertificate>>;
using PrivateKey =
    std::unique_ptr<SECKEYPrivateKey, Deleter<SECKEYPrivateKey, SECKEY_DestroyPrivateKey>>;
using PublicKey =
    std::unique_ptr<SECKEYPublicKey, Deleter<SECKEYPublicKey, SECKEY_DestroyPublicKey>>;

char* GivePin(PK11SlotInfo*, PRBool isRetry, void* pin) {
    const auto& text = *static_cast<const std::string*>(pin);
    return isRetry || text.empty() ? nullptr : PORT_Strdup(text.c_str());
}

const char* Sign(const char* nickname, std::string pin) {
    const Certificate certificate(PK11_FindCertFromNickname(nickname, &pin));
    if (certificate == nullptr || !PK11_IsPresent(certificate->slot))
        return "no card";
    const PrivateKey key(PK11_FindKeyByAnyCert(certificate.get(), &pin));
    const PublicKey publicKey(CERT_ExtractPublicKey(certificate.get()));
    constexpr SECOidTag kAlgorithm = SEC_OID_PKCS1_SHA256_WITH_RSA_ENCRYPTION;
    const unsigned char text[] = "I owe you 10 euros.";
    SECItem signature = {};
    if (key == nullptr ||
        SEC_SignData(&signature, text, std::size(text), key.get(), kAlgorithm) != SECSuccess)
        return "refused";
    const bool isGood = VFY_VerifyData(text, std::size(text), publicKey.get(), &signature,
                                       kAlgorithm, &pin) == SECSuccess;
    SECITEM_FreeItem(&signature, PR_FALSE);
    return isGood ? "signed" : "a wrong signature";
}

} // namespace

int main(int count, char** arguments) {
    if (count != 3 || NSS_Init(arguments[1]) != SECSuccess)
        return 2;
    PK11_SetPasswordFunc(GivePin);
    for (std::string pin; std::getline(std::cin, pin);)
        std::cout << Sign(arguments[2], pin) << std::endl;
}
