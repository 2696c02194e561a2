#include "TokenIASVL/SRC/Slots/SlotRegistry.h"

#include "CardTracker/CardState.h"
#include "CardTracker/ReaderList.h"
#include "DialogBridge/Dialogs/DialogFunctions.h"
#include "DialogBridge/Dialogs/LoggingConsent.h"
#include "DialogBridge/Process/UserWait.h"
#include "SmartCardUtility/SRC/Readers/BusyCard.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TokenIASVL/SRC/Errors/CkException.h"
#include "TokenIASVL/SRC/Slots/Sensors.h"
#include "TokenModule/token_module.h"

#include <signal.h>

#include <algorithm>
#include <chrono>
#include <utility>

namespace TokenIAS {

namespace {

unsigned EventOf(DWORD state) {
    return static_cast<unsigned>(state >> 16);
}

bool IsFromService(const VC::CardFrameworkException& failure) {
    return dynamic_cast<const SCU::PCSCException*>(&failure) != nullptr;
}

// The host's signal handlers don't run in threads that are started meanwhile.
class WithoutSignals {
public:
    WithoutSignals() {
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, &m_before);
    }
    ~WithoutSignals() { pthread_sigmask(SIG_SETMASK, &m_before, nullptr); }
    WithoutSignals(const WithoutSignals&) = delete;
    WithoutSignals& operator=(const WithoutSignals&) = delete;

private:
    sigset_t m_before;
};

} // namespace

SlotRegistry::~SlotRegistry() {
    while (!end()) {
    }
}

bool SlotRegistry::end() {
    {
        const std::lock_guard hold(m_mutex);
        m_isEnding = true;
        m_changed.notify_all();
    }
    stop();
    const bool hasEnded = EndLooks();
    std::vector<Entry> entries;
    {
        const std::lock_guard hold(m_mutex);
        entries.swap(m_entries);
    }
    for (const Entry& entry : entries)
        if (entry.slot != nullptr)
            const SCU::ThreadLock lastCall(entry.slot->threadSync());
    return hasEnded;
}

bool SlotRegistry::EndLooks() {
    constexpr std::chrono::milliseconds kPause(20);
    constexpr std::chrono::seconds kPatience(3);
    const auto deadline = std::chrono::steady_clock::now() + kPatience;
    m_passwords.cancel();
    for (const auto& [reader, insertion] : m_insertions)
        while (insertion.end.valid() &&
               insertion.end.wait_for(kPause) == std::future_status::timeout) {
            CancelDialogUnix(); // the question about the log, which may come after this call
            if (std::chrono::steady_clock::now() > deadline)
                return false;
        }
    return true;
}

// ---- Start ----

void SlotRegistry::initialize() {
    const std::lock_guard hold(m_start);
    if (m_isInitialized)
        return;
    // Without the service there are none: they are reported when it is there.
    Take(start(false));
    m_listTime = std::chrono::steady_clock::now();
    m_isInitialized = true;
}

bool SlotRegistry::isCardExpected() {
    return IsStarting() && AwaitToken();
}

bool SlotRegistry::IsStarting() const {
    constexpr std::chrono::milliseconds kPatience(1500);
    return std::chrono::steady_clock::now() - m_listTime.load() <= kPatience;
}

void SlotRegistry::Take(const CReaderList& readers) {
    for (std::size_t i = 0; i < readers.size(); ++i) {
        const std::string& reader = readers[i];
        Add(std::make_shared<CSlot>(reader));
        const DWORD state = readers.readerStates()[i].dwEventState;
        if (!HasUsableCard(state) || BaseSlot(reader) == nullptr) // an excluded reader
            continue;
        doLogging(); // the look isn't awaited for as long as a user may take to answer
        // What was true when the list was made may have been reported as over.
        constexpr unsigned kNoRemoval = 0;
        LookAt(reader, EventOf(state), kNoRemoval);
        AwaitFirstLook(reader); // so that its applications get the next numbers
    }
    AwaitToken();
}

void SlotRegistry::AwaitFirstLook(const std::string& reader) {
    constexpr std::chrono::seconds kPatience(10);
    std::unique_lock lock(m_mutex);
    Insertion& insertion = m_insertions[reader];
    if (!m_changed.wait_for(lock, kPatience, [&] { return insertion.stage != Stage::Opening; }))
        insertion.stage = Stage::KeptByOthers;
}

bool SlotRegistry::AwaitToken() {
    std::unique_lock lock(m_mutex);
    const auto isAny = [this](Stage stage) {
        return std::any_of(m_insertions.begin(), m_insertions.end(),
                           [&](const auto& each) { return each.second.stage == stage; });
    };
    m_changed.wait(lock, [&] {
        if (isAny(Stage::AskingUser))
            VC::AnnounceUserWait();
        return !isAny(Stage::Opening) && (isAny(Stage::Open) || !isAny(Stage::AskingUser));
    });
    return isAny(Stage::Busy);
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
    if (IsExcludedReader(slot->reader()))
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

void SlotRegistry::LookAt(const std::string& reader, unsigned event,
                          std::optional<unsigned> removals) {
    const std::lock_guard hold(m_mutex);
    Insertion& insertion = m_insertions[reader];
    if (insertion.event == event || (removals && removals != insertion.removals))
        return;
    const auto look = [this, reader, event, before = insertion.end]() mutable {
        if (before.valid())
            before.wait();
        before = {}; // else every look would keep all those before it
        Look(reader, event);
    };
    const WithoutSignals inherited;
    insertion.end = std::async(std::launch::async, look).share();
    insertion.event = event;
    // Nobody waits for cards that come after the start.
    const bool isAtStart = m_listTime.load() == std::chrono::steady_clock::time_point();
    insertion.stage = isAtStart ? Stage::Opening : Stage::KeptByOthers;
}

bool SlotRegistry::IsCurrentLocked(const std::string& reader, unsigned event) {
    return !m_isEnding && m_insertions[reader].event == event;
}

bool SlotRegistry::IsCurrent(const std::string& reader, unsigned event) {
    const std::lock_guard hold(m_mutex);
    return IsCurrentLocked(reader, event);
}

void SlotRegistry::Replace(const std::string& reader, Stage before, Stage stage) {
    const std::lock_guard hold(m_mutex);
    Insertion& insertion = m_insertions[reader];
    if (insertion.stage == before)
        insertion.stage = stage;
    m_changed.notify_all();
}

void SlotRegistry::Passwords::takeTurn(IAS::IPasswordVerifier& verifier, const Use& use) {
    struct Question {
        SlotRegistry& registry;
        const std::string reader;
        ~Question() { registry.Replace(reader, Stage::AskingUser, Stage::Opening); }
    } const question{m_registry, verifier.reader()};
    m_registry.Replace(question.reader, Stage::Busy, Stage::Opening);
    m_registry.Replace(question.reader, Stage::Opening, Stage::AskingUser);
    const SCU::Patience patience(SCU::Patience::Usual); // or he would be asked again
    PasswordEntry::takeTurn(verifier, use);
}

// Null for a card that isn't ours or can't be used. One that another program has for itself, or
// that the system has no room for, is tried until that changes; and some times one with which the
// service fails, as when its reader was just plugged in or others reset it.
std::shared_ptr<InsertedCard> SlotRegistry::Open(CSlot& slot, unsigned event) {
    const std::string& reader = slot.reader();
    constexpr std::chrono::milliseconds kLongestPause(1000);
    const SCU::Patience patience(SCU::Patience::Moment); // the slot is there without a token
    int failuresLeft = 5;
    for (std::chrono::milliseconds pause(50);;) {
        Stage reason = Stage::KeptByOthers;
        try {
            std::unique_ptr<IAS::ICard> card = m_factory.OpenIn(reader);
            return card != nullptr ? std::make_shared<InsertedCard>(std::move(card)) : nullptr;
        } catch (const VC::CardFrameworkException& failure) {
            CK_ULONG code = 0;
            const CK_RV rv = CkException::asCkError(failure, &code); // also for the log
            if (code == static_cast<CK_ULONG>(SCARD_E_TIMEOUT))
                reason = Stage::Busy;
            else if (rv != CKR_HOST_MEMORY &&
                     code != static_cast<CK_ULONG>(SCARD_E_SHARING_VIOLATION) &&
                     (!IsFromService(failure) || --failuresLeft == 0))
                return nullptr;
            slot.setRefused(rv == CKR_HOST_MEMORY);
        } catch (const std::exception&) {
            return nullptr;
        }
        Replace(reader, Stage::Opening, reason);
        std::unique_lock lock(m_mutex);
        if (m_changed.wait_for(lock, pause, [&] { return !IsCurrentLocked(reader, event); }))
            return nullptr;
        if (reason != Stage::Busy || !IsStarting())
            pause = std::min(2 * pause, kLongestPause);
    }
}

bool SlotRegistry::TakeIn(const std::string& reader, unsigned event) {
    const std::shared_ptr<CSlot> slot = BaseSlot(reader);
    if (slot == nullptr || !IsCurrent(reader, event))
        return false;
    doLogging();
    const std::shared_ptr<InsertedCard> inserted = Open(*slot, event);
    const SCU::ThreadLock lock(slot->threadSync());
    slot->setRefused(false);
    if (!IsCurrent(reader, event))
        return false;
    slot->onCardInsertion(inserted);
    for (int cia = 1; inserted != nullptr && cia < inserted->card->numCia(); ++cia)
        Add(std::make_shared<CSlot>(*slot, cia));
    return inserted != nullptr;
}

void SlotRegistry::Look(const std::string& reader, unsigned event) noexcept {
    bool isOpen = false;
    try {
        isOpen = TakeIn(reader, event);
    } catch (const VC::CardFrameworkException&) {
    } catch (const std::exception&) {
    }
    const std::lock_guard hold(m_mutex);
    if (IsCurrentLocked(reader, event))
        m_insertions[reader].stage = isOpen ? Stage::Open : Stage::NoToken;
    m_changed.notify_all();
}

void SlotRegistry::onCardInsertion(const std::string& reader, SCARD_READERSTATE state) {
    LookAt(reader, EventOf(state.dwEventState));
}

// ---- Cards and readers that go ----

void SlotRegistry::onCardRemoval(const std::string& reader, SCARD_READERSTATE) {
    {
        const std::lock_guard hold(m_mutex);
        Insertion& insertion = m_insertions[reader];
        insertion.event.reset();
        insertion.stage = Stage::NoToken;
        ++insertion.removals;
        m_changed.notify_all();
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
