#include "CardTracker/CardRemovalTracker.h"

#include "CardTracker/CardState.h"

namespace {

// Returns when the card has gone; the result is that of the callback.
long WatchCard(PcscSession& session, const std::string& reader) {
    constexpr std::uint32_t kSliceMs = 750;
    if (const long result = session.Connect(); result != SCARD_S_SUCCESS)
        return result;
    SCARD_READERSTATE state = {};
    state.szReader = reader.c_str();
    while (!session.IsStopping()) {
        const long result = session.WaitForChange(kSliceMs, &state, 1);
        // The states are right after a time-out, too, and may be all that tells of another card.
        if (result != SCARD_S_SUCCESS && result != SCARD_E_TIMEOUT)
            return result;
        const bool isFirst = state.dwCurrentState == SCARD_STATE_UNAWARE;
        if (!HasUsableCard(state.dwEventState) ||
            (!isFirst && CardMoved(state.dwCurrentState, state.dwEventState)))
            return SCARD_S_SUCCESS;
        state.dwCurrentState = state.dwEventState;
    }
    return SCARD_E_CANCELLED;
}

} // namespace

CCardRemovalTracker::CCardRemovalTracker(const std::string& reader) : m_reader(reader) {}

CCardRemovalTracker::~CCardRemovalTracker() {
    stop();
}

void CCardRemovalTracker::setReader(const std::string& reader) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_reader = reader;
}

std::string CCardRemovalTracker::reader() const {
    const std::lock_guard<std::mutex> lock(m_mutex);
    return m_reader;
}

void CCardRemovalTracker::start() {
    m_thread.Start([this, name = reader()](PcscSession& session) {
        const long result = WatchCard(session, name);
        session.Disconnect();
        if (!session.IsAbandoned())
            onCardRemoval(result);
    });
}

void CCardRemovalTracker::stop() {
    if (m_thread.Stop())
        return;
    try {
        onCardRemoval(SCARD_E_CANCELLED);
    } catch (...) {
    }
}

bool CCardRemovalTracker::isRunning() const {
    return m_thread.IsRunning();
}

void CCardRemovalTracker::onCardRemoval(long) {}
