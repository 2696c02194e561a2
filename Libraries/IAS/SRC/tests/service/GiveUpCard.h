// What a transaction means to other programs.
#pragma once

#include "IAS/SRC/Commands/ScuTerminal.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

namespace test {

// Whether they are kept away from the card; then they aren't any more.
inline bool GiveUpCard(IAS::CScuTerminal& terminal) {
    try {
        terminal.pcsc().EndTransaction();
    } catch (const SCU::PCSCException&) {
        return false;
    }
    return true;
}

} // namespace test
