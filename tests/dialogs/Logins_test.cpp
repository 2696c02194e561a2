// Programs that leave it to the module to ask the user for his PIN.
#include "PaceHandshake.h"
#include "ProgramDialogs.h"
#include "TokenIASVL/SRC/tests/CardProgram.h"

#include <unistd.h>

#include <deque>

namespace {

constexpr char kEntry[] = "PC Pinpad Secure PIN Entry";
constexpr char kChange[] = "PC Pinpad Secure PIN Change";
constexpr char kUnblock[] = "PC Pinpad Secure PIN Unblock";

class LoginDialogs : public ProgramDialogs<test::CardProgramTest> {
protected:
    explicit LoginDialogs(const test::CardInformation& information = {})
        : ProgramDialogs(IssuedCard(information)) {
        // The setting is written before the library starts, so that it is in place when the module
        // is initialised.
        test::WriteFile(m_settings / "SCU/SCUIasVellumV4/conf", "UseSoftPinEntry: 1\n");
        m_library.Start();
        m_session.emplace(m_library);
    }

    template <typename Call>
    CK_RV Answer(const Call& call, std::initializer_list<const char*> entries, const char* window) {
        // One window title serves for all entries. The three entries of a PIN change become three
        // steps with the title in kChange, and the base class waits for each window to vanish
        // before it looks for the next, so it can't type into the old one.
        std::vector<Step> steps;
        for (const char* const keys : entries)
            steps.push_back({window, keys});
        return ProgramDialogs::Answer(call, steps);
    }
    // In PKCS #11 a null PIN of length 0 leaves it to the token to get the PIN by itself. Here
    // that is what opens a window.
    CK_RV LogIn(CK_USER_TYPE user) const {
        return m_library->C_Login(*m_session, user, nullptr, 0);
    }

    // Another program, which starts when it is told to.
    const test::ChildProcess m_other{[](const test::ChildProcess::Parent& parent) {
        // This member is made before the constructor's body runs, hence before this process starts
        // its own library. The child stays here until a test calls Tell.
        parent.Wait();
        const test::Library library;
        library.Start();
        const test::Session session(library, library.Slots().front());
        session.LogIn("1234");
        const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "EC key");
        const test::Bytes hash(32, 1);
        // Reports 's' for a signature and 'f' for an empty result. The session and the library are
        // still open at that moment, and are closed only after the next Wait.
        parent.Report(session.Sign({CKM_ECDSA, nullptr, 0}, key, hash).empty() ? 'f' : 's');
        parent.Wait();
        return 0;
    }};
    // Empty until the constructor's body has started the library, because a session can't be
    // opened before that.
    std::optional<test::Session> m_session;
};

class SignatureDialogs : public LoginDialogs {
protected:
    // Kind is static because it runs before the base class exists.
    SignatureDialogs() : LoginDialogs(Kind()) {}
    static test::CardInformation Kind() {
        test::CardInformation information;
        information.hasSignaturePin = true;
        return information;
    }
};

// Several programs, and a card that is laid on the reader and wants a password then.
class GuardedCardPrograms : public ProgramDialogs<test::CardProgramTest> {
protected:
    GuardedCardPrograms() : ProgramDialogs(Card()) {
        constexpr int kPrograms = 5;
        for (int i = 0; i < kPrograms; ++i)
            m_programs.emplace_back(Run);
    }

    static std::shared_ptr<test::IasCard> Card() {
        auto card = test::IasCard::Issued(test::IasCard::Interface::Contactless);
        test::CardInformation().PutOn(*card);
        // The password must match the keys that the test presses: "1 2 3 4 5 6 Return" is
        // accepted.
        test::PaceHandshake::Guard(*card, {{test::PaceHandshake::kCan, "123456"}});
        return card;
    }

    // Reports whether there is a token, at the start and each time that this changes.
    static int Run(const test::ChildProcess::Parent& parent) {
        parent.Wait();
        const auto limit = [] { alarm(60); }; // under the sanitizers the five take long to start
        // Each call of alarm replaces the one before, so a program has 60 seconds for each round
        // and not for its whole life. When they run out, the signal's default action ends the
        // process.
        limit(); // who waits for a window that nobody answers ends here
        const test::Library library;
        library.Start();
        // Who starts while the others open the card may find it busy for too long.
        test::Becomes([&] { return library.HasToken(); });
        for (;;) {
            // The state is kept from before the report, so a card that is pulled between the
            // report and the next wait still counts as a change.
            const bool hasToken = library.HasToken();
            parent.Report(hasToken ? 't' : 'n');
            parent.Wait();
            limit();
            test::Becomes([&] { return library.HasToken() != hasToken; });
        }
    }

    // What all programs report after the user has answered one window.
    std::string AnswerOnce(const char* keys) {
        m_desktop.WaitForWindow("Vellum Client PACE");
        WaitForQuiet();
        m_desktop.Press(keys);
        return Reports();
    }
    // Until all have found that the card wants a password.
    void WaitForQuiet() const {
        // Ends when two counts taken 0.3 seconds apart are equal. If 40 commands are stored and
        // the count is 43 after the sleep, it goes round again; if it is still 40, the card is
        // quiet. The -1 makes sure that there is at least one sleep.
        for (int before = -1; before != Commands(); usleep(300000))
            before = Commands();
    }
    // Blocks until each program has reported one letter. The letters stand in the order in which
    // the programs were made, so "ttttt" means that all five see a token.
    std::string Reports() {
        std::string reports;
        for (const test::ChildProcess& program : m_programs)
            reports += program.Next();
        return reports;
    }
    void TellAll() {
        for (const test::ChildProcess& program : m_programs)
            program.Tell();
    }

    // A deque adds elements at its end without moving those that are there, so the programs
    // needn't be movable.
    std::deque<test::ChildProcess> m_programs;
};

} // namespace

TEST_F(GuardedCardPrograms, AskOnceForAllEachTimeTheCardIsThere) {
    TellAll();
    EXPECT_EQ(AnswerOnce("1 2 3 4 5 6 Return"), "ttttt");
    // After a report the programs stand in Wait. They have to be told before the card changes,
    // else nobody would look at the reader and Reports would block.
    TellAll();
    Pull();
    EXPECT_EQ(Reports(), "nnnnn");
    TellAll();
    Insert();
    EXPECT_EQ(AnswerOnce("1 2 3 4 5 6 Return"), "ttttt");
}

TEST_F(LoginDialogs, AskForThePin) {
    CK_TOKEN_INFO info;
    EXPECT_EQ(m_library->C_GetTokenInfo(1, &info), CKR_OK);
    // This flag is how a program learns that it may pass a null PIN.
    EXPECT_NE(info.flags & CKF_PROTECTED_AUTHENTICATION_PATH, 0U);
    const auto logIn = [this] { return LogIn(CKU_USER); };
    EXPECT_EQ(Answer(logIn, {"Escape"}, kEntry), CKR_FUNCTION_CANCELED);
    // The wrong PIN costs a try but doesn't end the session, so the right one is accepted straight
    // afterwards.
    EXPECT_EQ(Answer(logIn, {"9 9 9 9 Return"}, kEntry), CKR_PIN_INCORRECT);
    EXPECT_EQ(Answer(logIn, {"1 2 3 4 Return"}, kEntry), CKR_OK);
    EXPECT_NE(m_session->Find(CKO_PRIVATE_KEY, "RSA key"), 0U);

    // Both PINs are null, so the user enters three things: the old PIN, the new one and the new
    // one again.
    const auto change = [this] { return m_library->C_SetPIN(*m_session, nullptr, 0, nullptr, 0); };
    EXPECT_EQ(Answer(change, {"1 2 3 4 Return", "2 4 6 8 Return", "2 4 6 8 Return"}, kChange),
              CKR_OK);
    // Without the logout the next login would fail, as the user is still logged in. Logging in
    // again shows that the card has taken the new PIN.
    EXPECT_EQ(m_library->C_Logout(*m_session), CKR_OK);
    EXPECT_EQ(Answer(logIn, {"2 4 6 8 Return"}, kEntry), CKR_OK);
}

TEST_F(LoginDialogs, AskTheAdministratorAndThenTheUser) {
    EXPECT_EQ(Answer([this] { return LogIn(CKU_SO); }, {"1 2 3 4 5 6 7 8 Return"}, kEntry), CKR_OK);
    // C_InitPIN belongs to the administrator's session. The eight digits are asked for once more,
    // although the login has just taken them, and then the new PIN twice.
    const auto unblock = [this] { return m_library->C_InitPIN(*m_session, nullptr, 0); };
    EXPECT_EQ(
        Answer(unblock, {"1 2 3 4 5 6 7 8 Return", "2 4 6 8 Return", "2 4 6 8 Return"}, kUnblock),
        CKR_OK);
    EXPECT_EQ(m_library->C_Logout(*m_session), CKR_OK);
    EXPECT_EQ(Answer([this] { return LogIn(CKU_USER); }, {"2 4 6 8 Return"}, kEntry), CKR_OK);
}

TEST_F(LoginDialogs, LetOtherProgramsStartAndSignMeanwhile) {
    // The login runs on another thread and stays open with its window, while this thread lets the
    // second program work from start to signature.
    std::future<CK_RV> result = std::async(std::launch::async, [this] { return LogIn(CKU_USER); });
    m_desktop.WaitForWindow(kEntry);
    m_other.Tell();
    EXPECT_EQ(m_other.Next(), 's');
    m_desktop.Press("1 2 3 4 Return");
    EXPECT_EQ(result.get(), CKR_OK);
    EXPECT_NE(m_session->Find(CKO_PRIVATE_KEY, "RSA key"), 0U);
}

TEST_F(LoginDialogs, EndWhenTheCardIsPulled) {
    // PullDuring also demands that the call ends soon after the pull and that its window goes
    // away.
    EXPECT_EQ(PullDuring([this] { return LogIn(CKU_USER); }, kEntry), CKR_DEVICE_REMOVED);
}

TEST_F(SignatureDialogs, AskForEachSignature) {
    // This PIN opens the session but isn't enough for the signature key, which has a PIN of its
    // own, 567890.
    m_session->LogIn("1234");
    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Signature key");
    CK_MECHANISM mechanism = {CKM_SHA256_RSA_PKCS, nullptr, 0};
    const auto sign = [&] {
        test::Bytes data = {1, 2, 3}, signature(512);
        CK_ULONG length = signature.size();
        return m_library->C_Sign(*m_session, data.data(), data.size(), signature.data(), &length);
    };
    // Two rounds, because an accepted PIN must count for one signature only: the second C_Sign has
    // to show the window again.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(m_library->C_SignInit(*m_session, &mechanism, key), CKR_OK);
        EXPECT_EQ(Answer(sign, {"5 6 7 8 9 0 Return"}, kEntry), CKR_OK);
    }
    EXPECT_EQ(m_library->C_SignInit(*m_session, &mechanism, key), CKR_OK);
    // A context-specific login comes between C_SignInit and C_Sign. Giving up must leave the
    // signature pending, so that a second login can still succeed.
    const auto logIn = [this] { return LogIn(CKU_CONTEXT_SPECIFIC); };
    EXPECT_EQ(Answer(logIn, {"Escape"}, kEntry), CKR_FUNCTION_CANCELED);
    EXPECT_EQ(Answer(logIn, {"5 6 7 8 9 0 Return"}, kEntry), CKR_OK);
    // Called directly and not through Answer: the login has already supplied the PIN, so no window
    // may come up that would wait for a user.
    EXPECT_EQ(sign(), CKR_OK);
}
