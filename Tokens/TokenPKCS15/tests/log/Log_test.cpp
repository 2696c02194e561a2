// What the logs of a program with a PKCS#15 card never tell, and who is asked for them.
#include "Der.h"
#include "OpenSsl.h"
#include "P15Information.h"
#include "P15Installation.h"
#include "PcscService.h"
#include "RsaNumbers.h"
#include "p11mux/tests/Program.h"
#include "p11mux/tests/ProgramLogs.h"

#include <string>
#include <vector>

using namespace test;

namespace {

// PKCS#11 takes PINs through pointers that aren't const, hence the reference to a changeable
// string. The pointer holds while the string lives and isn't resized.
CK_BYTE* BytesOf(std::string& text) {
    return reinterpret_cast<CK_BYTE*>(text.data());
}

// Runs the library on an inserted card while its logs are collected. The order of the members
// matters: the session is destroyed first, then the library, then the logs, and the card and its
// service last.
class LogsOfPrograms : public testing::Test {
protected:
    LogsOfPrograms() { P15Information().PutOn(*m_card); }
    // The library is started here and not in the constructor, since a skip in SetUp keeps the test
    // body from running. The three pointers and optionals then stay empty.
    void SetUp() override {
        if (!TestLog::IsPossible())
            GTEST_SKIP() << "the private key belongs to somebody else";
        m_logs = std::make_unique<ProgramLogs<P15Installation>>("TokenPKCS15", P15_TOKEN_LIBRARY);
        m_library = std::make_unique<Library>();
        m_library->Start();
        m_session.emplace(*m_library, m_library->Slots().front());
    }

    CK_RV LogIn(CK_USER_TYPE user, std::string pin) const {
        return (*m_library)->C_Login(*m_session, user, BytesOf(pin), pin.size());
    }
    // The attributes point into values and the locals, which therefore have to live until
    // C_CreateObject returns. As CKA_PRIVATE is set, the user must be logged in. A failure is
    // reported and gives handle 0.
    CK_OBJECT_HANDLE Create(CK_OBJECT_CLASS objectClass,
                            std::vector<std::pair<CK_ATTRIBUTE_TYPE, Bytes>> values) const {
        CK_BBOOL yes = CK_TRUE;
        std::vector<CK_ATTRIBUTE> attributes = {{CKA_CLASS, &objectClass, sizeof objectClass},
                                                {CKA_TOKEN, &yes, sizeof yes},
                                                {CKA_PRIVATE, &yes, sizeof yes}};
        for (auto& [type, value] : values)
            attributes.push_back({type, value.data(), value.size()});
        CK_OBJECT_HANDLE object = 0;
        EXPECT_EQ(
            (*m_library)->C_CreateObject(*m_session, attributes.data(), attributes.size(), &object),
            CKR_OK);
        return object;
    }

    const PcscService m_service;
    const std::shared_ptr<KestrelCard> m_card = KestrelCard::Issued();
    const InsertedCard m_inserted{m_card};
    std::unique_ptr<ProgramLogs<P15Installation>> m_logs;
    std::unique_ptr<Library> m_library;
    std::optional<Session> m_session;
};

} // namespace

TEST_F(LogsOfPrograms, ShowNoSecrets) {
    std::string ownPin = "58273946", wrongPin = "91827364", unblocked = "64738291",
                administratorPin = "12345678", pin = "1234";
    const std::string signedText = "what was signed", deciphered = "deciphered text",
                      note = "a note for the user alone", noteName = "what it is about";
    const auto bytes = [](const std::string& text) { return Bytes(text.begin(), text.end()); };
    const Library& library = *m_library;

    EXPECT_EQ(LogIn(CKU_USER, pin), CKR_OK);
    EXPECT_EQ(
        library->C_SetPIN(*m_session, BytesOf(pin), pin.size(), BytesOf(ownPin), ownPin.size()),
        CKR_OK);
    EXPECT_EQ(library->C_Logout(*m_session), CKR_OK);
    // The failed login leaves nobody logged in, so the administrator can log in next. He must log
    // out again after C_InitPIN, because PKCS#11 doesn't let both be logged in at once.
    EXPECT_EQ(LogIn(CKU_USER, wrongPin), CKR_PIN_INCORRECT);
    EXPECT_EQ(LogIn(CKU_SO, administratorPin), CKR_OK);
    EXPECT_EQ(library->C_InitPIN(*m_session, BytesOf(unblocked), unblocked.size()), CKR_OK);
    EXPECT_EQ(library->C_Logout(*m_session), CKR_OK);
    EXPECT_EQ(LogIn(CKU_USER, unblocked), CKR_OK);

    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Signing key");
    CK_MECHANISM mechanism = {CKM_RSA_PKCS, nullptr, 0};
    m_session->Sign(mechanism, key, bytes(signedText));
    Bytes cryptogram = EncryptFor(TestRsaKey(), bytes(deciphered));
    Bytes plain(256);
    CK_ULONG length = plain.size();
    EXPECT_EQ(library->C_DecryptInit(*m_session, &mechanism, key), CKR_OK);
    EXPECT_EQ(
        library->C_Decrypt(*m_session, cryptogram.data(), cryptogram.size(), plain.data(), &length),
        CKR_OK);

    const Key imported = LoadKey("other-rsa.pem");
    std::vector<std::pair<CK_ATTRIBUTE_TYPE, Bytes>> numbers;
    std::vector<std::string> secrets = {ownPin,     wrongPin,   unblocked, administratorPin,
                                        signedText, deciphered, note,      noteName};
    for (const auto& [type, name] : kRsaNumbers) {
        numbers.emplace_back(type, Parameter(imported, name));
        // The size is taken after the number was added, so the first two numbers are left out and
        // the third is the first secret. This depends on the order of kRsaNumbers.
        if (numbers.size() > 2)
            secrets.emplace_back(numbers.back().second.begin(), numbers.back().second.end());
    }
    const CK_KEY_TYPE type = CKK_RSA;
    // PKCS#11 wants the key type as a CK_ULONG in the machine's own byte order, so its memory is
    // copied as it is. It is added after the loop and so doesn't count as a secret.
    const auto* const typeBytes = reinterpret_cast<const CK_BYTE*>(&type);
    numbers.emplace_back(CKA_KEY_TYPE, Bytes(typeBytes, typeBytes + sizeof type));
    Create(CKO_PRIVATE_KEY, numbers);
    const CK_OBJECT_HANDLE data =
        Create(CKO_DATA, {{CKA_LABEL, bytes(noteName)}, {CKA_VALUE, bytes(note)}});
    EXPECT_EQ(m_session->Read(data, CKA_LABEL), bytes(noteName));
    EXPECT_EQ(m_session->Read(data, CKA_VALUE), bytes(note));
    // Ends the library before the logs are read, so that they also cover what is logged on the way
    // out.
    EXPECT_EQ(library->C_Finalize(nullptr), CKR_OK);

    const std::string logs = m_logs->Text();
    // Without these lines an empty log would pass the search for secrets below.
    for (const char* line : {"C_Login", "TOK_Login", "00 2A 80 86", "[DumpUnusedSpaces]: 30 "})
        EXPECT_NE(logs.find(line), logs.npos) << line;
    // The distance from the first element is the index, so a failure names the secret by its
    // number, 0 for ownPin, without printing it.
    for (const std::string& secret : secrets)
        EXPECT_FALSE(Shows(logs, secret, 8)) << &secret - secrets.data();
}

TEST_F(LogsOfPrograms, TellWhatCantBeDecoded) {
    // A session doesn't survive C_Finalize, so this one goes first, and another is opened once the
    // card has its new files.
    m_session.reset();
    EXPECT_EQ((*m_library)->C_Finalize(nullptr), CKR_OK);
    // The a8 entry takes 10 bytes. At offset 10 stands a0 02 30 05, whose inner sequence promises
    // 5 bytes and has none. The a7 entry fills offsets 14 to 23 and must still lead to file 44 14.
    // At 24 the length after a4 is cut off.
    m_card->AddFile(P15Information::kObjectDirectory,
                    Der("a8(30(04(50154416))) a0(3005) a7(30(04(50154414))) a482"));
    // The first entry is 30 05 0c 03 and three letters, 7 bytes. The second promises 0x7fff bytes
    // but has 7 behind its 4 bytes of header, so 11 are reported at offset 7.
    m_card->AddFile(P15Information::kPublicData, Der("30(0c('bad')) 30827fff 'cut off'"));
    m_library->Start();
    m_session.emplace(*m_library, m_library->Slots().front());
    EXPECT_EQ(m_session->Find(CKO_DATA, "bad"), 0U);
    const std::string logs = m_logs->Text();
    for (const char* line : {"4 bytes at offset 10 of file 3F 00 50 15 50 31",
                             "2 bytes at offset 24 of file 3F 00 50 15 50 31",
                             "7 bytes at offset 0 of file 3F 00 50 15 44 14",
                             "11 bytes at offset 7 of file 3F 00 50 15 44 14"})
        EXPECT_NE(logs.find("Can't decode " + std::string(line)), logs.npos) << line;
    m_session->Find(CKO_DATA, "bad"); // reads nothing more
    // The search starts where the earlier text ended, so it finds just what the second Find has
    // added.
    EXPECT_EQ(m_logs->Text().find("Can't decode", logs.size()), logs.npos);
    EXPECT_EQ((*m_library)->C_Finalize(nullptr), CKR_OK);
}

TEST_F(LogsOfPrograms, WantConsentForACardThatWasThereBefore) {
    WriteFile(std::string(getenv("VC_SYSTEM_PATH")) + "/libconf", "usr: /nowhere\n");
    m_session.reset();
    EXPECT_EQ((*m_library)->C_Finalize(nullptr), CKR_OK);
    LogConfigurator::SetUserConsent(true, true, false);
    m_library->Start();
    // Called for its effect alone. The card has stayed inserted since the fixture was made, so it
    // is there before this start.
    m_library->Slots();
    EXPECT_TRUE(LogConfigurator::IsUserPrompted());
    EXPECT_FALSE(LogConfigurator::GetUserConsent());
    EXPECT_EQ((*m_library)->C_Finalize(nullptr), CKR_OK);
}
