#include "TokenIASVL/SRC/Objects/PrivateKey.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CryptLib/EcCrypto.h"
#include "TokenIASVL/SRC/Errors/CkException.h"
#include "TokenIASVL/SRC/Objects/KeyAttributes.h"
#include "TokenIASVL/SRC/Objects/ProgramRules.h"
#include "TokenIASVL/SRC/UserAccess/SecurityHandler.h"

#include <algorithm>
#include <utility>

namespace TokenIAS {

namespace {

using VC::ByteVector;

constexpr int kUse = IAS::CCioAccessControlRule::Execute;

// Each usage with its attribute, and how the card's object tells and takes it.
constexpr struct Usage {
    CK_ATTRIBUTE_TYPE type;
    CK_FLAGS flag;
    bool (IAS::IPrivateKey::*get)() const;
    void (IAS::IPrivateKey::*set)(bool);
} kUsages[] = {
    {CKA_DECRYPT, CKF_DECRYPT, &IAS::IPrivateKey::decrypt, &IAS::IPrivateKey::decrypt},
    {CKA_SIGN, CKF_SIGN, &IAS::IPrivateKey::sign, &IAS::IPrivateKey::sign},
    {CKA_SIGN_RECOVER, CKF_SIGN_RECOVER, &IAS::IPrivateKey::signRecover,
     &IAS::IPrivateKey::signRecover},
    {CKA_UNWRAP, CKF_UNWRAP, &IAS::IPrivateKey::unwrap, &IAS::IPrivateKey::unwrap},
};

const Usage* FindUsage(CK_ATTRIBUTE_TYPE type) {
    const auto* const found = std::find_if(std::begin(kUsages), std::end(kUsages),
                                           [&](const Usage& usage) { return usage.type == type; });
    return found != std::end(kUsages) ? found : nullptr;
}

template <typename Key>
const Key& As(const IAS::IPrivateKey& key) {
    const auto* const typed = dynamic_cast<const Key*>(&key);
    Check(typed != nullptr, CKR_ATTRIBUTE_TYPE_INVALID);
    return *typed;
}

template <typename Key>
Key& As(IAS::IPrivateKey& key) {
    return const_cast<Key&>(As<Key>(const_cast<const IAS::IPrivateKey&>(key)));
}

ByteVector AllowedMechanisms(const IAS::IPrivateKey& key) {
    std::set<CK_MECHANISM_TYPE> mechanisms;
    for (const IAS::CryptoOperation operation : key.cryptoOperations())
        if (const CryptOperation* const row = FindOperation(operation))
            mechanisms.insert(row->mechanism);
    return ListOf(mechanisms);
}

// ---- New keys ----

std::set<IAS::CryptoOperation> OperationsOf(const NewKey& key) {
    std::set<IAS::CryptoOperation> operations;
    for (const CK_MECHANISM_TYPE mechanism : key.allowedMechanisms) {
        const auto row =
            std::find_if(CryptOperMap.begin(), CryptOperMap.end(), [&](const CryptOperation& each) {
                const bool isOtherKind = each.keyType != *key.kind;
                return each.mechanism == mechanism &&
                       (isOtherKind || (each.privateKeyFlags & key.usage) != 0);
            });
        Check(row != CryptOperMap.end(), CKR_ATTRIBUTE_VALUE_INVALID);
        Check(row->keyType == *key.kind, CKR_TEMPLATE_INCONSISTENT);
        operations.insert(row->operation);
    }
    return operations;
}

// The numbers of a key have a length of their own on the card.
void Pad(ByteVector& number, int length) {
    Check(number.size() <= length, CKR_ATTRIBUTE_VALUE_INVALID);
    ByteVector padded(static_cast<unsigned char>(0), length - number.size());
    padded += number;
    number = std::move(padded);
}

void CompleteRsa(IAS::RsaPrivateKeyBlob& key) {
    Check(key.publicKeySet(), CKR_TEMPLATE_INCOMPLETE);
    Check(CObject::validRsaKeySize(key.modulus.size() * 8), CKR_ATTRIBUTE_VALUE_INVALID);
    Check(key.privateKeySet(), CKR_TEMPLATE_INCOMPLETE);
    for (ByteVector* const number : {&key.dP, &key.dQ, &key.qInv})
        Pad(*number, key.modulus.size() / 2);
}

void CompleteEc(IAS::EcPrivateKeyBlob& key, const std::string& curve) {
    Check(!curve.empty() && key.privateKeySet(), CKR_TEMPLATE_INCOMPLETE);
    Pad(key.d, (FieldSizeOf(curve) + 7) / 8);
    OnCurve(curve, [&](VC::CEcCrypto& crypto) {
        crypto.SetPrivateKey(key.d, true);
        crypto.GetPublicKey(key.x, key.y);
    });
    key.curve = VC::AsByteVector(curve);
}

// Nobody could use a pair of which only the card knows the public half.
void TakePublicHalf(const IAS::IPrivateKey& key, KeyGenParameters& generation) {
    if (generation.keyType == IAS::RsaKeyType) {
        const IAS::RsaPublicKeyBlob made = As<IAS::IPrivateRsaKey>(key).value();
        Check(made.publicKeySet(), CKR_FUNCTION_FAILED);
        generation.modulus = made.modulus;
    } else {
        const IAS::EcPublicKeyBlob made = As<IAS::IPrivateEcKey>(key).value();
        Check(made.publicKeySet(), CKR_FUNCTION_FAILED);
        generation.point = PointOf(made);
    }
}

// A key that only signs takes the signature PIN, where the card has one.
IAS::ProtectionClass UseClassOf(bool isPrivate, CK_FLAGS usage) {
    if (!isPrivate)
        return IAS::PROT_FREE;
    const bool onlySigns = usage != 0 && (usage & ~(CKF_SIGN | CKF_SIGN_RECOVER)) == 0;
    return onlySigns ? IAS::kSignatureRole : IAS::kUserRole;
}

} // namespace

CPrivateKey::CPrivateKey(const std::shared_ptr<ObjectSlot>& slot,
                         std::shared_ptr<IAS::IPrivateKey> key)
    : CObject(slot, key), m_key(std::move(key)) {}

// ---- Attributes ----

CK_KEY_TYPE CPrivateKey::keyType() const {
    return KeyTypeOf(*m_key);
}

bool CPrivateKey::alwaysAuthenticate() const {
    return OnCard([&](ObjectSlot&) { return m_key->alwaysAuthenticate(); });
}

std::vector<CK_ATTRIBUTE_TYPE> CPrivateKey::types() const {
    std::vector<CK_ATTRIBUTE_TYPE> types = {CKA_CLASS,
                                            CKA_TOKEN,
                                            CKA_PRIVATE,
                                            CKA_MODIFIABLE,
                                            CKA_COPYABLE,
                                            CKA_DESTROYABLE,
                                            CKA_LABEL,
                                            CKA_KEY_TYPE,
                                            CKA_ID,
                                            CKA_START_DATE,
                                            CKA_END_DATE,
                                            CKA_DERIVE,
                                            CKA_LOCAL,
                                            CKA_SUBJECT,
                                            CKA_SENSITIVE,
                                            CKA_DECRYPT,
                                            CKA_SIGN,
                                            CKA_SIGN_RECOVER,
                                            CKA_UNWRAP,
                                            CKA_EXTRACTABLE,
                                            CKA_ALWAYS_SENSITIVE,
                                            CKA_NEVER_EXTRACTABLE,
                                            CKA_VC,
                                            CKA_KEY_GEN_MECHANISM,
                                            CKA_ALLOWED_MECHANISMS,
                                            CKA_WRAP_WITH_TRUSTED,
                                            CKA_UNWRAP_TEMPLATE,
                                            CKA_ALWAYS_AUTHENTICATE};
    if (keyType() == CKK_RSA)
        types.insert(types.end(), {CKA_MODULUS, CKA_PUBLIC_EXPONENT});
    else
        types.insert(types.end(), {CKA_EC_PARAMS, CKA_PUK_EC_POINT});
    return types;
}

void CPrivateKey::Read(CAttribute& attribute) const {
    using Rsa = IAS::IPrivateRsaKey;
    using Ec = IAS::IPrivateEcKey;
    if (ReadKeyAttribute(*m_key, attribute))
        return;
    if (const Usage* const usage = FindUsage(attribute.type()))
        return attribute.setBool((*m_key.*usage->get)());
    switch (attribute.type()) {
    case CKA_SENSITIVE:
        return attribute.setBool(m_key->sensitive());
    case CKA_EXTRACTABLE:
        return attribute.setBool(m_key->extractable());
    case CKA_ALWAYS_SENSITIVE:
        return attribute.setBool(m_key->alwaysSensitive());
    case CKA_NEVER_EXTRACTABLE:
        return attribute.setBool(m_key->neverExtractable());
    case CKA_ALLOWED_MECHANISMS:
        return attribute.setBytes(AllowedMechanisms(*m_key));
    case CKA_ALWAYS_AUTHENTICATE:
        return attribute.setBool(!LogsInForEachKeyItself() && m_key->alwaysAuthenticate());
    case CKA_VC:
        return attribute.setBool(m_key->alwaysAuthenticate());
    case CKA_WRAP_WITH_TRUSTED:
        return attribute.setBool(false);
    case CKA_UNWRAP_TEMPLATE:
        return attribute.setVoid();
    case CKA_VALUE:
    case CKA_PRIVATE_EXPONENT:
    case CKA_PRIME_1:
    case CKA_PRIME_2:
    case CKA_EXPONENT_1:
    case CKA_EXPONENT_2:
    case CKA_COEFFICIENT:
        throw CkException(CKR_ATTRIBUTE_SENSITIVE);
    case CKA_MODULUS:
        return attribute.setBytes(As<Rsa>(*m_key).value().modulus);
    case CKA_PUBLIC_EXPONENT:
        return attribute.setBytes(As<Rsa>(*m_key).value().publicExponent);
    case CKA_EC_PARAMS:
        return attribute.setBytes(CurveParameters(As<Ec>(*m_key).curve()));
    case CKA_PUK_EC_POINT:
        return attribute.setBytes(PointOf(As<Ec>(*m_key).value()));
    default:
        throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
    }
}

void CPrivateKey::Stage(const CK_ATTRIBUTE& attribute) {
    if (StageKeyAttribute(*m_key, attribute))
        return;
    if (const Usage* const usage = FindUsage(attribute.type))
        return (*m_key.*usage->set)(AsBool(attribute));
    const auto refuse = [&](CK_KEY_TYPE typeThatHasIt) {
        throw CkException(keyType() == typeThatHasIt ? CKR_ATTRIBUTE_READ_ONLY
                                                     : CKR_ATTRIBUTE_TYPE_INVALID);
    };
    switch (attribute.type) {
    case CKA_SENSITIVE:
        Check(AsBool(attribute), CKR_ATTRIBUTE_VALUE_INVALID);
        return m_key->sensitive(true);
    case CKA_EXTRACTABLE:
        Check(!AsBool(attribute), CKR_ATTRIBUTE_VALUE_INVALID);
        return m_key->extractable(false);
    case CKA_NEVER_EXTRACTABLE:
    case CKA_ALWAYS_SENSITIVE:
    case CKA_ALWAYS_AUTHENTICATE:
    case CKA_WRAP_WITH_TRUSTED:
    case CKA_UNWRAP_TEMPLATE:
    case CKA_VC:
        throw CkException(CKR_ATTRIBUTE_READ_ONLY);
    case CKA_MODULUS:
    case CKA_PUBLIC_EXPONENT:
    case CKA_PRIVATE_EXPONENT:
    case CKA_PRIME_1:
    case CKA_PRIME_2:
    case CKA_EXPONENT_1:
    case CKA_EXPONENT_2:
    case CKA_COEFFICIENT:
        return refuse(CKK_RSA);
    case CKA_VALUE:
    case CKA_EC_PARAMS:
        return refuse(CKK_EC);
    default:
        throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
    }
}

// ---- Creation ----

CPrivateKey::CPrivateKey(const std::shared_ptr<ObjectSlot>& slot, const CK_ATTRIBUTE* attributes,
                         CK_ULONG count, KeyGenParameters* generation)
    : CObject(slot) {
    NewObject common;
    common.isPrivate = true;
    NewKey key;
    if (generation != nullptr)
        key.kind = generation->keyType;
    IAS::RsaPrivateKeyBlob rsaKey;
    IAS::EcPrivateKeyBlob ecKey;
    std::string curve;
    std::optional<bool> alwaysAuthenticate;
    bool isNeverExtractable = false;
    for (const CK_ATTRIBUTE& attribute : Template(attributes, count)) {
        if (TakeCommon(attribute, CKO_PRIVATE_KEY, common) || key.Take(attribute))
            continue;
        if (const Usage* const usage = FindUsage(attribute.type)) {
            key.TakeUsage(usage->flag, attribute);
            continue;
        }
        switch (attribute.type) {
        case CKA_LOCAL:
            Check(AsBool(attribute) == (generation != nullptr), CKR_FUNCTION_FAILED);
            break;
        case CKA_SENSITIVE:
            Check(AsBool(attribute), CKR_ATTRIBUTE_VALUE_INVALID);
            break;
        case CKA_EXTRACTABLE:
        case CKA_WRAP_WITH_TRUSTED:
            Check(!AsBool(attribute), CKR_ATTRIBUTE_VALUE_INVALID);
            break;
        case CKA_ALWAYS_SENSITIVE:
            AsBool(attribute);
            break;
        case CKA_NEVER_EXTRACTABLE:
            isNeverExtractable = AsBool(attribute);
            break;
        case CKA_ALWAYS_AUTHENTICATE:
            alwaysAuthenticate = AsBool(attribute);
            break;
        case CKA_UNWRAP_TEMPLATE:
            Check(attribute.ulValueLen == 0, CKR_ATTRIBUTE_READ_ONLY);
            break;
        case CKA_MODULUS:
            rsaKey.modulus = WithoutLeadingZeros(attribute);
            break;
        case CKA_PUBLIC_EXPONENT:
            rsaKey.publicExponent = WithoutLeadingZeros(attribute);
            break;
        case CKA_PRIVATE_EXPONENT:
            break;
        case CKA_PRIME_1:
            rsaKey.p = WithoutLeadingZeros(attribute);
            break;
        case CKA_PRIME_2:
            rsaKey.q = WithoutLeadingZeros(attribute);
            break;
        case CKA_EXPONENT_1:
            rsaKey.dP = WithoutLeadingZeros(attribute);
            break;
        case CKA_EXPONENT_2:
            rsaKey.dQ = WithoutLeadingZeros(attribute);
            break;
        case CKA_COEFFICIENT:
            rsaKey.qInv = WithoutLeadingZeros(attribute);
            break;
        case CKA_VALUE:
            ecKey.d = WithoutLeadingZeros(attribute);
            break;
        case CKA_EC_PARAMS:
            curve = CurveOf(attribute);
            break;
        default:
            throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
        }
    }
    Check(key.kind.has_value(), CKR_TEMPLATE_INCOMPLETE);
    Check(generation == nullptr || generation->keyType == *key.kind, CKR_TEMPLATE_INCONSISTENT);

    const bool isRsa = *key.kind == IAS::RsaKeyType;
    key.AddUsage(isRsa ? CKF_DECRYPT | CKF_SIGN | CKF_UNWRAP : CKF_SIGN | CKF_DERIVE);
    if (generation != nullptr)
        Check(!rsaKey.publicKeySet() && !rsaKey.privateKeySet() && !ecKey.privateKeySet(),
              CKR_FUNCTION_FAILED);
    else
        isRsa ? CompleteRsa(rsaKey) : CompleteEc(ecKey, curve);
    Check((key.usage & ~PrivateKeyFlagsOf(*key.kind)) == 0, CKR_ATTRIBUTE_VALUE_INVALID);
    const std::set<IAS::CryptoOperation> operations = OperationsOf(key);

    m_key = Create(
        common,
        [&](IAS::ICard& card, int cia) {
            const IAS::ProtectionClass owner = common.isPrivate ? IAS::kUserRole : IAS::PROT_FREE;
            return card.createPrivateKey(cia, owner, owner, *key.kind);
        },
        [&](IAS::IPrivateKey& object) {
            object.protectionClass(kUse, UseClassOf(common.isPrivate, key.usage));
            key.Set(object, generation != nullptr);
            object.cryptoOperations(operations);
            object.sensitive(true);
            for (const Usage& usage : kUsages)
                (object.*usage.set)((key.usage & usage.flag) != 0);
            object.extractable(false);
            // Nobody knows what became of a key before it was imported.
            object.alwaysSensitive(generation != nullptr);
            object.neverExtractable(isNeverExtractable);
            if (alwaysAuthenticate)
                object.alwaysAuthenticate(*alwaysAuthenticate);
            if (isRsa) {
                auto& rsa = As<IAS::IPrivateRsaKey>(object);
                generation != nullptr
                    ? rsa.generateKeyPair(generation->modulusBits, generation->publicExponent)
                    : rsa.value(rsaKey);
            } else {
                auto& ec = As<IAS::IPrivateEcKey>(object);
                generation != nullptr ? ec.generateKeyPair(generation->curve) : ec.value(ecKey);
            }
        },
        [&](const IAS::IPrivateKey& object) {
            if (generation != nullptr)
                TakePublicHalf(object, *generation);
        });
}

// ---- Use ----

IAS::ProtectionClass CPrivateKey::usageProtection() const {
    return OnCard([&](ObjectSlot&) {
        const IAS::ProtectionClass protection = m_key->protectionClass(kUse);
        Check(protection == IAS::PROT_FREE || protection == IAS::kUserRole ||
                  protection >= IAS::kSignatureRole,
              CKR_FUNCTION_FAILED);
        return protection;
    });
}

void CPrivateKey::checkUsageAccess(IAS::CryptoOperation operation,
                                   const IAS::CryptoParameters* parameters) const {
    OnCard([&](ObjectSlot& slot) {
        const std::shared_ptr<IAS::ICard> card = slot.iasCard();
        usageProtection(); // throws for a key that nobody can use here
        Check(!CSecurityHandler::isExpired(*card, slot.ciaId(), m_key->securityCondition(kUse)),
              CKR_PIN_EXPIRED);
        Check(m_key->cryptoOperations().count(operation) != 0, CKR_MECHANISM_INVALID);
        Check(m_key->checkCryptoParams(operation, parameters), CKR_MECHANISM_PARAM_INVALID);
    });
}

ByteVector CPrivateKey::sign(IAS::CryptoOperation operation,
                             const IAS::CryptoParameters* parameters,
                             const ByteVector& data) const {
    return OnCard([&](ObjectSlot&) { return m_key->signature(operation, parameters, data); });
}

ByteVector CPrivateKey::signHash(IAS::CryptoOperation operation,
                                 const IAS::CryptoParameters* parameters,
                                 const VC::CDigest& digest) const {
    return OnCard([&](ObjectSlot&) { return m_key->signature(operation, parameters, digest); });
}

ByteVector CPrivateKey::decrypt(IAS::CryptoOperation operation,
                                const IAS::CryptoParameters* parameters,
                                const ByteVector& data) const {
    return OnCard([&](ObjectSlot&) { return m_key->decryption(operation, parameters, data); });
}

// ---- Sizes ----

int CPrivateKey::keySizeBits() const {
    if (m_keySizeBits <= 0)
        MeasureKey();
    return m_keySizeBits;
}

int CPrivateKey::signatureSizeBytes() const {
    if (m_signatureSizeBytes <= 0)
        MeasureKey();
    return m_signatureSizeBytes;
}

void CPrivateKey::MeasureKey() const {
    OnCard([&](ObjectSlot&) {
        if (const auto* const rsa = dynamic_cast<const IAS::IPrivateRsaKey*>(m_key.get())) {
            m_keySizeBits = rsa->keySizeBits();
            m_signatureSizeBytes = (m_keySizeBits + 7) / 8;
            return;
        }
        VC::CEcCrypto crypto;
        crypto.SetParameters(As<IAS::IPrivateEcKey>(*m_key).curve());
        m_keySizeBits = crypto.GetFieldSize();
        m_signatureSizeBytes = (crypto.GetOrderSize() + 7) / 8 * 2;
    });
}

} // namespace TokenIAS
