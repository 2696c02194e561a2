// Which failures are reasons to go on without something.
#pragma once

#include "IAS/SRC/Commands/CardException.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

#include <stdexcept>

namespace IAS {

// Whether the call came to its end. What the card or its data make fail is no reason to give up,
// but a failure of the reader is: that is thrown.
template <typename Call>
bool Succeeds(const Call& call) {
    try {
        call();
        return true;
    } catch (const SCU::SCardCommException&) {
        throw;
    } catch (const VC::CardFrameworkException&) {
    } catch (const std::runtime_error&) {
    }
    return false;
}

// Whether the card says that it doesn't have what it was asked for. Other refusals may pass.
inline bool IsLasting(const SCU::IsoException& refusal) {
    constexpr int kWrongParameters = 0x6A;
    return refusal.sw12() >> 8 == kWrongParameters;
}

} // namespace IAS
