// What it costs a program to start.
#include "FirstSignature.h"

using test::CardProgramTest;
using test::ChildProcess;

namespace {

// As programs do that show what there is.
CK_FLAGS ListTokens(const test::Library& library) {
    // Zeroed, so that the flags stay 0 and the check after the loop fails if no slot has a token.
    // With several tokens, the last one's flags are returned.
    CK_TOKEN_INFO token = {};
    for (const CK_SLOT_ID id : library.Slots()) {
        CK_SLOT_INFO slot;
        EXPECT_EQ(library->C_GetSlotInfo(id, &slot), CKR_OK);
        if ((slot.flags & CKF_TOKEN_PRESENT) != 0) {
            EXPECT_EQ(library->C_GetTokenInfo(id, &token), CKR_OK);
        }
    }
    EXPECT_NE(token.flags & CKF_TOKEN_INITIALIZED, 0U);
    return token.flags;
}

} // namespace

TEST_F(CardProgramTest, StartsWithTwoCommandsBesideAnotherProgram) {
    const ChildProcess other([this](const auto& parent) {
        m_library.Start();
        ListTokens(m_library);
        parent.Report('o');
        parent.Wait();
        const test::Session session(m_library);
        std::string pin = "9999";
        // Two wrong PINs leave one try, which is what CKF_USER_PIN_FINAL_TRY tells.
        for (int i = 0; i < 2; ++i)
            m_library->C_Login(session, CKU_USER, reinterpret_cast<CK_BYTE*>(pin.data()),
                               pin.size());
        parent.Report('w');
        parent.Wait();
        return 0;
    });
    ASSERT_EQ(other.Next(), 'o');
    // The other program waits until Tell(), so the commands counted from here on are this
    // program's own.
    m_inserted->ClearLog();
    m_library.Start();
    EXPECT_EQ(Commands(), 0);
    EXPECT_EQ(ListTokens(m_library) & CKF_USER_PIN_FINAL_TRY, 0U);
    EXPECT_LE(Commands(), 2);
    m_inserted->ClearLog();
    ListTokens(m_library);
    EXPECT_EQ(Commands(), 0);

    other.Tell();
    ASSERT_EQ(other.Next(), 'w');
    // The tries were used up in the other process, so flags remembered from the listing before
    // would be out of date here.
    EXPECT_NE(ListTokens(m_library) & CKF_USER_PIN_FINAL_TRY, 0U);
}

// On a real card each command takes some ten milliseconds, and so do 256 bytes. More of either must
// be worth it.
TEST_F(CardProgramTest, SignsAfterFewCommands) {
    const ChildProcess other([this](const auto& parent) {
        EXPECT_TRUE(SignFirst(m_library, kPin));
        parent.Report('s');
        parent.Wait();
        return 0;
    });
    ASSERT_EQ(other.Next(), 's');
    // Only the child has signed so far. At the rate above, 40 commands take about 400 ms, and 5 *
    // 1024 bytes, 20 times 256, another 200 ms.
    const test::CardTraffic first = TrafficOf(*m_inserted);
    EXPECT_LE(first.commands, 40);
    EXPECT_LE(first.bytes, 5 * 1024);

    m_inserted->ClearLog();
    // The child is still running and has read the card already, so a second program gets only a
    // quarter of the commands.
    EXPECT_TRUE(SignFirst(m_library, kPin));
    EXPECT_LE(TrafficOf(*m_inserted).commands, 10);
}

TEST_F(CardProgramTest, ReadsPrivateDataWithFewCommands) {
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    // This search comes before the log is cleared, so what it reads isn't counted. The search for
    // the private object must then do without the card, and only its value may cost commands.
    session.Find(CKO_DATA, "Public data");
    m_inserted->ClearLog();
    const CK_OBJECT_HANDLE data = session.Find(CKO_DATA, "Private data");
    EXPECT_EQ(Commands(), 0);
    EXPECT_EQ(session.Read(data, CKA_VALUE), test::FromHex("44556677"));
    EXPECT_LE(Commands(), 4); // for its length, and for the value
}
