// What users do with their PINs and keys leaves no secret in a log.
#include "CoreLib/ByteVectorUtils.h"
#include "IAS/SRC/Objects/VlmPin.h"
#include "IAS/SRC/tests/service/KeyNumbers.h"
#include "IAS/SRC/tests/service/OpenedCard.h"
#include "TestLog.h"

namespace {

using VC::AsByteVector;
using VC::ByteVector;

class SecretsTest : public test::OpenedCardTest {
protected:
    void SetUp() override {
        if (!test::TestLog::IsPossible())
            GTEST_SKIP() << "the private key belongs to somebody else";
        m_log = std::make_unique<test::TestLog>("SCU");
    }

    std::unique_ptr<test::TestLog> m_log;
};

TEST_F(SecretsTest, StandInNoLog) {
    const auto card = Open(false);
    card->registerSecurityHandler(nullptr); // the card decides
    const IAS::CTransaction transaction(*card);
    const auto pin = std::dynamic_pointer_cast<IAS::IPin>(card->getAuth(0, ByteVector("AD01")));
    pin->change(AsByteVector("1234"), AsByteVector("58273946"));
    const ByteVector sessionPin = pin->getSessionPin(AsByteVector("58273946"));
    pin->verifySessionPin(sessionPin);
    pin->unblock(AsByteVector("12345678"), AsByteVector("1234"));
    pin->verify(AsByteVector("1234"));
    std::vector<ByteVector> secrets = {AsByteVector("58273946"), AsByteVector("12345678"),
                                       sessionPin};

    const auto rsa = std::dynamic_pointer_cast<IAS::IPrivateRsaKey>(
        card->createPrivateKey(0, 1, 1, IAS::RsaKeyType));
    const IAS::RsaPrivateKeyBlob rsaNumbers = test::RsaBlobOf(test::LoadKey("other-rsa.pem"));
    rsa->beginUpdate();
    rsa->sign(true);
    rsa->decrypt(true);
    rsa->value(rsaNumbers);
    rsa->endUpdate();
    secrets.insert(secrets.end(), {rsaNumbers.p, rsaNumbers.q, rsaNumbers.dP, rsaNumbers.dQ});

    const auto ec = std::dynamic_pointer_cast<IAS::IPrivateEcKey>(
        card->createPrivateKey(0, 1, 1, IAS::EcKeyType));
    const IAS::EcPrivateKeyBlob ecNumbers = test::EcBlobOf(test::LoadKey("other-ec.pem"));
    ec->beginUpdate();
    ec->sign(true);
    ec->derive(true);
    ec->value(ecNumbers);
    ec->endUpdate();
    secrets.push_back(ecNumbers.d);

    ByteVector point(0x04, 1);
    point += ecNumbers.x;
    point += ecNumbers.y;
    secrets.push_back(ec->decryption(IAS::EcdhDerive, nullptr, point));

    const std::string text = m_log->Text();
    EXPECT_TRUE(test::Shows(text, VC::AsString(ecNumbers.x), 8)); // commands are logged
    for (const ByteVector& secret : secrets)
        EXPECT_FALSE(test::Shows(text, VC::AsString(secret), 8)) << &secret - secrets.data();
}

} // namespace
