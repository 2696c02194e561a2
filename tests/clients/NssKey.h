// The key of a certificate on a card, as browsers and mail programs use it through NSS.
#pragma once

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
    // The certificate's name has that of its token in front. The PIN is what the user types
    // whenever he is asked; he refuses with an empty one.
    NssKey(const std::string& certificate, const std::string& pin);

    // "signed", "refused", "no card", or what else is wrong. Programs may keep a key for longer
    // than its card stays.
    const char* Sign() const;

private:
    const std::shared_ptr<std::string> m_pin;
    const std::shared_ptr<CERTCertificateStr> m_certificate;
    const std::shared_ptr<SECKEYPrivateKeyStr> m_key;
};
