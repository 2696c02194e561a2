/*
 * Signs a fixed text with the key of a certificate through NSS, and checks the signature with the
 * certificate's public key. StartNss or StartNssWith must run first: they start the library and
 * register GivePin, through which NSS asks for PINs. The constructor looks up the certificate and
 * its key and passes the user along as NSS's opaque pointer, which comes back to GivePin. Sign
 * then works with what was found and tells the outcome in words.
 */
#include "NssKey.h"

#include <cert.h>
#include <cryptohi.h>
#include <keyhi.h>
#include <nss.h>
#include <pk11pub.h>
#include <secmod.h>

#include <iterator>

#ifdef __SANITIZE_ADDRESS__
// NSS loses some of its own memory when it signs. No PKCS#11 library gets memory from there.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
    return "leak:PORT_ZAlloc_Util\n";
}
#endif

namespace {

// Where NSS has nothing there is nothing to give back.
template <typename T>
std::shared_ptr<T> Own(T* object, void (*destroy)(T*)) {
    return object != nullptr ? std::shared_ptr<T>(object, destroy) : nullptr;
}

// A retry means that the last PIN was wrong. Null then ends the asking, so one wrong PIN costs one
// try. NSS frees the answer itself, hence PORT_Strdup.
char* GivePin(PK11SlotInfo*, PRBool isRetry, void* user) {
    const std::string pin = isRetry ? "" : (*static_cast<const NssKey::User*>(user))();
    return pin.empty() ? nullptr : PORT_Strdup(pin.c_str());
}

} // namespace

bool StartNss(const char* profile) {
    PK11_SetPasswordFunc(GivePin);
    return NSS_Init(profile) == SECSuccess;
}

bool StartNssWith(const std::string& library) {
    PK11_SetPasswordFunc(GivePin);
    if (NSS_NoDB_Init(nullptr) != SECSuccess)
        return false;
    std::string module = "name=cards library=\"" + library + "\"";
    SECMODModule* const loaded = SECMOD_LoadUserModule(module.data(), nullptr, PR_FALSE);
    const bool isLoaded = loaded != nullptr && loaded->loaded;
    // This gives back only the caller's reference; NSS keeps the loaded module in its own list.
    if (loaded != nullptr)
        SECMOD_DestroyModule(loaded);
    return isLoaded;
}

void EndNss() {
    NSS_Shutdown();
}

// m_user comes first because both lookups hand out its address. On the heap that address stays the
// same when an NssKey is copied.
NssKey::NssKey(const std::string& certificate, const User& user)
    : m_user(std::make_shared<User>(user)),
      m_certificate(Own(PK11_FindCertFromNickname(certificate.c_str(), m_user.get()),
                        CERT_DestroyCertificate)),
      m_key(m_certificate != nullptr && PK11_IsPresent(m_certificate->slot)
                ? Own(PK11_FindKeyByAnyCert(m_certificate.get(), m_user.get()),
                      SECKEY_DestroyPrivateKey)
                : nullptr) {}

const char* NssKey::Sign() const {
    if (m_certificate == nullptr || !PK11_IsPresent(m_certificate->slot))
        return "no card";
    const auto publicKey = Own(CERT_ExtractPublicKey(m_certificate.get()), SECKEY_DestroyPublicKey);
    constexpr SECOidTag kAlgorithm = SEC_OID_PKCS1_SHA256_WITH_RSA_ENCRYPTION;
    // std::size counts the final zero too, so 20 bytes are signed, and the same 20 verified.
    const unsigned char text[] = "I owe you 10 euros.";
    SECItem signature = {};
    if (m_key == nullptr ||
        SEC_SignData(&signature, text, std::size(text), m_key.get(), kAlgorithm) != SECSuccess)
        return "refused";
    const bool isGood = VFY_VerifyData(text, std::size(text), publicKey.get(), &signature,
                                       kAlgorithm, m_user.get()) == SECSuccess;
    // PR_FALSE frees the bytes but not the SECItem, which is on the stack.
    SECITEM_FreeItem(&signature, PR_FALSE);
    return isGood ? "signed" : "a wrong signature";
}
