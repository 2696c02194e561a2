// Named shared memory whose content is a structure.
#pragma once

#include "CoreLib/CardFrameworkException.h"
#include "SmartCardUtility/SRC/SharedState/SharedMemory.h"

#include <cstdint>
#include <cstring>
#include <string>
#include <utility>

namespace IAS {

// A 32-bit field in host byte order at any address.
class SharedNumber {
public:
    SharedNumber() = default;
    SharedNumber(std::uint32_t value) { std::memcpy(m_bytes, &value, sizeof m_bytes); }
    operator std::uint32_t() const {
        std::uint32_t value = 0;
        std::memcpy(&value, m_bytes, sizeof value);
        return value;
    }

private:
    unsigned char m_bytes[4];
};

// Every use needs a named lock of the block, and Follow first.
template <typename Content>
class SharedBlock {
public:
    static_assert(alignof(Content) == 1, "the memory isn't aligned");

    explicit SharedBlock(std::string name) : m_name(std::move(name)) {}

    // True when the block was joined by this call: it is zeros then, or what others have written.
    // Throws VC::CardFrameworkException when the block can't be had.
    bool Follow() {
        if (m_memory.IsOpen() && !m_memory.Renew())
            return false;
        if (!m_memory.IsOpen())
            m_memory.Connect(m_name, sizeof(Content));
        if (m_memory.GetLength() < static_cast<int>(sizeof(Content))) {
            m_memory.Disconnect();
            throw VC::CardFrameworkException(VC::ExcFail);
        }
        return true;
    }
    void Leave() { m_memory.Disconnect(); }

    Content& operator*() const { return *reinterpret_cast<Content*>(m_memory.GetBuffer(0)); }
    Content* operator->() const { return &**this; }
    const SYS_ShmHandle* Handle() const { return m_memory.GetHandle(); }
    const std::string& Name() const { return m_name; }

private:
    const std::string m_name;
    SCU::SharedMemory m_memory;
};

} // namespace IAS
