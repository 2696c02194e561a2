/*
 * Does in software what needs only public keys or a secret key's value: block ciphers, DES MACs,
 * RSA encryption, and RSA and ECDSA verification. Two tables drive it, one tying digests to their
 * mechanisms, the other tying block mechanisms to cipher, block size and chaining. BlockCipher
 * keeps state between calls, so Init must succeed before OutputLength or Update is used. The
 * functions of CCryptEngine keep none: they check parameter, key and lengths first and then call
 * the library. RSA signatures other than PSS are verified by raising them to the public exponent
 * and comparing the block that comes out with the data.
 */
#include "p11mux/crypto/cryptengine.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/DerUniversal.h"
#include "CryptLib/EcCrypto.h"
#include "CryptoTools/crypto_openssl.h"
#include "p11mux/base/step_log.h"

#include <openssl/rsa.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <optional>
#include <string_view>

using crypto::SecretVector;
using VC::ByteVector;
using VC::ByteVectorBase;
using namespace std::string_view_literals;

namespace {

// ---- Digests ----

struct DigestUse {
    int digest;
    CK_MECHANISM_TYPE itself;
    CK_MECHANISM_TYPE rsa;
    std::string_view digestInfo; // its encoding up to the digest, RFC 8017, 9.2
    // MD2 and MD5 leave this and the next two empty. An empty optional equals no mechanism, so
    // searches by these fields pass over those rows.
    std::optional<CK_MECHANISM_TYPE> pss = {};
    std::optional<CK_MECHANISM_TYPE> ecdsa = {};
    std::optional<CK_RSA_PKCS_MGF_TYPE> mgf = {};
};

// The encodings contain zero bytes. Without the sv suffix each would end at its first zero and
// lose the rest.
constexpr DigestUse kDigestUses[] = {
    {SYS_HASH_MD2, CKM_MD2, CKM_MD2_RSA_PKCS,
     "\x30\x20\x30\x0c\x06\x08\x2a\x86\x48\x86\xf7\x0d\x02\x02\x05\x00\x04\x10"sv},
    {SYS_HASH_MD5, CKM_MD5, CKM_MD5_RSA_PKCS,
     "\x30\x20\x30\x0c\x06\x08\x2a\x86\x48\x86\xf7\x0d\x02\x05\x05\x00\x04\x10"sv},
    {SYS_HASH_SHA1, CKM_SHA_1, CKM_SHA1_RSA_PKCS,
     "\x30\x21\x30\x09\x06\x05\x2b\x0e\x03\x02\x1a\x05\x00\x04\x14"sv, CKM_SHA1_RSA_PKCS_PSS,
     CKM_ECDSA_SHA1, CKG_MGF1_SHA1},
    {SYS_HASH_SHA224, CKM_SHA224, CKM_SHA224_RSA_PKCS,
     "\x30\x2d\x30\x0d\x06\x09\x60\x86\x48\x01\x65\x03\x04\x02\x04\x05\x00\x04\x1c"sv,
     CKM_SHA224_RSA_PKCS_PSS, CKM_ECDSA_SHA224, CKG_MGF1_SHA224},
    {SYS_HASH_SHA256, CKM_SHA256, CKM_SHA256_RSA_PKCS,
     "\x30\x31\x30\x0d\x06\x09\x60\x86\x48\x01\x65\x03\x04\x02\x01\x05\x00\x04\x20"sv,
     CKM_SHA256_RSA_PKCS_PSS, CKM_ECDSA_SHA256, CKG_MGF1_SHA256},
    {SYS_HASH_SHA384, CKM_SHA384, CKM_SHA384_RSA_PKCS,
     "\x30\x41\x30\x0d\x06\x09\x60\x86\x48\x01\x65\x03\x04\x02\x02\x05\x00\x04\x30"sv,
     CKM_SHA384_RSA_PKCS_PSS, CKM_ECDSA_SHA384, CKG_MGF1_SHA384},
    {SYS_HASH_SHA512, CKM_SHA512, CKM_SHA512_RSA_PKCS,
     "\x30\x51\x30\x0d\x06\x09\x60\x86\x48\x01\x65\x03\x04\x02\x03\x05\x00\x04\x40"sv,
     CKM_SHA512_RSA_PKCS_PSS, CKM_ECDSA_SHA512, CKG_MGF1_SHA512},
};

// Gives a pointer into the constant table, which stays valid, or null when no row fits.
template <typename Predicate>
const DigestUse* FindDigestUse(Predicate predicate) {
    const auto* found = std::find_if(std::begin(kDigestUses), std::end(kDigestUses), predicate);
    return found == std::end(kDigestUses) ? nullptr : found;
}

// The digest that a PSS or OAEP parameter names for both the data and the mask.
const DigestUse* FindMaskedDigest(CK_MECHANISM_TYPE hash, CK_RSA_PKCS_MGF_TYPE mgf) {
    // Both must belong to one row: SHA-256 with a mask made by SHA-1 finds nothing, and the
    // parameter is refused.
    return FindDigestUse(
        [&](const DigestUse& use) { return use.itself == hash && use.mgf == mgf; });
}

std::size_t DigestLength(int digest) {
    return static_cast<std::size_t>(SYS_Hash_Algo_Length(digest));
}

// Applications may give it at any address.
template <typename Parameter>
std::optional<Parameter> ReadParameter(const CK_MECHANISM& mechanism) {
    // Any other size counts as no parameter, so the copy neither reads past the caller's memory
    // nor leaves fields unset. Pointers inside the structure still lead to the caller's memory.
    if (mechanism.pParameter == nullptr || mechanism.ulParameterLen != sizeof(Parameter))
        return std::nullopt;
    Parameter parameter;
    std::memcpy(&parameter, mechanism.pParameter, sizeof parameter);
    return parameter;
}

// ---- Block ciphers ----

enum class Cipher { Des, Des3, Aes };

struct BlockMode {
    CK_MECHANISM_TYPE type;
    Cipher cipher;
    std::size_t blockSize;
    bool isCbc;
};

// A mechanism without a row has block size 0, and BlockCipher::Init refuses it.
constexpr BlockMode kBlockModes[] = {
    {CKM_DES_ECB, Cipher::Des, 8, false},   {CKM_DES_CBC, Cipher::Des, 8, true},
    {CKM_DES3_ECB, Cipher::Des3, 8, false}, {CKM_DES3_CBC, Cipher::Des3, 8, true},
    {CKM_AES_ECB, Cipher::Aes, 16, false},  {CKM_AES_CBC, Cipher::Aes, 16, true},
};

const BlockMode* FindMode(CK_MECHANISM_TYPE type) {
    for (const BlockMode& mode : kBlockModes)
        if (mode.type == type)
            return &mode;
    return nullptr;
}

// A key of 16 bytes begins again. Null for a key of a wrong length.
const CK_BYTE* ThirdDesKey(const SecretVector& key) {
    if (key.size() == 24)
        return key.data() + 16;
    return key.size() == 16 ? key.data() : nullptr;
}

// The length must be a multiple of the block size; BlockCipher::Update passes whole blocks only.
// The iv is ignored for ECB.
bool RunCipher(const BlockMode& mode, const SecretVector& key, const CK_BYTE* input,
               std::size_t length, CK_BYTE* output, const CK_BYTE* iv, bool isEncrypting) {
    const CK_BYTE* k = key.data();
    // The SYS_ functions return 0 for success. The AES ones are told the key's length, the DES
    // ones aren't, so for those it is checked here.
    if (mode.cipher == Cipher::Aes)
        return (mode.isCbc ? SYS_AES_cbc(input, length, output, iv, k, key.size(), isEncrypting)
                           : SYS_AES_ecb(input, length, output, k, key.size(), isEncrypting)) == 0;
    if (mode.cipher == Cipher::Des)
        return key.size() == 8 &&
               (mode.isCbc ? SYS_DES_cbc(input, length, output, iv, k, isEncrypting)
                           : SYS_DES_ecb(input, length, output, k, isEncrypting)) == 0;
    const CK_BYTE* third = ThirdDesKey(key);
    // The null test comes first, so k + 8 is read only from a key of 16 or 24 bytes.
    return third != nullptr &&
           (mode.isCbc ? SYS_DES3_cbc(input, length, output, iv, k, k + 8, third, isEncrypting)
                       : SYS_DES3_ecb(input, length, output, k, k + 8, third, isEncrypting)) == 0;
}

// ---- RSA ----

// Whether OpenSSL takes the key: SYS_RSA_exp would print its refusal.
bool IsUsable(const CCryptEngine::RsaPublicKey& key) {
    const SecretVector& n = key.modulus;
    const SecretVector& e = key.exponent;
    // The size of the modulus serves as the block length everywhere below, so a leading zero byte
    // would make that length wrong.
    if (n.empty() || n.front() == 0 || n.back() % 2 == 0 ||
        n.size() > OPENSSL_RSA_MAX_MODULUS_BITS / 8)
        return false;
    // OpenSSL limits the exponent to 64 bits once the modulus is longer than 3072 bits. Below
    // that, one byte fewer than the modulus keeps the exponent smaller than it: 255 bytes for a
    // modulus of 256.
    const std::size_t exponentLimit = n.size() > OPENSSL_RSA_SMALL_MODULUS_BITS / 8
                                          ? OPENSSL_RSA_MAX_PUBEXP_BITS / 8
                                          : n.size() - 1;
    return !e.empty() && e.size() <= exponentLimit && e.back() % 2 != 0;
}

// The input must be shorter than the modulus, or smaller without padding.
bool RunRsa(const CCryptEngine::RsaPublicKey& key, const CK_BYTE* input, std::size_t length,
            CK_BYTE* output, int padding) {
    // IsUsable must have accepted the key before. Its limits also keep the sizes within an int.
    return SYS_RSA_exp(input, static_cast<int>(length), key.exponent.data(),
                       static_cast<int>(key.exponent.size()), key.modulus.data(),
                       static_cast<int>(key.modulus.size()), output, padding) == 0;
}

// The number must be as long as the modulus. With equal lengths and the highest byte first, the
// order of the bytes is the order of the numbers.
bool IsBelow(const CK_BYTE* number, const SecretVector& modulus) {
    return std::memcmp(number, modulus.data(), modulus.size()) < 0;
}

bool EncryptRaw(const CCryptEngine::RsaPublicKey& key, const CK_BYTE* data, std::size_t length,
                CK_BYTE* output) {
    // Zero bytes in front bring the data to the length of the modulus without changing their
    // value: 3 bytes of data follow 253 zeros when the modulus has 256.
    SecretVector block(key.modulus.size() - length);
    block.insert(block.end(), data, data + length);
    // A number that isn't below the modulus would be reduced by it, and decryption would give back
    // a different one.
    return IsBelow(block.data(), key.modulus) &&
           RunRsa(key, block.data(), block.size(), output, RSA_NO_PADDING);
}

bool EncryptOaep(const CK_MECHANISM& mechanism, int digest, const CCryptEngine::RsaPublicKey& key,
                 const CK_BYTE* data, std::size_t length, CK_BYTE* output) {
    // Encrypt_RSA has run CheckOaepParameter on this mechanism, so there is a value to take and
    // the label's length fits an int.
    const auto parameter = *ReadParameter<CK_RSA_PKCS_OAEP_PARAMS>(mechanism);
    return SYS_RSA_OAEP_Encrypt(data, static_cast<int>(length), key.exponent.data(),
                                static_cast<int>(key.exponent.size()), key.modulus.data(),
                                static_cast<int>(key.modulus.size()),
                                static_cast<const CK_BYTE*>(parameter.pSourceData),
                                static_cast<int>(parameter.ulSourceDataLen), digest, output) == 0;
}

bool IsPss(CK_MECHANISM_TYPE type) {
    return type == CKM_RSA_PKCS_PSS ||
           FindDigestUse([&](const DigestUse& use) { return use.pss == type; }) != nullptr;
}

CK_RV VerifyPss(const CK_MECHANISM& mechanism, const CCryptEngine::RsaPublicKey& key,
                const CK_BYTE* data, std::size_t length, const CK_BYTE* signature,
                std::size_t signatureLength) {
    int digest = 0;
    if (const CK_RV rv = CCryptEngine::CheckPssParameter(mechanism, &digest); rv != CKR_OK)
        return rv;
    const std::size_t modulusLength = key.modulus.size();
    const std::size_t digestLength = DigestLength(digest);
    const CK_ULONG saltLength = ReadParameter<CK_RSA_PKCS_PSS_PARAMS>(mechanism)->sLen;
    // The encoded block holds the salt, the digest and two more bytes. SHA-512 with a salt of 64
    // bytes needs 130, so a modulus of 128 bytes is refused. CheckPssParameter has limited the
    // salt, so the sum can't wrap.
    if (saltLength + digestLength + 2 > modulusLength)
        return LOGGED(CKR_MECHANISM_PARAM_INVALID);
    // The lengths are tested first; a wrong one makes the signature invalid without a call to the
    // library.
    const bool isValid = length == digestLength && signatureLength == modulusLength &&
                         SYS_RSA_PSS_Verify(data, static_cast<int>(length), signature,
                                            static_cast<int>(signatureLength), key.exponent.data(),
                                            static_cast<int>(key.exponent.size()),
                                            key.modulus.data(), static_cast<int>(modulusLength),
                                            static_cast<int>(saltLength), digest) == 0;
    return LOGGED(isValid ? CKR_OK : CKR_SIGNATURE_INVALID);
}

// 00 01 FF...FF 00, the prefix and the data.
bool IsPkcs1Block(const SecretVector& block, std::string_view prefix, const CK_BYTE* data,
                  std::size_t length) {
    // The 11 bytes are the three fixed ones and at least eight of FF. They also guarantee that the
    // first, second and last byte set below are different ones.
    if (length > block.size() || block.size() - length < RSA_PKCS1_PADDING_SIZE + prefix.size())
        return false;
    // For a block of 256 bytes, a prefix of 19 and a digest of 32 this makes 205 bytes, 202 of
    // which remain FF.
    SecretVector expected(block.size() - length - prefix.size(), 0xFF);
    expected.front() = 0;
    expected[1] = 1;
    expected.back() = 0;
    expected.insert(expected.end(), prefix.begin(), prefix.end());
    expected.insert(expected.end(), data, data + length);
    // The block is built anew and compared as a whole, not parsed, so no stray byte in the padding
    // or after the data can pass.
    return block == expected;
}

// 6A and the data, or 4A or 4B, padding BB...BB BA and the data; then a hash and a last byte, which
// aren't looked at.
bool Is9796Block(const SecretVector& block, const CK_BYTE* data, std::size_t length) {
    constexpr std::size_t kTrailer = 21;
    // Besides the data there must be room for the first byte and the trailer. The first comparison
    // keeps the subtraction from wrapping.
    if (length > block.size() || block.size() - length < 1 + kTrailer)
        return false;
    const CK_BYTE* padding = block.data() + 1;
    // Counted from the end, as the padding varies in length. In a block of 128 bytes, 106 bytes of
    // data start at offset 1 and leave no padding; 100 bytes start at offset 7, after five BB and
    // one BA.
    const CK_BYTE* message = block.data() + block.size() - kTrailer - length;
    if (!std::equal(data, data + length, message))
        return false;
    if (block.front() == 0x6A)
        return padding == message;
    const CK_BYTE* end = std::find_if(padding, message, [](CK_BYTE b) { return b != 0xBB; });
    return (block.front() == 0x4A || block.front() == 0x4B) &&
           (end == message || (*end == 0xBA && end + 1 == message));
}

// Leading zeros don't count on either side: 00 00 12 34 equals 12 34. The block has the length of
// the modulus, while the data may be shorter.
bool AreEqualNumbers(const SecretVector& block, const CK_BYTE* data, std::size_t length) {
    const auto isSet = [](CK_BYTE b) { return b != 0; };
    return std::equal(std::find_if(block.begin(), block.end(), isSet), block.end(),
                      std::find_if(data, data + length, isSet), data + length);
}

bool IsBlockOf(CK_MECHANISM_TYPE type, const SecretVector& block, const CK_BYTE* data,
               std::size_t length) {
    switch (type) {
    // The prefix is empty because the data are taken as they are; an application that wants a
    // digest's encoding in the block has put it there itself.
    case CKM_RSA_PKCS:
        return IsPkcs1Block(block, "", data, length);
    case CKM_RSA_9796:
        return Is9796Block(block, data, length);
    case CKM_RSA_X_509:
        return AreEqualNumbers(block, data, length);
    default:
        const DigestUse* use = FindDigestUse([&](const DigestUse& u) { return u.rsa == type; });
        // The last byte of the encoding is the length of the digest that follows, 0x20 for the 32
        // bytes of SHA-256. Data of another length can't be that digest.
        return use != nullptr && length == static_cast<std::size_t>(use->digestInfo.back()) &&
               IsPkcs1Block(block, use->digestInfo, data, length);
    }
}

// ---- Elliptic curves ----

ByteVectorBase View(const SecretVector& bytes) {
    return {bytes.data(), static_cast<int>(bytes.size())};
}

void SelectCurve(VC::CEcCrypto& ec, const SecretVector& parameters) {
    // The parameters are read as the DER encoding of an object identifier, so the curve must be a
    // named one.
    ec.SetParameters(VC::CObjectIdentifier(VC::CDerOctet(View(parameters))));
}

std::size_t OrderLength(const VC::CEcCrypto& ec) {
    // Bits are rounded up to bytes: an order of 521 bits takes 66.
    return (static_cast<std::size_t>(ec.GetOrderSize()) + 7) / 8;
}

// Finds the point 04 X Y in CKA_EC_POINT and makes it the key. False when there is none.
bool SetPoint(VC::CEcCrypto& ec, const SecretVector& attribute) {
    // The curve must be selected before, since it gives the field size. With a field of 32 bytes a
    // bare point has 65 bytes; wrapped in an OCTET STRING it has 67, and its tag is 04 as well.
    const int fieldLength = (ec.GetFieldSize() + 7) / 8;
    ByteVector point = View(attribute);
    // A bare point may well look like an element, so its length decides.
    if (point.size() != 1 + 2 * fieldLength)
        point = VC::CUniversalOctet<false, 4>(VC::CDerOctet(point)).Data();
    // The length is tested again because the content of the element may have any. Compressed
    // points, which start with 02 or 03, are refused.
    if (point.size() != 1 + 2 * fieldLength || point[0] != 4)
        return false;
    ec.SetPublicKey(point.substr(1, fieldLength), point.substr(1 + fieldLength, fieldLength));
    return true;
}

} // namespace

int hashAlgorithm(CK_MECHANISM_TYPE type) {
    // CKM_RSA_PKCS_PSS is in no row, as its digest is named only by its parameter, so it gives 0.
    const DigestUse* use = FindDigestUse([&](const DigestUse& u) {
        return u.itself == type || u.rsa == type || u.pss == type || u.ecdsa == type;
    });
    return use == nullptr ? 0 : use->digest;
}

std::size_t BlockCipher::BlockSize(CK_MECHANISM_TYPE type) {
    const BlockMode* mode = FindMode(type);
    return mode == nullptr ? 0 : mode->blockSize;
}

CK_RV BlockCipher::Init(const CK_MECHANISM& mechanism, bool isEncrypting) {
    const BlockMode* mode = FindMode(mechanism.mechanism);
    if (mode == nullptr)
        return LOGGED(CKR_MECHANISM_INVALID);
    if (mode->isCbc) {
        if (mechanism.pParameter == nullptr || mechanism.ulParameterLen != mode->blockSize)
            return LOGGED(CKR_MECHANISM_PARAM_INVALID);
        // DES fills only the first 8 of the 16 bytes, and its functions use no more.
        std::memcpy(m_iv.bytes, mechanism.pParameter, mode->blockSize);
    }
    m_type = mode->type;
    m_isEncrypting = isEncrypting;
    // Bytes left over from an earlier use must not get in front of the new data.
    m_pending.clear();
    return LOGGED(CKR_OK);
}

std::size_t BlockCipher::OutputLength(std::size_t inputLength) const {
    // With 3 bytes waiting, 4 more make 7, so DES writes nothing yet; 6 more make 9, and it writes
    // 8. Before Init the type has no row, and the remainder would be taken by 0.
    const std::size_t total = m_pending.size() + inputLength;
    return total - total % BlockSize(m_type);
}

CK_RV BlockCipher::Update(const SecretVector& key, const CK_BYTE* data, std::size_t length,
                          CK_BYTE* output) {
    const BlockMode& mode = *FindMode(m_type);
    const std::size_t whole = OutputLength(length);
    SecretVector joined;
    // The copy also lets the output lie over the caller's input. With 5 bytes waiting and 27 new
    // ones, 32 are written, which would otherwise overtake the bytes still to be read.
    if (!m_pending.empty()) {
        joined = m_pending;
        joined.insert(joined.end(), data, data + length);
        data = joined.data();
        length = joined.size();
    }

    // Deciphering in place overwrites the block that the next part is chained to.
    crypto::SecretBytes<16> next;
    // Without a whole block there is nothing to chain to: the chaining value stays, and the
    // pointers to the last block below would lie before their buffers.
    const bool isChained = mode.isCbc && whole > 0;
    if (isChained && !m_isEncrypting)
        std::memcpy(next.bytes, data + whole - mode.blockSize, mode.blockSize);
    // A failure returns before the chaining value and the waiting bytes are changed.
    if (!RunCipher(mode, key, data, whole, output, m_iv.bytes, m_isEncrypting))
        return LOGGED(CKR_FUNCTION_FAILED);
    // CBC chains to the last block of ciphertext, which is output when enciphering and input when
    // deciphering.
    if (isChained)
        std::memcpy(m_iv.bytes, m_isEncrypting ? output + whole - mode.blockSize : next.bytes,
                    mode.blockSize);
    // Only whole blocks were written, so the tail is intact even when output and input are one
    // buffer.
    m_pending.assign(data + whole, data + length);
    return LOGGED(CKR_OK);
}

CK_RV CCryptEngine::ComputeMac(CK_MECHANISM_TYPE type, const SecretVector& key, const CK_BYTE* data,
                               std::size_t length, CK_BYTE* mac) {
    const bool isDes3 = type == CKM_DES3_MAC;
    const CK_BYTE* k = key.data();
    // This is null for a DES key of 8 bytes, which matters only to 3-DES.
    const CK_BYTE* third = ThirdDesKey(key);
    // Without data the MAC would be the same for every key.
    if (length == 0 || (isDes3 ? third == nullptr : key.size() != 8))
        return LOGGED(CKR_FUNCTION_FAILED);
    const CK_BYTE iv[8] = {};
    crypto::SecretBytes<8> block;
    if ((isDes3 ? SYS_DES3_mac(data, length, block.bytes, iv, k, k + 8, third, 1)
                : SYS_DES_mac(data, length, block.bytes, iv, k, 1)) != 0)
        return LOGGED(CKR_FUNCTION_FAILED);
    // The MAC is the first half of the last cipher block, 4 of 8 bytes.
    std::memcpy(mac, block.bytes, kMacLength);
    return LOGGED(CKR_OK);
}

CK_RV CCryptEngine::CheckPssParameter(const CK_MECHANISM& mechanism, int* digest) {
    const auto parameter = ReadParameter<CK_RSA_PKCS_PSS_PARAMS>(mechanism);
    const DigestUse* use =
        parameter ? FindMaskedDigest(parameter->hashAlg, parameter->mgf) : nullptr;
    // A missing parameter leaves use null, so that test has to come before the parameter is read.
    // A mechanism that names its digest must agree with the parameter: CKM_SHA256_RSA_PKCS_PSS
    // with SHA-1 is refused. The salt length is later passed as an int.
    if (use == nullptr || parameter->sLen > INT_MAX ||
        (mechanism.mechanism != CKM_RSA_PKCS_PSS && mechanism.mechanism != use->pss))
        return LOGGED(CKR_MECHANISM_PARAM_INVALID);
    *digest = use->digest;
    return LOGGED(CKR_OK);
}

CK_RV CCryptEngine::CheckOaepParameter(const CK_MECHANISM& mechanism, int* digest) {
    const auto parameter = ReadParameter<CK_RSA_PKCS_OAEP_PARAMS>(mechanism);
    const DigestUse* use =
        parameter ? FindMaskedDigest(parameter->hashAlg, parameter->mgf) : nullptr;
    // An empty label may come with a null pointer, one with a length may not.
    if (use == nullptr || parameter->source != CKZ_DATA_SPECIFIED ||
        parameter->ulSourceDataLen > INT_MAX ||
        (parameter->ulSourceDataLen != 0 && parameter->pSourceData == nullptr))
        return LOGGED(CKR_MECHANISM_PARAM_INVALID);
    *digest = use->digest;
    return LOGGED(CKR_OK);
}

CK_RV CCryptEngine::Encrypt_RSA(const CK_MECHANISM& mechanism, const RsaPublicKey& key,
                                const CK_BYTE* data, std::size_t length, CK_BYTE* output) {
    const CK_MECHANISM_TYPE type = mechanism.mechanism;
    int digest = 0;
    std::size_t padding = 0;
    if (type == CKM_RSA_PKCS_OAEP) {
        if (const CK_RV rv = CheckOaepParameter(mechanism, &digest); rv != CKR_OK)
            return rv;
        padding = 2 * DigestLength(digest) + 2;
    } else if (type == CKM_RSA_PKCS) {
        padding = RSA_PKCS1_PADDING_SIZE;
    } else if (type != CKM_RSA_X_509) {
        return LOGGED(CKR_MECHANISM_INVALID);
    }
    // The key is checked before the lengths, which are measured against its modulus.
    if (!IsUsable(key))
        return LOGGED(CKR_FUNCTION_FAILED);
    if (length > key.modulus.size() || key.modulus.size() - length < padding)
        return LOGGED(CKR_DATA_LEN_RANGE);

    // Only CKM_RSA_X_509 is left for EncryptRaw. Data as long as the modulus but not below it pass
    // the length check and end in CKR_FUNCTION_FAILED.
    const bool isDone =
        type == CKM_RSA_PKCS_OAEP ? EncryptOaep(mechanism, digest, key, data, length, output)
        : type == CKM_RSA_PKCS    ? RunRsa(key, data, length, output, RSA_PKCS1_PADDING)
                                  : EncryptRaw(key, data, length, output);
    return LOGGED(isDone ? CKR_OK : CKR_FUNCTION_FAILED);
}

CK_RV CCryptEngine::Verify_RSA(const CK_MECHANISM& mechanism, const RsaPublicKey& key,
                               const CK_BYTE* data, std::size_t length, const CK_BYTE* signature,
                               std::size_t signatureLength) {
    if (length == 0)
        return LOGGED(CKR_DATA_INVALID);
    if (!IsUsable(key))
        return LOGGED(CKR_FUNCTION_FAILED);
    // PSS leaves here because its padding contains a salt: no expected block can be built from the
    // data alone.
    if (IsPss(mechanism.mechanism))
        return VerifyPss(mechanism, key, data, length, signature, signatureLength);
    // The length is tested first, as IsBelow reads as many bytes as the modulus has. A number that
    // isn't below the modulus would give the same block as its remainder, so one signature would
    // have several forms.
    if (signatureLength != key.modulus.size() || !IsBelow(signature, key.modulus))
        return LOGGED(CKR_SIGNATURE_INVALID);
    SecretVector block(signatureLength);
    // The library removes no padding, so IsBlockOf sees every byte of the block.
    if (!RunRsa(key, signature, signatureLength, block.data(), RSA_NO_PADDING))
        return LOGGED(CKR_FUNCTION_FAILED);
    return LOGGED(IsBlockOf(mechanism.mechanism, block, data, length) ? CKR_OK
                                                                      : CKR_SIGNATURE_INVALID);
}

CK_RV CCryptEngine::Verify_EC(const EcPublicKey& key, const CK_BYTE* digest, std::size_t length,
                              const CK_BYTE* signature, std::size_t signatureLength) {
    if (length == 0)
        return LOGGED(CKR_DATA_INVALID);
    try {
        VC::CEcCrypto ec;
        SelectCurve(ec, key.parameters);
        const std::size_t half = OrderLength(ec);
        // A signature is two numbers, each as long as the order: 64 bytes for an order of 256
        // bits. A key without a usable point is reported as an invalid signature too.
        if (!SetPoint(ec, key.point) || signatureLength != 2 * half)
            return LOGGED(CKR_SIGNATURE_INVALID);
        const int n = static_cast<int>(half);
        // ECDSA uses no more of a digest than the order has bytes.
        const ByteVectorBase used(digest, static_cast<int>(std::min(length, half)));
        const bool isValid =
            ec.Verify(used, ByteVectorBase(signature, n), ByteVectorBase(signature + n, n));
        return LOGGED(isValid ? CKR_OK : CKR_SIGNATURE_INVALID);
    } catch (const VC::CardFrameworkException&) {
        // Encodings or curves that the library rejects by an exception end here, as callers expect
        // a return code.
        return LOGGED(CKR_FUNCTION_FAILED);
    }
}

std::size_t CCryptEngine::EcSignatureLength(const SecretVector& parameters) {
    try {
        VC::CEcCrypto ec;
        SelectCurve(ec, parameters);
        // An order of 384 bits gives 2 * 48 = 96 bytes, the same length that Verify_EC demands.
        return 2 * OrderLength(ec);
    } catch (const VC::CardFrameworkException&) {
        return 0;
    }
}
