#include "SmartCardUtility/SRC/Values/SCUState.h"

#include <sstream>

namespace SCU {

std::string SCUStateToString(SCUState state) {
    constexpr struct {
        SCUState bit;
        const char* text;
    } kBits[] = {
        {State_Connected, " State_Connected |"},
        {State_Selected, " State_Selected |"},
        {State_Authenticated, " State_Authenticated |"},
        {State_LastUpdateVerified, " State_LastUpdateVerified |"},
        {State_LastUpdateIncremented, " State_LastUpdateIncremented"},
    };
    std::ostringstream text;
    text << "0x" << std::hex << state << ": (";
    if (state == State_Disconnected)
        text << " State_Disconnected";
    for (const auto& [bit, name] : kBits)
        if ((state & bit) != 0)
            text << name;
    text << ")";
    return text.str();
}

} // namespace SCU
