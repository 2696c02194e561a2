// Memory for keys and other secrets, which is wiped before it is given back.
#pragma once

#include <openssl/crypto.h>

#include <cstddef>
#include <memory>
#include <vector>

namespace crypto {

// On the stack. Starts as zeros.
template <std::size_t Size>
struct SecretBytes {
    unsigned char bytes[Size] = {};

    SecretBytes() = default;
    ~SecretBytes() { OPENSSL_cleanse(bytes, Size); }
    SecretBytes(const SecretBytes&) = delete;
    SecretBytes& operator=(const SecretBytes&) = delete;
};

template <typename T>
struct WipingAllocator {
    using value_type = T;

    WipingAllocator() = default;
    template <typename U>
    WipingAllocator(const WipingAllocator<U>&) noexcept {}

    T* allocate(std::size_t count) { return std::allocator<T>().allocate(count); }
    void deallocate(T* memory, std::size_t count) noexcept {
        OPENSSL_cleanse(memory, count * sizeof(T));
        std::allocator<T>().deallocate(memory, count);
    }

    template <typename U>
    bool operator==(const WipingAllocator<U>&) const noexcept {
        return true;
    }
    template <typename U>
    bool operator!=(const WipingAllocator<U>&) const noexcept {
        return false;
    }
};

// Of any length.
using SecretVector = std::vector<unsigned char, WipingAllocator<unsigned char>>;

} // namespace crypto
