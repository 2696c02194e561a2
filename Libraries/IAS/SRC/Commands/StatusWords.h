// What cards answer to commands, as SCU::IsoException gives it to those who decide by it.
#pragma once

#include <optional>

namespace IAS::StatusWord {

constexpr unsigned short Success = 0x9000;
constexpr unsigned short WrongSecret = 0x6300; // 63C0 to 63CF also tell the tries that are left
constexpr unsigned short WrongLength = 0x6700;
// What the command needs wasn't verified on the card, or it needs a channel.
constexpr unsigned short SecurityNotSatisfied = 0x6982;
constexpr unsigned short Blocked = 0x6983;
constexpr unsigned short SecretNotUsable = 0x6984;
constexpr unsigned short WrongData = 0x6A80;
constexpr unsigned short NotFound = 0x6A82;
constexpr unsigned short NoSpace = 0x6A84;
constexpr unsigned short WrongP1P2 = 0x6A86;
constexpr unsigned short OffsetOutsideFile = 0x6B00;

// How many tries a PIN has left, where the card tells.
constexpr std::optional<int> TriesLeft(int statusWord) {
    if (statusWord >> 4 != 0x63C)
        return std::nullopt;
    return statusWord & 0x0F;
}

// How many bytes the card wants to be asked for, where it tells; 0 means 256.
constexpr std::optional<unsigned char> RightLength(int statusWord) {
    if (statusWord >> 8 != 0x6C)
        return std::nullopt;
    return static_cast<unsigned char>(statusWord & 0xFF);
}

// Whether no try of a PIN, finger or key is left.
constexpr bool IsBlocked(int statusWord) {
    return statusWord == Blocked || statusWord == SecretNotUsable || TriesLeft(statusWord) == 0;
}

// Whether the card has no such file or applet. For other things, see IsLasting in Failures.h.
constexpr bool IsMissing(int statusWord) {
    return statusWord == NotFound;
}

} // namespace IAS::StatusWord
