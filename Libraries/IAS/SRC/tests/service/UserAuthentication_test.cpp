// Which PIN a condition asks for, and how the user gives it on the reader's own keys.
#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Objects/VlmPin.h"
#include "IAS/SRC/UserAuthentication/UserAuthentication.h"
#include "OpenedCard.h"

#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

using IAS::CCioSecurityCondition;
using IAS::CUserAuthentication;
using test::FailureOf;
using VC::ByteVector;

// A condition on AD00 or AD01 can be met at the keys, while one that names only AD02 or AD03 ends
// in ExcFail in the cases below.
const ByteVector kUnblockingPin("AD00");
const ByteVector kUserPin("AD01");
const ByteVector kFinger("AD02");
const ByteVector kAdministrator("AD03");

// What the reader and the user at its keys do.
struct Keys {
    bool areThere = true;
    bool areRequired = false;
    // Being empty also makes sessionPinSupported() false, so this one field sets both the support
    // and the answer.
    ByteVector sessionPin; // none: the card has no session PINs
    // Runs in the middle of an entry, so a test can throw from here, cancel, or ask for a further
    // PIN.
    std::function<void()> onEntry = [] {};
    std::vector<ByteVector> entered{}; // the PINs, by their identifiers
};

// Stands in for a PIN of the card: an entry is only noted in Keys, and no command is sent for it.
class PinOnKeys : public IAS::VlmPin {
public:
    PinOnKeys(IAS::VlmCard& card, const IAS::ObjectHandle& handle, Keys& keys)
        : VlmPin(card, handle), m_keys(keys) {}

    // Stays at 3 even after an entry that failed, so one failure can't change how the next request
    // is treated.
    int remainingTries() const override { return 3; }
    bool speSupported() const override { return m_keys.areThere; }
    bool speRequired() const override { return m_keys.areRequired; }
    bool sessionPinSupported() const override { return !m_keys.sessionPin.empty(); }
    // The identifier is noted before onEntry runs. An entry that throws is therefore still
    // counted, and onEntry can find the PIN in question at entered.back().
    void verifySpe() override {
        m_keys.entered.push_back(authId());
        m_keys.onEntry();
    }
    // Goes through verifySpe(), so this way of asking also counts as one entry, and an onEntry
    // that throws prevents a session PIN from being returned.
    ByteVector getSessionPinSpe() override {
        verifySpe();
        return m_keys.sessionPin;
    }

private:
    Keys& m_keys;
};

// Replaces only the making of PINs. The PINs get a reference to the same Keys, which must outlive
// them.
class Objects : public IAS::VlmCardObjects {
public:
    explicit Objects(Keys& keys) : m_keys(keys) {}
    std::shared_ptr<IAS::IAuth> pin(IAS::VlmCard& card, const IAS::ObjectHandle& handle) override {
        return std::make_shared<PinOnKeys>(card, handle, m_keys);
    }

private:
    Keys& m_keys;
};

// Is both the authentication under test and a security handler, so a card can call back into it
// while a PIN is being entered.
class User : public CUserAuthentication, public IAS::ISecurityHandler {
public:
    using CUserAuthentication::CUserAuthentication;

    // Refusal is told by an exception from authenticate(); a return means that the condition was
    // met.
    bool establish(IAS::ICard&, int cia, const CCioSecurityCondition& condition, bool) override {
        authenticate(cia, condition, false);
        return true;
    }

    bool hasChannel = true;
    std::vector<ByteVector> reported;

protected:
    // The data is recorded before the throw, so the tests can see the report and also that the
    // exception doesn't make the authentication fail.
    void onAuthentication(int, const ByteVector&, AuthDataType type,
                          const ByteVector& data) override {
        EXPECT_EQ(type, SessionPinData);
        reported.push_back(data);
        throw 1; // what it throws is dropped
    }
    bool onAuthReference(int, const IAS::CCioAuthReference&) override { return hasChannel; }
};

CCioSecurityCondition Needs(const ByteVector& authId) {
    CCioSecurityCondition condition;
    condition.setAuthId(authId);
    return condition;
}

// The reference is left empty, as onAuthReference() ignores it and answers with hasChannel.
CCioSecurityCondition Channel() {
    CCioSecurityCondition condition;
    condition.setAuthReference(IAS::CCioAuthReference());
    return condition;
}

CCioSecurityCondition Always() {
    CCioSecurityCondition condition;
    condition.setAlways();
    return condition;
}

CCioSecurityCondition All(const std::vector<CCioSecurityCondition>& parts) {
    CCioSecurityCondition condition;
    condition.setAnd(parts);
    return condition;
}

CCioSecurityCondition Any(const std::vector<CCioSecurityCondition>& parts) {
    CCioSecurityCondition condition;
    condition.setOr(parts);
    return condition;
}

class UserAuthenticationTest : public test::OpenedCardTest {
protected:
    UserAuthenticationTest() { m_authentication.setDisplayDialog(false); }

    // Returns the failure as text, or an empty string on success. A std::runtime_error isn't
    // turned into text but passes through, which AsksOnceWhateverFails relies on.
    std::string Authenticate(const CCioSecurityCondition& condition, bool report = true) {
        const IAS::CTransaction transaction(m_opened);
        return FailureOf([&] { m_authentication.authenticate(0, condition, report); });
    }

    // Members are built in this order: the factory refers to the keys, the card is given the
    // factory, and the authentication is given the card. Reordering them would hand out objects
    // that don't exist yet.
    Keys m_keys;
    Objects m_ownObjects{m_keys};
    IAS::VlmCard m_opened{test::PcscService::kReader,
                          {ByteVector(test::IasCard::Applet().c_str())},
                          false,
                          true,
                          IAS::CardServices{m_ownObjects, m_user}};
    User m_authentication{m_opened};
};

} // namespace

TEST_F(UserAuthenticationTest, AsksForWhatTheConditionNeeds) {
    const auto user = Needs(kUserPin);
    const auto unblocking = Needs(kUnblockingPin);
    const std::string kNotAllowed = VC::ExcFunctionNotAllowed;
    // The entered PINs are compared in order. {user, unblocking} joined by "and" gives AD00, then
    // AD01, while joined by "or" it gives AD01 alone. An alternative that needs no entry wins over
    // a PIN, but a channel does so only if it can be had.
    const struct {
        const char* name;
        CCioSecurityCondition condition;
        std::vector<ByteVector> entered;
        std::string failure = "";
        bool hasChannel = true;
    } cases[] = {
        {"nothing", Always(), {}},
        {"never", CCioSecurityCondition(), {}, kNotAllowed},
        {"a PIN", user, {kUserPin}},
        {"a PIN that isn't there", Needs(ByteVector("AD77")), {}, VC::ExcFail},
        {"a key", Needs(kAdministrator), {}, VC::ExcFail},
        {"a finger without a sensor", Needs(kFinger), {}, VC::ExcFail},
        {"a channel", Channel(), {}},
        {"a channel that can't be had", Channel(), {}, kNotAllowed, false},
        {"all", All({user, unblocking}), {kUnblockingPin, kUserPin}},
        {"the user's PIN before others", Any({user, unblocking}), {kUserPin}},
        {"a PIN before a finger", Any({unblocking, Needs(kFinger)}), {kUnblockingPin}},
        {"a finger or a key", Any({Needs(kFinger), Needs(kAdministrator)}), {}, VC::ExcFail},
        {"a PIN or nothing", Any({user, Always()}), {}},
        {"a PIN or a channel", Any({user, Channel()}), {}},
        {"a PIN without the channel", Any({user, Channel()}), {kUserPin}, "", false},
        {"alternatives within others", Any({user, All({user, user})}), {}, kNotAllowed},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // All cases share the same keys, so the entries of the case before must go first.
        m_keys.entered.clear();
        m_authentication.hasChannel = c.hasChannel;
        EXPECT_EQ(Authenticate(c.condition), c.failure);
        EXPECT_EQ(m_keys.entered, c.entered);
    }
}

TEST_F(UserAuthenticationTest, KeepsTheSessionPinOfTheReader) {
    const ByteVector kSessionPin("0102030405060708");
    const ByteVector kNone("0000000000000000");
    // The cases build on each other: the second expects the session PIN that the first one left
    // behind, and the third expects it to be gone because another PIN was asked for.
    const struct {
        const char* name;
        ByteVector pin;
        ByteVector answer;
        ByteVector kept;
        std::size_t reports;
    } cases[] = {
        {"given", kUserPin, kSessionPin, kSessionPin, 1},
        {"not given this time", kUserPin, kNone, kSessionPin, 1},
        {"not given for another PIN", kUnblockingPin, kNone, ByteVector(), 1},
        {"unknown to the card", kUserPin, ByteVector(), ByteVector(), 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        m_keys.sessionPin = c.answer;
        m_authentication.reported.clear();
        EXPECT_EQ(Authenticate(Needs(c.pin)), "");
        EXPECT_EQ(m_authentication.getSessionPin(), c.kept);
        // Builds a list of that many copies of the kept PIN. One report of an empty PIN thus
        // differs from no report, which is what 0 copies stand for.
        EXPECT_EQ(m_authentication.reported, std::vector<ByteVector>(c.reports, c.kept));
    }
}

TEST_F(UserAuthenticationTest, AsksOnceWhateverFails) {
    const auto pin = m_opened.getAuth(0, kUserPin);
    // This error doesn't come from the card, so the PIN must not count as used afterwards; the
    // card's own refusal below does count.
    m_keys.onEntry = [] { throw std::runtime_error("Not PC/SC PIN pad reader"); };
    EXPECT_THROW(Authenticate(Needs(kUserPin)), std::runtime_error);
    EXPECT_FALSE(pin->isUsed());
    m_keys.onEntry = [] { throw SCU::IsoException(0x63C2, "IsoException"); };
    EXPECT_EQ(Authenticate(Needs(kUserPin)), "IsoException");
    EXPECT_TRUE(pin->isUsed());
    // Two requests gave two entries, so neither failure led to a second attempt.
    EXPECT_EQ(m_keys.entered.size(), 2u);

    // The reader must be used but has no keys, and the fixture has switched dialogs off, so there
    // is no way left to ask.
    m_keys.areThere = false;
    m_keys.areRequired = true;
    EXPECT_EQ(Authenticate(Needs(kUserPin)), VC::ExcCancelledByUser);
}

TEST_F(UserAuthenticationTest, AsksOnceForPinsThatProtectEachOther) {
    m_opened.registerSecurityHandler(&m_authentication);
    // Entering either PIN asks for the other: AD01 asks for AD00, which asks for AD01 again. That
    // last request must not lead to another entry, or the calls would never end.
    m_keys.onEntry = [&] {
        const bool isUsers = m_keys.entered.back() == kUserPin;
        m_opened.establishSC(0, Needs(isUsers ? kUnblockingPin : kUserPin), false);
    };
    const IAS::CTransaction transaction(m_opened);
    m_opened.establishSC(0, Needs(kUserPin), false);
    EXPECT_EQ(m_keys.entered, (std::vector{kUserPin, kUnblockingPin}));
}

TEST_F(UserAuthenticationTest, TellsWhyItWasCancelled) {
    m_keys.onEntry = [&] {
        // Without the cancellation this exception would be reported as "IsoException", as in
        // AsksOnceWhateverFails; the reason given to cancel() takes precedence.
        m_authentication.cancel(User::SessionEnded);
        throw SCU::IsoException(0x6401, "IsoException");
    };
    EXPECT_EQ(Authenticate(Needs(kUserPin)), VC::ExcEndOfSession);
    // Cancelling beforehand fails even a condition that needs nothing, and the newer reason
    // replaces the one from the entry above.
    m_authentication.cancel(User::CardRemoved);
    EXPECT_EQ(Authenticate(Always()), VC::ExcCardRemoved);
}
