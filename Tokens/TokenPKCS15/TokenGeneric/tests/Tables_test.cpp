// Programs whose shared tables change under them.
#include "CardKeys.h"
#include "OpenSsl.h"
#include "SmallCards.h"

#include <chrono>
#include <filesystem>
#include <random>
#include <set>
#include <thread>

using namespace test;

namespace {

class TablesTest : public SmallCardTest {
protected:
    static bool Signs(const Session& session) {
        const Bytes message(100, 'a');
        const Bytes signature = session.Sign({CKM_SHA256_RSA_PKCS, nullptr, 0},
                                             session.Find(CKO_PRIVATE_KEY, "signing"), message);
        return IsRsaSignature(TestRsaKey(), EVP_sha256(), Digest(EVP_sha256(), message), signature);
    }
};

TEST_F(TablesTest, AProgramGoesOnWhenTheUserLogsOutOfTheSystem) {
    m_library.Start();
    const Session session(m_library);
    session.LogIn("1234");
    EXPECT_TRUE(Signs(session));
    const std::vector<std::string> files = SharedMemoryFiles();
    for (const std::string& file : std::set<std::string>(files.begin(), files.end()))
        std::filesystem::remove(file);
    EXPECT_NE(session.Find(CKO_PRIVATE_KEY, "signing"), 0U);
    EXPECT_EQ(m_library->C_Logout(session), CKR_OK);
    session.LogIn("1234");
    EXPECT_TRUE(Signs(session));
}

TEST_F(TablesTest, AProgramGoesOnWhenOthersAreKilled) {
    m_library.Start();
    const Session session(m_library);
    session.LogIn("1234");
    std::mt19937 random(1);
    for (int round = 0; round < 20; ++round) {
        ChildProcess killed([&](const ChildProcess::Parent& parent) {
            m_library.Start();
            const Session own(m_library);
            own.LogIn("1234");
            parent.Report('s');
            while (Signs(own)) {
            }
            return 1;
        });
        ASSERT_EQ(killed.Next(), 's') << round;
        std::this_thread::sleep_for(std::chrono::milliseconds(random() % 50));
        killed.Kill();
        const auto start = std::chrono::steady_clock::now();
        ASSERT_TRUE(Signs(session)) << round;
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    }
}

} // namespace
