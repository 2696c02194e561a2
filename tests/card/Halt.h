// A card that takes its time to sign.
#pragma once

#include "Handshake.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdint>
#include <optional>

namespace test {

// Lets the card's signatures wait until the test goes on.
class Halt : public Handshake {
public:
    void Reset() override {}
    std::optional<FileCard::Answer> Execute(const FileCard::Command& command) override {
        constexpr std::uint8_t kSecurityOperation = 0x2A;
        if (command.ins == kSecurityOperation) {
            m_isReached = true;
            Becomes([this] { return m_isOver.load(); });
        }
        return std::nullopt;
    }
    void Await() const {
        EXPECT_TRUE(Becomes([this] { return m_isReached.load(); }));
    }
    void End() { m_isOver = true; }

private:
    std::atomic<bool> m_isReached{false};
    std::atomic<bool> m_isOver{false};
};

} // namespace test
