// The card is pulled while its token is made new.
#include "CardProgram.h"

#include <atomic>
#include <chrono>
#include <cstring>
#include <limits>
#include <optional>
#include <string>
#include <thread>

namespace {

// From the n-th write on, counted from 0, nothing gets to the card any more.
class CutOff : public test::Handshake {
public:
    explicit CutOff(int n) : m_left(n) {}
    // The card is back. Gives whether it had gone.
    bool End() { return m_left.exchange(std::numeric_limits<int>::max()) < 0; }

    void Reset() override {}
    std::optional<test::FileCard::Answer> Execute(const test::FileCard::Command& command) override {
        const test::Bytes writes = {0x2c, 0xd6, 0xd7, 0xda, 0xdb, 0xe0, 0xe4};
        if (m_left >= 0 && std::count(writes.begin(), writes.end(), command.ins) != 0)
            --m_left;
        return m_left < 0 ? std::optional(test::FileCard::Answer{0x6f00}) : std::nullopt;
    }

private:
    std::atomic<int> m_left;
};

class NewTokenTest : public test::CardProgramTest {
protected:
    void Reinsert() {
        Pull();
        Insert();
        CK_TOKEN_INFO info;
        while (m_library->C_GetTokenInfo(1, &info) !=
               CKR_OK) // or the test runs into its time limit
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    CK_RV InitToken(std::string label) const {
        std::string pin = kAdministratorPin;
        label.resize(sizeof(CK_TOKEN_INFO::label), ' ');
        return m_library->C_InitToken(1, reinterpret_cast<CK_BYTE*>(pin.data()), pin.size(),
                                      reinterpret_cast<CK_BYTE*>(label.data()));
    }
    // After the card was pulled, or has only failed for a while.
    void BreakOffAndRepeat(bool isPulled) {
        m_library.Start();
        bool wasCutOff = true;
        for (int n = 0; wasCutOff; n += 1 + n / 8) {
            SCOPED_TRACE(n);
            const auto cutOff = std::make_shared<CutOff>(n);
            m_card = IssuedCard();
            m_card->AddHandshake(cutOff);
            Reinsert();
            InitToken("A longer label than before");
            wasCutOff = cutOff->End();
            if (isPulled)
                Reinsert();
            ASSERT_EQ(InitToken("Mine"), CKR_OK);
            CK_TOKEN_INFO info;
            EXPECT_EQ(m_library->C_GetTokenInfo(1, &info), CKR_OK);
            EXPECT_EQ(std::memcmp(info.label, "Mine ", 5), 0);
            const test::Session session(m_library);
            EXPECT_EQ(session.Find(CKO_CERTIFICATE, "RSA key certificate"), 0U);
            EXPECT_EQ(m_library->C_CloseSession(session), CKR_OK);
        }
    }
};

TEST_F(NewTokenTest, CanBeMadeWhereverTheFirstTryEnded) {
    BreakOffAndRepeat(true);
}

TEST_F(NewTokenTest, CanBeMadeWhereverTheCardFailed) {
    BreakOffAndRepeat(false);
}

} // namespace
