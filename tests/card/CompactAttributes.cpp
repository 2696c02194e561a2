/*
 * Finds a condition in compact attributes by counting the access bits above it, or adds a channel
 * to all but Never. Empty attributes give Never, or stay empty.
 */
#include "CompactAttributes.h"

#include <algorithm>

namespace test {

std::uint8_t ConditionOf(const Bytes& attributes, std::uint8_t access) {
    if (attributes.empty() || (attributes.front() & access) == 0)
        return ConditionByte::Never;
    // With 43 in front and access 02 only bit 40 counts, so the condition is at place 2.
    std::size_t place = 1;
    for (unsigned bit = 0x40; bit > access; bit >>= 1)
        place += (attributes.front() & bit) != 0;
    return place < attributes.size() ? attributes[place] : std::uint8_t(ConditionByte::Never);
}

Bytes WithChannel(Bytes attributes) {
    constexpr std::uint8_t kFirstEnvironment = 1;
    const auto withChannel = [](std::uint8_t condition) -> std::uint8_t {
        if (condition == ConditionByte::Never)
            return condition;
        if (condition == ConditionByte::Always)
            return ConditionByte::Channel | kFirstEnvironment;
        // Beside a PIN or terminal the All bit is needed, else the channel alone would do: 11
        // becomes d1, but 01 becomes 41.
        const bool hasOthers = (condition & (ConditionByte::User | ConditionByte::Terminal)) != 0;
        return condition | ConditionByte::Channel | (hasOthers ? ConditionByte::All : 0);
    };
    if (!attributes.empty())
        std::transform(attributes.begin() + 1, attributes.end(), attributes.begin() + 1,
                       withChannel);
    return attributes;
}

} // namespace test
