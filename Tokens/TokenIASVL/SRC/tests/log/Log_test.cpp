// What the logs of a program with an IAS card tell, and what they never do.
#include "CallWithNull.h"
#include "CardInformation.h"
#include "IasInstallation.h"
#include "OpenSsl.h"
#include "PcscService.h"
#include "RsaNumbers.h"
#include "TokenModule/token_module.h"
#include "p11mux/tests/Program.h"
#include "p11mux/tests/ProgramLogs.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

namespace {

using test::Bytes;

// The logs are set up before the library is loaded and started. Members are destroyed in reverse
// order, so the library goes first, then its logs, then the inserted card and the service.
class LogTest : public testing::Test {
protected:
    using Logs = test::ProgramLogs<test::IasInstallation>;

    LogTest() { test::CardInformation().PutOn(*m_card); }
    void SetUp() override {
        if (!test::TestLog::IsPossible())
            GTEST_SKIP() << "the private key belongs to somebody else";
        m_logs = std::make_unique<Logs>("TokenIASVL", IAS_TOKEN_LIBRARY);
        m_library = std::make_unique<test::Library>();
        m_library->Start();
    }
    // The leak checker takes what running threads hold for lost.
    void TearDown() override {
        // Null if SetUp skipped the test, since TearDown runs even then. Tests that have already
        // finalized the library call it a second time here, which is why the result isn't checked.
        if (m_library)
            (*m_library)->C_Finalize(nullptr);
    }

    const test::PcscService m_service;
    const std::shared_ptr<test::IasCard> m_card = test::IasCard::Issued();
    test::InsertedCard m_inserted{m_card};
    std::unique_ptr<Logs> m_logs;
    std::unique_ptr<test::Library> m_library;
};

// Sends PINs, a private key, a deciphered text and a private note through the library, then
// searches the logs twice: for lines that prove the steps were logged, and for the secrets, which
// mustn't be there.
TEST_F(LogTest, ShowsNoSecret) {
    std::string pin = "1234", ownPin = "58273946", wrongPin = "91827364", unblocked = "64738291",
                administratorPin = "12345678", text = "what was enciphered",
                note = "a note for the user alone";
    const auto bytes = [](std::string& value) { return reinterpret_cast<CK_BYTE*>(value.data()); };
    const test::Library& library = *m_library;
    const test::Session session(library);
    session.LogIn(pin);
    EXPECT_EQ(library->C_SetPIN(session, bytes(pin), pin.size(), bytes(ownPin), ownPin.size()),
              CKR_OK);
    // PKCS #11 refuses C_Login while somebody is logged in. Without this logout the wrong PIN
    // wouldn't be tried at all, and the administrator couldn't log in after it.
    EXPECT_EQ(library->C_Logout(session), CKR_OK);
    EXPECT_EQ(library->C_Login(session, CKU_USER, bytes(wrongPin), wrongPin.size()),
              CKR_PIN_INCORRECT);
    EXPECT_EQ(library->C_Login(session, CKU_SO, bytes(administratorPin), administratorPin.size()),
              CKR_OK);
    // The administrator gives the user a new PIN, so the login below has to use this one and no
    // longer ownPin.
    EXPECT_EQ(library->C_InitPIN(session, bytes(unblocked), unblocked.size()), CKR_OK);
    EXPECT_EQ(library->C_Logout(session), CKR_OK);
    session.LogIn(unblocked);

    const test::Key rsa = test::LoadKey("other-rsa.pem");
    CK_OBJECT_CLASS objectClass = CKO_PRIVATE_KEY;
    CK_KEY_TYPE type = CKK_RSA;
    CK_BBOOL yes = CK_TRUE;
    std::vector<CK_ATTRIBUTE> attributes = {{CKA_CLASS, &objectClass, sizeof objectClass},
                                            {CKA_KEY_TYPE, &type, sizeof type},
                                            {CKA_TOKEN, &yes, sizeof yes}};
    // The template will hold pointers into these buffers. The list is therefore complete before
    // the first pointer is taken, and it has to outlive C_CreateObject.
    std::vector<Bytes> numbers;
    for (const auto& [attribute, name] : test::kRsaNumbers)
        numbers.push_back(test::Parameter(rsa, name));
    // Three attributes stand before them, so numbers[i] gets index 3 + i. The swap with index 6
    // thus puts numbers[3] in front, one of those that count as secret below.
    for (std::size_t i = 0; i < numbers.size(); ++i)
        attributes.push_back({test::kRsaNumbers[i].type, numbers[i].data(), numbers[i].size()});
    // The first attribute of a template is shown, without its value.
    std::swap(attributes.front(), attributes[6]);
    CK_OBJECT_HANDLE key = 0;
    EXPECT_EQ(library->C_CreateObject(session, attributes.data(), attributes.size(), &key), CKR_OK);

    // OpenSSL enciphers outside the library, so the text can reach the logs only through
    // C_Decrypt. With no padding chosen, it uses PKCS #1 v1.5 for RSA, which CKM_RSA_PKCS expects.
    const test::Handle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(rsa.get(), nullptr),
                                             EVP_PKEY_CTX_free);
    Bytes block(256), plain(256);
    std::size_t blockLength = block.size();
    CK_ULONG length = plain.size();
    EVP_PKEY_encrypt_init(context.get());
    EXPECT_EQ(EVP_PKEY_encrypt(context.get(), block.data(), &blockLength, bytes(text), text.size()),
              1);
    CK_MECHANISM mechanism = {CKM_RSA_PKCS, nullptr, 0};
    EXPECT_EQ(library->C_DecryptInit(session, &mechanism, key), CKR_OK);
    EXPECT_EQ(library->C_Decrypt(session, block.data(), blockLength, plain.data(), &length),
              CKR_OK);
    EXPECT_EQ(std::string(plain.begin(), plain.begin() + length), text);

    // The key's template points to this variable too, but isn't used any more.
    objectClass = CKO_DATA;
    CK_ATTRIBUTE data[] = {{CKA_CLASS, &objectClass, sizeof objectClass},
                           {CKA_TOKEN, &yes, sizeof yes},
                           {CKA_PRIVATE, &yes, sizeof yes},
                           {CKA_VALUE, note.data(), note.size()}};
    CK_OBJECT_HANDLE object = 0;
    EXPECT_EQ(library->C_CreateObject(session, data, std::size(data), &object), CKR_OK);
    EXPECT_EQ(session.Read(session.Find(CKO_DATA, "Private data"), CKA_VALUE),
              test::FromHex("44556677"));
    EXPECT_EQ(session.Read(session.Find(CKO_DATA, "Public data"), CKA_VALUE),
              test::FromHex("00112233"));
    // Ends the library before the logs are read, so that what it writes while ending is searched
    // as well.
    EXPECT_EQ(library->C_Finalize(nullptr), CKR_OK);

    const std::string logs = m_logs->Text();
    // Without these lines an empty log would pass. The last one is the card's answer with the
    // public data: such bytes are shown, whereas the private 44 55 66 77 mustn't be.
    for (const char* line :
         {"C_Login", "TOK_Login", "    pAID = \"\"", "00 2A 80 86", "<- 00 11 22 33 90 00"})
        EXPECT_NE(logs.find(line), logs.npos) << line;
    EXPECT_FALSE(test::Shows(logs, "\x44\x55\x66\x77"));
    std::vector<std::string> secrets = {ownPin, wrongPin, unblocked, administratorPin, text, note};
    // Numbers 0 and 1 aren't treated as secret.
    for (std::size_t i = 2; i < numbers.size(); ++i)
        secrets.emplace_back(numbers[i].begin(), numbers[i].end());
    // A failure names the secret by its index and doesn't print it: 0 is ownPin, 4 the text, 5 the
    // note, and 6 is numbers[2].
    for (const std::string& secret : secrets)
        EXPECT_FALSE(test::Shows(logs, secret, 8)) << &secret - secrets.data();
}

// Calls the token library's functions directly, not through PKCS #11. With null pointers each has
// to return an error, and the log has to cope with showing such arguments.
TEST_F(LogTest, ShowsCallsWithNullPointers) {
    const test::LoadedLibrary module(IAS_TOKEN_LIBRARY);
    for (const CK_BYTE number : {0, 2}) {
// Takes both the type and the exported name from one word, so the two can't differ.
#define CALL(name) test::CallWithNull(module.Find<decltype(name)>(#name), number)
        for (const CK_RV rv :
             {CALL(TOK_GetSlotList),      CALL(TOK_GetSlotInfo),    CALL(TOK_GetTokenInfo),
              CALL(TOK_GetDeviceStatus),  CALL(TOK_GetDeviceError), CALL(TOK_GetMechanismList),
              CALL(TOK_GetMechanismInfo), CALL(TOK_GetParam),       CALL(TOK_FindObject),
              CALL(TOK_ReadObject),       CALL(TOK_WriteObject),    CALL(TOK_SignInit),
              CALL(TOK_DecryptInit),      CALL(TOK_Sign),           CALL(TOK_Decrypt),
              CALL(TOK_GenerateKeyPair),  CALL(TOK_DeriveKey),      CALL(TOK_EncryptInit),
              CALL(TOK_DigestInit),       CALL(TOK_Digest),         CALL(TOK_Verify),
              CALL(TOK_VerifyRecover),    CALL(TOK_Encrypt),        CALL(TOK_GenerateKey),
              CALL(TOK_SeedRandom),       CALL(TOK_GenerateRandom)})
            EXPECT_NE(rv, CKR_OK);
#undef CALL
    }
    // Comes from the round with number 2: the pointer is shown as 0x0, and the length as it was
    // passed.
    EXPECT_NE(m_logs->Text().find("\nTOK_GenerateRandom <--\n(\n    pRandomData         = 0x0\n"
                                  "    ulRandomLen         = 2\n)\n"),
              std::string::npos);
}

// Runs at a program's end after the library's own static objects have ended.
struct LastStep {
    ~LastStep() {
        if (work)
            work();
    }
    // Empty unless a test sets it, and then the destructor does nothing.
    std::function<void()> work;
} g_lastStep;

// The library's threads may still write to the logs then.
TEST_F(LogTest, LastsUntilTheProgramHasEnded) {
    EXPECT_EQ((*m_library)->C_Finalize(nullptr), CKR_OK);
    m_inserted.Pull();
    test::ChildProcess program([this](const test::ChildProcess::Parent& parent) {
        m_library->Start();
        EXPECT_FALSE(m_library->HasToken()); // from now on it waits for a card
        // Called by g_lastStep's destructor during std::exit. That doesn't unwind the stack, so
        // parent, held by reference, still exists. The process stays here until Tell(), and _exit
        // then leaves without any further cleaning up.
        g_lastStep.work = [&] {
            parent.Report('e');
            parent.Wait();
            _exit(0);
        };
        std::exit(0); // without C_Finalize
        return 1;
    });
    ASSERT_EQ(program.Next(), 'e');
    // The child is now in its last step. Only text from this position on counts, so a match proves
    // that a thread wrote after the static objects had ended.
    const std::size_t before = m_logs->Text().size();
    const test::InsertedCard inserted(m_card);
    EXPECT_TRUE(test::Becomes(
        [&] { return m_logs->Text().find("SCardLocateCards", before) != std::string::npos; }));
    program.Tell();
    // A crash of that thread would show as another exit code.
    EXPECT_EQ(program.Join(), 0);
}

TEST_F(LogTest, TellsWhatCantBeDecoded) {
    EXPECT_EQ((*m_library)->C_Finalize(nullptr), CKR_OK);
    // The gap is a whole element of 3 bytes. The record is a sequence of 5 bytes that holds just
    // the text "b" (0x62), too little for an object.
    const std::string gap = "0401ff", record = "30030c0162";
    // The record takes bytes 0 to 4. At offset 5 follows a header that announces 0x7fff bytes, of
    // which only one is there, so the remaining 5 bytes are reported.
    m_card->AddFile(test::CardInformation::kCertificates, test::FromHex(record + "30827fff00"));
    // Here the record starts at 4, after 3 bytes of gap and a single ff. Neither of these may be
    // reported in its place.
    m_card->AddFile(test::CardInformation::kDataContainers, test::FromHex(gap + "ff" + record));
    m_library->Start();
    const test::Session session(*m_library);
    const std::string logs = m_logs->Text();
    for (const char* line : {"5 bytes at offset 0 of file 3F 00 50 15 44 07",
                             "5 bytes at offset 5 of file 3F 00 50 15 44 07",
                             "5 bytes at offset 4 of file 3F 00 50 15 44 08"})
        EXPECT_NE(logs.find("Can't decode " + std::string(line)), logs.npos) << line;
    EXPECT_EQ(logs.find("offset 0 of file 3F 00 50 15 44 08"), logs.npos); // the gap
    session.LogIn("1234");
    EXPECT_EQ(session.Find(CKO_CERTIFICATE, "b"), 0U); // reads nothing more
    // The search starts where the earlier text ended, so it finds only complaints that the login
    // and the search for "b" have added.
    EXPECT_EQ(m_logs->Text().find("Can't decode", logs.size()), logs.npos);
}

// The card was there before the program, and its user takes long to answer.
TEST_F(LogTest, WaitsForTheUsersConsent) {
    const std::string root = getenv("VC_SYSTEM_PATH");
    test::WriteFile(root + "/libconf", "usr: " + root + "\n");
    // Without arguments the script succeeds at once. With some it sleeps for 11 seconds, like a
    // user who doesn't answer.
    test::WriteFile(root + "/bin/PinPrompter", "#!/bin/sh\n[ $# = 0 ] || exec sleep 11\n");
    std::filesystem::permissions(root + "/bin/PinPrompter", std::filesystem::perms::owner_all);
    // SetUp started the library before these files existed, so it is ended here and started again
    // with them in place.
    EXPECT_EQ((*m_library)->C_Finalize(nullptr), CKR_OK);
    LogConfigurator::SetUserConsent(true, true, false);
    m_library->Start();
    EXPECT_TRUE(m_library->HasToken(m_library->Slots().front()));
    EXPECT_FALSE(LogConfigurator::GetUserConsent());
}

} // namespace
