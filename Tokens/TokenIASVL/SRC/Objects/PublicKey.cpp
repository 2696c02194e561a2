/*
 * Presents a public key of the card as a PKCS#11 object, and creates one from a template.
 * NewPublicKey decides in Complete whether the template holds the key itself or describes a pair
 * that the card is to make. In the second case the object starts with a size or a curve alone, and
 * m_generation keeps the parameters of the pair. The numbers can then arrive through Stage, which
 * gathers them in m_value, and FinishStaging writes them together.
 */
#include "TokenIASVL/SRC/Objects/PublicKey.h"

#include "CoreLib/ByteVectorUtils.h"
#include "TokenIASVL/SRC/Errors/CkException.h"
#include "TokenIASVL/SRC/Objects/KeyAttributes.h"

#include <algorithm>
#include <utility>

namespace TokenIAS {

namespace {

using VC::ByteVector;

using Usage = KeyUsage<IAS::IPublicKey>;
// Works as the table of the private key does. Derivation has no row, so code that needs all usages
// has to ask for it separately, as AllowedMechanisms does.
constexpr Usage kUsages[] = {
    {CKA_ENCRYPT, CKF_ENCRYPT, &IAS::IPublicKey::encrypt, &IAS::IPublicKey::encrypt},
    {CKA_VERIFY, CKF_VERIFY, &IAS::IPublicKey::verify, &IAS::IPublicKey::verify},
    {CKA_VERIFY_RECOVER, CKF_VERIFY_RECOVER, &IAS::IPublicKey::verifyRecover,
     &IAS::IPublicKey::verifyRecover},
    {CKA_WRAP, CKF_WRAP, &IAS::IPublicKey::wrap, &IAS::IPublicKey::wrap},
};

// Worked out from the usage flags, where the private key asks the card for its operations. A
// mechanism of the key's kind counts as soon as it shares one flag with the key: with CKF_VERIFY
// alone, each row of that kind that has this flag is in.
ByteVector AllowedMechanisms(const IAS::IPublicKey& key) {
    CK_FLAGS flags = key.derive() ? CKF_DERIVE : 0;
    for (const Usage& usage : kUsages)
        flags |= (key.*usage.get)() ? usage.flag : 0;
    const IAS::AsymKeyType kind = KindOf(key);
    std::set<CK_MECHANISM_TYPE> mechanisms;
    for (const MechanismRow& row : CryptOperMap)
        if (row.keyType == kind && (row.publicKeyFlags & flags) != 0)
            mechanisms.insert(row.mechanism);
    return ListOf(mechanisms);
}

} // namespace

CPublicKey::CPublicKey(const std::shared_ptr<ObjectSlot>& slot,
                       std::shared_ptr<IAS::IPublicKey> key)
    : CObject(slot, key), m_key(std::move(key)) {}

std::vector<CK_ATTRIBUTE_TYPE> CPublicKey::OwnTypes() const {
    std::vector<CK_ATTRIBUTE_TYPE> types = {CKA_KEY_TYPE,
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
    // Only an RSA key has a size attribute of its own; for an EC key the curve says it.
    if (KindOf(*m_key) == IAS::RsaKeyType)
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
    if (const Usage* const usage = FindUsage(kUsages, attribute.type()))
        return attribute.setBool((*m_key.*usage->get)());
    switch (attribute.type()) {
    case CKA_ALLOWED_MECHANISMS:
        return attribute.setBytes(AllowedMechanisms(*m_key));
    case CKA_TRUSTED:
        return attribute.setBool(false);
    case CKA_WRAP_TEMPLATE:
        return attribute.setVoid();
    case CKA_MODULUS:
        return attribute.setBytes(Told(As<Rsa>(*m_key).value()).modulus);
    case CKA_PUBLIC_EXPONENT:
        return attribute.setBytes(Told(As<Rsa>(*m_key).value()).publicExponent);
    case CKA_MODULUS_BITS:
        return attribute.setULong(static_cast<CK_ULONG>(As<Rsa>(*m_key).keySizeBits()));
    case CKA_EC_PARAMS:
        return attribute.setBytes(CurveParameters(As<Ec>(*m_key).curve()));
    case CKA_EC_POINT:
        return attribute.setBytes(WrappedPointOf(Told(As<Ec>(*m_key).value())));
    default:
        throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
    }
}

// While the card makes the pair there are only names.
CObject::Identity CPublicKey::ReadIdentity() const {
    Identity numbers = PublicNumbersOf<IAS::IPublicRsaKey, IAS::IPublicEcKey>(*m_key);
    // Until the pair is made, all numbers are empty and would be the same for any two waiting
    // keys, so label and ID take their place. One number that is not empty is enough to count as
    // made, and from then on the identity is a different one.
    const bool isMade = std::any_of(numbers.begin(), numbers.end(),
                                    [](const ByteVector& number) { return !number.empty(); });
    return isMade ? numbers : Identity{VC::AsByteVector(m_key->label()), m_key->iD()};
}

// ---- Changes ----

bool PublicKeyValue::Take(const CK_ATTRIBUTE& attribute) {
    // Shared by Stage and NewPublicKey::Take. False means that the attribute is not part of the
    // value and the caller has to go on looking. Whether the parts fit together is left to the
    // caller, since they come one at a time.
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
        // Kept as it came, because it takes the curve to read it, and that may come later. KeyOf
        // gets both.
        point = AsBytes(attribute);
        return true;
    default:
        return false;
    }
}

void CPublicKey::Stage(const CK_ATTRIBUTE& attribute) {
    // Parts of the value are only gathered here and reach the key in FinishStaging, so modulus and
    // exponent may come in either order.
    if (StageKeyAttribute(*m_key, attribute) || m_value.Take(attribute))
        return;
    if (const Usage* const usage = FindUsage(kUsages, attribute.type))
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
    // One part is enough to show that a new value is meant, and then the other has to be there
    // too: a modulus without an exponent gives CKR_TEMPLATE_INCONSISTENT and leaves the value on
    // the key as it was.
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
    // Makes good what the constructor put off: the key had to stay modifiable until its numbers
    // were in. It has to come after the values are set.
    if (m_isFixedByValue && (m_value.modulus || m_value.point))
        m_key->modifiable(false);
}

// ---- Creation ----

namespace {

// Needs the final usage, so it runs after CompleteRsa or CompleteEc has added to it. A mechanism
// that is not in the table gives CKR_ATTRIBUTE_VALUE_INVALID; one whose row is for the other kind,
// or shares no flag with the usage, gives CKR_TEMPLATE_INCONSISTENT.
void CheckUsage(const NewKey& key) {
    Check((key.usage & ~PublicKeyFlagsOf(*key.kind)) == 0, CKR_ATTRIBUTE_VALUE_INVALID);
    for (const CK_MECHANISM_TYPE mechanism : key.allowedMechanisms) {
        const auto row =
            std::find_if(CryptOperMap.begin(), CryptOperMap.end(),
                         [&](const MechanismRow& each) { return each.mechanism == mechanism; });
        Check(row != CryptOperMap.end(), CKR_ATTRIBUTE_VALUE_INVALID);
        Check(row->keyType == *key.kind && (row->publicKeyFlags & key.usage) != 0,
              CKR_TEMPLATE_INCONSISTENT);
    }
}

// The pair that the card is to make.
KeyGenParameters RsaGeneration(int bits, const std::optional<ByteVector>& publicExponent) {
    // Zero means that the template had no CKA_MODULUS_BITS. Without a modulus, both size and
    // exponent must be given.
    Check(bits != 0, CKR_TEMPLATE_INCOMPLETE);
    Check(publicExponent && !publicExponent->empty(), CKR_TEMPLATE_INCOMPLETE);
    KeyGenParameters generation;
    generation.modulusBits = bits;
    generation.publicExponent = *publicExponent;
    return generation;
}

KeyGenParameters EcGeneration(const std::string& curve) {
    FieldSizeOf(curve); // throws for an unknown one
    KeyGenParameters generation;
    generation.keyType = IAS::EcKeyType;
    generation.curve = curve;
    return generation;
}

int KeySizeFrom(const CK_ATTRIBUTE& attribute) {
    const CK_ULONG bits = AsULong(attribute);
    // The bound comes before the cast, which could cut a large number down to a valid one: where
    // CK_ULONG has 64 bits, 0x100000800 would turn into 2048.
    Check(bits <= 0xFFFF && CObject::validRsaKeySize(static_cast<int>(bits)),
          CKR_ATTRIBUTE_VALUE_INVALID);
    return static_cast<int>(bits);
}

// What the template of a new public key says.
class NewPublicKey : private NewKey {
public:
    void Take(const CK_ATTRIBUTE& attribute);
    // After the last attribute: checks them together, and adds what follows from them.
    void Complete();

    // Valid after Complete, which refuses a template without a kind.
    IAS::AsymKeyType Kind() const { return *kind; }
    // Of the pair that the card is to make, for a template without the key itself.
    const std::optional<KeyGenParameters>& Generation() const { return m_generation; }
    void Set(IAS::IPublicKey& object) const;

private:
    void CompleteRsa();
    void CompleteEc();

    PublicKeyValue m_value;
    // 0 stands for a template that did not say, and CompleteRsa relies on that in both of its
    // branches.
    int m_bits = 0;
    IAS::RsaPublicKeyBlob m_rsa;
    IAS::EcPublicKeyBlob m_ec;
    // Holds a value exactly when Complete found no key in the template; m_rsa and m_ec then stay
    // empty.
    std::optional<KeyGenParameters> m_generation;
};

void NewPublicKey::Take(const CK_ATTRIBUTE& attribute) {
    if (NewKey::Take(attribute) || m_value.Take(attribute))
        return;
    if (const Usage* const found = FindUsage(kUsages, attribute.type))
        return TakeUsage(found->flag, attribute);
    switch (attribute.type) {
    case CKA_MODULUS_BITS:
        m_bits = KeySizeFrom(attribute);
        break;
    case CKA_LOCAL:
        // The value is not kept. What NewKey::Set is told about the origin of the key comes from
        // m_generation.
        break;
    case CKA_TRUSTED:
        // A template may say that the key is not trusted, which is also what Read answers, but
        // cannot claim the opposite.
        Check(!AsBool(attribute), CKR_ATTRIBUTE_VALUE_INVALID);
        break;
    case CKA_WRAP_TEMPLATE:
        Check(attribute.ulValueLen == 0, CKR_ATTRIBUTE_READ_ONLY);
        break;
    default:
        throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
    }
}

void NewPublicKey::Complete() {
    Check(kind.has_value(), CKR_TEMPLATE_INCOMPLETE);
    *kind == IAS::RsaKeyType ? CompleteRsa() : CompleteEc();
    // After the branch for the kind, because that may still add CKF_VERIFY to the usage.
    CheckUsage(*this);
}

void NewPublicKey::CompleteRsa() {
    Check(!m_value.curve && !m_value.point, CKR_TEMPLATE_INCONSISTENT);
    AddUsage(CKF_VERIFY);
    // The modulus decides: without one the card is to make the pair. An exponent alone is
    // therefore no error, but an input for the generation.
    if (!m_value.modulus) {
        m_generation = RsaGeneration(m_bits, m_value.publicExponent);
        return;
    }
    Check(CObject::validRsaKeySize(m_value.modulus->size() * 8), CKR_ATTRIBUTE_VALUE_INVALID);
    Check(m_value.publicExponent && !m_value.publicExponent->empty(), CKR_TEMPLATE_INCOMPLETE);
    // The size follows from the modulus, 256 bytes being 2048 bits, so a template that gives it as
    // well is refused, even when the two agree.
    Check(m_bits == 0, CKR_TEMPLATE_INCONSISTENT);
    m_rsa = {*m_value.modulus, *m_value.publicExponent};
}

void NewPublicKey::CompleteEc() {
    Check(!m_value.modulus && !m_value.publicExponent, CKR_TEMPLATE_INCONSISTENT);
    Check(m_value.curve.has_value(), CKR_TEMPLATE_INCOMPLETE);
    if (usage == 0) // the other usage, derivation, is seldom meant without a word
        AddUsage(CKF_VERIFY);
    // An empty point counts as none, and the card makes the pair. The curve is needed either way
    // and was checked above.
    if (m_value.point && !m_value.point->empty())
        m_ec = KeyOf(*m_value.curve, *m_value.point);
    else
        m_generation = EcGeneration(*m_value.curve);
}

// Relies on Complete. The value is set last, after the attributes and usages.
void NewPublicKey::Set(IAS::IPublicKey& object) const {
    NewKey::Set(object, m_generation.has_value());
    for (const Usage& each : kUsages)
        (object.*each.set)((usage & each.flag) != 0);
    if (*kind == IAS::RsaKeyType) {
        auto& rsa = As<IAS::IPublicRsaKey>(object);
        // For a pair still to be made, the object gets its size alone, and the modulus has to
        // follow later; the other overload writes the finished key.
        m_generation ? rsa.value(m_generation->modulusBits) : rsa.value(m_rsa);
    } else {
        auto& ec = As<IAS::IPublicEcKey>(object);
        m_generation ? ec.value(m_generation->curve) : ec.value(m_ec);
    }
}

} // namespace

CPublicKey::CPublicKey(const std::shared_ptr<ObjectSlot>& slot, const CK_ATTRIBUTE* attributes,
                       CK_ULONG count)
    : CObject(slot) {
    NewObject common;
    NewPublicKey key;
    for (const CK_ATTRIBUTE& attribute : Template(attributes, count))
        if (!TakeCommon(attribute, CKO_PUBLIC_KEY, common))
            key.Take(attribute);
    key.Complete();
    m_generation = key.Generation();
    // Take a template with CKA_MODIFIABLE false and no modulus or point: this becomes true, the
    // object is created modifiable after all, and FinishStaging locks it once the numbers are in.
    // With the key in the template it stays false, and the object is created as asked.
    m_isFixedByValue = m_generation && !common.isModifiable;
    // Has to follow the line above, which reads the wish of the template, and come before Create,
    // which gets the changed value.
    common.isModifiable |= m_isFixedByValue;
    m_key = Create(
        common,
        [&](IAS::ICard& card, int cia) {
            // Where a private key has the class from ReadClassOf, a public key has PROT_FREE; only
            // changing it may take a PIN.
            return card.createPublicKey(cia, IAS::PROT_FREE, UpdateClassOf(common, card, cia),
                                        key.Kind());
        },
        [&](IAS::IPublicKey& object) { key.Set(object); });
}

} // namespace TokenIAS
