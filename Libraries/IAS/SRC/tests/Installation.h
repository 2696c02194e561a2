// What a deployment puts on a machine for device authentication: keys that it shares with cards,
// and credentials for certificates.
#pragma once

#include "CardKeys.h"
#include "CoreLib/ByteVector.h"
#include "IAS/SRC/Channels/SmSymmetricAuth.h"
#include "InstalledKeys.h"
#include "SymmetricAuthentication.h"
#include "VectorOf.h"

#include <gtest/gtest.h>
#include <openssl/pem.h>

#include <cstdlib>
#include <memory>
#include <string>

namespace test {

// Sections are named as the guides for both files say.
class Installation : public InstalledKeys {
public:
    // The terminal's key with its certificate, or a card's key that is trusted, by sections such as
    // "terminal_2048" and "card_p256".
    void AddCredentials(const std::string& section, const Key& key, const Bytes& certificate = {},
                        const Bytes& holder = {}) {
        FILE* const file = fopen((m_root / "key.pem").c_str(), "w");
        const bool isPrivate = section.rfind("terminal", 0) == 0;
        EXPECT_EQ(isPrivate
                      ? PEM_write_PrivateKey(file, key.get(), nullptr, nullptr, 0, nullptr, nullptr)
                      : PEM_write_PUBKEY(file, key.get()),
                  1);
        fclose(file);
        WriteFile(m_root / "certificate", {certificate.begin(), certificate.end()});
        WriteFile(m_root / "holder", {holder.begin(), holder.end()});
        const std::string command = "cd " + m_root.Path() + " && '" CREDENTIAL_SECTION "' " +
                                    section + " key.pem certificate holder >> credentials";
        EXPECT_EQ(std::system(command.c_str()), 0) << command;
        WriteFile(m_root / "lib/credentials.conf",
                  Signed(kSignature + ReadFile(m_root / "credentials")));
    }
};

// A card's side of a key that all cards have: it holds what was made of that for its serial number.
// The key is one for triple DES if it has 16 bytes, else for AES.
inline std::shared_ptr<SymmetricAuthentication> CardKey(std::uint8_t reference, const Bytes& key,
                                                        const Bytes& serialNumber,
                                                        const Bytes& chipNumber) {
    using Auth = IAS::CSmSymmetricAuth;
    const bool isAes = key.size() != 16;
    VC::ByteVector mac;
    VC::ByteVector encryption;
    Auth::diverifyKeys(isAes ? Auth::DiversifyAes : Auth::DiversifyTripleDes, VectorOf(key),
                       VectorOf(serialNumber), mac, encryption);
    SymmetricAuthentication::Profile profile;
    profile.serialNumber = chipNumber;
    profile.cipher = isAes ? SecureChannel::Cipher::Aes : SecureChannel::Cipher::TripleDes;
    profile.encryptionKey = BytesOf(encryption);
    profile.macKey = BytesOf(mac);
    profile.keyReference = reference;
    return std::make_shared<SymmetricAuthentication>(profile);
}

} // namespace test
