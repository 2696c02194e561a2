#include "IAS/SRC/Card/VlmCardFactory.h"

#include "OpenedCard.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"
#include "TestSupport.h"

#include <gtest/gtest.h>

#include <memory>

using test::IasCard;
using test::PcscService;

namespace {

class VlmCardFactoryTest : public test::OpenedCardTest {
protected:
    VlmCardFactoryTest() {
        const std::string atr = IasCard::kContactAtr;
        test::WriteFile(m_settings / "atr.cnf", "Card: Known\nATR: " + atr + "\nATRMASK: " +
                                                    std::string(atr.size(), 'F') + "\n");
        test::WriteFile(m_settings / (kSection + "/SupportedAIDs/conf"), "");
        test::WriteFile(m_settings / (kSection + "/SupportedAIDs/" + IasCard::Applet() + "/conf"),
                        "");
    }

    void Configure(const char* contactCard, const char* contactlessCard, const char* reader) const {
        const auto write = [&](const std::string& interface, const char* card) {
            test::WriteFile(m_settings / (kSection + interface),
                            std::string("Card: ") + card + "\n");
        };
        write("/SupportedSmartCards/conf", contactCard);
        write("/SupportedCardsCL/conf", contactlessCard);
        test::WriteFile(m_settings / "ExcludedReaders", std::string(reader) + ": 1\n");
    }

    const std::string kSection = "SCU/SCUIasVellumV4";
    const test::ScopedEnv m_path{"VC_PATH", m_settings.Path()};
};

std::string Describe(IAS::ICard* created) {
    const std::unique_ptr<IAS::ICard> card(created);
    if (!card)
        return "none";
    return dynamic_cast<const IAS::VlmCard&>(*card).isContactless() ? "contactless" : "contact";
}

} // namespace

TEST_F(VlmCardFactoryTest, OpensWhatTheSettingsName) {
    const struct {
        const char* contactCard;
        const char* contactlessCard;
        const char* excludedReader;
        const char* expected;
    } cases[] = {
        {"Known", "Known", PcscService::kSecondReader, "contact"},
        {"Other", "Known", PcscService::kSecondReader, "contactless"},
        {"Other", "Other", PcscService::kSecondReader, "none"},
        {"Known", "Known", PcscService::kReader, "none"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.expected);
        Configure(c.contactCard, c.contactlessCard, c.excludedReader);
        IAS::VlmCardFactory factory(IAS::VlmCardFactory::UsesTransactions, {m_objects, m_user});
        EXPECT_EQ(Describe(factory.doCreate(PcscService::kReader)), c.expected);

        SCU::PCSCWrapperMicrosoft pcsc;
        pcsc.AttachByReader(PcscService::kReader, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1);
        EXPECT_EQ(Describe(factory.doCreate(pcsc)), c.expected);
    }
}

TEST_F(VlmCardFactoryTest, TheFirstOneServesAll) {
    Configure("Known", "Other", "None");
    EXPECT_EQ(IAS::ICardFactory::create(PcscService::kReader), nullptr);
    IAS::VlmCardFactory factory(IAS::VlmCardFactory::UsesTransactions, {m_objects, m_user});
    IAS::ICardFactory::registerFactory(nullptr);
    IAS::ICardFactory::registerFactory(&factory);
    IAS::ICardFactory::registerFactory(nullptr);
    EXPECT_EQ(Describe(IAS::ICardFactory::create(PcscService::kReader)), "contact");

    m_card->AddFile(test::CardInformation::kApplications, test::FromHex("6106 4f04 a0000001"));
    EXPECT_EQ(IAS::ICardFactory::create(PcscService::kReader), nullptr);
}
