// The signature, decryption or key agreement that a slot is prepared for.
#pragma once

#include "TokenIASVL/SRC/Objects/PrivateKey.h"

#include <functional>
#include <optional>

namespace TokenIAS {

// One that runs, of a kind that IAS::CryptoOperation names. Used within transactions on the card.
// Failures are CkExceptions.
class CCryptoOperation {
public:
    // Finds the key by its handle, and throws the second argument when there is none that the user
    // may see. The card's objects may have been read anew since the last call.
    using FindKey = std::function<CPrivateKey&(CK_RV missing)>;

    // The type is CKF_SIGN, CKF_DECRYPT or CKF_DERIVE. Throws when mechanism, parameters and key
    // don't go together. The mechanism's parameters are copied.
    CCryptoOperation(CK_FLAGS type, const CK_MECHANISM& mechanism, FindKey findKey);

    CK_FLAGS type() const { return m_type; }
    // For a login that is for this operation only.
    CPrivateKey& privateKey() const { return m_findKey(CKR_OPERATION_NOT_INITIALIZED); }

    // Write to `out`, whose size is *outLength before and the result's length after. A null `out`
    // asks for the length, and a size that is too small throws CKR_BUFFER_TOO_SMALL with it: the
    // operation can be called again then, and the card does its work only once.
    void sign(const VC::ByteVector& data, CK_BYTE* out, CK_ULONG* outLength) const;
    void decrypt(const VC::ByteVector& data, CK_BYTE* out, CK_ULONG* outLength);
    // *valueLength is the length that the key is to have.
    void deriveKey(CK_BYTE* value, CK_ULONG* valueLength) const;

private:
    void TakeOaep(const CK_MECHANISM& mechanism);
    void TakePss(const CK_MECHANISM& mechanism);
    void TakeAgreement(const CK_MECHANISM& mechanism);
    IAS::CryptoOperation OperationFor(CK_MECHANISM_TYPE mechanism) const;
    const IAS::CryptoParameters* Parameters() const;

    const CK_FLAGS m_type;
    const FindKey m_findKey;
    IAS::CryptoOperation m_operation = IAS::NoOperation;
    std::optional<IAS::CryptoParameters> m_parameters;
    std::optional<VC::CDigest::Algorithm> m_hash; // of a message that is hashed here
    // What was deciphered for a caller who had no room for it.
    VC::ByteVector m_cryptogram;
    VC::ByteVector m_plaintext;
    // Of a key agreement; without a derivation the secret itself is the key.
    VC::ByteVector m_publicPoint;
    VC::ByteVector m_sharedData;
    std::optional<VC::CDigest::Algorithm> m_derivation;
};

} // namespace TokenIAS
