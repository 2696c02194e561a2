// What the library's log must never show.
#include "Program.h"
#include "TestLog.h"

#include <cctype>
#include <filesystem>
#include <string>

namespace {

using test::Bytes;

// Fixture whose log directory, reached through m_log, stays readable after the library has been
// unloaded, so one test can drive the library and then search what was written.
class LoggedProgram : public test::LogTest {
protected:
    LoggedProgram() : LogTest("p11mux") {}

    // Joins the regular files that lie directly in the log directory; subdirectories are not
    // entered. The iterator gives no fixed order, so a search in the result must not depend on
    // which file comes first.
    std::string ReadLogs() const {
        std::string logs;
        for (const auto& file : std::filesystem::directory_iterator(m_log->Root().Path())) {
            if (file.is_regular_file())
                logs += test::ReadFile(file.path());
        }
        return logs;
    }
};

TEST_F(LoggedProgram, WritesNoSecretToTheLog) {
    std::string pin = test::TestModule::kPin, newPin = "new-PIN-9", wrongPin = "wrong-PIN";
    std::string message = "what was enciphered", value = "key of 32 bytes, as one imports!";
    Bytes random(32);
    // PKCS#11 takes non-const byte pointers, so the strings are passed as they lie in memory and
    // must outlive the call.
    const auto bytes = [](std::string& text) { return reinterpret_cast<CK_BYTE*>(text.data()); };

    const test::TestModule module(m_log->Root().Path());
    test::Library library;
    library.Start();
    const test::Session session(library);
    session.LogIn();
    EXPECT_EQ(library->C_SetPIN(session, bytes(pin), pin.size(), bytes(newPin), newPin.size()),
              CKR_OK);
    EXPECT_EQ(library->C_Logout(session), CKR_OK);
    EXPECT_EQ(library->C_Login(session, CKU_USER, bytes(wrongPin), wrongPin.size()),
              CKR_PIN_INCORRECT);
    session.LogIn(newPin);
    EXPECT_EQ(library->C_GenerateRandom(session, random.data(), random.size()), CKR_OK);

    CK_OBJECT_CLASS objectClass = CKO_PRIVATE_KEY;
    CK_KEY_TYPE type = CKK_EC;
    CK_BBOOL yes = CK_TRUE, no = CK_FALSE;
    Bytes curve = test::FromHex("06082a8648ce3d030107");
    // Extractable and not sensitive, so that the value can be read back below. The secret thus
    // crosses the interface in both directions, once in a template and once in an answer.
    CK_ATTRIBUTE attributes[] = {{CKA_CLASS, &objectClass, sizeof objectClass},
                                 {CKA_KEY_TYPE, &type, sizeof type},
                                 {CKA_TOKEN, &yes, sizeof yes},
                                 {CKA_EXTRACTABLE, &yes, sizeof yes},
                                 {CKA_SENSITIVE, &no, sizeof no},
                                 {CKA_EC_PARAMS, curve.data(), curve.size()},
                                 {CKA_VALUE, value.data(), value.size()}};
    CK_OBJECT_HANDLE key = 0;
    EXPECT_EQ(library->C_CreateObject(session, attributes, std::size(attributes), &key), CKR_OK);
    EXPECT_EQ(session.Read(key, CKA_VALUE), Bytes(value.begin(), value.end()));

    CK_MECHANISM rsa = {CKM_RSA_PKCS, nullptr, 0};
    Bytes data(256), output(256);
    // Both lengths go in as the room available and come back as the bytes written; the decryption
    // takes dataLength as its input size.
    CK_ULONG dataLength = data.size(), length = output.size();
    EXPECT_EQ(library->C_EncryptInit(session, &rsa, session.Find(CKO_PUBLIC_KEY, "RSA key")),
              CKR_OK);
    EXPECT_EQ(library->C_Encrypt(session, bytes(message), message.size(), data.data(), &dataLength),
              CKR_OK);
    EXPECT_EQ(library->C_DecryptInit(session, &rsa, session.Find(CKO_PRIVATE_KEY, "RSA key")),
              CKR_OK);
    EXPECT_EQ(library->C_Decrypt(session, data.data(), dataLength, output.data(), &length), CKR_OK);
    EXPECT_EQ(length, message.size());
    // Finalizing and unloading come before the logs are read, so lines written during shutdown are
    // searched as well.
    EXPECT_EQ(library->C_Finalize(nullptr), CKR_OK);
    library.Unload();

    // Whatever stands between the digits of a dump.
    const std::string logs = ReadLogs();
    // Only hex digits are kept, in lower case, so a dump such as "06 08 2A" becomes "06082a" and
    // is found however it was spaced or broken into lines.
    std::string digits;
    for (const char c : logs) {
        if (std::isxdigit(static_cast<unsigned char>(c)))
            digits += static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    }
    // Proves that the search can find dumped bytes at all; with an empty log the checks below
    // would pass without meaning anything.
    EXPECT_NE(digits.find(test::ToHex(curve)), digits.npos) << "public values stay visible";
    for (const std::string& secret :
         {newPin, wrongPin, message, value, std::string(random.begin(), random.end())}) {
        // Six bytes are enough to catch a value that was cut short. "new-PIN-9" is looked for as
        // the text "new-PI" and as the digits 6e65772d5049.
        const std::string start = secret.substr(0, 6);
        EXPECT_EQ(logs.find(start), logs.npos) << start;
        EXPECT_EQ(digits.find(test::ToHex(Bytes(start.begin(), start.end()))), digits.npos)
            << start;
    }
}

} // namespace
