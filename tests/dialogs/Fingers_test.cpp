// A user who authenticates by a finger, on a sensor of the tests' own.
#include "CardHost.h"
#include "IAS/SRC/UserAuthentication/BioUnits.h"
#include "IAS/SRC/UserAuthentication/FingerCapture.h"
#include "IAS/SRC/UserAuthentication/FingerEntry.h"
#include "IAS/SRC/UserAuthentication/UserAuthentication.h"

#include <chrono>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

using IAS::CCioSecurityCondition;
using VC::ByteVector;

using Clock = std::chrono::steady_clock;

constexpr char kWindow[] = "User authentication";
constexpr std::uint8_t kFingerReference = 5;
const ByteVector kUserPin("AD01");
const ByteVector kFinger("AD02");

// Notes which authentication succeeded, so that a test can tell the finger from the PIN where
// either would do.
class User : public IAS::CUserAuthentication {
public:
    using CUserAuthentication::CUserAuthentication;
    std::vector<ByteVector> reported;

protected:
    void onAuthentication(int, const ByteVector& authId, AuthDataType, const ByteVector&) override {
        reported.push_back(authId);
    }
};

CCioSecurityCondition Needs(const ByteVector& authId) {
    CCioSecurityCondition condition;
    condition.setAuthId(authId);
    return condition;
}

// The finger stands first, and the tests expect it to be tried before the PIN.
CCioSecurityCondition FingerOrPin() {
    CCioSecurityCondition condition;
    condition.setOr({Needs(kFinger), Needs(kUserPin)});
    return condition;
}

class FingerDialogs : public CardHost {
protected:
    // The settings must be written before the card is opened and used. VC_PATH already points to
    // them, as the members are initialized before this body runs.
    FingerDialogs() {
        const std::string plugins = m_settings / "Biometry/Plugins";
        test::WriteFile(plugins + "/conf", "");
        test::WriteFile(plugins + "/test/conf", std::string("Type: 1\nName: ") + FINGER_PLUGIN);
        Enroll('F');
        m_opened = Open(false);
        m_authentication = std::make_unique<User>(*m_opened);
    }

    // The sensor's images are all of 'F'.
    void Enroll(char image) {
        // The sample must equal this image: one enrolled as 'F' is accepted, and 'G' makes the
        // card refuse every capture.
        m_card->SetPin(kFingerReference, "\x7f\x2e\x54\x81\x52" + std::string(82, image), "");
    }
    int TriesLeft() const { return m_opened->getAuth(0, kFinger)->remainingTries(); }

    // What the sensor does is told in FingerPlugin.cpp.
    Failure Authenticate(const char* sensor, const CCioSecurityCondition& condition) {
        // Set before the thread starts, because the plugin reads it there and takes one character
        // off for each capture.
        setenv("FINGERS", sensor, 1);
        // The condition is copied, since the caller's is often a temporary that is gone before the
        // thread is done.
        return Start([this, condition] {
            const IAS::CTransaction transaction(*m_opened);
            m_authentication->authenticate(0, condition, true);
        });
    }

    const test::ScopedEnv m_path{"VC_PATH", m_settings.Path()};
    const test::ScopedEnv m_sensor{"FINGERS", ""};
    std::unique_ptr<IAS::VlmCard> m_opened;
    // Refers to m_opened, so it stands after it and is destroyed first.
    std::unique_ptr<User> m_authentication;
};

} // namespace

TEST_F(FingerDialogs, LetTheCardCompareTheFinger) {
    EXPECT_EQ(Authenticate("0", FingerOrPin()).get(), "");
    EXPECT_EQ(m_authentication->reported, std::vector{kFinger});
    EXPECT_EQ(test::ReadFile(m_settings / "Settings/" + std::to_string(geteuid())),
              "FingerForAuth: 6\n");

    // The capture still succeeds, but now the card refuses the image, which costs one of the three
    // tries.
    Enroll('G');
    EXPECT_EQ(Authenticate("0", Needs(kFinger)).get(), "IsoException");
    EXPECT_EQ(TriesLeft(), 2);
    EXPECT_TRUE(m_opened->getAuth(0, kFinger)->isUsed());
}

TEST_F(FingerDialogs, TellWhyThereIsNoImage) {
    // The digit is the result of the capture. These four end the call at once, without a window to
    // answer.
    const struct {
        const char* sensor;
        const char* failure;
    } cases[] = {{"1", VC::ExcFail},
                 {"3", VC::ExcCancelledByUser},
                 {"6", VC::ExcTimeOut},
                 {"8", VC::ExcFail}};
    for (const auto& c : cases)
        EXPECT_EQ(Authenticate(c.sensor, Needs(kFinger)).get(), c.failure) << c.sensor;

    // A result of 5 shows a window, and Return starts another capture: "50" succeeds at the
    // second, while "55" fails after two windows.
    Failure failure = Authenticate("50", Needs(kFinger));
    Answer("Return", kWindow);
    EXPECT_EQ(failure.get(), "");
    failure = Authenticate("55", Needs(kFinger));
    Answer("Return", kWindow);
    Answer("Return", kWindow);
    EXPECT_EQ(failure.get(), VC::ExcFail);
    // The captures that failed gave the card nothing to compare, so they cost no try.
    EXPECT_EQ(TriesLeft(), 3);
}

TEST_F(FingerDialogs, AskForThePinWhenTheFingerIsBlocked) {
    Enroll('G');
    // Three refusals use up the tries. The call after them reports the block instead of another
    // refusal.
    for (int tries = 3; tries > 0; --tries)
        EXPECT_EQ(Authenticate("0", Needs(kFinger)).get(), "IsoException");
    EXPECT_EQ(Authenticate("", Needs(kFinger)).get(), VC::ExcAuthMechBlocked);
    {
        // The braces end this transaction before Authenticate begins one in its own thread.
        const IAS::CTransaction transaction(*m_opened);
        m_opened->registerSecurityHandler(nullptr); // the card decides
        // The character codes of 1234, the PIN that is typed into the window below.
        m_opened->getAuth(0, kUserPin)->verify(ByteVector("31323334"));
        m_opened->getAuth(0, kFinger)->invalidate(); // as if it had never been enrolled
        EXPECT_FALSE(m_opened->getAuth(0, kFinger)->isInitialized());
    }
    Failure failure = Authenticate("", FingerOrPin());
    Answer("1 2 3 4 Return", kWindow);
    EXPECT_EQ(failure.get(), "");
    // Only the PIN is noted, so the refused fingers before it weren't reported as authentications.
    EXPECT_EQ(m_authentication->reported, std::vector{kUserPin});
}

TEST_F(FingerDialogs, WaitForTheSensorWithoutEndingTheCaptureOfAnotherCard) {
    // One "w" for each of the two captures, whichever takes its character first.
    Failure failure = Authenticate("ww", Needs(kFinger)); // the other may come first
    std::this_thread::sleep_for(300ms);
    IAS::Cancellation removal;
    Failure other = Start(
        [&] { IAS::CaptureFinger(IAS::FingerSensorAmong(IAS::BioUnits(false)), 82, removal); });
    std::this_thread::sleep_for(100ms);
    // Cancels the second capture only. The plugin has a single flag for all of them, so a cancel
    // passed on to it carelessly would end the first one too, which must still be waiting 300 ms
    // later.
    removal.Cancel(User::CardRemoved);
    EXPECT_EQ(other.get(), VC::ExcCardRemoved);
    EXPECT_EQ(failure.wait_for(300ms), std::future_status::timeout);
    m_authentication->cancel(User::SessionEnded);
    EXPECT_EQ(failure.get(), VC::ExcEndOfSession);
}

TEST_F(FingerDialogs, EndWhenTheCardIsPulled) {
    // "w" ends when the plugin is told to cancel, but "h" sleeps on for a minute, so the call has
    // to return without waiting for the plugin.
    for (const char* const sensor : {"w", "h"}) {
        // A new one for each round, so that the cancel of the last round can't count in this one.
        m_authentication = std::make_unique<User>(*m_opened);
        Failure failure = Authenticate(sensor, Needs(kFinger));
        std::this_thread::sleep_for(300ms);
        const auto start = Clock::now();
        m_authentication->cancel(User::CardRemoved);
        EXPECT_EQ(failure.get(), VC::ExcCardRemoved) << sensor;
        EXPECT_LT(Clock::now() - start, test::kSoon) << sensor;
    }
}
