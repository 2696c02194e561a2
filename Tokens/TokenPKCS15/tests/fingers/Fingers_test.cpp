// A user who logs in with a finger, which another applet of his card compares.
#include "OpenSsl.h"
#include "P15Program.h"
#include "TokenModule/extensions.h"
#include "TokenModule/token_module.h"

#include <cstdlib>

using namespace test;

namespace {

// The settings files and the members, among them the changed environment, are in place before
// Start runs at the end of the constructor. VC_SYSTEM_PATH has to be set, because no std::string
// can be made from null.
class FingerLogin : public P15ProgramTest {
protected:
    FingerLogin() : P15ProgramTest(Card()) {
        const std::string settings = std::string(getenv("VC_SYSTEM_PATH")) + "/Biometry/";
        WriteFile(settings + "Plugins/conf", "");
        WriteFile(settings + "Plugins/test/conf", "Type: 1\nName: " FINGER_PLUGIN "\n");
        WriteFile(settings + "MOCAID/Client/conf", "");
        // The card has only one of them.
        for (const std::string& applet : {std::string("a0a1a2a3a4"), KestrelCard::FingerApplet()})
            WriteFile(settings + "MOCAID/Client/" + applet + "/conf", "");
        m_library.Start();
        m_session.emplace(m_library, m_library.Slots().front());
    }
    // Static because the base class is given the card before the members of this object exist.
    static std::shared_ptr<KestrelCard> Card() {
        P15Information information;
        information.hasFinger = true;
        return IssuedCard(information);
    }

    // A null PIN of length 0 is how PKCS#11 leaves it to the token to identify the user, here by a
    // finger.
    CK_RV LogIn() { return m_library->C_Login(*m_session, CKU_USER, nullptr, 0); }
    // length goes in as the room in value and comes back as the number of bytes written. The
    // callers take back() of the result, so the parameter must not be empty.
    Bytes Parameter(CK_ULONG id) const {
        Bytes value(100);
        CK_ULONG length = value.size();
        EXPECT_EQ(
            m_module.Find<decltype(TOK_GetParam)>("TOK_GetParam")(0, id, &length, value.data()),
            CKR_OK);
        value.resize(length);
        return value;
    }
    bool Signs() const {
        const Bytes text = {'t', 'e', 'x', 't'};
        const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Signing key");
        return IsRsaSignature(TestRsaKey(), nullptr, text,
                              m_session->Sign({CKM_RSA_PKCS, nullptr, 0}, key, text));
    }

    // Through the channel.
    CK_RV Write() const {
        CK_OBJECT_CLASS objectClass = CKO_DATA;
        CK_BBOOL yes = CK_TRUE;
        // sizeof counts the closing null, so the object holds six bytes.
        char value[] = "value";
        CK_ATTRIBUTE attributes[] = {{CKA_CLASS, &objectClass, sizeof objectClass},
                                     {CKA_TOKEN, &yes, sizeof yes},
                                     {CKA_VALUE, value, sizeof value}};
        CK_OBJECT_HANDLE object = 0;
        return m_library->C_CreateObject(*m_session, attributes, 3, &object);
    }

    const ScopedEnv m_path{"PATH", BIO_PROMPTER_DIRECTORY ":/usr/sbin:/usr/bin:/bin"};
    const ScopedEnv m_answers{"BIO_ANSWERS", ""};
    const ScopedEnv m_log{"BIO_LOG", "/dev/null"};
    const ScopedEnv m_sensor{"FINGERS", "00000000"};
    const ScopedEnv m_camera{"WITHOUT_CAMERA", "1"};
    const LoadedLibrary m_module{P15_TOKEN_LIBRARY};
    // Empty until the library has started. As the last member it is destroyed first, while the
    // module and the environment are still there.
    std::optional<Session> m_session;
};

} // namespace

TEST_F(FingerLogin, LetsTheCardCompare) {
    CK_TOKEN_INFO info;
    EXPECT_EQ(m_library->C_GetTokenInfo(m_library.Slots().front(), &info), CKR_OK);
    EXPECT_NE(info.flags & CKF_PROTECTED_AUTHENTICATION_PATH, 0U);
    EXPECT_EQ(LogIn(), CKR_OK);
    EXPECT_TRUE(Signs());
    EXPECT_EQ(Write(), CKR_OK);
    // The card has forgotten its user and the channel, and gets both again.
    EXPECT_EQ(Parameter(TOKPARAM_BIO_FINGERS).back(), P15Information::kFinger);
    // A signature follows the first read and a write the second, so neither can profit from what
    // the other has restored.
    EXPECT_TRUE(Signs());
    EXPECT_EQ(Parameter(TOKPARAM_BIO_FINGERS).back(), P15Information::kFinger);
    EXPECT_EQ(Write(), CKR_OK);
}

TEST_F(FingerLogin, EndsWithBlockedFingers) {
    // These bytes differ from the 'F' that matches further down, so the card's comparison fails
    // until they are replaced.
    m_card->AddFinger(P15Information::kFinger, Bytes(8, 'G'));
    EXPECT_EQ(LogIn(), CKR_PIN_INCORRECT);
    EXPECT_EQ(LogIn(), CKR_PIN_INCORRECT);
    EXPECT_EQ(LogIn(), CKR_PIN_LOCKED);
    EXPECT_EQ(Parameter(TOKPARAM_BIO_FINGERS_BLOCKED).back(), P15Information::kFinger);
    m_session->LogIn(kPin);
    EXPECT_TRUE(Signs());
    // With the user still logged in, the next C_Login would fail for that reason and tell nothing
    // about fingers.
    EXPECT_EQ(m_library->C_Logout(*m_session), CKR_OK);

    Bytes code = {'1', '2', '3', '4', '5', '6', '7', '8'};
    const auto set = m_module.Find<decltype(TOK_SetParam)>("TOK_SetParam");
    EXPECT_EQ(set(0, TOKPARAM_UNBLOCK_FINGERPRINTS, code.size(), code.data()), CKR_OK);
    // The card still holds 'G', so this fails, but as a mismatch and no longer as blocked: there
    // are tries again.
    EXPECT_EQ(LogIn(), CKR_PIN_INCORRECT);
    m_card->AddFinger(P15Information::kFinger, Bytes(8, 'F'));
    EXPECT_EQ(LogIn(), CKR_OK);
    EXPECT_TRUE(Signs());
}
