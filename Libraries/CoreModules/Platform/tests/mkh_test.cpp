#include "Platform/mkh.h"

#include "Platform/ini.h"
#include "SignedStore.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <sys/stat.h>
#include <unistd.h>

#include <climits>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <utility>

namespace {

using test::Bytes;
using test::kSignature;
using test::Replace;
using test::Signed;

// The digits of a record with these bytes in the places that are checked.
std::string Record(int keySize, int wrappedLength = 32, char mark = '2') {
    Bytes record(55, 0xa5);
    record[0] = '1';
    record[18] = static_cast<unsigned char>(mark);
    record[20] = static_cast<unsigned char>(keySize);
    record[21] = '3';
    record[22] = static_cast<unsigned char>(wrappedLength);
    return test::ToHex(record);
}

// Tests sign with the key that the build made; a build for a given public key has none.
class KeyStore : public testing::Test {
protected:
    void SetUp() override {
        if (!test::CanSignStores())
            GTEST_SKIP() << "the private key belongs to somebody else";
    }

    int Verify(const std::string& content) const {
        test::WriteFile(m_path, content);
        return vericnf(m_path.c_str());
    }

    test::TempDir m_directory;
    std::string m_path = m_directory / "lib/keys.conf";
};

TEST_F(KeyStore, SignatureCoversEveryByte) {
    const std::string lf = Signed("[a]\nkey.value = " + Record(16) + "\n" + kSignature);
    const std::string crLf = Replace(lf, "\n", "\r\n");
    EXPECT_EQ(Verify(lf), 0);
    EXPECT_EQ(Verify(crLf), 0);
    for (std::size_t i = 0; i < crLf.size(); ++i) {
        std::string changed = crLf;
        changed[i] ^= 1;
        EXPECT_NE(Verify(changed), 0) << i;
        char* record = nullptr;
        int length = 1;
        EXPECT_EQ(get_key(m_path.c_str(), "a", &record, &length, nullptr), -1) << i;
        EXPECT_EQ(record, nullptr);
        EXPECT_EQ(length, 0);
    }
    EXPECT_EQ(Verify(crLf + "\n"), -1);
    EXPECT_EQ(vericnf((m_directory / "missing").c_str()), 1);
}

TEST_F(KeyStore, TakesOneWellFormedSignature) {
    const struct {
        const char* text;
        int result;
    } cases[] = {
        {"[Signature]\nSignature=@", 0},
        {"[Signature]\nSignature=@\nSignature=1\n[Signature]\nSignature=2\n", 0},
        {"[Signature]\nSignature=1\n[Signature]\nSignature=@\n", -1},
        {"[Signature]\nSignature=@0\n", -1},
        {"[Signature]\nSignature=@ 0\n", -1},
        {"[Other]\nSignature=@\n", -1},
        {"", -1},
    };
    for (const auto& [text, result] : cases)
        EXPECT_EQ(Verify(Signed(text)), result) << text;
    EXPECT_EQ(Verify("[Signature]\nSignature=" + std::string(128, 'g')), -1);
    EXPECT_EQ(Verify("[Signature]\nSignature=" + std::string(128, 'f')), 1);
}

TEST_F(KeyStore, GivesOutWellFormedRecordsOnly) {
    const std::string good = Record(16);
    const struct {
        const char* section;
        std::string entry;
        int result;
        std::string record;
    } cases[] = {
        {"16 bytes", "key.value=" + good, 1, good},
        {"24 bytes", "key.value=" + Record(24), 1, Record(24)},
        {"odd digit", "key.value=" + Record(32) + "0", 1, Record(32)},
        {"key size", "key.value=" + Record(20), 1, ""},
        {"wrapped length", "key.value=" + Record(16, 33), 1, ""},
        {"mark", "key.value=" + Record(16, 32, '3'), 1, ""},
        {"54 bytes", "key.value=" + good.substr(2), 1, ""},
        {"cut", "key.value=" + good.substr(0, 108), 1, ""},
        {"no digit", "key.value=" + good.substr(0, 109) + "x", 1, ""},
        {"one digit", "key.value=1", 1, ""},
        {"empty", "key.value=", 0, ""},
        {"other key", "key=" + good, 0, ""},
    };
    std::string text = kSignature;
    for (const auto& item : cases)
        text.append("[").append(item.section).append("]\n").append(item.entry).append("\n");
    ASSERT_EQ(Verify(Signed(text)), 0);

    for (const auto& [section, entry, result, expected] : cases) {
        char* record = nullptr;
        int length = -1;
        EXPECT_EQ(MKH_get_key_in_path(m_path.c_str(), section, &record, &length, nullptr), result)
            << section;
        ASSERT_EQ(static_cast<std::size_t>(length), expected.size() / 2) << section;
        EXPECT_EQ(record != nullptr, length != 0) << section;
        EXPECT_EQ(test::ToHex(Bytes(record, record + length)), expected) << section;
        free(record);
    }
}

// A machine with a token module configured and a wrapping key for the user.
class InstalledKeyStore : public KeyStore {
protected:
    void SetModule(const std::string& settings) {
        test::WriteFile(m_directory / "p11mux/PKCS11_v2.01_-_PKCS15_Module", settings);
    }
    void SetWrappingKey(const std::string& settings, mode_t mode = 0600) {
        unlink(m_keyFile.c_str()); // the one before may be read-only
        test::WriteFile(m_keyFile, settings);
        ASSERT_EQ(chmod(m_keyFile.c_str(), mode), 0);
    }

    test::ScopedEnv m_root{"VC_SYSTEM_PATH", m_directory.Path()};
    std::string m_keyFile = m_directory / "keystore/" + std::to_string(geteuid());
};

TEST_F(InstalledKeyStore, LiesBesideTheConfiguredModule) {
    test::WriteFile(m_path, Signed("[v3_3des_7]\nkey.value=" + Record(24) + "\n" + kSignature));
    // In the current directory, which must not count.
    ASSERT_EQ(chdir((m_directory / "lib").c_str()), 0);
    const struct {
        std::string settings;
        int result;
    } cases[] = {
        {"Name: " + m_directory.Path() + "/lib/module.so\n", 1},
        {"Name: " + m_directory.Path() + "/module.so\n", -1},
        {"Name: module.so\n", -1},
        {"Name: \n", -1},
        {"Type: 1\n", -1},
        {"Name: /" + std::string(1000, 'x') + "/module.so\n", -1},
    };
    const std::unique_ptr<keyValueStruct, void (*)(keyValueStruct*)> key(MKH_create_key_struct(),
                                                                         MKH_free);
    int length = 1;
    EXPECT_EQ(MKH_get_key("v3_3des_7", key.get(), &length, nullptr), -1) << "no settings";
    for (const auto& [settings, result] : cases) {
        SetModule(settings);
        EXPECT_EQ(MKH_get_key("v3_3des_7", key.get(), &length, nullptr), result) << settings;
        EXPECT_EQ(MKH_check_key_valid(*key), result == 1) << settings;
        EXPECT_EQ(length, result == 1 ? 55 : 0) << settings;
        EXPECT_EQ(MKH_get_key_size(*key), result == 1 ? 24 : 0) << settings;
        EXPECT_EQ(MKH_get_key_length(*key), result == 1 ? 32 : 0) << settings;
    }
}

TEST_F(InstalledKeyStore, GivesBackAWrappedKey) {
    SetModule("Name: " + m_directory.Path() + "/lib/module.so\n");
    SetWrappingKey("# comment\r\nWrappingKey: 000102030405060708090A0B0C0D0e0f\r\n");
    const Bytes wrappingKey =
        test::FromHex("000102030405060708090a0b0c0d0e0f 0f0e0d0c0b0a09080706050403020100");
    Bytes secret(32);
    for (std::size_t i = 0; i < secret.size(); ++i)
        secret[i] = static_cast<unsigned char>(200 + i);

    unsigned char* record = secret.data();
    int size = 24;
    MKH_encrypt_key(&record, &size);
    ASSERT_EQ(size, 55);
    test::WriteFile(m_path,
                    Signed("[k]\nkey.value=" + test::ToHex(record, 55) + "\n" + kSignature));
    free(record);

    const std::unique_ptr<keyValueStruct, void (*)(keyValueStruct*)> key(MKH_create_key_struct(),
                                                                         MKH_free);
    int length = 0;
    ASSERT_EQ(MKH_get_key("k", key.get(), &length, nullptr), 1);
    EXPECT_EQ(MKH_get_key_size(*key), 24);
    Bytes iv(16);
    Bytes wrapped(32);
    unsigned char* destination = iv.data();
    EXPECT_EQ(MKH_update_variable(&destination, *key, 2, 16), 0);
    destination = wrapped.data();
    EXPECT_EQ(MKH_update_variable(&destination, *key, 23, 32), 0);
    for (const auto& [position, count] :
         {std::pair(23, 33), {56, 0}, {-1, 1}, {0, -1}, {INT_MAX, 1}, {1, INT_MAX}})
        EXPECT_EQ(MKH_update_variable(&destination, *key, position, count), -1) << position;

    const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> cipher(EVP_CIPHER_CTX_new(),
                                                                            EVP_CIPHER_CTX_free);
    Bytes unwrapped(32);
    ASSERT_EQ(
        EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_cbc(), nullptr, wrappingKey.data(), iv.data()),
        1);
    EVP_CIPHER_CTX_set_padding(cipher.get(), 0);
    ASSERT_EQ(EVP_DecryptUpdate(cipher.get(), unwrapped.data(), &length, wrapped.data(), 32), 1);
    EXPECT_EQ(unwrapped, secret);

    const ini store = MKH_load_signed("keys.conf");
    const crypto::SecretVector bytes = MKH_find_key(store, "k");
    EXPECT_EQ(Bytes(bytes.begin(), bytes.end()), Bytes(secret.begin(), secret.begin() + 24));
    EXPECT_TRUE(MKH_find_key(store, "another").empty());
    SetWrappingKey("");
    EXPECT_TRUE(MKH_find_key(store, "k").empty());
}

TEST_F(InstalledKeyStore, RefusesAWrappingKeyThatIsNotPrivateOrMalformed) {
    const std::string digits(32, 'a');
    const struct {
        std::string settings;
        mode_t mode;
        bool accepted;
    } cases[] = {
        {"WrappingKey: " + digits, 0600, true},
        {"WrappingKey: " + digits, 0400, true},
        {"WrappingKey: " + digits, 0640, false},
        {"WrappingKey: " + digits, 0602, false},
        {"WrappingKey: " + digits + "a", 0600, false},
        {"WrappingKey: " + digits.substr(2), 0600, false},
        {"WrappingKey: " + digits.substr(1) + "g", 0600, false},
        {"#WrappingKey: " + digits, 0600, false},
        {"", 0600, false},
        {std::string(5000, '\n') + "WrappingKey: " + digits, 0600, false},
    };
    Bytes secret(32);
    const auto wraps = [&] {
        unsigned char* record = secret.data();
        int size = 16;
        MKH_encrypt_key(&record, &size);
        EXPECT_EQ(record != nullptr, size == 55);
        free(record);
        return size != 0;
    };
    EXPECT_FALSE(wraps()) << "no file";
    for (const auto& [settings, mode, accepted] : cases) {
        SetWrappingKey(settings, mode);
        EXPECT_EQ(wraps(), accepted) << settings << " " << mode;
    }
    if (geteuid() == 0) {
        SetWrappingKey(cases[0].settings);
        ASSERT_EQ(chown(m_keyFile.c_str(), 1, 0), 0);
        EXPECT_FALSE(wraps()) << "another user's file";
    }
    ASSERT_EQ(unlink(m_keyFile.c_str()), 0);
    ASSERT_EQ(mkfifo(m_keyFile.c_str(), 0600), 0);
    EXPECT_FALSE(wraps()) << "a pipe";
}

TEST(WrapKey, GivesZerosForASizeThatNoKeyHas) {
    unsigned char secret[32] = {1};
    unsigned char* block = secret;
    int size = 20;
    MKH_encrypt_key(&block, &size);
    EXPECT_EQ(size, 0);
    EXPECT_EQ(test::ToHex(block, 20), std::string(40, '0'));
    free(block);

    block = secret;
    size = -1;
    MKH_encrypt_key(&block, &size);
    EXPECT_EQ(size, 0);
    EXPECT_EQ(block, nullptr);
}

} // namespace
