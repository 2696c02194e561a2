// The exported functions as they are: their names, their log, and calls at odd times.
#include "CallWithNull.h"
#include "CardKeys.h"
#include "OpenSsl.h"
#include "SmallCards.h"
#include "TestLog.h"
#include "TokenModule/extensions.h"
#include "TokenModule/token_module.h"

#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <thread>
#include <vector>

using namespace test;

namespace {

class CallTest : public SmallCardTest {
protected:
    void SetUp() override {
        if (!TestLog::IsPossible())
            GTEST_SKIP() << "the private key belongs to somebody else";
        const std::filesystem::path settings = getenv("VC_PATH");
        m_log = std::make_unique<TestLog>("TokenPKCS15");
        std::filesystem::copy(settings, m_log->Root().Path(),
                              std::filesystem::copy_options::recursive);
    }
    void TearDown() override {
        if (m_log != nullptr)
            TOK(m_module, Finalize)(nullptr);
    }

    CK_SLOT_ID Start() const {
        CK_VERSION version = {};
        EXPECT_EQ(TOK(m_module, Initialize)(&version), CKR_OK);
        CK_SLOT_ID slots[16];
        CK_ULONG count = std::size(slots);
        EXPECT_EQ(TOK(m_module, GetSlotList)(CK_TRUE, slots, &count), CKR_OK);
        EXPECT_EQ(count, 1U);
        return slots[0];
    }

    const LoadedLibrary m_module{SMALL_TOKEN_LIBRARY};
    std::unique_ptr<TestLog> m_log;
};

TEST_F(CallTest, HasOnlyTheNamesOfTheInterface) {
    for (const char* name : {"TOK_Encrypt", "TOK_CheckToken", "TOK_GetLastError", "TOK_DeriveKey"})
        EXPECT_EQ(m_module.Find<void>(name), nullptr) << name;
    for (const char* name : {"_Z11TOK_EncryptmPhmS_Pm", "_Z14TOK_CheckTokenm",
                             "_Z16TOK_GetLastErrorPmPhS_", "CancelDialogUnix", "VxCardListCards"})
        EXPECT_NE(m_module.Find<void>(name), nullptr) << name;
    // Neither classes nor what the dialogs' libraries have of their own.
    EXPECT_NE(std::system("nm -D --defined-only '" SMALL_TOKEN_LIBRARY
                          "' | grep -E ' (_ZN|_ZTV|_ZTI|cc_|g_)'"),
              0);
}

TEST_F(CallTest, ShowsCallsWithoutTheirSecrets) {
    const CK_SLOT_ID slot = Start();
    const auto bytes = [](std::string& text) { return reinterpret_cast<CK_BYTE*>(text.data()); };
    std::string pin = "1234", wrongPin = "91827364", data = "what was enciphered",
                seed = "a seed!!", setting = "a setting", number = "key number",
                content = "object's value";
    EXPECT_EQ(TOK(m_module, Login)(slot, CKU_USER, bytes(wrongPin), 8), CKR_PIN_INCORRECT);
    EXPECT_EQ(TOK(m_module, Login)(slot, CKU_USER, bytes(pin), 4), CKR_OK);
    EXPECT_EQ(TOK(m_module, SeedRandom)(slot, bytes(seed), seed.size()), CKR_MECHANISM_INVALID);
    TOK(m_module, SetParam)(slot, 99, setting.size(), bytes(setting));
    CK_ATTRIBUTE attributes[] = {{CKA_VALUE, content.data(), content.size()},
                                 {CKA_PRIVATE_EXPONENT, number.data(), number.size()}};
    CK_OBJECT_HANDLE object = 77;
    EXPECT_EQ(TOK(m_module, WriteObject)(slot, &object, attributes, 2), CKR_OBJECT_HANDLE_INVALID);

    CK_OBJECT_CLASS objectClass = CKO_PRIVATE_KEY;
    EXPECT_EQ(TOK(m_module, FindObject)(slot, &object, &objectClass, nullptr), CKR_OK);
    const Handle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(TestRsaKey().get(), nullptr),
                                       EVP_PKEY_CTX_free);
    Bytes block(256), plain(256);
    std::size_t blockLength = block.size();
    CK_ULONG length = plain.size();
    EVP_PKEY_encrypt_init(context.get());
    EXPECT_EQ(EVP_PKEY_encrypt(context.get(), block.data(), &blockLength, bytes(data), data.size()),
              1);
    CK_MECHANISM mechanism = {CKM_RSA_PKCS, nullptr, 0};
    EXPECT_EQ(TOK(m_module, DecryptInit)(slot, &mechanism, object, nullptr, 0), CKR_OK);
    EXPECT_EQ(
        TOK(m_module, Decrypt)(slot, block.data(), block.size(), plain.data(), &length, CK_TRUE),
        CKR_OK);
    EXPECT_EQ(std::string(plain.begin(), plain.begin() + length), data);

    const std::string log = m_log->Text();
    for (const char* shown :
         {"*\n?TOK_Login@*]\n{-->\n   slotID           = 0\n   userType         = CKU_USER\n"
          "   pPin             = 0x* (\\*\\*\\*)\n   ulPinLen         = 8\n}\n*",
          "*\n{<--\n   NO OUTPUT\n}\n ## RV = 0x000000A0 (CKR_PIN_INCORRECT - The PIN is "
          "incorrect.)\n*"
          "   Total commands execution time:*",
          "*CKA_VALUE             = (sensitive) (14)\n"
          "       CKA_PRIVATE_EXPONENT  = (sensitive)\n   }*",
          "*\n{<--\n   pData            = 0x* (19 bytes)\n   pulDataLen       = 0x* (19)\n*"})
        EXPECT_TRUE(Matches(log, shown));
    for (const std::string& secret : {wrongPin, data, seed, setting, number, content})
        EXPECT_FALSE(Shows(log, secret, 8)) << secret;
}

TEST_F(CallTest, ShowsNothingThatACallHasNotWritten) {
    const CK_SLOT_ID slot = Start();
    CK_OBJECT_HANDLE object = 0;
    ASSERT_EQ(TOK(m_module, FindObject)(slot, &object, nullptr, nullptr), CKR_OK);
    // The addresses lead nowhere, and the object has more attributes than the list.
    std::vector<CK_ATTRIBUTE> list(8, {0, &object + 0x100000000, 0});
    CK_ULONG count = 0;
    EXPECT_EQ(TOK(m_module, ReadObject)(slot, object, list.data(), &count, list.size()), CKR_OK);
    list.resize(1);
    list.shrink_to_fit();
    count = 0;
    EXPECT_EQ(TOK(m_module, ReadObject)(slot, object, list.data(), &count, 1),
              CKR_BUFFER_TOO_SMALL);
    CK_BYTE small[1];
    count = 5000;
    EXPECT_EQ(TOK(m_module, Digest)(slot, small, 1, small, &count), CKR_MECHANISM_INVALID);
}

TEST_F(CallTest, TakesNullPointers) {
    const auto call = [&](CK_BYTE number, CK_RV refusal) {
#define CALL(name) CallWithNull(TOK(m_module, name), number)
        for (const CK_RV rv :
             {CALL(GetSlotList), CALL(GetSlotInfo), CALL(GetTokenInfo), CALL(GetDeviceStatus),
              CALL(GetDeviceError), CALL(GetMechanismList), CALL(GetMechanismInfo), CALL(GetParam),
              CALL(InitToken), CALL(FindObject), CALL(ReadObject), CALL(WriteObject),
              CALL(SignInit), CALL(DecryptInit), CALL(Sign), CALL(Decrypt), CALL(GenerateKeyPair)})
            EXPECT_EQ(rv, CKR_ARGUMENTS_BAD);
        for (const CK_RV rv :
             {CALL(SignRecoverInit), CALL(VerifyInit), CALL(VerifyRecoverInit), CALL(EncryptInit),
              CALL(DigestInit), CALL(SignRecover), CALL(Verify), CALL(VerifyRecover), CALL(Digest),
              CALL(GenerateKey), CALL(SeedRandom), CALL(GenerateRandom)})
            EXPECT_EQ(rv, refusal);
#undef CALL
    };
    call(0, CKR_HOST_MEMORY);
    Start();
    call(0, CKR_MECHANISM_INVALID);
    call(2, CKR_SLOT_ID_INVALID);
}

TEST_F(CallTest, AsksTheUserAtEachCallWhetherItMayLog) {
    const CK_SLOT_ID slot = Start();
    const std::string before = m_log->Text();
    LogConfigurator::SetUserConsent(true, false, true);
    EXPECT_EQ(TOK(m_module, Open)(slot), CKR_OK);
    EXPECT_EQ(m_log->Text(), before);
    LogConfigurator::SetUserConsent(true, true, true);
    EXPECT_EQ(TOK(m_module, Open)(slot), CKR_OK);
    EXPECT_NE(m_log->Text().find("TOK_Open", before.size()), std::string::npos);
}

TEST_F(CallTest, StartsAndEndsAgain) {
    Start();
    const CK_SLOT_ID slot = Start();
    EXPECT_EQ(TOK(m_module, Open)(slot), CKR_OK);
    EXPECT_EQ(TOK(m_module, Finalize)(nullptr), CKR_OK);
    EXPECT_EQ(TOK(m_module, Open)(slot), CKR_HOST_MEMORY);
    EXPECT_EQ(TOK(m_module, Finalize)(nullptr), CKR_OK);
    EXPECT_EQ(TOK(m_module, Open)(Start()), CKR_OK);
}

TEST_F(CallTest, EndsWhileOtherThreadsCall) {
    std::atomic<bool> isOver{false};
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i)
        threads.emplace_back([&] {
            while (!isOver) {
                CK_ULONG count = 0;
                CK_TOKEN_INFO info;
                CK_BYTE name[512] = {};
                TOK(m_module, GetSlotList)(CK_TRUE, nullptr, &count);
                TOK(m_module, GetTokenInfo)(0, &info, name);
            }
        });
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(TOK(m_module, Initialize)(nullptr), CKR_OK);
        std::thread other([&] { EXPECT_EQ(TOK(m_module, Finalize)(nullptr), CKR_OK); });
        EXPECT_EQ(TOK(m_module, Finalize)(nullptr), CKR_OK);
        other.join();
    }
    isOver = true;
    for (std::thread& thread : threads)
        thread.join();
}

TEST_F(CallTest, BeginsAnewInAForkedChild) {
    ChildProcess other([&](const ChildProcess::Parent& parent) {
        const CK_SLOT_ID slot = Start();
        TOK(m_module, SetParam)(slot, TOKPARAM_LOCK, 0, nullptr);
        parent.Report('l');
        parent.Wait();
        TOK(m_module, SetParam)(slot, TOKPARAM_UNLOCK, 0, nullptr);
        return TOK(m_module, Finalize)(nullptr) == CKR_OK ? 0 : 1;
    });
    ASSERT_EQ(other.Next(), 'l');
    EXPECT_EQ(TOK(m_module, Initialize)(nullptr), CKR_OK);
    // This call waits for the card while the children are made.
    std::thread caller([&] {
        CK_ULONG count = 0;
        EXPECT_EQ(TOK(m_module, GetSlotList)(CK_TRUE, nullptr, &count), CKR_OK);
        CK_BYTE pin[] = "1234";
        EXPECT_EQ(TOK(m_module, Login)(0, CKU_USER, pin, 4), CKR_OK);
    });
    while (m_log->Text().find("TOK_Login") == std::string::npos)
        usleep(10000);
    usleep(100000); // a fork while the thread still allocates stops the sanitizer's allocator
    ChildProcess ending([&](const ChildProcess::Parent&) {
        alarm(20);
        return TOK(m_module, Open)(0) == CKR_HOST_MEMORY &&
                       TOK(m_module, Finalize)(nullptr) == CKR_OK
                   ? 0
                   : 1;
    });
    EXPECT_EQ(ending.Join(), 0);
    ChildProcess starting([&](const ChildProcess::Parent& parent) {
        alarm(20);
        const CK_RV rv = TOK(m_module, Initialize)(nullptr);
        parent.Report('i');
        parent.Wait();
        const bool isOpen = rv == CKR_OK && TOK(m_module, Open)(Start()) == CKR_OK;
        return isOpen && TOK(m_module, Finalize)(nullptr) == CKR_OK ? 0 : 1;
    });
    EXPECT_EQ(starting.Next(), 'i');
    other.Tell();
    caller.join();
    starting.Tell();
    EXPECT_EQ(starting.Join(), 0);
    EXPECT_EQ(other.Join(), 0);
}

} // namespace
