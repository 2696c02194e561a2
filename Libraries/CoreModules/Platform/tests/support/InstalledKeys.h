// The keys that a deployment shares with cards, on the machine of a test.
#pragma once

#include "SignedStore.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <sys/stat.h>
#include <unistd.h>

#include <memory>
#include <string>

namespace test {

// Programs that start while it exists find it. It needs a build that CanSignStores.
class InstalledKeys {
public:
    InstalledKeys() {
        for (const char* module : {"PKCS11_v2.01_-_PKCS15_Module", "PKCS11_v2.20_-_IAS_V4_Module"})
            WriteFile(m_root / "p11mux/" + module, "Name: " + m_root / "lib/module.so\n");
        AddWrappingKey(geteuid());
    }

    // Another one whose programs find it, too. Only root can do that.
    void AddUser(uid_t user) const {
        const std::string wrappingKey = AddWrappingKey(user);
        EXPECT_EQ(chown(wrappingKey.c_str(), user, static_cast<gid_t>(-1)), 0);
        EXPECT_EQ(chmod(m_root.Path().c_str(), 0755), 0);
    }

    // A key that all cards have, by a section such as "v4_aes128_1".
    void AddKey(const std::string& section, const Bytes& key) {
        m_keys += "[" + section + "]\nkey.value = " + Record(key) + "\n";
        WriteFile(m_root / "lib/keys.conf", Signed(m_keys + kSignature));
    }

    // Its files: "lib/keys.conf" and whatever else a test puts there.
    std::string operator/(const std::string& name) const { return m_root / name; }

protected:
    const TempDir m_root;

private:
    // A key as keystore.md tells to wrap it.
    static std::string Record(const Bytes& key) {
        const Bytes wrappingKey(32, 0x55), iv(16, 0x11);
        Bytes padded = key;
        padded.resize(32);
        Bytes wrapped(padded.size());
        int length = 0;
        const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher(
            EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
        EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_cbc(), nullptr, wrappingKey.data(), iv.data());
        EXPECT_EQ(EVP_EncryptUpdate(cipher.get(), wrapped.data(), &length, padded.data(), 32), 1);

        const Bytes size(1, static_cast<unsigned char>(key.size()));
        return "3110" + ToHex(iv) + "3201" + ToHex(size) + "3320" + ToHex(wrapped);
    }

    std::string AddWrappingKey(uid_t user) const {
        const std::string path = m_root / "keystore/" + std::to_string(user);
        WriteFile(path, "WrappingKey: " + std::string(32, '5') + "\n");
        EXPECT_EQ(chmod(path.c_str(), 0600), 0);
        return path;
    }

    const ScopedEnv m_environment{"VC_SYSTEM_PATH", m_root.Path()};
    std::string m_keys;
};

} // namespace test
