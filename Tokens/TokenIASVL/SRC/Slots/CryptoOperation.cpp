#include "TokenIASVL/SRC/Slots/CryptoOperation.h"

#include "CryptLib/EcCrypto.h"
#include "TokenIASVL/SRC/Errors/CkException.h"
#include "TokenIASVL/SRC/Objects/Attribute.h"
#include "TokenIASVL/SRC/Objects/CryptOperMap.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace TokenIAS {

namespace {

using Algorithm = VC::CDigest::Algorithm;
using VC::ByteVector;

struct Hash {
    Algorithm algorithm;
    CK_MECHANISM_TYPE mechanism;
    CK_RSA_PKCS_MGF_TYPE maskGeneration;
    CK_ULONG derivation;
    IAS::CryptoOperation pss;
    IAS::CryptoOperation oaep;
    CK_MECHANISM_TYPE pssMechanism;
};
constexpr Hash kHashes[] = {
    {VC::CDigest::SHA1, CKM_SHA_1, CKG_MGF1_SHA1, CKD_SHA1_KDF, IAS::RsaPssSha1, IAS::RsaOaepSha1,
     CKM_SHA1_RSA_PKCS_PSS},
    {VC::CDigest::SHA224, CKM_SHA224, CKG_MGF1_SHA224, CKD_SHA224_KDF, IAS::RsaPssSha224,
     IAS::RsaOaepSha224, CKM_SHA224_RSA_PKCS_PSS},
    {VC::CDigest::SHA256, CKM_SHA256, CKG_MGF1_SHA256, CKD_SHA256_KDF, IAS::RsaPssSha256,
     IAS::RsaOaepSha256, CKM_SHA256_RSA_PKCS_PSS},
    {VC::CDigest::SHA384, CKM_SHA384, CKG_MGF1_SHA384, CKD_SHA384_KDF, IAS::RsaPssSha384,
     IAS::RsaOaepSha384, CKM_SHA384_RSA_PKCS_PSS},
    {VC::CDigest::SHA512, CKM_SHA512, CKG_MGF1_SHA512, CKD_SHA512_KDF, IAS::RsaPssSha512,
     IAS::RsaOaepSha512, CKM_SHA512_RSA_PKCS_PSS},
};

template <typename Value>
const Hash* FindHash(Value Hash::*member, Value value) {
    const auto* const found = std::find_if(std::begin(kHashes), std::end(kHashes),
                                           [&](const Hash& hash) { return hash.*member == value; });
    return found != std::end(kHashes) ? found : nullptr;
}

template <typename Value>
const Hash& HashBy(Value Hash::*member, Value value) {
    const Hash* const found = FindHash(member, value);
    Check(found != nullptr, CKR_MECHANISM_PARAM_INVALID);
    return *found;
}

// Which hash is made here of the message that is to be signed, if any.
std::optional<Algorithm> HashOf(IAS::CryptoOperation operation, CK_MECHANISM_TYPE mechanism) {
    if (mechanism == CKM_RSA_PKCS_PSS)
        return {};
    if (operation == IAS::RsaPkcsMd5)
        return VC::CDigest::MD5;
    for (const IAS::CryptoOperation first : {IAS::RsaPkcsSha1, IAS::RsaPssSha1, IAS::EcdsaSha1})
        if (operation >= first && operation < first + static_cast<int>(std::size(kHashes)))
            return kHashes[operation - first].algorithm;
    return {};
}

// The parameters of a mechanism, as the type that they must be of.
template <typename Parameters>
const Parameters& ParametersOf(const CK_MECHANISM& mechanism) {
    Check(mechanism.pParameter != nullptr && mechanism.ulParameterLen == sizeof(Parameters),
          CKR_MECHANISM_PARAM_INVALID);
    return *static_cast<const Parameters*>(mechanism.pParameter);
}

ByteVector Bytes(const void* data, CK_ULONG length) {
    constexpr CK_ULONG kLongest = 0xFFFF; // no curve's point or label comes near
    return Input(data, length, kLongest, CKR_MECHANISM_PARAM_INVALID);
}

constexpr int kPkcsPadding = 11; // the shortest

// How many bytes of a block aren't data.
int PaddingOf(IAS::CryptoOperation operation) {
    if (operation == IAS::RsaPkcsDecrypt)
        return kPkcsPadding;
    const Hash* const hash = FindHash(&Hash::oaep, operation);
    return hash != nullptr ? 2 * VC::CDigest::length(hash->algorithm) + 2 : 0;
}

void CheckDataLength(const CPrivateKey& key, IAS::CryptoOperation operation, int length) {
    if (operation == IAS::RsaPkcsSign)
        Check(length <= key.signatureSizeBytes() - kPkcsPadding, CKR_DATA_LEN_RANGE);
    if (operation == IAS::Ecdsa || FindHash(&Hash::pss, operation) != nullptr)
        Check(std::any_of(
                  std::begin(kHashes), std::end(kHashes),
                  [&](const Hash& hash) { return VC::CDigest::length(hash.algorithm) == length; }),
              CKR_DATA_LEN_RANGE);
}

// False, with the length, when the caller only asks for that.
bool HasRoom(const CK_BYTE* out, CK_ULONG* outLength, int needed) {
    const auto length = static_cast<CK_ULONG>(needed);
    const bool isEnough = out != nullptr && *outLength >= length;
    if (!isEnough)
        *outLength = length;
    Check(isEnough || out == nullptr, CKR_BUFFER_TOO_SMALL);
    return isEnough;
}

void Deliver(const ByteVector& result, CK_BYTE* out, CK_ULONG* outLength) {
    HasRoom(out, outLength, result.size());
    std::copy(result.begin(), result.end(), out);
    *outLength = static_cast<CK_ULONG>(result.size());
}

} // namespace

// ---- Preparation ----

CCryptoOperation::CCryptoOperation(CK_FLAGS type, const CK_MECHANISM& mechanism, FindKey findKey)
    : m_type(type), m_findKey(std::move(findKey)) {
    switch (mechanism.mechanism) {
    case CKM_RSA_PKCS_OAEP:
        TakeOaep(mechanism);
        break;
    case CKM_ECDH1_DERIVE:
        TakeAgreement(mechanism);
        break;
    default:
        if (mechanism.mechanism == CKM_RSA_PKCS_PSS ||
            FindHash(&Hash::pssMechanism, mechanism.mechanism) != nullptr)
            TakePss(mechanism);
        else
            m_operation = OperationFor(mechanism.mechanism);
    }
    m_hash = type == CKF_SIGN ? HashOf(m_operation, mechanism.mechanism) : std::nullopt;

    const CPrivateKey& key = m_findKey(CKR_KEY_HANDLE_INVALID);
    const CK_ATTRIBUTE_TYPE permission = type == CKF_SIGN      ? CKA_SIGN
                                         : type == CKF_DECRYPT ? CKA_DECRYPT
                                                               : CKA_DERIVE;
    Check(key.asBool(permission), CKR_KEY_FUNCTION_NOT_PERMITTED);
    key.checkUsageAccess(m_operation, Parameters());
}

IAS::CryptoOperation CCryptoOperation::OperationFor(CK_MECHANISM_TYPE mechanism) const {
    const auto row =
        std::find_if(CryptOperMap.begin(), CryptOperMap.end(), [&](const MechanismRow& each) {
            return each.mechanism == mechanism && (each.privateKeyFlags & m_type) != 0;
        });
    Check(row != CryptOperMap.end(), CKR_MECHANISM_INVALID);
    return row->operation;
}

void CCryptoOperation::TakeOaep(const CK_MECHANISM& mechanism) {
    Check(m_type == CKF_DECRYPT, CKR_MECHANISM_INVALID);
    const auto& given = ParametersOf<CK_RSA_PKCS_OAEP_PARAMS>(mechanism);
    m_operation = HashBy(&Hash::mechanism, given.hashAlg).oaep;
    Check(given.source == CKZ_DATA_SPECIFIED, CKR_MECHANISM_PARAM_INVALID);
    m_parameters.emplace();
    m_parameters->maskHash = HashBy(&Hash::maskGeneration, given.mgf).algorithm;
    m_parameters->label = Bytes(given.pSourceData, given.ulSourceDataLen);
}

void CCryptoOperation::TakePss(const CK_MECHANISM& mechanism) {
    Check(m_type == CKF_SIGN, CKR_MECHANISM_INVALID);
    const auto& given = ParametersOf<CK_RSA_PKCS_PSS_PARAMS>(mechanism);
    const Hash& hash = HashBy(&Hash::mechanism, given.hashAlg);
    Check(mechanism.mechanism == CKM_RSA_PKCS_PSS || mechanism.mechanism == hash.pssMechanism,
          CKR_MECHANISM_PARAM_INVALID);
    Check(given.sLen <= 0xFFFF, CKR_MECHANISM_PARAM_INVALID);
    m_operation = hash.pss;
    m_parameters.emplace();
    m_parameters->maskHash = HashBy(&Hash::maskGeneration, given.mgf).algorithm;
    m_parameters->saltLength = static_cast<int>(given.sLen);
}

void CCryptoOperation::TakeAgreement(const CK_MECHANISM& mechanism) {
    Check(m_type == CKF_DERIVE, CKR_MECHANISM_INVALID);
    const auto& given = ParametersOf<CK_ECDH1_DERIVE_PARAMS>(mechanism);
    m_operation = IAS::EcdhDerive;
    m_publicPoint = Bytes(given.pPublicData, given.ulPublicDataLen);
    Check(!m_publicPoint.empty(), CKR_MECHANISM_PARAM_INVALID);
    Check(given.pSharedData != nullptr || given.ulSharedDataLen == 0, CKR_MECHANISM_PARAM_INVALID);
    m_sharedData = Bytes(given.pSharedData, given.ulSharedDataLen);
    if (given.kdf == CKD_NULL)
        Check(m_sharedData.empty(), CKR_MECHANISM_PARAM_INVALID);
    else
        m_derivation = HashBy(&Hash::derivation, given.kdf).algorithm;
}

const IAS::CryptoParameters* CCryptoOperation::Parameters() const {
    return m_parameters ? &*m_parameters : nullptr;
}

// ---- Operations ----

void CCryptoOperation::sign(const ByteVector& data, CK_BYTE* out, CK_ULONG* outLength) const {
    const CPrivateKey& key = m_findKey(CKR_FUNCTION_FAILED);
    if (!HasRoom(out, outLength, key.signatureSizeBytes()))
        return;
    if (m_hash)
        return Deliver(key.signHash(m_operation, Parameters(), VC::CDigest(*m_hash, data)), out,
                       outLength);
    CheckDataLength(key, m_operation, data.size());
    Deliver(key.sign(m_operation, Parameters(), data), out, outLength);
}

void CCryptoOperation::decrypt(const ByteVector& data, CK_BYTE* out, CK_ULONG* outLength) {
    const CPrivateKey& key = m_findKey(CKR_FUNCTION_FAILED);
    const int blockSize = (key.keySizeBits() + 7) / 8;
    if (out == nullptr) {
        const int longest = blockSize - PaddingOf(m_operation);
        *outLength = static_cast<CK_ULONG>(longest > 0 ? longest : blockSize);
        return;
    }
    Check(data.size() == blockSize, CKR_ENCRYPTED_DATA_LEN_RANGE);
    if (m_cryptogram != data) {
        m_plaintext = key.decrypt(m_operation, Parameters(), data);
        m_cryptogram = data;
    }
    Deliver(m_plaintext, out, outLength);
}

void CCryptoOperation::deriveKey(CK_BYTE* value, CK_ULONG* valueLength) const {
    constexpr unsigned char kUncompressed = 0x04;
    constexpr CK_ULONG kLongest = 0xFFFF;
    Check(*valueLength > 0 && *valueLength <= kLongest, CKR_ARGUMENTS_BAD);
    const CPrivateKey& key = m_findKey(CKR_FUNCTION_FAILED);
    const int length = static_cast<int>(*valueLength);
    const int numberSize = (key.keySizeBits() + 7) / 8;
    Check(m_publicPoint.size() == 1 + 2 * numberSize && m_publicPoint[0] == kUncompressed,
          CKR_MECHANISM_PARAM_INVALID);
    const ByteVector secret = key.decrypt(m_operation, Parameters(), m_publicPoint);
    if (m_derivation)
        return Deliver(VC::CEcCrypto::Kdf2(secret, m_sharedData, length, *m_derivation), value,
                       valueLength);
    const int kept = std::min(length, secret.size());
    Deliver(secret.substr(secret.size() - kept, kept), value, valueLength);
}

} // namespace TokenIAS
