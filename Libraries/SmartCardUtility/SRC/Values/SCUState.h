// What a card unit has reached with its card.
#pragma once

#include <cstdint>
#include <string>

namespace SCU {

// A set of these bits.
using SCUState = std::uint32_t;
constexpr SCUState State_Disconnected = 0;
constexpr SCUState State_Connected = 1;
constexpr SCUState State_Selected = 2;
constexpr SCUState State_Authenticated = 4;
constexpr SCUState State_LastUpdateVerified = 8;
constexpr SCUState State_LastUpdateIncremented = 16;

// For traces: "0x3: ( State_Connected | State_Selected |)".
std::string SCUStateToString(SCUState state);

} // namespace SCU
