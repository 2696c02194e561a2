#include "CardTracker/ReaderList.h"

#include "CardTracker/SCard.h"
#include "CardTracker/os_error.h"
#include "Platform/config_file.h"

#include <algorithm>

namespace {

// The pseudo-reader that tells of readers plugged in and out.
constexpr char kPnPNotification[] = "\\\\?PnP?\\Notification";

SCARD_READERSTATE NewState(const char* reader) {
    SCARD_READERSTATE state = {};
    state.szReader = reader;
    state.dwEventState = SCARD_STATE_UNKNOWN;
    return state;
}

long ListReaders(long context, std::vector<std::string>& names) {
    names.clear();
    DWORD length = 0;
    long result = SCardListReaders(context, nullptr, nullptr, &length);
    std::string list(result == SCARD_S_SUCCESS ? length : 0, '\0');
    if (!list.empty())
        result = SCardListReaders(context, nullptr, list.data(), &length);
    if (result == SCARD_E_NO_READERS_AVAILABLE)
        return SCARD_S_SUCCESS;
    if (result != SCARD_S_SUCCESS)
        return result;
    for (std::size_t begin = 0; begin < list.size() && list[begin] != '\0';
         begin += names.back().size() + 1)
        names.emplace_back(list.c_str() + begin);
    return SCARD_S_SUCCESS;
}

} // namespace

CReaderList::CReaderList() : m_states{NewState(kPnPNotification)} {}

CReaderList::CReaderList(const CReaderList& other)
    : m_names(other.m_names), m_states(other.m_states) {
    PointToNames();
}

CReaderList& CReaderList::operator=(const CReaderList& other) {
    m_names = other.m_names;
    m_states = other.m_states;
    PointToNames();
    return *this;
}

const std::vector<std::string>& CReaderList::findReaders(long context, long* result) {
    int attempts = 10; // a reader may come or go between the calls of one attempt
    long code;
    do
        code = Query(context);
    while ((code == SCARD_E_UNKNOWN_READER || code == SCARD_E_INSUFFICIENT_BUFFER) &&
           --attempts > 0);
    if (code != SCARD_S_SUCCESS)
        *this = CReaderList();
    if (result != nullptr)
        *result = code;
    else if (code != SCARD_S_SUCCESS)
        throw os_error(code);
    return m_names;
}

long CReaderList::Query(long context) {
    constexpr DWORD kUnusable = SCARD_STATE_IGNORE | SCARD_STATE_UNKNOWN | SCARD_STATE_UNAVAILABLE;
    *this = CReaderList();
    long result = ListReaders(context, m_names);
    if (result != SCARD_S_SUCCESS || empty())
        return result;
    m_states.insert(m_states.begin(), size(), NewState(nullptr));
    PointToNames();
    result = SCardGetStatusChange(context, 0, m_states.data(), size());
    RemoveIf([this](std::size_t i) { return (m_states[i].dwEventState & kUnusable) != 0; });
    for (std::size_t i = 0; i < size(); ++i) {
        // One that was just plugged in doesn't tell yet whether it has a card. The service reports
        // the card only to those who have taken the reader for empty.
        if ((m_states[i].dwEventState & (SCARD_STATE_EMPTY | SCARD_STATE_PRESENT)) == 0)
            m_states[i].dwEventState |= SCARD_STATE_EMPTY;
        m_states[i].dwCurrentState = m_states[i].dwEventState;
    }
    return result;
}

void CReaderList::clear() {
    RemoveIf([](std::size_t) { return true; });
}

CReaderList& CReaderList::operator-=(const CReaderList& other) {
    RemoveIf([&](std::size_t i) { return other.Contains(m_names[i]); });
    return *this;
}

bool CReaderList::operator==(const CReaderList& other) const {
    return size() == other.size() &&
           std::all_of(m_names.begin(), m_names.end(),
                       [&](const std::string& name) { return other.Contains(name); });
}

bool CReaderList::Contains(const std::string& name) const {
    return std::find(m_names.begin(), m_names.end(), name) != m_names.end();
}

template <typename Condition>
void CReaderList::RemoveIf(Condition isUnwanted) {
    for (std::size_t i = size(); i-- > 0;)
        if (isUnwanted(i)) {
            m_names.erase(m_names.begin() + i);
            m_states.erase(m_states.begin() + i);
        }
    PointToNames();
}

void CReaderList::PointToNames() {
    for (std::size_t i = 0; i < size(); ++i)
        m_states[i].szReader = m_names[i].c_str();
}

CReaderList CurrentReaders() {
    return CurrentReaders(SCard::ContextHold(SCard::WaitForResourceAndGetContext(0, 0)).Get());
}

CReaderList CurrentReaders(long context) {
    CReaderList readers;
    long ignored;
    if (context != 0)
        readers.findReaders(context, &ignored);
    return readers;
}

bool IsExcludedReader(const std::string& reader) {
    const VC::ConfigHandle readers(SYS_ConfigOpen("ExcludedReaders"));
    char value[1];
    int length = sizeof value;
    return SYS_ConfigSearchString(readers.get(), reader.c_str(), value, &length) == 0;
}
