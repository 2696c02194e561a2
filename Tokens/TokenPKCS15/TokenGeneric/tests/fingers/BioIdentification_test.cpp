// Users who log in with a finger, on sensors of the test's own.
#include "CoreLib/CardFrameworkException.h"
#include "Desktop.h"
#include "DialogBridge/Biometry/BioDialog.h"
#include "SmallCards.h"
#include "SmallToken.h"
#include "Soon.h"
#include "TokenPKCS15/TokenGeneric/Classes/P15CardTracker.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokAdmin.h"

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <random>
#include <thread>

using namespace std::chrono_literals;

namespace {

using namespace test;
using Clock = std::chrono::steady_clock;

constexpr int kLeftIndex = 3;
constexpr int kRightIndex = 6;

class Sensor : public BioUnit {
public:
    std::string manufacturer() const override { return ""; }
    std::string name() const override { return m_name; }
    unsigned sensorSubType() const override { return 0; }
    unsigned capabilities() const override { return 0; }
    unsigned formatMaskCapture() const override { return 0; }
    unsigned formatMaskExtract() const override { return 0; }
    int connect(unsigned, long cardHandle, long) override {
        m_isCancelled = false;
        return m_isThere && cardHandle != 0 ? 0 : 8;
    }
    int disconnect() override { return 0; }
    int cancel() override {
        m_isCancelled = true;
        return 0;
    }
    int sensorCaptureSample(unsigned, unsigned, unsigned char** sample, unsigned* length,
                            unsigned*) override {
        const auto start = Clock::now();
        while (Clock::now() - start < m_delay.load() && (m_isStubborn || !m_isCancelled))
            std::this_thread::sleep_for(1ms);
        ++m_ended;
        if (m_isCancelled)
            return 3;
        *length = static_cast<unsigned>(m_finger.size());
        *sample = static_cast<unsigned char*>(std::malloc(*length));
        std::memcpy(*sample, m_finger.data(), *length);
        ++m_samples;
        return 0;
    }
    int extractSample(unsigned, unsigned, unsigned char*, unsigned, unsigned, unsigned char**,
                      unsigned*, unsigned*) override {
        return 1;
    }
    int memFree(void* memory) override {
        std::free(memory);
        --m_samples;
        return 0;
    }

    std::string m_name = "sensor";
    std::string m_finger = "left ind";
    std::atomic<std::chrono::milliseconds> m_delay{0ms}; // until somebody touches it
    bool m_isThere = true;
    std::atomic<bool> m_isStubborn{false};
    std::atomic<int> m_ended{0};
    std::atomic<int> m_samples{0};

private:
    std::atomic<bool> m_isCancelled{false};
};

// The card has the fingers as PINs with references from 1 on.
class FingerToken : public SmallToken {
public:
    void GetBioUnits(std::vector<std::shared_ptr<BioUnit>>& units) override { units = m_units; }
    int GetBioData(std::vector<FINGER_DATA>& fingers) override {
        fingers.assign(10, {});
        for (const int finger : m_usable)
            fingers[finger].status = FINGER_DATA::Usable;
        return 1;
    }
    unsigned char GetBioFingerReference(int finger) override {
        return static_cast<unsigned char>(finger + 1);
    }
    CK_RV VerifyBioLib(const VC::ByteVectorBase& sample, unsigned char finger,
                       CK_ULONG& triesLeft) override {
        m_verified = finger - 1;
        return VerifyPin(sample, finger, triesLeft);
    }
    CK_RV SetFirstPinFlag(unsigned char) override { return CKR_OK; }
    CK_RV GetFirstPinFlag(unsigned char& mustBeChanged) override {
        mustBeChanged = 0;
        return CKR_OK;
    }

    std::vector<std::shared_ptr<BioUnit>> m_units;
    std::vector<int> m_usable = {kLeftIndex, kRightIndex};
    int m_verified = -1;
};

class FingerLogin : public testing::Test {
protected:
    FingerLogin() {
        g_cardTracker = &m_tracker;                     // a card may go before the login begins
        CTokFactory::getInstance().Initialize(nullptr); // for what the token remembers
        m_card->SetPin(kLeftIndex + 1, "left ind", "");
        Insert();
        m_token.m_units = {m_sensor};
    }

    ~FingerLogin() override {
        CTokFactory::Release();
        g_cardTracker = nullptr;
    }

    void Insert() {
        m_inserted = std::make_unique<InsertedCard>(m_card);
        CTokInterface::PCSCStatus status;
        status.strReader = PcscService::kReader;
        m_token.setStatus(status);
        m_token.setApplet(SCU::AID(VC::ByteVector(KestrelCard::Applet().c_str())));
        m_token.ProcessCardRemoveEvent();
        m_token.ProcessCardInsertEvent(nullptr);
        ASSERT_TRUE(m_token.IsSessionOpen());
    }

    // As the module answers it.
    CK_RV LogIn(const std::string& answers = "") {
        setenv("BIO_ANSWERS", answers.c_str(), 1);
        const auto start = Clock::now();
        CK_RV rv = CKR_GENERAL_ERROR;
        try {
            rv = m_admin.Login(m_token, CKU_USER, VC::ByteVector());
        } catch (const VC::CardFrameworkException&) {
        }
        m_duration = Clock::now() - start;
        return rv;
    }
    // The user touches the sensor as soon as he has chosen this finger in the window.
    void TouchWith(int finger) {
        constexpr int kDialog = 1;
        EXPECT_TRUE(Becomes([finger] {
            int chosen = 0;
            return BioDlgGetSelectedFinger(kDialog, &chosen) == 1 && chosen == finger;
        }));
        m_sensor->m_delay = 0ms;
    }
    // 0 when the program wasn't told to.
    int ClosedWith() const {
        const std::string log = ReadFile(m_settings / "log");
        const std::string close("\2\0\0\0\4", 5);
        const std::size_t found = log.rfind(close);
        return found != std::string::npos ? log[found + close.size()] : 0;
    }

    const SmallInstallation m_installation;
    const TempDir m_settings;
    const ScopedEnv m_log{"BIO_LOG", m_settings / "log"};
    const ScopedEnv m_answers{"BIO_ANSWERS", ""};
    const ScopedEnv m_path{"PATH", BIO_PROMPTER_DIRECTORY ":/usr/sbin:/usr/bin:/bin"};
    const PcscService m_service;
    CP15CardTracker m_tracker; // which knows no reader
    const std::shared_ptr<KestrelCard> m_card = SmallCard();
    std::unique_ptr<InsertedCard> m_inserted;
    const std::shared_ptr<Sensor> m_sensor = std::make_shared<Sensor>();
    FingerToken m_token;
    SlotMap m_slots;
    CTokAdmin m_admin{m_slots};
    Clock::duration m_duration{};
};

} // namespace

TEST_F(FingerLogin, LetsTheCardJudgeAndRemembersWhatItTook) {
    ASSERT_EQ(LogIn(), CKR_OK);
    EXPECT_EQ(ClosedWith(), 4);
    EXPECT_EQ(m_sensor->m_samples, 0);
    m_sensor->m_finger = "a stranger's";
    EXPECT_EQ(LogIn(), CKR_PIN_INCORRECT);
    SCU::ResponseApdu response;
    m_token.getSCU()->SelectApplet(m_token.getApplet(), response); // forgets who was there
    m_token.m_verified = -1;
    EXPECT_EQ(m_admin.relog(m_token), CKR_OK);
    EXPECT_EQ(m_token.m_verified, kLeftIndex);
    EXPECT_TRUE(m_token.getIsLoggedElement(CKU_USER));

    // Fingers have tries of their own.
    m_card->SetPin(kLeftIndex + 1, "another", "");
    EXPECT_EQ(m_admin.relog(m_token), CKR_PIN_INCORRECT);
    CK_ULONG tries = 0;
    EXPECT_EQ(m_admin.GetPinTryLeft(m_token, KestrelCard::kPin, tries), CKR_OK);
    EXPECT_EQ(tries, 3U);

    m_card->SetPin(kLeftIndex + 1, "left ind", "");
    m_sensor->m_finger = "a stranger's";
    EXPECT_EQ(LogIn(), CKR_PIN_INCORRECT);
    EXPECT_EQ(LogIn(), CKR_PIN_INCORRECT);
    EXPECT_FALSE(m_token.remembered().areFingersBlocked);
    EXPECT_EQ(LogIn(), CKR_PIN_LOCKED);
    m_sensor->m_delay = 1h;
    EXPECT_EQ(LogIn("6=2"), CKR_FUNCTION_CANCELED);
    EXPECT_TRUE(m_token.remembered().areFingersBlocked);
}

TEST_F(FingerLogin, AsksForAFingerThatTheCardKnows) {
    const struct {
        std::vector<int> usable;
        const char* answers;
        int chosen;
        int finger;
    } cases[] = {
        {{3, 7}, "", 3, 3},        {{5, 8}, "", 8, 8},       {{}, "", 0, 0},
        {{3, 7}, "0=0 5=7", 7, 7}, {{3}, "0=0 5=10", 10, 3}, {{3}, "0=0 5=-1", -1, 3},
    };
    for (const auto& c : cases) {
        m_token.m_usable = c.usable;
        m_sensor->m_delay = 1h;
        std::thread user([&] { TouchWith(c.chosen); });
        LogIn(c.answers);
        user.join();
        EXPECT_EQ(m_token.m_verified, c.finger) << c.answers;
    }
}

TEST_F(FingerLogin, AsksInAWindow) {
    constexpr char kTitle[] = "Fingerprint Capture";
    const ScopedEnv path("PATH", REAL_BIO_PROMPTER_DIRECTORY ":/usr/sbin:/usr/bin:/bin");
    const ScopedEnv language("LANGUAGE", "en");
    Desktop& desktop = Desktop::Get();
    const auto logInAndPress = [&](const char* keys, const auto& goOn) {
        m_sensor->m_delay = 1h;
        std::thread user([&] {
            desktop.WaitForWindow(kTitle);
            desktop.Press(keys);
            goOn();
        });
        const CK_RV rv = LogIn();
        user.join();
        desktop.WaitForNoWindow(kTitle);
        return rv;
    };
    logInAndPress("Right", [&] { TouchWith(kLeftIndex + 1); });
    EXPECT_EQ(m_token.m_verified, kLeftIndex + 1);
    EXPECT_EQ(logInAndPress("Escape", [] {}), CKR_FUNCTION_CANCELED);
}

TEST_F(FingerLogin, EndsWithoutAFinger) {
    m_sensor->m_delay = 1h;
    EXPECT_EQ(LogIn("6=2"), CKR_FUNCTION_CANCELED);
    EXPECT_EQ(ClosedWith(), 0);
    EXPECT_EQ(m_sensor->m_ended, 1);

    std::thread hand([this] {
        std::this_thread::sleep_for(500ms);
        m_inserted->Pull();
    });
    EXPECT_EQ(LogIn(), CKR_DEVICE_REMOVED);
    hand.join();
    EXPECT_EQ(ClosedWith(), 5);
    EXPECT_EQ(m_sensor->m_ended, 2);

    Insert();
    EXPECT_EQ(LogIn(), CKR_GENERAL_ERROR);
    EXPECT_GE(m_duration, 10s);
    EXPECT_EQ(ClosedWith(), 4);
    EXPECT_EQ(m_sensor->m_ended, 3);
    EXPECT_EQ(m_sensor.use_count(), 2);
}

TEST_F(FingerLogin, LeavesASensorThatDoesNotStop) {
    m_sensor->m_delay = 1h;
    m_sensor->m_isStubborn = true;
    EXPECT_EQ(LogIn("6=2"), CKR_FUNCTION_CANCELED);
    EXPECT_LT(m_duration, test::kSoon);
    EXPECT_EQ(m_sensor->m_ended, 0);
    m_sensor->m_isStubborn = false;
    while (m_sensor.use_count() > 2)
        std::this_thread::sleep_for(10ms);
}

TEST_F(FingerLogin, TellsThatThereIsNoSensor) {
    m_sensor->m_isThere = false;
    EXPECT_EQ(LogIn(), CKR_GENERAL_ERROR);
    const std::string warning = "BioPrompter\nempty\n8059\n";
    EXPECT_TRUE(Becomes([&] { return ReadFile(m_settings / "log") == warning; }))
        << ReadFile(m_settings / "log");
}

TEST_F(FingerLogin, NamesAtMostSixteenSensors) {
    m_sensor->m_name = std::string(40, 'n');
    m_token.m_units.assign(20, m_sensor);
    EXPECT_EQ(LogIn(), CKR_OK);
    const std::string log = ReadFile(m_settings / "log");
    const std::string record = log.substr(5, 618);
    const std::size_t names = record.find(std::string(29, 'n') + '\0');
    ASSERT_NE(names, std::string::npos);
    EXPECT_EQ(record.substr(names - 8, 8), std::string("\0\0\0\x10\0\0\0\0", 8));
    EXPECT_EQ(record[names + 16 * 30 - 2], 'n');
    EXPECT_EQ(record.substr(names + 16 * 30, 4), std::string(4, '\0')); // the finger
}

TEST_F(FingerLogin, LeavesTheDialogOfTheProgramAlone) {
    BIODLG_DATA data{};
    int handle = 0;
    ASSERT_TRUE(BioDlgPopUp(&data, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &handle,
                            false, false));
    EXPECT_EQ(LogIn(), CKR_GENERAL_ERROR);
    EXPECT_EQ(BioDlgClose(handle, 4), 1);
}

// The finger, the user and the card in any order.
TEST_F(FingerLogin, EndsWhateverComesFirst) {
    std::mt19937 random(1);
    const auto upTo = [&](int end) { return static_cast<int>(random() % end); };
    for (int round = 0; round < 10; ++round) {
        SCOPED_TRACE(round);
        m_sensor->m_delay = std::chrono::milliseconds(upTo(120));
        const auto untilPulled = std::chrono::milliseconds(upTo(300));
        std::thread hand([&] {
            std::this_thread::sleep_for(untilPulled);
            m_inserted->Pull();
        });
        LogIn("0=" + std::to_string(upTo(60)) + " 5=6 5=3 0=" + std::to_string(upTo(60)) + " 6=2");
        hand.join();
        EXPECT_LT(m_duration, test::kSoon);
        EXPECT_EQ(m_sensor.use_count(), 2);
        EXPECT_EQ(m_sensor->m_samples, 0);
        Insert();
    }
}
