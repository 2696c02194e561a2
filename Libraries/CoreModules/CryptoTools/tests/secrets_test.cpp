// A generator that fails is put in OpenSSL's place with a deprecated call.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "CryptoTools/crypto_openssl.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>

#include <algorithm>
#include <numeric>
#include <thread>

using test::Bytes;

namespace {

constexpr int recover = 0;
constexpr int protect = 1;

// The length goes in as the room in out and comes back as the bytes written. Only success shrinks
// out, so after a failure a test can still compare all of it. Both arguments may be the same
// vector.
int SecureMemory(const Bytes& in, Bytes& out, int mode) {
    auto length = static_cast<std::uint32_t>(out.size());
    const int result = SYS_Secure_Memory(in.data(), static_cast<std::uint32_t>(in.size()),
                                         out.data(), &length, mode);
    if (result == 0)
        out.resize(length);
    return result;
}

// Bytes 1, 2, 3 and so on, so that a byte in the wrong place shows. They wrap to 0 after 255.
Bytes Secret(std::size_t length) {
    Bytes secret(length);
    std::iota(secret.begin(), secret.end(), static_cast<unsigned char>(1));
    return secret;
}

// Unlike SecureMemory, resizes out after a failure as well, which lets a test read the needed
// length from its size. The cap of 512 keeps an unexpected length from growing the vector without
// bound.
int Mask(const Bytes& in, const Bytes& key, Bytes& out, std::uint32_t mode) {
    auto length = static_cast<std::uint32_t>(out.size());
    const int result = SYS_MASK(in.data(), static_cast<std::uint32_t>(in.size()), key.data(),
                                static_cast<std::uint32_t>(key.size()), out.data(), &length, mode);
    out.resize(std::min<std::size_t>(length, 512));
    return result;
}

} // namespace

// Must be the first of its process to need the key of the secure memory.
TEST(Random, FailedGeneratorLeavesNothingInUse) {
    // OpenSSL keeps only a pointer to this, so the default generator must be back before the test
    // returns.
    RAND_METHOD broken = {};
    broken.bytes = [](unsigned char*, int) { return 0; };
    RAND_set_rand_method(&broken);
    unsigned char buffer[16];
    EXPECT_EQ(SYS_RAND(buffer, sizeof buffer), -1);
    // A plausible key, so that the missing random seed of OAEP is what makes the call fail.
    const Bytes modulus(128, 0xff), exponent = {3};
    Bytes out(128);
    EXPECT_EQ(SYS_RSA_OAEP_Encrypt(buffer, 1, exponent.data(), 1, modulus.data(), 128, nullptr, 0,
                                   SYS_HASH_SHA1, out.data()),
              -1);
    EXPECT_EQ(SecureMemory(Secret(8), out, protect), -1);
    EXPECT_EQ(SecureMemory(Bytes(16), out, recover), -1);
    // None of the failed calls wrote into the buffer or changed its size.
    EXPECT_EQ(out, Bytes(128));

    RAND_set_rand_method(nullptr);
    EXPECT_EQ(SYS_RAND(buffer, sizeof buffer), 0);
    EXPECT_EQ(SYS_RAND(buffer, -1), -1);
    // The earlier failure isn't final: with a working generator the key can now be made.
    ASSERT_EQ(SecureMemory(Secret(8), out, protect), 0);
    ASSERT_EQ(SecureMemory(out, out, recover), 0);
    EXPECT_EQ(out, Secret(8));
}

TEST(SecureMemory, RecoversWhatItProtectedInPlace) {
    for (std::size_t length : {0, 1, 15, 16, 17, 31, 32, 100}) {
        SCOPED_TRACE(length);
        Bytes secret = Secret(length);
        if (length > 1)
            secret.back() = 0; // not to be taken for padding
        // At least one byte of padding is added, so whole blocks grow by another: 15 gives 16, 16
        // gives 32 and 100 gives 112.
        const std::size_t protectedLength = length / 16 * 16 + 16;
        std::uint32_t size = 0;
        // Without an output buffer the call only reports the size.
        EXPECT_EQ(SYS_Secure_Memory(secret.data(), static_cast<std::uint32_t>(length), nullptr,
                                    &size, protect),
                  0);
        EXPECT_EQ(size, protectedLength);

        Bytes buffer = secret;
        buffer.resize(protectedLength);
        ASSERT_EQ(SYS_Secure_Memory(buffer.data(), static_cast<std::uint32_t>(length),
                                    buffer.data(), &size, protect),
                  0);
        Bytes apart(protectedLength);
        ASSERT_EQ(SecureMemory(secret, apart, protect), 0);
        // The same secret gives the same bytes each time, in place or not.
        EXPECT_EQ(buffer, apart);
        // A very short secret could equal its protected form by chance, and an empty one would
        // compare equal in any case.
        if (length >= 15) {
            EXPECT_FALSE(std::equal(secret.begin(), secret.end(), buffer.begin()));
        }

        // The exact length, not an upper bound; the padding has to be read for that.
        EXPECT_EQ(SYS_Secure_Memory(buffer.data(), size, nullptr, &size, recover), 0);
        EXPECT_EQ(size, length);
        // No room for the padding: recovering must manage with the secret's own length.
        Bytes exact(length);
        EXPECT_EQ(SecureMemory(apart, exact, recover), 0);
        EXPECT_EQ(exact, secret);
        ASSERT_EQ(SecureMemory(buffer, buffer, recover), 0);
        EXPECT_EQ(buffer, secret);
    }
}

TEST(SecureMemory, RefusesWhatItCannotServe) {
    Bytes stored(32);
    ASSERT_EQ(SecureMemory(Secret(20), stored, protect), 0);
    // 20 bytes need 32, so this is one byte short, as 19 is for the way back.
    Bytes small(31);
    EXPECT_EQ(SecureMemory(Secret(20), small, protect), -1);
    small.resize(19);
    EXPECT_EQ(SecureMemory(stored, small, recover), -1);
    EXPECT_EQ(small, Bytes(19));
    Bytes out(64);
    // Neither 17 bytes nor none can be a protected secret: the length is a multiple of 16 and at
    // least 16.
    EXPECT_EQ(SecureMemory(Bytes(17), out, recover), -1);
    EXPECT_EQ(SecureMemory({}, out, recover), -1);
    stored[15] ^= 1; // changes the last byte of the padding
    EXPECT_EQ(SecureMemory(stored, out, recover), -1);
    std::uint32_t length = 64;
    EXPECT_EQ(SYS_Secure_Memory(nullptr, 1, out.data(), &length, protect), -1);
    EXPECT_EQ(SYS_Secure_Memory(out.data(), 1, out.data(), nullptr, protect), -1);
    // Padding would bring the size to 4294967296, which no longer fits 32 bits, so even asking for
    // it fails.
    EXPECT_EQ(SYS_Secure_Memory(out.data(), UINT32_MAX, nullptr, &length, protect), -1);
}

TEST(SecureMemory, ThreadsShareOneKeyFromTheStart) {
    std::vector<Bytes> results(16, Bytes(16));
    std::vector<std::thread> threads;
    // Each thread writes to its own element, and the vector isn't resized while they run, so the
    // references stay valid.
    for (Bytes& result : results)
        threads.emplace_back([&result] { SecureMemory(Secret(8), result, protect); });
    for (std::thread& thread : threads)
        thread.join();
    for (const Bytes& result : results)
        EXPECT_EQ(result, results.front());
    // Had every call failed, the results would be equal, too, but all zero.
    EXPECT_NE(results.front(), Bytes(16));
}

// Programs still call us from exit handlers that run after OpenSSL's own.
TEST(Random, CallsAfterOpenSslShutDownFailCleanly) {
    // In a child, because OPENSSL_cleanup can't be undone within a process. The returned number
    // tells which step went wrong.
    test::ChildProcess child([](const test::ChildProcess::Parent&) {
        Bytes stored(16), out(128);
        const Bytes key(32, 1);
        if (SecureMemory(Secret(8), stored, protect) != 0)
            return 1;
        OPENSSL_cleanup();
        if (SYS_RAND(out.data(), 16) != -1 || SecureMemory(stored, out, recover) != -1)
            return 2;
        // The two report failure differently: SYS_HMAC with -1, SYS_CMAC_aes with 1.
        if (SYS_HMAC(SYS_HASH_SHA1, key.data(), 32, key.data(), 32, out.data()) != -1 ||
            SYS_CMAC_aes(key.data(), 32, out.data(), key.data(), 32, 1) != 1)
            return 3;
        if (SYS_RSA_exp(key.data(), 32, key.data(), 32, key.data(), 32, out.data(),
                        RSA_NO_PADDING) != -1)
            return 4;
        // Hashing is expected to work even now; its 0 becomes the child's result.
        return SYS_SHA256(key.data(), 32, out.data());
    });
    EXPECT_EQ(child.Join(), 0);
}

TEST(Mask, PadsAndRestores) {
    const Bytes key = {0x10, 0x20, 0x30};
    Bytes masked(16);
    ASSERT_EQ(Mask({1, 2, 3, 4}, key, masked, 1), 0);
    // The padding is 80 and then zeros up to a multiple of 8, and the key is repeated over it all:
    // 01 ^ 10 = 11, 04 ^ 10 = 14, 80 ^ 20 = a0, and the zeros show the key itself, 30 10 20.
    EXPECT_EQ(test::ToHex(masked), "11223314a0301020");
    // 503 is the longest that is accepted: it pads to 504, whereas 504 would pad to 512.
    for (std::size_t length : {1, 7, 8, 503}) {
        SCOPED_TRACE(length);
        // The previous round left it at the length of its result.
        masked.resize(512);
        ASSERT_EQ(Mask(Secret(length), key, masked, 1), 0);
        EXPECT_EQ(masked.size(), length / 8 * 8 + 8);
        Bytes plain(length);
        EXPECT_EQ(Mask(masked, key, plain, 0), 0);
        EXPECT_EQ(plain, Secret(length));
    }
}

TEST(Mask, RefusesWhatItCannotServe) {
    const Bytes key = {0x10};
    Bytes out(512);
    EXPECT_EQ(Mask(Secret(504), key, out, 1), 1);
    EXPECT_EQ(Mask(Bytes(512), key, out, 0), 1);
    EXPECT_EQ(Mask(Secret(8), key, out, 2), 1);
    EXPECT_EQ(Mask(Secret(8), {}, out, 1), 1);
    EXPECT_EQ(Mask(Bytes(8, 0x10), key, out, 0), 1); // only zeros below the mask
    // Unmasked this is 01 81 00. Below the zeros the marker must be 80, not 81.
    EXPECT_EQ(Mask({0x11, 0x91, 0x10}, key, out, 0), 1);
    EXPECT_EQ(Mask({0x90, 0x10}, key, out, 0), 1); // no data before the padding
    Bytes small(15);
    EXPECT_EQ(Mask(Secret(8), key, small, 1), 1);
    EXPECT_EQ(small.size(), 16U); // the capacity to come back with
}
