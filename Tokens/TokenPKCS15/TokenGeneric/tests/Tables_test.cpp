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
    CK_ULONG CountKeys(const Session& session) const {
        CK_OBJECT_CLASS keys = CKO_PRIVATE_KEY;
        CK_ATTRIBUTE wanted = {CKA_CLASS, &keys, sizeof keys};
        CK_OBJECT_HANDLE found[10];
        CK_ULONG count = 0;
        EXPECT_EQ(m_library->C_FindObjectsInit(session, &wanted, 1), CKR_OK);
        EXPECT_EQ(m_library->C_FindObjects(session, found, 10, &count), CKR_OK);
        EXPECT_EQ(m_library->C_FindObjectsFinal(session), CKR_OK);
        return count;
    }
};

TEST_F(TablesTest, AProgramGoesOnWhenTheUserLogsOutOfTheSystem) {
    m_library.Start();
    const Session session(m_library);
    session.LogIn("1234");
    EXPECT_TRUE(Signs(session));
    // What all users share stays when somebody else has made it.
    for (const bool isShared : {false, true}) {
        const std::vector<std::string> files = SharedMemoryFiles();
        for (const std::string& file : std::set<std::string>(files.begin(), files.end())) {
            const auto others =
                std::filesystem::status(file).permissions() & std::filesystem::perms::others_read;
            if (isShared || others == std::filesystem::perms::none)
                std::filesystem::remove(file);
        }
        EXPECT_EQ(CountKeys(session), 2U);
        EXPECT_EQ(m_library->C_Logout(session), CKR_OK);
        session.LogIn("1234");
        EXPECT_TRUE(Signs(session));
    }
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
