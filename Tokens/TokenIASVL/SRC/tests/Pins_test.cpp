// Users, their PINs, and what programs are told of them.
#include "CardProgram.h"
#include "OthersConnection.h"
#include "TappedCard.h"
#include "TokenModule/extensions.h"
#include "TokenModule/token_module.h"

#include <atomic>
#include <chrono>
#include <cstring>
#include <optional>
#include <thread>

using test::Bytes;
using test::CardInformation;

namespace {

// C_InitToken takes exactly 32 bytes padded with blanks and no terminating zero, so the blanks at
// the end are part of the value. A shorter literal would make the library read past it.
const std::string kLabel = "A new label                     ";

// An empty string becomes a null pointer, which together with length 0 is how Cryptoki is told
// that no PIN is passed. The cast is there because its functions take pointers to non-const. The
// result points into the string and lasts no longer than that does.
CK_BYTE* Text(const std::string& text) {
    return text.empty() ? nullptr : reinterpret_cast<CK_BYTE*>(const_cast<char*>(text.c_str()));
}

// Refuses one command that writes to the card, counted from 0. A lasting failure goes on with all
// commands.
class WriteFailure : public test::Handshake {
public:
    // With n = 2 the counter goes 2, 1, 0 as writes come by: the first two pass, the third is
    // refused and leaves -1, which is what HasHappened looks for.
    explicit WriteFailure(int n, bool isLasting = false) : m_left(n), m_isLasting(isLasting) {}
    bool HasHappened() const { return m_left < 0; }

    void Reset() override {}
    std::optional<test::FileCard::Answer> Execute(const test::FileCard::Command& command) override {
        // 0x24, which a test further down calls kChange, isn't among these. A user's change of his
        // PIN therefore gets through, and what is refused is the writing that follows it.
        // Unblocking with 0x2c does count as a write.
        const Bytes writes = {0x2c, 0xd6, 0xd7, 0xda, 0xdb, 0xe0, 0xe4};
        const bool isWrite = std::count(writes.begin(), writes.end(), command.ins) != 0;
        // The order matters: the counter is touched for writes alone, and no longer once it is
        // below zero, so it stays at -1 and HasHappened stays true. From then on nothing is
        // refused, or everything if the failure is lasting, reads included.
        const bool isRefused = HasHappened() ? m_isLasting : isWrite && m_left-- == 0;
        return isRefused ? std::optional(test::FileCard::Answer{0x6581}) : std::nullopt;
    }

private:
    std::atomic<int> m_left;
    const bool m_isLasting;
};

// The constructor puts in a card but doesn't start the library. Tests do that themselves, so that
// they can alter the card or add a handshake before the library first sees it.
class PinsTest : public test::CardProgramTest {
protected:
    explicit PinsTest(const CardInformation& information = {})
        : CardProgramTest(IssuedCard(information)) {}

    // Hands back the library's answer, so that refusals can be expected too. With
    // CKU_CONTEXT_SPECIFIC it needs a signature that has been begun in the same session.
    CK_RV LogIn(CK_SESSION_HANDLE session, const std::string& pin,
                CK_USER_TYPE user = CKU_USER) const {
        return m_library->C_Login(session, user, Text(pin), pin.size());
    }
    // Needs the administrator's login, as Cryptoki lets nobody else set a PIN without the old one.
    CK_RV InitPin(CK_SESSION_HANDLE session, const std::string& pin) const {
        return m_library->C_InitPIN(session, Text(pin), pin.size());
    }
    CK_RV ChangePin(CK_SESSION_HANDLE session, const std::string& before,
                    const std::string& after) const {
        return m_library->C_SetPIN(session, Text(before), before.size(), Text(after), after.size());
    }
    // Takes the administrator's PIN itself and needs no login. Cryptoki refuses it while sessions
    // are open on the slot, which is why tests close them all before they call this.
    CK_RV InitToken(const std::string& pin = kAdministratorPin) const {
        return m_library->C_InitToken(1, Text(pin), pin.size(), Text(kLabel));
    }
    // Nobody may be logged in before, since all sessions of a program share one login, and nobody
    // is afterwards. If the administrator's login fails, ASSERT_EQ leaves just this helper, and
    // the calling test goes on.
    void GiveUserPin(CK_SESSION_HANDLE session, const std::string& pin) const {
        ASSERT_EQ(LogIn(session, kAdministratorPin, CKU_SO), CKR_OK);
        EXPECT_EQ(InitPin(session, pin), CKR_OK);
        EXPECT_EQ(m_library->C_Logout(session), CKR_OK);
    }

    CK_TOKEN_INFO Info(CK_SLOT_ID slot = 1) const {
        CK_TOKEN_INFO info;
        EXPECT_EQ(m_library->C_GetTokenInfo(slot, &info), CKR_OK);
        return info;
    }
    // The mask lets tests compare for equality whatever else the token reports.
    // CKF_USER_PIN_COUNT_LOW is not in it, so a first wrong PIN changes nothing here.
    CK_FLAGS Flags() const {
        return Info().flags & (CKF_USER_PIN_FINAL_TRY | CKF_USER_PIN_LOCKED |
                               CKF_USER_PIN_TO_BE_CHANGED | CKF_USER_PIN_INITIALIZED);
    }

    // How often the card had to compare a PIN, and how often it was wrong.
    int Verifications(const std::string& answer = "") const {
        const std::vector<std::string> log = m_inserted->Log();
        // The log has commands in hexadecimal, so the header takes characters 0 to 7. A blank at 8
        // means that no PIN followed: "00200001 " merely asks for the state and isn't counted. The
        // answer is matched from its start: "63" finds wrong PINs, and an empty string finds them
        // all.
        return static_cast<int>(std::count_if(log.begin(), log.end(), [&](const auto& command) {
            return command.substr(0, 4) == "0020" && command.substr(8, 1) != " " &&
                   command.find("-> " + answer) != std::string::npos;
        }));
    }

    // Gives the first error of the two steps. There is no login in between, so for a key that
    // wants its PIN each time this succeeds only with what the card or the library already has.
    // The buffer has room for 4096-bit RSA, as CKR_BUFFER_TOO_SMALL would leave the signature open
    // in the session.
    CK_RV TrySign(CK_SESSION_HANDLE session, CK_OBJECT_HANDLE key) const {
        CK_MECHANISM mechanism = {CKM_SHA256_RSA_PKCS, nullptr, 0};
        Bytes data = {1, 2, 3}, signature(512);
        CK_ULONG length = signature.size();
        const CK_RV rv = m_library->C_SignInit(session, &mechanism, key);
        return rv != CKR_OK ? rv
                            : m_library->C_Sign(session, data.data(), data.size(), signature.data(),
                                                &length);
    }
};

struct IssuedUnchanged : PinsTest {
    // TEST_F makes its fixtures without arguments, hence the default here and a type of its own
    // for the read-only card.
    explicit IssuedUnchanged(bool isReadOnly = false) : PinsTest(Kind(isReadOnly)) {}
    // Static, because it is called for the base class's argument, when there is no object yet. The
    // other fixtures do the same.
    static CardInformation Kind(bool isReadOnly) {
        CardInformation information;
        information.hasChangedPin = false;
        information.isReadOnly = isReadOnly;
        return information;
    }
};
struct ReadOnlyUnchanged : IssuedUnchanged {
    ReadOnlyUnchanged() : IssuedUnchanged(true) {}
};

// Nothing but its lists tells what others have changed on such a card.
struct Unmarked : PinsTest {
    Unmarked() : PinsTest(Kind()) {}
    static CardInformation Kind() {
        CardInformation information;
        information.lastUpdate = CardInformation::LastUpdate::Impossible;
        return information;
    }
};

} // namespace

// What the card told before says nothing of other computers.
TEST_F(PinsTest, TheCardCanBeLockedAndUnlockedElsewhere) {
    m_library.Start();
    const test::Session session(m_library);
    // Writes to the card behind the library's back. The PIN stays the same, and just the number of
    // tries left changes.
    const auto setTries = [this](int tries) {
        m_card->SetPin(test::IasCard::kPin, kPin, kAdministratorPin, tries);
    };
    // Asked for first, so that the library has an earlier state that the next step makes outdated.
    EXPECT_EQ(Flags(), CKF_USER_PIN_INITIALIZED);
    setTries(0);
    EXPECT_EQ(LogIn(session, kPin), CKR_PIN_LOCKED);
    EXPECT_EQ(Flags(), CKF_USER_PIN_INITIALIZED | CKF_USER_PIN_LOCKED);
    // The library has just reported the PIN as locked, and must still ask the card again instead
    // of relying on that.
    setTries(3);
    EXPECT_EQ(LogIn(session, kPin), CKR_OK);
}

// The card starts with three tries. Two wrong PINs leave 2 and then 1, which is the final try; the
// right one brings back 3. The loop then uses up all three, and its third answer is already
// CKR_PIN_LOCKED, not CKR_PIN_INCORRECT.
TEST_F(PinsTest, TriesAreCountedUntilTheAdministratorHelps) {
    m_library.Start();
    const test::Session session(m_library);
    EXPECT_EQ(LogIn(session, "9999"), CKR_PIN_INCORRECT);
    EXPECT_EQ(Flags(), CKF_USER_PIN_INITIALIZED);
    EXPECT_EQ(LogIn(session, "9999"), CKR_PIN_INCORRECT);
    EXPECT_EQ(Flags(), CKF_USER_PIN_INITIALIZED | CKF_USER_PIN_FINAL_TRY);
    EXPECT_EQ(LogIn(session, kPin), CKR_OK);
    EXPECT_EQ(Flags(), CKF_USER_PIN_INITIALIZED);
    EXPECT_EQ(m_library->C_Logout(session), CKR_OK);

    for (const CK_RV rv : {CKR_PIN_INCORRECT, CKR_PIN_INCORRECT, CKR_PIN_LOCKED})
        EXPECT_EQ(LogIn(session, "9999"), rv);
    EXPECT_EQ(Flags(), CKF_USER_PIN_INITIALIZED | CKF_USER_PIN_LOCKED);
    // From here the log shows whether a locked PIN is refused without sending it. The right PIN is
    // used, so that the refusal can't come from a comparison.
    m_inserted->ClearLog();
    EXPECT_EQ(LogIn(session, kPin), CKR_PIN_LOCKED);
    EXPECT_EQ(ChangePin(session, kPin, "2468"), CKR_PIN_LOCKED);
    EXPECT_EQ(Verifications(), 0);

    EXPECT_EQ(LogIn(session, kAdministratorPin, CKU_SO), CKR_OK);
    // Three digits are too few and nine too many for a new PIN. Neither refusal may end the
    // administrator's login, or the next call would fail.
    EXPECT_EQ(InitPin(session, "123"), CKR_PIN_LEN_RANGE);
    EXPECT_EQ(InitPin(session, "123456789"), CKR_PIN_LEN_RANGE);
    EXPECT_EQ(InitPin(session, "2468"), CKR_OK);
    EXPECT_EQ(m_library->C_Logout(session), CKR_OK);
    EXPECT_EQ(LogIn(session, "2468"), CKR_OK);
    EXPECT_EQ(ChangePin(session, "9999", "1357"), CKR_PIN_INCORRECT);
    EXPECT_EQ(ChangePin(session, "2468", "1357"), CKR_OK);
    // The user logged in with 2468, which is no longer valid. His login has to outlast his own
    // change, and the key has to work without another one.
    EXPECT_EQ(TrySign(session, session.Find(CKO_PRIVATE_KEY, "RSA key")), CKR_OK);
    EXPECT_EQ(m_library->C_Logout(session), CKR_OK);
    EXPECT_EQ(LogIn(session, "1357"), CKR_OK);
}

// As somebody types them who thinks that he is in another window.
TEST_F(PinsTest, WhatCannotBeRightCostsNoTry) {
    m_library.Start();
    const test::Session session(m_library);
    m_inserted->ClearLog();
    // Letters, too few digits and too many. The answer is CKR_PIN_INCORRECT and not
    // CKR_PIN_LEN_RANGE, as it is about a PIN that should exist already, not about a new one.
    for (const std::string pin : {"abcd", "12", "1234567890123"}) {
        EXPECT_EQ(LogIn(session, pin), CKR_PIN_INCORRECT) << pin;
        EXPECT_EQ(ChangePin(session, pin, "2468"), CKR_PIN_INCORRECT) << pin;
    }
    EXPECT_EQ(LogIn(session, "abcdefgh", CKU_SO), CKR_PIN_INCORRECT);
    m_library->C_CloseAllSessions(1);
    EXPECT_EQ(InitToken("123456789"), CKR_PIN_INCORRECT);
    EXPECT_EQ(Verifications(), 0);
    // Changing (24) and unblocking (2c) can carry a PIN as well and so could cost a try, but
    // Verifications counts only 0020. Characters 2 and 3 are the instruction.
    for (const std::string& command : m_inserted->Log())
        EXPECT_TRUE(command.substr(2, 2) != "24" && command.substr(2, 2) != "2c") << command;
}

TEST_F(PinsTest, ANewTokenHasNoObjectsAndNoUserPin) {
    m_library.Start();
    EXPECT_EQ(InitToken("99999999"), CKR_PIN_INCORRECT);
    EXPECT_EQ(InitToken(), CKR_OK);
    const CK_TOKEN_INFO info = Info();
    // The label has no terminating zero, so all of its 32 bytes are compared, blanks included.
    EXPECT_EQ(std::memcmp(info.label, kLabel.data(), sizeof info.label), 0);
    EXPECT_EQ(Flags(), 0U);

    const test::Session session(m_library);
    EXPECT_EQ(LogIn(session, kPin), CKR_USER_PIN_NOT_INITIALIZED);
    GiveUserPin(session, "2468");
    EXPECT_EQ(LogIn(session, "2468"), CKR_OK);
    // Looked for after the login, since private objects are hidden before it and finding none
    // would prove nothing.
    for (const char* const label : {"RSA key", "EC key"})
        EXPECT_EQ(session.Find(CKO_PRIVATE_KEY, label), 0U);
    EXPECT_EQ(session.Find(CKO_CERTIFICATE, "RSA key certificate"), 0U);
    EXPECT_EQ(session.Find(CKO_DATA, "Private data"), 0U);
}

// Wherever that fails, the user isn't left with a PIN that nobody knows, and it can be repeated.
TEST_F(PinsTest, ANewTokenCanBeTriedAgain) {
    m_library.Start();
    bool hasFailed = true;
    int refused = 0;
    // The steps grow with n: 0, 1, 2, 3, 4, 6, 8, 11, 14, 18 and so on. The first writes are thus
    // tried one by one and later ones are sampled. It ends when n is more than the writes that
    // InitToken makes, so that nothing was refused.
    for (int n = 0; hasFailed; n += 1 + n / 4) {
        const auto failure = std::make_shared<WriteFailure>(n);
        // Each round needs a fresh card, as the last one was left half or wholly initialised. The
        // handshake is added before the card goes in, so that it counts from the library's first
        // command.
        m_card = IssuedCard();
        m_card->AddHandshake(failure);
        Pull();
        Insert();
        CK_TOKEN_INFO info;
        // The library notices a new card only after a while, and until then InitToken would fail
        // for the wrong reason.
        while (m_library->C_GetTokenInfo(1, &info) != CKR_OK)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        const CK_RV rv = InitToken();
        // Read before anything else is sent. The login and the second InitToken below also send
        // commands, and a write among them could set off a failure that InitToken never met.
        hasFailed = failure->HasHappened();
        refused += rv != CKR_OK;
        // This goes one way only: a refused write may still end in CKR_OK, but without one nothing
        // else is accepted.
        EXPECT_TRUE(hasFailed || rv == CKR_OK);
        const test::Session session(m_library);
        const CK_RV login = LogIn(session, kPin);
        // Three ends are allowed: no user PIN, a locked one, or, if InitToken reported an error,
        // the old PIN still in force. CKR_PIN_INCORRECT would mean a PIN that the user was never
        // told.
        const bool isUnset = login == CKR_USER_PIN_NOT_INITIALIZED || login == CKR_PIN_LOCKED;
        EXPECT_TRUE(isUnset || (rv != CKR_OK && login == CKR_OK))
            << "write " << n << ": " << rv << ", " << login;
        m_library->C_CloseAllSessions(1);
        // The failure isn't a lasting one, so the second attempt meets a card that works again.
        EXPECT_TRUE(!hasFailed || InitToken() == CKR_OK) << "write " << n;
    }
    // Guards the loop itself: if no refusal ever reached the caller, the rounds would have shown
    // little.
    EXPECT_GT(refused, 0);
}

// ---- Remembered PINs ----

// Another process has logged in, and uses its key again each time when told.
TEST_F(PinsTest, OtherProgramsLoseNoTries) {
    // The child starts the library for itself. It signs and reports once unasked, then once for
    // each time it is told, so Tell and Next have to alternate strictly or the answers would
    // belong to earlier questions.
    test::ChildProcess other([this](const test::ChildProcess::Parent& parent) {
        m_library.Start();
        const test::Session session(m_library);
        session.LogIn(kPin);
        const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "RSA key");
        for (;;) {
            parent.Report(TrySign(session, key) == CKR_OK ? 'y' : 'n');
            parent.Wait();
        }
        return 0;
    });
    const auto otherSigns = [&] {
        other.Tell();
        return other.Next() == 'y';
    };
    // Waits until the other process has logged in and signed, so that the change below meets a PIN
    // that it already uses.
    ASSERT_EQ(other.Next(), 'y');
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    EXPECT_EQ(ChangePin(session, kPin, "2468"), CKR_OK);
    EXPECT_EQ(m_library->C_Logout(session), CKR_OK);
    // The other program was only ever given the old PIN. It must go on signing after the user has
    // changed it here, and must not send the old one to the card.
    EXPECT_TRUE(otherSigns());

    // This time the administrator chose the PIN, so the other program's login may not carry over
    // to it.
    GiveUserPin(session, "1357");
    EXPECT_FALSE(otherSigns());
    m_library->C_CloseAllSessions(1);
    // The log has not been cleared since the start, so this covers both changes: no program has
    // sent a PIN that the card called wrong.
    EXPECT_EQ(Verifications("63"), 0);
    EXPECT_EQ(InitToken(), CKR_OK);
    m_inserted->ClearLog();
    EXPECT_FALSE(otherSigns());
    EXPECT_EQ(Verifications(), 0);
}

// Of a PIN that the card's record doesn't let anybody change.
TEST_F(PinsTest, ARefusedChangeForgetsNothing) {
    m_library.Start();
    const test::Session session(m_library);
    EXPECT_EQ(LogIn(session, kAdministratorPin, CKU_SO), CKR_OK);
    EXPECT_EQ(ChangePin(session, kAdministratorPin, "87654321"), CKR_FUNCTION_FAILED);
    // Works only if the administrator's login has outlasted the refused change.
    EXPECT_EQ(InitPin(session, "2468"), CKR_OK);
}

// Somebody whom this system doesn't hear of has changed the PIN, and left one try, then none.
TEST_F(PinsTest, TheLastTryIsTheUsersOwn) {
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "RSA key");
    // The library still has the old PIN. Sending it with one try left would lock the card without
    // the user having typed anything, so it must find out how many are left before it sends a PIN
    // on its own.
    for (const int tries : {1, 0}) {
        m_card->SetPin(test::IasCard::kPin, "2468", kAdministratorPin, tries);
        m_inserted->ClearLog();
        EXPECT_NE(TrySign(session, key), CKR_OK);
        EXPECT_EQ(Verifications(), 0) << tries;
    }
}

namespace {

// Two applications, in slots 1 and 2, that are opened by the same PIN.
struct CommonPin : PinsTest {
    CommonPin() : PinsTest(Kind()) {}
    static CardInformation Kind() {
        CardInformation information;
        information.hasSecondApplication = information.hasCommonPin = true;
        return information;
    }
};

} // namespace

TEST_F(CommonPin, IsForgottenForAllApplications) {
    m_library.Start();
    const test::Session first(m_library, 1), second(m_library, 2);
    first.LogIn(kPin);
    second.LogIn(kPin);
    const CK_OBJECT_HANDLE key = second.Find(CKO_PRIVATE_KEY, "Second RSA key");
    // Without this, a key that wasn't found would make the failing signature below pass for the
    // wrong reason.
    EXPECT_NE(key, 0U);
    // Changed through the first slot, yet what is remembered for the second must go too. It would
    // otherwise be sent there and cost a try.
    EXPECT_EQ(ChangePin(first, kPin, "2468"), CKR_OK);
    EXPECT_EQ(m_library->C_Logout(first), CKR_OK);
    m_inserted->ClearLog();
    EXPECT_NE(TrySign(second, key), CKR_OK); // there is nobody to be asked
    EXPECT_EQ(Verifications(), 0);
}

// Somebody whom this system doesn't hear of has changed it.
TEST_F(CommonPin, CostsOneTryForAllApplications) {
    m_library.Start();
    const test::Session first(m_library, 1), second(m_library, 2);
    first.LogIn(kPin);
    second.LogIn(kPin);
    const CK_OBJECT_HANDLE key = first.Find(CKO_PRIVATE_KEY, "RSA key");
    const CK_OBJECT_HANDLE otherKey = second.Find(CKO_PRIVATE_KEY, "Second RSA key");
    m_card->SetPin(test::IasCard::kPin, "2468", kAdministratorPin);
    m_inserted->ClearLog();
    EXPECT_NE(TrySign(first, key), CKR_OK);
    EXPECT_NE(TrySign(second, otherKey), CKR_OK);
    // The first signature may find out with one try that the old PIN is wrong. The second
    // application has the same PIN remembered and must learn from that instead of spending another
    // try.
    EXPECT_EQ(Verifications(), 1);
}

// ---- PINs for one signature ----

namespace {

struct EachTime : PinsTest {
    EachTime() : PinsTest(Kind()) {}
    static CardInformation Kind() {
        CardInformation information;
        information.asksEachTime = information.hasSignaturePin = true;
        return information;
    }

    struct Key {
        const char* label;
        const char* pin;
    };
    // The first key is opened by the user's PIN, the second by a PIN of its own, which the user's
    // login doesn't cover.
    static constexpr Key kKeys[] = {{"RSA key", "1234"}, {"Signature key", "567890"}};
};

struct EachTimeWithHiddenKeys : PinsTest {
    EachTimeWithHiddenKeys() : PinsTest(Kind()) {}
    static CardInformation Kind() {
        CardInformation information;
        information.asksEachTime = information.hidesPublicHalves = true;
        return information;
    }
};

struct EachTimeInTwo : PinsTest {
    EachTimeInTwo() : PinsTest(Kind()) {}
    static CardInformation Kind() {
        CardInformation information;
        information.asksEachTime = information.hasSecondApplication = true;
        return information;
    }
};

} // namespace

TEST_F(EachTime, ASignatureTakesItsOwnLogin) {
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    // The user is logged in, but no signature has been begun that this PIN could be for.
    EXPECT_EQ(LogIn(session, kPin, CKU_CONTEXT_SPECIFIC), CKR_OPERATION_NOT_INITIALIZED);
    for (const Key& each : kKeys) {
        SCOPED_TRACE(each.label);
        const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, each.label);
        ASSERT_NE(key, 0U);
        for (const CK_ATTRIBUTE_TYPE type : {CKA_ALWAYS_AUTHENTICATE, CKA_VC})
            EXPECT_EQ(session.Read(key, type), Bytes{CK_TRUE});
        for (CK_MECHANISM_TYPE type : {CKM_RSA_PKCS, CKM_SHA256_RSA_PKCS}) {
            CK_MECHANISM mechanism = {type, nullptr, 0};
            Bytes data = {1, 2, 3}, signature(512);
            CK_ULONG length = signature.size();
            EXPECT_EQ(m_library->C_SignInit(session, &mechanism, key), CKR_OK);
            // A wrong PIN must not end the signature: the right one is accepted next without
            // another C_SignInit.
            EXPECT_EQ(LogIn(session, "999999", CKU_CONTEXT_SPECIFIC), CKR_PIN_INCORRECT);
            EXPECT_EQ(LogIn(session, each.pin, CKU_CONTEXT_SPECIFIC), CKR_OK);
            EXPECT_EQ(
                m_library->C_Sign(session, data.data(), data.size(), signature.data(), &length),
                CKR_OK);
        }
        // What he entered before doesn't do.
        m_inserted->ClearLog();
        // Begins a new signature without a login for it. The user's PIN has been given to the
        // library, but must not be sent for him here, which the empty log shows.
        EXPECT_NE(TrySign(session, key), CKR_OK);
        EXPECT_EQ(Verifications(), 0);
    }
    // The user is the same as before.
    EXPECT_EQ(m_library->C_Logout(session), CKR_OK);
    EXPECT_EQ(LogIn(session, kPin), CKR_OK);
}

TEST_F(EachTime, AnotherProgramsLoginIsNotForOurSignature) {
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    // Uses up what the login itself left on the card, so that below only the other program's PIN
    // could open the key.
    EXPECT_EQ(TrySign(session, session.Find(CKO_PRIVATE_KEY, "RSA key")), CKR_OK);
    const struct {
        Key key;
        std::string reference, verification;
    } cases[] = {{kKeys[0], "01", "0431323334"}, {kKeys[1], "04", "06353637383930"}};
    for (const auto& [wanted, reference, verification] : cases) {
        SCOPED_TRACE(wanted.label);
        const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, wanted.label);
        // Goes straight to the card, past the library, as a command of another program would.
        const auto send = [&](const std::string& command) {
            return m_card->Process(test::FromHex(command));
        };
        send("00a4080c025015");
        ASSERT_EQ(send("002000" + reference + verification), (Bytes{0x90, 0}));
        EXPECT_NE(TrySign(session, key), CKR_OK);
        // Without a PIN the command only asks, and 9000 means that it is still verified. Our
        // refused signature must leave the other program's PIN unused; the message is what a
        // failure would mean.
        EXPECT_EQ(send("002000" + reference), (Bytes{0x90, 0})) << "it is used up";

        // What ours was for is done, though another one has used it up.
        CK_MECHANISM mechanism = {CKM_SHA256_RSA_PKCS, nullptr, 0};
        Bytes data = {1, 2, 3}, signature(512);
        CK_ULONG length = signature.size();
        EXPECT_EQ(m_library->C_SignInit(session, &mechanism, key), CKR_OK);
        EXPECT_EQ(LogIn(session, wanted.pin, CKU_CONTEXT_SPECIFIC), CKR_OK);
        // Takes back the verification between our login and our signature. C_Sign must still
        // succeed, so the library has to keep the PIN until the signature is done and present it
        // again if need be.
        send("0020ff" + reference);
        EXPECT_EQ(m_library->C_Sign(session, data.data(), data.size(), signature.data(), &length),
                  CKR_OK);
    }
}

// Its record wants the PIN each time, but the card doesn't.
TEST_F(EachTime, ALoginLastsAsLongAsTheCardKnowsThePin) {
    // Puts in a key that the card opens with the user's PIN for as long as that is verified, while
    // the record still asks for it each time.
    m_card->AddKey(test::IasCard::kRsaKey, test::TestRsaKey(), test::IasCard::kPin);
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "RSA key");
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(TrySign(session, key), CKR_OK) << i;
    m_card->Process(test::FromHex("0020ff01")); // as others may do
    // Once the card has forgotten the PIN, the record counts again: the library may not send the
    // remembered one for this key.
    EXPECT_NE(TrySign(session, key), CKR_OK);
}

TEST_F(EachTimeWithHiddenKeys, ASignatureLeavesNoPinForOthers) {
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "RSA key");
    // The reset takes away what the login left on the card, so the signature can't rest on that.
    test::OthersConnection(SCARD_SHARE_SHARED).ResetCard();
    EXPECT_EQ(TrySign(session, key), CKR_OK);
    // Asks without a PIN. 63c3 says that it isn't verified and that three tries are left, so after
    // the signature no other program can use the key with it.
    EXPECT_EQ(m_card->Process(test::FromHex("00200001")), (Bytes{0x63, 0xc3}));
}

TEST_F(EachTime, TheSignaturePinIsForNoOtherKey) {
    m_library.Start();
    // Two sessions, because each can have one signature begun at a time, and the second must sign
    // while the first one's is still open.
    const test::Session session(m_library), other(m_library);
    session.LogIn(kPin);
    CK_MECHANISM mechanism = {CKM_SHA256_RSA_PKCS, nullptr, 0};
    const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "Signature key");
    const CK_OBJECT_HANDLE usersKey = session.Find(CKO_PRIVATE_KEY, "RSA key");
    EXPECT_EQ(TrySign(other, usersKey), CKR_OK); // the login has just asked for the PIN
    EXPECT_EQ(m_library->C_SignInit(session, &mechanism, key), CKR_OK);
    EXPECT_EQ(LogIn(session, "567890", CKU_CONTEXT_SPECIFIC), CKR_OK);
    // The first signature of this session has used up the user's PIN, and the login just made is
    // for the other key's signature alone.
    EXPECT_NE(TrySign(other, usersKey), CKR_OK);
}

TEST_F(EachTimeInTwo, ALoginToOneIsNoneToTheOther) {
    m_library.Start();
    const test::Session first(m_library, 1), second(m_library, 2);
    first.LogIn(kPin);
    const CK_OBJECT_HANDLE key = first.Find(CKO_PRIVATE_KEY, "RSA key");
    EXPECT_EQ(TrySign(first, key), CKR_OK);
    second.LogIn("4321");
    // The signature before has used up the first login. This one could succeed only if the login
    // to the second application, with its different PIN, counted for the first as well.
    EXPECT_NE(TrySign(first, key), CKR_OK);
}

// ---- PINs that the user must change first ----

TEST_F(IssuedUnchanged, ThePinOpensNothing) {
    m_library.Start();
    const test::Session session(m_library);
    const CK_FLAGS initialized = CKF_USER_PIN_INITIALIZED;
    EXPECT_EQ(Flags(), initialized | CKF_USER_PIN_TO_BE_CHANGED);
    session.LogIn(kPin);
    // The login succeeds but shows no private key until the PIN is changed. After the change the
    // key has to be looked for again, in the same session and without a new login.
    EXPECT_EQ(session.Find(CKO_PRIVATE_KEY, "RSA key"), 0U);
    EXPECT_NE(session.Find(CKO_CERTIFICATE, "RSA key certificate"), 0U); // everybody's
    EXPECT_EQ(ChangePin(session, kPin, "2468"), CKR_OK);
    EXPECT_EQ(Flags(), initialized);
    EXPECT_EQ(TrySign(session, session.Find(CKO_PRIVATE_KEY, "RSA key")), CKR_OK);
}

TEST_F(IssuedUnchanged, ThePinMayBeShorterThanThoseThatUsersChoose) {
    // Two digits, which other tests see refused without asking the card. While the PIN is marked
    // as unchanged, its length says nothing and it must be sent.
    m_card->SetPin(test::IasCard::kPin, "12", kAdministratorPin);
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn("12");
    EXPECT_EQ(ChangePin(session, "12", "2468"), CKR_OK);
    EXPECT_EQ(m_library->C_Logout(session), CKR_OK);
    m_inserted->ClearLog();
    // Now that the user has chosen a PIN, the usual lengths hold again and "12" costs no try.
    EXPECT_EQ(LogIn(session, "12"), CKR_PIN_INCORRECT);
    EXPECT_EQ(Verifications(), 0);
}

TEST_F(Unmarked, AnotherProgramMayHaveGivenTheUserAShortPinAgain) {
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    EXPECT_EQ(m_library->C_Logout(session), CKR_OK);
    CardInformation unchanged = Kind();
    unchanged.hasChangedPin = false;
    // The second card is issued only for its list of PINs, which says that the PIN is unchanged.
    // With it in place the library must read the list again at the next login, or it would refuse
    // "12" as too short.
    m_card->AddFile(CardInformation::kAuthentication,
                    IssuedCard(unchanged)->File(CardInformation::kAuthentication));
    m_card->SetPin(test::IasCard::kPin, "12", kAdministratorPin);
    session.LogIn("12");
    EXPECT_EQ(ChangePin(session, "12", "2468"), CKR_OK);
}

// The user would lose tries with the old one.
TEST_F(IssuedUnchanged, ANewPinIsNewThoughTheCardFailsAfterwards) {
    // The first write and everything after it are refused. The change itself isn't in the list of
    // writes, so the card has the new PIN when it fails.
    const auto failure = std::make_shared<WriteFailure>(0, true);
    m_card->AddHandshake(failure);
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    EXPECT_EQ(ChangePin(session, kPin, "2468"), CKR_OK);
    // Shows that a write was really tried after the change, and that CKR_OK was given in spite of
    // its failure.
    EXPECT_TRUE(failure->HasHappened());
}

TEST_F(PinsTest, ANewPinIsNewThoughTheCardsAnswerIsLost) {
    // The card is taken out before it goes in again behind the tap, which sees each command before
    // the card does.
    m_inserted.reset();
    const auto tapped = std::make_shared<test::TappedCard>(m_card);
    m_inserted = std::make_unique<test::InsertedCard>(tapped);
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    // The first answer to a new PIN.
    const auto answer = [&](const Bytes& other, bool reachesCard = true) {
        // Shared, because the tap goes on living after this call has returned. The exchange lets
        // just the first command with a new PIN get the false answer; whatever the library sends
        // to find out the truth is answered by the card.
        const auto isOver = std::make_shared<std::atomic<bool>>(false);
        tapped->SetTap([=](test::CardType& card, const Bytes& command) {
            constexpr std::uint8_t kChange = 0x24;
            constexpr std::uint8_t kUnblock = 0x2c;
            const bool isNewPin = command[1] == kChange || command[1] == kUnblock;
            if (!isNewPin || isOver->exchange(true))
                return card.Process(command);
            if (reachesCard)
                card.Process(command);
            return other;
        });
    };
    // One byte is too short for an answer, which ends with two bytes of status, so the library
    // can't tell what happened.
    const Bytes lost = {0x90};
    const Bytes failed = {0x65, 0x81};
    // The command never reached the card, so the old PIN is still the right one and the change may
    // not be reported as done.
    answer(lost, false);
    EXPECT_NE(ChangePin(session, kPin, "2468"), CKR_OK);
    answer(lost);
    EXPECT_EQ(ChangePin(session, kPin, "2468"), CKR_OK);
    // Here the card reports a failure although it has taken the new PIN. The library must check
    // which PIN holds instead of believing the status.
    answer(failed);
    EXPECT_EQ(ChangePin(session, "2468", "1357"), CKR_OK);
    EXPECT_EQ(Flags(), CKF_USER_PIN_INITIALIZED);
    EXPECT_EQ(m_library->C_Logout(session), CKR_OK);
    // The same two answers when the administrator sets the PIN. It is 1357 before the loop,
    // becomes 2468 and then 1357 again, so it differs from the one before each time and the login
    // proves the change.
    for (const auto& [unblocked, pin] : {std::pair(lost, "2468"), {failed, "1357"}}) {
        answer(unblocked);
        GiveUserPin(session, pin);
        EXPECT_EQ(LogIn(session, pin), CKR_OK);
        EXPECT_EQ(m_library->C_Logout(session), CKR_OK);
    }
}

TEST_F(IssuedUnchanged, ThePinMayBeChangedByAnotherProgram) {
    test::ChildProcess other([this](const test::ChildProcess::Parent& parent) {
        // Waits before it starts the library, so that the first process has already logged in with
        // the unchanged PIN.
        parent.Wait();
        m_library.Start();
        return static_cast<int>(ChangePin(test::Session(m_library), kPin, "2468"));
    });
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    EXPECT_EQ(session.Find(CKO_PRIVATE_KEY, "RSA key"), 0U);
    other.Tell();
    // The child's exit code is its CK_RV, and CKR_OK is 0.
    EXPECT_EQ(other.Join(), 0);
    // This process has neither logged in again nor been given the new PIN, yet it must now see the
    // key and sign.
    EXPECT_EQ(TrySign(session, session.Find(CKO_PRIVATE_KEY, "RSA key")), CKR_OK);
}

TEST_F(ReadOnlyUnchanged, ThePinIsGoodWhereNoChangeCanBeNoted) {
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    // On such a card the mark could never be removed, so holding back the keys until a change
    // would lock the user out for good.
    EXPECT_EQ(TrySign(session, session.Find(CKO_PRIVATE_KEY, "RSA key")), CKR_OK);
    m_library->C_CloseAllSessions(1);
    m_inserted->ClearLog();
    EXPECT_EQ(InitToken(), CKR_TOKEN_WRITE_PROTECTED);
    // The refusal has to come before the administrator's PIN is sent.
    EXPECT_EQ(Verifications(), 0);
}

// ---- Parameters ----

namespace {

struct Parameters : PinsTest {
    // Starts the library at once, unlike the other fixtures, so these tests can't alter the card
    // beforehand.
    Parameters() : PinsTest(EachTime::Kind()) { m_library.Start(); }

    struct Answer {
        CK_RV rv;
        CK_ULONG length;
        Bytes value;
    };
    // Length 0 passes a null pointer and so asks for the size. The length that comes back is the
    // library's, while value keeps the size asked for.
    Answer Get(CK_ULONG id, CK_ULONG length) const {
        Bytes value(length);
        const CK_RV rv = m_getParam(1, id, &length, length != 0 ? value.data() : nullptr);
        return {rv, length, value};
    }
    CK_RV Set(CK_ULONG id, Bytes value) const {
        return m_setParam(1, id, value.size(), value.data());
    }
    // Gives the value in hexadecimal, or the error's number in decimal, so that a single
    // comparison covers both outcomes.
    std::string Read(CK_ULONG id) const {
        Answer answer = Get(id, 600);
        answer.value.resize(answer.rv == CKR_OK ? answer.length : 0);
        return answer.rv == CKR_OK ? test::ToHex(answer.value) : std::to_string(answer.rv);
    }

    // Opens the library by itself, because these two functions are looked up by name and not in
    // Cryptoki's list. It must be declared before the pointers, as members are initialised in this
    // order and they are found through it.
    const test::LoadedLibrary m_module{IAS_TOKEN_LIBRARY};
    decltype(TOK_GetParam)* const m_getParam =
        m_module.Find<decltype(TOK_GetParam)>("TOK_GetParam");
    decltype(TOK_SetParam)* const m_setParam =
        m_module.Find<decltype(TOK_SetParam)>("TOK_SetParam");
};

} // namespace

TEST_F(Parameters, FillBuffersOfAnyLength) {
    const struct {
        CK_ULONG id;
        CK_ULONG length;
        // The beginning of the value in hexadecimal: "0228" checks two bytes, "02000304" the first
        // four of 22.
        std::string start;
    } cases[] = {
        {5, 1, "00"},         {10, 1, "00"},        {11, 8, "0800000000000000"},
        {12, 11, "0000"},     {13, 552, "ff210f"},  {14, 4, "03000000"},
        {15, 4, "03000000"},  {53, 4, "03000000"},  {24, 2, "0228"},
        {31, 1, "01"},        {42, 22, "02000304"}, {43, 22, "02000308"},
        {52, 22, "02000306"}, {51, 2, "0100"},      {55, 1, "00"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.id);
        const Answer size = Get(each.id, 0);
        EXPECT_EQ(size.rv, CKR_OK);
        EXPECT_EQ(size.length, each.length);
        // For a single byte, one less would be 0, which asks for the size and is no buffer that is
        // too small.
        if (each.length > 1) {
            const Answer tooSmall = Get(each.id, each.length - 1);
            EXPECT_EQ(tooSmall.rv, CKR_BUFFER_TOO_SMALL);
            EXPECT_EQ(tooSmall.length, each.length);
            // The buffer was filled with zeros, and must still be so: nothing is written if not
            // everything fits.
            EXPECT_EQ(tooSmall.value, Bytes(each.length - 1));
        }
        const Answer whole = Get(each.id, each.length);
        EXPECT_EQ(whole.rv, CKR_OK);
        EXPECT_EQ(test::ToHex(whole.value).substr(0, each.start.size()), each.start);
        const Answer anyLength = Get(each.id, 9999);
        EXPECT_EQ(anyLength.rv, CKR_OK);
        EXPECT_EQ(anyLength.length, 9999U);
        EXPECT_EQ(Bytes(anyLength.value.begin(), anyLength.value.begin() + each.length),
                  whole.value);
    }
    for (const CK_ULONG id : {7, 60}) {
        EXPECT_EQ(Get(id, 10).rv, CKR_FUNCTION_NOT_SUPPORTED);
        EXPECT_EQ(Set(id, {1}), CKR_FUNCTION_NOT_SUPPORTED);
    }
}

TEST_F(Parameters, ChangeWhichPinIsUsed) {
    const test::Session session(m_library);
    // Value 1 makes CKU_USER mean the signature PIN, 0 the user's own again. It is read back as
    // the second of two bytes.
    EXPECT_EQ(Set(51, {1}), CKR_OK);
    EXPECT_EQ(Read(51), "0101");
    EXPECT_EQ(LogIn(session, "999999"), CKR_PIN_INCORRECT);
    // The tries left, lowest byte first, now of the chosen PIN: 3 before the wrong one, 2 after
    // it.
    EXPECT_EQ(Read(14), "02000000");
    EXPECT_EQ(LogIn(session, "567890"), CKR_OK);
    EXPECT_EQ(Set(51, {0}), CKR_OK);
    EXPECT_EQ(Read(51), "0100");
    EXPECT_EQ(Set(51, {}), CKR_ARGUMENTS_BAD);
}

TEST_F(Parameters, DemandANewPin) {
    const test::Session session(m_library);
    session.LogIn(kPin);
    // The value is one byte, and two are refused instead of taking the first.
    EXPECT_EQ(Set(5, {1, 1}), CKR_DATA_LEN_RANGE);
    EXPECT_EQ(Set(5, {0}), CKR_OK);
    EXPECT_EQ(Read(5), "00");
    EXPECT_EQ(Set(5, {1}), CKR_OK);
    EXPECT_EQ(Read(5), "01");
    EXPECT_EQ(ChangePin(session, kPin, "2468"), CKR_OK);
    // The change that was demanded has been made, so the demand is gone without anybody setting it
    // back.
    EXPECT_EQ(Read(5), "00");
}

TEST_F(Parameters, ReadFiles) {
    // The first byte tells how the rest is meant: 00 and 01 go with a path, 02 with an applet's
    // name. Nothing at all, or 03, is refused before the card is asked.
    const auto select = [&](const std::string& data) { return Set(46, test::FromHex(data)); };
    const std::string notInitialized = std::to_string(CKR_OPERATION_NOT_INITIALIZED);
    EXPECT_EQ(Read(45), notInitialized);
    EXPECT_EQ(Set(47, {}), CKR_OPERATION_NOT_INITIALIZED);
    EXPECT_EQ(select(""), CKR_ARGUMENTS_BAD);
    EXPECT_EQ(select("03 5015"), CKR_ARGUMENTS_BAD);
    EXPECT_EQ(select("00 3f005015b101"), CKR_OK);
    // Parameter 45 gives the result of the last step: after selecting, the card's description of
    // the file, and after 47, its content.
    EXPECT_EQ(Read(45).substr(0, 2), "62");
    EXPECT_EQ(Set(47, {}), CKR_OK);
    EXPECT_EQ(Read(45), "00112233");
    EXPECT_EQ(select("00 3f0050157777"), CKR_FUNCTION_FAILED);
    // The card's status can be read where the call itself only says that it failed.
    EXPECT_EQ(Read(45), "6a82");
    const test::Session session(m_library);
    session.LogIn(kPin);
    for (const std::string& folder :
         {std::string("00"), std::string("01 3f005015"), "02" + test::IasCard::Applet()}) {
        SCOPED_TRACE(folder);
        EXPECT_EQ(select(folder), CKR_OK);
        EXPECT_EQ(Read(45).substr(0, 2), "62");
    }
    const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "RSA key");
    // Signing selects other things on the card, so what was selected before no longer counts and
    // both parameters must say so.
    EXPECT_FALSE(session.Sign({CKM_SHA256_RSA_PKCS, nullptr, 0}, key, {1}).empty());
    EXPECT_EQ(Set(47, {}), CKR_OPERATION_NOT_INITIALIZED);
    EXPECT_EQ(Read(45), notInitialized);
    // With a path, 47 selects and reads in one step and needs no selection before it.
    EXPECT_EQ(Set(47, test::FromHex("3f005015b101")), CKR_OK);
    EXPECT_EQ(Read(45), "00112233");
}
