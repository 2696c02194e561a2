#include "DialogBridge/Protocol/ChannelCipher.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <memory>
#include <string>

namespace {

// The parts of the key in the order in which the cipher takes them.
constexpr char kKeys[] = "Qp1yLa7WXs2hJd8nTk4vRb7m";

std::string OpenSslCipher(std::string text, const VC::ChainingValue& chain) {
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(
        EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    text.resize((text.size() + 7) / 8 * 8, '\0');
    std::string result(text.size(), '\0');
    int length = 0;
    EVP_EncryptInit_ex(context.get(), EVP_des_ede3_cbc(), nullptr,
                       reinterpret_cast<const unsigned char*>(kKeys), chain.data());
    EVP_CIPHER_CTX_set_padding(context.get(), 0);
    EVP_EncryptUpdate(context.get(), reinterpret_cast<unsigned char*>(result.data()), &length,
                      reinterpret_cast<const unsigned char*>(text.data()),
                      static_cast<int>(text.size()));
    return result;
}

std::string AsText(const crypto::SecretVector& bytes) {
    return {bytes.begin(), bytes.end()};
}

} // namespace

TEST(ChannelCipher, IsTripleDesOverZeroFilledBlocks) {
    const VC::ChainingValue other = {9, 8, 7, 6, 5, 4, 3, 2};
    for (const VC::ChainingValue& chain : {VC::kFirstChainingValue, other}) {
        for (const std::string& text :
             {std::string(), std::string("8 bytes!"), std::string("pcan-1234567890-", 17),
              std::string(618, 'x')}) {
            const auto enciphered = VC::EncryptForChannel(chain, text.data(), text.size());
            EXPECT_EQ(AsText(enciphered), OpenSslCipher(text, chain));
            const auto deciphered =
                VC::DecryptFromChannel(chain, enciphered.data(), enciphered.size());
            EXPECT_EQ(AsText(deciphered).substr(0, text.size()), text);
        }
    }
    EXPECT_TRUE(VC::DecryptFromChannel(other, "no whole block", 14).empty());
}
