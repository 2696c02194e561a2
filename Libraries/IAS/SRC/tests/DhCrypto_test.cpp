// The groups are those that cards may have, the peer is plain powers of big numbers.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "IAS/SRC/Scu/DhCrypto.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/tests/FailureOf.h"
#include "CryptoTools/openssl_support.h"

#include <gtest/gtest.h>
#include <openssl/bn.h>
#include <openssl/dh.h>

#include <memory>

namespace {

using IASSCU::CDhCrypto;
using test::FailureOf;
using VC::ByteVector;
using Number = std::unique_ptr<BIGNUM, crypto::ReleaseWith<BN_free>>;

// Reads the bytes as a big-endian number. The nullptr lets BN_bin2bn allocate the BIGNUM, which
// the returned Number then owns and frees.
Number ToNumber(const ByteVector& bytes) {
    return Number(BN_bin2bn(bytes.begin(), bytes.size(), nullptr));
}

// BN_bn2binpad fills up with zeros on the left, so 2 at length 128 becomes 127 zero bytes and 02.
// A number too long for length gives -1 and fails the check.
ByteVector ToBytes(const BIGNUM* number, int length) {
    ByteVector bytes = ByteVector::Zeros(length);
    EXPECT_EQ(BN_bn2binpad(number, bytes.begin(), length), length);
    return bytes;
}

// Computes base^exponent mod p and pads the result to the size of p. The tests rely on that width:
// byte 0 is zero just when the number needs fewer bytes than p.
ByteVector Power(const ByteVector& base, const ByteVector& exponent, const ByteVector& p) {
    const std::unique_ptr<BN_CTX, crypto::ReleaseWith<BN_CTX_free>> context(BN_CTX_new());
    const Number result(BN_new());
    EXPECT_EQ(BN_mod_exp(result.get(), ToNumber(base).get(), ToNumber(exponent).get(),
                         ToNumber(p).get(), context.get()),
              1);
    return ToBytes(result.get(), p.size());
}

struct Group {
    ByteVector p;
    ByteVector g;
};

// RFC 2409 and 3526 for big primes, RFC 5114 for subgroups.
Group SafePrimeGroup(BIGNUM* prime(BIGNUM*), const char* generator) {
    const Number p(prime(nullptr));
    return {ToBytes(p.get(), BN_num_bytes(p.get())), ByteVector(generator)};
}

Group SubgroupGroup(DH* make()) {
    const std::unique_ptr<DH, crypto::ReleaseWith<DH_free>> group(make());
    const int length = DH_size(group.get());
    // The get0 functions lend numbers that still belong to group, so they are copied out before it
    // is freed. Here g gets the length of p, while SafePrimeGroup leaves it as short as its text.
    return {ToBytes(DH_get0_p(group.get()), length), ToBytes(DH_get0_g(group.get()), length)};
}

TEST(DhCryptoTest, AgreesInAnyGroup) {
    const Group groups[] = {SafePrimeGroup(BN_get_rfc2409_prime_1024, "02"),
                            SafePrimeGroup(BN_get_rfc2409_prime_1024, "0123456789"),
                            SafePrimeGroup(BN_get_rfc3526_prime_2048, "02"),
                            SafePrimeGroup(BN_get_rfc3526_prime_2048, "0B"),
                            SubgroupGroup(DH_get_1024_160),
                            SubgroupGroup(DH_get_2048_224),
                            SubgroupGroup(DH_get_2048_256)};
    const ByteVector peerPrivate("123456789ABCDEF0123456789ABCDEF0123456789ABCDEF0");
    for (const Group& group : groups) {
        SCOPED_TRACE(group.p.size());
        // The peer's half is g^x and expected is PublicKey^x, while ComputeKey raises g^x to the
        // agreement's own key. Both must meet in the same number mod p.
        const ByteVector peerPublic = Power(group.g, peerPrivate, group.p);
        CDhCrypto agreement;
        agreement.SetParameters(group.p, group.g);
        ByteVector secret;
        ByteVector expected;
        // ComputeKey refuses a secret that starts with a zero byte, as the next test shows, so a
        // key that leads to one is drawn again.
        do { // until the secret has no leading zero
            agreement.GenerateKey();
            expected = Power(agreement.PublicKey(), peerPrivate, group.p);
        } while (expected[0] == 0);
        EXPECT_EQ(agreement.ComputeKey(peerPublic), expected);
    }
}

TEST(DhCryptoTest, RefusesSecretsWithLeadingZeros) {
    const Group group = SafePrimeGroup(BN_get_rfc2409_prime_1024, "02");
    CDhCrypto agreement;
    agreement.SetParameters(group.p, group.g);
    agreement.GenerateKey();
    const ByteVector publicKey = agreement.PublicKey();
    // Counts up as two big-endian bytes, 01FF being followed by 0200. This p begins with FF, so
    // about one secret in 256 has a leading zero and the search is short.
    ByteVector peerPrivate("0100");
    while (Power(publicKey, peerPrivate, group.p)[0] != 0)
        if (++peerPrivate[1] == 0)
            ++peerPrivate[0];
    const ByteVector peerPublic = Power(group.g, peerPrivate, group.p);
    EXPECT_EQ(FailureOf([&] { agreement.ComputeKey(peerPublic); }), VC::ExcFail);

    // The next attempt has another key.
    agreement.GenerateKey();
    EXPECT_NE(agreement.PublicKey(), publicKey);
}

TEST(DhCryptoTest, RefusesWhatGivesNoSecret) {
    const Group group = SafePrimeGroup(BN_get_rfc2409_prime_1024, "02");
    CDhCrypto agreement;
    // SetParameters has to come first, then GenerateKey, then PublicKey and ComputeKey. A call
    // that comes too early fails.
    EXPECT_EQ(FailureOf([&] { agreement.GenerateKey(); }), VC::ExcFail);
    agreement.SetParameters(group.p, group.g);
    EXPECT_EQ(FailureOf([&] { agreement.PublicKey(); }), VC::ExcFail);
    EXPECT_EQ(FailureOf([&] { agreement.ComputeKey(group.g); }), VC::ExcFail);
    agreement.GenerateKey();
    ByteVector minusOne(group.p);
    // A prime this big is odd, so its last byte can be decremented without a borrow.
    --minusOne[minusOne.size() - 1];
    // These would give a secret that hardly depends on the key: 0 and p give 0, 1 gives 1, and p -
    // 1 gives 1 or p - 1.
    for (const ByteVector& peer :
         {ByteVector(), ByteVector("00"), ByteVector("01"), minusOne, group.p})
        EXPECT_EQ(FailureOf([&] { agreement.ComputeKey(peer); }), VC::ExcFail);
    EXPECT_EQ(FailureOf([&] { agreement.SetParameters(group.p, ByteVector()); }), VC::ExcFail);
}

} // namespace
