// For tests that kill processes.
#pragma once

#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

namespace test {

// The call's result. The service resets the card of a dead process a moment after it has given it
// to another one; who is hit by that repeats what he did.
template <typename Call>
auto DespiteReset(const Call& call) {
    try {
        return call();
    } catch (const SCU::PCSCResetException&) {
        return call();
    }
}

} // namespace test
