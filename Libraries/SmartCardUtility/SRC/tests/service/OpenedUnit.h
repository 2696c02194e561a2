// A card unit with a Kestrel card in a reader, as a deployment has it.
#pragma once

#include "InstalledKeys.h"
#include "KestrelCard.h"
#include "PcscService.h"
#include "SmartCardUtility/SRC/CardUnit/SCUKestrelVx.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>

namespace test {

using CardUnit = SCU::SCUKestrelVx<SCU::SCUKestrelV2Internal>;

inline unsigned short OpenUnit(CardUnit& unit, const std::string& reader = PcscService::kReader) {
    return unit.Open(reader, 0, 0, 0, true, false);
}

// The settings and the key that all cards have.
class KestrelInstallation {
public:
    KestrelInstallation() {
        if (!CanSignStores())
            return;
        WriteFile(m_settings / "SCU/SCUKestrelV2/SupportedAIDs/conf", "");
        WriteFile(m_settings / "SCU/SCUKestrelV2/SupportedAIDs/" + KestrelCard::Applet() + "/conf",
                  "");
        m_keys.AddKey("v3_3des_1", FromHex(KestrelCard::kMasterKey));
    }

    // Another one whose programs can use it, too. Only root can do that.
    void AddUser(uid_t user) const {
        m_keys.AddUser(user);
        EXPECT_EQ(chmod(m_settings.Path().c_str(), 0755), 0);
    }

    // The directory that programs take their settings from.
    std::string operator/(const std::string& name) const { return m_settings / name; }

private:
    const TempDir m_settings;
    const ScopedEnv m_environment{"VC_PATH", m_settings.Path()};
    InstalledKeys m_keys;
};

class CardUnitTest : public testing::Test {
protected:
    void SetUp() override {
        if (!CanSignStores())
            GTEST_SKIP() << "this build trusts only key stores of a deployment";
        ASSERT_EQ(OpenUnit(m_unit), 1);
        m_inserted.ClearLog();
    }

    // How many commands in the card's log start with these digits.
    static long Count(const InsertedCard& card, const std::string& start) {
        const auto log = card.Log();
        return std::count_if(log.begin(), log.end(),
                             [&](const std::string& line) { return line.rfind(start, 0) == 0; });
    }
    long Count(const std::string& start) const { return Count(m_inserted, start); }

    PcscService m_service; // first: the test is another user on its machine
    const KestrelInstallation m_installation;
    const std::shared_ptr<KestrelCard> m_card = KestrelCard::Issued();
    InsertedCard m_inserted{m_card};
    CardUnit m_unit;
};

} // namespace test
