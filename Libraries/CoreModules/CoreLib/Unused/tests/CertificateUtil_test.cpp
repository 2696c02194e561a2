// Keys with chosen numbers can only be put together with the deprecated interface.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "CoreLib/Unused/CertificateUtil.h"
#include "CoreLib/Unused/X509CertificateParser.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <openssl/dsa.h>
#include <openssl/ec.h>
#include <openssl/rsa.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <sstream>

using test::Bytes;
using test::ToHex;

namespace {

using Key = std::shared_ptr<EVP_PKEY>;
using Text = std::pair<int, std::string>; // an OpenSSL number and a value

Key Own(EVP_PKEY* key) {
    return Key(key, EVP_PKEY_free);
}

Key EcKey(const char* curve = "P-256") {
    return Own(EVP_EC_gen(curve));
}

// The top bit is set, so the number has exactly the given number of bits and the tests can rely on
// its byte length: 1024 bits give 128 bytes with no leading zero. The caller owns the result.
BIGNUM* Random(int bits) {
    BIGNUM* number = BN_new();
    BN_rand(number, bits, BN_RAND_TOP_ONE, BN_RAND_BOTTOM_ODD);
    return number;
}

// The modulus is a random odd number and there is no private half. That is enough for a key that
// is only put into a certificate, because Make signs with the draft's other key, and it keeps
// 16384 bits quick, as no primes are searched for. The set0 and assign calls take over what they
// are given, so nothing is freed here.
Key RsaKey(int bits) {
    RSA* rsa = RSA_new();
    BIGNUM* exponent = BN_new();
    BN_set_word(exponent, 65537);
    RSA_set0_key(rsa, Random(bits), exponent, nullptr);
    Key key = Own(EVP_PKEY_new());
    EVP_PKEY_assign_RSA(key.get(), rsa);
    return key;
}

Key DsaKey() {
    DSA* dsa = DSA_new();
    DSA_set0_pqg(dsa, Random(1024), Random(160), Random(1000));
    DSA_set0_key(dsa, Random(1000), nullptr);
    Key key = Own(EVP_PKEY_new());
    EVP_PKEY_assign_DSA(key.get(), dsa);
    return key;
}

// P-256 with another generator: a curve that has no name.
Key UnnamedCurveKey() {
    EC_GROUP* group = EC_GROUP_new_by_curve_name(NID_X9_62_prime256v1);
    EC_POINT* generator = EC_POINT_dup(EC_GROUP_get0_generator(group), group);
    // The curve's order is prime, so twice the generator generates the same group, and the old
    // order and the cofactor 1 still hold.
    EC_POINT_dbl(group, generator, generator, nullptr);
    EC_GROUP_set_generator(group, generator, EC_GROUP_get0_order(group), BN_value_one());
    // Without the name and with the explicit flag, the certificate carries the curve's parameters
    // in full in place of an object identifier.
    EC_GROUP_set_curve_name(group, NID_undef);
    EC_GROUP_set_asn1_flag(group, OPENSSL_EC_EXPLICIT_CURVE);
    EC_KEY* ec = EC_KEY_new();
    EC_KEY_set_group(ec, group);
    EC_KEY_generate_key(ec);
    EC_POINT_free(generator);
    EC_GROUP_free(group);
    Key key = Own(EVP_PKEY_new());
    EVP_PKEY_assign_EC_KEY(key.get(), ec);
    return key;
}

// The defaults suffice for a certificate, so a test changes just the parts it is about and
// Make({}) takes them all. Key and signer are two different keys, so the default certificate is
// not signed with its own key.
struct Draft {
    std::vector<Text> subject = {{NID_commonName, "Alice"}};
    std::vector<Text> issuer = {{NID_commonName, "Example Root"}};
    Key key = EcKey();
    Key signer = EcKey();
    const char* serial = "1"; // hexadecimal
    const char* notBefore = "20000101000000Z";
    const char* notAfter = "20991231235959Z";
    std::vector<Text> extensions = {};
    // How the bytes of the names are taken: an MBSTRING value lets OpenSSL convert them to a
    // string type it picks, while a V_ASN1 value stores them unchanged under that type.
    int textType = MBSTRING_UTF8;
};

// Stores the characters without checking them, so that a test can write a date that does not
// exist, such as one in month 13. ASN1_TIME_set_string would refuse it.
ASN1_TIME* Time(const std::string& text, int type) {
    ASN1_TIME* time = ASN1_STRING_type_new(type);
    ASN1_STRING_set(time, text.data(), static_cast<int>(text.size()));
    return time;
}

// The -1 and the 0 put each entry at the end as a relative name of its own, so the order of the
// list is kept. The length is passed along because a value may contain zero bytes.
X509_NAME* Name(const std::vector<Text>& entries, int textType) {
    X509_NAME* name = X509_NAME_new();
    for (const Text& entry : entries)
        X509_NAME_add_entry_by_NID(name, entry.first, textType,
                                   reinterpret_cast<const unsigned char*>(entry.second.data()),
                                   static_cast<int>(entry.second.size()), -1, 0);
    return name;
}

// Builds the certificate field by field, signs it and returns its DER bytes. The setters for
// names, times and extensions copy, which is why the local objects are freed right after them.
Bytes Make(const Draft& draft) {
    X509* certificate = X509_new();
    X509_set_version(certificate, X509_VERSION_3);

    BIGNUM* serial = nullptr;
    BN_hex2bn(&serial, draft.serial);
    BN_to_ASN1_INTEGER(serial, X509_get_serialNumber(certificate));
    BN_free(serial);

    X509_NAME* subject = Name(draft.subject, draft.textType);
    X509_NAME* issuer = Name(draft.issuer, draft.textType);
    X509_set_subject_name(certificate, subject);
    X509_set_issuer_name(certificate, issuer);
    X509_NAME_free(subject);
    X509_NAME_free(issuer);

    // Thirteen characters, as in "000101000000Z", are the form with a two-digit year; the fifteen
    // of "20991231235959Z" have a four-digit year and need the other type.
    const auto type = [](const std::string& time) {
        return time.size() == 13 ? V_ASN1_UTCTIME : V_ASN1_GENERALIZEDTIME;
    };
    ASN1_TIME* begin = Time(draft.notBefore, type(draft.notBefore));
    ASN1_TIME* end = Time(draft.notAfter, type(draft.notAfter));
    X509_set1_notBefore(certificate, begin);
    X509_set1_notAfter(certificate, end);
    ASN1_STRING_free(begin);
    ASN1_STRING_free(end);

    for (const Text& entry : draft.extensions) {
        X509_EXTENSION* extension =
            X509V3_EXT_conf_nid(nullptr, nullptr, entry.first, entry.second.c_str());
        EXPECT_EQ(X509_add_ext(certificate, extension, -1), 1) << entry.second;
        X509_EXTENSION_free(extension);
    }
    X509_set_pubkey(certificate, draft.key.get());
    // The signature covers the fields set above, so signing has to come last.
    EXPECT_GT(X509_sign(certificate, draft.signer.get(), EVP_sha256()), 0);

    // The first call only measures. The second moves the pointer past what it wrote, so it works
    // on a copy and der.data() stays the start.
    Bytes der(static_cast<std::size_t>(i2d_X509(certificate, nullptr)));
    unsigned char* position = der.data();
    i2d_X509(certificate, &position);
    X509_free(certificate);
    return der;
}

std::unique_ptr<X509Certificate> Parse(const Bytes& der) {
    return X509CertificateParser().Parse(der.data(), der.size());
}

// What `openssl x509` prints for the certificate, without the name of the value.
std::string OpenSslSays(const Bytes& der, const std::string& option) {
    const test::TempDir directory;
    test::WriteFile(directory / "certificate", std::string(der.begin(), der.end()));
    const std::string command =
        "openssl x509 -inform DER -noout " + option + " -in " + directory / "certificate";
    std::FILE* output = popen(command.c_str(), "r");
    std::string text;
    for (int c; (c = std::fgetc(output)) != EOF;)
        text += static_cast<char>(c);
    EXPECT_EQ(pclose(output), 0);
    // Cuts out what lies between the first equals sign and the first line end, so "notAfter=Dec 31
    // 23:59:59 2049 GMT" gives the date alone.
    return text.substr(text.find('=') + 1, text.find('\n') - text.find('=') - 1);
}

bool Contains(const Bytes& whole, const Bytes& part) {
    return std::search(whole.begin(), whole.end(), part.begin(), part.end()) != whole.end();
}

std::string Label(const Bytes& der) {
    std::size_t length = 0;
    EXPECT_TRUE(MakeCertificateLabel(der.data(), der.size(), nullptr, &length));
    std::string label(length, '?');
    EXPECT_TRUE(MakeCertificateLabel(der.data(), der.size(), label.data(), &length));
    EXPECT_EQ(label.back(), '\0');
    label.pop_back();
    return label;
}

// Empty when refused.
std::string Identifier(const Bytes& der) {
    Bytes id(20);
    std::size_t length = id.size();
    return MakeCertificateID(der.data(), der.size(), id.data(), &length) ? ToHex(id) : "";
}

// Holds the three values, or three empty ones when the first call refuses the certificate;
// CountAnswers tells the cases apart by that. The second call gets exactly the measured room, so
// it must succeed.
struct Value {
    Bytes serial, issuer, subject;
    explicit Value(const Bytes& der) {
        std::size_t lengths[3] = {};
        if (!ParseCertificateValue(der.data(), der.size(), nullptr, &lengths[0], nullptr,
                                   &lengths[1], nullptr, &lengths[2]))
            return;
        serial.resize(lengths[0]);
        issuer.resize(lengths[1]);
        subject.resize(lengths[2]);
        EXPECT_TRUE(ParseCertificateValue(der.data(), der.size(), serial.data(), &lengths[0],
                                          issuer.data(), &lengths[1], subject.data(), &lengths[2]));
    }
};

struct RsaValues {
    Bytes modulus, exponent;
    explicit RsaValues(const Bytes& der) {
        std::size_t n = 0, e = 0;
        if (!ParseCertificateKey(der.data(), der.size(), nullptr, &n, nullptr, &e, nullptr, nullptr,
                                 nullptr, nullptr))
            return;
        modulus.resize(n);
        exponent.resize(e);
        EXPECT_TRUE(ParseCertificateKey(der.data(), der.size(), modulus.data(), &n, exponent.data(),
                                        &e, nullptr, nullptr, nullptr, nullptr));
    }
};

// The curve's length includes a terminator, so it is 1 even for a key without a curve, and back()
// has a character to look at once the call succeeds.
struct EcValues {
    std::string curve;
    Bytes x, y;
    explicit EcValues(const Bytes& der) {
        std::size_t name = 0, lengthX = 0, lengthY = 0;
        if (!ParseCertificateECKey(der.data(), der.size(), nullptr, &name, nullptr, &lengthX,
                                   nullptr, &lengthY))
            return;
        curve.resize(name);
        x.resize(lengthX);
        y.resize(lengthY);
        EXPECT_TRUE(ParseCertificateECKey(der.data(), der.size(), curve.data(), &name, x.data(),
                                          &lengthX, y.data(), &lengthY));
        EXPECT_EQ(curve.back(), '\0');
        curve.pop_back();
    }
};

std::array<int, 6> EndDate(const Bytes& der) {
    std::array<int, 6> d{-1, -1, -1, -1, -1, -1};
    EXPECT_TRUE(GetCertEndDate(der.data(), der.size(), &d[0], &d[1], &d[2], &d[3], &d[4], &d[5]));
    return d;
}

} // namespace

TEST(CertificateUtil, LabelNamesOwnerAndIssuer) {
    const std::vector<Text> alice = {{NID_commonName, "Alice"}};
    const std::vector<Text> root = {{NID_commonName, "Root"}};
    const std::vector<Text> example = {{NID_commonName, "Root"},
                                       {NID_organizationName, "Example CA"}};
    const std::string hidden("Alice\0 of Mallory", 17);
    // The label prefers the issuer's organisation to its common name, and leaves out the owner
    // part when there is no subject. Text is expected in UTF-8 whatever its stored type: the
    // single byte EB of a T61 string becomes "ë", and the four bytes of the BMP string are two
    // characters, "Al".
    const struct {
        std::vector<Text> subject, issuer;
        int textType;
        const char* label;
    } cases[] = {
        {alice, example, MBSTRING_UTF8, "Alice's Example CA ID"},
        {alice, root, MBSTRING_UTF8, "Alice's Root ID"},
        {{}, example, MBSTRING_UTF8, "Example CA ID"},
        {{}, {}, MBSTRING_UTF8, " ID"},
        {{{NID_commonName, "Zoë"}}, root, V_ASN1_UTF8STRING, "Zoë's Root ID"},
        {{{NID_commonName, "Zo\xEB"}}, root, V_ASN1_T61STRING, "Zoë's Root ID"},
        {{{NID_commonName, std::string("\0A\0l", 4)}}, {}, V_ASN1_BMPSTRING, "Al's  ID"},
        {{{NID_commonName, hidden}}, root, V_ASN1_UTF8STRING, "Alice's Root ID"},
    };
    for (const auto& entry : cases) {
        Draft draft;
        draft.subject = entry.subject;
        draft.issuer = entry.issuer;
        draft.textType = entry.textType;
        EXPECT_EQ(Label(Make(draft)), entry.label);
    }
}

TEST(CertificateUtil, LabelNeedsRoomForItsTerminator) {
    const Bytes der = Make({});
    const std::string expected = "Alice's Example Root ID";
    std::string buffer(30, '?');
    // The text has 23 characters and needs 24 with its terminator, so room for 23 is refused,
    // leaving the length and the buffer as they were.
    std::size_t length = expected.size();
    EXPECT_FALSE(MakeCertificateLabel(der.data(), der.size(), buffer.data(), &length));
    EXPECT_EQ(length, expected.size());
    EXPECT_EQ(buffer, std::string(30, '?'));
    EXPECT_FALSE(MakeCertificateLabel(der.data(), der.size(), buffer.data(), nullptr));

    length = buffer.size();
    EXPECT_TRUE(MakeCertificateLabel(der.data(), der.size(), buffer.data(), &length));
    EXPECT_EQ(length, expected.size() + 1);
    // Of the 30 characters, 23 are text and the other 7 are zero: the call clears the rest of the
    // room it was given, not just one byte.
    EXPECT_EQ(buffer, expected + std::string(30 - expected.size(), '\0'));
}

TEST(CertificateUtil, SerialAndNamesAreTheBytesOfTheCertificate) {
    // DER integers are signed and as short as possible. Hexadecimal 80 would read as negative in
    // one byte, so it needs a zero in front, while -80 fits into one byte and -81, which is -129,
    // takes two.
    const std::pair<const char*, const char*> serials[] = {
        {"0", "020100"},   {"7F", "02017f"},    {"80", "02020080"},    {"-1", "0201ff"},
        {"-80", "020180"}, {"-81", "0202ff7f"}, {"FF00", "020300ff00"}};
    for (const auto& [serial, expected] : serials) {
        Draft draft;
        draft.serial = serial;
        const Bytes der = Make(draft);
        const Value value(der);
        EXPECT_EQ(ToHex(value.serial), expected);
        // These bytes are the version field, which stands right before the serial number.
        // Searching for both together keeps a short serial such as 020100 from being found
        // elsewhere in the certificate.
        const Bytes version = test::FromHex("A003020102");
        Bytes start = version;
        start.insert(start.end(), value.serial.begin(), value.serial.end());
        EXPECT_TRUE(Contains(der, start)) << serial;
    }
    const Value value(Make({}));
    EXPECT_EQ(ToHex(value.subject), "3010310e300c06035504030c05416c696365");
    EXPECT_EQ(ToHex(value.issuer), "30173115301306035504030c0c4578616d706c6520526f6f74");
}

TEST(CertificateUtil, RsaKeys) {
    for (const int bits : {1024, 2040, 16384}) {
        Draft draft;
        draft.key = RsaKey(bits);
        const Bytes der = Make(draft);
        EXPECT_EQ(GetCertPublicKeyType(der.data(), der.size()), 1);
        const RsaValues key(der);
        EXPECT_EQ(test::FromHex(OpenSslSays(der, "-modulus")), key.modulus);
        EXPECT_EQ(ToHex(key.exponent), "010001");

        // The identifier of an RSA key is the SHA-1 of the modulus with a zero byte in front, so
        // 1024 bits are hashed as 129 bytes. DER puts that zero there too, as the top bit is set
        // and the number must stay positive.
        Bytes identified = key.modulus;
        identified.insert(identified.begin(), 0);
        Bytes digest(20);
        EVP_Digest(identified.data(), identified.size(), digest.data(), nullptr, EVP_sha1(),
                   nullptr);
        EXPECT_EQ(Identifier(der), ToHex(digest));
    }
}

TEST(CertificateUtil, EcKeys) {
    // The size is that of one coordinate, which follows the field and not the order: 521 bits
    // round up to 66 bytes. The curve's object identifier is expected with spaces between its
    // numbers, or as empty text if the curve has no name.
    const struct {
        Key key;
        const char* curve;
        std::size_t size;
    } cases[] = {{EcKey("P-256"), "1 2 840 10045 3 1 7", 32},
                 {EcKey("P-521"), "1 3 132 0 35", 66},
                 {EcKey("secp160r1"), "1 3 132 0 8", 20}, // its order is longer than its field
                 {EcKey("brainpoolP384r1"), "1 3 36 3 3 2 8 1 1 11", 48},
                 {UnnamedCurveKey(), "", 32}};
    for (const auto& entry : cases) {
        SCOPED_TRACE(entry.curve);
        Draft draft;
        draft.key = entry.key;
        const Bytes der = Make(draft);
        EXPECT_EQ(GetCertPublicKeyType(der.data(), der.size()), 3);
        const EcValues key(der);
        EXPECT_EQ(key.curve, entry.curve);
        EXPECT_EQ(key.x.size(), entry.size);
        EXPECT_EQ(key.y.size(), entry.size);

        // The byte 4 marks an uncompressed point. Finding it joined to x and y in the certificate
        // shows that both coordinates have their full width, leading zeros included.
        Bytes point = {4};
        point.insert(point.end(), key.x.begin(), key.x.end());
        point.insert(point.end(), key.y.begin(), key.y.end());
        EXPECT_TRUE(Contains(der, point));
        Bytes digest(20);
        // For these keys the identifier is the digest of the whole point, where RSA keys use the
        // modulus.
        X509_pubkey_digest(Parse(der)->GetX509(), EVP_sha1(), digest.data(), nullptr);
        EXPECT_EQ(Identifier(der), ToHex(digest));
    }
}

TEST(CertificateUtil, OtherKeysHaveNoValuesAndNoIdentifier) {
    const std::pair<Key, int> cases[] = {{DsaKey(), 2},
                                         {Own(EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519")), 0}};
    for (const auto& [key, type] : cases) {
        Draft draft;
        draft.key = key;
        const Bytes der = Make(draft);
        EXPECT_EQ(GetCertPublicKeyType(der.data(), der.size()), type);
        // The 9s would reveal a length that was not written. Both calls succeed with nothing to
        // give: the lengths become 0, but the curve's becomes 1 for the terminator of its empty
        // name.
        std::array<std::size_t, 5> lengths{9, 9, 9, 9, 9};
        EXPECT_TRUE(ParseCertificateKey(der.data(), der.size(), nullptr, &lengths[0], nullptr,
                                        &lengths[1], nullptr, nullptr, nullptr, nullptr));
        EXPECT_TRUE(ParseCertificateECKey(der.data(), der.size(), nullptr, &lengths[2], nullptr,
                                          &lengths[3], nullptr, &lengths[4]));
        EXPECT_EQ(lengths, (std::array<std::size_t, 5>{0, 0, 1, 0, 0}));
        EXPECT_EQ(Identifier(der), "");
    }
}

TEST(CertificateUtil, SmallKeyBuffersStayUntouched) {
    Draft draft;
    draft.key = RsaKey(1024);
    const Bytes rsa = Make(draft);
    Bytes first(128, 0xEE), second(128, 0xEE);
    // The modulus has room, but the exponent 010001 needs 3 bytes and gets 2. The call must find
    // that out before it writes anything, so the first buffer stays untouched as well.
    std::size_t length1 = 128, length2 = 2;
    EXPECT_FALSE(ParseCertificateKey(rsa.data(), rsa.size(), first.data(), &length1, second.data(),
                                     &length2, nullptr, nullptr, nullptr, nullptr));
    EXPECT_EQ(first, Bytes(128, 0xEE));
    EXPECT_EQ(length2, 2u);

    const Bytes ec = Make({});
    length1 = 32;
    length2 = 31;
    EXPECT_FALSE(ParseCertificateECKey(ec.data(), ec.size(), nullptr, nullptr, first.data(),
                                       &length1, second.data(), &length2));
    EXPECT_EQ(first, Bytes(128, 0xEE));

    length1 = 19;
    EXPECT_FALSE(MakeCertificateID(ec.data(), ec.size(), first.data(), &length1));
    // Without a buffer the call only reports the size, for which it needs no certificate.
    EXPECT_TRUE(MakeCertificateID(nullptr, 0, nullptr, &length1));
    EXPECT_EQ(length1, 20u);
}

TEST(CertificateUtil, UsageAndPurpose) {
    // The usage is the first byte of the extension: keyAgreement 08 and encipherOnly 01 give 09,
    // while decipherOnly lies in a second byte and is not counted. With purposes included, known
    // ones add bits and "1.2.3" adds none. Login is expected for 80 alone and not for C0.
    const struct {
        const char* keyUsage;
        const char* purposes;
        unsigned long usage, usageWithPurposes;
        bool login, smartCardLogon;
    } cases[] = {
        {"", "", 0, 0, false, false},
        {"digitalSignature", "", 0x80, 0x80, true, false},
        {"digitalSignature,nonRepudiation", "", 0xC0, 0xC0, false, false},
        {"keyAgreement,encipherOnly,decipherOnly", "", 0x09, 0x09, false, false},
        {"", "clientAuth,msSmartcardLogin", 0, 0x80, false, true},
        {"keyCertSign", "serverAuth,OCSPSigning", 0x04, 0xA6, false, false},
        {"digitalSignature", "1.2.3", 0x80, 0x80, true, false},
    };
    for (const auto& entry : cases) {
        SCOPED_TRACE(std::string(entry.keyUsage) + " / " + entry.purposes);
        Draft draft;
        if (*entry.keyUsage != '\0')
            draft.extensions.emplace_back(NID_key_usage, entry.keyUsage);
        if (*entry.purposes != '\0')
            draft.extensions.emplace_back(NID_ext_key_usage, entry.purposes);
        const Bytes der = Make(draft);
        EXPECT_EQ(IsTQAuthCertificate(der.data(), der.size()), entry.login);
        EXPECT_EQ(IsSCLogonCertificate(der.data(), der.size()), entry.smartCardLogon);

        const auto certificate = Parse(der);
        EXPECT_EQ(certificate->GetCertificateUsage(), entry.usage);
        EXPECT_EQ(certificate->IsSignOnly(), entry.usage == 0xC0);
        EXPECT_EQ(certificate->IsExtentionExtendedKeyUsageExists(-1), *entry.purposes != '\0');
        certificate->SetCheckExtendedKeyUsage(true);
        // The usage is read again only after the flag is set and the certificate is put in anew.
        // The copy has a reference of its own to hand over, like the one the parser adds.
        certificate->SetX509(X509_dup(certificate->GetX509()));
        EXPECT_EQ(certificate->GetCertificateUsage(), entry.usageWithPurposes);
    }
}

TEST(CertificateUtil, ValidityAndOrderOfEnds) {
    // Two-digit years from 50 on belong to the 1900s and the others to the 2000s. The cases are a
    // certificate in force, one not yet begun, one that ended in 2001 and two with a month 13, at
    // either end. The results depend on the clock.
    const struct {
        const char *notBefore, *notAfter;
        bool valid;
    } cases[] = {
        {"000101000000Z", "20991231235959Z", true},  {"20980101000000Z", "20991231235959Z", false},
        {"000101000000Z", "010101000000Z", false},   {"000101000000Z", "991331235959Z", false},
        {"001301000000Z", "20991231235959Z", false},
    };
    for (const auto& entry : cases) {
        Draft draft;
        draft.notBefore = entry.notBefore;
        draft.notAfter = entry.notAfter;
        const Bytes der = Make(draft);
        EXPECT_EQ(IsValidCertificate(der.data(), der.size()), entry.valid) << entry.notAfter;
    }

    // The ends are in rising order, with the unreadable date first and the year 99, meaning 1999,
    // before 49, meaning 2049. So i > j is the expected answer for each pair, including a
    // certificate compared with itself, and one second is enough of a difference.
    const char* const ends[] = {"251331235959Z", "991231235959Z", "491231235958Z", "491231235959Z",
                                "20500101000000Z"};
    std::vector<Bytes> certificates;
    for (const char* end : ends) {
        Draft draft;
        draft.notAfter = end;
        certificates.push_back(Make(draft));
    }
    for (std::size_t i = 0; i < certificates.size(); ++i)
        for (std::size_t j = 0; j < certificates.size(); ++j)
            EXPECT_EQ(IsCert1LatestThanCert2(certificates[i].data(), certificates[i].size(),
                                             certificates[j].data(), certificates[j].size()),
                      i > j)
                << ends[i] << " " << ends[j];
    // An end that is no real date still counts as an answer, with six zeros.
    EXPECT_EQ(EndDate(certificates[0]), (std::array<int, 6>{}));
    EXPECT_EQ(EndDate(certificates[3]), (std::array<int, 6>{2049, 12, 31, 23, 59, 59}));

    std::string text;
    Parse(certificates[3])->GetValidityEnd(text);
    EXPECT_EQ(text, OpenSslSays(certificates[3], "-enddate"));
}

TEST(CertificateUtil, IssuersAndChains) {
    const Key rootKey = EcKey(), middleKey = EcKey();
    const auto make = [](const char* subject, const Key& key, const char* issuer, const Key& signer,
                         const char* notAfter = "20991231235959Z") {
        Draft draft;
        draft.subject = {{NID_commonName, subject}};
        draft.issuer = {{NID_commonName, issuer}};
        draft.key = key;
        draft.signer = signer;
        draft.notAfter = notAfter;
        return Make(draft);
    };
    const Bytes root = make("Root", rootKey, "Root", rootKey);
    // Has the root's name but other keys, so just the signature tells the two apart.
    const Bytes impostor = make("Root", EcKey(), "Root", EcKey());
    const Bytes middle = make("Middle", middleKey, "Root", rootKey);
    const Bytes leaf = make("Leaf", EcKey(), "Middle", middleKey);

    const auto issued = [](const Bytes& certificate, const Bytes& ca) {
        return IsIssuedByCA(certificate.data(), certificate.size(), ca.data(), ca.size());
    };
    EXPECT_TRUE(issued(middle, root));
    EXPECT_TRUE(issued(leaf, middle));
    EXPECT_FALSE(issued(middle, impostor));
    EXPECT_FALSE(issued(leaf, root));
    // A root is not counted as issued by itself, although its signature fits its own key.
    EXPECT_FALSE(issued(root, root));

    struct Chain {
        std::list<X509Certificate*> certificates;
        bool complete;
        bool valid;
        // Starts with a bit of its own to show that IsValid adds reasons and keeps what was there.
        // In the cases below 001 stands for an expired issuer, 002 for an incomplete chain and 004
        // for the certificate's own expiry.
        unsigned long reasons = 0x100;
        Chain(X509Certificate& start, const std::list<X509Certificate*>& candidates) {
            start.GetCertificateChain(certificates, complete, candidates);
            valid = start.IsValid(candidates, reasons);
        }
    };
    const auto r = Parse(root), i = Parse(impostor), m = Parse(middle), l = Parse(leaf);
    // The candidates are out of order and include a null, the certificate itself and the impostor
    // ahead of the real root, so a search by name alone would go wrong. The chain must come out
    // from the root down.
    const std::list<X509Certificate*> all = {nullptr, i.get(), r.get(), l.get(), m.get()};
    const Chain whole(*l, all);
    EXPECT_EQ(whole.certificates, (std::list<X509Certificate*>{r.get(), m.get(), l.get()}));
    EXPECT_TRUE(whole.complete && whole.valid);
    EXPECT_EQ(whole.reasons, 0x100u);

    const Chain broken(*l, {m.get(), i.get()});
    EXPECT_EQ(broken.certificates, (std::list<X509Certificate*>{m.get(), l.get()}));
    EXPECT_FALSE(broken.complete || broken.valid);
    EXPECT_EQ(broken.reasons, 0x102u);

    const auto oldRoot = Parse(make("Root", rootKey, "Root", rootKey, "20010101000000Z"));
    EXPECT_EQ(Chain(*l, {m.get(), oldRoot.get()}).reasons, 0x101u);
    EXPECT_EQ(Chain(*oldRoot, {}).reasons, 0x104u);

    // Two that signed each other; the candidates hold the first one once more.
    const Bytes one = make("One", rootKey, "Two", middleKey);
    // The second object holds the same bytes at another address, so the circle has to be
    // recognised by the content of the certificates. Comparing pointers would take `again` for a
    // further issuer.
    const auto first = Parse(one), again = Parse(one);
    const auto second = Parse(make("Two", middleKey, "One", rootKey));
    const Chain circle(*first, {again.get(), second.get()});
    EXPECT_EQ(circle.certificates, (std::list<X509Certificate*>{second.get(), first.get()}));
    EXPECT_FALSE(circle.complete);
}

TEST(CertificateUtil, IssuerPattern) {
    const Bytes der = Make({});
    // The pattern may stand anywhere in the issuer and its case does not matter, but spaces count.
    // "Alice" is the subject and so is not found.
    const std::pair<const char*, bool> cases[] = {
        {"Example Root", true}, {"eXAMPLE", true}, {"root", true},          {"", true},
        {"Alice", false},       {"Roots", false},  {"example  root", false}};
    for (const auto& [pattern, expected] : cases)
        EXPECT_EQ(IsTQIssuedCertificate(der.data(), der.size(), pattern), expected) << pattern;
    EXPECT_FALSE(IsTQIssuedCertificate(der.data(), der.size(), nullptr));
}

namespace {

// Calls every function, with buffers of exactly the size asked for.
int CountAnswers(const Bytes& der) {
    const unsigned char* data = der.data();
    const std::size_t size = der.size();
    int d[6];
    std::size_t length = 0;
    int count = GetCertPublicKeyType(data, size) != 0;
    if (MakeCertificateLabel(data, size, nullptr, &length)) {
        ++count;
        Label(der);
    }
    count += !Value(der).serial.empty();
    count += !RsaValues(der).modulus.empty();
    count += !EcValues(der).x.empty();
    count += !Identifier(der).empty();
    count += GetCertEndDate(data, size, &d[0], &d[1], &d[2], &d[3], &d[4], &d[5]);
    count += IsCert1LatestThanCert2(data, size, data, size);
    count += IsValidCertificate(data, size);
    count += IsIssuedByCA(data, size, data, size);
    count += IsSCLogonCertificate(data, size);
    count += IsTQAuthCertificate(data, size);
    count += IsTQIssuedCertificate(data, size, "root");
    return count;
}

Bytes CertificateWithEverything(const Key& key) {
    Draft draft;
    draft.key = key;
    draft.extensions = {{NID_key_usage, "digitalSignature"},
                        {NID_ext_key_usage, "msSmartcardLogin"}};
    return Make(draft);
}

} // namespace

TEST(CertificateUtil, DamagedCertificatesAreHarmless) {
    testing::internal::CaptureStdout();
    for (const Key& key : {RsaKey(1024), EcKey()}) {
        const Bytes der = CertificateWithEverything(key);
        // Of the 13 questions three have no for an answer: the values of the other kind of key,
        // being later than itself and being issued by itself.
        EXPECT_EQ(CountAnswers(der), 10);
        for (std::size_t length = 0; length < der.size(); ++length)
            EXPECT_EQ(CountAnswers(Bytes(der.begin(), der.begin() + static_cast<long>(length))), 0);
        for (std::size_t i = 0; i < der.size(); ++i) {
            Bytes changed = der;
            // Even positions have their top bit flipped and odd ones their lowest, so the damage
            // reaches tags and lengths as well as values. The result is not compared, since some
            // changed certificates can still be read.
            changed[i] ^= i % 2 == 0 ? 0x80 : 0x01;
            CountAnswers(changed);
        }
    }
    testing::internal::GetCapturedStdout();
    EXPECT_EQ(ERR_peek_error(), 0u);
}

TEST(CertificateUtil, UnreadableInputIsRefusedAndReported) {
    const Bytes der = CertificateWithEverything(EcKey());
    const std::string line = "X509CertificateParser::Parse(cert) failed";
    testing::internal::CaptureStdout();
    // These two are refused without a message. The -1 below becomes the largest size there is, far
    // beyond INT_MAX.
    EXPECT_FALSE(IsValidCertificate(nullptr, 5));
    EXPECT_FALSE(IsValidCertificate(der.data(), static_cast<std::size_t>(-1)));
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");

    testing::internal::CaptureStdout();
    // A single byte gets as far as the parser, so each call prints the line once, without a line
    // break. Even the empty pattern does not match what cannot be read.
    EXPECT_FALSE(IsTQAuthCertificate(der.data(), 1));
    EXPECT_FALSE(IsTQIssuedCertificate(der.data(), 1, ""));
    EXPECT_EQ(testing::internal::GetCapturedStdout(), line + line);
}

TEST(CertificateUtil, AnswersNothingAfterOpenSslHasEnded) {
    const Bytes der = CertificateWithEverything(EcKey());
    // OpenSSL cannot be started again in this process, so the certificate has to be made first.
    OPENSSL_cleanup();
    testing::internal::CaptureStdout();
    EXPECT_EQ(CountAnswers(der), 0);
    testing::internal::GetCapturedStdout();
}

TEST(X509Certificate, NamesOfEachKind) {
    Draft draft;
    draft.issuer = {{NID_countryName, "BE"},
                    {NID_stateOrProvinceName, "Region"},
                    {NID_localityName, "Town"},
                    {NID_organizationName, "Org"},
                    {NID_organizationalUnitName, "Unit"},
                    {NID_commonName, "First"},
                    {NID_commonName, "Second"},
                    {NID_pkcs9_emailAddress, "a@b.example"}};
    draft.subject = draft.issuer;
    const auto certificate = Parse(Make(draft));
    using Getter = int (X509Certificate::*)(std::string&) const;
    const std::pair<Getter, const char*> cases[] = {
        {&X509Certificate::GetIssuerCommonName, "First"},
        {&X509Certificate::GetIssuerCountry, "BE"},
        {&X509Certificate::GetIssuerEmailAddress, "a@b.example"},
        {&X509Certificate::GetIssuerLocality, "Town"},
        {&X509Certificate::GetIssuerOrganisation, "Org"},
        {&X509Certificate::GetIssuerOrganisationUnit, "Unit"},
        {&X509Certificate::GetIssuerRegion, "Region"},
        {&X509Certificate::GetSubjectCommonName, "First"},
        {&X509Certificate::GetSubjectCountry, "BE"},
        {&X509Certificate::GetSubjectEmailAddress, "a@b.example"},
        {&X509Certificate::GetSubjectLocality, "Town"},
        {&X509Certificate::GetSubjectOrganisation, "Org"},
        {&X509Certificate::GetSubjectOrganisationUnit, "Unit"},
    };
    // Both kinds of object return 0, so the return value does not tell whether there was a name.
    // An object without a certificate is recognised by the text it leaves alone.
    const X509Certificate empty;
    for (const auto& [getter, expected] : cases) {
        std::string text = "before";
        EXPECT_EQ((empty.*getter)(text), 0);
        EXPECT_EQ(text, "before");
        EXPECT_EQ(((*certificate).*getter)(text), 0);
        EXPECT_EQ(text, expected);
    }
}

TEST(X509Certificate, WithoutCertificateEverythingIsEmpty) {
    X509Certificate empty;
    EXPECT_EQ(empty.GetVersion(), 0);
    EXPECT_EQ(empty.GetPublicKeyType(), 0);
    EXPECT_EQ(empty.GetIssuer().GetLength() + empty.GetSerialNumber().GetLength() +
                  empty.GetDERSerialNumber().GetLength(),
              0u);
    EXPECT_FALSE(empty.IsValid() || empty.IsSelfSigned() || empty.EndsAfter(empty) ||
                 empty.IsExtentionExtendedKeyUsageExists(-1));
    std::list<X509Certificate*> chain;
    bool complete = true;
    empty.GetCertificateChain(chain, complete, {&empty});
    EXPECT_FALSE(complete);
}

TEST(X509Extension, Texts) {
    Draft draft;
    draft.extensions = {{NID_basic_constraints, "critical,CA:TRUE,pathlen:3"},
                        {NID_key_usage, "digitalSignature"},
                        {NID_netscape_comment, std::string(600, 'A')}};
    const auto certificate = Parse(Make(draft));
    const std::vector<X509Extension>& extensions = certificate->GetExtensions();
    ASSERT_EQ(extensions.size(), 3u);
    EXPECT_EQ(extensions[0].GetData(), "CA: Yes, Pathlen: 3");
    EXPECT_TRUE(extensions[0].IsCritical());
    EXPECT_FALSE(extensions[1].IsCritical());
    EXPECT_EQ(extensions[1].GetName(), "X509v3 Key Usage ( 2.5.29.15 )");
    EXPECT_EQ(extensions[1].GetShortName(), "keyUsage");
    EXPECT_EQ(extensions[1].GetData(), "Unknown data: 03 02 07 80 ");
    // The prefix has 14 characters and each of the 511 shown bytes takes 3, which makes 1547; the
    // comment of 600 letters is longer than that limit.
    EXPECT_EQ(extensions[2].GetData().size(), 14u + 511 * 3);
    EXPECT_EQ(X509Extension().GetData() + X509Extension().GetOid(), "");
}

TEST(ByteBuffer, KeepsTextsAndBytesApart) {
    const auto text = [](const char* characters) {
        return reinterpret_cast<const unsigned char*>(characters);
    };
    const auto shown = [](const ByteBuffer& buffer) {
        std::ostringstream stream;
        stream << buffer;
        return stream.str();
    };
    // A buffer made from text keeps the terminator, while assigning one byte leaves just that byte
    // and appending text leaves the terminator out. Appending the buffer to itself must read the
    // old bytes although its storage may move.
    ByteBuffer buffer(text("a"));
    EXPECT_EQ(shown(buffer), "Length=2 Data=61 00 ");
    buffer = static_cast<unsigned char>(0xFE);
    buffer += text("b");
    buffer += buffer;
    EXPECT_EQ(shown(buffer), "Length=4 Data=fe 62 fe 62 ");
    EXPECT_EQ(buffer.Find(0xFE, 1), 2u);
    EXPECT_EQ(buffer.Find(0xFE, 3), ByteBuffer::npos);
    EXPECT_EQ(buffer.SetAt(4, 1), 0);
    EXPECT_EQ(buffer.SetAt(3, 'c'), 1);
    EXPECT_EQ(buffer.GetAt(3), 'c');
    EXPECT_EQ(buffer.GetAt(4), 0);

    // The source lies inside the buffer itself, so the byte has to be kept until it is copied.
    buffer.SetData(buffer.GetData() + 1, 1);
    // Text is compared without its terminator, but the buffer in the next check holds 62 00 and so
    // has one byte more.
    EXPECT_TRUE(buffer == text("b"));
    EXPECT_FALSE(buffer == ByteBuffer(text("b")));
    EXPECT_FALSE(buffer.Equals(nullptr, 0));
    // A null source changes nothing, so the length stays 1, whereas a new length discards the
    // content and fills the room with CC.
    buffer.SetData(nullptr, 3);
    EXPECT_EQ(buffer.GetLength(), 1u);
    buffer.SetLength(2);
    EXPECT_EQ(shown(buffer), "Length=2 Data=cc cc ");
    buffer.Clear();
    EXPECT_EQ(buffer.GetData(), nullptr);
    EXPECT_EQ(shown(buffer), "null");
}
