// An RSA or EC public key on a card.
#pragma once

#include "TokenIASVL/SRC/Objects/KeyGenParameters.h"
#include "TokenIASVL/SRC/Objects/Object.h"

#include <optional>
#include <string>

namespace TokenIAS {

// The key itself as templates give it.
struct PublicKeyValue {
    std::optional<VC::ByteVector> modulus, publicExponent;
    std::optional<std::string> curve;
    std::optional<VC::ByteVector> point;

    bool Take(const CK_ATTRIBUTE& attribute); // false for an attribute that isn't part of it
};

class CPublicKey : public CObject {
public:
    CPublicKey(const std::shared_ptr<ObjectSlot>& slot, std::shared_ptr<IAS::IPublicKey> key);
    // Writes a new one to the card. A template without the key itself makes one whose value follows
    // later, by changeAttributes, when the card has made the pair.
    CPublicKey(const std::shared_ptr<ObjectSlot>& slot, const CK_ATTRIBUTE* attributes,
               CK_ULONG count);

    CK_OBJECT_CLASS objClass() const override { return CKO_PUBLIC_KEY; }

    // Which pair the card is to make, for a key that was created without its value.
    const std::optional<KeyGenParameters>& generation() const { return m_generation; }

protected:
    std::vector<CK_ATTRIBUTE_TYPE> OwnTypes() const override;
    void Read(CAttribute& attribute) const override;
    Identity ReadIdentity() const override;
    void BeginStaging() override { m_value = {}; }
    void Stage(const CK_ATTRIBUTE& attribute) override;
    void FinishStaging() override;

private:
    std::shared_ptr<IAS::IPublicKey> m_key;
    PublicKeyValue m_value; // that is being changed
    std::optional<KeyGenParameters> m_generation;
    bool m_isFixedByValue = false; // nothing can be modified once it has its value
};

} // namespace TokenIAS
