#include "TokenPKCS15/TokenGeneric/Classes/P15CardTracker.h"

#include "CardTracker/ReaderList.h"
#include "CardTracker/SCard.h"
#include "DialogBridge/Dialogs/PrompterWindow.h"
#include "SmartCardUtility/SRC/Readers/CardNames.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TokenPKCS15/TokenGeneric/Classes/CardObject.h"
#include "TokenPKCS15/TokenGeneric/Classes/ObjectTable.h"
#include "TokenPKCS15/TokenGeneric/Classes/PinCache.h"

#include <algorithm>
#include <utility>

CP15CardTracker* g_cardTracker = nullptr;

namespace {

using PCSCStatus = CP15CardTracker::PCSCStatus;

// Without a choice in the settings: all whose kind is known.
SCU::StringList SupportedCards() {
    SCU::StringList names;
    CardObject::GetSupportedSmartCardList_(names);
    if (names.GetCount() == 0) {
        for (const SCU::CardType& type :
             SCU::ReadCardTypes().value_or(std::vector<SCU::CardType>()))
            names.AddString(type.name);
    }
    return names;
}

constexpr unsigned long kServicesHalf = 0xFFFFFFFF;

PCSCStatus StatusOf(const std::string& reader, const SCARD_READERSTATE& state,
                    unsigned long arrival) {
    PCSCStatus status;
    status.strReader = reader;
    status.dwState = (state.dwEventState & kServicesHalf & ~DWORD{SCARD_STATE_CHANGED}) | arrival;
    status.bufAtr.SetByteBuffer(state.rgbAtr,
                                static_cast<long>(std::min<DWORD>(state.cbAtr, MAX_ATR_SIZE)));
    return status;
}

unsigned long CardStateOf(unsigned long state, unsigned long otherwise) {
    if ((state & SCARD_STATE_EMPTY) != 0)
        return SCARD_ABSENT;
    if ((state & SCARD_STATE_UNKNOWN) != 0)
        return SCARD_UNKNOWN;
    if ((state & SCARD_STATE_PRESENT) == 0)
        return otherwise;
    if ((state & SCARD_STATE_INUSE) != 0)
        return SCARD_SPECIFIC;
    return (state & SCARD_STATE_UNPOWERED) != 0 ? SCARD_SWALLOWED : SCARD_PRESENT;
}

} // namespace

CP15CardTracker::CP15CardTracker() : m_supportedCards(SupportedCards()) {}

void CP15CardTracker::start() {
    // What happens from now on is reported behind the list.
    const std::lock_guard hold(m_lock);
    Take(CCardTracker::start(false));
}

void CP15CardTracker::stop() {
    CCardTracker::stop();
    const std::lock_guard hold(m_lock);
    m_records.clear();
}

// Without the service there are none: they are reported when it is there.
void CP15CardTracker::Take(const CReaderList& readers) {
    m_records.clear();
    for (std::size_t i = 0; i < readers.size(); ++i) {
        if (IsExcludedReader(readers[i]))
            continue;
        const unsigned long arrival = NewArrival();
        m_records.push_back(
            {StatusOf(readers[i], readers.readerStates()[i], arrival), arrival, false});
    }
}

// The service counts cards anew when it is started, and for each reader that is plugged in. Its
// start is the same for all processes; the readers are counted by each in its own way.
unsigned long CP15CardTracker::NewArrival() {
    constexpr int kTick = 24; // some milliseconds, as a power of two: no service ends sooner
    const unsigned long service = static_cast<std::uint16_t>(SCard::StartOfService() >> kTick);
    const unsigned long reader = ++m_arrivals;
    return reader << 48 | service << 32;
}

// ---- Questions ----

CP15CardTracker::Record* CP15CardTracker::Find(const std::string& reader) {
    const auto found = std::find_if(m_records.begin(), m_records.end(), [&](const Record& record) {
        return record.status.strReader == reader;
    });
    return found != m_records.end() ? &*found : nullptr;
}

CP15CardTracker::Record& CP15CardTracker::Get(const std::string& reader) {
    if (Record* const found = Find(reader))
        return *found;
    throw SCU::PCSCException(m_records.empty() ? SCARD_E_NO_READERS_AVAILABLE
                                               : SCARD_E_UNKNOWN_READER);
}

void CP15CardTracker::GetCurrentReaderList(SCU::StringList& list) const {
    const std::lock_guard hold(m_lock);
    for (const Record& record : m_records)
        list.AddString(record.status.strReader);
}

void CP15CardTracker::GetCardStatus(const std::string& reader, PCSCStatus& status) {
    const std::lock_guard hold(m_lock);
    status = Get(reader).status;
}

void CP15CardTracker::LocateCard(const std::string& reader, PCSCStatus& status) {
    GetCardStatus(reader, status);
    constexpr unsigned long kUsable = SCARD_STATE_PRESENT | SCARD_STATE_MUTE;
    if ((status.dwState & kUsable) == SCARD_STATE_PRESENT &&
        SCU::IsCardMatchAtr(m_supportedCards, status.bufAtr))
        status.dwState |= SCARD_STATE_ATRMATCH;
}

void CP15CardTracker::GetReaderState(const std::string& reader, PCSCStatus& status, bool& refresh) {
    const std::lock_guard hold(m_lock);
    Record& record = Get(reader);
    const unsigned long state = CardStateOf(record.status.dwState, status.dwState);
    status = record.status;
    status.dwState = state;
    refresh = std::exchange(record.hasJustCome, false);
}

void CP15CardTracker::setReaderInUse(const std::string& reader, VC::OwnDialogs* dialogs) {
    const std::lock_guard hold(m_useLock);
    m_readerInUse = reader;
    m_dialogs = dialogs;
}

// ---- Events ----

// Gives the reader's arrival, 0 for one that isn't known.
unsigned long CP15CardTracker::Update(const std::string& reader, const SCARD_READERSTATE& state) {
    const std::lock_guard hold(m_lock);
    Record* const record = Find(reader);
    if (record == nullptr)
        return 0;
    record->status = StatusOf(reader, state, record->arrival);
    return record->arrival;
}

void CP15CardTracker::onCardInsertion(const std::string& reader, SCARD_READERSTATE state) {
    Update(reader, state);
}

void CP15CardTracker::onCardUpdate(const std::string& reader, SCARD_READERSTATE state) {
    Update(reader, state);
}

void CP15CardTracker::onCardRemoval(const std::string& reader, SCARD_READERSTATE state) {
    PCSCStatus before;
    before.dwState = (state.dwCurrentState & kServicesHalf) | Update(reader, state);
    const std::uint32_t insertion = InsertionOf(before);
    PinCache().ForgetCards(reader, insertion);
    ObjectTable().ForgetCards(reader, insertion);
    PCSCStatus gone;
    gone.strReader = reader;
    gone.dwState = SCARD_STATE_EMPTY;
    SCU::SCUFactory::CheckDeleteContext(gone);

    const std::lock_guard hold(m_useLock);
    if (m_dialogs != nullptr && m_readerInUse == reader)
        m_dialogs->Cancel();
}

void CP15CardTracker::onReaderInsertion(const std::string& reader, SCARD_READERSTATE state) {
    if (IsExcludedReader(reader))
        return;
    const std::lock_guard hold(m_lock);
    if (Record* const known = Find(reader)) {
        known->status = StatusOf(reader, state, known->arrival);
        return;
    }
    const unsigned long arrival = NewArrival();
    m_records.push_back({StatusOf(reader, state, arrival), arrival, true});
}

void CP15CardTracker::onReaderRemoval(const std::string& reader) {
    const std::lock_guard hold(m_lock);
    m_records.erase(
        std::remove_if(m_records.begin(), m_records.end(),
                       [&](const Record& record) { return record.status.strReader == reader; }),
        m_records.end());
}
