/*
 * States which attributes the kinds of keys have and completes or refuses the templates of new
 * ones. The rule tables form chains from the special to the general, and a class hands out the
 * start of its chain through Rules. CompleteNewObject runs the same way: a class checks its own
 * attributes for the mode, adds what follows from them and passes on to its base class. Checks for
 * attributes that an application may not give must run before the code that puts them in.
 * WithholdsSecrets decides from the finished attributes whether secret values are shown.
 */
#include "p11mux/objects/attribute_rules.h"
#include "p11mux/objects/objects.h"

using namespace attribute;

namespace {

// Holds for keys of all classes. CKA_LOCAL and CKA_KEY_GEN_MECHANISM can't be changed later, and
// CP11Key::CompleteNewObject refuses them in a template.
constexpr Rule keyRules[] = {
    {CKA_KEY_TYPE, kEmpty, Change::None},
    {CKA_ID, kEmpty, Change::Any},
    {CKA_START_DATE, kEmpty, Change::Any},
    {CKA_END_DATE, kEmpty, Change::Any},
    {CKA_DERIVE, kFalse, Change::Any},
    {CKA_LOCAL, kFalse, Change::None},
    {CKA_KEY_GEN_MECHANISM, kUnavailable, Change::None},
    {CKA_ALLOWED_MECHANISMS, kEmpty, Change::None},
};

// The two one-way attributes can be tightened but not loosened: CKA_SENSITIVE may become true and
// CKA_EXTRACTABLE false. CKA_VALUE and CKA_VALUE_LEN have no default, not even an empty one.
constexpr Rule secretKeyRules[] = {
    {CKA_SENSITIVE, kFalse, Change::NotBackToFalse},
    {CKA_ENCRYPT, kTrue, Change::Any},
    {CKA_DECRYPT, kTrue, Change::Any},
    {CKA_SIGN, kTrue, Change::Any},
    {CKA_VERIFY, kTrue, Change::Any},
    {CKA_WRAP, kTrue, Change::Any},
    {CKA_UNWRAP, kTrue, Change::Any},
    {CKA_EXTRACTABLE, kTrue, Change::NotBackToTrue},
    {CKA_NEVER_EXTRACTABLE, kFalse, Change::None},
    {CKA_ALWAYS_SENSITIVE, kFalse, Change::None},
    {CKA_CHECK_VALUE, kEmpty, Change::Any, Kind::TokenOnly},
    {CKA_WRAP_WITH_TRUSTED, kFalse, Change::Any, Kind::TokenOnly},
    {CKA_TRUSTED, kFalse, Change::None, Kind::TokenOnly},
    {CKA_WRAP_TEMPLATE, kEmpty, Change::Any, Kind::TokenOnly},
    {CKA_UNWRAP_TEMPLATE, kEmpty, Change::Any, Kind::TokenOnly},
    {CKA_VALUE, std::nullopt, Change::None, Kind::Encrypted},
    {CKA_VALUE_LEN, std::nullopt, Change::None},
};

constexpr Rule publicKeyRules[] = {
    {CKA_SUBJECT, kEmpty, Change::Any},       {CKA_ENCRYPT, kTrue, Change::Any},
    {CKA_VERIFY, kTrue, Change::Any},         {CKA_VERIFY_RECOVER, kTrue, Change::Any},
    {CKA_WRAP, kTrue, Change::Any},           {CKA_TRUSTED, kFalse, Change::Any},
    {CKA_WRAP_TEMPLATE, kEmpty, Change::Any},
};

constexpr Rule rsaPublicKeyRules[] = {
    {CKA_MODULUS, kEmpty, Change::None},
    {CKA_MODULUS_BITS, kEmpty, Change::None},
    {CKA_PUBLIC_EXPONENT, kEmpty, Change::None},
};

constexpr Rule ecPublicKeyRules[] = {
    {CKA_EC_PARAMS, kEmpty, Change::None},
    {CKA_EC_POINT, kEmpty, Change::None},
};

// The defaults are stricter than those of secret keys: a private key that says nothing is
// sensitive and not extractable.
constexpr Rule privateKeyRules[] = {
    {CKA_SUBJECT, kEmpty, Change::Any},
    {CKA_SENSITIVE, kTrue, Change::NotBackToFalse},
    {CKA_DECRYPT, kTrue, Change::Any},
    {CKA_SIGN, kTrue, Change::Any},
    {CKA_SIGN_RECOVER, kTrue, Change::Any},
    {CKA_UNWRAP, kTrue, Change::Any},
    {CKA_EXTRACTABLE, kFalse, Change::NotBackToTrue},
    {CKA_NEVER_EXTRACTABLE, kTrue, Change::None},
    {CKA_ALWAYS_SENSITIVE, kTrue, Change::None},
    {CKA_WRAP_WITH_TRUSTED, kFalse, Change::Any},
    {CKA_UNWRAP_TEMPLATE, kEmpty, Change::Any},
    {CKA_ALWAYS_AUTHENTICATE, kEmpty, Change::Any},
};

constexpr Rule rsaPrivateKeyRules[] = {
    {CKA_MODULUS, kEmpty, Change::None},
    {CKA_PUBLIC_EXPONENT, kEmpty, Change::None},
    {CKA_PRIVATE_EXPONENT, kEmpty, Change::None, Kind::Secret},
    {CKA_PRIME_1, kEmpty, Change::None, Kind::Secret},
    {CKA_PRIME_2, kEmpty, Change::None, Kind::Secret},
    {CKA_EXPONENT_1, kEmpty, Change::None, Kind::Secret},
    {CKA_EXPONENT_2, kEmpty, Change::None, Kind::Secret},
    {CKA_COEFFICIENT, kEmpty, Change::None, Kind::Secret},
};

// CKA_VALUE has a rule of its own here, different from the one for secret keys. The two don't
// meet, as neither table is in the other's chain.
constexpr Rule ecPrivateKeyRules[] = {
    {CKA_EC_PARAMS, kEmpty, Change::None},
    {CKA_VALUE, kEmpty, Change::None, Kind::Secret},
    {CKA_PUK_EC_POINT, kEmpty, Change::None},
};

// A table holds the address of its base, so the base has to be declared above it. Of commonTable
// just the address is needed, which makes the order of initialization between source files
// irrelevant.
constexpr Table keyTable(keyRules, &commonTable);
constexpr Table secretKeyTable(secretKeyRules, &keyTable);
constexpr Table publicKeyTable(publicKeyRules, &keyTable);
constexpr Table rsaPublicKeyTable(rsaPublicKeyRules, &publicKeyTable);
constexpr Table ecPublicKeyTable(ecPublicKeyRules, &publicKeyTable);
constexpr Table privateKeyTable(privateKeyRules, &keyTable);
constexpr Table rsaPrivateKeyTable(rsaPrivateKeyRules, &privateKeyTable);
constexpr Table ecPrivateKeyTable(ecPrivateKeyRules, &privateKeyTable);

// Lengths in bytes. Valid ones are shortest, shortest + step and so on up to longest; equal ends
// mean that the type has one length.
struct KeyLengths {
    CK_KEY_TYPE type;
    CK_ULONG shortest;
    CK_ULONG longest;
    CK_ULONG step;
};

constexpr KeyLengths keyLengths[] = {
    {CKK_GENERIC_SECRET, 0, ~0UL, 1},
    {CKK_RC2, 1, 128, 1},
    {CKK_RC4, 1, 256, 1},
    {CKK_DES, 8, 8, 1},
    {CKK_DES2, 16, 16, 1},
    {CKK_DES3, 24, 24, 1},
    {CKK_CAST, 1, 8, 1},
    {CKK_CAST3, 1, 8, 1},
    {CKK_CAST128, 1, 16, 1},
    {CKK_RC5, 0, 255, 1},
    {CKK_IDEA, 16, 16, 1},
    {CKK_SKIPJACK, 12, 12, 1},
    {CKK_BATON, 40, 40, 1},
    {CKK_JUNIPER, 40, 40, 1},
    {CKK_CDMF, 8, 8, 1},
    {CKK_AES, 16, 32, 8},
};

// Null for a type that isn't listed. KeySize turns that into 0 and ValidKeySize into false.
const KeyLengths* FindLengths(CK_KEY_TYPE type) {
    for (const KeyLengths& lengths : keyLengths) {
        if (lengths.type == type)
            return &lengths;
    }
    return nullptr;
}

// Whether keys of the type state no CKA_VALUE_LEN. JUNIPER keys do, though they have one length.
bool ImpliesLength(CK_KEY_TYPE type) {
    return CP11SecretKey::KeySize(type) != 0 && type != CKK_JUNIPER;
}

} // namespace

CK_KEY_TYPE CP11Key::KeyType() const {
    return GetNumber(CKA_KEY_TYPE).value_or(CK_UNAVAILABLE_INFORMATION);
}

CK_RV CP11Key::CompleteNewObject(CK_BYTE mode) {
    // Generation alone may leave the key type out.
    if (mode != kGenerate && !HasAll({CKA_KEY_TYPE}))
        return CKR_TEMPLATE_INCONSISTENT;
    // Has to come before the Put below, after which CKA_LOCAL would look as if the application had
    // given it.
    if (HasAny({CKA_LOCAL, CKA_KEY_GEN_MECHANISM}))
        return CKR_ATTRIBUTE_READ_ONLY;
    if (mode == kGenerate)
        Put(CKA_LOCAL, {CK_TRUE});
    return CP11Object::CompleteNewObject(mode);
}

CK_ULONG CP11SecretKey::KeySize(CK_KEY_TYPE type) {
    const KeyLengths* lengths = FindLengths(type);
    // 0 says that there is no single length: CKK_DES gives 8, but CKK_AES with its 16 to 32 bytes
    // and unlisted types give 0.
    return lengths != nullptr && lengths->shortest == lengths->longest ? lengths->shortest : 0;
}

bool CP11SecretKey::ValidKeySize(CK_KEY_TYPE type, CK_ULONG length) {
    const KeyLengths* lengths = FindLengths(type);
    // The lower bound is tested first, so the subtraction can't wrap. For AES 24 passes, as 24 -
    // 16 is a multiple of 8, while 20 leaves a remainder of 4.
    return lengths != nullptr && length >= lengths->shortest && length <= lengths->longest &&
           (length - lengths->shortest) % lengths->step == 0;
}

CK_RV CP11SecretKey::CheckType(CK_ATTRIBUTE_TYPE type) const {
    // A DES key, for example, answers as if it had no such attribute, since its type already says
    // 8 bytes.
    if (type == CKA_VALUE_LEN && ImpliesLength(KeyType()))
        return CKR_ATTRIBUTE_TYPE_INVALID;
    return CP11Key::CheckType(type);
}

CK_RV CP11SecretKey::CheckNewLength(CK_BYTE mode) const {
    const CK_KEY_TYPE type = KeyType();
    const bool isGiven = HasAny({CKA_VALUE_LEN});
    // With an unknown type a length can't be judged, and with a fixed one it is superfluous;
    // either way it is refused if given.
    if (type == CK_UNAVAILABLE_INFORMATION || ImpliesLength(type))
        return isGiven ? CKR_ATTRIBUTE_TYPE_INVALID : CKR_OK;
    // In the remaining modes the length isn't the application's to state. For kCreate,
    // CompleteNewValue derives it from the value.
    if (mode != kGenerate && mode != kDerive)
        return isGiven ? CKR_ATTRIBUTE_READ_ONLY : CKR_OK;
    // A derived key may leave its length open, and CCryptoManager::DeriveKey then takes what the
    // module gives. A generated key can't do without: nothing else would tell its size.
    if (!isGiven)
        return mode == kDerive ? CKR_OK : CKR_TEMPLATE_INCOMPLETE;
    const auto length = GetNumber(CKA_VALUE_LEN);
    return length && ValidKeySize(type, *length) ? CKR_OK : CKR_ATTRIBUTE_VALUE_INVALID;
}

CK_RV CP11SecretKey::CompleteNewValue(CK_BYTE mode) {
    const bool isGiven = HasAny({CKA_VALUE});
    if (mode != kCreate)
        return isGiven ? CKR_TEMPLATE_INCONSISTENT : CKR_OK;
    if (!isGiven)
        return CKR_TEMPLATE_INCOMPLETE;

    // The null buffer asks for the length alone, so the secret isn't copied out for this check.
    CK_ATTRIBUTE value{CKA_VALUE, nullptr, 0};
    const CK_RV rv = Read(value, kInternalRead);
    if (rv != CKR_OK)
        return rv;
    if (!ValidKeySize(KeyType(), value.ulValueLen))
        return CKR_ATTRIBUTE_VALUE_INVALID;
    // The number is stored as the bytes of a CK_ULONG, the form in which a caller reads it back.
    // An AES key created from 32 bytes gets a CKA_VALUE_LEN of 32.
    if (!ImpliesLength(KeyType())) {
        const auto* number = reinterpret_cast<const unsigned char*>(&value.ulValueLen);
        Put(CKA_VALUE_LEN, {number, number + sizeof value.ulValueLen});
    }
    return CKR_OK;
}

CK_RV CP11SecretKey::CompleteNewObject(CK_BYTE mode) {
    // Must run before CompleteNewValue, which puts in CKA_VALUE_LEN itself. The other way round,
    // creating an AES key would fail with CKR_ATTRIBUTE_READ_ONLY over a length that the
    // application never gave.
    CK_RV rv = CheckNewLength(mode);
    if (rv == CKR_OK)
        rv = CompleteNewValue(mode);
    if (rv != CKR_OK)
        return rv;
    if (HasAny({CKA_NEVER_EXTRACTABLE, CKA_ALWAYS_SENSITIVE}))
        return CKR_ATTRIBUTE_READ_ONLY;
    // Programs that agree on a secret read it without a word about its sensitivity.
    if (mode == kDerive && !HasAny({CKA_SENSITIVE}))
        Put(CKA_SENSITIVE, {CK_FALSE});
    return CP11Key::CompleteNewObject(mode);
}

// Only a key that was declared not sensitive shows its value: the default isn't enough.
bool CP11SecretKey::WithholdsSecrets() const {
    // Find tells a given CKA_SENSITIVE from the default of kFalse. That is why CompleteNewObject
    // writes an explicit CK_FALSE into derived keys: without it their value would be withheld.
    return Find(CKA_SENSITIVE) == nullptr || Get(CKA_SENSITIVE) != kFalse ||
           Get(CKA_EXTRACTABLE) != kTrue;
}

CK_RV CP11RsaPublicKey::CompleteNewObject(CK_BYTE mode) {
    // Starts with the rule for modes other than kCreate and kGenerate: none of the three may be
    // given. Creation needs the finished modulus, from which the bits follow; generation needs the
    // bits, as there is no modulus yet.
    bool isConsistent = !HasAny({CKA_MODULUS, CKA_MODULUS_BITS, CKA_PUBLIC_EXPONENT});
    if (mode == kCreate)
        isConsistent = HasAll({CKA_MODULUS, CKA_PUBLIC_EXPONENT}) && !HasAny({CKA_MODULUS_BITS});
    if (mode == kGenerate)
        isConsistent = HasAll({CKA_MODULUS_BITS, CKA_PUBLIC_EXPONENT}) && !HasAny({CKA_MODULUS});
    return isConsistent ? CP11PublicKey::CompleteNewObject(mode) : CKR_TEMPLATE_INCONSISTENT;
}

CK_RV CP11EcPublicKey::CompleteNewObject(CK_BYTE mode) {
    // Creation needs curve and point. Generation needs the curve but refuses a point, which is yet
    // to come out of it.
    bool isConsistent = true;
    if (mode == kCreate)
        isConsistent = HasAll({CKA_EC_PARAMS, CKA_EC_POINT});
    if (mode == kGenerate)
        isConsistent = HasAll({CKA_EC_PARAMS}) && !HasAny({CKA_EC_POINT});
    return isConsistent ? CP11PublicKey::CompleteNewObject(mode) : CKR_TEMPLATE_INCONSISTENT;
}

CK_RV CP11PrivateKey::CompleteNewObject(CK_BYTE mode) {
    if (HasAny({CKA_NEVER_EXTRACTABLE, CKA_ALWAYS_SENSITIVE}))
        return CKR_TEMPLATE_INCONSISTENT;
    // Nobody knows what became of a key before it came here.
    const bool isNew = mode == kGenerate;
    // Both rules default to kTrue, so a false has to be written out. A key generated with
    // CKA_SENSITIVE and CKA_EXTRACTABLE true gets true here and false below; a created or
    // unwrapped one gets false twice.
    Put(CKA_ALWAYS_SENSITIVE, {isNew && IsTrue(CKA_SENSITIVE)});
    Put(CKA_NEVER_EXTRACTABLE, {isNew && !IsTrue(CKA_EXTRACTABLE)});
    return CP11Key::CompleteNewObject(mode);
}

bool CP11PrivateKey::WithholdsSecrets() const {
    // Compares with the exact one-byte values, so an empty or odd value counts as a reason to
    // withhold. Unlike for secret keys no Find is needed, because the defaults already withhold.
    return Get(CKA_SENSITIVE) != kFalse || Get(CKA_EXTRACTABLE) != kTrue;
}

CK_RV CP11RsaPrivateKey::CompleteNewObject(CK_BYTE mode) {
    // Creation needs the modulus and the private exponent, while the primes and the values derived
    // from them are optional. In other modes the numbers come from elsewhere, and a template with
    // one of them is refused.
    const bool isConsistent =
        mode == kCreate
            ? HasAll({CKA_MODULUS, CKA_PRIVATE_EXPONENT})
            : !HasAny({CKA_MODULUS, CKA_PUBLIC_EXPONENT, CKA_PRIVATE_EXPONENT, CKA_PRIME_1,
                       CKA_PRIME_2, CKA_EXPONENT_1, CKA_EXPONENT_2, CKA_COEFFICIENT});
    return isConsistent ? CP11PrivateKey::CompleteNewObject(mode) : CKR_TEMPLATE_INCONSISTENT;
}

CK_RV CP11EcPrivateKey::CompleteNewObject(CK_BYTE mode) {
    const bool isConsistent =
        mode == kCreate ? HasAll({CKA_EC_PARAMS, CKA_VALUE}) : !HasAny({CKA_EC_PARAMS, CKA_VALUE});
    // CKA_PUK_EC_POINT is refused in every mode, creation included.
    if (!isConsistent || HasAny({CKA_PUK_EC_POINT}))
        return CKR_TEMPLATE_INCONSISTENT;
    return CP11PrivateKey::CompleteNewObject(mode);
}

// The overrides return the most special table of their class, from which the more general ones are
// reached through base. The tables have static storage, so the references stay valid.
const Table& CP11Key::Rules() const {
    return keyTable;
}
const Table& CP11SecretKey::Rules() const {
    return secretKeyTable;
}
const Table& CP11PublicKey::Rules() const {
    return publicKeyTable;
}
const Table& CP11RsaPublicKey::Rules() const {
    return rsaPublicKeyTable;
}
const Table& CP11EcPublicKey::Rules() const {
    return ecPublicKeyTable;
}
const Table& CP11PrivateKey::Rules() const {
    return privateKeyTable;
}
const Table& CP11RsaPrivateKey::Rules() const {
    return rsaPrivateKeyTable;
}
const Table& CP11EcPrivateKey::Rules() const {
    return ecPrivateKeyTable;
}
