#include "TokenIASVL/SRC/Slots/SlotRegistry.h"

#include "CardTracker/CardState.h"
#include "CardTracker/ReaderList.h"
#include "CardTracker/SCard.h"
#include "DialogBridge/Dialogs/DialogFunctions.h"
#include "DialogBridge/Dialogs/LoggingConsent.h"
#include "Platform/config_file.h"
#include "TokenIASVL/SRC/Errors/CkException.h"
#include "TokenIASVL/SRC/Slots/Sensors.h"
#include "TokenModule/token_module.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace TokenIAS {

namespace {

bool IsExcluded(const std::string& reader) {
    const VC::ConfigHandle readers(SYS_ConfigOpen("ExcludedReaders"));
    char value[256];
    int size = sizeof value;
    return readers != nullptr &&
           SYS_ConfigSearchString(readers.get(), reader.c_str(), value, &size) == 0;
}

unsigned EventOf(DWORD state) {
    return static_cast<unsigned>(state >> 16);
}

} // namespace

SlotRegistry::~SlotRegistry() {
    m_isEnding = true;
    stop();
    EndLooks();
    for (const Entry& entry : m_entries)
        if (entry.slot != nullptr)
            const SCU::ThreadLock lastCall(entry.slot->threadSync());
}

// A window that opens after one call of the function needs another one.
void SlotRegistry::EndLooks() {
    constexpr std::chrono::milliseconds kPause(20);
    for (const auto& [reader, look] : m_looks)
        while (look.end.valid() && look.end.wait_for(kPause) == std::future_status::timeout)
            CancelDialogUnix();
}

// ---- Start ----

void SlotRegistry::initialize() {
    const std::lock_guard hold(m_start);
    if (m_isInitialized)
        return;
    start(false); // tells of all that happens from now on
    ListReaders();
    m_isInitialized = true;
}

void SlotRegistry::ListReaders() {
    const long context = SCard::WaitForResourceAndGetContext(0, 0);
    if (context == 0)
        return; // they are reported when the service is there
    CReaderList readers;
    long ignored;
    readers.findReaders(context, &ignored);
    SCard::ReleaseContext(context);
    for (std::size_t i = 0; i < readers.size(); ++i) {
        const std::string& reader = readers[i];
        const unsigned removals = Removals(reader);
        Add(std::make_shared<CSlot>(reader));
        const DWORD state = readers.readerStates()[i].dwEventState;
        // What was true when the list was made may have been reported as over.
        if (HasUsableCard(state) && removals == Removals(reader))
            if (const auto end = LookAt(reader, EventOf(state), std::launch::deferred); end.valid())
                end.wait();
    }
}

// ---- The list ----

std::shared_ptr<CSlot> SlotRegistry::getSlot(CK_SLOT_ID id) const {
    const std::lock_guard hold(m_mutex);
    Check(id >= 1 && id <= m_entries.size(), CKR_SLOT_ID_INVALID);
    std::shared_ptr<CSlot> slot = m_entries[id - 1].slot;
    Check(slot != nullptr, CKR_SLOT_ID_INVALID);
    return slot;
}

CK_SLOT_ID SlotRegistry::maxSlotID() const {
    const std::lock_guard hold(m_mutex);
    return m_entries.size();
}

void SlotRegistry::Add(const std::shared_ptr<CSlot>& slot) {
    if (IsExcluded(slot->reader()))
        return;
    const std::lock_guard hold(m_mutex);
    const auto known = std::find_if(m_entries.begin(), m_entries.end(), [&](const Entry& entry) {
        return entry.reader == slot->reader() && entry.cia == slot->ciaId();
    });
    if (known != m_entries.end() && known->slot != nullptr)
        return; // reported and listed
    slot->setLastEvent(CKF_EVENT_READER_PLUG);
    if (known != m_entries.end())
        known->slot = slot;
    else
        m_entries.push_back({slot->reader(), slot->ciaId(), slot});
}

std::shared_ptr<CSlot> SlotRegistry::BaseSlot(const std::string& reader) const {
    const std::lock_guard hold(m_mutex);
    for (const Entry& entry : m_entries)
        if (entry.reader == reader && entry.cia == 0)
            return entry.slot;
    return nullptr;
}

std::vector<std::shared_ptr<CSlot>> SlotRegistry::Remove(const std::string& reader, int firstCia) {
    std::vector<std::shared_ptr<CSlot>> removed;
    const std::lock_guard hold(m_mutex);
    for (Entry& entry : m_entries)
        if (entry.reader == reader && entry.cia >= firstCia && entry.slot != nullptr)
            removed.push_back(std::exchange(entry.slot, nullptr));
    return removed;
}

// ---- Cards that come ----

std::shared_future<void> SlotRegistry::LookAt(const std::string& reader, unsigned event,
                                              std::launch policy) {
    const std::lock_guard hold(m_mutex);
    Look& look = m_looks[reader];
    if (look.event == event)
        return look.end;
    const auto open = [this, reader, event, before = look.end]() mutable {
        if (before.valid())
            before.wait();
        before = {}; // else every look would keep all those before it
        Open(reader, event);
    };
    look.end = std::async(policy, open).share();
    look.event = event;
    return look.end;
}

bool SlotRegistry::IsCurrent(const std::string& reader, unsigned event) {
    const std::lock_guard hold(m_mutex);
    return !m_isEnding && m_looks[reader].event == event;
}

void SlotRegistry::Open(const std::string& reader, unsigned event) {
    const std::shared_ptr<CSlot> slot = BaseSlot(reader);
    if (slot == nullptr || !IsCurrent(reader, event))
        return;
    std::shared_ptr<InsertedCard> inserted;
    try {
        doLogging();
        if (std::unique_ptr<IAS::ICard> card{m_factory.doCreate(reader)})
            inserted = std::make_shared<InsertedCard>(std::move(card));
    } catch (const VC::CardFrameworkException& failure) {
        CkException::asCkError(failure, nullptr); // for the log
    }
    const SCU::ThreadLock lock(slot->threadSync());
    if (!IsCurrent(reader, event))
        return;
    slot->onCardInsertion(inserted);
    for (int cia = 1; inserted != nullptr && cia < inserted->card->numCia(); ++cia)
        Add(std::make_shared<CSlot>(*slot, cia));
}

void SlotRegistry::onCardInsertion(const std::string& reader, SCARD_READERSTATE state) {
    LookAt(reader, EventOf(state.dwEventState), std::launch::async);
}

// ---- Cards and readers that go ----

unsigned SlotRegistry::Removals(const std::string& reader) {
    const std::lock_guard hold(m_mutex);
    return m_looks[reader].removals;
}

void SlotRegistry::onCardRemoval(const std::string& reader, SCARD_READERSTATE) {
    {
        const std::lock_guard hold(m_mutex);
        Look& look = m_looks[reader];
        look.event.reset();
        ++look.removals;
    }
    ForgetSensors(); // there may be one in the reader
    const std::shared_ptr<CSlot> slot = BaseSlot(reader);
    if (slot == nullptr)
        return;
    // Who waits for the user holds the lock.
    slot->cancelAuthentication();
    const SCU::ThreadLock lock(slot->threadSync());
    for (const std::shared_ptr<CSlot>& application : Remove(reader, 1))
        application->onCardRemoval();
    slot->onCardRemoval();
    setGDPRComplianceState(0);
}

void SlotRegistry::onReaderInsertion(const std::string& reader, SCARD_READERSTATE) {
    ForgetSensors();
    Add(std::make_shared<CSlot>(reader));
}

void SlotRegistry::onReaderRemoval(const std::string& reader) {
    ForgetSensors();
    Remove(reader, 0);
}

} // namespace TokenIAS
