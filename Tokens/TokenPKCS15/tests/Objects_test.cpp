// What programs see of the objects on the card, whoever has put them there.
#include "Der.h"
#include "OpenSsl.h"
#include "OthersConnection.h"
#include "P15Program.h"

#include <openssl/core_names.h>
#include <openssl/x509.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <set>
#include <utility>

using namespace test;

namespace {

using Info = P15Information;
using Labels = std::multiset<std::string>;

Bytes Number(CK_ULONG number) {
    Bytes bytes(sizeof number);
    std::memcpy(bytes.data(), &number, sizeof number);
    return bytes;
}

Bytes SubjectOf(const Bytes& certificate) {
    const unsigned char* next = certificate.data();
    const std::unique_ptr<X509, void (*)(X509*)> parsed(
        d2i_X509(nullptr, &next, static_cast<long>(certificate.size())), X509_free);
    unsigned char* der = nullptr;
    const int length = i2d_X509_NAME(X509_get_subject_name(parsed.get()), &der);
    const Bytes subject(der, der + length);
    OPENSSL_free(der);
    return subject;
}

class ObjectsTest : public P15ProgramTest {
protected:
    void Begin(bool isLoggedIn = true) {
        m_library.Start();
        m_session.emplace(m_library, m_library.Slots().front());
        if (isLoggedIn)
            m_session->LogIn(kPin);
    }

    std::vector<CK_OBJECT_HANDLE> Find(std::vector<CK_ATTRIBUTE> wanted) const {
        std::vector<CK_OBJECT_HANDLE> found(30);
        CK_ULONG count = 0;
        EXPECT_EQ(m_library->C_FindObjectsInit(*m_session, wanted.data(), wanted.size()), CKR_OK);
        EXPECT_EQ(m_library->C_FindObjects(*m_session, found.data(), found.size(), &count), CKR_OK);
        EXPECT_EQ(m_library->C_FindObjectsFinal(*m_session), CKR_OK);
        found.resize(count);
        return found;
    }
    // Without those that turn out to be gone.
    Labels Find(CK_OBJECT_CLASS objectClass) const {
        Labels labels;
        for (const CK_OBJECT_HANDLE object :
             Find({{CKA_CLASS, &objectClass, sizeof objectClass}})) {
            char text[300];
            CK_ATTRIBUTE label = {CKA_LABEL, text, sizeof text};
            const CK_RV rv = m_library->C_GetAttributeValue(*m_session, object, &label, 1);
            if (rv != CKR_OBJECT_HANDLE_INVALID)
                labels.emplace(text, rv == CKR_OK ? label.ulValueLen : 0);
        }
        return labels;
    }

    // Replaces the start of a file on the card. What follows is padding.
    void Write(const char* path, const std::string& elements, std::uint8_t padding = 0) const {
        Bytes content = Der(elements);
        content.resize(m_card->File(path).size(), padding);
        m_card->AddFile(path, content);
    }

    std::optional<Session> m_session;
};

// Lets the card read no file any further than the lists go, or none at all.
struct Fault : Handshake {
    bool isOver = false;
    bool isForLists = false;

    void Reset() override {}
    std::optional<FileCard::Answer> Execute(const FileCard::Command& command) override {
        constexpr std::uint8_t kReadFile = 0xb0;
        const bool isForValue = command.p1 != 0 || command.p2 != 0;
        const bool isRefused = command.ins == kReadFile && (isForLists || isForValue);
        return isRefused && !isOver ? std::optional(FileCard::Answer{0x6f00}) : std::nullopt;
    }
};

// Lets the card refuse the first question for a public key.
class Refusal : public Handshake {
public:
    void Reset() override {}
    std::optional<FileCard::Answer> Execute(const FileCard::Command& command) override {
        constexpr std::uint8_t kGetData = 0xcb;
        const bool isRefused = command.ins == kGetData && !std::exchange(m_isOver, true);
        return isRefused ? std::optional(FileCard::Answer{0x6982}) : std::nullopt;
    }

private:
    bool m_isOver = false;
};

std::string Data(const std::string& label, const std::string& value = "30(04(3f0050154301))") {
    return "30(30(0c('" + label + "') 03(0640)) 30(0c('Test')) a1(" + value + "))";
}
std::string Certificate(const std::string& label, const std::string& value) {
    return "30(30(0c('" + label + "') 03(0640)) 30(04(45)) a1(30(" + value + ")))";
}

// ---- Attributes ----

TEST_F(ObjectsTest, KeysAndCertificatesHaveTheirAttributes) {
    Begin();
    const Bytes certificate = P15Certificate();
    const Bytes subject = SubjectOf(certificate);

    // The module tells these only to who asks for them.
    CK_OBJECT_CLASS keys = CKO_PRIVATE_KEY;
    Bytes name = subject, otherModulus(256, 0xab);
    const CK_ATTRIBUTE isKey = {CKA_CLASS, &keys, sizeof keys};
    EXPECT_EQ(Find({isKey, {CKA_SUBJECT, name.data(), name.size()}}).size(), 1U);
    EXPECT_EQ(Find({isKey, {CKA_MODULUS, otherModulus.data(), otherModulus.size()}}).size(), 0U);

    const Bytes yes = {CK_TRUE}, no = {CK_FALSE};
    const struct {
        CK_OBJECT_CLASS objectClass;
        const char* label;
        std::vector<std::pair<CK_ATTRIBUTE_TYPE, Bytes>> attributes;
    } objects[] = {
        {CKO_PRIVATE_KEY,
         "Signing key",
         {{CKA_PRIVATE, yes},
          {CKA_SENSITIVE, yes},
          {CKA_EXTRACTABLE, no},
          {CKA_SIGN, yes},
          {CKA_DECRYPT, yes},
          {CKA_DERIVE, no},
          {CKA_ALWAYS_AUTHENTICATE, no},
          {CKA_ID, {0x45}},
          {CKA_KEY_TYPE, Number(CKK_RSA)},
          {CKA_PUBLIC_EXPONENT, {1, 0, 1}},
          {CKA_SUBJECT, subject}}},
        {CKO_PUBLIC_KEY,
         "Signing key",
         {{CKA_PRIVATE, no},
          {CKA_VERIFY, yes},
          {CKA_MODULUS_BITS, Number(2048)},
          {CKA_PUBLIC_EXPONENT, {1, 0, 1}},
          {CKA_SUBJECT, subject}}},
        {CKO_CERTIFICATE,
         "Signing certificate",
         {{CKA_ID, {0x45}},
          {CKA_SUBJECT, subject},
          {CKA_TRUSTED, no},
          {CKA_SERIAL_NUMBER, {2, 1, 0x45}},
          {CKA_NAME_HASH_ALGORITHM, Number(CKM_SHA_1)},
          {CKA_VALUE, certificate}}},
    };
    for (const auto& object : objects) {
        const CK_OBJECT_HANDLE handle = m_session->Find(object.objectClass, object.label);
        for (const auto& [type, value] : object.attributes)
            EXPECT_EQ(m_session->Read(handle, type), value) << object.label << ' ' << type;
    }
}

TEST_F(ObjectsTest, AnUnreadableValueIsNoEmptyOne) {
    const auto fault = std::make_shared<Fault>();
    m_card->AddHandshake(fault);
    Begin();
    const struct {
        CK_OBJECT_CLASS objectClass;
        const char* label;
        CK_ATTRIBUTE_TYPE type;
    } cases[] = {
        {CKO_DATA, "Public data", CKA_VALUE},
        {CKO_CERTIFICATE, "Signing certificate", CKA_VALUE},
        {CKO_CERTIFICATE, "Signing certificate", CKA_ISSUER},
        {CKO_PRIVATE_KEY, "Signing key", CKA_SUBJECT},
    };
    for (const CK_RV rv : {CKR_FUNCTION_FAILED, CKR_OK}) {
        for (const auto& each : cases) {
            SCOPED_TRACE(each.label + std::to_string(each.type));
            const CK_OBJECT_HANDLE object = m_session->Find(each.objectClass, each.label);
            Bytes value(2000);
            CK_ATTRIBUTE attribute = {each.type, value.data(), value.size()};
            EXPECT_EQ(m_library->C_GetAttributeValue(*m_session, object, &attribute, 1), rv);
            EXPECT_NE(attribute.ulValueLen, 0U);
        }
        fault->isOver = true;
    }
}

TEST_F(ObjectsTest, ListsAreReadOnceTheCardGivesThem) {
    Begin();
    const auto fault = std::make_shared<Fault>();
    fault->isForLists = true;
    m_card->AddHandshake(fault);
    EXPECT_EQ(Find(CKO_CERTIFICATE), Labels());
    fault->isOver = true;
    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Signing key");
    fault->isOver = false;
    CK_ATTRIBUTE subject = {CKA_SUBJECT, nullptr, 0}; // which a certificate tells
    EXPECT_EQ(m_library->C_GetAttributeValue(*m_session, key, &subject, 1), CKR_FUNCTION_FAILED);
    fault->isOver = true;
    EXPECT_EQ(Find(CKO_CERTIFICATE), Labels{"Signing certificate"});
    EXPECT_EQ(m_session->Read(key, CKA_SUBJECT), SubjectOf(P15Certificate()));
}

TEST_F(ObjectsTest, ListsAreThereThoughAnotherProgramHasSelectedItsApplet) {
    Begin();
    const OthersConnection other(SCARD_SHARE_SHARED);
    const Bytes select = FromHex("00a4040008" + KestrelCard::CardManager() + "00");
    BYTE answer[300];
    DWORD length = sizeof answer;
    EXPECT_EQ(SCardTransmit(other.card, SCARD_PCI_T1, select.data(), select.size(), nullptr, answer,
                            &length),
              0);
    EXPECT_EQ(Find(CKO_DATA), (Labels{"Private data", "Public data"}));
    EXPECT_EQ(Find(CKO_PRIVATE_KEY), Labels{"Signing key"});
}

TEST_F(ObjectsTest, KeysForSignaturesThatBindSign) {
    Write(Info::kPrivateKeys,
          "30(30(0c('Binding key') 03(06c0) 04(01)) 30(04(45) 03(060040) 02(01))"
          "a1(30(30(04(3f005015)) 02(0800))))");
    Begin();
    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Binding key");
    EXPECT_EQ(m_session->Read(key, CKA_SIGN), Bytes{CK_TRUE});
    EXPECT_EQ(m_session->Read(key, CKA_DECRYPT), Bytes{CK_FALSE});
}

// ---- Files ----

TEST_F(ObjectsTest, FindsWhatIsPublicWhileFilesBeforeItArePrivate) {
    const auto file = [](const char* path) { return "30(04(3f00" + std::string(path) + "))"; };
    Write(Info::kObjectDirectory, "a2(" + file("50154419") + ") a0(" + file(Info::kPrivateKeys) +
                                      ") a7(" + file(Info::kPrivateData) + ") a7(" +
                                      file("50154418") + ") a7(" + file(Info::kPublicData) +
                                      ") a8(" + file(Info::kAuthentication) + ")");
    Begin(false);
    const Labels publicData = {"Public data"}, all = {"Private data", "Public data"};
    EXPECT_EQ(Find(CKO_DATA), publicData);
    EXPECT_EQ(Find(CKO_PRIVATE_KEY), Labels());
    for (int i = 0; i < 2; ++i) {
        m_session->LogIn(kPin);
        EXPECT_EQ(Find(CKO_DATA), all);
        EXPECT_EQ(Find(CKO_PRIVATE_KEY), Labels{"Signing key"});
        EXPECT_EQ(m_library->C_Logout(*m_session), CKR_OK);
        EXPECT_EQ(Find(CKO_DATA), publicData);
        EXPECT_EQ(Find(CKO_PRIVATE_KEY), Labels());
    }
}

TEST_F(ObjectsTest, FindsWhatIsGoodInDamagedFiles) {
    // 238 bytes are read at once: one entry ends there.
    std::string fills;
    for (std::string label; Der(fills).size() < 238; label += 'x')
        fills = Data(label);
    ASSERT_EQ(Der(fills).size(), 238U);
    const std::string whole = Data("whole"), last = Data("last");
    const struct {
        const char* name;
        std::string content;
        std::uint8_t padding;
        std::size_t count;
    } cases[] = {
        {"nothing", "", 0, 0},
        {"only filling", "", 0xff, 0},
        {"filled with ff", whole + last, 0xff, 2},
        {"an entry up to where a command ends", fills + last, 0, 2},
        {"an entry across it", whole + fills + last, 0, 3},
        {"an entry of something else", whole + "30(30(0c('bad')) 04(00))" + last, 0, 2},
        {"an empty entry", whole + "30()" + last, 0, 2},
        {"a length that is too large", whole + "30847fffffff" + last, 0, 1},
        {"an entry that goes beyond the file", whole + "30827fff" + last, 0, 1},
    };
    const Bytes before = m_card->File(Info::kPublicData);
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        Pull();
        Write(Info::kPublicData, each.content, each.padding);
        Insert();
        Begin(false);
        EXPECT_EQ(Find(CKO_DATA).size(), each.count);
        EXPECT_EQ(Find(CKO_CERTIFICATE).size(), 1U);
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    }
}

TEST_F(ObjectsTest, ReadsCertificatesWhereverTheyAre) {
    const Bytes certificate = P15Certificate();
    m_card->AddFile("50154310", certificate);
    Bytes longer = certificate;
    longer.resize(5000, 0xff);
    m_card->AddFile("50154311", longer);
    Write(Info::kCertificates, Certificate("whole file", "30(04(3f0050154310))") +
                                   Certificate("longer file", "30(04(3f0050154311))") +
                                   Certificate("no file", "30(04(3f0050154312))") +
                                   Certificate("entry", "a0(" + ToHex(certificate) + ")"));
    Begin(false);
    for (const char* label : {"whole file", "longer file", "entry"}) {
        const CK_OBJECT_HANDLE object = m_session->Find(CKO_CERTIFICATE, label);
        EXPECT_EQ(m_session->Read(object, CKA_VALUE), certificate) << label;
    }
    CK_ATTRIBUTE value = {CKA_VALUE, nullptr, 0};
    const CK_OBJECT_HANDLE object = m_session->Find(CKO_CERTIFICATE, "no file");
    EXPECT_EQ(m_library->C_GetAttributeValue(*m_session, object, &value, 1), CKR_FUNCTION_FAILED);
}

// ---- Others who use the card ----

class ObjectsOfOthersTest : public ObjectsTest, public testing::WithParamInterface<uid_t> {
protected:
    static constexpr uid_t kNobody = 65534;

    void SetUp() override {
        if (geteuid() != 0)
            GTEST_SKIP() << "only root can become another user";
        m_installation.AddUser(kNobody);
    }

    CK_RV Create(std::string label, std::string value, CK_BBOOL isPrivate = CK_FALSE) const {
        CK_OBJECT_CLASS objectClass = CKO_DATA;
        CK_BBOOL yes = CK_TRUE;
        CK_ATTRIBUTE attributes[] = {{CKA_CLASS, &objectClass, sizeof objectClass},
                                     {CKA_TOKEN, &yes, sizeof yes},
                                     {CKA_PRIVATE, &isPrivate, sizeof isPrivate},
                                     {CKA_LABEL, label.data(), label.size()},
                                     {CKA_VALUE, value.data(), value.size()}};
        CK_OBJECT_HANDLE object = 0;
        return m_library->C_CreateObject(*m_session, attributes, std::size(attributes), &object);
    }
    CK_RV Delete(const char* label) const {
        return m_library->C_DestroyObject(*m_session, m_session->Find(CKO_DATA, label));
    }
    std::string Value(CK_OBJECT_HANDLE object) const {
        Bytes bytes(100);
        CK_ATTRIBUTE value = {CKA_VALUE, bytes.data(), bytes.size()};
        const CK_RV rv = m_library->C_GetAttributeValue(*m_session, object, &value, 1);
        return rv == CKR_OK ? std::string(bytes.begin(), bytes.begin() + value.ulValueLen)
                            : "failed";
    }
};
INSTANTIATE_TEST_SUITE_P(, ObjectsOfOthersTest, testing::Values(0, 65534));

// The other program is one of this user (0), or another user's.
TEST_P(ObjectsOfOthersTest, AreAsTheCardHasThem) {
    ChildProcess other(
        [this](const ChildProcess::Parent& parent) {
            parent.Wait();
            Begin();
            bool isGood = Create("first", "1st") == CKR_OK && Create("second", "2nd") == CKR_OK;
            parent.Report('+');
            parent.Wait();
            // What is new has the place that was free.
            isGood &= Delete("first") == CKR_OK && Create("third", "3rd") == CKR_OK;
            parent.Report('-');
            parent.Wait();
            return isGood ? 0 : 1;
        },
        GetParam());
    Begin();
    EXPECT_EQ(Find(CKO_DATA), (Labels{"Private data", "Public data"}));
    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Signing key");
    other.Tell();
    ASSERT_EQ(other.Next(), '+');
    EXPECT_EQ(Find(CKO_DATA), (Labels{"Private data", "Public data", "first", "second"}));
    const CK_OBJECT_HANDLE first = m_session->Find(CKO_DATA, "first");
    other.Tell();
    ASSERT_EQ(other.Next(), '-');
    EXPECT_EQ(Value(first), "failed");
    EXPECT_EQ(Find(CKO_DATA), (Labels{"Private data", "Public data", "second", "third"}));
    EXPECT_EQ(Value(m_session->Find(CKO_DATA, "second")), "2nd");
    EXPECT_EQ(Value(m_session->Find(CKO_DATA, "third")), "3rd");
    EXPECT_EQ(m_session->Find(CKO_PRIVATE_KEY, "Signing key"), key);
    EXPECT_EQ(Delete("second"), CKR_OK);
    EXPECT_EQ(Find(CKO_DATA), (Labels{"Private data", "Public data", "third"}));
    EXPECT_EQ(Value(m_session->Find(CKO_DATA, "third")), "3rd");
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
}

// Nobody could look at the private ones when they were changed.
TEST_P(ObjectsOfOthersTest, PrivateOnesAreReadAnewAfterTheLogin) {
    ChildProcess other(
        [this](const ChildProcess::Parent& parent) {
            parent.Wait();
            Begin();
            const bool isGood =
                Delete("Private data") == CKR_OK && Create("New data", "new", CK_TRUE) == CKR_OK;
            parent.Report('+');
            parent.Wait();
            return isGood ? 0 : 1;
        },
        GetParam());
    Begin();
    EXPECT_EQ(Find(CKO_DATA), (Labels{"Private data", "Public data"}));
    EXPECT_EQ(m_library->C_Logout(*m_session), CKR_OK);
    other.Tell();
    ASSERT_EQ(other.Next(), '+');
    EXPECT_EQ(Find(CKO_DATA), Labels{"Public data"});
    m_session->LogIn(kPin);
    EXPECT_TRUE(Becomes([&] { return Find(CKO_DATA) == Labels{"New data", "Public data"}; }));
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
}

TEST_F(ObjectsTest, PublicKeysMayNeedTheChannel) {
    if (!CanSignStores())
        GTEST_SKIP() << "this build has keys of its own";
    m_card->AddHandshake(std::make_shared<Refusal>());
    Write(Info::kCertificates, "");
    Begin();
    EXPECT_EQ(m_session->Read(m_session->Find(CKO_PUBLIC_KEY, "Signing key"), CKA_MODULUS),
              Parameter(TestRsaKey(), OSSL_PKEY_PARAM_RSA_N));
    const std::vector<std::string> log = m_inserted->Log();
    EXPECT_TRUE(std::any_of(log.begin(), log.end(), [](const std::string& each) {
        return each.rfind("0ccb00ff", 0) == 0;
    }));
}

// ---- Speed ----

TEST_F(ObjectsTest, AsksTheCardOnlyForWhatIsWanted) {
    ChildProcess other([this](const ChildProcess::Parent& parent) {
        parent.Wait();
        Begin(false);
        Find(CKO_CERTIFICATE);
        parent.Report('+');
        parent.Wait();
        return 0;
    });
    Begin(false);
    m_inserted->ClearLog();
    EXPECT_EQ(Find(CKO_PUBLIC_KEY).size(), 1U);
    EXPECT_EQ(Commands(), 2); // its list
    m_session->Read(m_session->Find(CKO_PUBLIC_KEY, "Signing key"), CKA_MODULUS);
    EXPECT_EQ(Commands(), 4);
    EXPECT_EQ(Find(CKO_CERTIFICATE).size(), 1U);
    m_inserted->ClearLog();
    Find(CKO_CERTIFICATE);
    Find(CKO_PUBLIC_KEY);
    EXPECT_EQ(Commands(), 0);
    other.Tell();
    EXPECT_EQ(other.Next(), '+');
    EXPECT_EQ(Commands(), 2); // which card it is
}

} // namespace
