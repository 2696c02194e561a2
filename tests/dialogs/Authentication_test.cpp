// A user with a card, who is asked for his PIN in the windows of the real PinPrompter.
#include "CardHost.h"
#include "DialogBridge/Dialogs/MessageDialog.h"
#include "DialogBridge/Protocol/PinProtocol.h"
#include "IAS/SRC/Objects/VlmPin.h"
#include "IAS/SRC/UserAuthentication/UserAuthentication.h"
#include "ScriptedPrompter.h"
#include "SmartCardUtility/SRC/SharedState/CardUse.h"

#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

using IAS::CUserAuthentication;
using test::IasCard;
using VC::ByteVector;

using Clock = std::chrono::steady_clock;

constexpr char kWindow[] = "User authentication";
constexpr char kVerify[] = "20";
const ByteVector kUserPin("AD01");

// Keeps the PINs that are reported after an authentication, so that tests can count them: a wrong
// PIN must leave the list empty, a right one adds its bytes.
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

// All PINs are entered on the reader's keys, by what the test does there.
class ObjectsOnKeys : public IAS::VlmCardObjects {
public:
    explicit ObjectsOnKeys(std::function<void()> enter) : m_enter(std::move(enter)) {}

    std::shared_ptr<IAS::IAuth> pin(IAS::VlmCard& card, const IAS::ObjectHandle& handle) override {
        return std::make_shared<PinOnKeys>(card, handle, m_enter);
    }

private:
    // Takes the place of a PIN that is entered at the reader. Nothing is sent to the card here:
    // when m_enter returns, the entry counts as done.
    class PinOnKeys : public IAS::VlmPin {
    public:
        PinOnKeys(IAS::VlmCard& card, const IAS::ObjectHandle& handle,
                  const std::function<void()>& enter)
            : VlmPin(card, handle), m_enter(enter) {}
        bool speSupported() const override { return true; }
        void verifySpe() override { m_enter(); }
        void changeSpe(const ByteVector&) override { m_enter(); }

    private:
        // Refers to the member of the ObjectsOnKeys that made it, which must therefore outlive its
        // PINs.
        const std::function<void()>& m_enter;
    };

    const std::function<void()> m_enter;
};

// Asks the user when the card doesn't know him yet.
class AskingHandler : public IAS::ISecurityHandler {
public:
    explicit AskingHandler(User& user) : m_user(user) {}
    bool establish(IAS::ICard& card, int cia, const IAS::CCioSecurityCondition& condition,
                   bool) override {
        // The check of isVerified is what keeps a second signature from asking again. A user who
        // refuses makes authenticate throw, so true is returned only when the card may be used.
        if (!IsAlways(condition) && !card.getAuth(cia, kUserPin)->isVerified())
            m_user.authenticate(cia, condition, true);
        return true;
    }

private:
    User& m_user;
};

class AuthenticationDialogs : public CardHost {
protected:
    // Opening the card sends commands of its own. The log is cleared afterwards, so that Commands
    // counts from the start of the test.
    AuthenticationDialogs() {
        m_opened = Open(false);
        m_authentication = std::make_unique<User>(*m_opened);
        m_inserted->ClearLog();
    }

    Failure Authenticate() { return Authenticate(*m_authentication); }
    // Start runs the work beside the test, which meanwhile plays the user at the window. The
    // result's get() waits for the end and gives the failure's name, or "" for success. The user
    // is captured by reference and must live until then.
    Failure Authenticate(User& user) {
        return Start([this, &user] {
            const IAS::CTransaction transaction(*m_opened);
            IAS::CCioSecurityCondition condition;
            condition.setAuthId(kUserPin);
            user.authenticate(0, condition, true);
        });
    }

    std::shared_ptr<IAS::IPin> Pin() const {
        return std::dynamic_pointer_cast<IAS::IPin>(m_opened->getAuth(0, kUserPin));
    }
    int TriesLeft() const {
        const IAS::CTransaction transaction(*m_opened);
        return Pin()->remainingTries();
    }

    std::unique_ptr<IAS::VlmCard> m_opened;
    // Made from *m_opened and declared after it, so that it is destroyed first.
    std::unique_ptr<User> m_authentication;
};

} // namespace

TEST_F(AuthenticationDialogs, GiveTheCardWhatTheUserEnters) {
    // Somebody was typing elsewhere.
    Failure failure = Authenticate();
    // Letters are no PIN: the entry fails without a command to the card, so no try is lost and the
    // PIN stays unused.
    Answer("l s Return", kWindow);
    EXPECT_EQ(failure.get(), "IsoException");
    EXPECT_FALSE(Pin()->isUsed());
    EXPECT_EQ(Commands(kVerify), 0);

    failure = Authenticate();
    Answer("9 9 9 9 Return", kWindow);
    EXPECT_EQ(failure.get(), "IsoException");
    EXPECT_EQ(TriesLeft(), 2);
    EXPECT_TRUE(Pin()->isUsed());
    EXPECT_TRUE(m_authentication->reported.empty());

    failure = Authenticate();
    Answer("1 2 3 4 Escape", kWindow);
    EXPECT_EQ(failure.get(), VC::ExcCancelledByUser);
    // The one command is that of 9999 before. Digits that are followed by Escape don't reach the
    // card.
    EXPECT_EQ(Commands(kVerify), 1);

    failure = Authenticate();
    Answer("1 2 3 4 Return", kWindow);
    EXPECT_EQ(failure.get(), "");
    // The right PIN sets the counter back from 2 to 3. The bytes reported are the characters
    // "1234" in hexadecimal.
    EXPECT_EQ(TriesLeft(), 3);
    EXPECT_EQ(m_authentication->reported, std::vector{ByteVector("31323334")});
}

// All private keys sign in one transaction, and then once more, with a single PIN entry for
// everything.
TEST_F(AuthenticationDialogs, AskOnceForAllSignatures) {
    AskingHandler handler(*m_authentication);
    m_opened->registerSecurityHandler(&handler);
    const auto sign = [this] {
        const IAS::CTransaction transaction(*m_opened);
        for (const auto& key : m_opened->enumPrivateKeys(0, IAS::ACCESS_PRIVATE)) {
            const bool isRsa = dynamic_cast<IAS::IPrivateRsaKey*>(key.get()) != nullptr;
            key->signature(isRsa ? IAS::RsaPkcsSign : IAS::Ecdsa, nullptr, ByteVector(1, 32));
        }
    };
    Failure failure = Start(sign);
    Answer("1 2 3 4 Return", kWindow);
    EXPECT_EQ(failure.get(), "");
    // Runs on the test's own thread, where nobody would answer a window: it must get by with the
    // PIN given before.
    sign();
    EXPECT_EQ(m_authentication->reported.size(), 1U);
}

// While the window is open the card must not stay locked, or the work of the others would wait for
// a user who is waiting for them. Once the PIN is entered, the signature has to succeed on the
// card as the others left it.
TEST_F(AuthenticationDialogs, LeaveTheCardToOthersMeanwhile) {
    AskingHandler handler(*m_authentication);
    m_opened->registerSecurityHandler(&handler);
    const auto keysOf = [](const IAS::VlmCard& card) {
        return card.enumPrivateKeys(0, IAS::ACCESS_PRIVATE);
    };
    const auto sign = [&] {
        const IAS::CTransaction transaction(*m_opened);
        // The case before left the PIN verified. Without the logout no window would come for the
        // next one.
        m_opened->logout();
        keysOf(*m_opened).front()->signature(IAS::RsaPkcsSign, nullptr, ByteVector(1, 32));
    };
    // A second object for the same card, with its own transaction, acts as another program.
    const auto withOther = [this](const std::function<void(IAS::VlmCard&)>& work) {
        const std::unique_ptr<IAS::VlmCard> other = Open();
        const IAS::CTransaction transaction(*other);
        work(*other);
    };
    // An empty failure means that the signature is made in spite of the change. The deletion
    // stands last because it takes a key from the card for good.
    const struct {
        const char* name;
        std::function<void()> work;
        std::string failure = "";
    } cases[] = {
        {"look at it", [&] { withOther([&](auto& card) { keysOf(card); }); }},
        {"log in and out",
         [&] {
             withOther([](auto& card) {
                 card.getAuth(0, kUserPin)->verify(ByteVector("31323334"));
                 card.logout();
             });
         }},
        {"reset it", [] { IAS::CScuTerminal(test::PcscService::kReader).reset(); }},
        {"change it", [&] { withOther([](auto& card) { card.label(0, "new"); }); }},
        {"change the PIN",
         [&] {
             // The new PIN equals the old one, so that 1234 remains right for the cases that
             // follow.
             withOther([](auto& card) {
                 card.getAuth(0, kUserPin)->change(ByteVector("31323334"), ByteVector("31323334"));
             });
         }},
        {"change it as another user",
         [&] {
             constexpr uid_t kAnotherUser = 65534;
             // The card's use is noted under another user's id, and the file is then replaced
             // directly in the test card, not through an IAS object.
             SCU::CardUse(test::PcscService::kReader, kAnotherUser).Take();
             m_card->AddFile(test::CardInformation::kLastUpdate, test::FromHex("180331323300"));
         }},
        {"delete the key", [&] { withOther([&](auto& card) { keysOf(card).front()->destroy(); }); },
         VC::ExcObjectNotFound},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        Failure failure = Start(sign);
        // The work may begin only now: before the window shows, the signing thread could still
        // hold its transaction.
        m_desktop.WaitForWindow(kWindow);
        EXPECT_NO_THROW(each.work());
        Answer("1 2 3 4 Return", kWindow);
        EXPECT_EQ(failure.get(), each.failure);
    }
}

TEST_F(AuthenticationDialogs, DontAskForABlockedPin) {
    // TriesLeft is read once, at the start; each wrong entry then uses up one try until none is
    // left.
    for (int tries = TriesLeft(); tries > 0; --tries) {
        Failure failure = Authenticate();
        Answer("9 9 9 9 Return", kWindow);
        EXPECT_EQ(failure.get(), "IsoException");
    }
    // Drops the wrong entries from the count. Nobody answers the next call: it must fail by
    // itself, without a window and without a command to the card.
    m_inserted->ClearLog();
    EXPECT_EQ(Authenticate().get(), VC::ExcAuthMechBlocked);
    EXPECT_EQ(Commands(kVerify), 0);
}

TEST_F(AuthenticationDialogs, CloseWhenTheCardIsPulled) {
    Failure failure = Authenticate();
    m_desktop.WaitForWindow(kWindow);
    m_inserted->Pull();
    const auto start = Clock::now();
    // The test itself reports the removal, and the time runs from just before this call. The
    // waiting authentication must end with it, not with an answer from the user.
    m_authentication->cancel(User::CardRemoved);
    EXPECT_EQ(failure.get(), VC::ExcCardRemoved);
    EXPECT_LT(Clock::now() - start, test::kSoon);
    m_desktop.WaitForNoWindow(kWindow);

    // The same card comes back, but the user and the opened card belong to the time before it was
    // pulled, so both are made anew.
    Exchange(m_card);
    m_authentication.reset();
    m_opened = Open(false);
    m_authentication = std::make_unique<User>(*m_opened);
    failure = Authenticate();
    Answer("1 2 3 4 Return", kWindow);
    EXPECT_EQ(failure.get(), "");
}

// Cancelling one user must not close a window that somebody else opened. Both orders are tried:
// with the other window first, the PIN entry is cancelled while it still waits; with the PIN
// window first, it is closed and the other follows.
TEST_F(AuthenticationDialogs, LeaveThoseOfOtherCardsAlone) {
    const auto askForOther = [] {
        return std::async(std::launch::async,
                          [] { return VC::ShowMessage(L"Another card", L"?", VC::QuestionStyle); });
    };
    for (const bool isOtherFirst : {true, false}) {
        User user(*m_opened);
        std::future<VC::DialogResult> other;
        if (isOtherFirst) {
            other = askForOther();
            m_desktop.WaitForWindow("Another card");
        }
        Failure failure = Authenticate(user);
        if (!isOtherFirst) {
            m_desktop.WaitForWindow(kWindow);
            other = askForOther();
        }
        std::this_thread::sleep_for(300ms); // the later one waits for its turn
        user.cancel(User::CardRemoved);
        EXPECT_EQ(failure.get(), VC::ExcCardRemoved);
        // The other window still takes its answer, which shows that the cancelling passed it by.
        Answer("Return", "Another card");
        EXPECT_EQ(other.get(), VC::DialogResult::Done);
    }
}

// Before anybody has noticed that it was exchanged.
TEST_F(AuthenticationDialogs, GiveNoPinToAnotherCard) {
    Failure failure = Authenticate();
    m_desktop.WaitForWindow(kWindow);
    Exchange(IssuedCard());
    Answer("1 2 3 4 Return", kWindow);
    // Which failure it is stays open; what matters is that the PIN typed for the first card isn't
    // sent.
    EXPECT_NE(failure.get(), "");
    EXPECT_EQ(Commands(kVerify), 0);
}

// Nine rounds, cancelled after 0, 60, and so on up to 480 ms, hit the window before, during and
// after its appearance.
TEST_F(AuthenticationDialogs, EndAtAnyMomentOfTheirStart) {
    for (auto wait = 0ms; wait < 500ms; wait += 60ms) {
        User user(*m_opened);
        Failure failure = Authenticate(user);
        std::this_thread::sleep_for(wait);
        user.cancel(User::CardRemoved);
        // ASSERT ends the test here, as get() would go on waiting for an authentication that
        // hangs.
        ASSERT_EQ(failure.wait_for(test::kSoon), std::future_status::ready) << wait.count();
        EXPECT_EQ(failure.get(), VC::ExcCardRemoved);
    }
}

TEST_F(AuthenticationDialogs, SetANewPinOnThePad) {
    const char* const kChange = "PC Pinpad Secure PIN Change";
    test::WriteFile(m_settings / "p11mux/conf", "Timeout1: 60\nTimeout2: 60\n");
    const auto change = [this] {
        const IAS::CTransaction transaction(*m_opened);
        m_authentication->changePinSoftSpe(Pin(), ByteVector());
    };

    Failure failure = Start(change);
    // Three entries: the old PIN, the new one and its repetition. 5679 doesn't match 5678, so the
    // change fails, although the old PIN already counts as used.
    for (const char* const keys : {"1 2 3 4 Return", "5 6 7 8 Return", "5 6 7 9 Return"})
        Answer(keys, kChange);
    EXPECT_EQ(failure.get(), VC::ExcPinConfirmFailed);
    EXPECT_TRUE(Pin()->isUsed());
    failure = Start(change);
    Answer("1 2 3 4 Return", kChange);
    Answer("Escape", kChange);
    EXPECT_EQ(failure.get(), VC::ExcCancelledByUser);
    // Neither the wrong repetition nor the Escape has sent a change. The complete round below
    // brings the count to 1.
    EXPECT_EQ(Commands("24"), 0);

    failure = Start(change);
    for (const char* const keys : {"1 2 3 4 Return", "5 6 7 8 Return", "5 6 7 8 Return"})
        Answer(keys, kChange);
    EXPECT_EQ(failure.get(), "");
    EXPECT_EQ(Commands("24"), 1);
    failure = Authenticate();
    Answer("5 6 7 8 Return", kWindow);
    EXPECT_EQ(failure.get(), "");
}

TEST_F(AuthenticationDialogs, SpeakOfNoReaderOnThePad) {
    test::ScriptedPrompter prompter;
    // The prompter found under this path is the scripted one, so no real window opens and the
    // script gives the user's answer.
    const test::ScopedEnv path("VC_PATH", prompter.Root().Path());
    test::WriteFile(prompter.Root() / "SCU/SCUIasVellumV4/conf", "UseSoftPinEntry: 1\n");
    prompter.Play("texts 4\naccept\nword canceled_user\nfinish\n");
    EXPECT_EQ(Authenticate().get(), VC::ExcCancelledByUser);
    // The line breaks around the title make it a whole line: a reader's name in front of it, as
    // with entries at the reader, would fail the search.
    EXPECT_NE(prompter.Record().find("\ntext PC Pinpad Secure PIN Entry\n"
                                     "text Please authenticate by entering PIN code\n"),
              std::string::npos)
        << prompter.Record();
}

TEST_F(AuthenticationDialogs, TakeAShortTransportPinOnThePad) {
    test::CardInformation information;
    information.hasChangedPin = false;
    Exchange(IssuedCard(information));
    // The transport PIN has three digits, one less than a new PIN needs.
    m_card->SetPin(IasCard::kPin, "123", "");
    m_opened = Open(false);
    m_authentication = std::make_unique<User>(*m_opened);
    Failure failure = Start([this] {
        const IAS::CTransaction transaction(*m_opened);
        m_authentication->changePinSoftSpe(Pin(), ByteVector());
    });
    for (const char* const keys :
         {"1 2 3 Return", "5 6 7 Return 8 Return", "5 6 7 Return 8 Return"})
        Answer(keys, "PC Pinpad Secure PIN Change");
    EXPECT_EQ(failure.get(), "");
}

TEST_F(AuthenticationDialogs, GuideTheUserAtTheReader) {
    const std::string reader = test::PcscService::kReader;
    std::string window = reader + " PC Pinpad Secure PIN Change";
    std::function<void()> whenShown = [] {};
    // Captures window and whenShown by reference: each later step sets them anew to change what is
    // expected and done during the entry at the reader.
    ObjectsOnKeys objects([&] {
        m_desktop.WaitForWindow(window);
        whenShown();
    });
    IAS::VlmCard card(reader, {ByteVector(IasCard::Applet().c_str())}, false, true,
                      IAS::CardServices{objects, m_user});
    const auto pin = std::dynamic_pointer_cast<IAS::IPin>(card.getAuth(0, kUserPin));
    // The window must come up while the entry runs, which the callback checks, and go when it has
    // ended.
    CUserAuthentication::changePinSpe(pin, ByteVector(), "token", reader);
    m_desktop.WaitForNoWindow(window);

    // Somebody is asked for another card's PIN meanwhile.
    Failure other;
    whenShown = [&] {
        other = Authenticate();
        m_desktop.WaitForWindow(kWindow);
    };
    CUserAuthentication::changePinSpe(pin, ByteVector(), "token", reader);
    // The PIN window opened during the entry at the reader, and it must have outlasted that entry
    // to be answered now.
    Answer("1 2 3 4 Return", kWindow);
    EXPECT_EQ(other.get(), "");

    // The reader takes its time to notice that the card has gone.
    window = reader + " PC Pinpad Secure PIN Entry";
    User user(card);
    whenShown = [&] {
        // This runs inside verifySpe: the window has to close while the reader is still busy. The
        // entry then returns without an error, yet authenticate must report the removed card.
        user.cancel(User::CardRemoved);
        m_desktop.WaitForNoWindow(window);
    };
    IAS::CCioSecurityCondition condition;
    condition.setAuthId(kUserPin);
    EXPECT_EQ(test::FailureOf([&] { user.authenticate(0, condition, true); }), VC::ExcCardRemoved);
}

TEST(TokenColour, ComesFromTheSettings) {
    const test::TempDir settings;
    const test::ScopedEnv path("VC_SYSTEM_PATH", settings.Path());
    // Without a setting the colour is white. The file is written only after this call, so the next
    // one shows that settings are read afresh; a token that isn't in the file keeps the default.
    EXPECT_EQ(CUserAuthentication::getSlotColor("My card"), 0xFFFFFF);
    test::WriteFile(settings / "SCU/SCUKestrelV2/PinPrompterColors/conf", "My card: 255\n");
    EXPECT_EQ(CUserAuthentication::getSlotColor("My card"), 255);
    EXPECT_EQ(CUserAuthentication::getSlotColor("Another"), 0xFFFFFF);
}
