#include "p11mux/base/settings.h"
#include "p11mux/slots/cryptoki.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <thread>

namespace {

// Token modules don't expect to be left by force: a thread that is cancelled goes when it sleeps.
class NoCancellation {
public:
    NoCancellation() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &m_before); }
    ~NoCancellation() { pthread_setcancelstate(m_before, nullptr); }
    NoCancellation(const NoCancellation&) = delete;
    NoCancellation& operator=(const NoCancellation&) = delete;

private:
    int m_before = PTHREAD_CANCEL_ENABLE;
};

} // namespace

void Cryptoki::RecordEvent(CK_SLOT_ID id) {
    auto& events = m_PendingSlotEvents;
    if (std::find(events.begin(), events.end(), id) == events.end())
        events.push_back(id);
}

CK_RV Cryptoki::CheckDeviceStatus(bool isRecording) {
    CK_RV result = UpdateSlots();
    if (result != CKR_OK)
        return result;
    for (auto& [id, entry] : m_slots) {
        const bool isNew = !entry.isOpen;
        DEVICE_EVENT event = kNoEvent;
        CK_RV rv = CreateSlot(entry);
        if (rv == CKR_OK)
            rv = entry.slot->GetDeviceStatus(&event);
        // The next list tells of a reader that has gone since this one was made.
        if (result == CKR_OK && rv != CKR_TOKEN_NOT_PRESENT && rv != CKR_SLOT_ID_INVALID)
            result = rv;
        // And the list has told of a new one.
        if (!isRecording || event == kNoEvent || (isNew && event == kReaderPlugged))
            continue;
        RecordEvent(id);
        entry.isPlugged = event != kReaderUnplugged; // or the next list would tell of it again
    }
    return result;
}

CK_RV Cryptoki::TakeEvent(CK_SLOT_ID* slot) {
    // One reader's failure doesn't hide what happened in another.
    const CK_RV rv = m_PendingSlotEvents.empty() ? CheckDeviceStatus(true) : CKR_OK;
    if (m_PendingSlotEvents.empty())
        return rv != CKR_OK ? rv : CKR_NO_EVENT;
    *slot = m_PendingSlotEvents.front();
    m_PendingSlotEvents.erase(m_PendingSlotEvents.begin());
    return CKR_OK;
}

CK_RV Cryptoki::WaitForSlotEvent(CallLock& call, CK_FLAGS flags, CK_SLOT_ID* slot, void* reserved) {
    if (!m_bInitialized)
        return LOGGED(CKR_CRYPTOKI_NOT_INITIALIZED);
    if (slot == nullptr || reserved != nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    const bool mayBlock = (flags & CKF_DONT_BLOCK) == 0;

    if (!m_isStatusKnown) {
        m_isStatusKnown = true;
        m_PendingSlotEvents.clear();
        const CK_RV rv = CheckDeviceStatus(false);
        if (rv != CKR_OK || !mayBlock)
            return rv != CKR_OK ? rv : LOGGED(CKR_NO_EVENT);
    }
    const CK_RV rv = TakeEvent(slot);
    return rv == CKR_NO_EVENT && mayBlock ? AwaitEvent(call, slot) : LOGGED(rv);
}

CK_RV Cryptoki::AwaitEvent(CallLock& call, CK_SLOT_ID* slot) {
    const std::chrono::milliseconds period(g_settings.checkSlotFrequency);
    const auto isOver = [this] { return !m_bInitialized; };

    call.BeginWait();
    CK_RV rv = CKR_NO_EVENT;
    while (rv == CKR_NO_EVENT) {
        const bool hasEnded = m_waitsEnd.wait_for(call.State(), period, isOver);
        const NoCancellation atWork;
        rv = hasEnded ? CKR_CRYPTOKI_NOT_INITIALIZED : TakeEvent(slot);
    }
    return LOGGED(rv);
}

void Cryptoki::EndWaits(std::unique_lock<std::mutex>& state) {
    m_bInitialized = false;
    m_waitsEnd.notify_all();
    while (AreOthersWaiting()) {
        state.unlock();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        state.lock();
    }
}

bool Cryptoki::Abandon() {
    const std::unique_lock<std::mutex> state = TryToHoldState();
    if (!state)
        return false;
    m_bInitialized = false;
    m_slots.clear();
    // A wait of this very thread never goes on, and may be in the midst of the condition variable.
    if (!IsWaiting())
        m_waitsEnd.notify_all();
    return true;
}
