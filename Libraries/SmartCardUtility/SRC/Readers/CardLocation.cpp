// How PCSCWrapperMicrosoft recognises the card in a reader.
#include "SmartCardUtility/SRC/Readers/CardNames.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"

#include <algorithm>

namespace SCU {

// Compares the ATR with the configured types itself instead of calling SCardLocateCards. An empty
// reader just keeps its state, without SCARD_STATE_ATRMATCH and without a warning.
void PCSCWrapperMicrosoft::LocateCards(const StringList& cardNames, PCSCStatus& status) {
    SCU_TRACE(DEBUG,
              "Trying to Locate cards in reader:'" << VC::VisibleText(status.strReader) << "'");
    GetReaderStatusChange(status);
    if ((status.dwState & SCARD_STATE_PRESENT) != 0) {
        if (IsCardMatchAtr(cardNames, status.bufAtr))
            status.dwState |= SCARD_STATE_ATRMATCH;
        else
            SCU_TRACE(WARNING, "Card not recognized. PSCSStatus=0x" << std::hex << status.dwState);
    }
    SCU_TRACE(DEBUG, "PC/SC call to SCardLocateCards returned:\n" << status.StateToString());
}

// Takes the first entry of the file that fits the start of the ATR. A card with a longer ATR than
// the entry so gets a name here, though IsCardMatchAtr, which wants equal lengths, refuses it.
std::string PCSCWrapperMicrosoft::GetSmartCardName() {
    PCSCStatus status;
    Status(status);
    const auto types = ReadCardTypes();
    // An unreadable configuration is an error; a card that no entry fits merely has an empty name.
    if (!types)
        throw PCSCException(SCARD_F_INTERNAL_ERROR);
    const auto type = std::find_if(types->begin(), types->end(), [&](const CardType& each) {
        return each.FitsStartOf(status.bufAtr);
    });
    const std::string name = type != types->end() ? type->name : "";
    SCU_TRACE(DEBUG, "\t\tCard name in reader: '" << VC::VisibleText(status.strReader) << "' is: '"
                                                  << name << "'");
    return name;
}

} // namespace SCU
