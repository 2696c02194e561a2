/*
 * Translates what public and private keys share between PKCS#11 attributes and the card's keys.
 * ReadKeyAttribute and StageKeyAttribute serve keys that exist; NewKey collects a template through
 * Take and later puts it on a fresh key with Set. These report an attribute that they don't know
 * by returning false, so that the caller can try its own. The rest converts values: lists of
 * mechanisms, curve identifiers and EC points, where malformed input ends as
 * CKR_ATTRIBUTE_VALUE_INVALID.
 */
#include "TokenIASVL/SRC/Objects/KeyAttributes.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/DerUniversal.h"
#include "TokenIASVL/SRC/Errors/CkException.h"

#include <cstring>

namespace TokenIAS {

using VC::ByteVector;

// ---- Of keys on the card ----

IAS::AsymKeyType KindOf(const IAS::ICardKey& key) {
    // Either half of a pair will do. The casts are on pointers, so one that doesn't fit gives null
    // and the next is tried.
    if (dynamic_cast<const IAS::IPublicRsaKey*>(&key) != nullptr ||
        dynamic_cast<const IAS::IPrivateRsaKey*>(&key) != nullptr)
        return IAS::RsaKeyType;
    Check(dynamic_cast<const IAS::IPublicEcKey*>(&key) != nullptr ||
              dynamic_cast<const IAS::IPrivateEcKey*>(&key) != nullptr,
          CKR_FUNCTION_FAILED);
    return IAS::EcKeyType;
}

bool ReadKeyAttribute(const IAS::ICardKey& key, CAttribute& attribute) {
    switch (attribute.type()) {
    case CKA_KEY_TYPE:
        attribute.setULong(KindOf(key) == IAS::RsaKeyType ? CKK_RSA : CKK_EC);
        return true;
    case CKA_ID:
        attribute.setBytes(key.iD());
        return true;
    case CKA_SUBJECT:
        attribute.setBytes(key.subject());
        return true;
    case CKA_START_DATE:
        attribute.setDate(key.startDate());
        return true;
    case CKA_END_DATE:
        attribute.setDate(key.endDate());
        return true;
    case CKA_DERIVE:
        attribute.setBool(key.derive());
        return true;
    case CKA_LOCAL:
        attribute.setBool(key.local());
        return true;
    case CKA_KEY_GEN_MECHANISM:
        // How a key was generated is known only for one made on the card. For an imported key
        // PKCS#11 has this special value, and the kind of key doesn't matter.
        if (!key.local())
            attribute.setULong(CK_UNAVAILABLE_INFORMATION);
        else
            attribute.setULong(KindOf(key) == IAS::RsaKeyType ? CKM_RSA_PKCS_KEY_PAIR_GEN
                                                              : CKM_EC_KEY_PAIR_GEN);
        return true;
    default:
        return false;
    }
}

bool StageKeyAttribute(IAS::ICardKey& key, const CK_ATTRIBUTE& attribute) {
    switch (attribute.type) {
    // These are settled when the key is created. Throwing, rather than returning false, keeps the
    // caller from trying them as attributes of its own.
    case CKA_KEY_TYPE:
    case CKA_LOCAL:
    case CKA_KEY_GEN_MECHANISM:
    case CKA_ALLOWED_MECHANISMS:
        throw CkException(CKR_ATTRIBUTE_READ_ONLY);
    case CKA_ID:
        key.iD(AsBytes(attribute));
        return true;
    case CKA_SUBJECT:
        key.subject(AsBytes(attribute));
        return true;
    case CKA_START_DATE:
        key.startDate(AsDate(attribute));
        return true;
    case CKA_END_DATE:
        key.endDate(AsDate(attribute));
        return true;
    case CKA_DERIVE:
        key.derive(AsBool(attribute));
        return true;
    default:
        return false;
    }
}

// ---- Of new keys ----

namespace {

IAS::AsymKeyType KindOf(const CK_ATTRIBUTE& attribute) {
    const CK_KEY_TYPE type = AsULong(attribute);
    // Other key types of PKCS#11 are refused here, so `kind` holds RSA or EC once it is set.
    Check(type == CKK_RSA || type == CKK_EC, CKR_ATTRIBUTE_VALUE_INVALID);
    return type == CKK_RSA ? IAS::RsaKeyType : IAS::EcKeyType;
}

std::vector<CK_MECHANISM_TYPE> MechanismsOf(const CK_ATTRIBUTE& attribute) {
    const ByteVector bytes = AsBytes(attribute);
    const auto size = static_cast<std::size_t>(bytes.size());
    std::vector<CK_MECHANISM_TYPE> mechanisms(size / sizeof(CK_MECHANISM_TYPE));
    // A partial entry at the end is refused before anything is copied. With 8-byte mechanisms, 12
    // bytes make room for one entry, but the remainder of 4 throws; 16 bytes give two entries.
    Check(size % sizeof(CK_MECHANISM_TYPE) == 0, CKR_ATTRIBUTE_VALUE_INVALID);
    // An empty list is valid, but its pointers may be null, which memcpy doesn't allow even for no
    // bytes.
    if (size != 0)
        std::memcpy(mechanisms.data(), bytes.begin(), size);
    return mechanisms;
}

} // namespace

// Only fills in fields; the card isn't involved until Set. A repeated attribute replaces the
// earlier value.
bool NewKey::Take(const CK_ATTRIBUTE& attribute) {
    switch (attribute.type) {
    case CKA_KEY_TYPE:
        kind = KindOf(attribute);
        return true;
    case CKA_ID:
        id = AsBytes(attribute);
        return true;
    case CKA_SUBJECT:
        subject = AsBytes(attribute);
        return true;
    case CKA_START_DATE:
        start = AsDate(attribute);
        return true;
    case CKA_END_DATE:
        end = AsDate(attribute);
        return true;
    case CKA_DERIVE:
        TakeUsage(CKF_DERIVE, attribute);
        return true;
    case CKA_ALLOWED_MECHANISMS:
        allowedMechanisms = MechanismsOf(attribute);
        return true;
    // Accepted but not looked at: whether the key counts as generated comes from the argument of
    // Set.
    case CKA_KEY_GEN_MECHANISM:
        return true;
    default:
        return false;
    }
}

void NewKey::TakeUsage(CK_FLAGS flag, const CK_ATTRIBUTE& attribute) {
    // A refusal is remembered as well as a grant. With CKA_DERIVE false, `usage` loses CKF_DERIVE
    // and `givenUsage` gains it, so a later AddUsage(CKF_DERIVE) adds CKF_DERIVE & ~CKF_DERIVE,
    // which is nothing.
    usage = AsBool(attribute) ? usage | flag : usage & ~flag;
    givenUsage |= flag;
}

void NewKey::Set(IAS::ICardKey& key, bool isGenerated) const {
    key.iD(id);
    // A date that the template didn't give isn't sent to the key, unlike the ID and subject, which
    // are set even when empty.
    if (start.isSet())
        key.startDate(start);
    if (end.isSet())
        key.endDate(end);
    key.derive((usage & CKF_DERIVE) != 0);
    key.local(isGenerated);
    key.subject(subject);
}

// ---- Values ----

static constexpr unsigned char kUncompressed = 0x04; // what a point with both numbers begins with

// The reverse of MechanismsOf: each entry is the raw CK_MECHANISM_TYPE in the machine's own byte
// order. The set makes the list ascending and free of duplicates.
ByteVector ListOf(const std::set<CK_MECHANISM_TYPE>& mechanisms) {
    ByteVector list;
    for (const CK_MECHANISM_TYPE mechanism : mechanisms)
        list.AppendAtByteBuffer(reinterpret_cast<const unsigned char*>(&mechanism),
                                sizeof mechanism);
    return list;
}

std::string CurveOf(const CK_ATTRIBUTE& attribute) {
    try {
        const ByteVector der = AsBytes(attribute);
        const VC::CObjectIdentifier curve{VC::CDerOctet(der)};
        // Encoding the identifier again must give the very same bytes, so input that merely parses
        // isn't enough.
        VC::Require(curve.Octet() == der);
        return curve;
    } catch (const VC::CardFrameworkException&) {
        throw CkException(CKR_ATTRIBUTE_VALUE_INVALID);
    }
}

ByteVector CurveParameters(const std::string& curve) {
    return VC::CObjectIdentifier(curve).Octet();
}

// Appends x and y as they are, without padding. KeyOf splits at a fixed width, so both must have
// the curve's full length: on a 256-bit curve, 31 and 32 bytes would make a point of 64 bytes,
// which it refuses.
ByteVector PointOf(const IAS::EcPublicKeyBlob& key) {
    ByteVector point(kUncompressed, 1);
    point += key.x;
    point += key.y;
    return point;
}

ByteVector WrappedPointOf(const IAS::EcPublicKeyBlob& key) {
    constexpr unsigned long kOctetString = 4;
    VC::CDerOctet wrapped(VC::TagClass::Universal, false, kOctetString);
    wrapped.Data(PointOf(key));
    return wrapped.Octet();
}

int FieldSizeOf(const std::string& curve) {
    int size = 0;
    OnCurve(curve, [&](const VC::CEcCrypto& crypto) { size = crypto.GetFieldSize(); });
    return size;
}

// A bare point may look like an OCTET STRING, whose tag is 04, too: its length tells.
IAS::EcPublicKeyBlob KeyOf(const std::string& curve, const ByteVector& point) {
    // Rounds up to whole bytes. A 256-bit field gives 32, and a bare point of 65 bytes; a 521-bit
    // field gives 66, and 133 bytes.
    const int length = (FieldSizeOf(curve) + 7) / 8;
    const int bareSize = 1 + 2 * length;
    ByteVector bare = point;
    // Only something longer than a bare point can be a wrapped one. On a 256-bit curve the wrapped
    // form is 04 41 and the 65 bytes, 67 in all. A point of 65 bytes is never parsed as DER,
    // though it begins with 04 too.
    if (point.size() > bareSize) {
        try {
            const VC::CDerOctet wrapped(point);
            // If the encoding doesn't come out the same, `bare` stays the whole input, and the
            // length check below refuses it.
            if (wrapped.Octet() == point)
                bare = wrapped.Data();
        } catch (const VC::CardFrameworkException&) {
            // It isn't one.
        }
    }
    Check(bare.size() == bareSize && bare[0] == kUncompressed, CKR_ATTRIBUTE_VALUE_INVALID);
    IAS::EcPublicKeyBlob key;
    key.curve = VC::AsByteVector(curve);
    key.x = bare.substr(1, length);
    key.y = bare.substr(1 + length, length);
    // The numbers are cut out by position alone until here; giving them to the curve's crypto
    // object lets it refuse them, which OnCurve turns into CKR_ATTRIBUTE_VALUE_INVALID.
    OnCurve(curve, [&](VC::CEcCrypto& crypto) { crypto.SetPublicKey(key.x, key.y); });
    return key;
}

ByteVector WithoutLeadingZeros(const CK_ATTRIBUTE& attribute) {
    return VC::WithoutLeadingZeros(AsBytes(attribute));
}

} // namespace TokenIAS
