#include "TokenPKCS15/Classes/tokobject_PKCS15.h"

#include "CoreLib/Digest.h"
#include "CryptoTools/crypto_openssl.h"
#include "Platform/format_text.h"
#include "TokenModule/extensions.h"

#include <openssl/rsa.h>

#include <algorithm>
#include <cstring>

using VC::ByteVector;
using VC::ByteVectorBase;

namespace {

// ---- Values ----

ByteVector Flag(bool value) {
    return {static_cast<unsigned char>(value ? CK_TRUE : CK_FALSE), 1};
}
ByteVector Number(CK_ULONG value) {
    return {reinterpret_cast<const unsigned char*>(&value), sizeof value};
}
ByteVector Text(const char* text) {
    ByteVector bytes;
    bytes.SetByteBuffer(text, static_cast<long>(std::strlen(text)));
    return bytes;
}
ByteVector Date(const VC::Certificate::Time& time) {
    return time.year != 0
               ? Text(VC::FormatText("%04d%02d%02d", time.year, time.month, time.day).c_str())
               : ByteVector();
}

// ---- Flags of the entries ----

struct KeyFlag {
    CK_ATTRIBUTE_TYPE type;
    CK_OBJECT_CLASS objectClass; // that has it
    unsigned KeyInfoRecord::*flags;
    unsigned bit;
    unsigned others = 0; // that mean it, too

    bool IsSet(const KeyInfoRecord& key) const { return (key.*flags & (bit | others)) != 0; }
    void Set(KeyInfoRecord& key, bool isSet) const {
        key.*flags = isSet ? key.*flags | bit : key.*flags & ~(bit | others);
    }
};
constexpr KeyFlag kKeyFlags[] = {
    {CKA_DERIVE, CKO_PRIVATE_KEY, &KeyInfoRecord::usage, KEY_DERIVES},
    {CKA_DECRYPT, CKO_PRIVATE_KEY, &KeyInfoRecord::usage, KEY_DECRYPTS},
    {CKA_SIGN, CKO_PRIVATE_KEY, &KeyInfoRecord::usage, KEY_SIGNS, KEY_CANNOT_BE_DENIED},
    {CKA_SIGN_RECOVER, CKO_PRIVATE_KEY, &KeyInfoRecord::usage, KEY_SIGNS_RECOVERABLY},
    {CKA_UNWRAP, CKO_PRIVATE_KEY, &KeyInfoRecord::usage, KEY_UNWRAPS},
    {CKA_SENSITIVE, CKO_PRIVATE_KEY, &KeyInfoRecord::accessFlags, KEY_SENSITIVE},
    {CKA_EXTRACTABLE, CKO_PRIVATE_KEY, &KeyInfoRecord::accessFlags, KEY_EXTRACTABLE},
    {CKA_ALWAYS_SENSITIVE, CKO_PRIVATE_KEY, &KeyInfoRecord::accessFlags, KEY_ALWAYS_SENSITIVE},
    {CKA_NEVER_EXTRACTABLE, CKO_PRIVATE_KEY, &KeyInfoRecord::accessFlags, KEY_NEVER_EXTRACTABLE},
    {CKA_LOCAL, CKO_PRIVATE_KEY, &KeyInfoRecord::accessFlags, KEY_LOCAL},
    {CKA_DERIVE, CKO_PUBLIC_KEY, &KeyInfoRecord::usage, KEY_DERIVES},
    {CKA_ENCRYPT, CKO_PUBLIC_KEY, &KeyInfoRecord::usage, KEY_ENCRYPTS},
    {CKA_VERIFY, CKO_PUBLIC_KEY, &KeyInfoRecord::usage, KEY_VERIFIES, KEY_CANNOT_BE_DENIED},
    {CKA_VERIFY_RECOVER, CKO_PUBLIC_KEY, &KeyInfoRecord::usage, KEY_VERIFIES_RECOVERABLY},
    {CKA_WRAP, CKO_PUBLIC_KEY, &KeyInfoRecord::usage, KEY_WRAPS},
    {CKA_LOCAL, CKO_PUBLIC_KEY, &KeyInfoRecord::accessFlags, KEY_LOCAL},
};

const KeyFlag* FindFlag(CK_OBJECT_CLASS objectClass, CK_ATTRIBUTE_TYPE type) {
    const auto* const flag =
        std::find_if(std::begin(kKeyFlags), std::end(kKeyFlags), [&](const KeyFlag& each) {
            return each.type == type && each.objectClass == objectClass;
        });
    return flag != std::end(kKeyFlags) ? flag : nullptr;
}

// ---- Object identifiers ----

AsnTemplateEntry IdentifierTemplate(ObjectIdRecord& id) {
    return {"id", asn::ASN1_OBJECT, 6, asn::ASN1_PRESENT, &id};
}

ByteVector EncodeIdentifier(ObjectIdRecord id) {
    const AsnTemplateEntry entries[] = {IdentifierTemplate(id), {}};
    OwnedOctets encoded;
    if (id.value[0] < 0 ||
        cc_asn1_encode(nullptr, entries, encoded.Out(), encoded.OutLength()) != 0)
        return ByteVector();
    return {encoded.data(), static_cast<long>(encoded.size())};
}

ObjectIdRecord DecodeIdentifier(const ByteVectorBase& value) {
    ObjectIdRecord id;
    AsnTemplateEntry entries[] = {IdentifierTemplate(id), {}};
    const bool isRead = value.empty() || cc_asn1_decode(nullptr, entries, value.begin(),
                                                        static_cast<std::size_t>(value.size()),
                                                        nullptr, nullptr) == 0;
    Accept(isRead, CKR_ATTRIBUTE_VALUE_INVALID);
    return id;
}

// ---- Changes ----

void ChangeKey(KeyInfoRecord& key, CK_OBJECT_CLASS objectClass, const CObjAttribute& change) {
    const KeyFlag* const flag = FindFlag(objectClass, change.getType());
    const ByteVector& value = change.getValue();
    if (flag != nullptr) {
        Accept(value.size() == sizeof(CK_BBOOL), CKR_ATTRIBUTE_VALUE_INVALID);
        flag->Set(key, value[0] != CK_FALSE);
    } else if (change.getType() == CKA_ID) {
        key.id = IdOf(value);
    } else if (change.getType() != CKA_SUBJECT) { // which the certificate tells
        throw RefusedTemplate{CKR_ATTRIBUTE_TYPE_INVALID};
    }
}

void ChangeData(DataObjectInfoRecord& data, const CObjAttribute& change) {
    if (change.getType() == CKA_APPLICATION)
        SetText(data.applicationName, TextOf(change.getValue()));
    else if (change.getType() == CKA_OBJECT_ID)
        data.applicationId = DecodeIdentifier(change.getValue());
    else
        Accept(change.getType() == CKA_VALUE, CKR_ATTRIBUTE_TYPE_INVALID);
}

} // namespace

// ---- All objects ----

std::unique_ptr<CTokObject_PKCS15> CTokObject_PKCS15::Read(CK_OBJECT_CLASS objectClass,
                                                           CardValues& card,
                                                           const ByteVectorBase& encoding) {
    std::unique_ptr<DirectoryEntry> entry = DirectoryEntry::Decode(objectClass, encoding);
    if (entry == nullptr)
        return nullptr;
    std::unique_ptr<CTokObject_PKCS15> object;
    if (objectClass == CKO_CERTIFICATE)
        object = std::make_unique<CObjCertificates_PKCS15>(card, std::move(entry));
    else if (objectClass == CKO_DATA)
        object = std::make_unique<CObjDatas_PKCS15>(card, std::move(entry));
    else
        object = std::make_unique<CObjKeys_PKCS15>(card, std::move(entry));
    object->setObjectClass(objectClass);
    object->Adopt(encoding);
    return object;
}

bool CTokObject_PKCS15::IsDescribedBy(const ByteVectorBase& encoding) const {
    ObjectChecksum checksum;
    SYS_SHA1(encoding.begin(), static_cast<std::size_t>(encoding.size()), checksum.data());
    return checksum == getObjectChecksum();
}

bool CTokObject_PKCS15::TakeEntry(const ByteVectorBase& encoding) {
    std::unique_ptr<DirectoryEntry> entry = DirectoryEntry::Decode(getObjectClass(), encoding);
    if (entry == nullptr)
        return false;
    m_entry = std::move(entry);
    ForgetValue();
    Adopt(encoding);
    return true;
}

void CTokObject_PKCS15::Adopt(const ByteVectorBase& encoding) {
    setIsModifiable((m_entry->Common().flags & OBJECT_MODIFIABLE) != 0);
    computeObjectChecksum(encoding);
}

CK_RV CTokObject_PKCS15::GetAttributeValue(CK_ATTRIBUTE_TYPE type, ByteVector& value) {
    Value read = ReadAny(type);
    if (!read) // an empty value would look like the right one
        return IsOnCard(type) ? CKR_FUNCTION_FAILED : CKR_ATTRIBUTE_TYPE_INVALID;
    value = std::move(*read);
    return CKR_OK;
}

CTokObject_PKCS15::Value CTokObject_PKCS15::ReadAny(CK_ATTRIBUTE_TYPE type) {
    switch (type) {
    case CKA_CLASS:
        return Number(getObjectClass());
    case CKA_TOKEN:
        return Flag(true);
    case CKA_PRIVATE:
        return Flag(getIsPrivate());
    case CKA_MODIFIABLE:
        return Flag(getIsModifiable());
    case CKA_COPYABLE:
        return Flag(false);
    case CKA_DESTROYABLE:
        return Flag(!getIsWriteProtected());
    case CKA_LABEL:
        return Text(Entry().Common().label);
    default:
        return ReadOwn(type);
    }
}

std::vector<CK_ATTRIBUTE_TYPE> CTokObject_PKCS15::Types() const {
    std::vector<CK_ATTRIBUTE_TYPE> types = {CKA_CLASS,      CKA_TOKEN,    CKA_PRIVATE,
                                            CKA_MODIFIABLE, CKA_COPYABLE, CKA_DESTROYABLE,
                                            CKA_LABEL};
    AddOwnTypes(types);
    return types;
}

// ---- Keys ----

unsigned char CObjKeys_PKCS15::getReference() const {
    return static_cast<unsigned char>(std::max(Entry().Key().keyReference, 0));
}

CTokObject_PKCS15::Value CObjKeys_PKCS15::ReadOwn(CK_ATTRIBUTE_TYPE type) {
    const KeyInfoRecord& key = Entry().Key();
    const bool isPrivate = getObjectClass() == CKO_PRIVATE_KEY;
    if (const KeyFlag* const flag = FindFlag(getObjectClass(), type))
        return Flag(flag->IsSet(key));
    switch (type) {
    case CKA_KEY_TYPE:
        return Number(CKK_RSA);
    case CKA_ID:
        return BytesOf(key.id);
    case CKA_SUBJECT:
        return m_card.FindSubject(BytesOf(key.id));
    case CKA_KEY_GEN_MECHANISM:
        return Number((key.accessFlags & KEY_LOCAL) != 0 ? CKM_RSA_PKCS_KEY_PAIR_GEN
                                                         : CK_UNAVAILABLE_INFORMATION);
    case CKA_MODULUS:
        LearnPair();
        return m_card.ReadPublicNumber(&RsaPublicKey::modulus, getReference(), BytesOf(key.id));
    case CKA_PUBLIC_EXPONENT:
        return m_card.ReadPublicNumber(&RsaPublicKey::exponent, getReference(), BytesOf(key.id));
    case CKA_MODULUS_BITS:
        return isPrivate ? std::nullopt : Value(Number(key.modulusLength));
    // The module asks for the consent itself: programs need no login of their own for it.
    case CKA_ALWAYS_AUTHENTICATE:
        return isPrivate ? Value(Flag(false)) : std::nullopt;
    case CKA_VC:
        return isPrivate ? Value(Flag(getUserConsent())) : std::nullopt;
    default:
        return std::nullopt;
    }
}

bool CObjKeys_PKCS15::IsOnCard(CK_ATTRIBUTE_TYPE type) const {
    return type == CKA_MODULUS || type == CKA_PUBLIC_EXPONENT || type == CKA_SUBJECT;
}

bool CObjKeys_PKCS15::HasMade(const ByteVectorBase& signature) const {
    constexpr unsigned char kUsualExponent[] = {1, 0, 1};
    constexpr unsigned char kStart[] = {0, 1, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    const int length = m_modulus.size();
    const auto size = static_cast<std::size_t>(length);
    if (size < sizeof kStart || signature.size() != length ||
        std::memcmp(signature.begin(), m_modulus.begin(), size) >= 0)
        return false;
    auto block = ByteVector::Zeros(length);
    return SYS_RSA_exp(signature.begin(), length, kUsualExponent, sizeof kUsualExponent,
                       m_modulus.begin(), length, block.begin(), RSA_NO_PADDING) == 0 &&
           std::equal(std::begin(kStart), std::end(kStart), block.begin());
}

bool CObjKeys_PKCS15::IsSame(CTokObject_PKCS15& other) {
    const unsigned char reference = static_cast<CObjKeys_PKCS15&>(other).getReference();
    return !m_modulus.empty() && m_card.AskModulus(reference) == m_modulus;
}

bool CObjKeys_PKCS15::IsReplaced() {
    return !m_modulus.empty() && !IsSame(*this);
}

void CObjKeys_PKCS15::AddOwnTypes(std::vector<CK_ATTRIBUTE_TYPE>& types) const {
    types.insert(types.end(), {CKA_KEY_TYPE, CKA_ID, CKA_KEY_GEN_MECHANISM});
    if (getObjectClass() == CKO_PRIVATE_KEY)
        types.insert(types.end(), {CKA_ALWAYS_AUTHENTICATE, CKA_VC});
    else
        types.push_back(CKA_MODULUS_BITS);
    for (const KeyFlag& flag : kKeyFlags) {
        if (flag.objectClass == getObjectClass())
            types.push_back(flag.type);
    }
}

// ---- Certificates ----

const VC::Certificate* CObjCertificates_PKCS15::CacheValue() {
    if (m_certificate)
        return &*m_certificate;
    const CertInfoRecord& entry = Entry().Certificate();
    const Value value = entry.path.length != 0
                            ? m_card.ReadElement(getValueFileRef())
                            : ByteVector(entry.value.value, static_cast<long>(entry.value.length));
    if (!value)
        return nullptr;
    // Its file may have other bytes behind it.
    const std::uint8_t* end = value->begin();
    auto left = static_cast<std::size_t>(value->size());
    std::size_t length = 0;
    if (cc_asn1_skip_tag(nullptr, &end, &left, asn::ASN1_TAG_SEQUENCE, &length) == nullptr)
        return nullptr;
    m_value = value->substr(0, static_cast<int>(end - value->begin()));
    m_certificate = VC::Certificate::Read(m_value);
    return m_certificate ? &*m_certificate : nullptr;
}

std::optional<RsaPublicKey> CObjCertificates_PKCS15::ReadPublicKey() {
    const VC::Certificate* const certificate = CacheValue();
    const auto key = certificate != nullptr ? certificate->PublicRsaKey() : std::nullopt;
    return key && !key->modulus.empty() ? key : std::nullopt;
}

bool CObjCertificates_PKCS15::IsSame(CTokObject_PKCS15& other) {
    ByteVector value;
    return !m_value.empty() && other.GetAttributeValue(CKA_VALUE, value) == CKR_OK &&
           value == m_value;
}

// The beginning has the serial number.
bool CObjCertificates_PKCS15::IsReplaced() {
    constexpr int kBeginning = 60;
    SFileReference place = getValueFileRef();
    place.length = std::min(kBeginning, m_value.size());
    const Value now = place.length != 0 ? m_card.ReadValue(place) : std::nullopt;
    return now && *now != m_value.substr(0, place.length);
}

CTokObject_PKCS15::Value CObjCertificates_PKCS15::ReadOwn(CK_ATTRIBUTE_TYPE type) {
    constexpr int kCheckValueLength = 3;
    constexpr CK_ULONG kUnspecified = 0;
    constexpr CK_ULONG kAuthority = 2;
    switch (type) {
    case CKA_CERTIFICATE_TYPE:
        return Number(CKC_X_509);
    case CKA_CERTIFICATE_CATEGORY:
        return Number(Entry().Certificate().authority != 0 ? kAuthority : kUnspecified);
    case CKA_JAVA_MIDP_SECURITY_DOMAIN:
        return Number(kUnspecified);
    case CKA_NAME_HASH_ALGORITHM:
        return Number(CKM_SHA_1);
    case CKA_ID:
        return BytesOf(Entry().Certificate().id);
    default:
        break;
    }
    const VC::Certificate* const certificate = CacheValue();
    if (certificate == nullptr)
        return std::nullopt;
    switch (type) {
    case CKA_VALUE:
        return m_value;
    case CKA_SUBJECT:
        return certificate->Subject();
    case CKA_ISSUER:
        return certificate->Issuer();
    case CKA_SERIAL_NUMBER:
        return certificate->SerialNumber();
    case CKA_CHECK_VALUE:
        return ByteVector(VC::CDigest(VC::CDigest::SHA1, m_value)).substr(0, kCheckValueLength);
    case CKA_START_DATE:
        return Date(certificate->Start());
    case CKA_END_DATE:
        return Date(certificate->End());
    default:
        return std::nullopt;
    }
}

void CObjCertificates_PKCS15::AddOwnTypes(std::vector<CK_ATTRIBUTE_TYPE>& types) const {
    types.insert(types.end(),
                 {CKA_CERTIFICATE_TYPE, CKA_CERTIFICATE_CATEGORY, CKA_ID, CKA_SUBJECT, CKA_ISSUER,
                  CKA_SERIAL_NUMBER, CKA_CHECK_VALUE, CKA_START_DATE, CKA_END_DATE,
                  CKA_JAVA_MIDP_SECURITY_DOMAIN, CKA_NAME_HASH_ALGORITHM});
}

bool CObjCertificates_PKCS15::IsOnCard(CK_ATTRIBUTE_TYPE type) const {
    constexpr CK_ATTRIBUTE_TYPE kInValue[] = {CKA_VALUE,        CKA_SUBJECT,    CKA_ISSUER,
                                              CKA_CHECK_VALUE,  CKA_START_DATE, CKA_END_DATE,
                                              CKA_SERIAL_NUMBER};
    return std::count(std::begin(kInValue), std::end(kInValue), type) != 0;
}

// ---- Data ----

bool CObjDatas_PKCS15::IsOnCard(CK_ATTRIBUTE_TYPE type) const {
    return type == CKA_VALUE && !getValueFileRef().path.empty();
}

bool CObjDatas_PKCS15::IsSame(CTokObject_PKCS15& other) {
    const CK_ATTRIBUTE_TYPE names[] = {CKA_LABEL, CKA_APPLICATION, CKA_OBJECT_ID};
    return std::all_of(std::begin(names), std::end(names), [&](CK_ATTRIBUTE_TYPE type) {
        ByteVector own, its;
        return GetAttributeValue(type, own) == other.GetAttributeValue(type, its) && own == its;
    });
}

CTokObject_PKCS15::Value CObjDatas_PKCS15::ReadOwn(CK_ATTRIBUTE_TYPE type) {
    switch (type) {
    case CKA_APPLICATION:
        return Text(Entry().Data().applicationName);
    case CKA_OBJECT_ID:
        return EncodeIdentifier(Entry().Data().applicationId);
    case CKA_VALUE:
        return m_card.ReadValue(getValueFileRef());
    default:
        return std::nullopt;
    }
}

void CObjDatas_PKCS15::AddOwnTypes(std::vector<CK_ATTRIBUTE_TYPE>& types) const {
    types.insert(types.end(), {CKA_APPLICATION, CKA_OBJECT_ID});
}

// ---- Changes ----

void CTokObject_PKCS15::Change(DirectoryEntry& entry, CK_OBJECT_CLASS objectClass,
                               const ObjectTemplate& changes) {
    for (const CObjAttribute& change : changes) {
        if (change.getType() == CKA_LABEL) {
            SetText(entry.Common().label, TextOf(change.getValue()));
        } else if (objectClass == CKO_DATA) {
            ChangeData(entry.Data(), change);
        } else if (objectClass == CKO_CERTIFICATE) {
            Accept(change.getType() == CKA_ID, CKR_ATTRIBUTE_TYPE_INVALID);
            entry.Certificate().id = IdOf(change.getValue());
        } else {
            ChangeKey(entry.Key(), objectClass, change);
        }
    }
}
