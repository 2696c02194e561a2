/*
 * Holds the attributes of a PKCS #11 object as pairs of type and bytes, and checks them against
 * tables of rules when they are set, changed, read or matched. Set and Update both ask CheckType
 * whether the type may be there, then go through Store and Put; Read and Matches take the stored
 * bytes or else the rule's default. Values of kind Encrypted are encrypted in Store and decrypted
 * just for an answer or a comparison. Derived classes change the behaviour by giving their own
 * Rules, CheckType or CompleteNewObject.
 */
#include "p11mux/objects/objects.h"
#include "p11mux/base/step_log.h"
#include "p11mux/objects/attribute_rules.h"

#include "CryptoTools/crypto_openssl.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <limits>

using namespace attribute;
using crypto::SecretVector;

namespace {

// The second column is what an object answers while nothing is stored for the type. The third
// limits Update only: Set doesn't look at it, so a new object can be given attributes that are
// read-only later.
constexpr Rule commonRules[] = {
    {CKA_CLASS, kEmpty, Change::None},
    {CKA_TOKEN, kFalse, Change::None},
    {CKA_PRIVATE, kFalse, Change::None},
    {CKA_MODIFIABLE, kTrue, Change::None},
    {CKA_COPYABLE, kFalse, Change::None},
    {CKA_DESTROYABLE, kTrue, Change::None},
    {CKA_LABEL, kEmpty, Change::Any, Kind::Text},
};

constexpr Rule dataRules[] = {
    {CKA_APPLICATION, kEmpty, Change::Any, Kind::Text},
    {CKA_OBJECT_ID, kEmpty, Change::Any},
    {CKA_VALUE, kEmpty, Change::Any},
};

constexpr Rule certificateRules[] = {
    {CKA_CERTIFICATE_TYPE, kEmpty, Change::None},
    {CKA_TRUSTED, kFalse, Change::None},
    {CKA_CERTIFICATE_CATEGORY, kEmpty, Change::None},
    {CKA_JAVA_MIDP_SECURITY_DOMAIN, kEmpty, Change::Any},
    {CKA_URL, kEmpty, Change::Any},
    {CKA_HASH_OF_SUBJECT_PUBLIC_KEY, kEmpty, Change::Any},
    {CKA_HASH_OF_ISSUER_PUBLIC_KEY, kEmpty, Change::Any},
    {CKA_NAME_HASH_ALGORITHM, kEmpty, Change::Any},
    {CKA_CHECK_VALUE, kEmpty, Change::Any},
    {CKA_START_DATE, kEmpty, Change::Any},
    {CKA_END_DATE, kEmpty, Change::Any},
    {CKA_SUBJECT, kEmpty, Change::None},
    {CKA_ID, kEmpty, Change::Any},
    {CKA_ISSUER, kEmpty, Change::Any},
    {CKA_SERIAL_NUMBER, kEmpty, Change::Any, Kind::Integer},
    {CKA_VALUE, kEmpty, Change::None},
};

// A table names the one to search after it, so data objects and certificates follow the common
// rules as well.
constexpr Table dataTable(dataRules, &commonTable);
constexpr Table certificateTable(certificateRules, &commonTable);

constexpr std::size_t maxVendorDefined = 6;
constexpr std::size_t maxOfAnyType = 51; // of a vendor object, after those six

bool IsVendorDefined(CK_ATTRIBUTE_TYPE type) {
    return (type & CKA_VENDOR_DEFINED) != 0;
}

// Searches the object's own table before its base, so a rule there takes precedence over a common
// one for the same type. Null means that no rule names the type.
const Rule* FindRule(const Table& rules, CK_ATTRIBUTE_TYPE type) {
    for (const Table* table = &rules; table != nullptr; table = table->base) {
        for (const Rule* rule = table->first; rule != table->last; ++rule) {
            if (rule->type == type)
                return rule;
        }
    }
    return nullptr;
}

Kind KindOf(const Rule* rule) {
    return rule != nullptr ? rule->kind : Kind::Plain;
}

std::string_view View(const SecretVector& bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Nothing for a length without a value, and for the length that marks a value as unavailable.
std::optional<std::string_view> ValueOf(const CK_ATTRIBUTE& given) {
    // An empty value needs no pointer. The view that is answered otherwise points into the
    // caller's memory and must not outlive it.
    if (given.ulValueLen == 0)
        return "";
    if (given.pValue == nullptr || given.ulValueLen > std::numeric_limits<std::ptrdiff_t>::max())
        return std::nullopt;
    return std::string_view(static_cast<const char*>(given.pValue), given.ulValueLen);
}

CK_RV Answer(std::string_view value, CK_ATTRIBUTE& wanted) {
    // Without a buffer the caller only learns the length. A buffer of 16 bytes for a value of 20
    // is refused before anything is copied.
    if (wanted.pValue != nullptr) {
        if (wanted.ulValueLen < value.size())
            return CKR_BUFFER_TOO_SMALL;
        value.copy(static_cast<char*>(wanted.pValue), value.size());
    }
    wanted.ulValueLen = value.size();
    return CKR_OK;
}

std::string_view WithoutZerosAtEnd(std::string_view text) {
    // For a text of nothing but zeros find_last_not_of answers npos, and npos + 1 wraps to 0,
    // which gives an empty text.
    return text.substr(0, text.find_last_not_of('\0') + 1);
}

// Without the zeros at the start of the number. Nothing when the value is no DER INTEGER.
std::optional<std::string_view> DigitsOf(std::string_view value) {
    constexpr std::size_t header = 2; // of a number with fewer than 128 bytes
    if (value.size() <= header || value[0] != 2 ||
        static_cast<std::size_t>(value[1]) != value.size() - header)
        return std::nullopt;
    value.remove_prefix(header);
    // The bytes 02 03 00 80 01 give 80 01. For zero, 02 01 00, nothing but zeros is found, and min
    // limits npos to the size, so the digits are empty but present.
    return value.substr(std::min(value.find_first_not_of('\0'), value.size()));
}

// Old certificates lack the zero that tells a large number from a negative one.
bool AreSameInteger(std::string_view a, std::string_view b) {
    const auto digits = DigitsOf(a);
    // 02 02 00 9A and 02 01 9A are the same number. Values that aren't DER integers match only
    // when their bytes are equal, since two missing results must not count as the same.
    return a == b || (digits && digits == DigitsOf(b));
}

// An empty value stays empty: it stands for a key whose value isn't known here.
std::optional<SecretVector> Encrypt(std::string_view value) {
    constexpr std::size_t padding = 16;
    if (value.empty())
        return SecretVector();
    // Keeps the sum of size and padding within the 32-bit length that SYS_Secure_Memory takes.
    if (value.size() > UINT32_MAX - padding)
        return std::nullopt;
    SecretVector encrypted(value.size() + padding);
    // Goes in as the room in the buffer and comes back as the length used, to which the buffer is
    // then cut.
    auto length = static_cast<std::uint32_t>(encrypted.size());
    if (SYS_Secure_Memory(reinterpret_cast<const unsigned char*>(value.data()),
                          static_cast<std::uint32_t>(value.size()), encrypted.data(), &length,
                          1) != 0)
        return std::nullopt;
    encrypted.resize(length);
    return encrypted;
}

std::optional<SecretVector> Decrypt(std::string_view encrypted) {
    // Works on a copy, because decryption is done in place and the stored bytes must stay
    // encrypted. An empty value skips the call, to match Encrypt.
    SecretVector value(encrypted.begin(), encrypted.end());
    auto length = static_cast<std::uint32_t>(value.size());
    if (length > 0 && SYS_Secure_Memory(value.data(), length, value.data(), &length, 0) != 0)
        return std::nullopt;
    value.resize(length);
    return value;
}

} // namespace

// The tables above take only its address, so it can be defined after them.
constexpr Table attribute::commonTable(commonRules, nullptr);

CK_RV CP11Object::SetObjectAttributes(const CK_ATTRIBUTE* attributes, CK_ULONG count,
                                      CK_BYTE mode) {
    // Stops at the first attribute that fails; those before it stay set. With kStore the object
    // isn't checked for completeness.
    for (CK_ULONG i = 0; i < count; ++i) {
        const CK_RV rv = Set(attributes[i], mode);
        if (rv != CKR_OK)
            return LOGGED(rv);
    }
    return LOGGED(mode == kStore ? CKR_OK : CompleteNewObject(mode));
}

CK_RV CP11Object::UpdateObjectAttributes(const CK_ATTRIBUTE* attributes, CK_ULONG count) {
    // An object without a stored CKA_MODIFIABLE can be changed, as its default is true.
    if (Get(CKA_MODIFIABLE) != kTrue)
        return LOGGED(CKR_ACTION_PROHIBITED);
    for (CK_ULONG i = 0; i < count; ++i) {
        const CK_RV rv = Update(attributes[i]);
        if (rv != CKR_OK)
            return LOGGED(rv);
    }
    return LOGGED(CKR_OK);
}

CK_RV CP11Object::GetObjectAttributes(CK_ATTRIBUTE* attributes, CK_ULONG count,
                                      CK_ULONG flags) const {
    CK_RV first = CKR_OK;
    // Goes on after a failure, so the caller gets all attributes that can be read. Those that
    // can't are marked by their length, and the first failure is returned: CKR_OK,
    // CKR_ATTRIBUTE_SENSITIVE, CKR_ATTRIBUTE_TYPE_INVALID gives CKR_ATTRIBUTE_SENSITIVE.
    for (CK_ULONG i = 0; i < count; ++i) {
        const CK_RV rv = Read(attributes[i], flags);
        if (rv != CKR_OK)
            attributes[i].ulValueLen = CK_UNAVAILABLE_INFORMATION;
        if (first == CKR_OK)
            first = rv;
    }
    return LOGGED(first);
}

CK_RV CP11Object::MatchObjectAttributes(const CK_ATTRIBUTE* attributes, CK_ULONG count,
                                        CK_ULONG* index) const {
    // An empty template matches any object. The index tells the caller which attribute was the
    // first to differ.
    for (CK_ULONG i = 0; i < count; ++i) {
        if (Matches(attributes[i]))
            continue;
        if (index != nullptr)
            *index = i;
        TRACE("rv = 0x%.8lX", CKR_ATTRIBUTE_VALUE_INVALID); // no error: most objects don't match
        return CKR_ATTRIBUTE_VALUE_INVALID;
    }
    return LOGGED(CKR_OK);
}

bool CP11Object::IsTrue(CK_ATTRIBUTE_TYPE type) const {
    const Value* stored = Find(type);
    // Any single byte other than zero is true, so 0xFF is too. A stored value of another length is
    // passed over in favour of the default.
    return stored != nullptr && stored->bytes.size() == 1 ? stored->bytes[0] != CK_FALSE
                                                          : Default(type) == kTrue;
}

// Removes values of kind Secret only; those of kind Encrypted stay. Pointers from Find and views
// from Get are void afterwards.
void CP11Object::ForgetSecrets() {
    const auto isSecret = [this](const Value& value) {
        return KindOf(FindRule(Rules(), value.type)) == Kind::Secret;
    };
    m_values.erase(std::remove_if(m_values.begin(), m_values.end(), isSecret), m_values.end());
}

CK_RV CP11Object::Set(const CK_ATTRIBUTE& given, CK_BYTE mode) {
    const CK_RV rv = CheckType(given.type);
    if (rv != CKR_OK)
        return rv;
    // Such an attribute is accepted only with kStore, not from a template for a new object.
    if (mode != kStore && KindOf(FindRule(Rules(), given.type)) == Kind::TokenOnly)
        return CKR_ATTRIBUTE_TYPE_INVALID;
    return Store(given);
}

CK_RV CP11Object::Update(const CK_ATTRIBUTE& given) {
    const CK_RV rv = CheckType(given.type);
    if (rv != CKR_OK)
        return rv;
    const Rule* rule = FindRule(Rules(), given.type);
    // A type without a rule, such as a vendor's own, may be changed freely.
    const Change change = rule != nullptr ? rule->change : Change::Any;
    if (change == Change::None)
        return CKR_ATTRIBUTE_READ_ONLY;
    if (change != Change::Any) {
        const auto refused = change == Change::NotBackToFalse ? kFalse : kTrue;
        // Only a real step back is refused. With NotBackToFalse, false is refused while the value
        // is true, but may be written again when it is false already. A value that can't be used
        // passes here and is refused by Store.
        if (ValueOf(given) == refused && Get(given.type) != refused)
            return CKR_ATTRIBUTE_READ_ONLY;
    }
    return Store(given);
}

CK_RV CP11Object::Store(const CK_ATTRIBUTE& given) {
    const auto value = ValueOf(given);
    if (!value)
        return CKR_ATTRIBUTE_VALUE_INVALID;
    if (KindOf(FindRule(Rules(), given.type)) != Kind::Encrypted) {
        Put(given.type, SecretVector(value->begin(), value->end()));
        return CKR_OK;
    }
    // Encrypts before Put, so a failure leaves the old value in place.
    auto encrypted = Encrypt(*value);
    if (!encrypted)
        return CKR_FUNCTION_FAILED;
    Put(given.type, std::move(*encrypted));
    return CKR_OK;
}

CK_RV CP11Object::Read(CK_ATTRIBUTE& wanted, CK_ULONG flags) const {
    const Kind kind = KindOf(FindRule(Rules(), wanted.type));
    const bool isInternal = kind == Kind::Encrypted && (flags & kInternalRead) != 0;
    const bool isSecret = kind == Kind::Encrypted || kind == Kind::Secret;
    // Checked before the value is looked up, so a withheld attribute gets the same answer whether
    // it is stored or not. kInternalRead lifts this for kind Encrypted, not for kind Secret.
    if (isSecret && !isInternal && WithholdsSecrets())
        return CKR_ATTRIBUTE_SENSITIVE;

    const auto value = Get(wanted.type);
    if (kind == Kind::Encrypted) {
        const auto plain = value ? Decrypt(*value) : std::nullopt;
        return plain ? Answer(View(*plain), wanted) : CKR_FUNCTION_FAILED;
    }
    // A vendor-defined attribute that isn't there is answered as empty, with CKR_OK; other types
    // without a value or default are an error.
    if (!value && !IsVendorDefined(wanted.type))
        return CKR_ATTRIBUTE_TYPE_INVALID;
    return Answer(value.value_or(kEmpty), wanted);
}

bool CP11Object::Matches(const CK_ATTRIBUTE& wanted) const {
    const auto value = ValueOf(wanted);
    const Rule* rule = FindRule(Rules(), wanted.type);
    const Value* stored = Find(wanted.type);
    // A type that has neither a rule nor a stored value matches nothing, not even an empty value.
    if (!value || (rule == nullptr && stored == nullptr))
        return false;

    // Defaults count in a search: a template with CKA_TOKEN false finds an object that has no
    // CKA_TOKEN stored.
    const std::string_view own =
        stored != nullptr ? View(stored->bytes) : Default(wanted.type).value_or(kEmpty);
    switch (KindOf(rule)) {
    case Kind::Text:
        return WithoutZerosAtEnd(*value) == WithoutZerosAtEnd(own);
    case Kind::Integer:
        return AreSameInteger(*value, own);
    case Kind::Encrypted: {
        // A match would tell the caller the value that Read withholds.
        if (WithholdsSecrets())
            return false;
        const auto plain = Decrypt(own);
        // The sizes must be equal first, as CRYPTO_memcmp reads that many bytes from both. Its
        // time doesn't depend on where they differ.
        return plain && plain->size() == value->size() &&
               CRYPTO_memcmp(plain->data(), value->data(), value->size()) == 0;
    }
    default:
        return *value == own;
    }
}

const Table& CP11Object::Rules() const {
    return commonTable;
}

CK_RV CP11Object::CheckType(CK_ATTRIBUTE_TYPE type) const {
    // A type that is already stored passes even when the limit is reached, since Put replaces its
    // value without adding one.
    if (FindRule(Rules(), type) != nullptr || Find(type) != nullptr)
        return CKR_OK;
    if (!IsVendorDefined(type))
        return CKR_ATTRIBUTE_TYPE_INVALID;
    // With five such types stored a sixth is accepted; a seventh gets CKR_DEVICE_MEMORY.
    return CountOthers(true) < maxVendorDefined ? CKR_OK : CKR_DEVICE_MEMORY;
}

CK_RV CP11Object::CompleteNewObject(CK_BYTE) {
    return HasAll({CKA_CLASS}) ? CKR_OK : CKR_TEMPLATE_INCOMPLETE;
}

// The pointer is into m_values, so it holds only until Put or ForgetSecrets changes them.
const CP11Object::Value* CP11Object::Find(CK_ATTRIBUTE_TYPE type) const {
    for (const Value& value : m_values) {
        if (value.type == type)
            return &value;
    }
    return nullptr;
}

bool CP11Object::HasAll(std::initializer_list<CK_ATTRIBUTE_TYPE> types) const {
    // Only stored values count here, not defaults.
    return std::all_of(types.begin(), types.end(), [this](auto type) { return Find(type); });
}

bool CP11Object::HasAny(std::initializer_list<CK_ATTRIBUTE_TYPE> types) const {
    return std::any_of(types.begin(), types.end(), [this](auto type) { return Find(type); });
}

std::optional<std::string_view> CP11Object::Get(CK_ATTRIBUTE_TYPE type) const {
    const Value* stored = Find(type);
    return stored != nullptr ? View(stored->bytes) : Default(type);
}

std::optional<std::string_view> CP11Object::Default(CK_ATTRIBUTE_TYPE type) const {
    // The class decides this default before the common rule, which says false. GetNumber looks at
    // stored values only, so this doesn't call Default again.
    if (type == CKA_PRIVATE && GetNumber(CKA_CLASS) == CKO_PRIVATE_KEY)
        return kTrue;
    const Rule* rule = FindRule(Rules(), type);
    return rule != nullptr ? rule->absent : std::nullopt;
}

std::optional<CK_ULONG> CP11Object::GetNumber(CK_ATTRIBUTE_TYPE type) const {
    const Value* stored = Find(type);
    CK_ULONG number = 0;
    // The value must have exactly the size of CK_ULONG; where that is 8 bytes, one of 4 counts as
    // missing. It is copied because the stored bytes needn't be aligned for a number.
    if (stored == nullptr || stored->bytes.size() != sizeof number)
        return std::nullopt;
    std::memcpy(&number, stored->bytes.data(), sizeof number);
    return number;
}

void CP11Object::Put(CK_ATTRIBUTE_TYPE type, SecretVector bytes) {
    // Replacing in place keeps each type in the list at most once, which Find and CountOthers rely
    // on.
    for (Value& value : m_values) {
        if (value.type == type) {
            value.bytes = std::move(bytes);
            return;
        }
    }
    m_values.push_back({type, std::move(bytes)});
}

std::size_t CP11Object::CountOthers(bool vendorDefined) const {
    return static_cast<std::size_t>(
        std::count_if(m_values.begin(), m_values.end(), [&](const Value& value) {
            // Types that a rule names aren't counted, so they use up none of the limits in
            // CheckType.
            return IsVendorDefined(value.type) == vendorDefined &&
                   FindRule(Rules(), value.type) == nullptr;
        }));
}

const Table& CP11Data::Rules() const {
    return dataTable;
}

const Table& CP11X509Certificate::Rules() const {
    return certificateTable;
}

CK_RV CP11X509Certificate::CompleteNewObject(CK_BYTE mode) {
    // Presence is checked first, because Get would answer a default for a missing value. A
    // certificate type of the wrong size has no number and fails the next check.
    if (!HasAll({CKA_CERTIFICATE_TYPE, CKA_SUBJECT, CKA_VALUE}))
        return CKR_TEMPLATE_INCONSISTENT;
    if (GetNumber(CKA_CERTIFICATE_TYPE) != CKC_X_509 || Get(CKA_SUBJECT) == kEmpty ||
        Get(CKA_VALUE) == kEmpty)
        return CKR_ATTRIBUTE_VALUE_INVALID;
    return CP11Object::CompleteNewObject(mode);
}

CK_RV CP11Vendor::CheckType(CK_ATTRIBUTE_TYPE type) const {
    if (CP11Object::CheckType(type) == CKR_OK)
        return CKR_OK;
    // Vendor-defined types fill their own six places first, and only the rest count here: 10 other
    // types and 8 vendor-defined ones make 10 + 8 - 6 = 12. With fewer than six, max keeps the
    // unsigned subtraction from going below zero.
    const std::size_t ofAnyType =
        CountOthers(false) + std::max(CountOthers(true), maxVendorDefined) - maxVendorDefined;
    return ofAnyType < maxOfAnyType ? CKR_OK : CKR_DEVICE_MEMORY;
}
