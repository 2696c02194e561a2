// The exported functions as they are: their names, their log, and calls at odd times.
#include "SmallCards.h"
#include "TestLog.h"
#include "TokenModule/token_module.h"

#include <dlfcn.h>
#include <sys/wait.h>

#include <atomic>
#include <filesystem>
#include <thread>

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
            Find<decltype(TOK_Finalize)>("TOK_Finalize")(nullptr);
    }

    template <typename Function>
    Function* Find(const char* name) const {
        return m_module.Find<Function>(name);
    }
#define TOK(name) Find<decltype(TOK_##name)>("TOK_" #name)

    CK_SLOT_ID Start() const {
        CK_VERSION version = {};
        EXPECT_EQ(TOK(Initialize)(&version), CKR_OK);
        CK_SLOT_ID slots[16];
        CK_ULONG count = std::size(slots);
        EXPECT_EQ(TOK(GetSlotList)(CK_TRUE, slots, &count), CKR_OK);
        EXPECT_EQ(count, 1U);
        return slots[0];
    }

    const LoadedLibrary m_module{SMALL_TOKEN_LIBRARY};
    std::unique_ptr<TestLog> m_log;
};

TEST_F(CallTest, Dump) {
    const CK_SLOT_ID slot = Start();
    CK_BYTE b[600] = "1234"; CK_ULONG n = sizeof b, o=3; CK_SLOT_INFO si; CK_TOKEN_INFO ti; CK_MECHANISM_INFO mi; DEVICE_STATUS ds{};
    CK_BBOOL yes = 1; CK_ULONG h = 0; CK_OBJECT_CLASS c = CKO_PRIVATE_KEY;
    CK_MECHANISM m = {CKM_RSA_PKCS, nullptr, 0};
    CK_MECHANISM m2 = {CKM_RSA_PKCS_PSS, b, 4};
    CK_ATTRIBUTE a[] = {{CKA_CLASS, &c, 8}, {CKA_VALUE, b, 20}, {CKA_PRIVATE_EXPONENT, b, 20}, {0x999, b, 2}, {CKA_LABEL, b, 4}, {CKA_START_DATE, b, 8}, {CKA_MODULUS, nullptr, 0}};
    TOK(GetSlotInfo)(slot, &si, b); TOK(GetTokenInfo)(slot, &ti, b);
    TOK(Open)(slot); TOK(GetDeviceStatus)(slot, &ds); TOK(GetDeviceError)(slot, &n);
    n = 9; CK_ULONG types[9]; TOK(GetMechanismList)(slot, types, &n); TOK(GetMechanismInfo)(slot, CKM_RSA_PKCS, &mi);
    n = 8; TOK(GetParam)(slot, 99, &n, b); TOK(SetParam)(slot, 99, 4, b);
    CK_BYTE pin[] = "1234";
    TOK(InitPIN)(slot, pin, 4); TOK(SetPIN)(slot, 2, pin, 4, pin, 3);
    TOK(Login)(slot, CKU_USER, pin, 4);
    TOK(FindObject)(slot, &h, &c, &yes); TOK(FindObject)(slot, &o, nullptr, nullptr);
    n = 0; CK_ATTRIBUTE r[20]; TOK(ReadObject)(slot, h, r, &n, 20);
    n = 0; TOK(ReadObject)(slot, h, r, &n, 1);
    CK_BYTE l[300]; CK_ATTRIBUTE r2[] = {{CKA_LABEL, l, 300}, {CKA_ID, l, 1}}; n = 1; TOK(ReadObject)(slot, h, r2, &n, 1);
    TOK(WriteObject)(slot, &(o = 77), a, std::size(a)); TOK(DestroyObject)(slot, 77);
    TOK(SignInit)(slot, &m, h, nullptr, 0); n = sizeof b; CK_BYTE s[600]; TOK(Sign)(slot, pin, 4, s, &n);
    TOK(SignRecoverInit)(slot, &m2, h, a, 1); TOK(VerifyInit)(slot, &m2, h, a, 1); TOK(VerifyRecoverInit)(slot, &m2, h, a, 1);
    TOK(EncryptInit)(slot, &m2, h, a, 1); TOK(DecryptInit)(slot, &m, h, a, 1); TOK(DigestInit)(slot, &m2);
    n = 5; TOK(SignRecover)(slot, pin, 4, s, &n); TOK(Verify)(slot, pin, 4, s, n); TOK(VerifyRecover)(slot, pin, 4, s, &n);
    TOK(Digest)(slot, pin, 4, s, &n); n = 600; TOK(Decrypt)(slot, s, 256, b, &n, 1);
    TOK(GenerateKey)(slot, &m, 5); TOK(GenerateKeyPair)(slot, &m, 5, 6); TOK(SeedRandom)(slot, b, 6); TOK(GenerateRandom)(slot, b, 7);
    Find<CK_RV(CK_SLOT_ID, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*)>("_Z11TOK_EncryptmPhmS_Pm")(slot, pin, 4, s, &n);
    Find<CK_RV(CK_SLOT_ID)>("_Z14TOK_CheckTokenm")(slot);
    Find<CK_RV(CK_ULONG*, CK_BYTE*, CK_ULONG*)>("_Z16TOK_GetLastErrorPmPhS_")(&n, b, &o);
    CK_BYTE label[33] = "01234567890123456789012345678901"; TOK(InitToken)(slot, pin, 4, label);
    TOK(Logout)(slot); TOK(Close)(slot); TOK(Finalize)(nullptr);
    WriteFile("/tmp/traces_dump.log", m_log->Text());
}

} // namespace
