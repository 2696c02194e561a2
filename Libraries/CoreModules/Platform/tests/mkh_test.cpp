/*
 * Checks which key stores pass their signature, which records they give out, where an installed
 * store is looked for, and which files are accepted for the wrapping key. Verify writes a text,
 * loads it into a new ini and gives the result of CheckKeyStore: 0 for a matching signature, 1 for
 * a well-formed one that doesn't match, -1 for a missing or malformed one. FindKeyRecord then
 * reads from the store that Verify has left in m_store. InstalledKeyStore moves the system root
 * into the temporary directory, so that module settings and wrapping key come from there.
 */
#include "Platform/mkh.h"

#include "Platform/key_record.h"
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
    // 55 bytes, or 110 digits. The filler stands wherever the content doesn't matter. Both lengths
    // are plain byte values, while the other marks are characters.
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

    int Verify(const std::string& content) {
        test::WriteFile(m_path, content);
        // A new object each time, because loading into the old one would add to its text.
        m_store = ini(m_path.c_str());
        return VC::CheckKeyStore(m_store);
    }

    test::TempDir m_directory;
    std::string m_path = m_directory / "lib/keys.conf";
    ini m_store;
};

TEST_F(KeyStore, SignatureCoversEveryByte) {
    const std::string lf = Signed("[a]\nkey.value = " + Record(16) + "\n" + kSignature);
    // Keeps the signature of the first text, so both kinds of line break must verify alike.
    const std::string crLf = Replace(lf, "\n", "\r\n");
    EXPECT_EQ(Verify(lf), 0);
    EXPECT_EQ(Verify(crLf), 0);
    // Flips the lowest bit of one byte at a time, line breaks and signature included. A change can
    // make the signature malformed or just wrong, so any result but 0 will do.
    for (std::size_t i = 0; i < crLf.size(); ++i) {
        std::string changed = crLf;
        changed[i] ^= 1;
        EXPECT_NE(Verify(changed), 0) << i;
    }
    EXPECT_EQ(Verify(crLf + "\n"), -1);
}

TEST_F(KeyStore, TakesOneWellFormedSignature) {
    // The first signature in the section counts and later ones are ignored, so a good one behind a
    // "1" comes too late. One digit more than 128, even after a blank, is malformed.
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
    // 128 hexadecimal digits are well formed but don't match, hence 1 and not -1 as for "g".
    EXPECT_EQ(Verify("[Signature]\nSignature=" + std::string(128, 'f')), 1);
}

TEST_F(KeyStore, GivesOutWellFormedRecordsOnly) {
    const std::string good = Record(16);
    // A malformed record is there but empty; a missing key or an empty value gives none at all.
    // Key sizes of 16, 24 and 32 pass and 20 doesn't. A single digit behind the 110 is dropped,
    // but one too few spoils the record.
    const struct {
        const char* section;
        std::string entry;
        bool isThere;
        std::string record;
    } cases[] = {
        {"16 bytes", "key.value=" + good, true, good},
        {"24 bytes", "key.value=" + Record(24), true, Record(24)},
        {"odd digit", "key.value=" + Record(32) + "0", true, Record(32)},
        {"key size", "key.value=" + Record(20), true, ""},
        {"wrapped length", "key.value=" + Record(16, 33), true, ""},
        {"mark", "key.value=" + Record(16, 32, '3'), true, ""},
        {"54 bytes", "key.value=" + good.substr(2), true, ""},
        {"cut", "key.value=" + good.substr(0, 108), true, ""},
        {"no digit", "key.value=" + good.substr(0, 109) + "x", true, ""},
        {"one digit", "key.value=1", true, ""},
        {"empty", "key.value=", false, ""},
        {"other key", "key=" + good, false, ""},
    };
    // The signature comes first and one store holds all the sections, so a single check covers
    // every case.
    std::string text = kSignature;
    for (const auto& item : cases)
        text.append("[").append(item.section).append("]\n").append(item.entry).append("\n");
    ASSERT_EQ(Verify(Signed(text)), 0);

    for (const auto& [section, entry, isThere, expected] : cases) {
        const auto record = VC::FindKeyRecord(m_store, section);
        EXPECT_EQ(record.has_value(), isThere) << section;
        // A missing record and an empty one look alike here, which is why has_value is compared on
        // its own.
        EXPECT_EQ(test::ToHex(record.value_or(Bytes())), expected) << section;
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
        // Set explicitly, so that the umask has no say in the mode.
        ASSERT_EQ(chmod(m_keyFile.c_str(), mode), 0);
    }

    test::ScopedEnv m_root{"VC_SYSTEM_PATH", m_directory.Path()};
    std::string m_keyFile = m_directory / "keystore/" + std::to_string(geteuid());
};

TEST_F(InstalledKeyStore, LiesBesideTheConfiguredModule) {
    const std::string store = Signed("[v3_3des_7]\nkey.value=" + Record(24) + "\n" + kSignature);
    test::WriteFile(m_path, store);
    // In the current directory, which must not count.
    ASSERT_EQ(chdir((m_directory / "lib").c_str()), 0);
    // The store is looked for in the directory of the module: lib/module.so leads to
    // lib/keys.conf. A name without a directory must not lead to the current one, where a valid
    // store lies.
    const struct {
        std::string settings;
        bool found;
    } cases[] = {
        {"Name: " + m_directory.Path() + "/lib/module.so\n", true},
        {"Name: " + m_directory.Path() + "/module.so\n", false},
        {"Name: module.so\n", false},
        {"Name: \n", false},
        {"Type: 1\n", false},
        {"Name: /" + std::string(1000, 'x') + "/module.so\n", false},
    };
    // A store that is missing or refused comes back as an ini without text.
    const auto isFound = [] { return !MKH_load_signed("keys.conf").text().empty(); };
    EXPECT_FALSE(isFound()) << "no settings";
    for (const auto& [settings, found] : cases) {
        SetModule(settings);
        EXPECT_EQ(isFound(), found) << settings;
    }
    // Back to the settings that work, so that only the added line break can be the reason for the
    // refusal.
    SetModule(cases[0].settings);
    test::WriteFile(m_path, store + "\n");
    EXPECT_FALSE(isFound()) << "changed after it was signed";
}

TEST_F(InstalledKeyStore, RefusesAWrappingKeyThatIsNotPrivateOrMalformed) {
    const std::string digits(32, 'a');
    // The key has 32 hexadecimal digits, no more and no fewer. Any right for group or others, even
    // just to write, refuses the file, while the owner needs only to read it. In the last case the
    // line is correct, but 5000 line breaks come before it.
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
    crypto::SecretBytes<32> key;
    EXPECT_FALSE(MKH_get_wrapping_key(key)) << "no file";
    for (const auto& [settings, mode, accepted] : cases) {
        SetWrappingKey(settings, mode);
        EXPECT_EQ(MKH_get_wrapping_key(key), accepted) << settings << " " << mode;
    }
    // Only root can give the file away. It could still read it, so the refusal has to come from a
    // check of the owner.
    if (geteuid() == 0) {
        SetWrappingKey(cases[0].settings);
        ASSERT_EQ(chown(m_keyFile.c_str(), 1, 0), 0);
        EXPECT_FALSE(MKH_get_wrapping_key(key)) << "another user's file";
    }
    ASSERT_EQ(unlink(m_keyFile.c_str()), 0);
    // Opening a pipe to read normally waits for a writer. None comes here, so the call must refuse
    // it without waiting.
    ASSERT_EQ(mkfifo(m_keyFile.c_str(), 0600), 0);
    EXPECT_FALSE(MKH_get_wrapping_key(key)) << "a pipe";
}

} // namespace
