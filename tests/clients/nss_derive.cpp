// Key agreement as mail programs do it for enciphered mail: nss-derive PROFILE CERTIFICATE PIN. NSS
// itself is the other party. Ends with 0 when both get the same key.
#include <cert.h>
#include <keyhi.h>
#include <nss.h>
#include <pk11pub.h>
#include <prerror.h>
#include <secerr.h>

#include <algorithm>
#include <cstdio>
#include <iterator>

namespace {

char* GivePin(PK11SlotInfo*, PRBool isRetry, void* pin) {
    return isRetry ? nullptr : PORT_Strdup(static_cast<const char*>(pin));
}

// Enciphers a block with the key that both agree on. False after a failure, which is printed.
bool Encipher(SECKEYPrivateKey* own, SECKEYPublicKey* other, void* pin,
              unsigned char (&block)[16]) {
    constexpr int kKeyLength = 32;
    unsigned length = 0;
    PK11SymKey* key =
        PK11_PubDeriveWithKDF(own, other, PR_FALSE, nullptr, nullptr, CKM_ECDH1_DERIVE, CKM_AES_ECB,
                              CKA_ENCRYPT, kKeyLength, CKD_NULL, nullptr, pin);
    const bool isDone =
        key != nullptr && PK11_Encrypt(key, CKM_AES_ECB, nullptr, block, &length, sizeof block,
                                       block, sizeof block) == SECSuccess;
    if (!isDone)
        std::fprintf(stderr, "%s\n", PR_ErrorToName(PR_GetError()));
    if (key != nullptr)
        PK11_FreeSymKey(key);
    return isDone;
}

} // namespace

int main(int count, char** arguments) {
    if (count != 4 || NSS_Init(arguments[1]) != SECSuccess)
        return 2;
    char* pin = arguments[3];
    PK11_SetPasswordFunc(GivePin);
    CERTCertificate* certificate = PK11_FindCertFromNickname(arguments[2], pin);
    if (certificate == nullptr)
        return 2;

    unsigned char curve[] = {0x06, 0x08, 0x2a, 0x86, 0x48, 0xce, 0x3d, 0x03, 0x01, 0x07}; // P-256
    SECItem parameters = {siBuffer, curve, sizeof curve};
    SECKEYPublicKey* ownPublic = nullptr;
    SECKEYPrivateKey* own = SECKEY_CreateECPrivateKey(&parameters, &ownPublic, pin);
    SECKEYPrivateKey* cards = PK11_FindKeyByAnyCert(certificate, pin);
    SECKEYPublicKey* cardsPublic = CERT_ExtractPublicKey(certificate);
    if (own == nullptr || cards == nullptr || cardsPublic == nullptr)
        return 2;
    unsigned char a[16] = {}, b[16] = {};
    const bool isSame = Encipher(cards, ownPublic, pin, a) && Encipher(own, cardsPublic, pin, b) &&
                        std::equal(std::begin(a), std::end(a), std::begin(b));
    return isSame ? 0 : 1;
}
