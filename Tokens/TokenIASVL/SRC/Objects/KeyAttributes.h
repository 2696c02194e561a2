// What public and private keys have in common as PKCS#11 objects.
#pragma once

#include "CryptLib/EcCrypto.h"
#include "TokenIASVL/SRC/Errors/CkException.h"
#include "TokenIASVL/SRC/Objects/Mechanisms.h"
#include "TokenIASVL/SRC/Objects/Object.h"

#include <optional>
#include <set>
#include <string>
#include <vector>

namespace TokenIAS {

// Of a key on the card. Throws CKR_FUNCTION_FAILED for one of neither kind.
IAS::AsymKeyType KindOf(const IAS::ICardKey& key);
// The interface of that kind of key. Throws CKR_ATTRIBUTE_TYPE_INVALID for a key of the other one.
template <typename Typed, typename Key>
Typed& As(Key& key) {
    auto* const typed = dynamic_cast<Typed*>(&key);
    Check(typed != nullptr, CKR_ATTRIBUTE_TYPE_INVALID);
    return *typed;
}

// A usage with its attribute, and how the card's object tells and takes it.
template <typename Key>
struct KeyUsage {
    CK_ATTRIBUTE_TYPE type;
    CK_FLAGS flag; // of mechanisms
    bool (Key::*get)() const;
    void (Key::*set)(bool);
};
// Null when none of them has that attribute.
template <typename Key, std::size_t count>
const KeyUsage<Key>* FindUsage(const KeyUsage<Key> (&usages)[count], CK_ATTRIBUTE_TYPE type) {
    for (const KeyUsage<Key>& usage : usages)
        if (usage.type == type)
            return &usage;
    return nullptr;
}

// Of the public half, for CObject.
template <typename Rsa, typename Ec, typename Key>
CObject::Identity PublicNumbersOf(const Key& key) {
    if (KindOf(key) == IAS::RsaKeyType)
        return {As<const Rsa>(key).value().modulus};
    const IAS::EcPublicKeyBlob publicKey = As<const Ec>(key).value();
    return {publicKey.x, publicKey.y};
}

// False for an attribute that isn't common to both.
bool ReadKeyAttribute(const IAS::ICardKey& key, CAttribute& attribute);
bool StageKeyAttribute(IAS::ICardKey& key, const CK_ATTRIBUTE& attribute);

// What the template of a new key says. Flags of usage are those of mechanisms.
struct NewKey {
    std::optional<IAS::AsymKeyType> kind;
    VC::ByteVector id;
    VC::ByteVector subject;
    IAS::Date start, end;
    CK_FLAGS usage = 0;
    CK_FLAGS givenUsage = 0; // which flags the template speaks of
    std::vector<CK_MECHANISM_TYPE> allowedMechanisms;

    // False for an attribute that isn't common to both.
    bool Take(const CK_ATTRIBUTE& attribute);
    void TakeUsage(CK_FLAGS flag, const CK_ATTRIBUTE& attribute);
    // What it can be used for when the template doesn't say.
    void AddUsage(CK_FLAGS flags) { usage |= flags & ~givenUsage; }
    void Set(IAS::ICardKey& key, bool isGenerated) const;
};

// The mechanisms as the value of CKA_ALLOWED_MECHANISMS.
VC::ByteVector ListOf(const std::set<CK_MECHANISM_TYPE>& mechanisms);

// An object identifier between its DER form and its numbers as text. What isn't one throws
// CKR_ATTRIBUTE_VALUE_INVALID.
std::string CurveOf(const CK_ATTRIBUTE& attribute);
VC::ByteVector CurveParameters(const std::string& curve);

// A key's public half. Throws CKR_FUNCTION_FAILED for an empty one, which the card didn't give.
template <typename Blob>
const Blob& Told(const Blob& publicHalf) {
    Check(publicHalf.publicKeySet(), CKR_FUNCTION_FAILED);
    return publicHalf;
}

// 04, x, y; bare, and as the OCTET STRING that programs expect. Back from either: another point
// than the curve has throws CKR_ATTRIBUTE_VALUE_INVALID.
VC::ByteVector PointOf(const IAS::EcPublicKeyBlob& key);
VC::ByteVector WrappedPointOf(const IAS::EcPublicKeyBlob& key);
IAS::EcPublicKeyBlob KeyOf(const std::string& curve, const VC::ByteVector& point);

// Calls `work` with the curve's CEcCrypto. Throws CKR_ATTRIBUTE_VALUE_INVALID for an unknown curve,
// and for numbers that don't belong to it.
template <typename Work>
void OnCurve(const std::string& curve, Work work) {
    try {
        VC::CEcCrypto crypto;
        crypto.SetParameters(curve);
        work(crypto);
    } catch (const VC::CardFrameworkException&) {
        throw CkException(CKR_ATTRIBUTE_VALUE_INVALID);
    }
}
int FieldSizeOf(const std::string& curve); // in bits

VC::ByteVector WithoutLeadingZeros(const CK_ATTRIBUTE& attribute);

} // namespace TokenIAS
