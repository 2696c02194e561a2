/*
 * Looks up terminal credentials in a test installation and compares them with what was put there.
 * Keys and certificates are found by their issuer, signatures by a name and a kind. A test fills
 * the fixture's installation through Install or writes lib/credentials.conf or lib/.sig itself,
 * then calls the functions of IAS. The certificate helpers serve twice, for the input and for the
 * expected result, so they must give the same bytes for the same arguments. Failures are compared
 * as the text that FailureOf returns.
 */
#include "IAS/SRC/Applet/Credentials.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/tests/FailureOf.h"
#include "CryptLib/EcCrypto.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Scu/RsaCrypto.h"
#include "Installation.h"

#include <gtest/gtest.h>
#include <openssl/rsa.h>

namespace {

using IAS::CBerTlv;
using test::FailureOf;
using VC::ByteVector;
using VC::CDigest;

// An empty vector gives an empty string, which the signature test needs when it joins a result and
// a failure into one text.
std::string Text(const ByteVector& bytes) {
    return test::ToHex(bytes.begin(), static_cast<std::size_t>(bytes.size()));
}

// An installation with a key of each kind. The reference of an issuer is the name of the key.
class Credentials : public testing::Test {
protected:
    // A skip in SetUp also keeps the test's body from running, so the tests may take it for
    // granted that a store can be signed.
    void SetUp() override {
        if (!test::CanSignStores())
            GTEST_SKIP() << "the private key belongs to somebody else";
    }

    // The name goes in as its characters: "p256" becomes 42 04 70323536.
    static CBerTlv Issuer(const std::string& name) { return {0x42, VC::AsByteVector(name)}; }

    static ByteVector RsaCertificate(const std::string& name) {
        CBerTlv certificate(0x7F21, 0);
        certificate << CBerTlv(0x5F37, ByteVector(0x11, 256)) << Issuer(name);
        return certificate;
    }

    // With a length in a form that no encoder would choose, as it was signed.
    static ByteVector EcBody(const std::string& name) {
        // 82 announces two bytes of length, of which 00 is the first and the appended byte the
        // second. For "p256" the issuer takes 6 bytes, so the body starts with 7F4E820006.
        // Encoding it anew would shorten that to 7F4E06, and the comparison of certificates would
        // notice.
        ByteVector body("7F4E8200");
        const ByteVector issuer = Issuer(name);
        body.Append(static_cast<unsigned char>(issuer.size()));
        return body += issuer;
    }
    // Body and signature stand side by side, without the 7F21 that encloses the RSA certificate.
    static ByteVector EcCertificate(const std::string& name, const ByteVector& signature) {
        return EcBody(name) += CBerTlv(0x5F37, signature).octet();
    }

    void Install(const std::string& name, const test::Key& key, const ByteVector& certificate) {
        const std::string holder = "holder of " + name;
        m_installation.AddCredentials("terminal_" + name, key, test::BytesOf(certificate),
                                      {holder.begin(), holder.end()});
        // The card's entry gets the same key as the terminal's, so that the list of trusted public
        // keys can be compared with the key pair that the lookup returns.
        m_installation.AddCredentials("card_" + name, key);
    }

    test::Installation m_installation;
};

// Finds each key pair by its issuer, and shows that the parts of the private key belong together
// by computing with them in two ways.
TEST_F(Credentials, GiveRsaKeysByTheirIssuer) {
    const struct {
        const char* name;
        CDigest::Algorithm digest;
    } cases[] = {{"1024", CDigest::SHA1}, {"1536", CDigest::SHA256}, {"2048", CDigest::SHA256}};
    for (const auto& c : cases)
        Install(c.name, test::NewRsaKey(std::stoul(c.name)), RsaCertificate(c.name));

    const auto trusted = IAS::iccRsaPuKeys();
    // Has to stop the test on a mismatch, because the loop uses the same index for both lists. It
    // also relies on the keys being listed in the order of their installation.
    ASSERT_EQ(trusted.size(), std::size(cases));
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        const std::string name = cases[i].name;
        const auto [digest, certificate, holder, key] =
            IAS::getRsaIfdCredentials(VC::AsByteVector(name));
        EXPECT_EQ(digest, cases[i].digest);
        EXPECT_EQ(certificate, RsaCertificate(name));
        EXPECT_EQ(VC::AsString(holder), "holder of " + name);
        // The modulus must come without a zero byte in front: 128 bytes make 1024 bits, 129 would
        // make 1032.
        EXPECT_EQ(key.modulus.size() * 8, std::stoi(name));
        EXPECT_EQ(trusted[i].first, key.modulus);
        EXPECT_EQ(trusted[i].second, ByteVector("010001"));

        IASSCU::CRsaCrypto pair;
        pair.SetKeyPair(key.modulus, key.publicExponent, key.privateExponent, key.p, key.q, key.dP,
                        key.dQ, key.qInv);
        // Raw RSA needs a number below the modulus. A modulus of full length starts with a byte of
        // at least 80, so 5A repeated to the same length is smaller.
        const ByteVector data(0x5A, key.modulus.size());
        const ByteVector result = pair.PrivateEncryptRaw(data);
        EXPECT_EQ(pair.PublicDecryptRaw(result), data);
        // That was without the private exponent, which must do the same.
        ByteVector slowResult = data;
        // slowResult already has the length of the modulus, as a copy of data, and is overwritten
        // here.
        EXPECT_EQ(SYS_RSA_exp(data.begin(), data.size(), key.privateExponent.begin(),
                              key.privateExponent.size(), key.modulus.begin(), key.modulus.size(),
                              slowResult.begin(), RSA_NO_PADDING),
                  0);
        EXPECT_EQ(slowResult, result);
    }
    EXPECT_EQ(FailureOf([] { IAS::getRsaIfdCredentials(VC::AsByteVector("p256")); }),
              VC::ExcIllegalParameter);
    // An empty issuer is refused like an unknown one, and doesn't match whatever comes first.
    EXPECT_EQ(FailureOf([] { IAS::getRsaIfdCredentials(ByteVector()); }), VC::ExcIllegalParameter);
}

TEST_F(Credentials, GiveEcKeysByTheirIssuer) {
    const struct {
        const char* name;
        const char* keyType;
        const char* curve;
        CDigest::Algorithm digest;
        // Bytes of one coordinate, rounded up from the bits of the field: 521 bits take 66 bytes.
        int size;
    } cases[] = {
        {"p224", "secp224r1", "1 3 132 0 33", CDigest::SHA224, 28},
        {"p256", "prime256v1", "1 2 840 10045 3 1 7", CDigest::SHA256, 32},
        {"p384", "secp384r1", "1 3 132 0 34", CDigest::SHA384, 48},
        {"p521", "secp521r1", "1 3 132 0 35", CDigest::SHA512, 66},
    };
    // 300 bytes need a length in the long form, 82012C.
    const ByteVector signature(0x22, 300);
    for (const auto& c : cases)
        Install(c.name, test::NewEcKey(c.keyType), EcCertificate(c.name, signature));

    const auto trusted = IAS::iccEcPuKeys();
    ASSERT_EQ(trusted.size(), std::size(cases));
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        const auto& c = cases[i];
        const auto [digest, certificate, key] = IAS::getEcIfdCredentials(VC::AsByteVector(c.name));
        EXPECT_EQ(digest, c.digest);
        EXPECT_EQ(certificate, EcCertificate(c.name, signature));
        EXPECT_EQ(VC::AsString(key.curve), c.curve);
        EXPECT_EQ(key.x.size(), c.size);
        EXPECT_EQ(trusted[i].first, c.curve);
        // A trusted key is an uncompressed point: 04, then x and y, both at full width.
        EXPECT_EQ(Text(trusted[i].second), "04" + Text(key.x) + Text(key.y));

        VC::CEcCrypto pair;
        pair.SetParameters(c.curve);
        pair.SetPublicKey(key.x, key.y);
        pair.SetPrivateKey(key.d, false);
        // 28 bytes, so that the hash isn't longer than the order of the smallest curve, p224.
        // Verifying with x and y what was signed with d shows that they are one pair.
        const ByteVector hash(0x5A, 28);
        EXPECT_TRUE(pair.Verify(hash, pair.Sign(hash))) << c.name;
    }
    EXPECT_EQ(FailureOf([] { IAS::getEcIfdCredentials(VC::AsByteVector("2048")); }),
              VC::ExcIllegalParameter);
}

TEST_F(Credentials, NeedAnIntactFile) {
    // One request for two kinds of failure: without a file the issuer is merely unknown, while a
    // signed file with unusable contents is a format error.
    const auto credentials = [] { IAS::getEcIfdCredentials(VC::AsByteVector("p256")); };
    EXPECT_EQ(FailureOf(credentials), VC::ExcIllegalParameter) << "no file";
    EXPECT_TRUE(IAS::iccEcPuKeys().empty());
    EXPECT_TRUE(IAS::iccRsaPuKeys().empty());

    const std::string path = m_installation / "lib/credentials.conf";
    // The numbered lines are pieces of one value: 0405 and 06 come back as 040506.
    const std::string text =
        "[card_p224]\npoint.1 = 0405\npoint.2 = 06\n" + std::string(test::kSignature);
    test::WriteFile(path, test::Signed(text));
    ASSERT_EQ(IAS::iccEcPuKeys().size(), 1U);
    EXPECT_EQ(IAS::iccEcPuKeys()[0].second, ByteVector("040506"));
    // Changes a digit after signing, so the signature no longer fits. The list must then be empty,
    // although the same file was readable a moment ago.
    test::WriteFile(path, test::Replace(test::Signed(text), "0405", "0406"));
    EXPECT_TRUE(IAS::iccEcPuKeys().empty());

    const std::string certificate = Text(EcCertificate("p256", ByteVector(0x22, 64)));
    // In turn: an odd number of digits, something that isn't hexadecimal, a tag that ends after
    // its first byte, a certificate without a key, and a key whose numbers are single bytes. Each
    // text is signed properly, so the failure comes from the contents.
    const std::string sections[] = {
        "certificate.1 = 7F4",
        "certificate.1 = xx",
        "certificate.1 = 7F",
        "certificate.1 = " + certificate,
        "certificate.1 = " + certificate + "\nx.1 = 01\ny.1 = 02\nd.1 = 03",
    };
    for (const std::string& section : sections) {
        test::WriteFile(path,
                        test::Signed("[terminal_p256]\n" + section + "\n" + test::kSignature));
        EXPECT_EQ(FailureOf(credentials), VC::ExcFormatDecodingError) << section;
    }
}

// Elements in hexadecimal digits, with lengths of one byte.
std::string Element(const std::string& tag, const std::string& contents) {
    // Two digits make a byte, so 18 digits of contents get the length 09. Beyond 127 bytes the
    // length would need the long form, which this doesn't write.
    return tag + Text(ByteVector(static_cast<unsigned char>(contents.size() / 2), 1)) + contents;
}

TEST_F(Credentials, TakeNewSignaturesFromTheirFile) {
    const auto setFile = [&](const std::string& hex) {
        test::WriteFile(m_installation / "lib/.sig", VC::AsString(ByteVector(hex.c_str())));
    };
    // Puts the SHA-256 hash in front as an octet string, 0420 and 32 bytes, followed by the
    // element it was computed from.
    const auto withDigest = [](const std::string& element) {
        return Element("04", Text(CDigest(CDigest::SHA256, ByteVector(element.c_str())))) + element;
    };
    const std::string rsa = Element("a1", "040141"
                                          "040142"
                                          "040143");
    // A signature is found by its position: the second in a0 is that of p256, 32, the fourth that
    // of p521, 34, and the second in a1 that of 1536, 42.
    const std::string all = Element("30", Element("a0", "040131"
                                                        "040132"
                                                        "040133"
                                                        "040134") +
                                              rsa);
    // A byte before and after the data does no harm. Where the digest is missing, doesn't match or
    // has nothing behind it, the result is empty without a failure. Where it matches but the
    // structure is wrong, there is an exception: a1 is missing, a0 holds three signatures, or one
    // has the tag 0c.
    const struct {
        std::string file;
        std::string p256;
    } cases[] = {
        {withDigest(all), "32"},
        {"00" + withDigest(all) + "ff", "32"},
        {"", ""},
        {all, ""},
        {withDigest(""), ""},
        {test::Replace(withDigest(all), "040132", "040139"), ""},
        {withDigest(all).substr(0, 80), ""},
        {withDigest(Element("30", Element("a0", "040131040132040133040134"))),
         VC::ExcBERMandatoryDataMissing},
        {withDigest(Element("30", Element("a0", "040131040132040133") + rsa)),
         VC::ExcBERMandatoryDataMissing},
        {withDigest(Element("30", Element("a0", "040131"
                                                "0c0132"
                                                "040133"
                                                "040134") +
                                      rsa)),
         VC::ExcFormatDecodingError},
    };
    EXPECT_EQ(IAS::getSignature("p256", "ec"), ByteVector()) << "no file";
    for (const auto& [file, p256] : cases) {
        setFile(file);
        std::string result;
        const std::string failure =
            FailureOf([&] { result = Text(IAS::getSignature("p256", "ec")); });
        // One of the two is empty, so the joined text equals either the signature's digits or the
        // failure.
        EXPECT_EQ(result + failure, p256) << file;
    }
    // The last case left a broken file behind.
    setFile(withDigest(all));
    EXPECT_EQ(Text(IAS::getSignature("p521", "ec")), "34");
    EXPECT_EQ(Text(IAS::getSignature("1536", "rsa")), "42");

    // Installed with a signature of 64 bytes, the certificate comes back with the one from
    // lib/.sig, 5F370132, behind an unchanged body.
    Install("p256", test::NewEcKey(), EcCertificate("p256", ByteVector(0x22, 64)));
    EXPECT_EQ(IAS::getEcIfdCredentials(VC::AsByteVector("p256")).certificate,
              EcCertificate("p256", ByteVector("32")));
}

} // namespace
