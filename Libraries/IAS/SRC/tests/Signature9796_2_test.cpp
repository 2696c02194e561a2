// Each representative is put together here once more, with OpenSSL's hash.
#include "IAS/SRC/Channels/Signature9796_2.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/tests/RsaPeer.h"

#include <gtest/gtest.h>

namespace {

using IAS::CSignature9796_2;
using test::FailureOf;
using VC::ByteVector;
using VC::CDigest;

constexpr auto kScheme = CSignature9796_2::Scheme1;
constexpr int kKeySize = 128;
// 128 bytes of key less 20 for the hash, one for the head and one for the trailer BC.
constexpr int kCapacity = 106;

// The bytes count up from 0. Up to 256 of them they all differ, so a shifted or wrongly cut part
// can't look right by chance.
ByteVector Message(int size) {
    ByteVector message = ByteVector::WithRoom(size);
    for (int i = 0; i < size; ++i)
        message.Append(static_cast<unsigned char>(i));
    return message;
}

ByteVector Sha1(const ByteVector& message) {
    ByteVector hash = ByteVector::Zeros(20);
    EXPECT_EQ(EVP_Digest(message.begin(), static_cast<std::size_t>(message.size()), hash.begin(),
                         nullptr, EVP_sha1(), nullptr),
              1);
    return hash;
}

// The representative goes in directly, as if a signature had just been opened, so no key is needed
// to check it.
CSignature9796_2 Verifier(const ByteVector& representative, const ByteVector& nonRecoverable) {
    CSignature9796_2 verifier(kScheme, kKeySize);
    verifier.setHashAlgorithm(CDigest::SHA1);
    verifier.setToBeSigned(representative);
    verifier.setNonRecoverableMessage(nonRecoverable);
    return verifier;
}

// Empty when the message is accepted. The verifier is made outside the lambda, so only a failure
// of message() itself counts as a refusal.
std::string Refusal(const ByteVector& representative, const ByteVector& nonRecoverable) {
    const CSignature9796_2 verifier = Verifier(representative, nonRecoverable);
    return FailureOf([&] { verifier.message(); });
}

// The base class has no key and throws ExcNotImplemented from signature(). This one adds the
// private key operation, without padding, since toBeSigned() already fills the whole key size.
class Signer : public CSignature9796_2 {
public:
    explicit Signer(const test::RsaPeer& peer) : CSignature9796_2(kScheme, kKeySize) {
        peer.GiveTo(m_key);
    }
    ByteVector signature() override { return m_key.PrivateEncryptRaw(toBeSigned()); }

private:
    IASSCU::CRsaCrypto m_key;
};

TEST(Signature9796_2Test, RecoversMessagesOfAnyLength) {
    // Heads for a capacity of 106. Longer messages start with 6A, one that fits exactly with 4A,
    // and shorter ones with 4B, filled up with BB and closed by BA. For 104 bytes that is 4B BB
    // BA: 3 + 104 + 20 + 1 = 128.
    const struct {
        int size;
        const char* head;
    } cases[] = {{150, "6A"},   {107, "6A"},     {106, "4A"},
                 {105, "4BBA"}, {104, "4BBBBA"}, {103, "4BBBBBBA"}};
    const test::RsaPeer peer(kKeySize * 8);
    Signer signer(peer);
    signer.setHashAlgorithm(CDigest::SHA1);
    ASSERT_EQ(signer.capacity(), kCapacity);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.size);
        const ByteVector message = Message(c.size);
        // Empty up to 106 bytes; of 150 bytes the last 44 remain.
        const ByteVector rest = message.substr(kCapacity, c.size);
        ByteVector expected(c.head);
        expected += message.substr(0, kCapacity);
        // The hash covers the whole message, also the part that isn't recoverable. That is how a
        // wrong rest is noticed.
        expected += Sha1(message);
        expected += ByteVector("BC");

        signer.setMessage(message);
        EXPECT_EQ(signer.nonRecoverableMessage(), rest);
        const ByteVector opened = peer.Open(signer.signature(), RSA_NO_PADDING);
        EXPECT_EQ(opened, expected);
        EXPECT_EQ(Verifier(opened, rest).message(), message);
        // The opposite mistake for each length: a byte too many where nothing is left over, or
        // nothing where a rest belongs.
        EXPECT_EQ(Refusal(opened, rest.empty() ? ByteVector("00") : ByteVector()),
                  VC::ExcMessageIntegrityError);
        // One flipped bit in each position reaches head, padding, message, hash and trailer. In
        // the padding, BB becomes BA and ends it too early, while BA becomes BB and lets it run
        // on.
        for (int i = 0; i < kKeySize; ++i) {
            ByteVector changed(opened);
            changed[i] ^= 1;
            EXPECT_EQ(Refusal(changed, rest), VC::ExcMessageIntegrityError) << i;
        }
        // The other 255 heads have to fail, also those that are valid for another length, such as
        // 6A in place of 4A.
        for (int head = 0; head < 0x100; ++head) {
            ByteVector changed(opened);
            changed[0] = static_cast<unsigned char>(head);
            EXPECT_EQ(Refusal(changed, rest).empty(), head == opened[0]) << head;
        }
    }
    // Nothing but padding before the hash: 4B, 105 times BB, then BA.
    signer.setMessage(ByteVector());
    EXPECT_TRUE(Verifier(signer.toBeSigned(), ByteVector()).message().empty());
}

// Run under the sanitizers, this shows that nothing is read past the end.
TEST(Signature9796_2Test, RefusesRepresentativesOfAnyOtherShape) {
    const ByteVector message = Message(kCapacity);
    // Nothing at all, the head alone, one byte too few and one too many. Size 0 cuts off even the
    // head.
    for (const int size : {0, 1, kKeySize - 1, kKeySize + 1})
        for (const char* head : {"6A", "4A", "4B"}) {
            ByteVector representative(head);
            representative.resize(size, 0xBB);
            EXPECT_EQ(Refusal(representative, ByteVector()), VC::ExcMessageIntegrityError);
            EXPECT_EQ(Refusal(representative, message), VC::ExcMessageIntegrityError);
        }
    // Padding that never ends, or goes on into the hash.
    for (const int end : {0, kCapacity + 1, kKeySize - 1}) {
        ByteVector representative(static_cast<unsigned char>(0xBB), kKeySize);
        // The order of these two lines matters: with end 0 the 4B overwrites the BA, and the
        // padding has no end. 107 is the first byte of the hash and 127 the place of the trailer;
        // 106 would be the end for an empty message.
        representative[end] = 0xBA;
        representative[0] = 0x4B;
        EXPECT_EQ(Refusal(representative, ByteVector()), VC::ExcMessageIntegrityError);
    }
}

TEST(Signature9796_2Test, NeedsRoomForAMessage) {
    // SHA-256 takes 32 bytes, head and trailer two more, so 34 leaves no byte for a message and 35
    // leaves one.
    CSignature9796_2 small(kScheme, 34);
    EXPECT_EQ(FailureOf([&] { small.setHashAlgorithm(CDigest::SHA256); }), VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { small.setMessage(ByteVector("01")); }), VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { small.message(); }), VC::ExcIllegalParameter);
    CSignature9796_2 smallest(kScheme, 35);
    smallest.setHashAlgorithm(CDigest::SHA256);
    EXPECT_EQ(smallest.capacity(), 1);
    EXPECT_EQ(FailureOf([&] { smallest.signature(); }), VC::ExcNotImplemented);
    // The number 1 isn't the value of Scheme1, and the constructor itself refuses it.
    EXPECT_EQ(FailureOf([] { CSignature9796_2(CSignature9796_2::DigitalSignatureScheme(1), 256); }),
              VC::ExcNotImplemented);
}

} // namespace
