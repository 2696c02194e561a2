// What the module does with a PIN that the user entered before.
#include "CardProgram.h"

#include <filesystem>

using test::Bytes;
using test::CardProgramTest;

namespace {

class RememberedPinTest : public CardProgramTest {
protected:
    // There is no screen on which the user could enter his PIN again: the program has to log in.
    void ExpectLoggedOut(const test::Session& session, CK_OBJECT_HANDLE key) const {
        CK_MECHANISM mechanism = {CKM_SHA256_RSA_PKCS, nullptr, 0};
        Bytes data(1);
        Bytes signature(512);
        CK_ULONG length = signature.size();
        EXPECT_EQ(m_library->C_SignInit(session, &mechanism, key), CKR_OK);
        EXPECT_EQ(m_library->C_Sign(session, data.data(), data.size(), signature.data(), &length),
                  CKR_USER_NOT_LOGGED_IN);
        CK_SESSION_INFO info = {};
        EXPECT_EQ(m_library->C_GetSessionInfo(session, &info), CKR_OK);
        EXPECT_EQ(info.state, CKS_RW_PUBLIC_SESSION);
    }
};

} // namespace

// Another kind of program uses up tries, and nobody tells of that.
TEST_F(RememberedPinTest, LeavesTheLastTryToTheUser) {
    const auto verify = [this](const char* data) {
        return m_card->Process(test::FromHex(std::string("00200001") + data));
    };
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "RSA key");
    CK_TOKEN_INFO token;
    EXPECT_EQ(m_library->C_GetTokenInfo(1, &token), CKR_OK);
    for (const char* const settings : {"", "UseSoftPinEntry: 1\n"}) {
        SCOPED_TRACE(settings);
        test::WriteFile(m_settings / "SCU/SCUIasVellumV4/conf", settings);
        verify("0439393939");
        ASSERT_EQ(verify("0439393939"), (Bytes{0x63, 0xc1}));
        ExpectLoggedOut(session, key);
        EXPECT_EQ(verify(""), (Bytes{0x63, 0xc1}));
        session.LogIn(kPin);
        EXPECT_FALSE(session.Sign({CKM_SHA256_RSA_PKCS, nullptr, 0}, key, {1}).empty());
    }
}

TEST_F(RememberedPinTest, RemembersThePinThoughAnotherProgramGotAWrongOne) {
    // One that no card can have isn't sent.
    const std::string wrongPins[] = {"abcd", "9999"};
    test::ChildProcess other([&](const test::ChildProcess::Parent& parent) {
        parent.Wait();
        m_library.Start();
        const test::Session session(m_library);
        const auto text = [](std::string& pin) { return reinterpret_cast<CK_BYTE*>(pin.data()); };
        for (std::string wrong : wrongPins) {
            std::string next = "2468";
            const CK_RV rv =
                m_library->C_SetPIN(session, text(wrong), wrong.size(), text(next), next.size());
            CK_SESSION_INFO info = {};
            EXPECT_EQ(m_library->C_GetSessionInfo(session, &info), CKR_OK);
            const bool isOut = info.state == CKS_RW_PUBLIC_SESSION;
            parent.Report(rv == CKR_PIN_INCORRECT && isOut ? 'w' : '?');
            parent.Wait();
        }
        return 0;
    });
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "RSA key");
    for (const std::string& wrong : wrongPins) {
        SCOPED_TRACE(wrong);
        other.Tell();
        EXPECT_EQ(other.Next(), 'w');
        m_card->Process(test::FromHex("0020ff01")); // ends the card's own login
        EXPECT_FALSE(session.Sign({CKM_SHA256_RSA_PKCS, nullptr, 0}, key, {1}).empty());
    }
}

// At the end of a desktop session the system takes away what its user's programs share. There is
// nobody to ask then.
TEST_F(RememberedPinTest, TakesANewLoginWhenThePinIsForgotten) {
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "RSA key");
    const CK_MECHANISM mechanism = {CKM_SHA256_RSA_PKCS, nullptr, 0};
    for (const std::string& file : test::SharedMemoryFiles())
        std::filesystem::remove(file);
    EXPECT_FALSE(session.Sign(mechanism, key, {1}).empty()) << "the card still knows the user";
    m_card->Process(test::FromHex("0020000104 39393939")); // ends the card's own login

    ExpectLoggedOut(session, key);
    session.LogIn(kPin);
    EXPECT_FALSE(session.Sign(mechanism, key, {1}).empty());
}
