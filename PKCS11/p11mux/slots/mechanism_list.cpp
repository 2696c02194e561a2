/*
 * Adds what the library does in software to what a token says of its mechanisms. CSlot appends the
 * missing types once it has read the module's list. When asked about one type, it puts the
 * question to the module first and then merges in the flags and key sizes from the table here, so
 * a type that the module refuses can still get an answer.
 */
#include "p11mux/slots/mechanism_list.h"

#include <algorithm>

namespace {

constexpr CK_MECHANISM_TYPE kSoftwareMechanisms[] = {
    CKM_RSA_PKCS, CKM_SHA_1, CKM_SHA224, CKM_SHA256, CKM_SHA384, CKM_SHA512, CKM_MD5,
};

// Covers the types from first to last, both included. The search stops at the first row that fits,
// so a type in two rows would get the flags of the earlier one alone.
struct Capabilities {
    CK_MECHANISM_TYPE first;
    CK_MECHANISM_TYPE last;
    CK_FLAGS flags;
    CK_ULONG minKeySize = 0; // 0 leaves the token's
    CK_ULONG maxKeySize = 0;
};

// The bits 0x2 and 0x8 have no names; applications have always been shown them.
constexpr CK_FLAGS kRsa = CKF_HW | 0x2 | 0x8 | CKF_ENCRYPT | CKF_VERIFY | CKF_WRAP;
constexpr CK_FLAGS kSign = CKF_SIGN | CKF_VERIFY;
constexpr CK_FLAGS kCipher = CKF_ENCRYPT | CKF_DECRYPT;

constexpr Capabilities kCapabilities[] = {
    {CKM_RSA_PKCS, CKM_RSA_X_509, kRsa},
    {CKM_MD5_RSA_PKCS, CKM_SHA1_RSA_PKCS, kSign},
    {CKM_RSA_PKCS_OAEP, CKM_RSA_PKCS_OAEP, CKF_ENCRYPT | CKF_WRAP},
    {CKM_RSA_PKCS_PSS, CKM_RSA_PKCS_PSS, CKF_VERIFY},
    {CKM_SHA1_RSA_PKCS_PSS, CKM_SHA1_RSA_PKCS_PSS, kSign},
    {CKM_SHA256_RSA_PKCS, CKM_SHA224_RSA_PKCS_PSS, kSign},
    {CKM_DES_KEY_GEN, CKM_DES_KEY_GEN, CKF_GENERATE, 8, 8},
    {CKM_DES_ECB, CKM_DES_CBC, kCipher},
    {CKM_DES_MAC, CKM_DES_MAC, kSign},
    {CKM_DES2_KEY_GEN, CKM_DES2_KEY_GEN, CKF_GENERATE, 16, 16},
    {CKM_DES3_KEY_GEN, CKM_DES3_KEY_GEN, CKF_GENERATE, 24, 24},
    {CKM_DES3_ECB, CKM_DES3_CBC, kCipher},
    {CKM_DES3_MAC, CKM_DES3_MAC, kSign},
    {CKM_MD5, CKM_MD5, CKF_DIGEST},
    {CKM_SHA_1, CKM_SHA_1, CKF_DIGEST},
    {CKM_SHA256, CKM_SHA256, CKF_DIGEST},
    {CKM_SHA224, CKM_SHA224, CKF_DIGEST},
    {CKM_SHA384, CKM_SHA384, CKF_DIGEST},
    {CKM_SHA512, CKM_SHA512, CKF_DIGEST},
    {CKM_ECDSA_SHA1, CKM_ECDSA_SHA512, kSign},
    {CKM_AES_KEY_GEN, CKM_AES_KEY_GEN, CKF_GENERATE, 16, 32},
    {CKM_AES_ECB, CKM_AES_CBC, kCipher},
};

} // namespace

void AddSoftwareMechanisms(std::vector<CK_MECHANISM_TYPE>* list) {
    for (const CK_MECHANISM_TYPE type : kSoftwareMechanisms) {
        // A type the token has itself keeps its place and isn't listed twice.
        if (std::find(list->begin(), list->end(), type) == list->end())
            list->push_back(type);
    }
}

bool AddSoftwareCapabilities(CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info) {
    for (const Capabilities& capabilities : kCapabilities) {
        if (type < capabilities.first || type > capabilities.last)
            continue;
        info->flags |= capabilities.flags;
        // Flags are added to the token's, but sizes replace them: CKM_AES_KEY_GEN becomes 16 to
        // 32, while CKM_AES_CBC keeps what the caller passed in.
        if (capabilities.maxKeySize != 0) {
            info->ulMinKeySize = capabilities.minKeySize;
            info->ulMaxKeySize = capabilities.maxKeySize;
        }
        return true;
    }
    return false;
}
