#include "CardProgram.h"

namespace {

using CardProgramTest = test::CardProgramTest;

} // namespace

// From the insertion of the card to the first signature and the next one.
TEST_F(CardProgramTest, AsksTheCardForLittle) {
    m_inserted->ClearLog();
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "RSA key");
    const auto show = [&](const char* what, const auto& call) {
        m_inserted->ClearLog();
        call();
        printf("== %s: %d\n", what, Commands());
        for (const std::string& line : m_inserted->Log())
            puts(line.substr(0, 60).c_str());
    };
    const auto sign = [&] { session.Sign({CKM_SHA256_RSA_PKCS, nullptr, 0}, key, {1, 2, 3}); };
    show("sign", sign);
    show("sign", sign);
    show("find", [&] { session.Find(CKO_PRIVATE_KEY, "RSA key"); });
    show("info", [&] {
        CK_TOKEN_INFO info;
        m_library->C_GetTokenInfo(1, &info);
    });
    show("poll", [&] {
        CK_SESSION_INFO info;
        CK_SLOT_INFO slot;
        m_library->C_GetSessionInfo(session, &info);
        m_library->C_GetSlotInfo(1, &slot);
        m_library.Slots();
    });
}
