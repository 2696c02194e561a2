// Certificates, data and keys as programs read, make, change and delete them.
#include "CardProgram.h"
#include "OpenSsl.h"
#include "OthersConnection.h"
#include "OwnMachine.h"
#include "RsaNumbers.h"
#include "SmartCardUtility/SRC/SharedState/CardUse.h"
#include "TokenModule/token_module.h"
#include "p11mux/tests/Attributes.h"

#include <dlfcn.h>
#include <openssl/core_names.h>
#include <openssl/param_build.h>
#include <openssl/x509.h>
#include <sys/stat.h>
#include <unistd.h>
#include <winscard.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <map>

// What happens just before somebody gets the card for himself, also in the libraries.
static std::function<void()> g_beforeTransaction;
// Takes the place of the PC/SC function for the whole process, so a test can act at the moment
// just before a library gets the card.
extern "C" __attribute__((visibility("default"))) LONG SCardBeginTransaction(SCARDHANDLE card) {
    // RTLD_NEXT finds the real function behind this one; a plain lookup could give this definition
    // and recurse.
    static const auto begin = reinterpret_cast<decltype(&SCardBeginTransaction)>(
        dlsym(RTLD_NEXT, "SCardBeginTransaction"));
    // An empty std::function throws when called, so it is checked first. Tests that set the hook
    // must clear it again, or it runs before each later transaction too.
    if (g_beforeTransaction)
        g_beforeTransaction();
    return begin(card);
}

namespace {

using test::Attribute;
using test::Attributes;
using test::Bytes;
using test::FromHex;
using test::Key;
using test::Template;
using test::ToHex;
using Info = test::CardInformation;

// ---- What OpenSSL makes and checks ----

template <typename Object>
Bytes Der(int (*encode)(const Object*, unsigned char**), const Object* object) {
    // OpenSSL's encoders give just the length when the output is null, so the first call sizes the
    // buffer.
    Bytes der(static_cast<std::size_t>(encode(object, nullptr)));
    // The second call moves this pointer behind what it wrote, so it must be a copy and not the
    // start of the buffer.
    unsigned char* end = der.data();
    encode(object, &end);
    return der;
}

bool IsRsa(const Key& key) {
    return EVP_PKEY_get_base_id(key.get()) == EVP_PKEY_RSA;
}

// Names the curve in the form in which CKA_EC_PARAMS has it.
const Bytes kP256 = FromHex("06082a8648ce3d030107");
// The bytes are in big-endian order, as PKCS#11 wants its numbers: 1 * 65536 + 0 * 256 + 1 =
// 65537.
const Bytes kExponent = {1, 0, 1};

// Makes a key with a public half only. The builder keeps pointers to big numbers and strings until
// the parameters are built here, so whatever the caller pushed must live until this call.
Key KeyFrom(const char* type, OSSL_PARAM_BLD* numbers) {
    const test::Handle<OSSL_PARAM> parameters(OSSL_PARAM_BLD_to_param(numbers), OSSL_PARAM_free);
    const test::Handle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new_from_name(nullptr, type, nullptr),
                                             EVP_PKEY_CTX_free);
    // Stays null when OpenSSL refuses the numbers, and then the handle returned is empty.
    EVP_PKEY* key = nullptr;
    EVP_PKEY_fromdata_init(context.get());
    EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_PUBLIC_KEY, parameters.get());
    return {key, EVP_PKEY_free};
}

// Lets a test check a signature with the numbers that the token gives, instead of the key file.
Key RsaKey(const Bytes& modulus, const Bytes& exponent) {
    const test::Handle<OSSL_PARAM_BLD> numbers(OSSL_PARAM_BLD_new(), OSSL_PARAM_BLD_free);
    // Both numbers must outlive the call of KeyFrom below, as the builder doesn't copy them when
    // they are pushed.
    const test::Number n = test::NumberFrom(modulus);
    const test::Number e = test::NumberFrom(exponent);
    OSSL_PARAM_BLD_push_BN(numbers.get(), OSSL_PKEY_PARAM_RSA_N, n.get());
    OSSL_PARAM_BLD_push_BN(numbers.get(), OSSL_PKEY_PARAM_RSA_E, e.get());
    return KeyFrom("RSA", numbers.get());
}

// Takes the bare point, without the DER wrapping that CKA_EC_POINT has.
Key EcKey(const Bytes& point) {
    const test::Handle<OSSL_PARAM_BLD> numbers(OSSL_PARAM_BLD_new(), OSSL_PARAM_BLD_free);
    // With the length 0 OpenSSL measures the string itself.
    OSSL_PARAM_BLD_push_utf8_string(numbers.get(), OSSL_PKEY_PARAM_GROUP_NAME, "prime256v1", 0);
    OSSL_PARAM_BLD_push_octet_string(numbers.get(), OSSL_PKEY_PARAM_PUB_KEY, point.data(),
                                     point.size());
    return KeyFrom("EC", numbers.get());
}

// Signatures of CKM_RSA_PKCS and CKM_ECDSA.
bool Verifies(const Key& key, const Bytes& digest, const Bytes& signature) {
    constexpr std::uint8_t kEcdsa = 0x44;
    // Neither mechanism hashes, so the bytes given to the card are also the ones checked here.
    if (!IsRsa(key))
        return test::CardAlgorithm(kEcdsa).Verify(key, digest, signature);
    return test::IsRsaSignature(key, nullptr, digest, signature);
}

// Keeps the order of kRsaNumbers. A test cuts off the last entry to get an incomplete key.
Attributes RsaNumbers(const Key& key) {
    Attributes numbers;
    for (const auto& [type, name] : test::kRsaNumbers)
        numbers.emplace_back(type, test::Parameter(key, name));
    return numbers;
}

// For a private EC key CKA_VALUE is the secret number itself.
Attributes EcNumbers(const Key& key) {
    return {{CKA_EC_PARAMS, kP256}, {CKA_VALUE, test::Parameter(key, OSSL_PKEY_PARAM_PRIV_KEY)}};
}

// For RSA the modulus comes first; a search test takes just the front entry as what to look for.
Attributes PublicNumbers(const Key& key) {
    if (IsRsa(key))
        return {{CKA_MODULUS, test::Parameter(key, OSSL_PKEY_PARAM_RSA_N)},
                {CKA_PUBLIC_EXPONENT, test::Parameter(key, OSSL_PKEY_PARAM_RSA_E)}};
    return {{CKA_EC_PARAMS, kP256}, {CKA_EC_POINT, test::PointOf(key)}};
}

// Makes a self-signed certificate. ECDSA signatures differ from one to the next, so two calls with
// the same name give different bytes, and tests can tell such certificates apart by their values.
Bytes Certificate(const Key& key, const char* name) {
    const test::Handle<X509> certificate(X509_new(), X509_free);
    // X.509 counts versions from zero, so 2 means version 3.
    X509_set_version(certificate.get(), 2);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), 7);
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), 0);
    // Valid from now on for 1000000 seconds, which is between eleven and twelve days.
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 1000000);
    X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate.get()), "CN", MBSTRING_ASC,
                               reinterpret_cast<const unsigned char*>(name), -1, -1, 0);
    // Subject and issuer are the same because the key signs its own certificate.
    X509_set_issuer_name(certificate.get(), X509_get_subject_name(certificate.get()));
    X509_set_pubkey(certificate.get(), key.get());
    // Comes last, since the signature covers all the fields set above.
    X509_sign(certificate.get(), key.get(), EVP_sha256());
    return Der<X509>(i2d_X509, certificate.get());
}

// Gives all that a program passes when it stores a certificate. CKA_VALUE must stay the last
// entry, as tests take it with back().
Attributes CertificateTemplate(const char* name) {
    const Bytes der = Certificate(test::TestEcKey(), name);
    // d2i_X509 moves this pointer, so der itself stays whole for CKA_VALUE. Subject, issuer and
    // serial number are taken from the parsed certificate and thus agree with it.
    const unsigned char* begin = der.data();
    const test::Handle<X509> certificate(d2i_X509(nullptr, &begin, der.size()), X509_free);
    return {
        {CKA_CLASS, CKO_CERTIFICATE},
        {CKA_TOKEN, true},
        {CKA_CERTIFICATE_TYPE, CKC_X_509},
        {CKA_LABEL, name},
        {CKA_ID, "id"},
        {CKA_SUBJECT, Der<X509_NAME>(i2d_X509_NAME, X509_get_subject_name(certificate.get()))},
        {CKA_ISSUER, Der<X509_NAME>(i2d_X509_NAME, X509_get_issuer_name(certificate.get()))},
        {CKA_SERIAL_NUMBER,
         Der<ASN1_INTEGER>(i2d_ASN1_INTEGER, X509_get0_serialNumber(certificate.get()))},
        {CKA_VALUE, der},
    };
}

// ---- The program ----

class ObjectsTest : public test::CardProgramTest {
protected:
    // Starting here and not in SetUp means that the library runs, with the user logged in, before
    // a derived SetUp or a test body begins.
    explicit ObjectsTest(const Info& information = {}) : CardProgramTest(IssuedCard(information)) {
        Begin();
    }
    // Expects a running library: a test that finalizes it must start it again before it ends.
    void TearDown() override { EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK); }

    // Forked processes begin as the first one does.
    void Begin() {
        m_library.Start();
        // Replaces the session of an earlier start, whose handle means nothing to the library
        // started now. In a forked process this changes the child's copy only.
        m_session.emplace(m_library);
        m_session->LogIn(kPin);
    }

    // The attributes come as a copy because the template points into them, and they must live
    // until the search has begun. An empty list matches each object that the session may see.
    CK_ULONG Count(Attributes wanted) const {
        auto pointers = Template(wanted);
        // The result can't exceed 20, so the tests must stay below that.
        CK_OBJECT_HANDLE found[20];
        CK_ULONG count = 0;
        EXPECT_EQ(m_library->C_FindObjectsInit(*m_session, pointers.data(), pointers.size()),
                  CKR_OK);
        EXPECT_EQ(m_library->C_FindObjects(*m_session, found, std::size(found), &count), CKR_OK);
        // A session can have one search at a time; without this the next one would be refused.
        EXPECT_EQ(m_library->C_FindObjectsFinal(*m_session), CKR_OK);
        return count;
    }
    // Expects success, so tests that want a refusal call C_DestroyObject themselves.
    void Delete(CK_OBJECT_HANDLE object) const {
        EXPECT_EQ(m_library->C_DestroyObject(*m_session, object), CKR_OK);
    }

    // Gives the library's answer unchecked, for tests of refusals; Created is the one that expects
    // success. The copy of the attributes must outlive the call, because the template points into
    // it.
    CK_RV Create(Attributes attributes, CK_OBJECT_HANDLE* object = nullptr) const {
        CK_OBJECT_HANDLE ignored = 0;
        auto pointers = Template(attributes);
        return m_library->C_CreateObject(*m_session, pointers.data(), pointers.size(),
                                         object != nullptr ? object : &ignored);
    }
    // Gives 0, which tests treat as no object, when the creation fails.
    CK_OBJECT_HANDLE Created(const Attributes& attributes) const {
        CK_OBJECT_HANDLE object = 0;
        EXPECT_EQ(Create(attributes, &object), CKR_OK);
        return object;
    }
    // One call with all the attributes, so that a test can see whether the library takes them
    // together or not at all.
    CK_RV Change(CK_OBJECT_HANDLE object, Attributes attributes) const {
        auto pointers = Template(attributes);
        return m_library->C_SetAttributeValue(*m_session, object, pointers.data(), pointers.size());
    }

    // What the card lists, with the places of the values.
    std::map<std::string, std::string> Content() const {
        // Hex text makes a failed comparison readable. Equal maps mean that no list has gained,
        // lost or changed an entry.
        std::map<std::string, std::string> content;
        for (const char* const list :
             {Info::kPrivateKeys, Info::kPublicKeys, Info::kCertificates, Info::kDataContainers})
            content[list] = ToHex(m_card->File(list));
        return content;
    }

    struct Pair {
        CK_OBJECT_HANDLE publicKey = 0;
        CK_OBJECT_HANDLE privateKey = 0;
    };
    CK_RV Generate(CK_MECHANISM_TYPE type, Attributes publicKey, Attributes privateKey,
                   Pair* pair = nullptr) const {
        Pair ignored;
        CK_MECHANISM mechanism = {type, nullptr, 0};
        auto publicTemplate = Template(publicKey);
        auto privateTemplate = Template(privateKey);
        // The library writes both handles in any case; a caller who doesn't want them gets them
        // put into a local pair.
        Pair& made = pair != nullptr ? *pair : ignored;
        return m_library->C_GenerateKeyPair(
            *m_session, &mechanism, publicTemplate.data(), publicTemplate.size(),
            privateTemplate.data(), privateTemplate.size(), &made.publicKey, &made.privateKey);
    }

    // Whether the public key object, as programs read it, belongs to the private one.
    void CheckPair(const Pair& pair) const {
        // As long as a SHA-256 digest, which suits RSA and the curve alike.
        const Bytes digest(32, 0x5A);
        // The public key is built from what the token gives and the signature comes from the
        // private key on the card, so halves that don't belong together fail here.
        const Key key = PublicKey(pair.publicKey);
        const CK_MECHANISM mechanism = {IsRsa(key) ? CKM_RSA_PKCS : CKM_ECDSA, nullptr, 0};
        EXPECT_TRUE(Verifies(key, digest, m_session->Sign(mechanism, pair.privateKey, digest)));
    }
    Key PublicKey(CK_OBJECT_HANDLE object) const {
        const Bytes type = m_session->Read(object, CKA_KEY_TYPE);
        // Compares the raw bytes of the attribute with those that the test's own Attribute makes
        // of CKK_RSA.
        if (type == Attribute(CKA_KEY_TYPE, CKK_RSA).value)
            return RsaKey(m_session->Read(object, CKA_MODULUS),
                          m_session->Read(object, CKA_PUBLIC_EXPONENT));
        const Bytes wrapped = m_session->Read(object, CKA_EC_POINT);
        // PKCS#11 wraps the point in a DER octet string. A P-256 point has 65 bytes, which is
        // below 128, so tag and length take one byte each and the point begins at the third.
        return EcKey({wrapped.begin() + 2, wrapped.end()});
    }

    // Optional because a session can be opened only once the library runs, and because Begin puts
    // a new one in its place.
    std::optional<test::Session> m_session;
};

// ---- What is on the card ----

TEST_F(ObjectsTest, ShowsWhatTheCardHas) {
    const CK_OBJECT_HANDLE certificate = m_session->Find(CKO_CERTIFICATE, "RSA key certificate");
    EXPECT_EQ(m_session->Read(certificate, CKA_VALUE), m_card->File(Info::kRsaCertificate));

    // Two kinds of refusal: what the key has but must not give is sensitive, and what this kind of
    // object can't have is an invalid type. An EC key thus has a sensitive CKA_VALUE but no
    // CKA_MODULUS at all.
    const struct {
        CK_OBJECT_CLASS objectClass;
        const char* label;
        CK_ATTRIBUTE_TYPE type;
        CK_RV rv;
    } refused[] = {
        {CKO_PRIVATE_KEY, "RSA key", CKA_PRIVATE_EXPONENT, CKR_ATTRIBUTE_SENSITIVE},
        {CKO_PRIVATE_KEY, "RSA key", CKA_PRIME_1, CKR_ATTRIBUTE_SENSITIVE},
        {CKO_PRIVATE_KEY, "RSA key", CKA_COEFFICIENT, CKR_ATTRIBUTE_SENSITIVE},
        {CKO_PRIVATE_KEY, "EC key", CKA_VALUE, CKR_ATTRIBUTE_SENSITIVE},
        {CKO_PRIVATE_KEY, "EC key", CKA_MODULUS, CKR_ATTRIBUTE_TYPE_INVALID},
        {CKO_PUBLIC_KEY, "RSA key", CKA_EC_POINT, CKR_ATTRIBUTE_TYPE_INVALID},
    };
    for (const auto& each : refused) {
        SCOPED_TRACE(each.type);
        // A null buffer asks for the length only, and even that is refused.
        CK_ATTRIBUTE attribute = {each.type, nullptr, 0};
        EXPECT_EQ(m_library->C_GetAttributeValue(
                      *m_session, m_session->Find(each.objectClass, each.label), &attribute, 1),
                  each.rv);
    }
}

// Calls the module directly, without a TOK_Initialize of its own, after the fixture has started
// the library and logged in.
TEST_F(ObjectsTest, ModuleReadsOnPastWhatItCannotRead) {
    const test::LoadedLibrary module(IAS_TOKEN_LIBRARY);
    const auto find = module.Find<decltype(TOK_FindObject)>("TOK_FindObject");
    const auto read = module.Find<decltype(TOK_ReadObject)>("TOK_ReadObject");
    CK_OBJECT_CLASS objectClass = CKO_CERTIFICATE;
    CK_OBJECT_HANDLE certificate = 0;
    // Without attributes to compare, this takes the first certificate that the module has.
    ASSERT_EQ(find(1, &certificate, &objectClass, nullptr), CKR_OK);

    CK_ATTRIBUTE types[51] = {};
    CK_ULONG count = 0;
    // With the room in the array as its last argument, the call lists which attributes the object
    // has instead of filling buffers.
    EXPECT_EQ(read(1, certificate, types, &count, std::size(types)), CKR_OK);
    EXPECT_EQ(count, 22U);
    // The list leaves out CKA_VALUE, though it can be read when asked for by name.
    EXPECT_TRUE(std::none_of(types, types + count,
                             [](const CK_ATTRIBUTE& each) { return each.type == CKA_VALUE; }));

    CK_BYTE label[100], tooShort[2];
    // The first is nothing that a certificate has, the second has too little room, and the third
    // is fine. The failures come first, so the label shows whether reading goes on.
    CK_ATTRIBUTE values[] = {{CKA_MODULUS, label, sizeof label},
                             {CKA_VALUE, tooShort, sizeof tooShort},
                             {CKA_LABEL, label, sizeof label}};
    count = std::size(values);
    // With 0 as the last argument the module fills the buffers given. It reports success and marks
    // each attribute it couldn't deliver by its length.
    EXPECT_EQ(read(1, certificate, values, &count, 0), CKR_OK);
    EXPECT_EQ(values[0].ulValueLen, CK_UNAVAILABLE_INFORMATION);
    EXPECT_EQ(values[1].ulValueLen, CK_UNAVAILABLE_INFORMATION);
    EXPECT_EQ(std::string(label, label + values[2].ulValueLen), "RSA key certificate");
}

TEST_F(ObjectsTest, FindsWhatProgramsLookFor) {
    const Attributes certificate = CertificateTemplate("New");
    Created(certificate);
    // The type asked for must be in the template, as the result of the search is used without a
    // check.
    const auto partOf = [&](CK_ATTRIBUTE_TYPE type) {
        return *std::find_if(certificate.begin(), certificate.end(),
                             [&](const Attribute& each) { return each.type == type; });
    };
    const Attribute anyCertificate(CKA_CLASS, CKO_CERTIFICATE);
    const Attribute anyKey(CKA_CLASS, CKO_PRIVATE_KEY);
    // The issued card has nine objects: two certificates, two public keys, two private keys and
    // three of data. With the new certificate that makes 10. Private are the two private keys and
    // one data object, hence 3.
    const struct {
        Attributes wanted;
        CK_ULONG count;
    } cases[] = {
        {{}, 10},
        {{{CKA_TOKEN, true}, {CKA_PRIVATE, true}}, 3},
        {{anyCertificate, partOf(CKA_ISSUER), partOf(CKA_SERIAL_NUMBER)}, 1},
        {{anyCertificate, partOf(CKA_SUBJECT)}, 1},
        {{anyCertificate, partOf(CKA_VALUE)}, 1},
        {{anyCertificate, {CKA_TRUSTED, true}}, 0},
        {{{CKA_CLASS, 0xCE534353UL}}, 0}, // what NSS believes of certificates
        {{anyKey, {CKA_ID, Bytes{0x46}}, {CKA_SIGN, true}}, 1},
        {{anyKey, {CKA_KEY_TYPE, CKK_RSA}, PublicNumbers(test::TestRsaKey()).front()}, 1},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        EXPECT_EQ(Count(each.wanted), each.count);
    }
}

// Whatever is damaged costs itself only, and stays as it is.
TEST_F(ObjectsTest, UsesTheRestOfADamagedCard) {
    // Also serves as the mark in the checks below: whoever finds this content must leave it as it
    // was.
    const Bytes damaged = FromHex("3084ffffffff010203");
    const Bytes certificates = m_card->File(Info::kCertificates);
    const Bytes data = m_card->File(Info::kDataContainers);
    // Overwrites one part of a copy in place, so the rest of the list keeps its position. The part
    // must occur in the list, and its replacement must not be longer.
    const auto with = [](Bytes list, const char* part, const char* other) {
        const Bytes before = FromHex(part);
        const Bytes after = FromHex(other);
        const auto found = std::search(list.begin(), list.end(), before.begin(), before.end());
        std::copy(after.begin(), after.end(), found);
        return list;
    };
    // From nine objects a lost list takes its own away: 9 - 2 certificates = 7, 9 - 3 data objects
    // = 6, 9 - 2 public keys = 7. Damage to a single value or to its reference takes none away, so
    // the count stays 9.
    const struct {
        const char* what;
        const char* file;
        Bytes content;
        CK_ULONG objects;
    } cases[] = {
        {"list of certificates", Info::kCertificates, damaged, 7},
        {"list of data", Info::kDataContainers, damaged, 6},
        {"list of public keys", Info::kPublicKeys, damaged, 7},
        {"list that is cut off", Info::kPublicKeys, FromHex("308201"), 7},
        {"certificate", Info::kEcCertificate, damaged, 9},
        {"certificate without a file", Info::kCertificates, with(certificates, "b002", "b0ee"), 9},
        {"private data without a file", Info::kDataContainers, with(data, "b102", "b1ee"), 9},
        {"data for the administrator", Info::kDataContainers,
         with(data, "030204d00402ad01", "030204d00402ad00"), 9},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        // Ended before the card changes, so that each round starts the library with the damaged
        // card and not with what it knew of the last one.
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        Pull();
        m_card = IssuedCard();
        // Replaces the sound file that IssuedCard has put there.
        m_card->AddFile(each.file, each.content);
        Insert();
        Begin();
        EXPECT_EQ(Count({}), each.objects);
        const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "RSA key");
        const Bytes digest(32, 0x5A);
        // Whatever is damaged, the RSA key must go on signing.
        EXPECT_TRUE(Verifies(test::TestRsaKey(), digest,
                             m_session->Sign({CKM_RSA_PKCS, nullptr, 0}, key, digest)));
        // Compares pointers and not text, which works because the table uses the same constants.
        if (each.file == Info::kCertificates) {
            const CK_RV rv = Create(CertificateTemplate("New"));
            // A list that can't be read at all takes no new entry, as writing would lose what it
            // may hold. One with a single bad reference does.
            EXPECT_EQ(rv == CKR_OK, each.content != damaged);
        }
        if (each.content == damaged) {
            EXPECT_EQ(m_card->File(each.file), damaged);
        }
    }
}

// Lets the card refuse one kind of commands for a while.
struct Refusal : test::Handshake {
    // Empty means that nothing is refused. The test keeps a pointer to the object that the card
    // has, so it can switch this while the card is in the reader.
    std::optional<std::uint8_t> instruction;

    void Reset() override {}
    std::optional<test::FileCard::Answer> Execute(const test::FileCard::Command& command) override {
        // An empty optional equals no instruction, so without one set each command goes on to the
        // card.
        return command.ins == instruction ? std::optional(test::FileCard::Answer{0x6f00})
                                          : std::nullopt;
    }
};

TEST_F(ObjectsTest, AnUnreadableValueIsNoEmptyOne) {
    constexpr std::uint8_t kReadFile = 0xb0, kGetData = 0xcb;
    // The same object goes onto each round's card, and is reset at the end of the round so that
    // the next card can be opened.
    const auto refusal = std::make_shared<Refusal>();
    const struct {
        CK_OBJECT_CLASS objectClass;
        const char* label;
        CK_ATTRIBUTE_TYPE type;
        std::uint8_t instruction;
    } cases[] = {
        {CKO_DATA, "Public data", CKA_VALUE, kReadFile},
        {CKO_DATA, "Private data", CKA_VALUE, kReadFile},
        {CKO_CERTIFICATE, "RSA key certificate", CKA_VALUE, kReadFile},
        {CKO_CERTIFICATE, "RSA key certificate", CKA_CHECK_VALUE, kReadFile},
        {CKO_PUBLIC_KEY, "RSA key", CKA_MODULUS, kGetData},
        {CKO_PRIVATE_KEY, "RSA key", CKA_PUBLIC_EXPONENT, kGetData},
        {CKO_PUBLIC_KEY, "EC key", CKA_EC_POINT, kGetData},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.label + std::to_string(each.type));
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        Pull();
        m_card = IssuedCard();
        m_card->AddHandshake(refusal);
        Insert();
        // Not Begin, because the login must come after the refusal is set.
        m_library.Start();
        m_session.emplace(m_library);
        // The lists are known: what is refused now are the values, also at the login.
        const CK_OBJECT_HANDLE open = m_session->Find(CKO_DATA, "Public data");
        // Reading a label makes the library load the lists, which a refusal set earlier would
        // prevent.
        m_session->Read(open, CKA_LABEL);
        refusal->instruction = each.instruction;
        // Must succeed although values are refused from here on.
        m_session->LogIn(kPin);
        const CK_OBJECT_HANDLE object = m_session->Find(each.objectClass, each.label);
        // Both buffers are big enough, so that a failure can only come from the card.
        Bytes value(2000), label(100);
        CK_ATTRIBUTE attributes[] = {{each.type, value.data(), value.size()},
                                     {CKA_LABEL, label.data(), label.size()}};
        // The call as a whole fails, but it still delivers the label and marks only the value as
        // unavailable.
        EXPECT_EQ(m_library->C_GetAttributeValue(*m_session, object, attributes, 2),
                  CKR_FUNCTION_FAILED);
        EXPECT_EQ(attributes[0].ulValueLen, CK_UNAVAILABLE_INFORMATION);
        EXPECT_EQ(attributes[1].ulValueLen, std::strlen(each.label));
        // The search has to compare a value that it can't read. It must count that as no match and
        // must not fail, which Count checks at each of its steps.
        const Attributes wanted = {{CKA_CLASS, each.objectClass}, {each.type, "x"}};
        EXPECT_EQ(Count(wanted), 0U) << "the search goes on";

        refusal->instruction.reset();
        // Once the card answers again the value is there, so the failure wasn't remembered as an
        // empty value.
        const Bytes read = m_session->Read(object, each.type);
        EXPECT_FALSE(read.empty());
        // With the true value the same search finds the object. Others may have the same value, so
        // any number but zero will do.
        EXPECT_EQ(Count({{CKA_CLASS, each.objectClass}, {each.type, read}}) != 0, true);
    }
}

// ---- New objects ----

const Attributes kOnCard = {{CKA_TOKEN, true}};
// The size must stay the first entry: tests tell RSA from EC by the type of the front attribute.
const Attributes kRsaSize = {{CKA_MODULUS_BITS, 2048UL}, {CKA_PUBLIC_EXPONENT, kExponent}};
const Attributes kCurve = {{CKA_EC_PARAMS, kP256}};

// The three attributes that a key template needs in any case; the callers add the numbers or the
// size.
Attributes NewKey(CK_OBJECT_CLASS objectClass, CK_KEY_TYPE type) {
    return {{CKA_CLASS, objectClass}, {CKA_KEY_TYPE, type}, {CKA_TOKEN, true}};
}

TEST_F(ObjectsTest, MakesPairsAsProgramsWantThem) {
    const Attributes named = {{CKA_ID, "1"}, {CKA_LABEL, "key"}};
    // The templates as different programs send them, with attributes that the card has no use for.
    // None may make the generation fail.
    const struct {
        const char* program;
        Attributes publicKey;
        Attributes privateKey;
    } cases[] = {
        {"NSS",
         kRsaSize + Attributes{{CKA_DERIVE, false},
                               {CKA_WRAP, true},
                               {CKA_VERIFY, true},
                               {CKA_VERIFY_RECOVER, true},
                               {CKA_ENCRYPT, true},
                               {CKA_MODIFIABLE, true}},
         {{CKA_SENSITIVE, true},
          {CKA_PRIVATE, true},
          {CKA_EXTRACTABLE, false},
          {CKA_DERIVE, false},
          {CKA_UNWRAP, true},
          {CKA_SIGN, true},
          {CKA_DECRYPT, true}}},
        {"NSS, curve",
         kCurve + Attributes{{CKA_DERIVE, true}, {CKA_WRAP, false}, {CKA_VERIFY, true}},
         {{CKA_SENSITIVE, true}, {CKA_DERIVE, true}, {CKA_UNWRAP, false}, {CKA_SIGN, true}}},
        {"GnuTLS",
         kRsaSize + named +
             Attributes{{CKA_PRIVATE, false}, {CKA_ENCRYPT, true}, {CKA_VERIFY, true}},
         named + Attributes{{CKA_PRIVATE, true}, {CKA_DECRYPT, true}, {CKA_SIGN, true}}},
        {"Java", kCurve + Attributes{{CKA_LABEL, ""}}, {{CKA_LABEL, ""}}},
        {"with a public key for the user alone", kCurve + Attributes{{CKA_PRIVATE, true}}, {}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.program);
        // The tables have no field for the kind of key; it follows from the first attribute of the
        // public template.
        const bool isRsa = each.publicKey.front().type == CKA_MODULUS_BITS;
        Pair pair;
        ASSERT_EQ(Generate(isRsa ? CKM_RSA_PKCS_KEY_PAIR_GEN : CKM_EC_KEY_PAIR_GEN,
                           kOnCard + each.publicKey, kOnCard + each.privateKey, &pair),
                  CKR_OK);
        CheckPair(pair);
        // Holds also for the last case, which asks for a private public key: the wish is accepted,
        // but the object is public all the same.
        EXPECT_EQ(m_session->Read(pair.publicKey, CKA_PRIVATE), Bytes{0});
        // Some of the templates don't mention CKA_VERIFY, and the key can verify nevertheless.
        EXPECT_EQ(m_session->Read(pair.publicKey, CKA_VERIFY), Bytes{1});
        for (const CK_OBJECT_HANDLE key : {pair.publicKey, pair.privateKey}) {
            // Changing one half must work while the other is there, and the private half must
            // still work after the public one is deleted.
            EXPECT_EQ(Change(key, {{CKA_ID, "2"}}), CKR_OK);
            EXPECT_EQ(m_session->Read(key, CKA_ID), Bytes{'2'});
            Delete(key);
        }
    }
}

TEST_F(ObjectsTest, MakesPairsThatStayAsTheyAre) {
    // Both halves get this template, so each must refuse the change by itself.
    const Attributes fixed = kOnCard + Attributes{{CKA_MODIFIABLE, false}};
    Pair pair;
    ASSERT_EQ(Generate(CKM_EC_KEY_PAIR_GEN, fixed + kCurve, fixed, &pair), CKR_OK);
    CheckPair(pair);
    for (const CK_OBJECT_HANDLE key : {pair.publicKey, pair.privateKey})
        EXPECT_EQ(Change(key, {{CKA_ID, "2"}}), CKR_ACTION_PROHIBITED);
}

// The PKCS#11 library doesn't learn of such a private key, and can't delete it.
TEST_F(ObjectsTest, ModuleKeepsNoPairWithoutItsPublicHalf) {
    // Lets the card make the pair but keeps the module from reading the public numbers of it.
    struct Unreadable : test::Handshake {
        void Reset() override {}
        std::optional<test::FileCard::Answer>
        Execute(const test::FileCard::Command& command) override {
            constexpr int kGetData = 0xCB;
            if (command.ins != kGetData)
                return std::nullopt;
            return test::FileCard::Answer{0x6581};
        }
    };
    const test::LoadedLibrary module(IAS_TOKEN_LIBRARY);
    // Goes past the PKCS#11 library, which would tidy up by itself and so hide what the module
    // does.
    const auto write = module.Find<decltype(TOK_WriteObject)>("TOK_WriteObject");
    const auto create = [&](Attributes attributes) {
        auto pointers = Template(attributes);
        CK_OBJECT_HANDLE object = 0;
        return write(1, &object, pointers.data(), pointers.size());
    };
    const auto before = Content();
    m_card->AddHandshake(std::make_shared<Unreadable>());
    // The module gets a pair in two calls. The first has a size instead of numbers and succeeds
    // even though the card can't be read.
    EXPECT_EQ(
        create(NewKey(CKO_PUBLIC_KEY, CKK_RSA) +
               Attributes{{CKA_MODULUS_BITS, CK_ULONG(2048)}, {CKA_PUBLIC_EXPONENT, kExponent}}),
        CKR_OK);
    // The second call, for the private half, is the one that reports the failure, and it must
    // leave no entry in the list of private keys.
    EXPECT_EQ(create(NewKey(CKO_PRIVATE_KEY, CKK_RSA)), CKR_FUNCTION_FAILED);
    EXPECT_EQ(Content().at(Info::kPrivateKeys), before.at(Info::kPrivateKeys));
}

TEST_F(ObjectsTest, ImportsWhatProgramsGive) {
    const Key rsa = test::LoadKey("other-rsa.pem");
    const Key ec = test::LoadKey("other-ec.pem");
    const Attributes secret = {{CKA_SENSITIVE, true}, {CKA_PRIVATE, true}, {CKA_SIGN, true}};
    // A zero in front doesn't change a number but makes it one byte longer, as programs that write
    // signed numbers do. The import must cope with that.
    Attributes padded = RsaNumbers(rsa);
    for (Attribute& number : padded)
        number.value.insert(number.value.begin(), 0);
    const struct {
        const char* program;
        Key key;
        Attributes attributes;
    } cases[] = {
        {"NSS", rsa,
         secret + RsaNumbers(rsa) +
             Attributes{{CKA_UNWRAP, true}, {CKA_DECRYPT, true}, {CKA_SIGN_RECOVER, true}}},
        {"GnuTLS", ec, secret + EcNumbers(ec)},
        {"Java", rsa, RsaNumbers(rsa)},
        {"with zeros before the numbers", rsa, padded},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.program);
        const CK_KEY_TYPE type = IsRsa(each.key) ? CKK_RSA : CKK_EC;
        // The entries in braces are made from left to right, so the public half is on the card
        // before the private one comes.
        const Pair pair = {Created(NewKey(CKO_PUBLIC_KEY, type) + PublicNumbers(each.key) +
                                   Attributes{{CKA_VERIFY, true}, {CKA_ENCRYPT, IsRsa(each.key)}}),
                           Created(NewKey(CKO_PRIVATE_KEY, type) + each.attributes)};
        CheckPair(pair);
        // CheckPair shows only that the halves fit each other; this shows that they are the key
        // that was given.
        EXPECT_EQ(EVP_PKEY_eq(PublicKey(pair.publicKey).get(), each.key.get()), 1);
        Delete(pair.privateKey);
        Delete(pair.publicKey);
    }
}

// Some programs write the public half of a pair twice, and delete it once.
TEST_F(ObjectsTest, OnlyAKeyOfTheSameNameIsTheSame) {
    // Has the numbers of a key that is already on the card, but no label.
    const Attributes key = NewKey(CKO_PUBLIC_KEY, CKK_RSA) + PublicNumbers(test::TestRsaKey());
    const CK_OBJECT_HANDLE users = m_session->Find(CKO_PUBLIC_KEY, "RSA key");
    // The second call must succeed without adding another object, so the single deletion below
    // leaves none without a name.
    Created(key);
    Created(key);
    Delete(m_session->Find(CKO_PUBLIC_KEY, ""));
    EXPECT_EQ(m_session->Find(CKO_PUBLIC_KEY, ""), 0U);
    // The user's own key has the same modulus but another name, and neither the writing nor the
    // deletion may touch it.
    EXPECT_EQ(m_session->Find(CKO_PUBLIC_KEY, "RSA key"), users);
    EXPECT_EQ(EVP_PKEY_eq(PublicKey(users).get(), test::TestRsaKey().get()), 1);
}

TEST_F(ObjectsTest, KeysTellWhereTheyWereMade) {
    Pair pair;
    ASSERT_EQ(Generate(CKM_EC_KEY_PAIR_GEN, kOnCard + kCurve, kOnCard, &pair), CKR_OK);
    const CK_OBJECT_HANDLE imported =
        Created(NewKey(CKO_PRIVATE_KEY, CKK_RSA) + RsaNumbers(test::LoadKey("other-rsa.pem")));
    // A key made on the card has been secret from the start. An imported one was known outside, so
    // all three must be false for it, however secret it is now.
    for (const CK_ATTRIBUTE_TYPE type : {CKA_LOCAL, CKA_ALWAYS_SENSITIVE, CKA_NEVER_EXTRACTABLE}) {
        EXPECT_EQ(m_session->Read(pair.privateKey, type), Bytes{1}) << type;
        EXPECT_EQ(m_session->Read(imported, type), Bytes{0}) << type;
    }
}

// The card has both dates of a certificate or none.
TEST_F(ObjectsTest, DatesAreStoredOrRefused) {
    // PKCS#11 writes dates as eight digits, year, month and day, and an empty value stands for no
    // date.
    const Attribute start = {CKA_START_DATE, "20240101"}, end = {CKA_END_DATE, "20250101"};
    const Attribute noStart = {CKA_START_DATE, ""}, noEnd = {CKA_END_DATE, ""};
    // Ten zeros as text, in hex "30" ten times. A missing date must be left out of the list and
    // not written as such a placeholder.
    const std::string noDate = ToHex({'0', '0', '0', '0', '0', '0', '0', '0', '0', '0'});
    const auto hasZeros = [&](const char* list) {
        return ToHex(m_card->File(list)).find(noDate) != std::string::npos;
    };
    const Attributes certificate = CertificateTemplate("New");
    // One date alone can't be stored for a certificate, so it is refused instead of being dropped
    // silently.
    EXPECT_EQ(Create(certificate + Attributes{start}), CKR_TEMPLATE_INCONSISTENT);
    const CK_OBJECT_HANDLE object = Created(certificate);
    EXPECT_FALSE(hasZeros(Info::kCertificates));
    // The same rule holds for changes: what counts is what the certificate would have afterwards,
    // and here that would be an end without a start.
    EXPECT_EQ(Change(object, {end}), CKR_TEMPLATE_INCONSISTENT);
    EXPECT_EQ(m_session->Read(object, CKA_END_DATE), Bytes());
    // Together they pass, and together they can be taken away again.
    EXPECT_EQ(Change(object, {start, end}), CKR_OK);
    EXPECT_EQ(m_session->Read(object, CKA_START_DATE), start.value);
    EXPECT_EQ(Change(object, {noStart, noEnd}), CKR_OK);
    EXPECT_EQ(m_session->Read(object, CKA_END_DATE), Bytes());
    EXPECT_FALSE(hasZeros(Info::kCertificates));

    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "RSA key");
    // The rule about both dates is for certificates; a key can have an end alone.
    EXPECT_EQ(Change(key, {end}), CKR_OK);
    EXPECT_EQ(m_session->Read(key, CKA_END_DATE), end.value);
    EXPECT_EQ(Change(key, {noEnd}), CKR_OK);
    EXPECT_EQ(m_session->Read(key, CKA_END_DATE), Bytes());
    EXPECT_FALSE(hasZeros(Info::kPrivateKeys));
}

TEST_F(ObjectsTest, RefusedTemplatesLeaveNothing) {
    const Attributes rsa =
        NewKey(CKO_PRIVATE_KEY, CKK_RSA) + RsaNumbers(test::LoadKey("other-rsa.pem"));
    const Attributes ec = NewKey(CKO_PRIVATE_KEY, CKK_EC);
    const Attributes certificate = CertificateTemplate("New");
    const Attributes data = {{CKA_CLASS, CKO_DATA}, {CKA_TOKEN, true}};
    const Bytes p384 = FromHex("06052b81040022");
    // Each template has one thing wrong, and the expected code names that. Of the two long values,
    // 65536 bytes is one more than two bytes can count, while 65535 still fits there but not into
    // the card's memory. Both give the same code.
    const struct {
        const char* what;
        Attributes attributes;
        CK_RV rv;
    } objects[] = {
        {"key that may leave", rsa + Attributes{{CKA_EXTRACTABLE, true}},
         CKR_ATTRIBUTE_VALUE_INVALID},
        {"half a key", {rsa.begin(), rsa.end() - 1}, CKR_TEMPLATE_INCOMPLETE},
        {"short key", NewKey(CKO_PRIVATE_KEY, CKK_RSA) + RsaNumbers(test::NewRsaKey(512)),
         CKR_ATTRIBUTE_VALUE_INVALID},
        {"long name of a key", rsa + Attributes{{CKA_ID, Bytes(5000, 1)}}, CKR_DEVICE_MEMORY},
        {"curve without a place", ec + Attributes{{CKA_EC_PARAMS, p384}, {CKA_VALUE, "1"}},
         CKR_DEVICE_MEMORY},
        {"number beyond the curve", ec + kCurve + Attributes{{CKA_VALUE, Bytes(32, 0xFF)}},
         CKR_ATTRIBUTE_VALUE_INVALID},
        {"point beside the curve",
         NewKey(CKO_PUBLIC_KEY, CKK_EC) + kCurve + Attributes{{CKA_EC_POINT, Bytes(65, 4)}},
         CKR_ATTRIBUTE_VALUE_INVALID},
        {"trusted certificate", certificate + Attributes{{CKA_TRUSTED, true}},
         CKR_ATTRIBUTE_VALUE_INVALID},
        {"attribute of NSS", certificate + Attributes{{0xCE534351, true}},
         CKR_ATTRIBUTE_TYPE_INVALID},
        {"longer than any file", data + Attributes{{CKA_VALUE, Bytes(65536, 1)}},
         CKR_DEVICE_MEMORY},
        {"longer than the card's memory", data + Attributes{{CKA_VALUE, Bytes(65535, 1)}},
         CKR_DEVICE_MEMORY},
    };
    // Taken once, so that leftovers of any round show up in that round and in all later ones.
    const auto before = Content();
    for (const auto& each : objects) {
        SCOPED_TRACE(each.what);
        EXPECT_EQ(Create(each.attributes), each.rv);
        // Also a template that is refused late, when writing has begun, must leave the lists as
        // they were.
        EXPECT_EQ(Content(), before);
    }

    // The public half is on the card when the private one is refused.
    const struct {
        Attributes publicKey;
        Attributes privateKey;
        CK_RV rv;
    } pairs[] = {
        {kRsaSize, {{CKA_EXTRACTABLE, true}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {kRsaSize, {{CKA_ALWAYS_AUTHENTICATE, true}}, CKR_DEVICE_MEMORY},
        {{{CKA_MODULUS_BITS, 4096UL}, {CKA_PUBLIC_EXPONENT, kExponent}}, {}, CKR_DEVICE_MEMORY},
        {{{CKA_MODULUS_BITS, 2000UL}, {CKA_PUBLIC_EXPONENT, kExponent}},
         {},
         CKR_ATTRIBUTE_VALUE_INVALID},
        {{{CKA_EC_PARAMS, p384}}, {}, CKR_DEVICE_MEMORY},
    };
    for (const auto& each : pairs) {
        SCOPED_TRACE(&each - pairs);
        const bool isRsa = each.publicKey.front().type == CKA_MODULUS_BITS;
        EXPECT_EQ(Generate(isRsa ? CKM_RSA_PKCS_KEY_PAIR_GEN : CKM_EC_KEY_PAIR_GEN,
                           kOnCard + each.publicKey, kOnCard + each.privateKey),
                  each.rv);
        // When the private half is refused, the public one must have been taken back.
        EXPECT_EQ(Content(), before);
    }
}

// ---- Changes ----

TEST_F(ObjectsTest, ChangesAllOrNothing) {
    // Each pair has one attribute that could be changed alone and one that can't. The good one
    // comes first, so a library that wrote them one by one would leave a trace. The date fails
    // because it has a month 13.
    const struct {
        CK_OBJECT_CLASS objectClass;
        const char* label;
        Attribute good;
        Attribute bad;
        CK_RV rv;
    } cases[] = {
        {CKO_CERTIFICATE,
         "RSA key certificate",
         {CKA_LABEL, "new"},
         {CKA_SUBJECT, "x"},
         CKR_ATTRIBUTE_READ_ONLY},
        {CKO_CERTIFICATE,
         "RSA key certificate",
         {CKA_LABEL, "new"},
         {CKA_START_DATE, "20201301"},
         CKR_ATTRIBUTE_VALUE_INVALID},
        {CKO_PRIVATE_KEY,
         "RSA key",
         {CKA_LABEL, "new"},
         {CKA_WRAP_WITH_TRUSTED, true},
         CKR_ATTRIBUTE_READ_ONLY},
        {CKO_PUBLIC_KEY,
         "RSA key",
         {CKA_LABEL, "new"},
         {CKA_ID, Bytes(5000, 1)},
         CKR_DEVICE_MEMORY},
        {CKO_DATA,
         "Private data",
         {CKA_LABEL, "new"},
         {CKA_VALUE, Bytes(65536, 1)},
         CKR_DEVICE_MEMORY},
        {CKO_DATA,
         "Private data",
         {CKA_VALUE, "new"},
         {CKA_LABEL, Bytes(5000, 'x')},
         CKR_DEVICE_MEMORY},
    };
    const auto before = Content();
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        const CK_OBJECT_HANDLE object = m_session->Find(each.objectClass, each.label);
        const Bytes value = m_session->Read(object, each.good.type);
        // The answer is that for the bad attribute.
        EXPECT_EQ(Change(object, {each.good, each.bad}), each.rv);
        // The lists show changed names and places; the next check shows a value that was changed
        // in its place.
        EXPECT_EQ(Content(), before);
        EXPECT_EQ(m_session->Read(object, each.good.type), value);
    }
}

TEST_F(ObjectsTest, KeepsDataOfAnySize) {
    for (const bool isPrivate : {false, true}) {
        // Made without a value, so the first change below also gives the object its first content.
        const CK_OBJECT_HANDLE data = Created({{CKA_CLASS, CKO_DATA},
                                               {CKA_TOKEN, true},
                                               {CKA_PRIVATE, isPrivate},
                                               {CKA_LABEL, "new"}});
        // Goes from 1 byte up to 20000, down to 5, to nothing and up to 300, so the value must
        // grow and shrink. Leftovers of the longer one before it would show in the comparison.
        for (const std::size_t size : {1, 20000, 5, 0, 300}) {
            SCOPED_TRACE(size);
            const Bytes value(size, 0x5A);
            EXPECT_EQ(Change(data, {{CKA_VALUE, value}}), CKR_OK);
            // Larger than the longest value, so the length comes from the card and not from the
            // buffer.
            Bytes read(30000);
            CK_ATTRIBUTE attribute = {CKA_VALUE, read.data(), read.size()};
            EXPECT_EQ(m_library->C_GetAttributeValue(*m_session, data, &attribute, 1), CKR_OK);
            read.resize(attribute.ulValueLen);
            EXPECT_EQ(read, value);
        }
        EXPECT_EQ(m_library->C_Logout(*m_session), CKR_OK);
        // After the logout the private object is hidden, while the public one can still be found.
        EXPECT_EQ(m_session->Find(CKO_DATA, "new") == 0, isPrivate);
        // The old handle is no way around the login, neither for deleting nor for changing, and
        // not for the public object either.
        EXPECT_NE(m_library->C_DestroyObject(*m_session, data), CKR_OK);
        EXPECT_EQ(Change(data, {{CKA_LABEL, "x"}}), CKR_USER_NOT_LOGGED_IN);
        m_session->LogIn(kPin);
        Delete(data);
        EXPECT_EQ(m_session->Find(CKO_DATA, "new"), 0U);
    }
}

// ---- Others who use the card ----

TEST_F(ObjectsTest, SeesWhatAnotherProgramChanges) {
    // Goes in three steps and waits after each, so this program looks at the card exactly between
    // two changes.
    const test::ChildProcess other([this](const test::ChildProcess::Parent& parent) {
        // The fork copied the parent's session, but the child needs a library and a session of its
        // own.
        Begin();
        const CK_OBJECT_HANDLE object = Created(CertificateTemplate("New"));
        parent.Report('+');
        parent.Wait();
        Change(object, {{CKA_LABEL, "Changed"}});
        parent.Report('~');
        parent.Wait();
        Delete(object);
        parent.Report('-');
        parent.Wait();
        return 0;
    });
    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "RSA key");
    EXPECT_EQ(other.Next(), '+');
    const CK_OBJECT_HANDLE certificate = m_session->Find(CKO_CERTIFICATE, "New");
    EXPECT_NE(certificate, 0U);
    other.Tell();
    EXPECT_EQ(other.Next(), '~');
    EXPECT_EQ(m_session->Find(CKO_CERTIFICATE, "New"), 0U);
    // A new label is no new object: the handle known under the old name stays valid.
    EXPECT_EQ(m_session->Find(CKO_CERTIFICATE, "Changed"), certificate);
    other.Tell();
    EXPECT_EQ(other.Next(), '-');
    EXPECT_EQ(m_session->Find(CKO_CERTIFICATE, "Changed"), 0U);
    // The key wasn't touched, so its handle must survive each rereading of the card.
    EXPECT_EQ(m_session->Find(CKO_PRIVATE_KEY, "RSA key"), key);
}

TEST_F(ObjectsTest, OwnChangesAreNotReadAnew) {
    const CK_OBJECT_HANDLE data = m_session->Find(CKO_DATA, "Public data");
    // The second round writes the label that is already there, and this too must not make the
    // library read again.
    for (int i = 0; i < 2; ++i) {
        Change(data, {{CKA_LABEL, "Changed"}});
        // Cleared after the change, so only the commands of the search count, and there must be
        // none.
        m_inserted->ClearLog();
        EXPECT_EQ(m_session->Find(CKO_DATA, "Changed"), data);
        EXPECT_EQ(Commands(), 0);
    }
}

// The other program is killed between the two halves of a pair.
TEST_F(ObjectsTest, RemovesWhatAKilledProgramLeaves) {
    test::ChildProcess other([this](const test::ChildProcess::Parent& parent) {
        Begin();
        const test::LoadedLibrary module(IAS_TOKEN_LIBRARY);
        // A size without numbers starts a pair. The private template that would complete it isn't
        // sent.
        Attributes half =
            NewKey(CKO_PUBLIC_KEY, CKK_RSA) + kRsaSize + Attributes{{CKA_LABEL, "Half"}};
        auto pointers = Template(half);
        CK_OBJECT_HANDLE object = 0;
        module.Find<decltype(TOK_WriteObject)>("TOK_WriteObject")(1, &object, pointers.data(),
                                                                  pointers.size());
        parent.Report('+');
        parent.Wait();
        return 0;
    });
    EXPECT_EQ(other.Next(), '+');
    // Killed and not ended, so that it has no chance to tidy up after itself.
    other.Kill();
    // The half that is left can be found and deleted like any other object.
    Delete(m_session->Find(CKO_PUBLIC_KEY, "Half"));
    Pair pair;
    // A new pair must get a place, also after the unfinished one.
    ASSERT_EQ(Generate(CKM_RSA_PKCS_KEY_PAIR_GEN, kOnCard + kRsaSize, kOnCard, &pair), CKR_OK);
    CheckPair(pair);
}

// The card must be read anew, and the remembered PIN isn't right any more.
TEST_F(ObjectsTest, ShowsPublicObjectsToWhoDeclinesToLogInAgain) {
    // Its new certificate makes this program's knowledge of the card out of date, so the next
    // search must read again.
    test::ChildProcess other([this](const test::ChildProcess::Parent&) {
        Begin();
        Created(CertificateTemplate("New"));
        return 0;
    });
    EXPECT_EQ(other.Join(), 0);
    // Changed behind the back of the library, which still has the old PIN.
    m_card->SetPin(test::IasCard::kPin, "4321", kAdministratorPin);
    // The search needs no login for public objects and must not fail because the repeated login
    // does.
    EXPECT_NE(m_session->Find(CKO_CERTIFICATE, "New"), 0U);
    // Private objects are hidden until the user logs in with the new PIN.
    EXPECT_EQ(m_session->Find(CKO_PRIVATE_KEY, "RSA key"), 0U);
    m_session->LogIn("4321");
    EXPECT_NE(m_session->Find(CKO_PRIVATE_KEY, "RSA key"), 0U);
}

// Those of another user share nothing with this program.
class ObjectsAndOtherUsersTest : public ObjectsTest {
protected:
    using ObjectsTest::ObjectsTest;

    void SetUp() override {
        // Only root can start a child as another user.
        SKIP_WITHOUT_ROOT();
        // Lets the other user read the settings directory and enter it.
        chmod(m_settings.Path().c_str(), 0755);
    }
    static constexpr uid_t kNobody = 65534;
    void LetAnotherUser(const std::function<void()>& work) {
        test::ChildProcess other(
            [&](const test::ChildProcess::Parent&) {
                // Runs as the other user in a forked process, so work sees the child's session in
                // m_session. Handles taken earlier belong to the parent, so work must look its
                // objects up by name.
                Begin();
                work();
                return HasFailure() ? 1 : 0;
            },
            kNobody);
        // The child's failed expectations don't reach this process; its exit code carries them.
        EXPECT_EQ(other.Join(), 0);
    }
    // It has the same card service, but no memory with other programs.
    void LetAContainer(const std::function<void()>& work) {
        test::ChildProcess other([&](const test::ChildProcess::Parent&) {
            // Must come before Begin, so that the library starts without the memory it would share
            // with others.
            EXPECT_TRUE(test::MoveToAnotherComputer());
            Begin();
            work();
            return HasFailure() ? 1 : 0;
        });
        EXPECT_EQ(other.Join(), 0);
    }
    // Uses the label as the value too, so a value read from the wrong object is noticed.
    CK_OBJECT_HANDLE CreateData(const char* label) const {
        return Created({{CKA_CLASS, CKO_DATA},
                        {CKA_TOKEN, true},
                        {CKA_PRIVATE, true},
                        {CKA_LABEL, label},
                        {CKA_VALUE, label}});
    }
    // Checks against a known public key, so a signature made with some other key counts as none.
    bool CanSign(CK_OBJECT_HANDLE key, const Key& publicKey) const {
        const Bytes digest(32, 0x5A);
        const CK_MECHANISM mechanism = {IsRsa(publicKey) ? CKM_RSA_PKCS : CKM_ECDSA, nullptr, 0};
        return Verifies(publicKey, digest, m_session->Sign(mechanism, key, digest));
    }
    // A key that others have put in the place of an old one, and called the same, doesn't get its
    // handle, and signs nothing for it.
    void LetOthersReplace(CK_MECHANISM_TYPE type, bool isContainer) {
        const bool isEc = type == CKM_EC_KEY_PAIR_GEN;
        // The same ID and label for old and new, so that nothing but the key itself tells them
        // apart.
        const Attributes names = kOnCard + Attributes{{CKA_ID, "1"}, {CKA_LABEL, "key"}};
        const Attributes& size = isEc ? kCurve : kRsaSize;
        const auto replace = [&] {
            Delete(m_session->Find(CKO_PRIVATE_KEY, "key"));
            Delete(m_session->Find(CKO_PUBLIC_KEY, "key"));
            EXPECT_EQ(Generate(type, names + size, names), CKR_OK);
        };
        Pair old;
        ASSERT_EQ(Generate(type, names + size, names, &old), CKR_OK);
        // Also makes the library use the old key once, so that it knows it well before it is
        // replaced.
        CheckPair(old);
        isContainer ? LetAContainer(replace) : LetAnotherUser(replace);
        CK_MECHANISM mechanism = {isEc ? CKM_ECDSA : CKM_RSA_PKCS, nullptr, 0};
        if (isContainer) { // only a signature shows what it did
            // Without shared memory this program hasn't heard of the replacement, so C_SignInit
            // still accepts the old handle. The signature must then fail instead of coming from
            // the new key, and after that the handle is refused at once.
            Bytes digest(32), signature(512);
            CK_ULONG length = signature.size();
            EXPECT_EQ(m_library->C_SignInit(*m_session, &mechanism, old.privateKey), CKR_OK);
            EXPECT_NE(m_library->C_Sign(*m_session, digest.data(), digest.size(), signature.data(),
                                        &length),
                      CKR_OK);
        }
        // With another user on the same computer the change is known already, so here the first
        // use of the handle is refused.
        EXPECT_EQ(m_library->C_SignInit(*m_session, &mechanism, old.privateKey),
                  CKR_KEY_HANDLE_INVALID);
        const Pair made = {m_session->Find(CKO_PUBLIC_KEY, "key"),
                           m_session->Find(CKO_PRIVATE_KEY, "key")};
        EXPECT_NE(made.privateKey, old.privateKey);
        // The new pair works under its own handles, so it wasn't taken for damaged.
        CheckPair(made);
        // Makes room for the next kind of key, which uses the same names.
        Delete(made.privateKey);
        Delete(made.publicKey);
    }
    // Nothing but the card tells of what a container does, and the first change after that must be
    // right.
    void ChangeWhatAContainerHasLeft() {
        SKIP_WITHOUT_ANOTHER_COMPUTER();
        const CK_OBJECT_HANDLE kept = CreateData("kept"), old = CreateData("old");
        // Reading it lets the library know the value, so that an outdated one could do harm below.
        EXPECT_EQ(m_session->Read(old, CKA_VALUE), Attribute(CKA_VALUE, "old").value);
        LetAContainer([&] {
            Delete(m_session->Find(CKO_DATA, "old"));
            CreateData("new"); // where the old one was
        });
        // This is the first change after the container's. It must read the lists again before it
        // writes, or it would undo what the container did.
        const CK_OBJECT_HANDLE certificate = Created(CertificateTemplate("same"));
        // The place of the old object now has another one; the handle must fail and not change
        // that.
        EXPECT_EQ(Change(old, {{CKA_VALUE, "own"}}), CKR_OBJECT_HANDLE_INVALID);
        LetAContainer([&] {
            // Shows from outside that the refused change didn't reach the new object.
            EXPECT_EQ(m_session->Read(m_session->Find(CKO_DATA, "new"), CKA_VALUE),
                      Attribute(CKA_VALUE, "new").value);
            Delete(m_session->Find(CKO_CERTIFICATE, "same"));
            // Has the same name, but is a newly made certificate with other bytes.
            Created(CertificateTemplate("same"));
        });
        // Name and ID are the same as before, so only the content shows that this is no longer the
        // object of the handle.
        EXPECT_EQ(m_library->C_DestroyObject(*m_session, certificate), CKR_OBJECT_HANDLE_INVALID);
        LetAContainer([&] { Delete(m_session->Find(CKO_DATA, "new")); });
        // An entry before or behind it has gone, but the handle must still lead to the same
        // object, and the change must land there.
        EXPECT_EQ(Change(kept, {{CKA_LABEL, "renamed"}}), CKR_OK);
        EXPECT_EQ(m_session->Find(CKO_DATA, "renamed"), kept);
    }
    // The card forgets the user, as when he mistypes his PIN in another program.
    void ExpectLoginLasts() const {
        // Goes straight to the card and past the library, which therefore learns of it only when
        // the card refuses.
        m_card->Process(test::FromHex("0020ff01"));
        // Signs without a new LogIn in the test, so the library has to restore the login by
        // itself.
        EXPECT_TRUE(CanSign(m_session->Find(CKO_PRIVATE_KEY, "RSA key"), test::TestRsaKey()));
    }
    void LetOthersReplaceKeys() {
        // The round with the other user comes first, so it runs also where no container can be
        // made.
        for (const bool isContainer : {false, true}) {
            if (isContainer) {
                SKIP_WITHOUT_ANOTHER_COMPUTER();
            }
            for (const CK_MECHANISM_TYPE type : {CKM_RSA_PKCS_KEY_PAIR_GEN, CKM_EC_KEY_PAIR_GEN}) {
                SCOPED_TRACE(isContainer);
                LetOthersReplace(type, isContainer);
            }
        }
    }
};

TEST_F(ObjectsAndOtherUsersTest, HandlesStayWithTheirObjects) {
    // All handles are taken before the others act, and must afterwards mean the same objects or
    // nothing.
    const CK_OBJECT_HANDLE rsaKey = m_session->Find(CKO_PRIVATE_KEY, "RSA key");
    const CK_OBJECT_HANDLE ecKey = m_session->Find(CKO_PRIVATE_KEY, "EC key");
    const CK_OBJECT_HANDLE certificate = m_session->Find(CKO_CERTIFICATE, "EC key certificate");
    const CK_OBJECT_HANDLE first = CreateData("first");
    const CK_OBJECT_HANDLE second = CreateData("second");
    const auto deleteFirst = [&] { Delete(m_session->Find(CKO_DATA, "first")); };
    // The RSA key gets another label and the EC key another ID, so each loses one of the two marks
    // by which it could be known.
    const auto renameKeys = [&] {
        Change(m_session->Find(CKO_PRIVATE_KEY, "RSA key"), {{CKA_LABEL, "Renamed"}});
        Change(m_session->Find(CKO_PRIVATE_KEY, "EC key"), {{CKA_ID, "renamed"}});
    };
    // The certificate is made here and captured, so the child only has to store it.
    const auto replaceCertificate = [&, next = CertificateTemplate("New")] {
        Delete(m_session->Find(CKO_CERTIFICATE, "RSA key certificate"));
        Created(next);
    };
    LetAnotherUser(deleteFirst);
    EXPECT_TRUE(CanSign(rsaKey, test::TestRsaKey()));
    // The first object has gone from the list before it, so a handle that stood for a position
    // would now give something else.
    EXPECT_EQ(m_session->Read(second, CKA_VALUE), Attribute(CKA_VALUE, "second").value);
    EXPECT_EQ(Change(first, {{CKA_LABEL, "x"}}), CKR_OBJECT_HANDLE_INVALID);
    LetAnotherUser(renameKeys);
    EXPECT_EQ(m_session->Find(CKO_PRIVATE_KEY, "Renamed"), rsaKey);
    EXPECT_TRUE(CanSign(ecKey, test::TestEcKey()));

    // Without a login the private lists can't be read while the certificates change, so the
    // handles of both kinds must come through separately.
    EXPECT_EQ(m_library->C_Logout(*m_session), CKR_OK);
    LetAnotherUser(replaceCertificate);
    EXPECT_EQ(m_session->Read(certificate, CKA_VALUE), m_card->File(Info::kEcCertificate));
    m_session->LogIn(kPin);
    EXPECT_TRUE(CanSign(rsaKey, test::TestRsaKey()));
    // The private object was hidden during the logout and comes back under its old handle.
    EXPECT_EQ(m_session->Find(CKO_DATA, "second"), second);
    // The nine objects of the issued card and "second"; the replaced certificate leaves the number
    // as it was.
    EXPECT_EQ(Count({}), 10U);
}

TEST_F(ObjectsAndOtherUsersTest, ChangeWhatAContainerHasLeft) {
    ChangeWhatAContainerHasLeft();
}

TEST_F(ObjectsAndOtherUsersTest, AContainersObjectEndsNoLogin) {
    SKIP_WITHOUT_ANOTHER_COMPUTER();
    LetAContainer([&] { CreateData("new"); });
    // Its own change makes the program meet the container's object. Taking note of that must not
    // cost it the remembered login.
    CreateData("own");
    ExpectLoginLasts();
}

// What a call has done before it found that another user was faster at the card is done again as if
// for the first time: handles are known by what is read then.
TEST_F(ObjectsAndOtherUsersTest, HandlesStayAlsoWhenOthersWereFaster) {
    CreateData("first");
    // Marks the card as used by another user just before each transaction, so the search finds
    // itself overtaken and has to begin again.
    g_beforeTransaction = [] { SCU::CardUse(test::PcscService::kReader, kNobody).Take(); };
    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "RSA key");
    // Cleared before the fork below, or the child would run it too.
    g_beforeTransaction = nullptr;
    LetAnotherUser([&] { Delete(m_session->Find(CKO_DATA, "first")); });
    // The key's handle was given during the repeated search, and must outlast the next change by
    // others.
    EXPECT_TRUE(CanSign(key, test::TestRsaKey()));
}

// The card has forgotten the user, and the PIN isn't known any more.
TEST_F(ObjectsAndOtherUsersTest, AKeyWaitsForTheNextLogin) {
    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "RSA key");
    // The child's logout also ends the login on the card, which this program had relied on.
    LetAnotherUser([&] {
        CreateData("new");
        EXPECT_EQ(m_library->C_Logout(*m_session), CKR_OK);
    });
    CK_MECHANISM mechanism = {CKM_RSA_PKCS, nullptr, 0};
    // The right answer is that the login is missing, not that the handle is invalid, since the key
    // still exists.
    EXPECT_EQ(m_library->C_SignInit(*m_session, &mechanism, key), CKR_USER_NOT_LOGGED_IN);
    // Not checked, as the library may already count the user as logged out.
    m_library->C_Logout(*m_session);
    m_session->LogIn(kPin);
    // The same handle works again after the login.
    EXPECT_TRUE(CanSign(key, test::TestRsaKey()));
}

TEST_F(ObjectsAndOtherUsersTest, ANewKeyDoesntGetTheHandleOfTheOldOne) {
    LetOthersReplaceKeys();
}

// The card itself doesn't tell what others have changed on it, but for its lists.
class UnmarkedCardTest : public ObjectsAndOtherUsersTest {
protected:
    // The card is described by a static function because it is needed before the base class
    // exists.
    UnmarkedCardTest() : ObjectsAndOtherUsersTest(Unmarked()) {}

    static Info Unmarked() {
        Info information;
        information.lastUpdate = Info::LastUpdate::Impossible;
        return information;
    }
    // Leaves out names that aren't on the card, so comparing the maps also shows what is missing
    // or too much. Calling it makes the library read the values, for which one test drops the
    // result.
    std::map<std::string, Bytes> Certificates() const {
        std::map<std::string, Bytes> certificates;
        for (const char* const name : {"Old", "New", "Own"}) {
            if (const CK_OBJECT_HANDLE found = m_session->Find(CKO_CERTIFICATE, name))
                certificates[name] = m_session->Read(found, CKA_VALUE);
        }
        return certificates;
    }
};

TEST_F(UnmarkedCardTest, CertificatesHaveTheirOwnValues) {
    SKIP_WITHOUT_ANOTHER_COMPUTER();
    // Made before the fork, so that this process knows the exact bytes that the container writes.
    const Attributes next = CertificateTemplate("New"), own = CertificateTemplate("Own");
    Created(CertificateTemplate("Old"));
    // Reads the old value, which must not turn up later under the name of the new certificate.
    EXPECT_EQ(Certificates().count("Old"), 1U);
    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "EC key");
    LetAContainer([&] {
        Delete(m_session->Find(CKO_CERTIFICATE, "Old"));
        Created(next);
        // Changes a second list too, which the library has to notice separately.
        Change(m_session->Find(CKO_PRIVATE_KEY, "RSA key"), {{CKA_LABEL, "Renamed"}});
    });
    Certificates();
    Pair pair; // also shows what others have done, and must not suffer from it
    ASSERT_EQ(Generate(CKM_EC_KEY_PAIR_GEN, kOnCard + kCurve, kOnCard, &pair), CKR_OK);
    CheckPair(pair);
    // Written after the container has replaced an entry in the same list, so the new value must
    // not land on that of "New".
    const CK_OBJECT_HANDLE created = Created(own);
    // The last entry of the template is CKA_VALUE. "Old" isn't expected, so it must be gone.
    const std::map<std::string, Bytes> right = {{"New", next.back().value},
                                                {"Own", own.back().value}};
    EXPECT_EQ(Certificates(), right);
    EXPECT_EQ(m_session->Find(CKO_CERTIFICATE, "Own"), created);
    EXPECT_NE(m_session->Find(CKO_PRIVATE_KEY, "Renamed"), 0U);
    // The key was neither renamed nor replaced, and its handle must still sign.
    EXPECT_TRUE(CanSign(key, test::TestEcKey()));
}

TEST_F(UnmarkedCardTest, ChangeWhatAContainerHasLeft) {
    ChangeWhatAContainerHasLeft();
}

TEST_F(UnmarkedCardTest, AnotherUsersObjectEndsNoLogin) {
    LetAnotherUser([&] { CreateData("new"); });
    // The search makes this program read the changed list before the login is put to the test.
    EXPECT_NE(m_session->Find(CKO_DATA, "new"), 0U);
    ExpectLoginLasts();
}

TEST_F(UnmarkedCardTest, EachOfTwoObjectsThatAreTheSameCanBeDeleted) {
    const Attributes certificate = CertificateTemplate("twin");
    // The two certificates have the same bytes and the two data objects the same label and value.
    // Each must still get a handle of its own that stays valid after its twin is deleted.
    const CK_OBJECT_HANDLE twins[] = {Created(certificate), Created(certificate),
                                      CreateData("twin"), CreateData("twin")};
    for (const CK_OBJECT_HANDLE each : twins)
        Delete(each);
    EXPECT_EQ(m_session->Find(CKO_DATA, "twin"), 0U);
}

// Each program reads such a list by itself, and anew after a reset.
TEST_F(UnmarkedCardTest, DeletesItsOwnKeyFromAListThatOnlyTheUserMayRead) {
    SKIP_WITHOUT_ANOTHER_COMPUTER();
    // Ended first, so that the library meets the list with its new access rule from the start.
    EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    m_card->SetAttributes(Info::kPrivateKeys, test::FromHex("031111"));
    Begin();
    // Searches for the private key instead of taking the handle from Generate, as a program that
    // comes later would.
    const auto generate = [this](const char* label) {
        const Attributes common = kOnCard + Attributes{{CKA_LABEL, label}};
        EXPECT_EQ(Generate(CKM_EC_KEY_PAIR_GEN, common + kCurve, common), CKR_OK);
        return m_session->Find(CKO_PRIVATE_KEY, label);
    };
    const CK_OBJECT_HANDLE own = generate("own");
    // Deleting one key and adding another moves the entries, so the own key is no longer where
    // this program saw it.
    LetAContainer([&] {
        for (const CK_OBJECT_CLASS half : {CKO_PRIVATE_KEY, CKO_PUBLIC_KEY})
            Delete(m_session->Find(half, "EC key"));
        generate("new");
    });
    // The reset takes the login from the card, so the list can't be read until the library has
    // logged in again. The connection is a temporary and closes at the end of this statement.
    test::OthersConnection(SCARD_SHARE_SHARED).ResetCard();
    // Must hit the own key in the changed list; the checks below show that the container's key was
    // spared.
    Delete(own);
    EXPECT_EQ(m_session->Find(CKO_PRIVATE_KEY, "own"), 0U);
    EXPECT_NE(m_session->Find(CKO_PRIVATE_KEY, "new"), 0U);
}

TEST_F(UnmarkedCardTest, ANewKeyDoesntGetTheHandleOfTheOldOne) {
    LetOthersReplaceKeys();
}

class ReadOnlyCardTest : public ObjectsTest {
protected:
    // The login in Begin still has to work on such a card; only writing is refused.
    ReadOnlyCardTest() : ObjectsTest(ReadOnly()) {}

    static Info ReadOnly() {
        Info information;
        information.isReadOnly = true;
        return information;
    }
};

TEST_F(ReadOnlyCardTest, StaysAsItIs) {
    const auto before = Content();
    const CK_OBJECT_HANDLE certificate = m_session->Find(CKO_CERTIFICATE, "RSA key certificate");
    // The user is logged in, so the refusal comes from the card being read-only and not from a
    // missing PIN.
    EXPECT_EQ(Change(certificate, {{CKA_LABEL, "new"}}), CKR_TOKEN_WRITE_PROTECTED);
    EXPECT_EQ(m_library->C_DestroyObject(*m_session, certificate), CKR_TOKEN_WRITE_PROTECTED);
    EXPECT_EQ(Create(CertificateTemplate("New")), CKR_TOKEN_WRITE_PROTECTED);
    EXPECT_EQ(Content(), before);
}

class TwoApplicationsTest : public ObjectsTest {
protected:
    // The session of the base class is the one for the first application; the test opens the one
    // for the second.
    TwoApplicationsTest() : ObjectsTest(Both()) {}

    static Info Both() {
        Info information;
        information.hasSecondApplication = true;
        return information;
    }
};

TEST_F(TwoApplicationsTest, KeepTheirObjects) {
    const test::Session second(m_library, 2);
    // Each application has its own PIN, and both users stay logged in together.
    second.LogIn("4321");
    const CK_OBJECT_HANDLE key = second.Find(CKO_PRIVATE_KEY, "Second RSA key");
    const CK_OBJECT_HANDLE made = Created(CertificateTemplate("New"));
    // The new object belongs to the first application only, though both are on one card.
    EXPECT_EQ(second.Find(CKO_CERTIFICATE, "New"), 0U);
    // Writing to the first application must not disturb the handles of the second.
    EXPECT_EQ(second.Find(CKO_PRIVATE_KEY, "Second RSA key"), key);
    const Bytes digest(32, 0x5A);
    // The second application's key comes from another key file, so this fails if the card signs
    // with the first application's key.
    EXPECT_TRUE(Verifies(test::LoadKey("other-rsa.pem"), digest,
                         second.Sign({CKM_RSA_PKCS, nullptr, 0}, key, digest)));
    // Looked up once more after the second application was used, as going from one to the other
    // must not change the handles.
    EXPECT_EQ(m_session->Find(CKO_CERTIFICATE, "New"), made);
}

} // namespace
