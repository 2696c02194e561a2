// Certificates, data and keys as programs read, make, change and delete them.
#include "CardProgram.h"
#include "OpenSsl.h"

#include <openssl/core_names.h>
#include <openssl/param_build.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include <array>
#include <cstring>
#include <map>

namespace {

using test::Bytes;
using test::FromHex;
using test::Key;
using test::ToHex;
using Info = test::CardInformation;

// ---- Templates ----

struct Attribute {
    CK_ATTRIBUTE_TYPE type;
    Bytes value;

    Attribute(CK_ATTRIBUTE_TYPE itsType, Bytes bytes) : type(itsType), value(std::move(bytes)) {}
    Attribute(CK_ATTRIBUTE_TYPE itsType, const char* text)
        : type(itsType), value(text, text + std::strlen(text)) {}
    Attribute(CK_ATTRIBUTE_TYPE itsType, bool flag) : type(itsType), value(1, flag ? 1 : 0) {}
    Attribute(CK_ATTRIBUTE_TYPE itsType, CK_ULONG number) : type(itsType), value(sizeof number) {
        std::memcpy(value.data(), &number, sizeof number);
    }
};

using Attributes = std::vector<Attribute>;

Attributes operator+(Attributes first, const Attributes& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

// Points into the attributes.
std::vector<CK_ATTRIBUTE> Template(Attributes& attributes) {
    std::vector<CK_ATTRIBUTE> pointers;
    for (Attribute& attribute : attributes)
        pointers.push_back({attribute.type, attribute.value.data(), attribute.value.size()});
    return pointers;
}

// ---- What OpenSSL makes and checks ----

template <typename Object>
Bytes Der(int (*encode)(const Object*, unsigned char**), const Object* object) {
    Bytes der(static_cast<std::size_t>(encode(object, nullptr)));
    unsigned char* end = der.data();
    encode(object, &end);
    return der;
}

Bytes Wrapped(const Bytes& point) {
    return FromHex("0441" + ToHex(point));
}

const Bytes kP256 = FromHex("06082a8648ce3d030107");
const Bytes kExponent = {1, 0, 1};

Bytes PointOf(const Key& key) {
    Bytes point(200);
    std::size_t length = 0;
    EVP_PKEY_get_octet_string_param(key.get(), OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size(),
                                    &length);
    point.resize(length);
    return point;
}

Key KeyFrom(const char* type, OSSL_PARAM_BLD* numbers) {
    const test::Handle<OSSL_PARAM> parameters(OSSL_PARAM_BLD_to_param(numbers), OSSL_PARAM_free);
    const test::Handle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new_from_name(nullptr, type, nullptr),
                                             EVP_PKEY_CTX_free);
    EVP_PKEY* key = nullptr;
    EVP_PKEY_fromdata_init(context.get());
    EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_PUBLIC_KEY, parameters.get());
    return {key, EVP_PKEY_free};
}

Key RsaKey(const Bytes& modulus, const Bytes& exponent) {
    const test::Handle<OSSL_PARAM_BLD> numbers(OSSL_PARAM_BLD_new(), OSSL_PARAM_BLD_free);
    const test::Number n = test::NumberFrom(modulus);
    const test::Number e = test::NumberFrom(exponent);
    OSSL_PARAM_BLD_push_BN(numbers.get(), OSSL_PKEY_PARAM_RSA_N, n.get());
    OSSL_PARAM_BLD_push_BN(numbers.get(), OSSL_PKEY_PARAM_RSA_E, e.get());
    return KeyFrom("RSA", numbers.get());
}

Key EcKey(const Bytes& point) {
    const test::Handle<OSSL_PARAM_BLD> numbers(OSSL_PARAM_BLD_new(), OSSL_PARAM_BLD_free);
    OSSL_PARAM_BLD_push_utf8_string(numbers.get(), OSSL_PKEY_PARAM_GROUP_NAME, "prime256v1", 0);
    OSSL_PARAM_BLD_push_octet_string(numbers.get(), OSSL_PKEY_PARAM_PUB_KEY, point.data(),
                                     point.size());
    return KeyFrom("EC", numbers.get());
}

// Signatures of CKM_RSA_PKCS and CKM_ECDSA.
bool Verifies(const Key& key, const Bytes& digest, const Bytes& signature) {
    constexpr std::uint8_t kEcdsa = 0x44;
    if (EVP_PKEY_get_base_id(key.get()) == EVP_PKEY_EC)
        return test::CardAlgorithm(kEcdsa).Verify(key, digest, signature);
    const test::Handle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(key.get(), nullptr),
                                             EVP_PKEY_CTX_free);
    EVP_PKEY_verify_init(context.get());
    EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING);
    return EVP_PKEY_verify(context.get(), signature.data(), signature.size(), digest.data(),
                           digest.size()) == 1;
}

Attributes RsaNumbers(const Key& key) {
    Attributes numbers;
    const std::pair<CK_ATTRIBUTE_TYPE, const char*> names[] = {
        {CKA_MODULUS, OSSL_PKEY_PARAM_RSA_N},
        {CKA_PUBLIC_EXPONENT, OSSL_PKEY_PARAM_RSA_E},
        {CKA_PRIVATE_EXPONENT, OSSL_PKEY_PARAM_RSA_D},
        {CKA_PRIME_1, OSSL_PKEY_PARAM_RSA_FACTOR1},
        {CKA_PRIME_2, OSSL_PKEY_PARAM_RSA_FACTOR2},
        {CKA_EXPONENT_1, OSSL_PKEY_PARAM_RSA_EXPONENT1},
        {CKA_EXPONENT_2, OSSL_PKEY_PARAM_RSA_EXPONENT2},
        {CKA_COEFFICIENT, OSSL_PKEY_PARAM_RSA_COEFFICIENT1},
    };
    for (const auto& [type, name] : names)
        numbers.emplace_back(type, test::Parameter(key, name));
    return numbers;
}

Attributes EcNumbers(const Key& key) {
    return {{CKA_EC_PARAMS, kP256}, {CKA_VALUE, test::Parameter(key, OSSL_PKEY_PARAM_PRIV_KEY)}};
}

Bytes Certificate(const Key& key, const char* name) {
    const test::Handle<X509> certificate(X509_new(), X509_free);
    X509_set_version(certificate.get(), 2);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), 7);
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), 0);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 1000000);
    X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate.get()), "CN", MBSTRING_ASC,
                               reinterpret_cast<const unsigned char*>(name), -1, -1, 0);
    X509_set_issuer_name(certificate.get(), X509_get_subject_name(certificate.get()));
    X509_set_pubkey(certificate.get(), key.get());
    X509_sign(certificate.get(), key.get(), EVP_sha256());
    return Der<X509>(i2d_X509, certificate.get());
}

Attributes CertificateTemplate(const char* name) {
    const Bytes der = Certificate(test::TestEcKey(), name);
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
    explicit ObjectsTest(const Info& information = {}) : CardProgramTest(IssuedCard(information)) {
        m_library.Start();
        m_session.emplace(m_library);
        m_session->LogIn(kPin);
    }
    void TearDown() override { EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK); }

    CK_RV Create(Attributes attributes, CK_OBJECT_HANDLE* object = nullptr) const {
        CK_OBJECT_HANDLE ignored = 0;
        auto pointers = Template(attributes);
        return m_library->C_CreateObject(*m_session, pointers.data(), pointers.size(),
                                         object != nullptr ? object : &ignored);
    }
    CK_OBJECT_HANDLE Created(const Attributes& attributes) const {
        CK_OBJECT_HANDLE object = 0;
        EXPECT_EQ(Create(attributes, &object), CKR_OK);
        return object;
    }
    CK_RV Change(CK_OBJECT_HANDLE object, Attributes attributes) const {
        auto pointers = Template(attributes);
        return m_library->C_SetAttributeValue(*m_session, object, pointers.data(), pointers.size());
    }

    // What the card lists, with the pointers to values.
    std::map<std::string, std::string> Content() const {
        std::map<std::string, std::string> content;
        for (const char* const list : {Info::kPrivateKeys, Info::kPublicKeys, Info::kCertificates,
                                       Info::kDataContainers})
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
        Pair& made = pair != nullptr ? *pair : ignored;
        return m_library->C_GenerateKeyPair(*m_session, &mechanism, publicTemplate.data(),
                                            publicTemplate.size(), privateTemplate.data(),
                                            privateTemplate.size(), &made.publicKey,
                                            &made.privateKey);
    }

    // As programs see the object.
    Key PublicKey(CK_OBJECT_HANDLE object) const {
        const Bytes type = m_session->Read(object, CKA_KEY_TYPE);
        if (type == Attribute(CKA_KEY_TYPE, CKK_RSA).value)
            return RsaKey(m_session->Read(object, CKA_MODULUS),
                          m_session->Read(object, CKA_PUBLIC_EXPONENT));
        const Bytes wrapped = m_session->Read(object, CKA_EC_POINT);
        return EcKey({wrapped.begin() + 2, wrapped.end()});
    }

    std::optional<test::Session> m_session;
};


// ---- Keys ----

const Attributes kNewPrivateKey = {{CKA_CLASS, CKO_PRIVATE_KEY}, {CKA_TOKEN, true}};
const Attributes kNewPublicKey = {{CKA_CLASS, CKO_PUBLIC_KEY}, {CKA_TOKEN, true}};
const Attributes kRsaSize = {{CKA_MODULUS_BITS, 2048UL}, {CKA_PUBLIC_EXPONENT, kExponent}};
const Attributes kCurve = {{CKA_EC_PARAMS, kP256}};

TEST_F(ObjectsTest, MakesPairsAsProgramsWantThem) {
    const Attributes nssPublic = {{CKA_TOKEN, true},   {CKA_DERIVE, false},
                                  {CKA_WRAP, true},    {CKA_VERIFY, true},
                                  {CKA_VERIFY_RECOVER, true}, {CKA_ENCRYPT, true},
                                  {CKA_MODIFIABLE, true}};
    const Attributes nssPrivate = {{CKA_SENSITIVE, true}, {CKA_TOKEN, true},
                                   {CKA_PRIVATE, true}, {CKA_EXTRACTABLE, false}, {CKA_DERIVE, false},
                                   {CKA_UNWRAP, true}, {CKA_SIGN, true},
                                   {CKA_SIGN_RECOVER, true},
                                   {CKA_DECRYPT, true}};
    const struct {
        const char* program;
        CK_MECHANISM_TYPE mechanism;
        Attributes publicKey;
        Attributes privateKey;
    } cases[] = {
        {"nothing said", CKM_RSA_PKCS_KEY_PAIR_GEN, {{CKA_TOKEN, true}}, {{CKA_TOKEN, true}}},
        {"NSS", CKM_RSA_PKCS_KEY_PAIR_GEN, nssPublic, nssPrivate},
        {"NSS EC", CKM_EC_KEY_PAIR_GEN, {{CKA_TOKEN, true}, {CKA_DERIVE, true}, {CKA_WRAP, false}, {CKA_VERIFY, true}, {CKA_VERIFY_RECOVER, false}, {CKA_ENCRYPT, false}, {CKA_MODIFIABLE, true}},
          {{CKA_SENSITIVE, true}, {CKA_TOKEN, true}, {CKA_PRIVATE, true}, {CKA_DERIVE, true}, {CKA_UNWRAP, false}, {CKA_SIGN, true}, {CKA_DECRYPT, false}}},
        {"GnuTLS", CKM_RSA_PKCS_KEY_PAIR_GEN, {{CKA_TOKEN, true}, {CKA_PRIVATE, false}, {CKA_ID, "1"}, {CKA_LABEL, "k"}, {CKA_ENCRYPT, true}, {CKA_VERIFY, true}},
          {{CKA_TOKEN, true}, {CKA_PRIVATE, true}, {CKA_ID, "1"}, {CKA_LABEL, "k"}, {CKA_DECRYPT, true}, {CKA_SIGN, true}, {CKA_SENSITIVE, true}}},
        {"GnuTLS EC", CKM_EC_KEY_PAIR_GEN, {{CKA_TOKEN, true}, {CKA_PRIVATE, false}, {CKA_ID, "1"}, {CKA_LABEL, "k"}, {CKA_VERIFY, true}},
          {{CKA_TOKEN, true}, {CKA_PRIVATE, true}, {CKA_ID, "1"}, {CKA_LABEL, "k"}, {CKA_SIGN, true}, {CKA_SENSITIVE, true}}},
        {"Java", CKM_EC_KEY_PAIR_GEN, {{CKA_CLASS, CKO_PUBLIC_KEY}, {CKA_KEY_TYPE, CKK_EC}, {CKA_TOKEN, true}, {CKA_LABEL, ""}},
         {{CKA_CLASS, CKO_PRIVATE_KEY}, {CKA_KEY_TYPE, CKK_EC}, {CKA_TOKEN, true}, {CKA_LABEL, ""}}},
        {"private public key", CKM_EC_KEY_PAIR_GEN, {{CKA_TOKEN, true}, {CKA_PRIVATE, true}}, {{CKA_TOKEN, true}, {CKA_ALWAYS_AUTHENTICATE, false}}},
        {"sign only", CKM_RSA_PKCS_KEY_PAIR_GEN, {{CKA_TOKEN, true}, {CKA_VERIFY, true}}, {{CKA_TOKEN, true}, {CKA_SIGN, true}, {CKA_DECRYPT, false}, {CKA_UNWRAP, false}}},
    };
    const Bytes digest(32, 0x5A);
    for (const auto& each : cases) {
        SCOPED_TRACE(each.program);
        const bool isRsa = each.mechanism == CKM_RSA_PKCS_KEY_PAIR_GEN;
        Pair pair;
        const CK_RV rv = Generate(each.mechanism, each.publicKey + (isRsa ? kRsaSize : kCurve),
                           each.privateKey, &pair);
        EXPECT_EQ(rv, CKR_OK);
        if (rv != CKR_OK) continue;
        EXPECT_EQ(Change(pair.publicKey, {{CKA_ID, "new id"}}), CKR_OK);
        EXPECT_EQ(Change(pair.privateKey, {{CKA_ID, "new id"}}), CKR_OK);
        const Bytes signature =
            m_session->Sign({isRsa ? CKM_RSA_PKCS : CKM_ECDSA, nullptr, 0}, pair.privateKey, digest);
        const Key key = PublicKey(pair.publicKey);
        EXPECT_TRUE(Verifies(key, digest, signature));
        EXPECT_EQ(ToHex(m_session->Read(pair.privateKey, CKA_ID)), "6e6577206964");
        EXPECT_EQ(m_library->C_DestroyObject(*m_session, pair.publicKey), CKR_OK);
        EXPECT_EQ(m_library->C_DestroyObject(*m_session, pair.privateKey), CKR_OK);
    }
}


TEST_F(ObjectsTest, RefusedTemplatesLeaveNothing) {
    const Attributes rsa = kNewPrivateKey + Attributes{{CKA_KEY_TYPE, CKK_RSA}} + RsaNumbers(test::LoadKey("other-rsa.pem"));
    const Attributes ec = kNewPrivateKey + Attributes{{CKA_KEY_TYPE, CKK_EC}} + EcNumbers(test::LoadKey("other-ec.pem"));
    const Attributes certificate = CertificateTemplate("New");
    const Attributes data = {{CKA_CLASS, CKO_DATA}, {CKA_TOKEN, true}};
    Attributes incomplete = rsa;
    incomplete.pop_back();
    const struct {
        const char* what;
        Attributes attributes;
        CK_RV rv;
    } imports[] = {
        {"extractable", rsa + Attributes{{CKA_EXTRACTABLE, true}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"not sensitive", ec + Attributes{{CKA_SENSITIVE, false}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"without coefficient", incomplete, CKR_TEMPLATE_INCOMPLETE},
        {"1024", kNewPrivateKey + Attributes{{CKA_KEY_TYPE, CKK_RSA}} + RsaNumbers(test::NewRsaKey(1024)), CKR_OK},
        {"512", kNewPrivateKey + Attributes{{CKA_KEY_TYPE, CKK_RSA}} + RsaNumbers(test::NewRsaKey(512)), CKR_ATTRIBUTE_VALUE_INVALID},
        {"no curve", kNewPrivateKey + Attributes{{CKA_KEY_TYPE, CKK_EC}, {CKA_EC_PARAMS, FromHex("06032b6570")}, {CKA_VALUE, Bytes(32, 1)}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"P-384", kNewPrivateKey + Attributes{{CKA_KEY_TYPE, CKK_EC}, {CKA_EC_PARAMS, FromHex("06052b81040022")}, {CKA_VALUE, Bytes(48, 1)}}, CKR_DEVICE_MEMORY},
        {"d 0", kNewPrivateKey + Attributes{{CKA_KEY_TYPE, CKK_EC}, {CKA_EC_PARAMS, kP256}, {CKA_VALUE, Bytes(32, 0)}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"d big", kNewPrivateKey + Attributes{{CKA_KEY_TYPE, CKK_EC}, {CKA_EC_PARAMS, kP256}, {CKA_VALUE, Bytes(32, 0xff)}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"point off", kNewPublicKey + Attributes{{CKA_KEY_TYPE, CKK_EC}, {CKA_EC_PARAMS, kP256}, {CKA_EC_POINT, Bytes(65, 4)}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"encrypting EC key", ec + Attributes{{CKA_DECRYPT, true}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"trusted", certificate + Attributes{{CKA_TRUSTED, true}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"vendor", certificate + Attributes{{0xCE534351, true}}, CKR_ATTRIBUTE_TYPE_INVALID},
        {"url", certificate + Attributes{{CKA_URL, "http://"}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"no identifier", data + Attributes{{CKA_OBJECT_ID, "x"}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"too long", data + Attributes{{CKA_VALUE, Bytes(65536, 1)}}, CKR_DEVICE_MEMORY},
        {"more than the card has", data + Attributes{{CKA_VALUE, Bytes(40000, 1)}}, CKR_DEVICE_MEMORY},
        {"long label", data + Attributes{{CKA_LABEL, Bytes(5000, 65)}, {CKA_VALUE, "x"}}, CKR_DEVICE_MEMORY},
        {"long label", certificate + Attributes{{CKA_LABEL, Bytes(300, 65)}}, CKR_DEVICE_MEMORY},
        {"long id", rsa + Attributes{{CKA_ID, Bytes(5000, 65)}}, CKR_DEVICE_MEMORY},
        {"half date", certificate + Attributes{{CKA_START_DATE, "2020"}}, CKR_FUNCTION_FAILED},
        {"bad utf8", data + Attributes{{CKA_LABEL, Bytes(3, 0xff)}}, CKR_OK},
        {"garbage", {{CKA_CLASS, CKO_CERTIFICATE}, {CKA_TOKEN, true}, {CKA_CERTIFICATE_TYPE, CKC_X_509}, {CKA_SUBJECT, "x"}, {CKA_VALUE, "x"}}, CKR_ATTRIBUTE_VALUE_INVALID},
    };
    const auto before = Content();
    for (const auto& each : imports) {
        SCOPED_TRACE(each.what);
        CK_OBJECT_HANDLE object = 0;
        const CK_RV rv = Create(each.attributes, &object);
        EXPECT_EQ(rv, each.rv) << std::hex << rv;
        if (rv == CKR_OK) { EXPECT_EQ(m_library->C_DestroyObject(*m_session, object), CKR_OK); }
        EXPECT_EQ(Content(), before);
    }
    const struct {
        const char* what;
        CK_MECHANISM_TYPE m;
        Attributes publicKey, privateKey;
        CK_RV rv;
    } pairs[] = {
        {"4096", CKM_RSA_PKCS_KEY_PAIR_GEN, {{CKA_MODULUS_BITS, 4096UL}, {CKA_PUBLIC_EXPONENT, kExponent}}, {}, CKR_DEVICE_MEMORY},
        {"2000", CKM_RSA_PKCS_KEY_PAIR_GEN, {{CKA_MODULUS_BITS, 2000UL}, {CKA_PUBLIC_EXPONENT, kExponent}}, {}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"extractable", CKM_RSA_PKCS_KEY_PAIR_GEN, kRsaSize, {{CKA_EXTRACTABLE, true}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"vendor", CKM_RSA_PKCS_KEY_PAIR_GEN, kRsaSize, {{0xCE534351, true}}, CKR_ATTRIBUTE_TYPE_INVALID},
        {"p384", CKM_EC_KEY_PAIR_GEN, {{CKA_EC_PARAMS, FromHex("06052b81040022")}}, {}, CKR_DEVICE_MEMORY},
        {"ed", CKM_EC_KEY_PAIR_GEN, {{CKA_EC_PARAMS, FromHex("06032b6570")}}, {}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"exp", CKM_RSA_PKCS_KEY_PAIR_GEN, {{CKA_MODULUS_BITS, 2048UL}, {CKA_PUBLIC_EXPONENT, Bytes(300, 1)}}, {}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"kind", CKM_EC_KEY_PAIR_GEN, kRsaSize, {}, CKR_TEMPLATE_INCONSISTENT},
    };
    for (const auto& each : pairs) {
        SCOPED_TRACE(each.what);
        const Attributes onToken = {{CKA_TOKEN, true}};
        const CK_RV rv = Generate(each.m, onToken + each.publicKey, onToken + each.privateKey);
        EXPECT_EQ(rv, each.rv) << std::hex << rv;
        EXPECT_EQ(Content(), before);
    }
}


TEST_F(ObjectsTest, Explore3) {
    auto say = [&](const char* n, CK_RV rv) { printf("%s: rv %lx\n", n, rv); };
    const Key ec = test::LoadKey("other-ec.pem");
    CK_OBJECT_HANDLE o = 0;
    say("off", Create(kNewPublicKey + Attributes{{CKA_KEY_TYPE, CKK_EC}, {CKA_EC_PARAMS, kP256}, {CKA_EC_POINT, Bytes(65, 4)}}, &o));
    say("pub", Create(kNewPublicKey + Attributes{{CKA_KEY_TYPE, CKK_EC}, {CKA_EC_PARAMS, kP256}, {CKA_EC_POINT, PointOf(ec)}}, &o));
    say("pub der", Create(kNewPublicKey + Attributes{{CKA_KEY_TYPE, CKK_EC}, {CKA_DERIVE, true}, {CKA_VERIFY, true}, {CKA_EC_PARAMS, kP256}, {CKA_EC_POINT, PointOf(ec)}}, &o));
    say("priv", Create(kNewPrivateKey + Attributes{{CKA_KEY_TYPE, CKK_EC}} + EcNumbers(ec), &o));
}

TEST_F(ObjectsTest, Explore4) {
    const test::ChildProcess other([&](const test::ChildProcess::Parent& parent) {
        printf("child init %lx\n", m_library->C_Initialize(nullptr));
        m_session.emplace(m_library);
        m_session->LogIn(kPin);
        parent.Wait();
        CK_OBJECT_HANDLE o = 0;
        printf("child create %lx\n", Create(CertificateTemplate("Other"), &o));
        fflush(stdout);
        parent.Report('a');
        parent.Wait();
        printf("child change %lx\n", Change(o, {{CKA_LABEL, "changed"}}));
        fflush(stdout);
        parent.Report('b');
        parent.Wait();
        printf("child delete %lx\n", m_library->C_DestroyObject(*m_session, o));
        fflush(stdout);
        parent.Report('c');
        parent.Wait();
        return 0;
    });
    const auto old = m_session->Find(CKO_CERTIFICATE, "RSA key certificate");
    const auto oldKey = m_session->Find(CKO_PRIVATE_KEY, "RSA key");
    other.Tell(); other.Next();
    const auto o = m_session->Find(CKO_CERTIFICATE, "Other");
    printf("found %lx\n", o);
    m_inserted->ClearLog();
    printf("value %zu\n", m_session->Read(o, CKA_VALUE).size());
    m_session->Read(old, CKA_VALUE); m_session->Read(oldKey, CKA_ID);
    printf("commands %d\n", Commands());
    other.Tell(); other.Next();
    printf("old name %lx\n", m_session->Find(CKO_CERTIFICATE, "Other"));
    printf("new name %lx\n", m_session->Find(CKO_CERTIFICATE, "changed"));
    other.Tell(); other.Next();
    printf("gone name %lx\n", m_session->Find(CKO_CERTIFICATE, "changed"));
    m_session->Read(old, CKA_VALUE); m_session->Read(oldKey, CKA_ID);
    other.Tell();
}


TEST_F(ObjectsTest, Explore5) {
    m_session->Find(CKO_DATA, "x");
    auto key = m_session->Find(CKO_PRIVATE_KEY, "RSA key");
    std::map<std::string, int> counts;
    for (int i = 0; i < 120; ++i) {
        test::ChildProcess other([&](const test::ChildProcess::Parent& parent) {
            m_library->C_Initialize(nullptr);
            m_session.emplace(m_library);
            m_session->LogIn(kPin);
            parent.Report('a');
            for (;;) {
                CK_OBJECT_HANDLE o = 0;
                Create({{CKA_CLASS, CKO_DATA}, {CKA_TOKEN, true}, {CKA_VALUE, Bytes(100, 5)}, {CKA_LABEL, "child"}}, &o);
                m_library->C_DestroyObject(*m_session, o);
            }
            return 0;
        });
        other.Next();
        usleep(1000 * (i % 40));
        other.Kill();
        if (m_session->Find(CKO_PRIVATE_KEY, "RSA key") == 0) {
            ++counts["lost login"];
            CK_SESSION_INFO info; m_library->C_GetSessionInfo(*m_session, &info); if (info.state != CKS_RW_PUBLIC_SESSION) ++counts["odd state"];
            m_session->LogIn(kPin);
            if (m_session->Find(CKO_PRIVATE_KEY, "RSA key") == 0) ++counts["still"];
        }
        CK_OBJECT_HANDLE o = 0;
        const Attributes data = {{CKA_CLASS, CKO_DATA}, {CKA_TOKEN, true}, {CKA_VALUE, "v"}, {CKA_LABEL, "mine"}};
        auto note = [&](const char* w, CK_RV rv) { if (rv) { char b[60]; sprintf(b, "%s %lx", w, rv); ++counts[b]; } };
        switch (i % 4) {
        case 0: { CK_RV rv = Create(data, &o); note("create", rv); if (rv) { note("again", rv = Create(data, &o)); } if (!rv) note("delete", m_library->C_DestroyObject(*m_session, o)); break; }
        case 1: key = m_session->Find(CKO_PRIVATE_KEY, "RSA key"); note("change", Change(key, {{CKA_ID, "q"}})); break;
        case 2: { key = m_session->Find(CKO_PRIVATE_KEY, "RSA key"); Bytes v(100); CK_ATTRIBUTE a[] = {{CKA_LABEL, v.data(), 100}}; note("read", m_library->C_GetAttributeValue(*m_session, key, a, 1)); if (a[0].ulValueLen != 7) note("length", a[0].ulValueLen); break; }
        case 3: { const auto cert = m_session->Find(CKO_CERTIFICATE, "RSA key certificate"); if (!cert) note("find", 1); break; }
        }
        // what is left
        for (CK_OBJECT_HANDLE left = 0, n = 0; n < 5 && (left = m_session->Find(CKO_DATA, "child")); ++n) { ++counts["left"]; note("delete left", m_library->C_DestroyObject(*m_session, left)); }
    }
    for (auto& [w, n] : counts) printf("%s: %d\n", w.c_str(), n);
}

TEST_F(ObjectsTest, Explore) {
    for (const CK_OBJECT_CLASS c : {CKO_DATA, CKO_CERTIFICATE, CKO_PUBLIC_KEY, CKO_PRIVATE_KEY}) {
        Attributes t{{CKA_CLASS, c}};
        auto p = Template(t);
        CK_OBJECT_HANDLE o[20]; CK_ULONG n = 0;
        m_library->C_FindObjectsInit(*m_session, p.data(), 1);
        m_library->C_FindObjects(*m_session, o, 20, &n);
        m_library->C_FindObjectsFinal(*m_session);
        for (CK_ULONG i = 0; i < n; ++i) {
            printf("== class %lu handle %lx\n", c, o[i]);
            for (CK_ATTRIBUTE_TYPE a : {0x0UL,1UL,2UL,3UL,0x10UL,0x11UL,0x12UL,0x80UL,0x81UL,0x82UL,0x86UL,0x87UL,0x88UL,0x89UL,0x8aUL,0x8bUL,0x8cUL,0x90UL,0x100UL,0x101UL,0x102UL,0x103UL,0x104UL,0x105UL,0x106UL,0x107UL,0x108UL,0x109UL,0x10aUL,0x10bUL,0x10cUL,0x110UL,0x111UL,0x120UL,0x121UL,0x122UL,0x123UL,0x162UL,0x163UL,0x164UL,0x165UL,0x166UL,0x170UL,0x171UL,0x172UL,0x180UL,0x181UL,0x202UL,0x210UL,0x40000211UL,0x40000600UL,0x80000003UL,0x80000004UL}) {
                Bytes v(3000); CK_ATTRIBUTE at{a, v.data(), v.size()};
                CK_RV rv = m_library->C_GetAttributeValue(*m_session, o[i], &at, 1);
                if (rv == CKR_OK) { v.resize(at.ulValueLen); printf("%lx: %s\n", a, ToHex(v).substr(0, 160).c_str()); }
                else if (rv != CKR_ATTRIBUTE_TYPE_INVALID) printf("%lx: rv %lx\n", a, rv);
            }
        }
    }
}


TEST_F(ObjectsTest, Explore2) {
    const Key rsa = test::LoadKey("other-rsa.pem");
    const Key ec = test::LoadKey("other-ec.pem");
    const Attributes priv = {{CKA_CLASS, CKO_PRIVATE_KEY}, {CKA_TOKEN, true}};
    const Attributes pub = {{CKA_CLASS, CKO_PUBLIC_KEY}, {CKA_TOKEN, true}};
    CK_OBJECT_HANDLE o = 0;
    auto say = [&](const char* n, CK_RV rv) { printf("%s: rv %lx\n", n, rv); };
    say("rsa priv", Create(priv + Attributes{{CKA_KEY_TYPE, CKK_RSA}, {CKA_ID, "x"}, {CKA_LABEL, "imported"}} + RsaNumbers(rsa), &o));
    m_library->C_DestroyObject(*m_session, o);
    say("ec priv", Create(priv + Attributes{{CKA_KEY_TYPE, CKK_EC}, {CKA_ID, "x"}, {CKA_LABEL, "imported"}} + EcNumbers(ec), &o));
    say("ec pub", Create(pub + Attributes{{CKA_KEY_TYPE, CKK_EC}, {CKA_ID, "x"}, {CKA_EC_PARAMS, kP256}, {CKA_EC_POINT, Wrapped(PointOf(ec))}}, &o));
    auto n = RsaNumbers(rsa); n.erase(n.begin() + 2, n.end());
    say("rsa pub", Create(pub + Attributes{{CKA_KEY_TYPE, CKK_RSA}, {CKA_ID, "x"}} + n, &o));
    say("cert", Create(CertificateTemplate("Me"), &o));
    say("cert2", Create(CertificateTemplate("Me"), &o));
    say("data", Create({{CKA_CLASS, CKO_DATA}, {CKA_TOKEN, true}, {CKA_VALUE, Bytes(3000, 5)}, {CKA_LABEL, "d"}}, &o));
    say("data priv", Create({{CKA_CLASS, CKO_DATA}, {CKA_TOKEN, true}, {CKA_PRIVATE, true}, {CKA_VALUE, Bytes(3000, 5)}, {CKA_LABEL, "d"}}, &o));
    say("data big", Create({{CKA_CLASS, CKO_DATA}, {CKA_TOKEN, true}, {CKA_VALUE, Bytes(70000, 5)}, {CKA_LABEL, "d"}}, &o));
    say("data big2", Create({{CKA_CLASS, CKO_DATA}, {CKA_TOKEN, true}, {CKA_VALUE, Bytes(50000, 5)}, {CKA_LABEL, "d"}}, &o));
    say("data empty", Create({{CKA_CLASS, CKO_DATA}, {CKA_TOKEN, true}, {CKA_LABEL, "empty"}}, &o));
    Pair pair;
    say("gen rsa", Generate(CKM_RSA_PKCS_KEY_PAIR_GEN, {{CKA_TOKEN, true}, {CKA_MODULUS_BITS, 2048UL}, {CKA_PUBLIC_EXPONENT, kExponent}}, {{CKA_TOKEN, true}}, &pair));
    say("gen rsa 2", Generate(CKM_RSA_PKCS_KEY_PAIR_GEN, {{CKA_TOKEN, true}, {CKA_MODULUS_BITS, 2048UL}, {CKA_PUBLIC_EXPONENT, kExponent}}, {{CKA_TOKEN, true}}, &pair));
}

} // namespace
