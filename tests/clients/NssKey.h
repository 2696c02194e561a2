// The key of a certificate on a card, as browsers and mail programs use it through NSS.
#pragma once

#include <functional>
#include <memory>
#include <string>

struct CERTCertificateStr;
struct SECKEYPrivateKeyStr;

// Before the first key: with the modules of a profile, or with this PKCS#11 library only. False
// when NSS doesn't start. It never learns of slots that come later, as in most programs.
bool StartNss(const char* profile);
bool StartNssWith(const std::string& library);
void EndNss();

class NssKey {
public:
    // The PIN that the user types each time that he is asked. He refuses with an empty one.
    using User = std::function<std::string()>;

    // The certificate's name has that of its token in front.
    NssKey(const std::string& certificate, const User& user);

    // "signed", "refused", "no card", or what else is wrong. Programs may keep a key for longer
    // than its card stays.
    const char* Sign() const;

private:
    const std::shared_ptr<User> m_user;
    const std::shared_ptr<CERTCertificateStr> m_certificate;
    const std::shared_ptr<SECKEYPrivateKeyStr> m_key;
};
