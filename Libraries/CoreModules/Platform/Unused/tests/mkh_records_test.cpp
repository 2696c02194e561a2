/*
 * Follows a key through the whole store: MKH_encrypt_key wraps it, the record goes as hex into a
 * signed file, and the look-ups bring it back. The result is then deciphered with OpenSSL directly
 * and, separately, through MKH_find_key, so that wrapping and unwrapping are checked against
 * something other than each other. A second test covers sizes that no key has.
 */
#include "Platform/Unused/mkh_records.h"

#include "Platform/ini.h"
#include "Platform/mkh.h"
#include "SignedStore.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <sys/stat.h>
#include <unistd.h>

#include <climits>
#include <cstdlib>
#include <memory>
#include <utility>

namespace {

using test::Bytes;
using test::kSignature;
using test::Signed;

// Tests sign with the key that the build made; a build for a given public key has none.
TEST(KeyRecords, GiveBackAWrappedKey) {
    if (!test::CanSignStores())
        GTEST_SKIP() << "the private key belongs to somebody else";
    const test::TempDir directory;
    const test::ScopedEnv root("VC_SYSTEM_PATH", directory.Path());
    const std::string path = directory / "lib/keys.conf";
    const std::string keyFile = directory / "keystore/" + std::to_string(geteuid());
    // The module's path makes lib the directory of the key store, so MKH_get_key finds the same
    // file that the test writes to path.
    test::WriteFile(directory / "p11mux/PKCS11_v2.01_-_PKCS15_Module",
                    "Name: " + directory.Path() + "/lib/module.so\n");
    // The comment line, the CRLF line ends and the mixed case of the digits are part of the test:
    // the key must be read all the same.
    test::WriteFile(keyFile, "# comment\r\nWrappingKey: 000102030405060708090A0B0C0D0e0f\r\n");
    ASSERT_EQ(chmod(keyFile.c_str(), 0600), 0);
    // The 16 bytes of the key file, followed by the same bytes in reverse order, form the 32-byte
    // wrapping key.
    const Bytes wrappingKey =
        test::FromHex("000102030405060708090a0b0c0d0e0f 0f0e0d0c0b0a09080706050403020100");
    Bytes secret(32);
    for (std::size_t i = 0; i < secret.size(); ++i)
        secret[i] = static_cast<unsigned char>(200 + i);

    unsigned char* record = secret.data();
    // The key is 24 bytes long, yet all 32 bytes of the secret are enciphered and must come back
    // below.
    int size = 24;
    MKH_encrypt_key(&record, &size);
    ASSERT_EQ(size, 55);
    const std::string text =
        "[k]\nkey.value=" + test::ToHex(record, 55) + "\n[other]\nkey.value=1\n" + kSignature;
    test::WriteFile(path, Signed(text));
    free(record);
    EXPECT_EQ(vericnf(path.c_str()), 0);

    const std::unique_ptr<keyValueStruct, void (*)(keyValueStruct*)> key(MKH_create_key_struct(),
                                                                         MKH_free);
    int length = 0;
    // The value "1" is no proper record, so the section counts as found but the structure stays
    // empty.
    EXPECT_EQ(MKH_get_key("other", key.get(), &length, nullptr), 1);
    EXPECT_FALSE(MKH_check_key_valid(*key));
    EXPECT_EQ(MKH_get_key("none", key.get(), &length, nullptr), 0);
    EXPECT_EQ(MKH_get_key_size(*key) + MKH_get_key_length(*key), 0);
    ASSERT_EQ(MKH_get_key("k", key.get(), &length, nullptr), 1);
    EXPECT_EQ(length, 55);
    EXPECT_TRUE(MKH_check_key_valid(*key));
    EXPECT_EQ(MKH_get_key_length(*key), 32);
    EXPECT_EQ(MKH_get_key_size(*key), 24);
    Bytes iv(16);
    Bytes wrapped(32);
    unsigned char* destination = iv.data();
    EXPECT_EQ(MKH_update_variable(&destination, *key, 2, 16), 0);
    destination = wrapped.data();
    EXPECT_EQ(MKH_update_variable(&destination, *key, 23, 32), 0);
    // With 55 bytes, 23 + 33 is one too many, and position 56 lies past the end even for no bytes.
    // The pairs with INT_MAX would overflow if they were added.
    for (const auto& [position, count] :
         {std::pair(23, 33), {56, 0}, {-1, 1}, {0, -1}, {INT_MAX, 1}, {1, INT_MAX}})
        EXPECT_EQ(MKH_update_variable(&destination, *key, position, count), -1) << position;

    const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> cipher(EVP_CIPHER_CTX_new(),
                                                                            EVP_CIPHER_CTX_free);
    Bytes unwrapped(32);
    ASSERT_EQ(
        EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_cbc(), nullptr, wrappingKey.data(), iv.data()),
        1);
    // The 32 bytes are two full blocks without padding. With padding switched on,
    // EVP_DecryptUpdate would hold back the last block.
    EVP_CIPHER_CTX_set_padding(cipher.get(), 0);
    ASSERT_EQ(EVP_DecryptUpdate(cipher.get(), unwrapped.data(), &length, wrapped.data(), 32), 1);
    EXPECT_EQ(unwrapped, secret);

    const ini store = MKH_load_signed("keys.conf");
    const crypto::SecretVector bytes = MKH_find_key(store, "k");
    EXPECT_EQ(Bytes(bytes.begin(), bytes.end()), Bytes(secret.begin(), secret.begin() + 24));
    EXPECT_TRUE(MKH_find_key(store, "another").empty());
    // An empty key file leaves no wrapping key, so the key can't be unwrapped although the store
    // is already loaded.
    ASSERT_EQ(truncate(keyFile.c_str(), 0), 0);
    EXPECT_TRUE(MKH_find_key(store, "k").empty());

    // A single byte after the signed text is enough to make the store invalid.
    test::WriteFile(path, Signed(text) + "\n");
    EXPECT_EQ(vericnf(path.c_str()), -1);
    EXPECT_EQ(vericnf((directory / "missing").c_str()), 1);
    char* found = nullptr;
    EXPECT_EQ(MKH_get_key_in_path(path.c_str(), "k", &found, &length, nullptr), -1);
    EXPECT_EQ(found, nullptr);
}

TEST(WrapKey, GivesZerosForASizeThatNoKeyHas) {
    // The first byte isn't zero, so a block that still showed the old bytes would fail the
    // comparison with zeros.
    unsigned char secret[32] = {1};
    unsigned char* block = secret;
    int size = 20;
    MKH_encrypt_key(&block, &size);
    EXPECT_EQ(size, 0);
    EXPECT_EQ(test::ToHex(block, 20), std::string(40, '0'));
    free(block);

    block = secret;
    // No block can have a negative size, so the answer is NULL instead of zeros.
    size = -1;
    MKH_encrypt_key(&block, &size);
    EXPECT_EQ(size, 0);
    EXPECT_EQ(block, nullptr);
}

} // namespace
