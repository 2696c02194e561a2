/*
 * Checks elliptic-curve keys in three ways: against a second object of the same class, against
 * published vectors, and against the openssl command, with which keys, certificates and signatures
 * are exchanged as files. Curve numbers travel between objects as a snapshot that can be read,
 * changed and selected again, which is how mapped generators and broken curves are made. Tests of
 * refusals first give the object a good key and compare it at the end, because a failed call must
 * leave it as it was.
 */
#include "CryptLib/EcCrypto.h"

#include <gtest/gtest.h>
#include <openssl/bn.h>
#include <openssl/err.h>
#include <openssl/provider.h>

#include <cstdlib>
#include <tuple>

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/tests/FailureOf.h"
#include "TestSupport.h"
#include "published_vectors.h"

using test::FailureOf;
using VC::ByteVector;
using VC::CDigest;
using VC::CEcCrypto;

namespace {

// No data is fed to the digest; its 32 bytes serve as the hash to sign, as a scalar for
// multiplications and as filler arguments where a call has to fail anyway.
const ByteVector kHash = CDigest(CDigest::SHA256);

// A copy of a curve's numbers, independent of the object it was read from. Reading needs a
// selected curve, otherwise the constructor throws.
struct Parameters {
    explicit Parameters(const CEcCrypto& ec) : field(ec.GetField()) {
        ec.GetParameters(p, a, b, x, y, order, cofactor);
    }
    // Goes through the selection by numbers, so on success the target loses its key and has an
    // empty name.
    void Select(CEcCrypto& ec) const { ec.SetParameters(field, p, a, b, x, y, order, cofactor); }
    // Compares the numbers as bytes, so a different padding with leading zeros counts as a
    // difference too.
    bool operator==(const Parameters& o) const {
        return std::tie(field, p, a, b, x, y, order, cofactor) ==
               std::tie(o.field, o.p, o.a, o.b, o.x, o.y, o.order, o.cofactor);
    }

    CEcCrypto::Field field;
    ByteVector p, a, b, x, y, order;
    unsigned long cofactor = 0;
};

CEcCrypto::Point PublicKey(const CEcCrypto& ec) {
    CEcCrypto::Point point;
    ec.GetPublicKey(point.first, point.second);
    return point;
}

// BN_check_prime answers 1 for a probable prime, 0 for a composite number and -1 for an error, so
// an error counts as not prime. The BIGNUM is allocated by BN_bin2bn and has to be freed here.
bool IsPrime(const ByteVector& number) {
    BIGNUM* n = BN_bin2bn(number.begin(), number.size(), nullptr);
    const int answer = BN_check_prime(n, nullptr, nullptr);
    BN_free(n);
    return answer == 1;
}

// Runs the openssl command in the directory.
bool OpenSsl(const test::TempDir& dir, const std::string& arguments) {
    // The change of directory lets the arguments use bare file names. Error output goes to a log
    // there, which each call overwrites.
    const std::string command = "cd " + dir.Path() + " && openssl " + arguments + " 2>openssl.log";
    return std::system(command.c_str()) == 0;
}

ByteVector Content(const test::TempDir& dir, const char* name) {
    return VC::AsByteVector(test::ReadFile(dir / name));
}

} // namespace

TEST(EcCrypto, CurvesFromNamesAndFromTheirNumbersAreTheSame) {
    // The name comes back with blanks for dots, and FRP256v1 is expected to have none although it
    // was selected by its OID. The order of secp160r1 is one bit longer than its field, so the two
    // sizes can't stand in for each other; sect163k1 covers the binary field.
    const struct {
        std::string selected;
        std::string name;
        int fieldSize;
        int orderSize;
    } curves[] = {
        {"prime256v1", "prime256v1", 256, 256},
        {"1.2.840.10045.3.1.7", "1 2 840 10045 3 1 7", 256, 256},
        {"1 3 132 0 35", "1 3 132 0 35", 521, 521},
        {VC::OID_brainpoolP320t1, VC::OID_brainpoolP320t1, 320, 320},
        {VC::OID_FRP256v1, "", 256, 256},
        {"secp160r1", "secp160r1", 160, 161},
        {"sect163k1", "sect163k1", 163, 163},
    };
    for (const auto& c : curves) {
        SCOPED_TRACE(c.selected);
        CEcCrypto named;
        named.SetParameters(c.selected);
        EXPECT_EQ(named.GetName(), c.name);
        EXPECT_EQ(named.GetFieldSize(), c.fieldSize);
        EXPECT_EQ(named.GetOrderSize(), c.orderSize);
        named.GenerateKey();

        const Parameters parameters(named);
        // An unknown name, the right one and the name of another curve: the hint may affect speed,
        // but neither the numbers nor the results.
        for (const std::string& hint :
             {std::string("no curve"), c.selected, std::string("secp224r1")}) {
            CEcCrypto numbered;
            // The hint has to come before the numbers it is meant for.
            numbered.SetNid(hint);
            parameters.Select(numbered);
            EXPECT_EQ(numbered.GetName(), "");
            EXPECT_TRUE(Parameters(numbered) == parameters);
            numbered.GenerateKey();
            // Both sides get the same point, since a times bG equals b times aG. It also shows
            // that a named and a numbered object count as being on the same curve.
            EXPECT_EQ(named.ComputeKey(numbered), numbered.ComputeKey(named));
            // 1000 is more than any coordinate here has, so the whole x is returned; for the
            // 521-bit curve that is 66 bytes.
            EXPECT_EQ(named.ComputeKey(numbered, 1000), numbered.ComputeKey(named, 1000));
        }
    }
}

// The selection itself has checked the order of the generator.
TEST(EcCrypto, TheCurveTableHoldsRealCurves) {
    CEcCrypto ec;
    ec.SetParameters(VC::OID_FRP256v1);
    const Parameters parameters(ec);
    EXPECT_TRUE(IsPrime(parameters.p));
    EXPECT_TRUE(IsPrime(parameters.order));
}

TEST(EcCrypto, PublishedKeyAgreements) {
    for (const vectors::Agreement& v : vectors::agreements) {
        SCOPED_TRACE(v.curve);
        CEcCrypto a, b;
        a.SetParameters(v.curve);
        b.SetParameters(v.curve);
        a.SetPrivateKey(ByteVector(v.scalarA), true);
        EXPECT_EQ(PublicKey(a), CEcCrypto::Point(v.xA, v.yA));
        const ByteVector y(v.yB);
        // The field prime is odd, so y and p - y differ in their lowest bit, and that bit picks
        // the right one. A y ending in 2B gives 2B & 1 = 1.
        b.SetPublicKey(ByteVector(v.xB), y.at(y.size() - 1) & 1);
        EXPECT_EQ(PublicKey(b), CEcCrypto::Point(v.xB, v.yB));

        const ByteVector shared(v.sharedX);
        EXPECT_EQ(a.ComputeKey(b, 100), shared);
        EXPECT_EQ(a.ComputeKey(b, 16), shared.substr(0, 16));
        // This form drops leading zeros while the vector is compared in full, so the shared x of a
        // vector must not start with a zero byte.
        EXPECT_EQ(a.ComputeKey(b).first, shared);
        // Until now b had only a public key. Passing false leaves that in place, and the agreement
        // below needs just b's scalar and a's public point.
        b.SetPrivateKey(ByteVector(v.scalarB), false);
        // Equality with a limit of 32 also requires vectors whose coordinates have at most 32
        // bytes.
        EXPECT_EQ(b.ComputeKey(a, 32), shared);
    }
}

// The generic mapping of PACE: both sides go on with a new generator on the same curve.
TEST(EcCrypto, AgreesOnACurveWithAMappedGenerator) {
    for (const char* curve : {"secp224r1", "prime256v1", "secp521r1", VC::OID_brainpoolP256r1}) {
        SCOPED_TRACE(curve);
        CEcCrypto terminal, card;
        terminal.SetParameters(curve);
        terminal.GenerateKey();
        Parameters mapped(terminal);
        // The new generator is s*G + H, with the hash as s and the terminal's public key as H.
        // Both steps must precede the selection below, which drops that key. Field, coefficients,
        // order and cofactor stay: the order is prime and the cofactor 1, so every point but
        // infinity generates the same group.
        const CEcCrypto::Point product = terminal.Multiply(kHash, {mapped.x, mapped.y});
        std::tie(mapped.x, mapped.y) = terminal.Add(product, PublicKey(terminal));

        mapped.Select(terminal);
        mapped.Select(card); // without the name: other code of OpenSSL computes it
        terminal.GenerateKey();
        // The public key is computed anew from the scalar, so equal points show that both objects
        // multiply by the mapped generator alike.
        card.SetPrivateKey(terminal.GetPrivateKey(), true);
        EXPECT_EQ(PublicKey(card), PublicKey(terminal));
        card.GenerateKey();
        EXPECT_EQ(card.ComputeKey(terminal, 1000), terminal.ComputeKey(card, 1000));
        EXPECT_TRUE(card.Verify(kHash, card.Sign(kHash)));
    }
}

TEST(EcCrypto, PadsKeysButNotProducts) {
    CEcCrypto ec;
    ec.SetParameters("secp521r1");
    // With the scalar 1 the public key is the generator itself, whose x is known to start with a
    // zero byte on this curve. 521 bits take 66 bytes, and the first of them holds a single bit.
    ec.SetPrivateKey(ByteVector("01"), true);
    EXPECT_EQ(ec.GetPrivateKey().size(), 66);
    const CEcCrypto::Point generator = PublicKey(ec);
    ASSERT_EQ(generator.first.size(), 66);
    ASSERT_EQ(generator.first.at(0), 0);
    // The same point as a product loses that zero byte, which leaves 65 bytes.
    EXPECT_EQ(ec.Multiply(ByteVector("01"), generator).first, generator.first.substr(1, 65));
}

TEST(EcCrypto, SignaturesAndFilesOfTheOpenSslCommand) {
    const test::TempDir dir;
    // FRP256v1 as a curve without a name.
    test::WriteFile(dir / "frp.pem",
                    "-----BEGIN EC PARAMETERS-----\n"
                    "MIHAAgEBMCwGByqGSM49AQECIQDx/ReMCzrVjxASbejOQkNbOWGtvKvIym3o/PNT\n"
                    "2G6cAzBEBCDx/ReMCzrVjxASbejOQkNbOWGtvKvIym3o/PNT2G6cAAQg7jU/ylQo\n"
                    "qTANSrp1SkTAD9/sDJrksaGAMHXtlnt7tz8EIQO2s9TDVsE56zEYPUdJ1COVjCfS\n"
                    "3K+YtwFkyXot2Y9c/wIhAPH9F4wLOtWPEBJt6M5CQ1tT3GfhQNK/lB/91FnG1lXh\n"
                    "AgEB\n"
                    "-----END EC PARAMETERS-----\n");
    // pkeyutl signs and verifies its input as it is, without hashing it, so the file has to hold
    // the digest.
    test::WriteFile(dir / "hash", VC::AsString(kHash));
    // The rows cover a P12 with a certificate, one in the older encryption that -legacy selects,
    // and one with a key only, on a curve given by its numbers. The order length is in bytes: 521
    // bits make 66.
    const struct {
        const char* curve;
        const char* content;
        const char* name;
        int orderLength;
        bool hasCertificate;
    } files[] = {
        {"-name prime256v1", "-in certificate.pem", "1 2 840 10045 3 1 7", 32, true},
        {"-name secp521r1", "-in certificate.pem -legacy", "1 3 132 0 35", 66, true},
        {"-in frp.pem", "-nocerts", "", 32, false},
    };
    // One object takes all the files in turn, so each load also has to replace the curve and key
    // of the one before.
    CEcCrypto ec;
    for (const auto& file : files) {
        SCOPED_TRACE(file.curve);
        // Each command reads what earlier ones wrote: key, certificate, its DER form, then the
        // P12. A failure therefore ends the test at once.
        ASSERT_TRUE(OpenSsl(dir, std::string("ecparam -genkey -noout -out key.pem ") + file.curve));
        ASSERT_TRUE(
            OpenSsl(dir, "req -x509 -new -key key.pem -subj /CN=Test -out certificate.pem"));
        ASSERT_TRUE(OpenSsl(dir, "x509 -in certificate.pem -outform DER -out certificate.der"));
        ASSERT_TRUE(OpenSsl(dir, std::string("pkcs12 -export -inkey key.pem -passout pass:secret "
                                             "-out key.p12 ") +
                                     file.content));
        ByteVector certificate;
        ec.LoadP12(Content(dir, "key.p12"), "secret", certificate);
        EXPECT_EQ(ec.GetName(), file.name);
        EXPECT_EQ(certificate,
                  file.hasCertificate ? Content(dir, "certificate.der") : ByteVector());

        test::WriteFile(dir / "own", VC::AsString(ec.Sign(kHash)));
        EXPECT_TRUE(OpenSsl(dir, "pkeyutl -verify -inkey key.pem -in hash -sigfile own"));
        ASSERT_TRUE(OpenSsl(dir, "pkeyutl -sign -inkey key.pem -in hash -out theirs"));
        ByteVector theirs = Content(dir, "theirs");
        EXPECT_TRUE(ec.Verify(kHash, theirs));
        // The last byte of the DER form belongs to s, so the flipped bit changes the number but
        // keeps the encoding well-formed.
        theirs[theirs.size() - 1] ^= 1;
        EXPECT_FALSE(ec.Verify(kHash, theirs));

        ByteVector r, s;
        ec.Sign(kHash, r, s);
        EXPECT_EQ(r.size(), file.orderLength);
        EXPECT_EQ(s.size(), file.orderLength);
        EXPECT_TRUE(ec.Verify(kHash, r, s));
        r[r.size() - 1] ^= 1;
        EXPECT_FALSE(ec.Verify(kHash, r, s));
        EXPECT_FALSE(ec.Verify(kHash, ByteVector(), ByteVector()));
        EXPECT_FALSE(ec.Verify(kHash, ByteVector()));
    }
    // Reading the -legacy file must not leave the legacy provider active in OpenSSL's default
    // context, which the whole process shares.
    EXPECT_EQ(OSSL_PROVIDER_available(nullptr, "legacy"), 0);

    ASSERT_TRUE(OpenSsl(dir, "genrsa -out rsa.pem"));
    ASSERT_TRUE(OpenSsl(dir, "pkcs12 -export -nocerts -inkey rsa.pem -passout pass:secret "
                             "-out rsa.p12"));
    // This is the file of the last round, the same one that ec now holds the key of.
    const ByteVector p12 = Content(dir, "key.p12");
    const ByteVector scalar = ec.GetPrivateKey();
    ByteVector certificate;
    const auto load = [&](const ByteVector& bytes, const char* password) {
        return FailureOf([&] { ec.LoadP12(bytes, password, certificate); });
    };
    EXPECT_EQ(load(p12, "wrong"), VC::ExcFail);
    // The failures differ in depth: a wrong password, a file short of its last byte, and an intact
    // file whose key is RSA.
    EXPECT_EQ(load(p12.substr(0, p12.size() - 1), "secret"), VC::ExcFail);
    EXPECT_EQ(load(Content(dir, "rsa.p12"), "secret"), VC::ExcFail);
    EXPECT_EQ(load(ByteVector(), "secret"), VC::ExcIllegalParameter);
    EXPECT_EQ(ec.GetPrivateKey(), scalar);
    // OpenSSL queues errors per thread. One left over from the refused loads could be taken for
    // the failure of a later, unrelated call.
    EXPECT_EQ(ERR_peek_error(), 0U);
}

TEST(EcCrypto, RefusesCurvesThatAreNone) {
    CEcCrypto ec;
    ec.SetParameters("prime256v1");
    ec.GenerateKey();
    const ByteVector scalar = ec.GetPrivateKey();
    const Parameters good(ec);
    const ByteVector one("01");
    // Lambdas without captures convert to plain function pointers, which lets each row carry its
    // own change. Replacing byte 31, the last of 32, with FE makes p even; a resize to 1000000
    // bytes gives a p of 8 million bits.
    const struct {
        const char* what;
        void (*change)(Parameters&);
        const char* failure;
    } cases[] = {
        {"unknown field", [](Parameters& c) { c.field = static_cast<CEcCrypto::Field>(2); },
         VC::ExcIllegalParameter},
        {"empty b", [](Parameters& c) { c.b.clear(); }, VC::ExcIllegalParameter},
        {"no cofactor", [](Parameters& c) { c.cofactor = 0; }, VC::ExcIllegalParameter},
        {"even p", [](Parameters& c) { c.p.Replace(31, 0xFE); }, VC::ExcIllegalParameter},
        {"huge p", [](Parameters& c) { c.p.resize(1000000, 0xFF); }, VC::ExcIllegalParameter},
        {"p = 1", [](Parameters& c) { c.p = ByteVector("01"); }, VC::ExcFail},
        {"binary field with a prime", [](Parameters& c) { c.field = CEcCrypto::Binary; },
         VC::ExcFail},
        {"generator off the curve", [](Parameters& c) { c.x.Replace(0, 0); }, VC::ExcFail},
        {"order 1", [](Parameters& c) { c.order = ByteVector("01"); }, VC::ExcFail},
        {"wrong order", [](Parameters& c) { c.order.Replace(0, 0xFE); }, VC::ExcFail},
    };
    for (const auto& c : cases) {
        // Each case starts from the good numbers again, so exactly one thing is wrong at a time.
        Parameters changed(good);
        c.change(changed);
        EXPECT_EQ(FailureOf([&] { changed.Select(ec); }), c.failure) << c.what;
    }
    // SHA256 is a name OpenSSL knows, but not that of a curve.
    for (const char* name : {"", "no curve", "SHA256", "1 2 3"})
        EXPECT_EQ(FailureOf([&] { ec.SetParameters(name); }), VC::ExcIllegalParameter) << name;
    // A successful selection would have dropped the key, so its survival shows that none of the
    // attempts took hold.
    EXPECT_EQ(ec.GetPrivateKey(), scalar);
}

TEST(EcCrypto, RefusesPointsAndScalarsOutsideTheCurve) {
    CEcCrypto ec, elsewhere;
    ec.SetParameters("prime256v1");
    ec.GenerateKey();
    elsewhere.SetParameters(VC::OID_brainpoolP256r1);
    elsewhere.GenerateKey();
    const CEcCrypto::Point own = PublicKey(ec);
    // A proper point of another curve of the same size: its length gives nothing away, only the
    // curve equation can.
    const CEcCrypto::Point off = PublicKey(elsewhere);
    const Parameters curve(ec);

    EXPECT_EQ(FailureOf([&] { ec.SetPublicKey(off.first, off.second); }), VC::ExcFail);
    EXPECT_EQ(FailureOf([&] { ec.ComputeKey(elsewhere, 32); }), VC::ExcFail);
    EXPECT_EQ(FailureOf([&] { ec.ComputeKey(elsewhere); }), VC::ExcFail);
    EXPECT_EQ(FailureOf([&] { ec.Add(own, off); }), VC::ExcFail);
    EXPECT_EQ(FailureOf([&] { ec.Multiply(kHash, off); }), VC::ExcFail);
    // The order times any point of the group is the point at infinity, which has no x and y to
    // return.
    EXPECT_EQ(FailureOf([&] { ec.Multiply(curve.order, own); }), VC::ExcFail); // infinity
    EXPECT_EQ(FailureOf([&] { ec.ComputeKey(ec, 0); }), VC::ExcFail);
    EXPECT_EQ(FailureOf([&] { ec.ComputeKey(ec, -1); }), VC::ExcFail);
    // A scalar must lie between 1 and the order minus 1. Empty bytes and 00 both mean zero, and
    // the order itself is the first value too large.
    for (const ByteVector& scalar : {ByteVector(), ByteVector("00"), curve.order})
        EXPECT_EQ(FailureOf([&] { ec.SetPrivateKey(scalar, true); }), VC::ExcFail);
    EXPECT_EQ(PublicKey(ec), own);
}

TEST(EcCrypto, NeedsACurveAndTheRightPartOfTheKey) {
    CEcCrypto empty, curveOnly, full;
    curveOnly.SetParameters("prime256v1");
    full.SetParameters("prime256v1");
    full.GenerateKey();
    const CEcCrypto::Point point = PublicKey(full);
    // The field size is the one query that answers without a curve; the others below throw.
    EXPECT_EQ(empty.GetFieldSize(), 0);

    ByteVector x, y;
    const auto refuses = [](const auto& call) {
        EXPECT_EQ(FailureOf(call), VC::ExcFunctionNotAllowed);
    };
    refuses([&] { empty.GetField(); });
    refuses([&] { empty.GetName(); });
    refuses([&] { empty.GetOrderSize(); });
    refuses([&] { Parameters{empty}; });
    refuses([&] { empty.GenerateKey(); });
    refuses([&] { empty.SetPublicKey(point.first, point.second); });
    refuses([&] { empty.SetPublicKey(point.first, 0); });
    // Here curve and key are present, and the bit 2 alone is the reason for the refusal.
    refuses([&] { full.SetPublicKey(point.first, 2); });
    refuses([&] { empty.SetPrivateKey(kHash, false); });
    refuses([&] { empty.Verify(kHash, kHash); });
    refuses([&] { empty.Verify(kHash, kHash, kHash); });
    refuses([&] { empty.Add(point, point); });
    refuses([&] { empty.Multiply(kHash, point); });
    for (const CEcCrypto* keyless : {&empty, &curveOnly}) {
        refuses([&] { keyless->GetPublicKey(x, y); });
        refuses([&] { keyless->GetPrivateKey(); });
        refuses([&] { keyless->Sign(kHash); });
        refuses([&] { keyless->Sign(kHash, x, y); });
        refuses([&] { keyless->ComputeKey(full); });
        refuses([&] { keyless->ComputeKey(full, 32); });
        // The other side needs a public key, so the missing part is noticed in the argument as
        // well as in the object itself.
        refuses([&] { full.ComputeKey(*keyless); });
        refuses([&] { full.ComputeKey(*keyless, 32); });
    }
    // With a curve but no public key the answer is false, whereas the calls above without a curve
    // throw.
    EXPECT_FALSE(curveOnly.Verify(kHash, full.Sign(kHash)));
}

TEST(EcCrypto, KeyDerivation) {
    const ByteVector secret(vectors::kdfSecret);
    const ByteVector info(vectors::kdfSharedInfo);
    const ByteVector key(vectors::kdfKey);
    EXPECT_EQ(CEcCrypto::Kdf2(secret, info, key.size(), CDigest::SHA256), key);
    // 33 bytes take one whole SHA-256 block of 32 and one byte of the next, so a length between
    // blocks must just cut the output short.
    EXPECT_EQ(CEcCrypto::Kdf2(secret, info, 33, CDigest::SHA256), key.substr(0, 33));
    // KDF1 counts from 0 and KDF2 from 1, so the second block of KDF1 is the first of KDF2.
    EXPECT_EQ(CEcCrypto::Kdf1(secret, info, 64, CDigest::SHA256).substr(32, 32), key.substr(0, 32));
    // The single-step derivation of NIST SP 800-56C, as `openssl kdf` computes it with SSKDF.
    EXPECT_EQ(CEcCrypto::Kdf3(ByteVector("0102"), ByteVector("0304"), 30, CDigest::SHA1),
              ByteVector("2DB83B742B27EECB4C1D747B0EB223BABC1B564CFE725A71CCBB4EB7FB92"));

    EXPECT_TRUE(CEcCrypto::Kdf2(secret, info, 0, CDigest::SHA1).empty());
    EXPECT_EQ(FailureOf([&] { CEcCrypto::Kdf2(secret, info, -1, CDigest::SHA1); }),
              VC::ExcIllegalParameter);
}

TEST(EcCrypto, HarmlessAfterOpenSslHasShutDown) {
    // OPENSSL_cleanup can't be undone within a process, so it runs in a child and leaves OpenSSL
    // usable for the other tests.
    test::ChildProcess program([](const test::ChildProcess::Parent&) {
        CEcCrypto ec;
        ec.SetParameters("prime256v1");
        ec.GenerateKey();
        OPENSSL_cleanup();
        // Signing must fail with an exception instead of crashing. The object is destroyed after
        // this, so releasing its key after the shutdown is covered by the exit code too.
        return FailureOf([&] { ec.Sign(kHash); }) == VC::ExcFail ? 0 : 1;
    });
    EXPECT_EQ(program.Join(), 0);
}
