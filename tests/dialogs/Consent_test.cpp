// Signatures with a key that wants the user's consent for each of them.
#include "OpenSsl.h"
#include "ProgramDialogs.h"
#include "TokenPKCS15/tests/P15Program.h"

#include <future>

namespace {

constexpr char kQuestion[] = "User authentication";
constexpr char kError[] = "Smart Card Error";
const test::Bytes kText = {'t', 'e', 'x', 't'};

// Another program, which signs with the other key whenever it is told to, and deletes the key that
// wants consent after `signatures` of them.
int WorkBeside(const test::ChildProcess::Parent& parent, int signatures) {
    // This runs in a process of its own, with its own library, session and login. Both keys are
    // looked up before 'l' is reported, so after that letter the parent can count on a program
    // that is ready.
    const test::Library library;
    library.Start();
    const test::Session session(library, library.Slots().front());
    session.LogIn("1234");
    const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "Signing key");
    const CK_OBJECT_HANDLE consentKey = session.Find(CKO_PRIVATE_KEY, "Consent key");
    parent.Report('l');
    // Each round takes one Tell of the parent and answers 's' for a signature or 'f' for none.
    // With two signatures, the third Tell is the one that deletes the key.
    for (; signatures > 0; --signatures) {
        parent.Wait();
        parent.Report(session.Sign({CKM_RSA_PKCS, nullptr, 0}, key, kText).empty() ? 'f' : 's');
    }
    parent.Wait();
    parent.Report(library->C_DestroyObject(session, consentKey) == CKR_OK ? 'd' : 'f');
    // Holds the session and the login open after the report, so that the parent's call doesn't end
    // beside a program that is just leaving.
    parent.Wait();
    return 0;
}

class Consent : public ProgramDialogs<test::P15ProgramTest> {
protected:
    Consent() : ProgramDialogs(Card()) {}
    // Static, because the constructor needs the card for its base, before there is an object.
    static std::shared_ptr<test::KestrelCard> Card() {
        test::P15Information information;
        information.hasConsentKey = true;
        return IssuedCard(information);
    }
    void LogIn() {
        m_library.Start();
        m_session.emplace(m_library, m_library.Slots().front());
        m_session->LogIn(kPin);
        m_key = m_session->Find(CKO_PRIVATE_KEY, "Consent key");
        ASSERT_NE(m_key, 0U);
    }

    // Runs both halves of a signature and returns the first error. The 256 bytes must be enough
    // for the key: with too short a buffer the operation would stay active, and the next
    // C_SignInit would fail. What was signed stays in m_signature until the next call.
    CK_RV SignWith(CK_OBJECT_HANDLE key) {
        CK_MECHANISM mechanism = {CKM_RSA_PKCS, nullptr, 0};
        // A copy, since C_Sign takes a pointer to data that isn't const.
        test::Bytes data = kText;
        m_signature.resize(256);
        CK_ULONG length = m_signature.size();
        const CK_RV rv = m_library->C_SignInit(*m_session, &mechanism, key);
        return rv != CKR_OK ? rv
                            : m_library->C_Sign(*m_session, data.data(), data.size(),
                                                m_signature.data(), &length);
    }
    // An empty list is for a signature that should come without a question.
    CK_RV Sign(const std::vector<Step>& steps) {
        return Answer([this] { return SignWith(m_key); }, steps);
    }

    // Optional, because a session can be opened only once LogIn has started the library.
    std::optional<test::Session> m_session;
    CK_OBJECT_HANDLE m_key = 0;
    test::Bytes m_signature;
};

} // namespace

TEST_F(Consent, IsAskedForButForOneSignatureAfterTheLogin) {
    LogIn();
    EXPECT_EQ(Sign({}), CKR_OK);
    // The PIN of the login has counted for the signature before, so this one asks. Cancelling it
    // gives no consent, and the next one asks again.
    EXPECT_EQ(Sign({{kQuestion, "Escape"}}), CKR_FUNCTION_CANCELED);
    EXPECT_EQ(Sign({{kQuestion, "1 2 3 4 Return"}}), CKR_OK);
    EXPECT_TRUE(test::IsRsaSignature(test::LoadKey("other-rsa.pem"), nullptr, kText, m_signature));
    EXPECT_EQ(Sign({{kQuestion, "Escape"}}), CKR_FUNCTION_CANCELED);
    // A signature with the other key asks nothing and gives the consent key nothing: the next line
    // still meets the question.
    EXPECT_EQ(SignWith(m_session->Find(CKO_PRIVATE_KEY, "Signing key")), CKR_OK);
    EXPECT_EQ(Sign({{kQuestion, "Escape"}}), CKR_FUNCTION_CANCELED);

    // Without a login the call fails before any window. A new login is good for one signature
    // again.
    EXPECT_EQ(m_library->C_Logout(*m_session), CKR_OK);
    EXPECT_EQ(Sign({}), CKR_USER_NOT_LOGGED_IN);
    m_session->LogIn(kPin);
    EXPECT_EQ(Sign({}), CKR_OK);
    EXPECT_EQ(Sign({{kQuestion, "Escape"}}), CKR_FUNCTION_CANCELED);
}

TEST_F(Consent, TakesTheRightPinOnly) {
    const Step wrong = {kQuestion, "9 9 9 9 Return"};
    const Step error = {kError, "Return"};
    LogIn();
    EXPECT_EQ(Sign({}), CKR_OK);
    // What can't be right isn't sent. Everything else goes on.
    std::string letter;
    for (int i = 0; i < 50; ++i)
        letter += "x ";
    letter += "Return";
    // All five windows belong to one call: after each error the question returns, until Escape
    // ends it.
    EXPECT_EQ(Sign({{kQuestion, "l s Return"},
                    error,
                    {kQuestion, letter.c_str()},
                    error,
                    {kQuestion, "Escape"}}),
              CKR_FUNCTION_CANCELED);
    EXPECT_EQ(SignWith(m_session->Find(CKO_PRIVATE_KEY, "Signing key")), CKR_OK);

    EXPECT_EQ(Sign({wrong, error, {kQuestion, "1 2 3 4 Return"}}), CKR_OK);
    EXPECT_EQ(Sign({wrong, error, {kQuestion, "Escape"}}), CKR_FUNCTION_CANCELED);
    // The card has forgotten who was there, but the login holds for keys that want no consent.
    EXPECT_EQ(SignWith(m_session->Find(CKO_PRIVATE_KEY, "Signing key")), CKR_OK);
    EXPECT_EQ(Sign({wrong, error, wrong, error, wrong, error}), CKR_PIN_LOCKED);
    // Once the PIN is locked, the error comes at once, with no question before it.
    EXPECT_EQ(Sign({error}), CKR_PIN_LOCKED);
}

TEST_F(Consent, EndsWhenTheCardIsPulled) {
    LogIn();
    EXPECT_EQ(Sign({}), CKR_OK);
    EXPECT_EQ(PullDuring([this] { return SignWith(m_key); }, kQuestion), CKR_DEVICE_REMOVED);
}

TEST_F(Consent, LetsOthersWorkMeanwhile) {
    test::ChildProcess other([](const auto& parent) { return WorkBeside(parent, 2); });
    ASSERT_EQ(other.Next(), 'l');
    LogIn();
    EXPECT_EQ(Sign({}), CKR_OK);
    // The other program has to finish its work while the question is still open, as the PIN is
    // typed only after its report. If the question kept the card to itself, Next would get no
    // answer in time.
    const auto signWhile = [&](char work) {
        std::future<CK_RV> result =
            std::async(std::launch::async, [this] { return SignWith(m_key); });
        m_desktop.WaitForWindow(kQuestion);
        other.Tell();
        EXPECT_EQ(other.Next(), work);
        m_desktop.Press("1 2 3 4 Return");
        return result.get();
    };
    EXPECT_EQ(signWhile('s'), CKR_OK);
    // The second round of the other program, with no question open here. It uses up its
    // signatures, so that the next Tell deletes the key.
    other.Tell();
    EXPECT_EQ(other.Next(), 's');
    // A new key may be in the place of the one that has gone.
    EXPECT_EQ(signWhile('d'), CKR_OBJECT_HANDLE_INVALID);
}
