// The cipher of the dialogs as other programs have it, with nothing of the library in it.
#pragma once

#include <openssl/evp.h>

#include <memory>
#include <stdexcept>
#include <string>

namespace test {

// Zeros fill the last block.
inline std::string PeerCipher(std::string text, bool encrypt,
                              const std::string& chain = std::string(8, '\1')) {
    const std::string parts = VC_DIALOG_KEY;
    const std::string key = parts.substr(16) + parts.substr(8, 8) + parts.substr(0, 8);
    const auto bytes = [](const std::string& s) {
        return reinterpret_cast<const unsigned char*>(s.data());
    };
    text.resize((text.size() + 7) / 8 * 8, '\0');
    std::string result(text.size(), '\0');
    int length = 0;
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(
        EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    if (EVP_CipherInit_ex(context.get(), EVP_des_ede3_cbc(), nullptr, bytes(key), bytes(chain),
                          encrypt) != 1 ||
        EVP_CIPHER_CTX_set_padding(context.get(), 0) != 1 ||
        EVP_CipherUpdate(context.get(), reinterpret_cast<unsigned char*>(result.data()), &length,
                         bytes(text), static_cast<int>(text.size())) != 1)
        throw std::runtime_error("no cipher");
    return result;
}

} // namespace test
