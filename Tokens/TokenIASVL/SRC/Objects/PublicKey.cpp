#include "TokenIASVL/SRC/Objects/PublicKey.h"

#include "TokenIASVL/SRC/Errors/CkException.h"
#include "TokenIASVL/SRC/Objects/KeyAttributes.h"

#include <algorithm>
#include <utility>

namespace TokenIAS {

namespace {

using VC::ByteVector;

// Each usage with its attribute, and how the card's object tells and takes it.
constexpr struct Usage {
    CK_ATTRIBUTE_TYPE type;
    CK_FLAGS flag;
    bool (IAS::IPublicKey::*get)() const;
    void (IAS::IPublicKey::*set)(bool);
} kUsages[] = {
    {CKA_ENCRYPT, CKF_ENCRYPT, &IAS::IPublicKey::encrypt, &IAS::IPublicKey::encrypt},
    {CKA_VERIFY, CKF_VERIFY, &IAS::IPublicKey::verify, &IAS::IPublicKey::verify},
    {CKA_VERIFY_RECOVER, CKF_VERIFY_RECOVER, &IAS::IPublicKey::verifyRecover,
     &IAS::IPublicKey::verifyRecover},
    {CKA_WRAP, CKF_WRAP, &IAS::IPublicKey::wrap, &IAS::IPublicKey::wrap},
};

const Usage* FindUsage(CK_ATTRIBUTE_TYPE type) {
    const auto* const found = std::find_if(std::begin(kUsages), std::end(kUsages),
                                           [&](const Usage& usage) { return usage.type == type; });
    return found != std::end(kUsages) ? found : nullptr;
}

ByteVector AllowedMechanisms(const IAS::IPublicKey& key) {
    CK_FLAGS flags = key.derive() ? CKF_DERIVE : 0;
    for (const Usage& usage : kUsages)
        flags |= (key.*usage.get)() ? usage.flag : 0;
    const IAS::AsymKeyType kind = KindOf(key);
    std::set<CK_MECHANISM_TYPE> mechanisms;
    for (const CryptOperation& row : CryptOperMap)
        if (row.keyType == kind && (row.publicKeyFlags & flags) != 0)
            mechanisms.insert(row.mechanism);
    return ListOf(mechanisms);
}

template <typename Key>
const Key& As(const IAS::IPublicKey& key) {
    const auto* const typed = dynamic_cast<const Key*>(&key);
    Check(typed != nullptr, CKR_ATTRIBUTE_TYPE_INVALID);
    return *typed;
}

template <typename Key>
Key& As(IAS::IPublicKey& key) {
    return const_cast<Key&>(As<Key>(const_cast<const IAS::IPublicKey&>(key)));
}

// ---- New keys ----

void CheckUsage(const NewKey& key) {
    Check((key.usage & ~PublicKeyFlagsOf(*key.kind)) == 0, CKR_ATTRIBUTE_VALUE_INVALID);
    for (const CK_MECHANISM_TYPE mechanism : key.allowedMechanisms) {
        const auto row =
            std::find_if(CryptOperMap.begin(), CryptOperMap.end(),
                         [&](const CryptOperation& each) { return each.mechanism == mechanism; });
        Check(row != CryptOperMap.end(), CKR_ATTRIBUTE_VALUE_INVALID);
        Check(row->keyType == *key.kind && (row->publicKeyFlags & key.usage) != 0,
              CKR_TEMPLATE_INCONSISTENT);
    }
}

// The pair that the card is to make.
KeyGenParameters RsaGeneration(int bits, const std::optional<ByteVector>& publicExponent) {
    Check(bits != 0, CKR_TEMPLATE_INCOMPLETE);
    Check(CObject::validRsaKeySize(bits), CKR_ATTRIBUTE_VALUE_INVALID);
    Check(publicExponent && !publicExponent->empty(), CKR_TEMPLATE_INCOMPLETE);
    KeyGenParameters generation;
    generation.modulusBits = bits;
    generation.publicExponent = *publicExponent;
    return generation;
}

KeyGenParameters EcGeneration(const std::string& curve) {
    FieldSizeOf(curve);
    KeyGenParameters generation;
    generation.keyType = IAS::EcKeyType;
    generation.curve = curve;
    return generation;
}

int KeySizeFrom(const CK_ATTRIBUTE& attribute) {
    const CK_ULONG bits = AsULong(attribute);
    Check(bits <= 0xFFFF && CObject::validRsaKeySize(static_cast<int>(bits)),
          CKR_ATTRIBUTE_VALUE_INVALID);
    return static_cast<int>(bits);
}

} // namespace

CPublicKey::CPublicKey(const std::shared_ptr<ObjectSlot>& slot,
                       std::shared_ptr<IAS::IPublicKey> key)
    : CObject(slot, key), m_key(std::move(key)) {}

CK_KEY_TYPE CPublicKey::keyType() const {
    return KeyTypeOf(*m_key);
}

std::vector<CK_ATTRIBUTE_TYPE> CPublicKey::types() const {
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
                                            CKA_ENCRYPT,
                                            CKA_VERIFY,
                                            CKA_VERIFY_RECOVER,
                                            CKA_WRAP,
                                            CKA_KEY_GEN_MECHANISM,
                                            CKA_ALLOWED_MECHANISMS,
                                            CKA_TRUSTED,
                                            CKA_WRAP_TEMPLATE};
    if (keyType() == CKK_RSA)
        types.insert(types.end(), {CKA_MODULUS, CKA_MODULUS_BITS, CKA_PUBLIC_EXPONENT});
    else
        types.insert(types.end(), {CKA_EC_PARAMS, CKA_EC_POINT});
    return types;
}

void CPublicKey::Read(CAttribute& attribute) const {
    using Rsa = IAS::IPublicRsaKey;
    using Ec = IAS::IPublicEcKey;
    if (ReadKeyAttribute(*m_key, attribute))
        return;
    if (const Usage* const usage = FindUsage(attribute.type()))
        return attribute.setBool((*m_key.*usage->get)());
    switch (attribute.type()) {
    case CKA_ALLOWED_MECHANISMS:
        return attribute.setBytes(AllowedMechanisms(*m_key));
    case CKA_TRUSTED:
        return attribute.setBool(false);
    case CKA_WRAP_TEMPLATE:
        return attribute.setVoid();
    case CKA_MODULUS:
        return attribute.setBytes(As<Rsa>(*m_key).value().modulus);
    case CKA_PUBLIC_EXPONENT:
        return attribute.setBytes(As<Rsa>(*m_key).value().publicExponent);
    case CKA_MODULUS_BITS:
        return attribute.setULong(static_cast<CK_ULONG>(As<Rsa>(*m_key).keySizeBits()));
    case CKA_EC_PARAMS:
        return attribute.setBytes(CurveParameters(As<Ec>(*m_key).curve()));
    case CKA_EC_POINT:
        return attribute.setBytes(WrappedPointOf(As<Ec>(*m_key).value()));
    default:
        throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
    }
}

// ---- Changes ----

bool CPublicKey::Value::Take(const CK_ATTRIBUTE& attribute) {
    switch (attribute.type) {
    case CKA_MODULUS:
        modulus = WithoutLeadingZeros(attribute);
        return true;
    case CKA_PUBLIC_EXPONENT:
        publicExponent = WithoutLeadingZeros(attribute);
        return true;
    case CKA_EC_PARAMS:
        curve = CurveOf(attribute);
        return true;
    case CKA_EC_POINT:
        point = AsBytes(attribute);
        return true;
    default:
        return false;
    }
}

void CPublicKey::Stage(const CK_ATTRIBUTE& attribute) {
    if (StageKeyAttribute(*m_key, attribute) || m_value.Take(attribute))
        return;
    if (const Usage* const usage = FindUsage(attribute.type))
        return (*m_key.*usage->set)(AsBool(attribute));
    switch (attribute.type) {
    case CKA_MODULUS_BITS:
    case CKA_TRUSTED:
    case CKA_WRAP_TEMPLATE:
        throw CkException(CKR_ATTRIBUTE_READ_ONLY);
    default:
        throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
    }
}

void CPublicKey::FinishStaging() {
    if (m_value.modulus || m_value.publicExponent) {
        auto& rsa = As<IAS::IPublicRsaKey>(*m_key);
        Check(m_value.modulus && m_value.publicExponent, CKR_TEMPLATE_INCONSISTENT);
        const IAS::RsaPublicKeyBlob key{*m_value.modulus, *m_value.publicExponent};
        Check(key.publicKeySet(), CKR_ATTRIBUTE_VALUE_INVALID);
        rsa.value(key);
    }
    if (m_value.curve || m_value.point) {
        auto& ec = As<IAS::IPublicEcKey>(*m_key);
        Check(m_value.curve && m_value.point, CKR_TEMPLATE_INCONSISTENT);
        ec.value(KeyOf(*m_value.curve, *m_value.point));
    }
    if (m_isFixedByValue && (m_value.modulus || m_value.point))
        m_key->modifiable(false);
}

// ---- Creation ----

CPublicKey::CPublicKey(const std::shared_ptr<ObjectSlot>& slot, const CK_ATTRIBUTE* attributes,
                       CK_ULONG count)
    : CObject(slot) {
    NewObject common;
    NewKey key;
    Value value;
    int bits = 0;
    for (const CK_ATTRIBUTE& attribute : Template(attributes, count)) {
        if (TakeCommon(attribute, CKO_PUBLIC_KEY, common) || key.Take(attribute) ||
            value.Take(attribute))
            continue;
        if (const Usage* const usage = FindUsage(attribute.type)) {
            key.TakeUsage(usage->flag, attribute);
            continue;
        }
        switch (attribute.type) {
        case CKA_MODULUS_BITS:
            bits = KeySizeFrom(attribute);
            break;
        case CKA_LOCAL:
            break;
        case CKA_TRUSTED:
            Check(!AsBool(attribute), CKR_ATTRIBUTE_VALUE_INVALID);
            break;
        case CKA_WRAP_TEMPLATE:
            Check(attribute.ulValueLen == 0, CKR_ATTRIBUTE_READ_ONLY);
            break;
        default:
            throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
        }
    }
    Check(key.kind.has_value(), CKR_TEMPLATE_INCOMPLETE);

    IAS::RsaPublicKeyBlob rsaKey;
    IAS::EcPublicKeyBlob ecKey;
    if (*key.kind == IAS::RsaKeyType) {
        Check(!value.curve && !value.point, CKR_TEMPLATE_INCONSISTENT);
        key.AddUsage(CKF_VERIFY);
        if (value.modulus) {
            Check(validRsaKeySize(value.modulus->size() * 8), CKR_ATTRIBUTE_VALUE_INVALID);
            Check(value.publicExponent && !value.publicExponent->empty(), CKR_TEMPLATE_INCOMPLETE);
            Check(bits == 0, CKR_TEMPLATE_INCONSISTENT);
            rsaKey = {*value.modulus, *value.publicExponent};
        } else {
            m_generation = RsaGeneration(bits, value.publicExponent);
        }
    } else {
        Check(!value.modulus && !value.publicExponent, CKR_TEMPLATE_INCONSISTENT);
        Check(value.curve.has_value(), CKR_TEMPLATE_INCOMPLETE);
        if (key.usage == 0) // the other usage, derivation, is seldom meant without a word
            key.AddUsage(CKF_VERIFY);
        if (value.point && !value.point->empty())
            ecKey = KeyOf(*value.curve, *value.point);
        else
            m_generation = EcGeneration(*value.curve);
    }
    CheckUsage(key);
    m_isFixedByValue = m_generation && !common.isModifiable;
    common.isModifiable |= m_isFixedByValue;

    m_key = Create(
        common,
        [&](IAS::ICard& card, int cia) {
            return card.createPublicKey(cia, IAS::PROT_FREE, UpdateClassOf(common, card, cia),
                                        *key.kind);
        },
        [&](IAS::IPublicKey& object) {
            key.Set(object, m_generation.has_value());
            for (const Usage& usage : kUsages)
                (object.*usage.set)((key.usage & usage.flag) != 0);
            if (*key.kind == IAS::RsaKeyType) {
                auto& rsa = As<IAS::IPublicRsaKey>(object);
                m_generation ? rsa.value(m_generation->modulusBits) : rsa.value(rsaKey);
            } else {
                auto& ec = As<IAS::IPublicEcKey>(object);
                m_generation ? ec.value(m_generation->curve) : ec.value(ecKey);
            }
        });
}

} // namespace TokenIAS
