/*
 * Opens secure channels by authentication with elliptic curves between terminal objects and a
 * simulated card. Here the key agreement comes first, and the terminal's certificate and both
 * proofs of a key already travel under the new session keys, which is why many failures end with a
 * protected command. A Pair makes fresh keys for the issuer, the terminal and the card and hands
 * each side what it has to know of the other. Tests then change parameters, the card's behaviour
 * or its answers, call establish(), and look at the failure, the log and the state that remains.
 */
#include "IAS/SRC/Channels/SmEcAsymmetricAuth.h"

#include "CardTerminal.h"
#include "CoreLib/tests/FailureOf.h"
#include "CryptLib/EcCrypto.h"
#include "EcAuthentication.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "StatusOf.h"

#include <gtest/gtest.h>
#include <openssl/core_names.h>

#include <memory>

namespace {

using IAS::CBerTlv;
using test::EcAuthentication;
using test::FailureOf;
using test::Key;
using test::StatusOf;
using test::VectorOf;
using Auth = IAS::CSmEcAsymmetricAuth;
using Fault = EcAuthentication::Fault;
using VC::ByteVector;

// OpenSSL allocates the number because the pointer is null, and it is freed here. The result has
// no leading zeros: a coordinate of 32 bytes that starts with 00 comes out with 31, and whoever
// takes it has to cope with that.
ByteVector Number(const Key& key, const char* name) {
    BIGNUM* number = nullptr;
    EXPECT_EQ(EVP_PKEY_get_bn_param(key.get(), name, &number), 1) << name;
    ByteVector bytes = ByteVector::Zeros(BN_num_bytes(number));
    BN_bn2bin(number, bytes.begin());
    BN_free(number);
    return bytes;
}

// The defaults make a pair that can open a channel, so a test names only what it wants to differ.
struct Trust {
    const char* agreementCurve = "prime256v1";
    const char* terminalCurve = "prime256v1";
    VC::CDigest::Algorithm terminalDigest = VC::CDigest::SHA256;
    const char* cardCurve = "prime256v1";
    // The terminal gets the content of the certificate without its outer tag and length.
    bool isBareCertificate = false;
    bool isIssuerKnown = true;
};

// A terminal and a card that trust each other.
class Pair {
public:
    explicit Pair(const Trust& trust = {}) : m_terminalDigest(trust.terminalDigest) {
        const Key issuer = test::NewEcKey();
        const Key terminalKey = test::NewEcKey(trust.terminalCurve);
        const ByteVector serialNumber("B1B2B3B4B5B6B7B8");
        EcAuthentication::Profile profile;
        profile.serialNumber = test::FromHex("a1a2a3a4a5a6a7a8");
        profile.cardKey = test::NewEcKey(trust.cardCurve);
        // If the issuer is unknown, the card gets the key of a different one and can't verify the
        // terminal's certificate.
        profile.issuer = trust.isIssuerKnown ? issuer : test::NewEcKey();
        profile.agreementCurve = trust.agreementCurve;
        handshake = std::make_shared<EcAuthentication>(profile);
        chip->AddHandshake(handshake);
        card.select(0x04, 0x0C, ByteVector(test::IasCard::kApplication));

        certificate = VectorOf(test::MakeTerminalCertificate(
            terminalKey, {serialNumber.begin(), serialNumber.end()}, issuer));
        if (trust.isBareCertificate)
            certificate = CBerTlv(certificate).data();
        // The curve comes first, since a private key has a meaning only on its curve.
        m_terminalKey.SetParameters(trust.terminalCurve);
        m_terminalKey.SetPrivateKey(Number(terminalKey, OSSL_PKEY_PARAM_PRIV_KEY), true);
        // Both objects get the same parameters, so either can open a channel or go on with that of
        // the other.
        for (Auth* terminalSide : {&auth, &other}) {
            terminalSide->setFlags(0x1F);
            terminalSide->setIasVersion(Auth::Version2);
            terminalSide->setSnIfd(serialNumber);
            // The terminal knows the serial number beforehand; this is how it notices that a
            // different card answers.
            terminalSide->setSnIcc(VectorOf(profile.serialNumber));
            terminalSide->setEcParameters(1, trust.agreementCurve);
            SetCertificates(*terminalSide, {certificate});
            // The card's public key is handed over by its coordinates, not read from the card.
            terminalSide->setIccParameters(3, trust.cardCurve,
                                           Number(profile.cardKey, OSSL_PKEY_PARAM_EC_PUB_X),
                                           Number(profile.cardKey, OSSL_PKEY_PARAM_EC_PUB_Y));
        }
    }

    // The key is passed as a pointer into this Pair, which has to outlive its use. An empty list
    // is refused here already, not only by establish().
    void SetCertificates(Auth& terminalSide, const std::vector<ByteVector>& certificates) {
        terminalSide.setIfdParameters(2, m_terminalDigest, certificates, &m_terminalKey);
    }

    std::shared_ptr<test::IasCard> chip = test::IasCard::Issued();
    std::shared_ptr<EcAuthentication> handshake;
    test::CardTerminal terminal{chip};
    IAS::CCard card{terminal};
    ByteVector certificate;
    Auth auth;
    Auth other;

private:
    // Kept because SetCertificates() is called again by tests after the constructor.
    VC::CDigest::Algorithm m_terminalDigest;
    VC::CEcCrypto m_terminalKey;
};

TEST(SmEcAsymmetricAuthTest, OpensChannels) {
    // In the last two rows the three curves aren't the same, so that a mix-up of agreement,
    // terminal and card would show. The last one names the agreement curve by the numbers of an
    // object identifier.
    const Trust cases[] = {
        {"prime256v1", "prime256v1", VC::CDigest::SHA256, "prime256v1"},
        {"secp384r1", "secp384r1", VC::CDigest::SHA384, "secp384r1", true},
        {"brainpoolP256r1", "secp224r1", VC::CDigest::SHA224, "secp521r1"},
        {"1 3 132 0 35", "secp521r1", VC::CDigest::SHA512, "secp224r1"},
    };
    for (const Trust& trust : cases) {
        SCOPED_TRACE(trust.agreementCurve);
        Pair pair(trust);
        pair.auth.establish(pair.card);
        EXPECT_EQ(pair.auth.flags() & 0x1F, 0x1F);
        test::ExpectChannel(pair.terminal, pair.card, pair.auth, pair.other);
    }
}

TEST(SmEcAsymmetricAuthTest, OpensAChannelWithinAnother) {
    Pair pair;
    pair.auth.establish(pair.card);
    pair.other.restore(test::OtherRecord());
    pair.terminal.log.clear();
    // The caller's setting has to survive the authentication, though it is switched off again
    // before the channel is tried.
    pair.card.setProprietaryClass(true);
    pair.other.establish(pair.card);
    EXPECT_TRUE(pair.card.proprietaryClass());
    EXPECT_EQ(pair.terminal.PlainCommands(), 0);
    pair.card.setProprietaryClass(false);
    test::ExpectChannel(pair.terminal, pair.card, pair.other, pair.auth);

    // When the card drops the outer one, nobody opens that again on the way.
    pair.terminal.onAnswer = [&](const auto&, test::Bytes& answer) {
        // Only the first answer is replaced. Later commands would reach the card as usual, so a
        // second attempt would show in the log.
        answer = {0x69, 0x88};
        pair.terminal.onAnswer = nullptr;
    };
    pair.terminal.log.clear();
    EXPECT_EQ(StatusOf([&] { pair.other.establish(pair.card); }), 0x6988);
    // One command and no more: neither a repetition nor a new handshake for the outer channel.
    EXPECT_EQ(pair.terminal.log.size(), 1U);
    EXPECT_FALSE(pair.card.sm());
    // The outer channel stays registered and keeps its flags, but protection is off, so the caller
    // can decide to open it again.
    EXPECT_EQ(pair.card.secureMessageHandler(), &pair.auth);
    EXPECT_EQ(pair.auth.flags() & 0x1F, 0x1F);
}

TEST(SmEcAsymmetricAuthTest, SaysNothingWithoutItsParameters) {
    Pair pair;
    pair.auth.setSnIfd(ByteVector("B1B2B3B4B5B6B7B8B9"));
    // Marked as active beforehand, to show that even a failure before the first command takes the
    // mark away.
    pair.auth.setActive(true);
    pair.terminal.log.clear();
    EXPECT_EQ(FailureOf([&] { pair.auth.establish(pair.card); }), VC::ExcIllegalParameter);
    EXPECT_FALSE(pair.auth.active());
    EXPECT_EQ(FailureOf([&] { Auth().establish(pair.card); }), VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { pair.SetCertificates(pair.auth, {}); }), VC::ExcIllegalParameter);
    EXPECT_TRUE(pair.terminal.log.empty());
}

TEST(SmEcAsymmetricAuthTest, RefusesCardsThatDontProveTheirKey) {
    // The cases with 0086 fail at the card's answer to the key agreement, before there are session
    // keys. Those with 0C88 fail at the card's proof, when the channel already protects commands
    // and has to be given up.
    const struct {
        const char* name;
        Fault fault;
        // The compressed key changes byte 4, the first of the point after two tags and two
        // lengths. The case without a template loses the first two bytes, its tag and length.
        std::function<void(test::Bytes&)> change; // the answer with the card's key
        const char* failure;
        const char* lastCommand;
    } cases[] = {
        {"wrong signature", Fault::WrongSignature, {}, VC::ExcMessageIntegrityError, "0C88"},
        {"other card", Fault::OtherSerialNumber, {}, VC::ExcMessageIntegrityError, "0C88"},
        {"key off the curve", Fault::KeyOffCurve, {}, VC::ExcFail, "0086"},
        {"compressed key", Fault::None, [](auto& answer) { answer.at(4) = 2; }, VC::ExcFail,
         "0086"},
        {"no template", Fault::None,
         [](auto& answer) { answer.erase(answer.begin(), answer.begin() + 2); }, VC::ExcFail,
         "0086"},
        {"no key", Fault::None,
         [](auto& answer) {
             // A template with nothing in it and a good status word, so only the missing key can
             // be the reason for the failure.
             answer = {0x7C, 0x00, 0x90, 0x00};
         },
         VC::ExcFail, "0086"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Pair pair;
        pair.handshake->Misbehave(c.fault);
        pair.terminal.onAnswer = [&](const auto& command, test::Bytes& answer) {
            // Cases without a change get the card's answers untouched; there the card itself
            // misbehaves.
            if (command.ins == 0x86 && c.change)
                c.change(answer);
        };
        EXPECT_EQ(FailureOf([&] { pair.auth.establish(pair.card); }), c.failure);
        test::ExpectNoChannel(pair.terminal, pair.card, pair.auth, c.lastCommand);
    }
}

TEST(SmEcAsymmetricAuthTest, EndsWhenTheCardKnowsAnotherIssuer) {
    Pair pair({"prime256v1", "prime256v1", VC::CDigest::SHA256, "prime256v1", false, false});
    EXPECT_NE(StatusOf([&] { pair.auth.establish(pair.card); }), 0x9000);
    // The certificate is refused inside the new channel, which then must not stay in use.
    test::ExpectNoChannel(pair.terminal, pair.card, pair.auth, "0C2A");
}

// What a password had opened a password can open again, where this authentication can't.
TEST(SmEcAsymmetricAuthTest, FailureLeavesTheVersionOfTheLostChannel) {
    Pair pair({"prime256v1", "prime256v1", VC::CDigest::SHA256, "prime256v1", false, false});
    // The record brings version 3 along, while Pair has chosen version 2. After the failure
    // iasVersion() still tells the first and chosenVersion() the second, so the two must not be
    // merged.
    pair.auth.restore(test::OtherRecord());
    pair.auth.reset();
    EXPECT_NE(StatusOf([&] { pair.auth.establish(pair.card); }), 0x9000);
    EXPECT_EQ(pair.auth.iasVersion(), Auth::Version3);
    EXPECT_EQ(pair.auth.chosenVersion(), Auth::Version2);
}

TEST(SmEcAsymmetricAuthTest, PresentsOneCertificate) {
    Pair pair;
    // The setter takes two certificates. The failure comes only during establish(), when commands
    // have already been protected, so the channel has to be taken down there.
    pair.SetCertificates(pair.auth, {pair.certificate, pair.certificate});
    EXPECT_EQ(FailureOf([&] { pair.auth.establish(pair.card); }), VC::ExcNotImplemented);
    test::ExpectNoChannel(pair.terminal, pair.card, pair.auth, "0C2A");
}

} // namespace
