#include "DialogBridge/Protocol/ChannelCipher.h"

#include "support/PeerCipher.h"

#include <gtest/gtest.h>

#include <string>

namespace {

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
            EXPECT_EQ(AsText(enciphered),
                      test::PeerCipher(text, true, {chain.begin(), chain.end()}));
            const auto deciphered =
                VC::DecryptFromChannel(chain, enciphered.data(), enciphered.size());
            EXPECT_EQ(AsText(deciphered).substr(0, text.size()), text);
        }
    }
    EXPECT_TRUE(VC::DecryptFromChannel(other, "no whole block", 14).empty());
}
