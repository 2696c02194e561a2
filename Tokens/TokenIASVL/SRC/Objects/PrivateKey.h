// An RSA or EC private key on a card, and what it signs and deciphers.
#pragma once

#include "TokenIASVL/SRC/Objects/KeyGenParameters.h"
#include "TokenIASVL/SRC/Objects/Object.h"

namespace TokenIAS {

class CPrivateKey : public CObject {
public:
    CPrivateKey(const std::shared_ptr<ObjectSlot>& slot, std::shared_ptr<IAS::IPrivateKey> key);
    // Writes the template's key to the card. With `generation` the card makes the pair that it
    // describes instead, and the public half is written there.
    CPrivateKey(const std::shared_ptr<ObjectSlot>& slot, const CK_ATTRIBUTE* attributes,
                CK_ULONG count, KeyGenParameters* generation);

    CK_OBJECT_CLASS objClass() const override { return CKO_PRIVATE_KEY; }
    // As the card says, whatever the program is that asks.
    bool alwaysAuthenticate() const;
    // Whose PIN it takes; other classes than 0, 1, 100 and above throw CKR_FUNCTION_FAILED.
    IAS::ProtectionClass usageProtection() const;

    // Throws unless the key can do the operation now: CKR_PIN_EXPIRED, CKR_MECHANISM_INVALID,
    // CKR_MECHANISM_PARAM_INVALID.
    void checkUsageAccess(IAS::CryptoOperation operation,
                          const IAS::CryptoParameters* parameters) const;

    // May ask the user for his PIN. The first two sign what they get, the third one deciphers it,
    // or derives the secret from the point of the other side.
    VC::ByteVector sign(IAS::CryptoOperation operation, const IAS::CryptoParameters* parameters,
                        const VC::ByteVector& data) const;
    VC::ByteVector signHash(IAS::CryptoOperation operation, const IAS::CryptoParameters* parameters,
                            const VC::CDigest& digest) const;
    VC::ByteVector decrypt(IAS::CryptoOperation operation, const IAS::CryptoParameters* parameters,
                           const VC::ByteVector& data) const;

    int keySizeBits() const; // of the modulus, or of the curve's field
    int signatureSizeBytes() const;

protected:
    std::vector<CK_ATTRIBUTE_TYPE> OwnTypes() const override;
    void Read(CAttribute& attribute) const override;
    Identity ReadIdentity() const override;
    void Stage(const CK_ATTRIBUTE& attribute) override;

private:
    void MeasureKey() const;

    std::shared_ptr<IAS::IPrivateKey> m_key;
    mutable int m_keySizeBits = 0; // 0 until asked for, as the next one
    mutable int m_signatureSizeBytes = 0;
};

} // namespace TokenIAS
