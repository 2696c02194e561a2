// What programs get from the module.
#include "CardKeys.h"
#include "OpenSsl.h"
#include "SmallCards.h"

using namespace test;

namespace {

using ProgramTest = SmallCardTest;

TEST_F(ProgramTest, LogsInAndSigns) {
    m_library.Start();
    ASSERT_EQ(m_library.Slots().size(), 2U);
    const Session session(m_library);
    // The same search runs twice: before the PIN it must find nothing, which Find gives as 0, and
    // after LogIn it must give a handle that signs. Asking just once, after LogIn, would not show
    // that the key was hidden.
    EXPECT_EQ(session.Find(CKO_PRIVATE_KEY, "signing"), 0U);
    session.LogIn("1234");
    const Bytes message(100, 'a');
    const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "signing");
    const Bytes signature = session.Sign({CKM_SHA256_RSA_PKCS, nullptr, 0}, key, message);
    EXPECT_TRUE(
        IsRsaSignature(TestRsaKey(), EVP_sha256(), Digest(EVP_sha256(), message), signature));
}

} // namespace
