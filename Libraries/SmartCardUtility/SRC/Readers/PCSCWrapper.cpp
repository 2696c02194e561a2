/*
 * Does the work around PCSCWrapper that needs no call to the service itself: it describes states
 * for traces, finds and replaces the entries of readers in status lists by name, and passes a
 * context from one object to another through the virtual functions.
 */
#include "SmartCardUtility/SRC/Readers/PCSCWrapper.h"

#include "Platform/log_output.h"

#include <algorithm>
#include <iterator>
#include <sstream>

namespace SCU {

namespace {

// The name at index n belongs to bit n of the state.
constexpr const char* kCardStates[] = {
    "SCARD_UNKNOWN", "SCARD_ABSENT",     "SCARD_PRESENT",  "SCARD_SWALLOWED",
    "SCARD_POWERED", "SCARD_NEGOTIABLE", "SCARD_SPECIFIC",
};
constexpr const char* kReaderStates[] = {
    "SCARD_STATE_IGNORE", "SCARD_STATE_CHANGED", "SCARD_STATE_UNKNOWN",   "SCARD_STATE_UNAVAILABLE",
    "SCARD_STATE_EMPTY",  "SCARD_STATE_PRESENT", "SCARD_STATE_ATRMATCH",  "SCARD_STATE_EXCLUSIVE",
    "SCARD_STATE_INUSE",  "SCARD_STATE_MUTE",    "SCARD_STATE_UNPOWERED", "SCARD_STATE_NEWREADER",
    "SCARD_STATE_RESET",
};

// Wants exactly one bit: 0x4 is bit 2 and gives "SCARD_PRESENT", while 0x14 with two bits gives
// the text for unknown states.
std::string CardStateName(unsigned long state) {
    for (std::size_t bit = 0; bit < std::size(kCardStates); ++bit) {
        if (state == 1UL << bit)
            return kCardStates[bit];
    }
    return "Unknown card state ";
}

// Names each bit that is set and ignores the event counter above them: 0x10022 has bits 1 and 5
// and gives "SCARD_STATE_CHANGED | SCARD_STATE_PRESENT | ", with the separator at the end, too.
std::string ReaderStateNames(unsigned long state) {
    std::string names;
    for (std::size_t bit = 0; bit < std::size(kReaderStates); ++bit) {
        if ((state & 1UL << bit) != 0)
            names.append(kReaderStates[bit]).append(" | ");
    }
    return names;
}

std::string Describe(const PCSCWrapper::PCSCStatus& status, const char* stateLabel,
                     const std::string& stateNames) {
    std::ostringstream text;
    text << "\t\tstrReader        = " << VC::VisibleText(status.strReader)
         << "\n\t\tdwActiveProtocol = " << status.dwActiveProtocol << "\n\t\t" << stateLabel
         << "          = (0x" << std::hex << status.dwState << ") " << stateNames
         << "\n\t\tbufAtr           = " << status.bufAtr;
    return text.str();
}

// A template so that a constant list gives an iterator for reading and SetPCSCStatus one that it
// can write through.
template <typename List>
auto FindReader(List& list, const std::string& reader) {
    return std::find_if(list.begin(), list.end(),
                        [&](const auto& entry) { return entry.strReader == reader; });
}

} // namespace

std::string PCSCWrapper::PCSCStatus::StatusToString() const {
    return Describe(*this, "dwStatus", CardStateName(dwState));
}

std::string PCSCWrapper::PCSCStatus::StateToString() const {
    return Describe(*this, "dwState", ReaderStateNames(dwState));
}

void PCSCWrapper::AttachAfter(PCSCWrapper& asked, const std::string& reader,
                              unsigned long shareMode, unsigned long preferredProtocols) {
    // Read before Detach, which forgets it. With 0 there is nothing to take over, and attaching
    // makes a context.
    const long context = asked.GetCardContext();
    if (context == 0) {
        AttachByReader(reader, shareMode, preferredProtocols);
        return;
    }
    // Forgets the context without releasing it. This must come before attaching, as `asked` may be
    // this very object, which refuses to attach while it has a context.
    asked.Detach(false);
    AttachByReader(context, reader, shareMode, preferredProtocols);
}

PCSCWrapper::PCSCStatus PCSCWrapper::GetPCSCStatus(const std::list<PCSCStatus>& list,
                                                   const std::string& reader) {
    const auto entry = FindReader(list, reader);
    // The new entry has state 0, which is SCARD_STATE_UNAWARE: a wait that starts from it ends at
    // once with the real state.
    return entry != list.end() ? *entry : PCSCStatus{reader};
}

// A list that is filled only through this function has one entry for each reader name.
bool PCSCWrapper::SetPCSCStatus(const PCSCStatus& status, std::list<PCSCStatus>& list) {
    const auto entry = FindReader(list, status.strReader);
    if (entry == list.end()) {
        list.push_back(status);
        return false;
    }
    *entry = status;
    return true;
}

} // namespace SCU
