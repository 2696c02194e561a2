// How a card lets a terminal open a secure channel: its side of one protocol.
#pragma once

#include "FileCard.h"
#include "SecureChannel.h"

#include <optional>
#include <utility>

namespace test {

// Give it to an IasCard. The card calls it for every command that it has joined and unwrapped, so a
// handshake may also take place within another channel.
class Handshake {
public:
    virtual ~Handshake() = default;

    // The card gets power or is reset.
    virtual void Reset() = 0;
    // The answer to a command of the protocol, and nothing for those that the card is to handle.
    // The class has the bits of a proprietary command, and of one that others follow. Data that
    // can't be read may throw std::invalid_argument, which answers 6a80.
    virtual std::optional<FileCard::Answer> Execute(const FileCard::Command& command) = 0;

    // The channel that the last command opened, once. Its answer still goes through the one before.
    std::optional<SecureChannel> TakeChannel() { return std::exchange(m_opened, std::nullopt); }
    // Whether the terminal at the other end of that channel has proven what it is.
    bool IsTerminalKnown() const { return m_isTerminalKnown; }

protected:
    void Open(const SecureChannel& channel, bool isTerminalKnown) {
        m_opened = channel;
        m_isTerminalKnown = isTerminalKnown;
    }

private:
    bool m_isTerminalKnown = false;
    std::optional<SecureChannel> m_opened;
};

} // namespace test
