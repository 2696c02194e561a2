// What protects the messages between cards and terminals: triple DES, and AES.
#pragma once

#include "TestSupport.h"

#include <openssl/evp.h>

#include <cstdint>

namespace test {

enum class Cipher { TripleDes, Aes };

Bytes Random(std::size_t length);
std::size_t BlockLength(Cipher cipher);

// One of the keys that a shared secret gives, which are numbered from 1.
Bytes DeriveKey(const Bytes& secret, std::uint8_t number, const EVP_MD* digest, std::size_t length);

// As ISO/IEC 7816-4 does it, up to whole blocks.
void Pad(Bytes& data, std::size_t block);

// These throw std::invalid_argument for data that aren't whole blocks.

// CBC; the vector is a block.
Bytes Encrypt(Cipher cipher, const Bytes& key, const Bytes& vector, const Bytes& data);
Bytes Decrypt(Cipher cipher, const Bytes& key, const Bytes& vector, const Bytes& data);

// One block: for triple DES algorithm 3 of ISO/IEC 9797-1, else a CMAC. Padding is the caller's.
Bytes Mac(Cipher cipher, const Bytes& key, const Bytes& data);

} // namespace test
