// The arithmetic is checked by OpenSSL's own interface with the same key.
#define OPENSSL_SUPPRESS_DEPRECATED // for a broken random generator

#include "IAS/SRC/Scu/RsaCrypto.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Scu/DhCrypto.h"
#include "IAS/SRC/Scu/Random.h"
#include "IAS/SRC/tests/RsaPeer.h"

#include <gtest/gtest.h>
#include <openssl/bn.h>
#include <openssl/err.h>
#include <openssl/rand.h>

#include <utility>

namespace {

using IASSCU::CDhCrypto;
using IASSCU::CRsaCrypto;
using test::FailureOf;
using test::RsaPeer;
using VC::ByteVector;
using VC::CDigest;

// The size of the modulus, 1024 bits, and so of each signature and enciphered block.
constexpr int kBytes = 128;

// One byte value, so often.
ByteVector Bytes(int value, int count) {
    return ByteVector(static_cast<unsigned char>(value), count);
}

// Gives each test a fresh key pair held by both sides, so that what one side makes the other can
// open.
class RsaCryptoTest : public testing::Test {
protected:
    RsaCryptoTest() { m_peer.GiveTo(m_key); }

    RsaPeer m_peer{kBytes * 8};
    CRsaCrypto m_key;
};

// Enciphering uses random padding, so results can't be compared directly; the peer deciphers them
// instead.
TEST_F(RsaCryptoTest, EnciphersForThePeer) {
    const ByteVector data("0102030405");
    EXPECT_EQ(m_peer.Decrypt(m_key.PublicEncryptPKCS1(data), RSA_PKCS1_PADDING), data);
    const ByteVector label("0708");
    const std::pair<CDigest::Algorithm, const EVP_MD*> digests[] = {
        {CDigest::SHA1, EVP_sha1()}, {CDigest::SHA256, EVP_sha256()}};
    for (const auto& [algorithm, digest] : digests) {
        // OAEP takes two digest lengths and two bytes: 128 - 40 - 2 = 86 bytes remain for SHA-1
        // and 128 - 64 - 2 = 62 for SHA-256. One byte more must be refused.
        const ByteVector longest = Bytes(0x5A, kBytes - 2 * CDigest::length(algorithm) - 2);
        const ByteVector enciphered = m_key.PublicEncryptOAEP(longest, label, algorithm);
        EXPECT_EQ(m_peer.Decrypt(enciphered, RSA_PKCS1_OAEP_PADDING, digest, label), longest);
        ByteVector tooLong(longest);
        tooLong.Append(static_cast<unsigned char>(0));
        // The algorithm is copied under its own name because a C++17 lambda can't capture a
        // structured binding.
        EXPECT_EQ(FailureOf([&, algorithm = algorithm] {
                      m_key.PublicEncryptOAEP(tooLong, label, algorithm);
                  }),
                  VC::ExcWrongDataLength);
    }
    // PKCS #1 padding takes at least 11 bytes, so 117 fit and these 118 don't.
    EXPECT_EQ(FailureOf([&] { m_key.PublicEncryptPKCS1(Bytes(1, kBytes - 10)); }),
              VC::ExcWrongDataLength);
    EXPECT_EQ(FailureOf([&] { m_key.PublicEncryptOAEP(data, label, CDigest::MD2); }),
              VC::ExcIllegalParameter);
}

TEST_F(RsaCryptoTest, RawOperationsAreThePeers) {
    for (const ByteVector& data : {ByteVector("05"), Bytes(0x5A, kBytes), ByteVector()}) {
        // Short data is filled up with zeros on the left, so 05 becomes 127 zeros and 05, and
        // empty data a block of zeros. Without random padding the signatures of both sides must be
        // equal.
        ByteVector block = Bytes(0, kBytes - data.size());
        block += data;
        const ByteVector signature = m_key.PrivateEncryptRaw(data);
        EXPECT_EQ(signature, m_peer.Sign(block, RSA_NO_PADDING));
        EXPECT_EQ(m_key.PublicDecryptRaw(signature), block);
        EXPECT_EQ(m_peer.Decrypt(m_key.PublicEncryptRaw(data), RSA_NO_PADDING), block);
    }
    // Judged by its length: the value is zero and would fit, but 129 bytes are refused.
    const ByteVector tooLong = Bytes(0, kBytes + 1);
    // Data to be opened is not filled up; it must have exactly the length of the modulus.
    const ByteVector tooShort = Bytes(1, kBytes - 1);
    EXPECT_EQ(FailureOf([&] { m_key.PrivateEncryptRaw(tooLong); }), VC::ExcWrongDataLength);
    EXPECT_EQ(FailureOf([&] { m_key.PublicEncryptRaw(tooLong); }), VC::ExcWrongDataLength);
    EXPECT_EQ(FailureOf([&] { m_key.PublicDecryptRaw(tooShort); }),
              VC::ExcWrongEncryptedDataLength);
    // The length is right, but 128 bytes of FF are a number above any modulus of 1024 bits.
    EXPECT_EQ(FailureOf([&] { m_key.PublicDecryptRaw(Bytes(0xFF, kBytes)); }), VC::ExcFail);
}

TEST_F(RsaCryptoTest, OpensSignatures) {
    const ByteVector data("010203");
    const ByteVector signature = m_peer.Sign(data, RSA_PKCS1_PADDING);
    EXPECT_EQ(m_key.PublicDecryptPKCS1(signature), data);
    ByteVector signedBlock("0001");
    // The block is 0001, FF up to byte 124, 00 and the three bytes of data, 128 in all.
    signedBlock.resize(kBytes - data.size() - 1, 0xFF);
    signedBlock += ByteVector("00");
    signedBlock += data;
    EXPECT_EQ(m_key.PublicDecryptRaw(signature), signedBlock);
    // The blocks have a wrong type, a byte other than FF in the padding, and a first byte that
    // isn't 00. That one is 20 and not more, because the peer can only sign a number below the
    // modulus, whose top bit is set.
    for (const char* block : {"0002", "0001FFFE", "2001"}) {
        ByteVector padded(block);
        padded.resize(kBytes, 0xFF);
        const ByteVector other = m_peer.Sign(padded, RSA_NO_PADDING);
        EXPECT_EQ(FailureOf([&] { m_key.PublicDecryptPKCS1(other); }), VC::ExcEncryptedDataInvalid);
    }
    // A wrong length is reported differently from wrong padding.
    EXPECT_EQ(FailureOf([&] { m_key.PublicDecryptPKCS1(data); }), VC::ExcWrongEncryptedDataLength);
}

TEST_F(RsaCryptoTest, VerifiesPss) {
    const ByteVector hash = Bytes(0x5A, 32);
    ByteVector signature = m_peer.SignPss(hash, EVP_sha256(), 12);
    // The salt length must match exactly. A signature that doesn't fit, and even a hash of the
    // wrong size, gives false; only a signature of the wrong length throws.
    EXPECT_TRUE(m_key.PublicVerifyPSS(signature, CDigest::SHA256, hash, 12));
    EXPECT_FALSE(m_key.PublicVerifyPSS(signature, CDigest::SHA256, hash, 13));
    EXPECT_FALSE(m_key.PublicVerifyPSS(signature, CDigest::SHA256, Bytes(0x5B, 32), 12));
    EXPECT_FALSE(m_key.PublicVerifyPSS(signature, CDigest::SHA256, Bytes(0x5A, 1), 12));
    signature[kBytes - 1] ^= 1;
    EXPECT_FALSE(m_key.PublicVerifyPSS(signature, CDigest::SHA256, hash, 12));
    EXPECT_EQ(FailureOf([&] { m_key.PublicVerifyPSS(hash, CDigest::SHA256, hash, 12); }),
              VC::ExcWrongSignatureLength);
}

TEST_F(RsaCryptoTest, KeepsOneKey) {
    ByteVector n;
    std::uint64_t e = 0;
    m_key.GetPublKey(n, e);
    EXPECT_EQ(e, 65537U);
    CRsaCrypto other;
    // Leading zeros don't count, so these 12 bytes are the exponent 65537.
    other.SetPublKey(n, ByteVector("000000000000000000010001"));
    EXPECT_EQ(other.ModulusBytes(), kBytes);
    const ByteVector signature = m_key.PrivateEncryptRaw(ByteVector("07"));
    // The raw block is filled up on the left, so the 07 comes back as its last byte.
    EXPECT_EQ(other.PublicDecryptRaw(signature)[kBytes - 1], 7);
    // With only the public key set, the private operation has to fail.
    EXPECT_EQ(FailureOf([&] { other.PrivateEncryptRaw(ByteVector("07")); }), VC::ExcFail);

    // The first is 2^64 + 1, which doesn't fit the 64 bits of GetPublKey(). Zero and an empty
    // exponent are refused as well.
    for (const char* exponent : {"010000000000000001", "00", ""}) {
        EXPECT_EQ(FailureOf([&] { other.SetPublKey(n, ByteVector(exponent)); }), VC::ExcFail);
        // A refused key also takes the former one with it, so nothing can be enciphered by mistake
        // with the old key.
        EXPECT_EQ(FailureOf([&] { other.PublicEncryptRaw(ByteVector("07")); }), VC::ExcFail);
    }

    ByteVector d, p, q, dmp1, dmq1, iqmp;
    EXPECT_EQ(FailureOf([&] { other.GenKeyPair(1016, 65537); }), VC::ExcIllegalParameter);
    other.GenKeyPair(1024, 3);
    other.GetPublKey(n, e);
    other.GetPrivKey(d, p, q, dmp1, dmq1, iqmp);
    // Parts read from one object must make a working key in another, which the next check shows by
    // signing here and opening there.
    m_key.SetKeyPair(n, ByteVector("03"), d, p, q, dmp1, dmq1, iqmp);
    EXPECT_EQ(other.PublicDecryptRaw(m_key.PrivateEncryptRaw(ByteVector("07")))[kBytes - 1], 7);
    // Without the second prime the pair is refused.
    EXPECT_EQ(FailureOf([&] {
                  m_key.SetKeyPair(n, ByteVector("03"), d, p, ByteVector(), dmp1, dmq1, iqmp);
              }),
              VC::ExcFail);
}

TEST_F(RsaCryptoTest, NothingIsMadeWithoutRandomnessAndTheHostKeepsItsErrors) {
    const ByteVector data("01");
    CDhCrypto agreement;
    // This modulus isn't prime, but that doesn't matter, as no key is to come of it.
    agreement.SetParameters(Bytes(0xFF, kBytes), ByteVector("02"));
    ERR_clear_error();
    // An error that would be taken for ours.
    ERR_raise(ERR_LIB_RSA, RSA_R_DATA_TOO_LARGE_FOR_KEY_SIZE);
    // It must still be the first in the queue at the end.
    const unsigned long before = ERR_peek_error();

    RAND_METHOD broken = {};
    // Returning 0 tells OpenSSL that no random bytes could be had.
    broken.bytes = [](unsigned char*, int) { return 0; };
    RAND_set_rand_method(&broken);
    // ExcFail also shows that the waiting error was not mistaken for this call's own, since that
    // would have read as data too long.
    EXPECT_EQ(FailureOf([&] { m_key.PublicEncryptPKCS1(data); }), VC::ExcFail);
    EXPECT_EQ(FailureOf([&] { m_key.PublicEncryptOAEP(data, data, CDigest::SHA1); }), VC::ExcFail);
    EXPECT_EQ(FailureOf([&] { agreement.GenerateKey(); }), VC::ExcFail);
    // The failed GenerateKey() must not leave half a key behind.
    EXPECT_EQ(FailureOf([&] { agreement.PublicKey(); }), VC::ExcFail);
    EXPECT_EQ(FailureOf([] { IASSCU::GenerateRandom(8); }), VC::ExcFail);
    EXPECT_EQ(FailureOf([] { IASSCU::GenerateNonZeroRandom(8); }), VC::ExcFail);
    EXPECT_EQ(FailureOf([&] { m_key.GenKeyPair(1024, 65537); }), VC::ExcFail);
    // A failed generation drops the old key too, so the size falls from 128 to 0.
    EXPECT_EQ(m_key.ModulusBytes(), 0);
    // The method holds for the whole process and `broken` is a local variable, so it has to be
    // taken out before the test returns. The checks above are EXPECT, which go on after a failure
    // and so reach this line.
    RAND_set_rand_method(nullptr);

    // Reading takes the oldest error off the queue. The host's own comes first and nothing
    // follows, so the calls neither removed it nor left any of theirs.
    EXPECT_EQ(ERR_get_error(), before);
    EXPECT_EQ(ERR_get_error(), 0U);
}

} // namespace
