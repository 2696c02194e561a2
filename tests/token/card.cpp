/*
 * Fills new objects with default attributes, checks PINs and builds a fresh card with two key
 * pairs and their certificates. Attributes are raw byte strings in a map, which the getters and
 * setters turn into numbers and flags. Object::Complete picks the defaults by class and leaves
 * keys and certificates to the functions of keys.h, which throw a Failure for bad values. A key
 * must be completed before its generation, since the generated attributes depend on its flags.
 */
#include "card.h"
#include "TestModule.h"
#include "keys.h"

#include <cstring>
#include <utility>

namespace testtoken {

namespace {

struct Flag {
    CK_ATTRIBUTE_TYPE type;
    bool isTrue;
};

// Keeps what the object's maker has set, even a false flag, which is one zero byte and not empty.
// An attribute that is present but empty gets the default.
void AddMissing(Object& object, std::initializer_list<Flag> flags) {
    for (const auto& [type, isTrue] : flags) {
        if (object.Get(type).empty())
            object.SetFlag(type, isTrue);
    }
}

void CompletePublicKey(Object& key) {
    const bool isRsa = key.Number(CKA_KEY_TYPE) == CKK_RSA;
    AddMissing(key, {{CKA_ENCRYPT, isRsa},
                     {CKA_VERIFY, true},
                     {CKA_VERIFY_RECOVER, false},
                     {CKA_WRAP, false},
                     {CKA_DERIVE, false}});
    // Only for a key that comes with its value: a modulus of 256 bytes gives 2048 bits. Before a
    // generation the number has to be there already.
    if (key.Number(CKA_MODULUS_BITS) == 0 && !key.Get(CKA_MODULUS).empty())
        key.SetNumber(CKA_MODULUS_BITS, key.Get(CKA_MODULUS).size() * 8);
}

void CompletePrivateKey(Object& key) {
    const bool isRsa = key.Number(CKA_KEY_TYPE) == CKK_RSA;
    AddMissing(key, {{CKA_PRIVATE, true},
                     {CKA_SENSITIVE, true},
                     {CKA_EXTRACTABLE, false},
                     {CKA_ALWAYS_SENSITIVE, false},
                     {CKA_NEVER_EXTRACTABLE, false},
                     {CKA_DECRYPT, isRsa},
                     {CKA_SIGN, true},
                     {CKA_SIGN_RECOVER, false},
                     {CKA_UNWRAP, false},
                     {CKA_DERIVE, !isRsa},
                     {CKA_ALWAYS_AUTHENTICATE, false}});
    // A key without a value waits for its generation.
    if (!key.Get(isRsa ? CKA_PRIVATE_EXPONENT : CKA_VALUE).empty())
        CheckPrivateKey(key);
}

// The three objects share id and label, by which clients put them together.
void AddIdentity(Card& card, const std::string& id, const std::string& label,
                 CK_MECHANISM_TYPE generation, Object publicKey) {
    Object privateKey, certificate;
    publicKey.SetNumber(CKA_CLASS, CKO_PUBLIC_KEY);
    privateKey.SetNumber(CKA_CLASS, CKO_PRIVATE_KEY);
    certificate.SetNumber(CKA_CLASS, CKO_CERTIFICATE);
    privateKey.SetNumber(CKA_KEY_TYPE, publicKey.Number(CKA_KEY_TYPE));
    // GenerateKeyPair derives more flags from CKA_SENSITIVE and CKA_EXTRACTABLE, so the defaults
    // must be in place first. The certificate can only follow when the private key has its value.
    publicKey.Complete();
    privateKey.Complete();
    GenerateKeyPair({generation, nullptr, 0}, publicKey, privateKey);
    certificate.attributes[CKA_VALUE] = MakeCertificate(privateKey, label);
    certificate.Complete();
    for (Object* object : {&privateKey, &publicKey, &certificate}) {
        object->attributes[CKA_ID] = id;
        object->attributes[CKA_LABEL] = label;
        card.Add(std::move(*object));
    }
}

} // namespace

std::string_view Object::Get(CK_ATTRIBUTE_TYPE type) const {
    const auto found = attributes.find(type);
    return found != attributes.end() ? std::string_view(found->second) : std::string_view();
}

CK_ULONG Object::Number(CK_ATTRIBUTE_TYPE type) const {
    const std::string_view value = Get(type);
    // A value of another size gives 0, which is also CKO_DATA and CKK_RSA: a key without a type
    // counts as RSA.
    CK_ULONG number = 0;
    if (value.size() == sizeof number)
        std::memcpy(&number, value.data(), sizeof number);
    return number;
}

bool Object::IsTrue(CK_ATTRIBUTE_TYPE type) const {
    return Get(type) == "\1";
}

void Object::SetNumber(CK_ATTRIBUTE_TYPE type, CK_ULONG number) {
    attributes[type].assign(reinterpret_cast<const char*>(&number), sizeof number);
}

void Object::SetFlag(CK_ATTRIBUTE_TYPE type, bool isTrue) {
    attributes[type].assign(1, isTrue ? '\1' : '\0');
}

bool Object::IsSecret(CK_ATTRIBUTE_TYPE type) const {
    // The range takes in the private exponent, the primes, their exponents and the coefficient.
    // Modulus and public exponent lie below it and stay readable.
    const bool isValue =
        type == CKA_VALUE || (type >= CKA_PRIVATE_EXPONENT && type <= CKA_COEFFICIENT);
    return isValue && Number(CKA_CLASS) == CKO_PRIVATE_KEY &&
           (IsTrue(CKA_SENSITIVE) || !IsTrue(CKA_EXTRACTABLE));
}

void Object::Complete() {
    // Number would give 0 for a missing class, and that is CKO_DATA.
    Require(attributes.count(CKA_CLASS) != 0, CKR_TEMPLATE_INCOMPLETE);
    switch (Number(CKA_CLASS)) {
    case CKO_DATA:
        break;
    case CKO_CERTIFICATE:
        AddCertificateParts(*this);
        break;
    case CKO_PUBLIC_KEY:
        CompletePublicKey(*this);
        break;
    case CKO_PRIVATE_KEY:
        CompletePrivateKey(*this);
        break;
    default:
        throw Failure{CKR_FUNCTION_NOT_SUPPORTED};
    }
    // Comes last, so that a private key already has its CKA_PRIVATE set to true and keeps it.
    AddMissing(*this, {{CKA_TOKEN, true}, {CKA_PRIVATE, false}, {CKA_MODIFIABLE, true}});
}

// From three tries, wrong PINs answer incorrect, incorrect, locked. After that even the right one
// is refused, as the count is looked at before the value.
CK_RV Pin::Verify(const std::string& given) {
    if (value.empty())
        return CKR_USER_PIN_NOT_INITIALIZED;
    if (triesLeft == 0)
        return CKR_PIN_LOCKED;
    if (given == value) {
        triesLeft = kMaxTries;
        return CKR_OK;
    }
    return --triesLeft == 0 ? CKR_PIN_LOCKED : CKR_PIN_INCORRECT;
}

// Length is counted in bytes. The new PIN also starts with all its tries, so setting one unlocks
// it.
void Pin::Set(const std::string& newValue) {
    Require(newValue.size() >= kMinLength && newValue.size() <= kMaxLength, CKR_PIN_LEN_RANGE);
    *this = {newValue};
}

Card Card::New() {
    Card card;
    card.label = "Test card";
    card.userPin.value = test::TestModule::kPin;
    card.soPin.value = test::TestModule::kSoPin;

    Object rsa, ec;
    rsa.SetNumber(CKA_KEY_TYPE, CKK_RSA);
    rsa.SetNumber(CKA_MODULUS_BITS, 2048);
    ec.SetNumber(CKA_KEY_TYPE, CKK_EC);
    ec.attributes[CKA_EC_PARAMS] = std::string(kP256);
    AddIdentity(card, "\1", "RSA key", CKM_RSA_PKCS_KEY_PAIR_GEN, rsa);
    AddIdentity(card, "\2", "EC key", CKM_EC_KEY_PAIR_GEN, ec);
    return card;
}

CK_OBJECT_HANDLE Card::Add(Object object) {
    // Counts up first, so handles start at 1 and 0 stays the invalid one.
    objects[++lastHandle] = std::move(object);
    ++objectChanges;
    return lastHandle;
}

} // namespace testtoken
