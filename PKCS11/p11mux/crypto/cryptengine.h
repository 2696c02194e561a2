// Crypto that needs no card: with public keys, and with secret keys whose value may be had.
#pragma once

#include "CryptoTools/SecretBytes.h"

#include <p11-kit/pkcs11.h>

#include <cstddef>

// The SYS_HashAlgo number of the digest that a mechanism uses or is; 0 for none.
int hashAlgorithm(CK_MECHANISM_TYPE type);

// DES, 3-DES or AES over data that come in parts. Whole blocks only; what is left of a part waits
// for the next one.
class BlockCipher {
public:
    // 8 or 16; 0 when the mechanism is none of the ECB and CBC ones.
    static std::size_t BlockSize(CK_MECHANISM_TYPE type);

    // CKR_MECHANISM_PARAM_INVALID when a CBC mechanism has no parameter of the block's length.
    CK_RV Init(const CK_MECHANISM& mechanism, bool isEncrypting);

    // How many bytes Update writes for so many more.
    std::size_t OutputLength(std::size_t inputLength) const;

    // CKR_FUNCTION_FAILED for a key of a wrong length. Output may be the input buffer itself.
    CK_RV Update(const crypto::SecretVector& key, const CK_BYTE* data, std::size_t length,
                 CK_BYTE* output);

    // Bytes that wait for the rest of their block.
    std::size_t PendingLength() const { return m_pending.size(); }

private:
    CK_MECHANISM_TYPE m_type = 0;
    bool m_isEncrypting = false;
    crypto::SecretBytes<16> m_iv;
    crypto::SecretVector m_pending;
};

struct CCryptEngine {
    static constexpr std::size_t kMacLength = 4;

    struct RsaPublicKey {
        crypto::SecretVector modulus; // without leading zeros
        crypto::SecretVector exponent;
    };
    struct EcPublicKey {
        crypto::SecretVector parameters; // CKA_EC_PARAMS
        crypto::SecretVector point;      // CKA_EC_POINT, bare or in an OCTET STRING
    };

    // The MAC of CKM_DES_MAC or CKM_DES3_MAC. CKR_FUNCTION_FAILED unless the data are whole blocks
    // and the key has a length of its type.
    static CK_RV ComputeMac(CK_MECHANISM_TYPE type, const crypto::SecretVector& key,
                            const CK_BYTE* data, std::size_t length, CK_BYTE* mac);

    // Check the parameter of a PSS or OAEP mechanism and give its digest: CKR_OK or
    // CKR_MECHANISM_PARAM_INVALID.
    static CK_RV CheckPssParameter(const CK_MECHANISM& mechanism, int* digest);
    static CK_RV CheckOaepParameter(const CK_MECHANISM& mechanism, int* digest);

    // CKM_RSA_PKCS, CKM_RSA_X_509 or CKM_RSA_PKCS_OAEP. The output is as long as the modulus.
    // CKR_DATA_LEN_RANGE for data that are too long for it.
    static CK_RV Encrypt_RSA(const CK_MECHANISM& mechanism, const RsaPublicKey& key,
                             const CK_BYTE* data, std::size_t length, CK_BYTE* output);

    // CKR_OK for a valid signature, CKR_SIGNATURE_INVALID for any other, CKR_DATA_INVALID without
    // data, CKR_FUNCTION_FAILED for an unusable key. Data is the digest for the mechanisms that
    // have one.
    static CK_RV Verify_RSA(const CK_MECHANISM& mechanism, const RsaPublicKey& key,
                            const CK_BYTE* data, std::size_t length, const CK_BYTE* signature,
                            std::size_t signatureLength);
    static CK_RV Verify_EC(const EcPublicKey& key, const CK_BYTE* digest, std::size_t length,
                           const CK_BYTE* signature, std::size_t signatureLength);

    // The length of an ECDSA signature on the curve of CKA_EC_PARAMS; 0 when the curve isn't known.
    static std::size_t EcSignatureLength(const crypto::SecretVector& parameters);
};
