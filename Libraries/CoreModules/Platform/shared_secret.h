// Random bytes that processes of one user share and no file holds: the system forgets them when the
// last process that has them ends, however it ends.
#pragma once

#include <sys/types.h>

#include <array>
#include <utility>

namespace VC {

// One process's part in the bytes, until the object ends. A forked child has none.
class SharedSecret {
public:
    // What is known to all who may join, and tells the bytes from others with the same number.
    using Mark = std::array<unsigned char, 60>;
    using Bytes = std::array<unsigned char, 64>;

    SharedSecret() = default; // without bytes
    ~SharedSecret();
    SharedSecret(SharedSecret&& other) noexcept { *this = std::move(other); }
    SharedSecret& operator=(SharedSecret&& other) noexcept {
        std::swap(m_number, other.m_number);
        std::swap(m_memory, other.m_memory);
        std::swap(m_process, other.m_process);
        return *this;
    }

    // New bytes; without any when the system refuses.
    static SharedSecret Make(const Mark& mark);

    // Those that another process has made; without any when its last user has gone, or when it
    // lives in a container of its own.
    static SharedSecret Join(int number, const Mark& mark);

    // For Join. -1 without bytes.
    int Number() const { return m_number; }

    // Null without bytes.
    const Bytes* Get() const;

private:
    struct Memory;

    explicit SharedSecret(int number);

    int m_number = -1;
    Memory* m_memory = nullptr;
    pid_t m_process = 0;
};

} // namespace VC
