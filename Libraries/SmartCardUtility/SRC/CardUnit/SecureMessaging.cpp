#include "SmartCardUtility/SRC/CardUnit/SecureMessaging.h"

#include "CoreLib/CardFrameworkException.h"
#include "CryptoTools/crypto_openssl.h"

#include <algorithm>

namespace SCU {

namespace {

constexpr int kBlock = 8;
constexpr unsigned char kZeros[kBlock] = {};

VC::ByteVector Cipher(const VC::ByteVectorBase& text, const VC::ByteVectorBase& key1,
                      const VC::ByteVectorBase& key2, bool encrypt,
                      const char* failure = SecureMessaging::kCipherFailed) {
    VC::Require(key1.size() >= kBlock && key2.size() >= kBlock);
    VC::ByteVector result;
    result.resize(text.size(), 0);
    const int error =
        SYS_DES3_cbc(text.begin(), static_cast<std::size_t>(text.size()), result.begin(), kZeros,
                     key1.begin(), key2.begin(), key1.begin(), encrypt ? 1 : 0);
    VC::Require(error == 0, failure);
    return result;
}

VC::ByteVectorBase SecondHalf(const VC::ByteVectorBase& key) {
    return {kBlock, key};
}

} // namespace

VC::ByteVector SecureMessaging::f_Xor(const VC::ByteVector& text, const VC::ByteVectorBase& mask) {
    VC::ByteVector result = text;
    for (int i = 0; i < std::min(text.size(), mask.size()); ++i)
        result[i] ^= mask[i];
    return result;
}

void SecureMessaging::add_One(VC::ByteVector& counter) {
    for (int i = counter.size() - 1; i >= 0 && ++counter[i] == 0; --i)
        continue;
}

VC::ByteVector SecureMessaging::des3_16(const VC::ByteVectorBase& block,
                                        const VC::ByteVectorBase& keyA,
                                        const VC::ByteVectorBase& keyB) {
    return Cipher(block, keyA, keyB, true) += Cipher(block, keyB, keyA, true);
}

VC::ByteVector SecureMessaging::Encrypt(const VC::ByteVectorBase& text,
                                        const VC::ByteVectorBase& key, const char* failure) {
    return Cipher(text, key, SecondHalf(key), true, failure);
}

VC::ByteVector SecureMessaging::Decrypt(const VC::ByteVectorBase& text,
                                        const VC::ByteVectorBase& key, const char* failure) {
    return Cipher(text, key, SecondHalf(key), false, failure);
}

VC::ByteVector SecureMessaging::Pad(const VC::ByteVectorBase& text) {
    VC::ByteVector padded = text;
    padded.Append(static_cast<unsigned char>(0x80));
    padded.resize((padded.size() + kBlock - 1) / kBlock * kBlock, 0);
    return padded;
}

VC::ByteVector SecureMessaging::retail_MAC(const VC::ByteVectorBase& data, VC::ByteVector& ssc,
                                           const VC::ByteVectorBase& key) {
    VC::Require(ssc.size() == kBlock && key.size() == 2 * kBlock);
    if (ssc.Max() != 0)
        add_One(ssc);
    // All blocks but the last one are chained with the first half of the key only.
    const VC::ByteVector covered = VC::ByteVector(ssc) += Pad(data);
    const int lastBlock = covered.size() - kBlock;
    VC::ByteVector mac(kZeros, kBlock);
    const int error = SYS_DES_mac(covered.begin(), static_cast<std::size_t>(lastBlock), mac.begin(),
                                  kZeros, key.begin(), 1);
    VC::Require(error == 0, "SYS_DES_mac failed.");
    return Encrypt(f_Xor(mac, VC::ByteVectorBase(lastBlock, covered)), key);
}

} // namespace SCU
