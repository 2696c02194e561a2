#include "TestSupport.h"
#include "published_vectors.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

using test::Bytes;
using test::FromHex;
using test::ToHex;

TEST(Ciphers, PublishedAesBothWaysAndInPlace) {
    const Bytes plain = FromHex(vectors::aesPlain);
    const Bytes iv = FromHex(vectors::aesIv);
    for (const vectors::Aes& vector : vectors::aes) {
        SCOPED_TRACE(vector.key);
        const Bytes key = FromHex(vector.key);
        Bytes data = plain;
        const auto ecb = [&](int encrypt) {
            return SYS_AES_ecb(data.data(), data.size(), data.data(), key.data(), key.size(),
                               encrypt);
        };
        const auto cbc = [&](int encrypt) {
            return SYS_AES_cbc(data.data(), data.size(), data.data(), iv.data(), key.data(),
                               key.size(), encrypt);
        };
        EXPECT_EQ(ecb(1), 0);
        EXPECT_EQ(ToHex(data), vector.ecb);
        EXPECT_EQ(ecb(0), 0);
        EXPECT_EQ(data, plain);
        EXPECT_EQ(cbc(2), 0); // any number but 0 enciphers
        EXPECT_EQ(ToHex(data), vector.cbc);
        EXPECT_EQ(cbc(0), 0);
        EXPECT_EQ(data, plain);
    }
}

TEST(Ciphers, PublishedDesBothWays) {
    const Bytes plain = FromHex(vectors::desPlain);
    const Bytes key = FromHex(vectors::desKey);
    const Bytes iv = FromHex(vectors::desIv);
    Bytes data(plain.size());
    EXPECT_EQ(SYS_DES_ecb(plain.data(), plain.size(), data.data(), key.data(), 1), 0);
    EXPECT_EQ(ToHex(data), vectors::desEcb);
    EXPECT_EQ(SYS_DES_ecb(data.data(), data.size(), data.data(), key.data(), 0), 0);
    EXPECT_EQ(data, plain);
    EXPECT_EQ(SYS_DES_cbc(plain.data(), plain.size(), data.data(), iv.data(), key.data(), 1), 0);
    EXPECT_EQ(ToHex(data), vectors::desCbc);
    EXPECT_EQ(SYS_DES_cbc(data.data(), data.size(), data.data(), iv.data(), key.data(), 0), 0);
    EXPECT_EQ(data, plain);

    Bytes mac(8);
    EXPECT_EQ(SYS_DES_mac(plain.data(), plain.size(), mac.data(), iv.data(), key.data(), 1), 0);
    EXPECT_EQ(ToHex(mac), std::string(vectors::desCbc).substr(32));
    EXPECT_EQ(SYS_DES_mac(plain.data(), 0, mac.data(), iv.data(), key.data(), 1), 0);
    EXPECT_EQ(ToHex(mac), std::string(vectors::desCbc).substr(32));
}

TEST(Ciphers, TripleDesMatchesPublishedAndPeer) {
    const Bytes plain = FromHex(vectors::des3Plain);
    const Bytes key = FromHex(vectors::des3Key);
    const unsigned char *key1 = &key[0], *key2 = &key[8], *key3 = &key[16];
    const Bytes iv = FromHex(vectors::desIv);
    Bytes data(plain.size());
    EXPECT_EQ(SYS_DES3_ecb(plain.data(), plain.size(), data.data(), key1, key2, key3, 1), 0);
    EXPECT_EQ(data, FromHex(vectors::des3Ecb));
    EXPECT_EQ(SYS_DES3_ecb(data.data(), data.size(), data.data(), key1, key2, key3, 0), 0);
    EXPECT_EQ(data, plain);

    Bytes expected(plain.size());
    int written = 0;
    EVP_CIPHER_CTX* peer = EVP_CIPHER_CTX_new();
    EVP_EncryptInit_ex(peer, EVP_des_ede3_cbc(), nullptr, key.data(), iv.data());
    EVP_CIPHER_CTX_set_padding(peer, 0);
    EVP_EncryptUpdate(peer, expected.data(), &written, plain.data(),
                      static_cast<int>(plain.size()));
    EVP_CIPHER_CTX_free(peer);

    EXPECT_EQ(SYS_DES3_cbc(plain.data(), plain.size(), data.data(), iv.data(), key1, key2, key3, 1),
              0);
    EXPECT_EQ(data, expected);
    EXPECT_EQ(SYS_DES3_cbc(data.data(), data.size(), data.data(), iv.data(), key1, key2, key3, 0),
              0);
    EXPECT_EQ(data, plain);
    Bytes mac(8);
    EXPECT_EQ(SYS_DES3_mac(plain.data(), plain.size(), mac.data(), iv.data(), key1, key2, key3, 1),
              0);
    EXPECT_EQ(mac, Bytes(expected.end() - 8, expected.end()));
}

TEST(Ciphers, PublishedCmacs) {
    const Bytes plain = FromHex(vectors::aesPlain);
    for (const vectors::Cmac& vector : vectors::cmacs) {
        SCOPED_TRACE(vector.mac);
        const Bytes key = FromHex(vector.key);
        Bytes mac(16);
        EXPECT_EQ(SYS_CMAC_aes(plain.data(), vector.length, mac.data(), key.data(), key.size(), 0),
                  0);
        EXPECT_EQ(mac, Bytes(16));
        EXPECT_EQ(SYS_CMAC_aes(plain.data(), vector.length, mac.data(), key.data(), key.size(), 1),
                  0);
        EXPECT_EQ(ToHex(mac), vector.mac);
    }
}

TEST(Ciphers, RefusedLengthsWriteNothing) {
    const Bytes in(32, 1), key(32, 2), iv(16, 3);
    const unsigned char *i = in.data(), *k = key.data(), *v = iv.data();
    Bytes out(32);
    unsigned char* o = out.data();
    EXPECT_EQ(SYS_DES_ecb(i, 15, o, k, 1), 1);
    EXPECT_EQ(SYS_DES_cbc(i, 15, o, v, k, 1), 1);
    EXPECT_EQ(SYS_DES_mac(i, 15, o, v, k, 1), 1);
    EXPECT_EQ(SYS_DES3_ecb(i, 15, o, k, k, k, 1), 1);
    EXPECT_EQ(SYS_DES3_cbc(i, 15, o, v, k, k, k, 1), 1);
    EXPECT_EQ(SYS_DES3_mac(i, 15, o, v, k, k, k, 1), 1);
    EXPECT_EQ(SYS_AES_ecb(i, 15, o, k, 16, 1), 1);
    EXPECT_EQ(SYS_AES_cbc(i, 24, o, v, k, 16, 1), 1);
    EXPECT_EQ(SYS_AES_ecb(i, 16, o, k, 20, 1), 1);
    EXPECT_EQ(SYS_AES_cbc(i, 16, o, v, k, 20, 1), 1);
    EXPECT_EQ(SYS_CMAC_aes(i, 16, o, k, 20, 1), 1);
    EXPECT_EQ(out, Bytes(32));
}
