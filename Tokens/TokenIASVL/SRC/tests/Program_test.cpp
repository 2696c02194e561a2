/*
 * Checks that a logged-in program which goes on asking for session, slot, events and objects sends
 * the card no command.
 */
#include "CardProgram.h"

using test::CardProgramTest;

TEST_F(CardProgramTest, PollingAsksTheCardNothing) {
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    session.Find(CKO_PRIVATE_KEY, "RSA key");
    // Login and the first search may need the card. Only what the loop causes is counted.
    m_inserted->ClearLog();
    for (int i = 0; i < 3; ++i) {
        CK_SESSION_INFO state;
        CK_SLOT_INFO slot;
        CK_SLOT_ID event;
        EXPECT_EQ(m_library->C_GetSessionInfo(session, &state), CKR_OK);
        EXPECT_EQ(m_library->C_GetSlotInfo(1, &slot), CKR_OK);
        EXPECT_NE(slot.flags & CKF_TOKEN_PRESENT, 0U);
        EXPECT_EQ(m_library->C_WaitForSlotEvent(CKF_DONT_BLOCK, &event, nullptr), CKR_NO_EVENT);
        EXPECT_NE(m_library.Slots().size(), 0U);
        session.Find(CKO_PRIVATE_KEY, "RSA key");
    }
    EXPECT_EQ(Commands(), 0);
}
