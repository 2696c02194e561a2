// A user with a card, who is asked for his PIN in the windows of the real PinPrompter.
#include "CoreLib/tests/FailureOf.h"
#include "Host.h"
#include "IAS/SRC/Objects/VlmPin.h"
#include "IAS/SRC/UserAuthentication/UserAuthentication.h"
#include "IAS/SRC/tests/service/OpenedCard.h"

#include <chrono>
#include <future>
#include <memory>
#include <string>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

using IAS::CUserAuthentication;
using test::FailureOf;
using test::IasCard;
using VC::ByteVector;

using Clock = std::chrono::steady_clock;
using Failure = std::future<std::string>;

constexpr char kWindow[] = "User authentication";
constexpr char kVerify[] = "20";
const ByteVector kUserPin("AD01");

class User : public CUserAuthentication {
public:
    using CUserAuthentication::CUserAuthentication;
    std::vector<ByteVector> reported;

protected:
    void onAuthentication(int, const ByteVector& authId, AuthDataType type,
                          const ByteVector& data) override {
        EXPECT_EQ(authId, kUserPin);
        EXPECT_EQ(type, PresentedData);
        reported.push_back(data);
    }
};

class AuthenticationDialogs : public test::OpenedCardTest {
protected:
    AuthenticationDialogs() {
        InstallPrompter(m_settings);
        m_opened = Open(false);
        m_authentication = std::make_unique<User>(*m_opened);
        m_inserted->ClearLog();
    }

    // How a use of the card ends, in a thread of its own.
    template <typename Call>
    Failure Start(const Call& call) {
        return std::async(std::launch::async, [this, call] {
            return FailureOf([&] {
                const IAS::CTransaction transaction(*m_opened);
                call();
            });
        });
    }
    Failure Authenticate() {
        return Start([this] {
            IAS::CCioSecurityCondition condition;
            condition.setAuthId(kUserPin);
            m_authentication->authenticate(0, condition, true);
        });
    }
    void Answer(const std::string& keys, const std::string& window = kWindow) {
        m_desktop.WaitForWindow(window);
        m_desktop.Press(keys);
        m_desktop.WaitForNoWindow(window);
    }

    std::shared_ptr<IAS::IPin> Pin() const {
        return std::dynamic_pointer_cast<IAS::IPin>(m_opened->getAuth(0, kUserPin));
    }
    int TriesLeft() const { return m_card->TriesLeft(IasCard::kPin).value_or(-1); }

    const test::ScopedEnv m_language{"LANGUAGE", "en"};
    test::Desktop& m_desktop = test::Desktop::Get();
    std::unique_ptr<IAS::VlmCard> m_opened;
    std::unique_ptr<User> m_authentication;
};

} // namespace

TEST_F(AuthenticationDialogs, GiveTheCardWhatTheUserEnters) {
    Failure failure = Authenticate();
    Answer("9 9 9 9 Return");
    EXPECT_EQ(failure.get(), "IsoException");
    EXPECT_EQ(TriesLeft(), 2);
    EXPECT_TRUE(Pin()->isUsed());
    EXPECT_TRUE(m_authentication->reported.empty());

    failure = Authenticate();
    Answer("1 2 3 4 Escape");
    EXPECT_EQ(failure.get(), VC::ExcCancelledByUser);
    EXPECT_EQ(Commands(kVerify), 1);

    failure = Authenticate();
    Answer("1 2 3 4 Return");
    EXPECT_EQ(failure.get(), "");
    EXPECT_EQ(TriesLeft(), 3);
    EXPECT_EQ(m_authentication->reported, std::vector{ByteVector("31323334")});
}

TEST_F(AuthenticationDialogs, DontAskForABlockedPin) {
    for (int tries = TriesLeft(); tries > 0; --tries) {
        Failure failure = Authenticate();
        Answer("9 9 9 9 Return");
        EXPECT_EQ(failure.get(), "IsoException");
    }
    m_inserted->ClearLog();
    EXPECT_EQ(Authenticate().get(), VC::ExcAuthMechBlocked);
    EXPECT_EQ(Commands(kVerify), 0);
}

TEST_F(AuthenticationDialogs, CloseWhenTheCardIsPulled) {
    Failure failure = Authenticate();
    m_desktop.WaitForWindow(kWindow);
    m_inserted->Pull();
    const auto start = Clock::now();
    m_authentication->cancel(User::CardRemoved);
    EXPECT_EQ(failure.get(), VC::ExcCardRemoved);
    EXPECT_LT(Clock::now() - start, 2s);
    m_desktop.WaitForNoWindow(kWindow);

    Exchange(m_card);
    m_authentication.reset();
    m_opened = Open(false);
    m_authentication = std::make_unique<User>(*m_opened);
    failure = Authenticate();
    Answer("1 2 3 4 Return");
    EXPECT_EQ(failure.get(), "");
}

// Before anybody has noticed that it was exchanged.
TEST_F(AuthenticationDialogs, GiveNoPinToAnotherCard) {
    Failure failure = Authenticate();
    m_desktop.WaitForWindow(kWindow);
    Exchange(IssuedCard());
    Answer("1 2 3 4 Return");
    EXPECT_NE(failure.get(), "");
    EXPECT_EQ(Authenticate().get(), VC::ExcCardRemoved);
    EXPECT_EQ(Commands(kVerify), 0);
}

TEST_F(AuthenticationDialogs, EndAtAnyMomentOfTheirStart) {
    for (auto wait = 0ms; wait < 500ms; wait += 60ms) {
        User user(*m_opened);
        Failure failure = Start([&] {
            IAS::CCioSecurityCondition condition;
            condition.setAuthId(kUserPin);
            user.authenticate(0, condition, true);
        });
        std::this_thread::sleep_for(wait);
        user.cancel(User::CardRemoved);
        ASSERT_EQ(failure.wait_for(10s), std::future_status::ready) << wait.count();
        EXPECT_EQ(failure.get(), VC::ExcCardRemoved);
    }
}

TEST_F(AuthenticationDialogs, SetANewPinOnThePad) {
    const char* const kChange = "PC Pinpad Secure PIN Change";
    test::WriteFile(m_settings / "p11mux/conf", "Timeout1: 60\nTimeout2: 60\n");
    const auto change = [this] { m_authentication->changePinSoftSpe(Pin(), ByteVector(0)); };

    Failure failure = Start(change);
    for (const char* const keys : {"1 2 3 4 Return", "5 6 7 8 Return", "5 6 7 9 Return"})
        Answer(keys, kChange);
    EXPECT_EQ(failure.get(), VC::ExcPinConfirmFailed);
    EXPECT_TRUE(Pin()->isUsed());
    failure = Start(change);
    Answer("1 2 3 4 Return", kChange);
    Answer("Escape", kChange);
    EXPECT_EQ(failure.get(), VC::ExcCancelledByUser);
    EXPECT_EQ(Commands("24"), 0);

    failure = Start(change);
    for (const char* const keys : {"1 2 3 4 Return", "5 6 7 8 Return", "5 6 7 8 Return"})
        Answer(keys, kChange);
    EXPECT_EQ(failure.get(), "");
    EXPECT_EQ(Commands("24"), 1);
    failure = Authenticate();
    Answer("5 6 7 8 Return");
    EXPECT_EQ(failure.get(), "");
}
