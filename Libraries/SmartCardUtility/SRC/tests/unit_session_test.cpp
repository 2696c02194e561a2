// What a card unit does without a reader.
#include "OwnMachine.h"
#include "SmartCardUtility/SRC/CardUnit/SCUKestrelV2Internal.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/Values/CardServiceException.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <winscard.h>

#include <list>
#include <memory>
#include <utility>
#include <vector>

namespace {

using SCU::AID;
using SCU::CommandApdu;
using SCU::ResponseApdu;
using VC::ByteVector;

constexpr char kFirst[] = "A000000001";
constexpr char kSecond[] = "A000000002";

// Has one applet, and keeps the names that it was asked for.
class OneApplet : public SCU::SmartCardComm {
public:
    OneApplet(const char* applet, std::vector<ByteVector>& selected)
        : m_applet(applet), m_selected(selected) {}

    void SendCommandAPDU(CommandApdu& command, ResponseApdu& response) override {
        m_selected.push_back(command.GetData());
        response = ResponseApdu({}, command.GetData() == m_applet ? 0x9000 : 0x6A82);
    }
    void GetAtr(SCU::Atr&) override {}
    void WarmReset() override {}
    void ColdReset() override {}
    void LockCardAccess() override {}
    void UnlockCardAccess() override {}
    void Disable6D00Check() override {}
    void Enable6D00Check() override {}
    bool Is6D00CheckEnabled() override { return true; }
    void Disable6E00Check() override {}
    void Enable6E00Check() override {}
    bool Is6E00CheckEnabled() override { return true; }

private:
    const ByteVector m_applet;
    std::vector<ByteVector>& m_selected;
};

} // namespace

TEST(UnitWithoutReaderTest, SelectsTheAppletOfTheSettingsThatTheCardHas) {
    const test::TempDir settings;
    const test::ScopedEnv environment("VC_PATH", settings.Path());
    SCU::SCUBase unit;
    AID applet(kFirst);
    EXPECT_FALSE(unit.IsAIDSupported_(applet));
    EXPECT_THROW(unit.SelectSupportedApplet_(applet), VC::CardServiceException);

    for (const char* name : {kFirst, kSecond})
        test::WriteFile(settings / "SCU/SCUBase/SupportedAIDs/" + name + "/conf", "");
    test::WriteFile(settings / "SCU/SCUBase/SupportedAIDs/conf", "");
    std::list<AID> supported;
    unit.GetSupportedAIDList_(supported);
    EXPECT_EQ(supported.size(), 2U);
    EXPECT_TRUE(unit.IsAIDSupported_(AID(kFirst)));
    EXPECT_FALSE(unit.IsAIDSupported_(AID("A0000000")));

    for (const char* present : {kFirst, kSecond}) {
        std::vector<ByteVector> selected;
        unit.SetSmartCardComm(std::make_unique<OneApplet>(present, selected));
        EXPECT_TRUE(unit.SelectSupportedApplet_(applet));
        EXPECT_EQ(applet, AID(present));
        EXPECT_EQ(selected.back(), ByteVector(present));
    }
    std::vector<ByteVector> selected;
    unit.SetSmartCardComm(std::make_unique<OneApplet>("A000000003", selected));
    EXPECT_THROW(unit.SelectSupportedApplet_(applet), VC::CardServiceException);
    EXPECT_EQ(selected.size(), 2U);
}

TEST(UnitWithoutReaderTest, IsClosed) {
    const test::OwnMachine machine;
    SCU::SCUKestrelV2Internal unit;
    EXPECT_FALSE(unit.IsOpen_(false));
    EXPECT_EQ(unit.GetState_(), SCU::State_Disconnected);
    EXPECT_EQ(unit.GetConnectionCount_(), 0);
    EXPECT_EQ(unit.GetSmartCardName_(), "");
    EXPECT_NE(unit.ResetCardConnection_(false, false), 0);
    EXPECT_NO_THROW(unit.Close_());
    SCU::PCSCWrapper::PCSCStatus status;
    try {
        unit.GetCardStatus_(status);
        ADD_FAILURE() << "there is no card";
    } catch (const SCU::SCardCommException& failure) {
        EXPECT_EQ(failure.GetReturnCode(), SCARD_E_INVALID_HANDLE);
    }
}

TEST(UnitWithoutReaderTest, BlankIdentifiersAreNone) {
    for (const auto& [bytes, isOne] : std::vector<std::pair<const char*, bool>>{
             {"0000000000000000", false},
             {"FF00000000000000", false},
             {"FFFFFFFFFFFFFFFF", true},
             {"0000000000000001", true},
             {"01020304", false},
             {"", false},
         })
        EXPECT_EQ(SCU::SCUBase::IsIdentifier(ByteVector(bytes)), isOne) << bytes;
}
