// Programs write, change and delete objects, also while the card stops answering.
#include "OpenSsl.h"
#include "P15Program.h"
#include "RsaNumbers.h"
#include "p11mux/tests/Attributes.h"

#include <algorithm>
#include <atomic>
#include <climits>
#include <functional>
#include <map>
#include <optional>

using namespace test;
using Info = P15Information;

namespace {

// ---- What programs write ----

const Bytes kExponent = {1, 0, 1};

Bytes Der(const char* holder) {
    const Certificate certificate = NewCertificate(holder, 7, TestRsaKey());
    Bytes der(static_cast<std::size_t>(i2d_X509(certificate.get(), nullptr)));
    unsigned char* end = der.data();
    i2d_X509(certificate.get(), &end);
    return der;
}

Attributes NewObject(CK_OBJECT_CLASS objectClass, const char* label) {
    return {{CKA_CLASS, objectClass}, {CKA_TOKEN, true}, {CKA_LABEL, label}};
}

Attributes CertificateTemplate(const char* label) {
    return NewObject(CKO_CERTIFICATE, label) +
           Attributes{{CKA_CERTIFICATE_TYPE, CKC_X_509},
                      {CKA_SUBJECT, Bytes{0x30, 0}},
                      {CKA_VALUE, Der(label)}};
}

Attributes DataTemplate(const char* label, const Bytes& value, bool isPrivate = false) {
    return NewObject(CKO_DATA, label) + Attributes{{CKA_PRIVATE, isPrivate}, {CKA_VALUE, value}};
}

Attributes KeyTemplate(const Key& key, CK_OBJECT_CLASS objectClass, const char* label) {
    Attributes numbers = NewObject(objectClass, label) + Attributes{{CKA_KEY_TYPE, CKK_RSA}};
    for (const auto& [type, name] : kRsaNumbers) {
        const bool isPublic = type == CKA_MODULUS || type == CKA_PUBLIC_EXPONENT;
        if (isPublic || objectClass == CKO_PRIVATE_KEY)
            numbers.emplace_back(type, Parameter(key, name));
    }
    return numbers;
}

// ---- The program ----

// Refuses all commands after so many.
class Stop : public Handshake {
public:
    void After(int commands) { m_left = commands; }
    int Left() const { return m_left; }

    void Reset() override {}
    std::optional<FileCard::Answer> Execute(const FileCard::Command&) override {
        if (m_left-- > 0)
            return std::nullopt;
        return FileCard::Answer{0x6581};
    }

private:
    std::atomic<int> m_left{INT_MAX};
};

class WritingTest : public P15ProgramTest {
public:
    WritingTest() { Begin(); }

    void Begin() {
        m_library.Start();
        m_session.emplace(m_library, m_library.Slots().front());
        m_session->LogIn(kPin);
    }

    CK_RV Create(Attributes attributes, CK_OBJECT_HANDLE* object = nullptr) const {
        CK_OBJECT_HANDLE ignored = 0;
        auto pointers = Template(attributes);
        return m_library->C_CreateObject(*m_session, pointers.data(), pointers.size(),
                                         object != nullptr ? object : &ignored);
    }
    CK_RV Change(CK_OBJECT_HANDLE object, Attributes attributes) const {
        auto pointers = Template(attributes);
        return m_library->C_SetAttributeValue(*m_session, object, pointers.data(), pointers.size());
    }
    CK_RV Delete(CK_OBJECT_CLASS objectClass, const char* label) const {
        return m_library->C_DestroyObject(*m_session, m_session->Find(objectClass, label));
    }
    CK_RV Generate(const char* label) const {
        Attributes publicKey = {{CKA_TOKEN, true},
                                {CKA_LABEL, label},
                                {CKA_MODULUS_BITS, 2048UL},
                                {CKA_PUBLIC_EXPONENT, kExponent}};
        Attributes privateKey = {{CKA_TOKEN, true}, {CKA_LABEL, label}};
        auto publicTemplate = Template(publicKey);
        auto privateTemplate = Template(privateKey);
        CK_MECHANISM mechanism = {CKM_RSA_PKCS_KEY_PAIR_GEN, nullptr, 0};
        CK_OBJECT_HANDLE pair[2] = {};
        return m_library->C_GenerateKeyPair(*m_session, &mechanism, publicTemplate.data(),
                                            publicTemplate.size(), privateTemplate.data(),
                                            privateTemplate.size(), &pair[0], &pair[1]);
    }

    CK_ULONG FreeSpace() const {
        CK_TOKEN_INFO info{};
        EXPECT_EQ(m_library->C_GetTokenInfo(m_library.Slots().front(), &info), CKR_OK);
        return info.ulFreePublicMemory;
    }

    std::optional<Session> m_session;
};

TEST_F(WritingTest, Measure) {
    const auto measure = [&](const char* what, const std::function<CK_RV()>& work) {
        m_inserted->ClearLog();
        const CK_RV rv = work();
        std::printf("%s: %lx, %d commands\n", what, rv, Commands());
        if (getenv("SHOW"))
            for (const std::string& line : m_inserted->Log())
                std::puts(line.c_str());
    };
    m_session->Find(CKO_PRIVATE_KEY, "x");
    std::printf("free %lu\n", FreeSpace());
    measure("certificate", [&] { return Create(CertificateTemplate("One")); });
    measure("certificate", [&] { return Create(CertificateTemplate("Two")); });
    measure("data", [&] { return Create(DataTemplate("Data", Bytes(100, 1))); });
    measure("private data", [&] { return Create(DataTemplate("Private", Bytes(100, 1), true)); });
    measure("new value", [&] { return Change(m_session->Find(CKO_DATA, "Data"), {{CKA_VALUE, Bytes(200, 2)}}); });
    measure("new label", [&] { return Change(m_session->Find(CKO_CERTIFICATE, "One"), {{CKA_LABEL, "Longer"}}); });
    measure("pair", [&] { return Generate("Pair"); });
    measure("delete", [&] { return Delete(CKO_PRIVATE_KEY, "Pair"); });
    measure("delete", [&] { return Delete(CKO_PUBLIC_KEY, "Pair"); });
    measure("import", [&] { return Create(KeyTemplate(LoadKey("other-rsa.pem"), CKO_PUBLIC_KEY, "Import")); });
    measure("import", [&] { return Create(KeyTemplate(LoadKey("other-rsa.pem"), CKO_PRIVATE_KEY, "Import")); });
    measure("delete cert", [&] { return Delete(CKO_CERTIFICATE, "Longer"); });
    measure("delete data", [&] { return Delete(CKO_DATA, "Private"); });
    std::printf("free %lu\n", FreeSpace());
}

TEST_F(WritingTest, SharesTheRoomWithAnotherProgram) {
    const ChildProcess other([this](const ChildProcess::Parent& parent) {
        Begin();
        parent.Wait();
        parent.Report(Delete(CKO_CERTIFICATE, "Two") == CKR_OK ? '-' : '?');
        parent.Wait();
        return 0;
    });
    CK_ULONG free = FreeSpace();
    for (const char* const label : {"One", "Two", "Three"})
        EXPECT_EQ(Create(CertificateTemplate(label)), CKR_OK);
    other.Tell();
    EXPECT_EQ(other.Next(), '-');
    EXPECT_EQ(Create(CertificateTemplate("Another")), CKR_OK);
    EXPECT_EQ(m_session->Find(CKO_CERTIFICATE, "Two"), 0u);
    for (const char* const label : {"One", "Three", "Another"}) {
        EXPECT_EQ(m_session->Read(m_session->Find(CKO_CERTIFICATE, label), CKA_VALUE), Der(label));
        free -= Der(label).size();
    }
    EXPECT_EQ(FreeSpace(), free);
}

// ---- The card stops answering ----

using Contents = std::multimap<std::string, Bytes>; // by class and label

struct Step {
    const char* name;
    std::function<CK_RV(const WritingTest&)> run;
    Contents touched; // what may be there afterwards, beside the others
};

class BrokenWriteTest : public WritingTest, public testing::WithParamInterface<Step> {
protected:
    static constexpr const char* kLists[] = {
        Info::kUnusedSpace, Info::kPrivateKeys, Info::kPublicKeys,   Info::kCertificates,
        Info::kPublicData,  Info::kPrivateData, Info::kPublicValues, Info::kPrivateValues};

    void SetUp() override {
        for (const char* const label : {"Victim", "Last"}) {
            EXPECT_EQ(Create(CertificateTemplate(label)), CKR_OK);
            EXPECT_EQ(Create(DataTemplate(label, Bytes(300, 'v'))), CKR_OK);
        }
        for (const char* const list : kLists)
            m_files[list] = m_card->File(list);
        m_others = Without(Objects(), GetParam().touched);
    }

    // The same objects, on a card that nobody knows yet.
    void TakeNextCard() {
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        Pull();
        m_card = IssuedCard();
        m_card->SetSerialNumber(Bytes(8, ++m_cards));
        for (const auto& [path, content] : m_files)
            m_card->AddFile(path, content);
        m_card->AddHandshake(m_stop);
        Insert();
        Begin();
    }
    void PutBack() {
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        Pull();
        Insert();
        Begin();
    }

    Contents Objects() const {
        Contents contents;
        for (CK_OBJECT_CLASS objectClass : {CKO_DATA, CKO_CERTIFICATE, CKO_PUBLIC_KEY,
                                            CKO_PRIVATE_KEY}) {
            CK_ATTRIBUTE wanted = {CKA_CLASS, &objectClass, sizeof objectClass};
            CK_OBJECT_HANDLE found[40];
            CK_ULONG count = 0;
            EXPECT_EQ(m_library->C_FindObjectsInit(*m_session, &wanted, 1), CKR_OK);
            EXPECT_EQ(m_library->C_FindObjects(*m_session, found, std::size(found), &count),
                      CKR_OK);
            EXPECT_EQ(m_library->C_FindObjectsFinal(*m_session), CKR_OK);
            const bool isKey = objectClass > CKO_CERTIFICATE;
            for (CK_ULONG i = 0; i < count; ++i)
                contents.emplace(std::to_string(objectClass) + TextOf(found[i]),
                                 Read(found[i], isKey ? CKA_MODULUS : CKA_VALUE));
        }
        return contents;
    }
    std::string TextOf(CK_OBJECT_HANDLE object) const {
        const Bytes label = Read(object, CKA_LABEL);
        return {label.begin(), label.end()};
    }
    // Empty when it can't be read.
    Bytes Read(CK_OBJECT_HANDLE object, CK_ATTRIBUTE_TYPE type) const {
        Bytes value(2000);
        CK_ATTRIBUTE attribute = {type, value.data(), value.size()};
        const CK_RV rv = m_library->C_GetAttributeValue(*m_session, object, &attribute, 1);
        value.resize(rv == CKR_OK ? attribute.ulValueLen : 0);
        return value;
    }

    static Contents Without(Contents all, const Contents& some) {
        for (auto each = all.begin(); each != all.end();) {
            const auto [begin, end] = some.equal_range(each->first);
            const bool isOne = std::any_of(
                begin, end, [&](const auto& other) { return other.second == each->second; });
            each = isOne ? all.erase(each) : std::next(each);
        }
        return all;
    }

    // Whatever is free, or taken for free, has something else afterwards.
    void FillUp() {
        for (const bool isPrivate : {false, true}) {
            CK_RV rv = CKR_OK;
            for (std::uint8_t i = 1; rv == CKR_OK; ++i) {
                const std::string label = "Filler " + std::to_string(i) + (isPrivate ? "p" : "");
                const Bytes value(1500, i);
                rv = Create(DataTemplate(label.c_str(), value, isPrivate));
                if (rv == CKR_OK)
                    m_others.emplace("0" + label, value);
            }
            EXPECT_EQ(rv, CKR_DEVICE_MEMORY);
        }
    }

    const std::shared_ptr<Stop> m_stop = std::make_shared<Stop>();
    std::map<std::string, Bytes> m_files;
    Contents m_others;
    std::uint8_t m_cards = 0;
};

TEST_P(BrokenWriteTest, KeepsAllOtherObjects) {
    const Contents others = m_others;
    for (int commands = 0, left = 0; left <= 0; ++commands) {
        SCOPED_TRACE(commands);
        m_others = others;
        TakeNextCard();
        m_stop->After(commands);
        const CK_RV rv = GetParam().run(*this);
        left = m_stop->Left();
        m_stop->After(INT_MAX);
        EXPECT_TRUE(rv == CKR_OK || left <= 0) << rv;
        PutBack();
        EXPECT_EQ(Without(Objects(), GetParam().touched), m_others);
        FillUp();
        EXPECT_EQ(Without(Objects(), GetParam().touched), m_others);
        if (HasFailure())
            return;
    }
}

const Bytes kLonger(700, 'n');

const Step kSteps[] = {
    {"NewCertificate",
     [](const WritingTest& test) { return test.Create(CertificateTemplate("New")); },
     {{"1New", Der("New")}}},
    {"NewPrivateData",
     [](const WritingTest& test) { return test.Create(DataTemplate("New", kLonger, true)); },
     {{"0New", kLonger}}},
    {"LongerValue",
     [](const WritingTest& test) {
         return test.Change(test.m_session->Find(CKO_DATA, "Victim"), {{CKA_VALUE, kLonger}});
     },
     {{"0Victim", Bytes(300, 'v')}, {"0Victim", kLonger}}},
    {"LongerLabel",
     [](const WritingTest& test) {
         return test.Change(test.m_session->Find(CKO_CERTIFICATE, "Victim"),
                            {{CKA_LABEL, "Longer label"}});
     },
     {{"1Victim", Der("Victim")}, {"1Longer label", Der("Victim")}}},
    {"NoCertificate",
     [](const WritingTest& test) { return test.Delete(CKO_CERTIFICATE, "Victim"); },
     {{"1Victim", Der("Victim")}}},
    {"NoPrivateKey",
     [](const WritingTest& test) { return test.Delete(CKO_PRIVATE_KEY, "Signing key"); },
     {{"3Signing key", Parameter(TestRsaKey(), OSSL_PKEY_PARAM_RSA_N)}}},
};

INSTANTIATE_TEST_SUITE_P(, BrokenWriteTest, testing::ValuesIn(kSteps),
                         [](const auto& step) { return step.param.name; });

} // namespace
