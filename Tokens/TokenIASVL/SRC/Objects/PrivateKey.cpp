/*
 * Presents a private key of the card as a PKCS#11 object and lets callers sign and decipher with
 * it. An object either wraps a key that is there already or is built from a template: a
 * NewPrivateKey takes the attributes one by one, Complete checks them together, and Create
 * receives callbacks that make the card's object, fill it and pass a generated public half back
 * through the KeyGenParameters. Read and Stage both try the shared key attributes first, then the
 * usage table, then a switch of their own. The key's sizes are measured on first demand and kept.
 */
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

// The access rule that decides whose PIN the use of a key takes. NewPrivateKey::Set writes the
// protection class under it, and usageProtection and checkUsageAccess look under the same one, so
// they have to stay in step.
constexpr int kUse = IAS::CCioAccessControlRule::Execute;

using Usage = KeyUsage<IAS::IPrivateKey>;
// Ties each usage attribute to its flag in a template and to the getter and setter of the card's
// key. The getter and the setter share a name and are told apart by their signatures. Read, Stage,
// Take and Set all go by this table, so a new usage needs a row here, and a place in OwnTypes to
// be listed.
constexpr Usage kUsages[] = {
    {CKA_DECRYPT, CKF_DECRYPT, &IAS::IPrivateKey::decrypt, &IAS::IPrivateKey::decrypt},
    {CKA_SIGN, CKF_SIGN, &IAS::IPrivateKey::sign, &IAS::IPrivateKey::sign},
    {CKA_SIGN_RECOVER, CKF_SIGN_RECOVER, &IAS::IPrivateKey::signRecover,
     &IAS::IPrivateKey::signRecover},
    {CKA_UNWRAP, CKF_UNWRAP, &IAS::IPrivateKey::unwrap, &IAS::IPrivateKey::unwrap},
};

// Derived from the operations that the card allows for the key. An operation without a row in the
// mechanism table is left out, and the set turns two operations with the same mechanism into one
// entry.
ByteVector AllowedMechanisms(const IAS::IPrivateKey& key) {
    std::set<CK_MECHANISM_TYPE> mechanisms;
    for (const IAS::CryptoOperation operation : key.cryptoOperations())
        if (const MechanismRow* const row = FindMechanism(operation))
            mechanisms.insert(row->mechanism);
    return ListOf(mechanisms);
}

} // namespace

// The base class is initialised before m_key, so it still gets the full pointer, and the move
// empties the parameter only afterwards.
CPrivateKey::CPrivateKey(const std::shared_ptr<ObjectSlot>& slot,
                         std::shared_ptr<IAS::IPrivateKey> key)
    : CObject(slot, key), m_key(std::move(key)) {}

// ---- Attributes ----

bool CPrivateKey::alwaysAuthenticate() const {
    return OnCard([&](ObjectSlot&) { return m_key->alwaysAuthenticate(); });
}

// The private numbers, such as CKA_VALUE and CKA_PRIME_1, are not listed here, though Read knows
// them and answers with CKR_ATTRIBUTE_SENSITIVE.
std::vector<CK_ATTRIBUTE_TYPE> CPrivateKey::OwnTypes() const {
    std::vector<CK_ATTRIBUTE_TYPE> types = {CKA_KEY_TYPE,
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
    // Goes by the kind because Read casts the key to its RSA or EC interface to answer these.
    if (KindOf(*m_key) == IAS::RsaKeyType)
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
    // The arrow binds first, then the star before m_key, then the member access: the getter from
    // the row is called on the card's key.
    if (const Usage* const usage = FindUsage(kUsages, attribute.type()))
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
        // Programs that log in for each key on their own are told false here, while CKA_VC below
        // still gives the card's answer. For a key that wants its PIN each time, Firefox reads
        // false and true, other programs true and true.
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
        // Refused before the card is asked, and without regard to the kind: CKA_PRIME_1 of an EC
        // key gets the same answer as that of an RSA key.
        throw CkException(CKR_ATTRIBUTE_SENSITIVE);
    case CKA_MODULUS:
        return attribute.setBytes(Told(As<Rsa>(*m_key).value()).modulus);
    case CKA_PUBLIC_EXPONENT:
        return attribute.setBytes(Told(As<Rsa>(*m_key).value()).publicExponent);
    case CKA_EC_PARAMS:
        return attribute.setBytes(CurveParameters(As<Ec>(*m_key).curve()));
    case CKA_PUK_EC_POINT:
        // The point as PointOf gives it, which is also the form that TakePublicHalf hands on. The
        // public key object answers CKA_EC_POINT through WrappedPointOf instead.
        return attribute.setBytes(PointOf(Told(As<Ec>(*m_key).value())));
    default:
        throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
    }
}

// Made of the public numbers, with the same helper that CPublicKey::ReadIdentity uses, so no
// private number is needed for it.
CObject::Identity CPrivateKey::ReadIdentity() const {
    return PublicNumbersOf<IAS::IPrivateRsaKey, IAS::IPrivateEcKey>(*m_key);
}

// Changes the card's key object attribute by attribute. What the shared code and the usage table
// do not take is either a step towards more protection or an error.
void CPrivateKey::Stage(const CK_ATTRIBUTE& attribute) {
    if (StageKeyAttribute(*m_key, attribute))
        return;
    if (const Usage* const usage = FindUsage(kUsages, attribute.type))
        return (*m_key.*usage->set)(AsBool(attribute));
    // Tells an attribute that the key has but nobody may change from one that its kind does not
    // have. CKA_PRIME_1 gives CKR_ATTRIBUTE_READ_ONLY for an RSA key and
    // CKR_ATTRIBUTE_TYPE_INVALID for an EC key.
    const auto refuse = [&](IAS::AsymKeyType kindThatHasIt) {
        throw CkException(KindOf(*m_key) == kindThatHasIt ? CKR_ATTRIBUTE_READ_ONLY
                                                          : CKR_ATTRIBUTE_TYPE_INVALID);
    };
    switch (attribute.type) {
    case CKA_SENSITIVE:
        // Protection can be raised but not lowered: sensitive may be set to true and extractable
        // to false, and the opposite values are refused before the key is touched.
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
        return refuse(IAS::RsaKeyType);
    case CKA_VALUE:
    case CKA_EC_PARAMS:
        return refuse(IAS::EcKeyType);
    default:
        throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
    }
}

// ---- Creation ----

namespace {

// Turns the mechanisms of the template into operations of the card. It reads the kind and the
// usage, so Complete calls it after both are settled. An empty list gives an empty set.
std::set<IAS::CryptoOperation> OperationsOf(const NewKey& key) {
    std::set<IAS::CryptoOperation> operations;
    for (const CK_MECHANISM_TYPE mechanism : key.allowedMechanisms) {
        const auto row =
            std::find_if(CryptOperMap.begin(), CryptOperMap.end(), [&](const MechanismRow& each) {
                // A row of the other kind matches whatever its usage is, so that the checks below
                // can name the right error. An EC mechanism for an RSA key gives
                // CKR_TEMPLATE_INCONSISTENT; one that is unknown, or whose rows of this kind share
                // no flag with the usage, gives CKR_ATTRIBUTE_VALUE_INVALID.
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
    // Has to come before the subtraction, which would otherwise ask for a negative count of zeros.
    // The zeros go in front, so the value stays the same: a number of 127 bytes with a length of
    // 128 gets one zero byte ahead.
    Check(number.size() <= length, CKR_ATTRIBUTE_VALUE_INVALID);
    ByteVector padded = ByteVector::Zeros(length - number.size());
    padded += number;
    number = std::move(padded);
}

// Take has stripped the leading zeros, so the three CRT numbers may have come out short. They are
// brought to half the length of the modulus: 128 bytes each for a modulus of 256 bytes. The size
// is checked before, because the padding relies on it.
void CompleteRsa(IAS::RsaPrivateKeyBlob& key) {
    Check(key.publicKeySet(), CKR_TEMPLATE_INCOMPLETE);
    Check(CObject::validRsaKeySize(key.modulus.size() * 8), CKR_ATTRIBUTE_VALUE_INVALID);
    Check(key.privateKeySet(), CKR_TEMPLATE_INCOMPLETE);
    for (ByteVector* const number : {&key.dP, &key.dQ, &key.qInv})
        Pad(*number, key.modulus.size() / 2);
}

void CompleteEc(IAS::EcPrivateKeyBlob& key, const std::string& curve) {
    Check(!curve.empty() && key.privateKeySet(), CKR_TEMPLATE_INCOMPLETE);
    // The field size is in bits and is rounded up to bytes: 256 bits give 32 bytes, and 521 give
    // 528 / 8 = 66.
    Pad(key.d, (FieldSizeOf(curve) + 7) / 8);
    // Take has no case for the public point, so it is computed from the private number on the
    // curve, and the card gets both halves.
    OnCurve(curve, [&](VC::CEcCrypto& crypto) {
        crypto.SetPrivateKey(key.d, true);
        crypto.GetPublicKey(key.x, key.y);
    });
    key.curve = VC::AsByteVector(curve);
}

// A key that only signs takes the signature PIN, where the card has one.
IAS::ProtectionClass UseClassOf(bool isPrivate, CK_FLAGS usage) {
    // A public object can be used without a PIN, whatever its usage is.
    if (!isPrivate)
        return IAS::PROT_FREE;
    // The test against zero is needed because a key without any usage would pass the mask too; it
    // goes to the user PIN. CKF_SIGN alone gives the signature role, CKF_SIGN with CKF_DECRYPT
    // leaves a bit over and gives the user role.
    const bool onlySigns = usage != 0 && (usage & ~(CKF_SIGN | CKF_SIGN_RECOVER)) == 0;
    return onlySigns ? IAS::kSignatureRole : IAS::kUserRole;
}

// What the template of a new private key says.
class NewPrivateKey : private NewKey {
public:
    // With `generation` the card makes the key.
    explicit NewPrivateKey(KeyGenParameters* generation) : m_generation(generation) {
        // The kind is known from the start when the card makes the key, so the template need not
        // name it. If it names another one, Complete refuses it.
        if (generation != nullptr)
            kind = generation->keyType;
    }

    void Take(const CK_ATTRIBUTE& attribute);
    // After the last attribute: checks them together, and adds what follows from them.
    void Complete();

    // Valid after Complete, which makes sure that there is a kind; before that the optional may be
    // empty.
    IAS::AsymKeyType Kind() const { return *kind; }
    void Set(IAS::IPrivateKey& object, bool isPrivate) const;
    // Into `generation`: nobody could use a pair of which only the card knows the public half.
    void TakePublicHalf(const IAS::IPrivateKey& object) const;

private:
    void SetValue(IAS::IPrivateKey& object) const;

    // Belongs to the caller and has to outlive this object. Null means that the key is imported;
    // otherwise TakePublicHalf writes the result there.
    KeyGenParameters* const m_generation;
    IAS::RsaPrivateKeyBlob m_rsa;
    IAS::EcPrivateKeyBlob m_ec;
    std::string m_curve;
    std::set<IAS::CryptoOperation> m_operations;
    // Empty when the template does not say, and then Set leaves the setting of the card's object
    // alone.
    std::optional<bool> m_alwaysAuthenticate;
};

// Looks at one attribute at a time, in whatever order they come. Rules that need several of them,
// such as the kind with its numbers, wait for Complete.
void NewPrivateKey::Take(const CK_ATTRIBUTE& attribute) {
    if (NewKey::Take(attribute))
        return;
    if (const Usage* const found = FindUsage(kUsages, attribute.type))
        return TakeUsage(found->flag, attribute);
    switch (attribute.type) {
    case CKA_LOCAL:
        // The template may only say what is true anyway: local when the card makes the key, not
        // local when it is imported.
        Check(AsBool(attribute) == (m_generation != nullptr), CKR_FUNCTION_FAILED);
        break;
    case CKA_SENSITIVE:
        Check(AsBool(attribute), CKR_ATTRIBUTE_VALUE_INVALID);
        break;
    case CKA_EXTRACTABLE:
    case CKA_WRAP_WITH_TRUSTED:
        Check(!AsBool(attribute), CKR_ATTRIBUTE_VALUE_INVALID);
        break;
    case CKA_ALWAYS_SENSITIVE:
    case CKA_NEVER_EXTRACTABLE:
        // Both values are accepted and neither is kept. Set derives the two properties from
        // whether the card made the key.
        AsBool(attribute);
        break;
    case CKA_ALWAYS_AUTHENTICATE:
        m_alwaysAuthenticate = AsBool(attribute);
        break;
    case CKA_UNWRAP_TEMPLATE:
        // An empty template restricts nothing and passes; one with content is refused.
        Check(attribute.ulValueLen == 0, CKR_ATTRIBUTE_READ_ONLY);
        break;
    case CKA_MODULUS:
        // Without this the size check would count too much: a 2048-bit modulus sent as 257 bytes
        // with a zero in front would come out as 2056 bits.
        m_rsa.modulus = WithoutLeadingZeros(attribute);
        break;
    case CKA_PUBLIC_EXPONENT:
        m_rsa.publicExponent = WithoutLeadingZeros(attribute);
        break;
    case CKA_PRIVATE_EXPONENT:
        // Accepted so that a full RSA template gets through, but not kept: the blob is filled with
        // the primes and the CRT numbers.
        break;
    case CKA_PRIME_1:
        m_rsa.p = WithoutLeadingZeros(attribute);
        break;
    case CKA_PRIME_2:
        m_rsa.q = WithoutLeadingZeros(attribute);
        break;
    case CKA_EXPONENT_1:
        m_rsa.dP = WithoutLeadingZeros(attribute);
        break;
    case CKA_EXPONENT_2:
        m_rsa.dQ = WithoutLeadingZeros(attribute);
        break;
    case CKA_COEFFICIENT:
        m_rsa.qInv = WithoutLeadingZeros(attribute);
        break;
    case CKA_VALUE:
        // May come out shorter than the field; CompleteEc pads it once the curve is known.
        m_ec.d = WithoutLeadingZeros(attribute);
        break;
    case CKA_EC_PARAMS:
        m_curve = CurveOf(attribute);
        break;
    default:
        throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
    }
}

// The order matters: first the kind, then the usage that follows from it, then the numbers, and
// last the operations, which depend on both kind and usage.
void NewPrivateKey::Complete() {
    Check(kind.has_value(), CKR_TEMPLATE_INCOMPLETE);
    Check(m_generation == nullptr || m_generation->keyType == *kind, CKR_TEMPLATE_INCONSISTENT);
    const bool isRsa = *kind == IAS::RsaKeyType;
    AddUsage(isRsa ? CKF_DECRYPT | CKF_SIGN | CKF_UNWRAP : CKF_SIGN | CKF_DERIVE);
    // The card makes the numbers itself, so a template that brings some along contradicts the
    // request.
    if (m_generation != nullptr)
        Check(!m_rsa.publicKeySet() && !m_rsa.privateKeySet() && !m_ec.privateKeySet(),
              CKR_FUNCTION_FAILED);
    else
        isRsa ? CompleteRsa(m_rsa) : CompleteEc(m_ec, m_curve);
    Check((usage & ~PrivateKeyFlagsOf(*kind)) == 0, CKR_ATTRIBUTE_VALUE_INVALID);
    m_operations = OperationsOf(*this);
}

// Fills the card's new object from the completed template. It relies on Complete for the kind, the
// usage and the operations.
void NewPrivateKey::Set(IAS::IPrivateKey& object, bool isPrivate) const {
    const bool isGenerated = m_generation != nullptr;
    object.protectionClass(kUse, UseClassOf(isPrivate, usage));
    NewKey::Set(object, isGenerated);
    object.cryptoOperations(m_operations);
    // Fixed, as extractable is below. Take has already refused a template that asks for anything
    // else.
    object.sensitive(true);
    // Each usage is written, also those that are off, so nothing depends on what a new object
    // starts with.
    for (const Usage& each : kUsages)
        (object.*each.set)((usage & each.flag) != 0);
    object.extractable(false);
    // Nobody knows what became of a key before it was imported.
    object.alwaysSensitive(isGenerated);
    object.neverExtractable(isGenerated);
    if (m_alwaysAuthenticate)
        object.alwaysAuthenticate(*m_alwaysAuthenticate);
    // Last, so that the object has its protection class and attributes by the time the key is
    // generated or written.
    SetValue(object);
}

// Size and exponent, or the curve, come from the generation parameters when the card makes the
// key, otherwise the blob that Complete has checked is written.
void NewPrivateKey::SetValue(IAS::IPrivateKey& object) const {
    if (*kind == IAS::RsaKeyType) {
        auto& rsa = As<IAS::IPrivateRsaKey>(object);
        m_generation != nullptr
            ? rsa.generateKeyPair(m_generation->modulusBits, m_generation->publicExponent)
            : rsa.value(m_rsa);
    } else {
        auto& ec = As<IAS::IPrivateEcKey>(object);
        m_generation != nullptr ? ec.generateKeyPair(m_generation->curve) : ec.value(m_ec);
    }
}

// Reads the public half back from the object, so it has to run after the key was generated. For an
// imported key there is nothing to do.
void NewPrivateKey::TakePublicHalf(const IAS::IPrivateKey& object) const {
    if (m_generation == nullptr)
        return;
    if (*kind == IAS::RsaKeyType) {
        const IAS::RsaPublicKeyBlob made = As<const IAS::IPrivateRsaKey>(object).value();
        Check(made.publicKeySet(), CKR_FUNCTION_FAILED);
        // The exponent needs no copy: it was an input in the same structure.
        m_generation->modulus = made.modulus;
    } else {
        const IAS::EcPublicKeyBlob made = As<const IAS::IPrivateEcKey>(object).value();
        Check(made.publicKeySet(), CKR_FUNCTION_FAILED);
        m_generation->point = PointOf(made);
    }
}

} // namespace

CPrivateKey::CPrivateKey(const std::shared_ptr<ObjectSlot>& slot, const CK_ATTRIBUTE* attributes,
                         CK_ULONG count, KeyGenParameters* generation)
    : CObject(slot) {
    NewObject common;
    // Set before the loop, so that it holds for a template that does not mention it.
    common.isPrivate = true;
    NewPrivateKey key(generation);
    for (const CK_ATTRIBUTE& attribute : Template(attributes, count))
        if (!TakeCommon(attribute, CKO_PRIVATE_KEY, common))
            key.Take(attribute);
    // Before Create, because the callbacks use the kind, the usage and the operations that this
    // settles. A template that fails here has not reached the card.
    key.Complete();
    // The callbacks refer to local variables, so they must not be kept for longer than this call.
    m_key = Create(
        common,
        [&](IAS::ICard& card, int cia) {
            const IAS::ProtectionClass owner = ReadClassOf(common);
            return card.createPrivateKey(cia, owner, owner, key.Kind());
        },
        [&](IAS::IPrivateKey& object) { key.Set(object, common.isPrivate); },
        [&](const IAS::IPrivateKey& object) { key.TakePublicHalf(object); });
}

// ---- Use ----

IAS::ProtectionClass CPrivateKey::usageProtection() const {
    return OnCard([&](ObjectSlot&) {
        const IAS::ProtectionClass protection = m_key->protectionClass(kUse);
        // Class 50, for instance, fails here, while 100 and 101 pass. The caller can therefore go
        // by these ranges without checking again.
        Check(protection == IAS::PROT_FREE || protection == IAS::kUserRole ||
                  protection >= IAS::kSignatureRole,
              CKR_FUNCTION_FAILED);
        return protection;
    });
}

void CPrivateKey::checkUsageAccess(IAS::CryptoOperation operation,
                                   const IAS::CryptoParameters* parameters) const {
    // The order decides which error is seen when several apply: an unusable class, then an expired
    // PIN, then the operation, and last its parameters, which mean something only for an operation
    // that the key has.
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
    // Does not repeat the tests of checkUsageAccess; a caller who wants their error codes has to
    // ask there first.
    return OnCard([&](ObjectSlot&) { return m_key->signature(operation, parameters, data); });
}

ByteVector CPrivateKey::signHash(IAS::CryptoOperation operation,
                                 const IAS::CryptoParameters* parameters,
                                 const VC::CDigest& digest) const {
    // The digest object picks another overload of signature than the plain bytes in sign do.
    return OnCard([&](ObjectSlot&) { return m_key->signature(operation, parameters, digest); });
}

ByteVector CPrivateKey::decrypt(IAS::CryptoOperation operation,
                                const IAS::CryptoParameters* parameters,
                                const ByteVector& data) const {
    return OnCard([&](ObjectSlot&) { return m_key->decryption(operation, parameters, data); });
}

// ---- Sizes ----

int CPrivateKey::keySizeBits() const {
    // MeasureKey fills both sizes at once, so whichever is asked for first spares the other the
    // way to the card.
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
            // Rounded up to whole bytes: 2048 bits give 256.
            m_signatureSizeBytes = (m_keySizeBits + 7) / 8;
            return;
        }
        VC::CEcCrypto crypto;
        crypto.SetParameters(As<IAS::IPrivateEcKey>(*m_key).curve());
        m_keySizeBits = crypto.GetFieldSize();
        // The signature is two numbers, each as long as the order of the curve, and each is
        // rounded up before doubling. An order of 521 bits gives 66 * 2 = 132 bytes; rounding the
        // doubled 1042 bits would give 131.
        m_signatureSizeBytes = (crypto.GetOrderSize() + 7) / 8 * 2;
    });
}

} // namespace TokenIAS
