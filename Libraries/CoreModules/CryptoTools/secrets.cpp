#include "crypto_openssl.h"
#include "openssl_support.h"

#include <openssl/rand.h>

#include <atomic>
#include <cstring>
#include <mutex>

namespace {

using crypto::SecretBytes;

constexpr std::uint32_t block = 16;
constexpr std::uint32_t largestMasked = 511;
constexpr unsigned char paddingMark = 0x80;

// The key under which this process keeps its secrets. Plain static data: it stays usable while exit
// handlers run.
struct MemoryKey {
    unsigned char key[32];
    unsigned char iv[block];
};
MemoryKey memoryKey;
std::atomic<bool> memoryKeyExists{false};
std::mutex memoryKeyMutex;

// Null when the random generator fails; the next call tries again.
const MemoryKey* GetMemoryKey() {
    if (memoryKeyExists.load(std::memory_order_acquire))
        return &memoryKey;
    const std::lock_guard<std::mutex> lock(memoryKeyMutex);
    if (memoryKeyExists.load(std::memory_order_relaxed))
        return &memoryKey;
    if (SYS_RAND(&memoryKey, sizeof memoryKey) != 0)
        return nullptr;
    memoryKeyExists.store(true, std::memory_order_release);
    return &memoryKey;
}

int Cbc(const MemoryKey& key, const unsigned char* input, std::uint32_t length,
        unsigned char* output, const unsigned char* iv, int encrypt) {
    return SYS_AES_cbc(input, length, output, iv, key.key, sizeof key.key, encrypt);
}

// The length of the data before a mark that only zeros follow, or -1 without one.
int LengthBeforeMark(const unsigned char* bytes, std::uint32_t length) {
    while (length > 0 && bytes[length - 1] == 0)
        --length;
    return length > 0 && bytes[length - 1] == paddingMark ? static_cast<int>(length) - 1 : -1;
}

// Both directions treat the last block, the one with the padding, apart from the whole blocks
// before it. So no copy of the secret is needed, and none ever stands in the protected output.

int Protect(const unsigned char* input, std::uint32_t inputLength, unsigned char* output,
            std::uint32_t* outputLength) {
    const std::uint32_t wholeBlocks = inputLength / block * block;
    if (wholeBlocks > UINT32_MAX - block)
        return -1;
    const std::uint32_t protectedLength = wholeBlocks + block;
    if (output == nullptr) {
        *outputLength = protectedLength;
        return 0;
    }
    const MemoryKey* key = GetMemoryKey();
    if (*outputLength < protectedLength || key == nullptr)
        return -1;

    SecretBytes<block> last;
    const std::uint32_t rest = inputLength - wholeBlocks;
    if (rest > 0)
        std::memcpy(last.bytes, input + wholeBlocks, rest);
    last.bytes[rest] = paddingMark;
    if (wholeBlocks > 0 && Cbc(*key, input, wholeBlocks, output, key->iv, 1) != 0)
        return -1;
    const unsigned char* chain = wholeBlocks > 0 ? output + wholeBlocks - block : key->iv;
    if (Cbc(*key, last.bytes, block, output + wholeBlocks, chain, 1) != 0)
        return -1;
    *outputLength = protectedLength;
    return 0;
}

int Recover(const unsigned char* input, std::uint32_t inputLength, unsigned char* output,
            std::uint32_t* outputLength) {
    if (inputLength == 0 || inputLength % block != 0)
        return -1;
    const MemoryKey* key = GetMemoryKey();
    if (key == nullptr)
        return -1;

    SecretBytes<block> last;
    const std::uint32_t wholeBlocks = inputLength - block;
    const unsigned char* chain = wholeBlocks > 0 ? input + wholeBlocks - block : key->iv;
    if (Cbc(*key, input + wholeBlocks, block, last.bytes, chain, 0) != 0)
        return -1;
    const int rest = LengthBeforeMark(last.bytes, block);
    if (rest < 0)
        return -1;
    const std::uint32_t dataLength = wholeBlocks + static_cast<std::uint32_t>(rest);
    if (output != nullptr) {
        if (*outputLength < dataLength)
            return -1;
        if (wholeBlocks > 0 && Cbc(*key, input, wholeBlocks, output, key->iv, 0) != 0)
            return -1;
        std::memcpy(output + wholeBlocks, last.bytes, static_cast<std::size_t>(rest));
    }
    *outputLength = dataLength;
    return 0;
}

} // namespace

int SYS_RAND(void* buffer, std::int32_t length) {
    if (length < 0 || !crypto::OpenSslAvailable())
        return -1;
    const crypto::ErrorQueueGuard guard;
    return RAND_bytes(static_cast<unsigned char*>(buffer), length) == 1 ? 0 : -1;
}

int SYS_RAND_seed(const void* buffer, std::int32_t length) {
    if (length > 0 && crypto::OpenSslAvailable()) {
        const crypto::ErrorQueueGuard guard;
        RAND_seed(buffer, length);
    }
    return 0;
}

void SYS_CLEAN(void* buffer, std::size_t length) {
    OPENSSL_cleanse(buffer, length);
}

int SYS_MASK(const unsigned char* input, std::uint32_t inputLength, const unsigned char* key,
             std::uint32_t keyLength, unsigned char* output, std::uint32_t* outputLength,
             std::uint32_t mode) {
    if (input == nullptr || inputLength == 0 || inputLength > largestMasked || mode > 1)
        return 1;
    const bool mask = mode == 1;
    const std::uint32_t workLength = mask ? inputLength / 8 * 8 + 8 : inputLength;
    if (workLength > largestMasked)
        return 1;
    if (mask && output == nullptr) {
        *outputLength = workLength;
        return 0;
    }
    if (keyLength == 0)
        return 1;

    SecretBytes<largestMasked> work;
    std::memcpy(work.bytes, input, inputLength);
    if (mask)
        work.bytes[inputLength] = paddingMark;
    for (std::uint32_t i = 0; i < workLength; ++i)
        work.bytes[i] ^= key[i % keyLength];

    std::uint32_t resultLength = workLength;
    if (!mask) {
        const int dataLength = LengthBeforeMark(work.bytes, workLength);
        if (dataLength < 1)
            return 1;
        resultLength = static_cast<std::uint32_t>(dataLength);
    }
    if (output != nullptr) {
        if (*outputLength < resultLength) {
            *outputLength = workLength;
            return 1;
        }
        std::memcpy(output, work.bytes, resultLength);
    }
    *outputLength = resultLength;
    return 0;
}

int SYS_Secure_Memory(const unsigned char* input, std::uint32_t inputLength, unsigned char* output,
                      std::uint32_t* outputLength, int mode) {
    if (outputLength == nullptr || (input == nullptr && inputLength != 0))
        return -1;
    return mode == 1 ? Protect(input, inputLength, output, outputLength)
                     : Recover(input, inputLength, output, outputLength);
}
