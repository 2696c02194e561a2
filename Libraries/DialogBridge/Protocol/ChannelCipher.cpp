/*
 * Enciphers and deciphers messages with triple DES in CBC mode, under a key that is fixed when the
 * library is built. Both directions go through Run, which needs whole blocks of 8 bytes: one fills
 * up with zeros, the other refuses a broken block. No state is kept between calls, so the caller
 * carries the chaining value from message to message.
 */
#include "DialogBridge/Protocol/ChannelCipher.h"

#include "CryptoTools/crypto_openssl.h"

#include <algorithm>

namespace VC {

namespace {

constexpr std::size_t kBlock = std::tuple_size<ChainingValue>::value;
constexpr char kKey[] = VC_DIALOG_KEY;

// Printable text can't be one of the weak keys.
constexpr bool IsKeyPart(char character) {
    // DES keys have odd parity in each byte: "a" (0x61) has three bits set and passes, "c" (0x63)
    // has four and doesn't.
    bool isOdd = false;
    for (int bits = character; bits > 0; bits >>= 1)
        isOdd ^= (bits & 1) != 0;
    return isOdd && character > ' ' && character < 0x7F;
}
constexpr bool IsKey(const char* text) {
    for (std::size_t i = 0; i < 3 * kBlock; ++i) {
        if (!IsKeyPart(text[i]))
            return false;
    }
    return true;
}
// The size counts the ending zero, so it must be 25. It is compared first, which keeps IsKey from
// reading beyond a shorter text.
static_assert(sizeof kKey == 3 * kBlock + 1 && IsKey(kKey),
              "VC_DIALOG_KEY: 24 printable characters, each with an odd number of bits set");

crypto::SecretVector Run(const ChainingValue& chain, const crypto::SecretVector& input,
                         bool encrypt) {
    const auto* key = reinterpret_cast<const unsigned char*>(kKey);
    crypto::SecretVector output(input.size());
    const int failure = SYS_DES3_cbc(input.data(), input.size(), output.data(), chain.data(),
                                     key + 2 * kBlock, key + kBlock, key, encrypt);
    return failure ? crypto::SecretVector() : output;
}

} // namespace

crypto::SecretVector EncryptForChannel(const ChainingValue& chain, const void* data,
                                       std::size_t length) {
    const auto* bytes = static_cast<const unsigned char*>(data);
    // Rounds up to whole blocks: 13 bytes become 16, while 16 stay 16 and 0 stay 0. The length
    // itself isn't stored, so the receiver can't tell filling from zeros of the message.
    crypto::SecretVector padded((length + kBlock - 1) / kBlock * kBlock);
    std::copy(bytes, bytes + length, padded.begin());
    return Run(chain, padded, true);
}

crypto::SecretVector DecryptFromChannel(const ChainingValue& chain, const void* data,
                                        std::size_t length) {
    const auto* bytes = static_cast<const unsigned char*>(data);
    if (length % kBlock != 0)
        return {};
    return Run(chain, crypto::SecretVector(bytes, bytes + length), false);
}

} // namespace VC
