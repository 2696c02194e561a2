// Test vectors as their publishers printed them, in hexadecimal unless they are text.
#pragma once

#include "CryptoTools/crypto_openssl.h"

namespace vectors {

// One row pairs a message with its digest under one algorithm. The lengths are picked at the
// padding's edge: 56 characters plus the marker byte and an 8-byte length make 65, one more than a
// 64-byte block, so a second block is needed. For SHA-384 and SHA-512, 112 + 1 + 16 = 129 does the
// same to a block of 128.
struct Digest {
    int algorithm;
    // Hashed as the characters stand, not decoded from hexadecimal. No length is stored, so the
    // text ends at its terminating zero, which isn't part of the message.
    const char* message;
    // Two digits for a byte, so the length follows from the algorithm: 32 digits for MD5's 16
    // bytes, 128 for SHA-512's 64.
    const char* digest;
};

// RFC 1321, A.5; NIST's example values for FIPS 180-4 (one block, and two blocks).
inline constexpr Digest digests[] = {
    {SYS_HASH_MD5, "abc", "900150983cd24fb0d6963f7d28e17f72"},
    {SYS_HASH_MD5,
     "12345678901234567890123456789012345678901234567890123456789012345678901234567890",
     "57edf4a22be3c955ac49da2e2107b67a"},
    {SYS_HASH_SHA1, "abc", "a9993e364706816aba3e25717850c26c9cd0d89d"},
    {SYS_HASH_SHA1, "abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq",
     "84983e441c3bd26ebaae4aa1f95129e5e54670f1"},
    {SYS_HASH_SHA224, "abc", "23097d223405d8228642a477bda255b32aadbce4bda0b3f7e36c9da7"},
    {SYS_HASH_SHA224, "abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq",
     "75388b16512776cc5dba5da1fd890150b0c6455cb4f58b1952522525"},
    {SYS_HASH_SHA256, "abc", "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
    {SYS_HASH_SHA256, "abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq",
     "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1"},
    {SYS_HASH_SHA384, "abc",
     "cb00753f45a35e8bb5a03d699ac65007272c32ab0eded1631a8b605a43ff5bed"
     "8086072ba1e7cc2358baeca134c825a7"},
    {SYS_HASH_SHA384,
     "abcdefghbcdefghicdefghijdefghijkefghijklfghijklmghijklmnhijklmnoijklmnopjklmnopqklmnopqr"
     "lmnopqrsmnopqrstnopqrstu",
     "09330c33f71147e83d192fc782cd1b4753111b173b3b05d22fa08086e3b0f712"
     "fcc7c71a557e2db966c3e9fa91746039"},
    {SYS_HASH_SHA512, "abc",
     "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
     "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f"},
    {SYS_HASH_SHA512,
     "abcdefghbcdefghicdefghijdefghijkefghijklfghijklmghijklmnhijklmnoijklmnopjklmnopqklmnopqr"
     "lmnopqrsmnopqrstnopqrstu",
     "8e959b75dae313da8cf4f72814fc143f8f7779c6eb9f7fa17299aeadb6889018"
     "501d289e4900f7e4331b99dec4b5433ac7d329eeb6dd26545e96e55b874be909"},
};

struct Hmac {
    int algorithm;
    // Hexadecimal, unlike the message: "4a656665" stands for the four bytes 4a 65 66 65. Taken as
    // text it would be a key of eight bytes and give another MAC.
    const char* key;
    const char* message; // text
    // The whole output of the hash, not a shortened one.
    const char* mac;
};

// RFC 2202, test case 2; RFC 4231, test case 2.
inline constexpr Hmac hmacs[] = {
    {SYS_HASH_MD5, "4a656665", "what do ya want for nothing?", "750c783e6ab0b503eaa86e310a5db738"},
    {SYS_HASH_SHA1, "4a656665", "what do ya want for nothing?",
     "effcdf6ae5eb2fa2d27416d5f184df9c259a7c79"},
    {SYS_HASH_SHA224, "4a656665", "what do ya want for nothing?",
     "a30e01098bc6dbbf45690f3a7e9e6d0f8bbea2a39e6148008fd05e44"},
    {SYS_HASH_SHA256, "4a656665", "what do ya want for nothing?",
     "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843"},
    {SYS_HASH_SHA384, "4a656665", "what do ya want for nothing?",
     "af45d2e376484031617f78d2b58a6b1b9c7ef464f5a01b47e42ec3736322445e"
     "8e2240ca5e69e2c78b3239ecfab21649"},
    {SYS_HASH_SHA512, "4a656665", "what do ya want for nothing?",
     "164b7a7bfcf819e2e395fbe73b56e0a387bd64222e831fd610270cd7ea250554"
     "9758bf75c05a994a6d034f65f8f0e6fdcaeab1a34d4a6b4b636e070a38bce737"},
};

// One key with what it makes of the whole of aesPlain in two modes. The plaintext is 64 bytes,
// exactly four blocks, and both results have 64 bytes too, so they hold only if no padding block
// is added.
struct Aes {
    // Its length chooses the variant: 32, 48 or 64 digits are keys of 128, 192 or 256 bits.
    const char* key;
    const char* ecb;
    const char* cbc;
};

// NIST SP 800-38A, F.1 and F.2.
inline constexpr char aesPlain[] =
    "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51"
    "30c81c46a35ce411e5fbc1191a0a52eff69f2445df4f9b17ad2b417be66c3710";
// For the cbc results only; ECB takes no initialization vector.
inline constexpr char aesIv[] = "000102030405060708090a0b0c0d0e0f";
inline constexpr Aes aes[] = {
    {"2b7e151628aed2a6abf7158809cf4f3c",
     "3ad77bb40d7a3660a89ecaf32466ef97f5d3d58503b9699de785895a96fdbaaf"
     "43b1cd7f598ece23881b00e3ed0306887b0c785e27e8ad3f8223207104725dd4",
     "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2"
     "73bed6b8e3c1743b7116e69e222295163ff1caa1681fac09120eca307586e1a7"},
    {"8e73b0f7da0e6452c810f32b809079e562f8ead2522c6b7b",
     "bd334f1d6e45f25ff712a214571fa5cc974104846d0ad3ad7734ecb3ecee4eef"
     "ef7afd2270e2e60adce0ba2face6444e9a4b41ba738d6c72fb16691603c18e0e",
     "4f021db243bc633d7178183a9fa071e8b4d9ada9ad7dedf4e5e738763f69145a"
     "571b242012fb7ae07fa9baac3df102e008b0e27988598881d920a9e64f5615cd"},
    {"603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4",
     "f3eed1bdb5d2a03c064b5a7e3db181f8591ccb10d410ed26dc5ba74a31362870"
     "b6ed21b99ca6f4f9f153e7b1beafed1d23304b7a39f9f3ff067d8d8f9e24ecc7",
     "f58c4c04d6e5f1ba779eabfb5f7bfbd69cfc4e967edb808d679f777bc6702c7d"
     "39f23369a9d9bacfa530e26304231461b2eb05e2c39be9fcda6c19078c6a9d1b"},
};

// The length decides how CMAC treats the last block: 16 and 64 end on a whole block, 40 leaves 8
// bytes over that must be padded, and 0 counts as an incomplete block although there is no data.
struct Cmac {
    const char* key;
    // In bytes, not digits: 40 means the first 80 digits. It can't exceed the 64 bytes that
    // aesPlain has.
    std::size_t length; // of the beginning of aesPlain
    const char* mac;
};

// RFC 4493, section 4; NIST's example values for SP 800-38B.
inline constexpr Cmac cmacs[] = {
    {"2b7e151628aed2a6abf7158809cf4f3c", 0, "bb1d6929e95937287fa37d129b756746"},
    {"2b7e151628aed2a6abf7158809cf4f3c", 16, "070a16b46b4d4144f79bdd9dd04a287c"},
    {"2b7e151628aed2a6abf7158809cf4f3c", 40, "dfa66747de9ae63030ca32611497c827"},
    {"2b7e151628aed2a6abf7158809cf4f3c", 64, "51f0bebf7e3b9d92fc49741779363cfe"},
    {"8e73b0f7da0e6452c810f32b809079e562f8ead2522c6b7b", 16, "9e99a7bf31e710900662f65e617c5184"},
    {"603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4", 16,
     "28a7023f452e8f82bd4bf28d8c37c35c"},
};

// FIPS 81, tables B1 and C1: "Now is the time for all ".
inline constexpr char desPlain[] = "4e6f77206973207468652074696d6520666f7220616c6c20";
// Eight bytes, each with odd parity, so an implementation that checks the parity bits accepts it
// as well.
inline constexpr char desKey[] = "0123456789abcdef";
inline constexpr char desIv[] = "1234567890abcdef";
// 24 bytes for 24 bytes of plaintext: three blocks of 8, without padding.
inline constexpr char desEcb[] = "3fa40e8a984d48156a271787ab8883f9893d51ec4b563b53";
// Differs from desEcb from the first block on, because desIv is mixed into the plaintext before
// that block is encrypted.
inline constexpr char desCbc[] = "e5c7cdde872bf27c43e934008c389c0f683788499a7c05f6";

// NIST SP 800-67, B.1.
inline constexpr char des3Plain[] = "5468652071756663 6b2062726f776e20 666f78206a756d70";
// Three different keys of 8 bytes, in the order in which triple DES uses them: encrypt, decrypt,
// encrypt. The spaces only separate the blocks, here and in the two texts around it, so whatever
// decodes them has to skip spaces.
inline constexpr char des3Key[] = "0123456789abcdef 23456789abcdef01 456789abcdef0123";
inline constexpr char des3Ecb[] = "a826fd8ce53b855f cce21c8112256fe6 68d5c05dd9b6b900";

} // namespace vectors
