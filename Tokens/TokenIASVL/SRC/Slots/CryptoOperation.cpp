/*
 * Turns a PKCS#11 mechanism into one private key operation on the card and runs it. The
 * constructor maps the mechanism to a table row, copies its parameters into members and checks the
 * key's permission, so a bad combination fails before any data arrives. Signing, decryption and
 * key agreement then look the key up again and use those stored values. Results leave through
 * Deliver and HasRoom, which keep the PKCS#11 rules for buffers: a null one asks for the length, a
 * short one fails but still reports it.
 */
#include "TokenIASVL/SRC/Slots/CryptoOperation.h"

#include "CryptLib/EcCrypto.h"
#include "IAS/SRC/Card/OperationTable.h"
#include "TokenIASVL/SRC/Errors/CkException.h"
#include "TokenIASVL/SRC/Objects/Attribute.h"
#include "TokenIASVL/SRC/Objects/Mechanisms.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace TokenIAS {

namespace {

using Algorithm = VC::CDigest::Algorithm;
using VC::ByteVector;

// What PKCS#11 calls a hash, and what is made with it.
struct HashNames {
    Algorithm algorithm;
    CK_MECHANISM_TYPE mechanism;
    CK_RSA_PKCS_MGF_TYPE maskGeneration;
    CK_ULONG derivation;
};
constexpr HashNames kHashes[] = {
    {VC::CDigest::SHA1, CKM_SHA_1, CKG_MGF1_SHA1, CKD_SHA1_KDF},
    {VC::CDigest::SHA224, CKM_SHA224, CKG_MGF1_SHA224, CKD_SHA224_KDF},
    {VC::CDigest::SHA256, CKM_SHA256, CKG_MGF1_SHA256, CKD_SHA256_KDF},
    {VC::CDigest::SHA384, CKM_SHA384, CKG_MGF1_SHA384, CKD_SHA384_KDF},
    {VC::CDigest::SHA512, CKM_SHA512, CKG_MGF1_SHA512, CKD_SHA512_KDF},
};

// By one of its names.
template <typename Name>
Algorithm HashCalled(Name HashNames::*member, Name name) {
    // The member pointer picks the column to search, so one function serves digests, mask
    // generation and key derivation: CKG_MGF1_SHA256 in the maskGeneration column gives SHA256. A
    // name that isn't in the table is an error of the parameters, not of the mechanism.
    for (const HashNames& hash : kHashes)
        if (hash.*member == name)
            return hash.algorithm;
    throw CkException(CKR_MECHANISM_PARAM_INVALID);
}

// The parameters of a mechanism, as the type that they must be of.
template <typename Parameters>
const Parameters& ParametersOf(const CK_MECHANISM& mechanism) {
    // The size must match exactly before the cast, or fields would be read past the caller's
    // memory. The reference still points into that memory, so callers take what they need before
    // the constructor returns.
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
    // For a 256 byte block, PKCS #1 leaves 256 - 11 = 245 bytes of data, and OAEP with SHA-256
    // leaves 256 - (2 * 32 + 2) = 190.
    switch (IAS::RowOf(operation).family) {
    case IAS::Family::Pkcs1Encryption:
        return kPkcsPadding;
    case IAS::Family::Oaep:
        return 2 * VC::CDigest::length(IAS::HashOf(operation).algorithm) + 2;
    default:
        return 0;
    }
}

// Of what the caller has hashed himself; PKCS #1 takes any other data, too.
void CheckDataLength(const CPrivateKey& key, IAS::CryptoOperation operation, int length) {
    // A 2048 bit key signs at most 256 - 11 = 245 bytes this way. Other operations take only the
    // length of a hash in the table: 20, 28, 32, 48 or 64 bytes.
    if (operation == IAS::RsaPkcsSign)
        return Check(length <= key.signatureSizeBytes() - kPkcsPadding, CKR_DATA_LEN_RANGE);
    const auto isAsLong = [&](const HashNames& hash) {
        return VC::CDigest::length(hash.algorithm) == length;
    };
    Check(std::any_of(std::begin(kHashes), std::end(kHashes), isAsLong), CKR_DATA_LEN_RANGE);
}

// False, with the length, when the caller only asks for that.
bool HasRoom(const CK_BYTE* out, CK_ULONG* outLength, int needed) {
    const auto length = static_cast<CK_ULONG>(needed);
    const bool isEnough = out != nullptr && *outLength >= length;
    // The length is stored before the check throws, so a caller with 128 bytes for a result of 256
    // gets the error and the 256 together.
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
    m_operation = OperationFor(mechanism.mechanism);
    const IAS::OperationRow& row = IAS::RowOf(m_operation);
    // Taken from the mechanism's own row, before TakePss can replace m_operation by one with a
    // hash. So the parameters alone never cause the data to be hashed here.
    if (type == CKF_SIGN && row.hash != nullptr)
        m_hash = row.hash->algorithm;
    if (row.family == IAS::Family::Pss)
        TakePss(mechanism);
    if (row.family == IAS::Family::Oaep)
        TakeOaep(mechanism);
    if (row.family == IAS::Family::Ecdh)
        TakeAgreement(mechanism);

    // Comes after the parameters, because checkUsageAccess needs the final operation and not the
    // one that the mechanism first gave.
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
            // The use must match as well as the mechanism: one that exists only for other uses is
            // as invalid here as an unknown one.
            return each.mechanism == mechanism && (each.privateKeyFlags & m_type) != 0;
        });
    Check(row != CryptOperMap.end(), CKR_MECHANISM_INVALID);
    return row->operation;
}

void CCryptoOperation::TakeOaep(const CK_MECHANISM& mechanism) {
    const auto& given = ParametersOf<CK_RSA_PKCS_OAEP_PARAMS>(mechanism);
    const Algorithm hash = HashCalled(&HashNames::mechanism, given.hashAlg);
    // The mechanism doesn't name a hash, so the operation is chosen anew by the one in the
    // parameters. The mask may use a different hash.
    m_operation = IAS::OperationOf(IAS::Family::Oaep, hash);
    Check(given.source == CKZ_DATA_SPECIFIED, CKR_MECHANISM_PARAM_INVALID);
    m_parameters.emplace();
    m_parameters->maskHash = HashCalled(&HashNames::maskGeneration, given.mgf);
    m_parameters->label = Bytes(given.pSourceData, given.ulSourceDataLen);
}

void CCryptoOperation::TakePss(const CK_MECHANISM& mechanism) {
    const auto& given = ParametersOf<CK_RSA_PKCS_PSS_PARAMS>(mechanism);
    const Algorithm hash = HashCalled(&HashNames::mechanism, given.hashAlg);
    const IAS::CryptoOperation withHash = IAS::OperationOf(IAS::Family::Pss, hash);
    // A mechanism without a hash of its own accepts any from the table. One that names SHA-256 is
    // refused when its parameters say SHA-384.
    Check(m_operation == IAS::RsaPss || m_operation == withHash, CKR_MECHANISM_PARAM_INVALID);
    // Must precede the cast to int, which could otherwise turn a huge length into a negative one.
    Check(given.sLen <= 0xFFFF, CKR_MECHANISM_PARAM_INVALID);
    m_operation = withHash;
    m_parameters.emplace();
    m_parameters->maskHash = HashCalled(&HashNames::maskGeneration, given.mgf);
    m_parameters->saltLength = static_cast<int>(given.sLen);
}

void CCryptoOperation::TakeAgreement(const CK_MECHANISM& mechanism) {
    const auto& given = ParametersOf<CK_ECDH1_DERIVE_PARAMS>(mechanism);
    // Only emptiness can be checked here. The right size depends on the key's curve, so deriveKey
    // checks that.
    m_publicPoint = Bytes(given.pPublicData, given.ulPublicDataLen);
    Check(!m_publicPoint.empty(), CKR_MECHANISM_PARAM_INVALID);
    Check(given.pSharedData != nullptr || given.ulSharedDataLen == 0, CKR_MECHANISM_PARAM_INVALID);
    m_sharedData = Bytes(given.pSharedData, given.ulSharedDataLen);
    // Without a derivation function nothing would use the shared data, so giving some is an error.
    // m_derivation then stays empty, which deriveKey takes as a request for the raw secret.
    if (given.kdf == CKD_NULL)
        Check(m_sharedData.empty(), CKR_MECHANISM_PARAM_INVALID);
    else
        m_derivation = HashCalled(&HashNames::derivation, given.kdf);
}

const IAS::CryptoParameters* CCryptoOperation::Parameters() const {
    return m_parameters ? &*m_parameters : nullptr;
}

// ---- Operations ----

void CCryptoOperation::sign(const ByteVector& data, CK_BYTE* out, CK_ULONG* outLength) const {
    const CPrivateKey& key = m_findKey(CKR_FUNCTION_FAILED);
    // Asked before the card signs, so a question for the length or a short buffer costs no
    // signature.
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
        // An upper limit, since the true length is known only after deciphering. With a 1024 bit
        // key and OAEP with SHA-512 it would be 128 - 130 = -2, and the block size is reported
        // instead.
        const int longest = blockSize - PaddingOf(m_operation);
        *outLength = static_cast<CK_ULONG>(longest > 0 ? longest : blockSize);
        return;
    }
    Check(data.size() == blockSize, CKR_ENCRYPTED_DATA_LEN_RANGE);
    // The plaintext is kept before Deliver can throw for a short buffer. A second call with the
    // same cryptogram then gets it from here, without the card.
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
    // An uncompressed point is the byte 0x04 and two coordinates: 1 + 2 * 32 = 65 bytes for 256
    // bits. For 521 bits the coordinate rounds up to 66 bytes, which makes 133.
    Check(m_publicPoint.size() == 1 + 2 * numberSize && m_publicPoint[0] == kUncompressed,
          CKR_MECHANISM_PARAM_INVALID);
    const ByteVector secret = key.decrypt(m_operation, Parameters(), m_publicPoint);
    if (m_derivation)
        return Deliver(VC::CEcCrypto::Kdf2(secret, m_sharedData, length, *m_derivation), value,
                       valueLength);
    // Bytes are dropped from the front: of a 32 byte secret, a key of 24 keeps the last 24. If 48
    // are wanted, only 32 come, and *valueLength says so.
    const int kept = std::min(length, secret.size());
    Deliver(secret.substr(secret.size() - kept, kept), value, valueLength);
}

} // namespace TokenIAS
