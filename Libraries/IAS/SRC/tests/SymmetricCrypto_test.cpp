/*
 * Checks the DES and AES keys, their MACs and paddings, and the holders of secret bytes. Ciphers
 * and MACs are compared with published values, and the ciphers are also run backwards to the plain
 * text. The remaining tests fix the edges: which padding is accepted, which failure each wrong
 * argument gives, and what a key or container holds after a refused or emptying call. Most tests
 * build their keys from hex through MakeKey.
 */
#include "IAS/SRC/Scu/CMac.h"
#include "IAS/SRC/Scu/Mac9797.h"
#include "IAS/SRC/Scu/SecureContainer.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/tests/FailureOf.h"
#include "CryptoTools/tests/published_vectors.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>

namespace {

using IASSCU::CAESKey;
using IASSCU::CDESKey;
using IASSCU::CMac9797;
using IASSCU::CSymmetricKey;
using test::FailureOf;
using VC::ByteVector;

constexpr auto kEcb = CSymmetricKey::Ecb;
constexpr auto kCbc = CSymmetricKey::Cbc;
constexpr auto kNoPadding = CSymmetricKey::NoPadding;
constexpr auto kPkcs = CSymmetricKey::PkcsPadding;
constexpr auto kIso = CSymmetricKey::Iso9797Padding;

// The caller owns the key. In a call such as check(*MakeKey<CAESKey>(v.key), ...) the temporary
// pointer lives until the whole call has returned, so the reference stays valid.
template <typename Key>
std::unique_ptr<Key> MakeKey(const char* hex) {
    auto key = std::make_unique<Key>();
    key->SetKey(ByteVector(hex));
    return key;
}

// Copies the first length bytes. The length isn't checked here, so bytes must have at least that
// many.
ByteVector Start(const ByteVector& bytes, int length) {
    return VC::ByteVectorBase(bytes.begin(), length);
}

TEST(SymmetricCryptoTest, PublishedCiphersBothWays) {
    const auto check = [](const CSymmetricKey& key, CSymmetricKey::CipherMode mode, const char* iv,
                          const char* plain, const char* expected) {
        SCOPED_TRACE(expected);
        const ByteVector cipher = key.Encrypt(ByteVector(plain), mode, kNoPadding, ByteVector(iv));
        EXPECT_EQ(cipher, ByteVector(expected));
        EXPECT_EQ(key.Decrypt(cipher, mode, kNoPadding, ByteVector(iv)), ByteVector(plain));
    };
    for (const vectors::Aes& v : vectors::aes) {
        check(*MakeKey<CAESKey>(v.key), kEcb, "", vectors::aesPlain, v.ecb);
        check(*MakeKey<CAESKey>(v.key), kCbc, vectors::aesIv, vectors::aesPlain, v.cbc);
    }
    const auto des = MakeKey<CDESKey>(vectors::desKey);
    check(*des, kEcb, "", vectors::desPlain, vectors::desEcb);
    check(*des, kCbc, vectors::desIv, vectors::desPlain, vectors::desCbc);
    check(*MakeKey<CDESKey>(vectors::des3Key), kEcb, "", vectors::des3Plain, vectors::des3Ecb);

    // Two keys are three, of which the last is the first again.
    const ByteVector data(0x11, 2048);
    // CBC makes each block depend on the ones before it, so a difference anywhere in the 2048
    // bytes would carry on to the end.
    EXPECT_EQ(MakeKey<CDESKey>("0123456789ABCDEF23456789ABCDEF01")->Encrypt(data, kCbc, kPkcs),
              MakeKey<CDESKey>("0123456789ABCDEF23456789ABCDEF010123456789ABCDEF")
                  ->Encrypt(data, kCbc, kPkcs));
}

TEST(SymmetricCryptoTest, PublishedCmacs) {
    for (const vectors::Cmac& v : vectors::cmacs) {
        // CMac refuses empty data with ExcIllegalParameter, so the published value for the empty
        // message can't be compared.
        if (v.length == 0)
            continue;
        SCOPED_TRACE(v.mac);
        const auto key = MakeKey<CAESKey>(v.key);
        const ByteVector data = Start(ByteVector(vectors::aesPlain), static_cast<int>(v.length));
        EXPECT_EQ(IASSCU::CMac(*key, data), ByteVector(v.mac));
        // Encrypt with the data alone returns the CMAC filled up with zeros to the key's length: a
        // 16-byte MAC gets 8 zeros for a 24-byte key, and none for a 16-byte key.
        ByteVector derived(v.mac);
        derived.resize(key->KeySize(), 0);
        EXPECT_EQ(key->Encrypt(data), derived);
    }

    // NIST's example values for SP 800-38B: three keys and two keys.
    const char* const three = "8aa83bf8cbda10620bc1bf19fbb6cd58bc313d4a371ca8b5";
    const char* const two = "4cf15134a2850dd58a3d10ba80570d38";
    // 8 and 32 bytes end on a whole DES block, while 20 leave 4 bytes over. CMAC treats the last
    // block differently in these two cases, with another subkey and with padding, so both are
    // needed.
    const struct {
        const char* key;
        int length;
        const char* mac;
    } des[] = {{three, 8, "8e8f293136283797"},  {three, 20, "743ddbe0ce2dc2ed"},
               {three, 32, "33e6b1092400eae5"}, {two, 8, "4ff2ab813c53ce83"},
               {two, 20, "62dd1b471902bd4e"},   {two, 32, "31b1e431dabc4eb8"}};
    for (const auto& c : des) {
        SCOPED_TRACE(c.mac);
        EXPECT_EQ(
            IASSCU::CMac(*MakeKey<CDESKey>(c.key), Start(ByteVector(vectors::aesPlain), c.length)),
            ByteVector(c.mac));
    }
}

TEST(SymmetricCryptoTest, PublishedRetailMacs) {
    // ICAO Doc 9303-11, worked examples of basic access control and secure messaging.
    CMac9797 authentication;
    authentication.setKey(ByteVector("7962D9ECE03D1ACD4C76089DCE131543"));
    // The first argument is the block the chain starts from. The data are passed unpadded, as mac
    // adds the padding itself.
    EXPECT_EQ(
        authentication.mac(ByteVector("0000000000000000"),
                           ByteVector("72C29C2371CC9BDB65B779B8E8D37B29ECC154AA56A8799FAE2F498F"
                                      "76ED92F2")),
        ByteVector("5F1448EEA8AD90A7"));
    CMac9797 session;
    session.setKey(ByteVector("F1CB1F1FB5ADF208806B89DC579DC1F8"));
    const ByteVector counter("887022120C06C228");
    // The counter counts as the first block of the message. Encrypting it beforehand gives the
    // value the chain would have after that block, and mac goes on from there with the 4 bytes
    // 99029000.
    EXPECT_EQ(session.mac(session.des(counter, true), ByteVector("99029000")),
              ByteVector("FA855A5D4C50A8ED"));
    EXPECT_EQ(session.des(session.des(counter, true), false), counter);
}

TEST(SymmetricCryptoTest, PadsAndStrips) {
    // Data that already fill a block get a whole block more with both real paddings, eight times
    // 08 or 80 and seven zeros. Without it, stripping couldn't tell data from padding.
    const struct {
        CSymmetricKey::Padding padding;
        const char* data;
        const char* padded;
    } cases[] = {{kNoPadding, "1122334455667788", "1122334455667788"},
                 {kPkcs, "1122334455667788", "11223344556677880808080808080808"},
                 {kPkcs, "11223344556677", "1122334455667701"},
                 {kIso, "1122334455667788", "11223344556677888000000000000000"},
                 {kIso, "11223344556677", "1122334455667780"},
                 {kIso, "", "8000000000000000"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.padded);
        EXPECT_EQ(IASSCU::AddPadding(ByteVector(c.data), c.padding, 8), ByteVector(c.padded));
        EXPECT_EQ(IASSCU::StripPadding(ByteVector(c.padded), c.padding, 8), ByteVector(c.data));
    }
    // The PKCS cases have a count of 0, a count of 9 that is more than a block of 8, and a last
    // byte 02 after a 03. The ISO cases lack the 80, or have it nine bytes from the end, further
    // back than padding to 8 can put it.
    const struct {
        CSymmetricKey::Padding padding;
        const char* data;
    } wrong[] = {{kPkcs, ""},
                 {kPkcs, "1122334455667700"},
                 {kPkcs, "11223344556677880909090909090909"},
                 {kPkcs, "1122334455660302"},
                 {kIso, ""},
                 {kIso, "1122334455667788"},
                 {kIso, "11223344556677800000000000000000"}};
    for (const auto& c : wrong) {
        SCOPED_TRACE(c.data);
        EXPECT_EQ(FailureOf([&] { IASSCU::StripPadding(ByteVector(c.data), c.padding, 8); }),
                  VC::ExcEncryptedDataInvalid);
    }
}

TEST(SymmetricCryptoTest, RefusesWithItsTexts) {
    const ByteVector block(0x11, 8);
    const ByteVector blocks(0x11, 16);
    CDESKey des;
    CAESKey aes;
    // Neither key has been set yet, and using one in that state must fail.
    EXPECT_EQ(FailureOf([&] { des.Encrypt(block, kEcb, kNoPadding); }), VC::ExcFail);
    EXPECT_EQ(FailureOf([&] { aes.Encrypt(block); }), VC::ExcFail);
    des.SetKey(blocks);
    aes.SetKey(blocks);
    // The calls share des and aes, which hold 16-byte keys by now. The refused SetKey calls come
    // first, so the later cases also need the old keys to have survived them.
    const struct {
        const char* failure;
        std::function<void()> call;
    } cases[] = {
        {VC::ExcFail, [&] { des.SetKey(ByteVector(0x11, 32)); }},
        {VC::ExcFail, [&] { des.SetKey(ByteVector()); }},
        {VC::ExcFail, [&] { aes.SetKey(block); }},
        {VC::ExcFail, [&] { aes.SetKey(ByteVector(0x11, 20)); }},
        {VC::ExcFail, [&] { des.Encrypt(block, kCbc, kNoPadding, blocks); }},
        {VC::ExcIllegalParameter, [&] { aes.Encrypt(blocks, kCbc, kNoPadding, block); }},
        {VC::ExcFail, [&] { aes.Encrypt(blocks, CSymmetricKey::CipherMode(2), kNoPadding); }},
        {VC::ExcFail, [&] { aes.Encrypt(blocks, kEcb, CSymmetricKey::Padding(3)); }},
        {VC::ExcFail, [&] { aes.Decrypt(blocks, kEcb, CSymmetricKey::Padding(3)); }},
        {VC::ExcWrongDataLength, [&] { aes.Encrypt(block, kEcb, kNoPadding); }},
        {VC::ExcWrongEncryptedDataLength, [&] { aes.Decrypt(block, kEcb, kNoPadding); }},
        {VC::ExcIllegalParameter, [&] { IASSCU::CMac(aes, ByteVector()); }},
        {VC::ExcIllegalParameter, [&] { CMac9797().setKey(block); }},
        {VC::ExcIllegalParameter, [&] { CMac9797().des(blocks, true); }},
        {VC::ExcIllegalParameter, [&] { CDESKey::GenerateKey(32); }},
        {VC::ExcIllegalParameter, [&] { CAESKey::GenerateKey(8); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        EXPECT_EQ(FailureOf(c.call), c.failure);
    }
    // The refused keys of 32 and 0 bytes have not replaced the one of 16.
    EXPECT_EQ(des.KeySize(), 16);
    // The 8 bytes are half an AES block; padding makes them 16, and stripping gives the 8 back.
    EXPECT_EQ(aes.Decrypt(aes.Encrypt(block, kCbc, kIso), kCbc, kIso), block);
}

TEST(SymmetricCryptoTest, MakesKeys) {
    const ByteVector key = CDESKey::GenerateKey(24);
    EXPECT_EQ(key.size(), 24);
    // DES keys carry odd parity: each byte has an odd number of set bits, so 01 passes and 03
    // doesn't.
    EXPECT_TRUE(std::all_of(key.begin(), key.end(),
                            [](unsigned char byte) { return __builtin_parity(byte) == 1; }));
    EXPECT_NE(key, CDESKey::GenerateKey(24));
    EXPECT_EQ(CAESKey::GenerateKey(32).size(), 32);
}

TEST(SymmetricCryptoTest, KeepsSecrets) {
    const ByteVector secret("00112233445566778899AABBCCDDEEFF");
    IASSCU::CMaskedKey masked;
    for (int i = 0; i < 1000; ++i) { // Where it lies is random.
        const ByteVector longest = CAESKey::GenerateKey(32);
        // Each round overwrites the former key, so nothing of it may show up in what Get returns.
        // 32 bytes is the longest AES key.
        masked.Set(longest);
        ASSERT_EQ(masked.Get(), longest);
    }

    IASSCU::CSecureContainer container;
    EXPECT_TRUE(container.empty());
    EXPECT_TRUE(container.get().empty());
    container.put(secret);
    // The copy has to be independent: emptying the original afterwards must not take the secret
    // from it.
    const IASSCU::CSecureContainer copy = container;
    container.put(ByteVector());
    EXPECT_TRUE(container.empty());
    EXPECT_EQ(copy.get(), secret);
}

} // namespace
