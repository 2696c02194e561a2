// Only the deprecated key interface tells the size of an EC key's field.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "CoreLib/Unused/X509Certificate.h"

#include <openssl/ec.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <tuple>

namespace {

using Bio = std::unique_ptr<BIO, crypto::ReleaseWith<BIO_free>>;
using Number = std::unique_ptr<BIGNUM, crypto::ReleaseWith<BN_free>>;
using Usages = std::unique_ptr<EXTENDED_KEY_USAGE, crypto::ReleaseWith<EXTENDED_KEY_USAGE_free>>;

// Null when the extension is missing, can't be decoded or occurs more than once. X509_get_ext_d2i
// hands out a new object, which is why the result owns it.
Usages ExtendedUsages(const X509* certificate) {
    return Usages(static_cast<EXTENDED_KEY_USAGE*>(
        X509_get_ext_d2i(certificate, NID_ext_key_usage, nullptr, nullptr)));
}

bool Lists(const Usages& usages, int purpose) {
    // For a null list OpenSSL reports -1 elements, so the loop doesn't run and the answer is
    // false.
    for (int i = 0; i < sk_ASN1_OBJECT_num(usages.get()); ++i)
        if (OBJ_obj2nid(sk_ASN1_OBJECT_value(usages.get(), i)) == purpose)
            return true;
    return false;
}

unsigned long KeyUsage(const X509* certificate) {
    const std::unique_ptr<ASN1_BIT_STRING, crypto::ReleaseWith<ASN1_BIT_STRING_free>> bits(
        static_cast<ASN1_BIT_STRING*>(
            X509_get_ext_d2i(certificate, NID_key_usage, nullptr, nullptr)));
    // Only the first byte is read, so decipherOnly, which DER puts into a second byte, never shows
    // up. The length check covers an empty bit string.
    return bits && ASN1_STRING_length(bits.get()) > 0 ? ASN1_STRING_get0_data(bits.get())[0] : 0;
}

// Translates purposes into keyUsage bits and joins those of all purposes listed: client
// authentication (0x80) together with server authentication (0xA0) gives 0xA0.
unsigned long UsageFromPurposes(const X509* certificate) {
    static constexpr struct {
        int purpose;
        unsigned long usage;
    } table[] = {
        {NID_client_auth, 0x80}, {NID_email_protect, 0x80}, {NID_code_sign, 0x80},
        {NID_time_stamp, 0x80},  {NID_OCSP_sign, 0x82},     {NID_server_auth, 0xA0},
    };
    const Usages usages = ExtendedUsages(certificate);
    unsigned long usage = 0;
    for (const auto& entry : table)
        if (Lists(usages, entry.purpose))
            usage |= entry.usage;
    return usage;
}

// OPENSSL_free is a macro and can't be a template argument, so this function stands in for it.
void FreeText(unsigned char* text) {
    OPENSSL_free(text);
}

std::string Utf8(const ASN1_STRING* value) {
    unsigned char* text = nullptr;
    // The length is negative on failure. The pointer then stays null, the owner has nothing to
    // free and the result is empty.
    const int length = ASN1_STRING_to_UTF8(&text, value);
    const std::unique_ptr<unsigned char, crypto::ReleaseWith<FreeText>> owner(text);
    return length > 0 ? std::string(text, text + length) : "";
}

// Without a name the text stays as it was; with one it is cleared first, so a missing attribute
// gives an empty text. The result is 0 either way and tells the caller nothing.
int ReadName(const X509_NAME* name, int attribute, std::string& text) {
    if (name == nullptr)
        return 0;
    const crypto::ErrorQueueGuard guard;
    text.clear();
    const int position = X509_NAME_get_index_by_NID(name, attribute, -1);
    if (position >= 0)
        text = Utf8(X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, position)));
    // Callers pass the text on to readers that stop there.
    text.resize(std::min(text.size(), text.find('\0')));
    return 0;
}

ByteBuffer Buffer(const VC::ByteVector& bytes) {
    ByteBuffer buffer;
    buffer.SetData(bytes.begin(), static_cast<std::size_t>(bytes.size()));
    return buffer;
}

// Writes the number right-aligned into exactly that many bytes, with zeros in front. A coordinate
// that happens to be small thus keeps its full width: 0x1234 in 4 bytes becomes 00 00 12 34.
ByteBuffer BigEndian(const BIGNUM* number, int size) {
    ByteBuffer bytes;
    bytes.SetLength(static_cast<std::size_t>(size));
    BN_bn2binpad(number, bytes.GetData(), size);
    return bytes;
}

int Asn1TimeToString(const ASN1_TIME* time, std::string& text) {
    const crypto::ErrorQueueGuard guard;
    // Set beforehand, so that this text remains when the BIO can't be created or yields nothing.
    text = "[invalid date]";
    const Bio printed(BIO_new(BIO_s_mem()));
    if (!printed)
        return 0;
    ASN1_TIME_print(printed.get(), time);
    char characters[511];
    const int length = BIO_read(printed.get(), characters, sizeof characters);
    if (length > 0)
        text.assign(characters, static_cast<std::size_t>(length));
    return 0;
}

} // namespace

// The caller keeps its certificate, as SetX509 takes over the duplicate. Usage bits from the
// extended key usage are never included here, because the switch for them is still off; they need
// SetCheckExtendedKeyUsage and then another SetX509.
X509Certificate::X509Certificate(const X509* certificate) {
    const crypto::ErrorQueueGuard guard;
    if (certificate != nullptr)
        SetX509(X509_dup(certificate));
}

// Null just empties the object. The pointer must not be the one already held: that certificate is
// freed before the new one is read.
void X509Certificate::SetX509(X509* certificate) {
    const crypto::ErrorQueueGuard guard;
    m_extensions.clear();
    m_usage = 0;
    m_certificate.reset();
    if (certificate == nullptr)
        return;
    m_certificate.emplace(certificate);
    for (int i = 0; i < X509_get_ext_count(certificate); ++i)
        m_extensions.emplace_back(X509_get_ext(certificate, i));
    // The bits are computed once, here. Changing the switch later has no effect on them until the
    // next call.
    m_usage = KeyUsage(certificate);
    if (m_checkExtendedKeyUsage)
        m_usage |= UsageFromPurposes(certificate);
}

// An exact comparison, so any further bit makes it false. Derived bits count too: nonRepudiation
// (0x40) plus client authentication (0x80) gives 0xC0 and true, while server authentication
// instead gives 0xE0 and false.
bool X509Certificate::IsSignOnly() const {
    return m_usage == 0xC0;
}

bool X509Certificate::IsExtentionExtendedKeyUsageExists(int purpose) const {
    if (!m_certificate)
        return false;
    const crypto::ErrorQueueGuard guard;
    // This only looks for the extension and doesn't decode it. One that can't be decoded therefore
    // counts here, but lists no purpose below.
    if (purpose == -1)
        return X509_get_ext_by_NID(GetX509(), NID_ext_key_usage, -1) >= 0;
    return Lists(ExtendedUsages(GetX509()), purpose);
}

// The name is part of the certificate: callers must not free it, and it is gone after the next
// SetX509.
const X509_NAME* X509Certificate::Issuer() const {
    return m_certificate ? X509_get_issuer_name(GetX509()) : nullptr;
}

const X509_NAME* X509Certificate::Subject() const {
    return m_certificate ? X509_get_subject_name(GetX509()) : nullptr;
}

int X509Certificate::GetIssuerCommonName(std::string& text) const {
    return ReadName(Issuer(), NID_commonName, text);
}

int X509Certificate::GetIssuerCountry(std::string& text) const {
    return ReadName(Issuer(), NID_countryName, text);
}

// Reads the emailAddress attribute inside the name; addresses in the alternative name extensions
// aren't considered.
int X509Certificate::GetIssuerEmailAddress(std::string& text) const {
    return ReadName(Issuer(), NID_pkcs9_emailAddress, text);
}

int X509Certificate::GetIssuerLocality(std::string& text) const {
    return ReadName(Issuer(), NID_localityName, text);
}

int X509Certificate::GetIssuerOrganisation(std::string& text) const {
    return ReadName(Issuer(), NID_organizationName, text);
}

int X509Certificate::GetIssuerOrganisationUnit(std::string& text) const {
    return ReadName(Issuer(), NID_organizationalUnitName, text);
}

int X509Certificate::GetIssuerRegion(std::string& text) const {
    return ReadName(Issuer(), NID_stateOrProvinceName, text);
}

int X509Certificate::GetSubjectCommonName(std::string& text) const {
    return ReadName(Subject(), NID_commonName, text);
}

int X509Certificate::GetSubjectCountry(std::string& text) const {
    return ReadName(Subject(), NID_countryName, text);
}

int X509Certificate::GetSubjectEmailAddress(std::string& text) const {
    return ReadName(Subject(), NID_pkcs9_emailAddress, text);
}

int X509Certificate::GetSubjectLocality(std::string& text) const {
    return ReadName(Subject(), NID_localityName, text);
}

int X509Certificate::GetSubjectOrganisation(std::string& text) const {
    return ReadName(Subject(), NID_organizationName, text);
}

int X509Certificate::GetSubjectOrganisationUnit(std::string& text) const {
    return ReadName(Subject(), NID_organizationalUnitName, text);
}

ByteBuffer X509Certificate::GetIssuer() const {
    return m_certificate ? Buffer(m_certificate->Issuer()) : ByteBuffer();
}

ByteBuffer X509Certificate::GetSubject() const {
    return m_certificate ? Buffer(m_certificate->Subject()) : ByteBuffer();
}

ByteBuffer X509Certificate::GetDERSerialNumber() const {
    return m_certificate ? Buffer(m_certificate->SerialNumber()) : ByteBuffer();
}

// OpenSSL keeps the sign apart from these bytes, and they lack the tag, length and padding that
// GetDERSerialNumber has: serial number 128 is the single byte 80 here, but 02 02 00 80 there.
ByteBuffer X509Certificate::GetSerialNumber() const {
    ByteBuffer bytes;
    if (!m_certificate)
        return bytes;
    const ASN1_INTEGER* serial = X509_get0_serialNumber(GetX509());
    bytes.SetData(ASN1_STRING_get0_data(serial),
                  static_cast<std::size_t>(ASN1_STRING_length(serial)));
    return bytes;
}

long X509Certificate::GetVersion() const {
    return m_certificate ? X509_get_version(GetX509()) : 0;
}

// Null also when the key can't be decoded. The key stays owned by the certificate. Failed decoding
// may leave OpenSSL errors, so callers hold an ErrorQueueGuard.
EVP_PKEY* X509Certificate::PublicKey() const {
    return m_certificate ? X509_get0_pubkey(GetX509()) : nullptr;
}

int X509Certificate::GetPublicKeyType() const {
    const crypto::ErrorQueueGuard guard;
    const EVP_PKEY* key = PublicKey();
    switch (key != nullptr ? EVP_PKEY_get_base_id(key) : EVP_PKEY_NONE) {
    case EVP_PKEY_RSA:
    // RSA-PSS keys have a type number of their own, so they need this case to count as RSA.
    case EVP_PKEY_RSA_PSS:
        return 1;
    case EVP_PKEY_DSA:
        return 2;
    case EVP_PKEY_EC:
        return 3;
    default:
        return 0;
    }
}

void X509Certificate::GetPublicKey(RSAPublicKey& key) const {
    // Emptied first, so that no values of an earlier key survive when this certificate has no RSA
    // key.
    key = RSAPublicKey();
    if (const auto rsa = m_certificate ? m_certificate->PublicRsaKey() : std::nullopt) {
        key.SetModulus(Buffer(rsa->modulus));
        key.SetPublicExponent(Buffer(rsa->exponent));
    }
}

// Fetches both coordinates before touching the holder, so each failure returns 1 and leaves the
// earlier content whole.
int X509Certificate::GetPublicKey(ECPublicKey& key) const {
    const crypto::ErrorQueueGuard guard;
    const EC_KEY* ec = GetPublicKeyType() == 3 ? EVP_PKEY_get0_EC_KEY(PublicKey()) : nullptr;
    if (ec == nullptr)
        return 1;
    const EC_GROUP* group = EC_KEY_get0_group(ec);
    const Number x(BN_new());
    const Number y(BN_new());
    if (!x || !y ||
        EC_POINT_get_affine_coordinates(group, EC_KEY_get0_public_key(ec), x.get(), y.get(),
                                        nullptr) != 1)
        return 1;
    // Bits rounded up to bytes: 256 gives 32, and 521 gives 66.
    const int size = (EC_GROUP_get_degree(group) + 7) / 8;
    key.SetCurveName(crypto::CurveOid(group));
    key.SetQx(BigEndian(x.get(), size));
    key.SetQy(BigEndian(y.get(), size));
    return 0;
}

const ASN1_TIME* X509Certificate::NotBefore() const {
    return m_certificate ? X509_get0_notBefore(GetX509()) : nullptr;
}

const ASN1_TIME* X509Certificate::NotAfter() const {
    return m_certificate ? X509_get0_notAfter(GetX509()) : nullptr;
}

int X509Certificate::GetValidityBegin(std::string& text) const {
    return m_certificate ? Asn1TimeToString(NotBefore(), text) : 0;
}

int X509Certificate::GetValidityEnd(std::string& text) const {
    return m_certificate ? Asn1TimeToString(NotAfter(), text) : 0;
}

void X509Certificate::GetNotBefore(int& year, int& month, int& day) const {
    int hour, minute, second;
    GetNotBefore(year, month, day, hour, minute, second);
}

void X509Certificate::GetNotBefore(int& year, int& month, int& day, int& hour, int& minute,
                                   int& second) const {
    ParseTime(NotBefore(), year, month, day, hour, minute, second);
}

void X509Certificate::GetNotAfter(int& year, int& month, int& day) const {
    int hour, minute, second;
    GetNotAfter(year, month, day, hour, minute, second);
}

void X509Certificate::GetNotAfter(int& year, int& month, int& day, int& hour, int& minute,
                                  int& second) const {
    ParseTime(NotAfter(), year, month, day, hour, minute, second);
}

void X509Certificate::ParseTime(const ASN1_TIME* time, int& year, int& month, int& day, int& hour,
                                int& minute, int& second) {
    // Needs a name of its own because std::tie binds only to variables, not to temporaries.
    const VC::Certificate::Time read = VC::Certificate::TimeOf(time);
    std::tie(year, month, day, hour, minute, second) =
        std::tie(read.year, read.month, read.day, read.hour, read.minute, read.second);
}

// X509_cmp_time takes null as the current time and returns 0 for a date it can't read, which fails
// either comparison. A date equal to now counts as past, so the first second of validity is
// included and the last one isn't.
bool X509Certificate::IsValid() const {
    const crypto::ErrorQueueGuard guard;
    return m_certificate && X509_cmp_time(NotBefore(), nullptr) < 0 &&
           X509_cmp_time(NotAfter(), nullptr) > 0;
}

// Compares year, month and day in turn, then the second of the day, for instance 86399 for
// 23:59:59. Without a certificate all parts are 0, which is earlier than any real date.
bool X509Certificate::EndsAfter(const X509Certificate& other) const {
    const auto end = [](const X509Certificate& certificate) {
        int year, month, day, hour, minute, second;
        certificate.GetNotAfter(year, month, day, hour, minute, second);
        return std::make_tuple(year, month, day, hour * 3600 + minute * 60 + second);
    };
    return end(*this) > end(other);
}

// Checks the signature only, not the issuer's name. X509_verify can also return a negative value
// for an error, hence the comparison with 1.
bool X509Certificate::IsSignedBy(const X509Certificate* issuer) const {
    const crypto::ErrorQueueGuard guard;
    EVP_PKEY* key = issuer != nullptr ? issuer->PublicKey() : nullptr;
    return m_certificate && key != nullptr && X509_verify(GetX509(), key) == 1;
}

// The names are compared first, which spares the costly signature check for candidates that don't
// match.
bool X509Certificate::IsIssuedBy(const X509Certificate* issuer) const {
    const crypto::ErrorQueueGuard guard;
    return m_certificate && issuer != nullptr && X509_NAME_cmp(issuer->Subject(), Issuer()) == 0 &&
           IsSignedBy(issuer);
}

bool X509Certificate::IsSelfSigned() const {
    return IsIssuedBy(this);
}

X509Certificate*
X509Certificate::GetIssuerCertificate(const std::list<X509Certificate*>& candidates) const {
    // A self-signed certificate would otherwise find itself or a copy among the candidates.
    if (IsSelfSigned())
        return nullptr;
    // Null entries in the list do no harm, since IsIssuedBy answers false for them. If several
    // candidates fit, the order of the list decides.
    const auto issuer = std::find_if(candidates.begin(), candidates.end(),
                                     [this](const auto* other) { return IsIssuedBy(other); });
    return issuer != candidates.end() ? *issuer : nullptr;
}

// Climbs from this certificate to its issuers, putting each in front: a certificate, its
// intermediate and the root end up as root, intermediate, certificate. The two lists must be
// different objects, because the chain is cleared before the candidates are read.
void X509Certificate::GetCertificateChain(std::list<X509Certificate*>& chain, bool& complete,
                                          const std::list<X509Certificate*>& candidates) {
    const crypto::ErrorQueueGuard guard;
    chain.clear();
    // Compares certificates rather than pointers, as the same one may be held by several objects.
    // This ends the climb when two CAs have certified each other.
    const auto listed = [&chain](const X509Certificate* certificate) {
        return std::any_of(chain.begin(), chain.end(), [certificate](const auto* other) {
            return X509_cmp(certificate->GetX509(), other->GetX509()) == 0;
        });
    };
    for (X509Certificate* next = this; next != nullptr && !listed(next);
         next = next->GetIssuerCertificate(candidates))
        chain.push_front(next);
    // The front exists even if no issuer was found, because the first round always adds this
    // certificate.
    complete = chain.front()->IsSelfSigned();
}

// Stops at the first obstacle, so a call adds at most one bit. Bits are added to what the caller
// passes in and never cleared: reasons of 4 become 6 when the chain is incomplete. Start with 0 to
// learn about this call alone.
bool X509Certificate::IsValid(const std::list<X509Certificate*>& candidates,
                              unsigned long& reasons) {
    const auto refuse = [&reasons](unsigned long reason) {
        reasons |= reason;
        return false;
    };
    if (!IsValid())
        return refuse(4);
    std::list<X509Certificate*> chain;
    bool complete = false;
    GetCertificateChain(chain, complete, candidates);
    if (!complete)
        return refuse(2);
    // This certificate's own dates were checked above, so a failure here points to an issuer.
    const bool allValid = std::all_of(
        chain.begin(), chain.end(), [](const auto* certificate) { return certificate->IsValid(); });
    return allValid || refuse(1);
}
