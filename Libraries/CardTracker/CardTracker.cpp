#include "CardTracker/CardTracker.h"

#include "CardTracker/CardState.h"
#include "CardTracker/SCard.h"
#include "CardTracker/os_error.h"

#include <algorithm>
#include <cstring>
#include <memory>

// One run of the thread.
class CCardTracker::Watch {
public:
    Watch(CCardTracker& tracker, PcscSession& session, const CReaderList& known)
        : m_tracker(tracker), m_session(session), m_readers(known) {}

    void Run() {
        while (Connect())
            if (LookUpReaders())
                WaitForEvents();
    }

private:
    bool Connect() {
        while (m_session.Context() == 0 && m_session.Connect() != SCARD_S_SUCCESS)
            if (!PauseForService())
                return false;
        return !m_session.IsStopping();
    }

    bool PauseForService() {
        constexpr std::uint32_t kShortestMs = 100;
        return !m_session.IsStopping() &&
               m_session.Pause(std::max(kShortestMs, m_tracker.m_serviceWait.load()));
    }

    void LoseService() {
        const CReaderList gone = m_readers;
        m_readers = CReaderList();
        m_session.Disconnect();
        ReportGone(gone);
        PauseForService();
    }

    // Done before every wait: the service tells only of readers that come or go during one.
    bool LookUpReaders() {
        CReaderList found;
        const long result = m_session.Ask([&] {
            long code;
            found.findReaders(m_session.Context(), &code);
            return code;
        });
        if (result != SCARD_S_SUCCESS) {
            LoseService();
            return false;
        }
        KeepStates(found);
        const CReaderList before = m_readers;
        m_readers = found;
        ReportNew(found - before);
        ReportGone(before - found);
        ReportUncounted();
        return true;
    }

    // The next wait then reports what has happened to a known reader since its last event.
    void KeepStates(CReaderList& found) const {
        const SCARD_READERSTATE* const known = m_readers.readerStates();
        const SCARD_READERSTATE* const end = known + m_readers.size() + 1;
        for (std::size_t i = 0; i <= found.size(); ++i) {
            SCARD_READERSTATE& state = found.readerStates()[i];
            const auto* const old = std::find_if(known, end, [&](const SCARD_READERSTATE& other) {
                return std::strcmp(other.szReader, state.szReader) == 0;
            });
            if (old != end)
                state.dwCurrentState = old->dwCurrentState;
        }
    }

    void WaitForEvents() {
        constexpr std::uint32_t kSliceMs = 750;
        constexpr std::uint32_t kPauseMs = 1000;
        // The service refuses more; the pseudo-reader at the end is the one to do without.
        const std::size_t count =
            std::min<std::size_t>(m_readers.size() + 1, PCSCLITE_MAX_READERS_CONTEXTS);
        switch (m_session.WaitForChange(kSliceMs, m_readers.readerStates(), count)) {
        case SCARD_S_SUCCESS:
            ReportEvents();
            break;
        case SCARD_E_TIMEOUT:
        case SCARD_E_CANCELLED:
        case SCARD_E_UNKNOWN_READER:
            break;
        case SCARD_E_NO_SERVICE:
        case SCARD_E_SERVICE_STOPPED:
        case SCARD_E_SYSTEM_CANCELLED:
        case SCARD_F_COMM_ERROR:
            LoseService();
            break;
        default:
            m_session.Pause(kPauseMs);
        }
    }

    void ReportEvents() {
        constexpr DWORD kGone = SCARD_STATE_IGNORE | SCARD_STATE_UNKNOWN | SCARD_STATE_UNAVAILABLE;
        SCARD_READERSTATE* const states = m_readers.readerStates();
        for (std::size_t i = 0; i < m_readers.size(); ++i) {
            // A reader that has gone keeps its last state, with which the look-up reports it.
            if ((states[i].dwEventState & SCARD_STATE_CHANGED) != 0 &&
                (states[i].dwEventState & kGone) == 0)
                ReportChange(i);
        }
        states[m_readers.size()].dwCurrentState = states[m_readers.size()].dwEventState;
    }

    // A wait doesn't end for a card that was swapped after a state with the count 0: see CardMoved.
    void ReportUncounted() {
        for (std::size_t i = 0; i < m_readers.size(); ++i) {
            const SCARD_READERSTATE& state = m_readers.readerStates()[i];
            if (CardMoved(state.dwCurrentState, state.dwEventState))
                ReportChange(i);
        }
    }

    void ReportChange(std::size_t i) {
        const std::string& reader = m_readers[i];
        SCARD_READERSTATE state = m_readers.readerStates()[i];
        m_readers.readerStates()[i].dwCurrentState = state.dwEventState;
        const DWORD before = state.dwCurrentState;
        const DWORD after = state.dwEventState;
        const bool isOther =
            CardMoved(before, after) || HasUsableCard(before) != HasUsableCard(after);
        if ((before & after & SCARD_STATE_PRESENT) != 0 && isOther)
            state.dwCurrentState = ReportLostCard(reader, state);
        if (HasUsableCard(after) && (state.dwCurrentState & SCARD_STATE_EMPTY) != 0)
            Call(&CCardTracker::onCardInsertion, reader, state);
        else if ((after & SCARD_STATE_EMPTY) != 0 && (before & SCARD_STATE_PRESENT) != 0)
            Call(&CCardTracker::onCardRemoval, reader, state);
        else
            Call(&CCardTracker::onCardUpdate, reader, state);
    }

    // The removal that the service doesn't show. The result is the state after it.
    DWORD ReportLostCard(const std::string& reader, SCARD_READERSTATE state) {
        state.dwEventState = SCARD_STATE_EMPTY | SCARD_STATE_CHANGED;
        state.cbAtr = 0;
        Call(&CCardTracker::onCardRemoval, reader, state);
        return state.dwEventState;
    }

    void ReportNew(const CReaderList& readers) {
        for (std::size_t i = 0; i < readers.size(); ++i) {
            SCARD_READERSTATE state = readers.readerStates()[i];
            state.dwCurrentState = SCARD_STATE_UNAWARE;
            Call(&CCardTracker::onReaderInsertion, readers[i], state);
            if (HasUsableCard(state.dwEventState))
                Call(&CCardTracker::onCardInsertion, readers[i], state);
        }
    }

    void ReportGone(const CReaderList& readers) {
        for (std::size_t i = 0; i < readers.size(); ++i) {
            const SCARD_READERSTATE& state = readers.readerStates()[i];
            if (HasUsableCard(state.dwCurrentState))
                ReportLostCard(readers[i], state);
            Call(&CCardTracker::onReaderRemoval, readers[i]);
        }
    }

    template <typename Callback, typename... Arguments>
    void Call(Callback callback, const Arguments&... arguments) {
        if (m_session.IsStopping())
            return;
        try {
            (m_tracker.*callback)(arguments...);
        } catch (...) {
        }
    }

    CCardTracker& m_tracker;
    PcscSession& m_session;
    CReaderList m_readers;
};

CCardTracker::CCardTracker() = default;

CCardTracker::~CCardTracker() {
    stop();
}

CReaderList CCardTracker::start(bool notifyOnStart) {
    if (m_thread.IsRunning())
        return notifyOnStart ? CReaderList() : CurrentReaders();
    m_notifyOnStart = notifyOnStart;
    const auto context = std::make_shared<SCard::ContextHold>(
        notifyOnStart ? 0 : SCard::WaitForResourceAndGetContext(0, 0));
    CReaderList known = CurrentReaders(context->Get());
    const int error = m_thread.Start([this, known, context](PcscSession& session) {
        session.Adopt(context->Take());
        Watch(*this, session, known).Run();
    });
    if (error != 0)
        throw os_error(error);
    return known;
}

void CCardTracker::stop() {
    m_thread.Stop();
}

int CCardTracker::state() const {
    if (!m_thread.IsRunning())
        return 0;
    return m_thread.IsConnected() ? 3 : 1;
}

bool CCardTracker::notifyCardAndReaderEvenOnStart() const {
    return m_notifyOnStart;
}

void CCardTracker::setTimeoutWaitSCRM(std::uint32_t ms) {
    m_serviceWait = ms;
}

void CCardTracker::onCardInsertion(const std::string&, SCARD_READERSTATE) {}
void CCardTracker::onCardUpdate(const std::string&, SCARD_READERSTATE) {}
void CCardTracker::onCardRemoval(const std::string&, SCARD_READERSTATE) {}
void CCardTracker::onReaderInsertion(const std::string&, SCARD_READERSTATE) {}
void CCardTracker::onReaderRemoval(const std::string&) {}
