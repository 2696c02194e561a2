#include "CardTracker/PcscThread.h"

#include "CardTracker/SCard.h"
#include "Platform/thread.h"

#include <pthread.h>
#include <unistd.h>

#include <chrono>
#include <memory>
#include <utility>

using std::chrono::milliseconds;

namespace {

constexpr milliseconds kStep(30);

} // namespace

bool PcscSession::Pause(std::uint32_t ms) {
    std::unique_lock<std::mutex> lock(m_mutex);
    return !m_changed.wait_for(lock, milliseconds(ms), [this] { return m_isStopping.load(); });
}

long PcscSession::Connect() {
    if (m_isStopping)
        return SCARD_E_CANCELLED;
    SCARDCONTEXT context = 0;
    const long result = Ask([&] { return SCard::EstablishContext(SCARD_SCOPE_USER, context); });
    if (result == SCARD_S_SUCCESS)
        m_context = context;
    return result;
}

void PcscSession::Disconnect() {
    if (const long context = m_context.exchange(0); context != 0)
        Ask([&] { return SCardReleaseContext(context); });
}

long PcscSession::WaitForChange(std::uint32_t ms, SCARD_READERSTATE* states, std::size_t count) {
    if (m_isStopping)
        return SCARD_E_CANCELLED;
    return Ask([&] { return SCardGetStatusChange(m_context, ms, states, count); });
}

void PcscSession::SetAsking(bool isAsking) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_isAsking = isAsking;
}

void PcscSession::RequestStop() {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_isStopping = true;
    m_changed.notify_all();
}

// The service forgets a cancellation that arrives just before the wait, hence the repetition.
void PcscSession::CancelUntilEnd() {
    std::unique_lock<std::mutex> lock(m_mutex);
    while (m_isRunning) {
        if (const long context = m_context; m_isAsking && context != 0) {
            lock.unlock();
            SCardCancel(context);
            lock.lock();
        }
        m_changed.wait_for(lock, kStep, [this] { return !m_isRunning; });
    }
    m_isCancelling = false;
    m_changed.notify_all();
}

bool PcscSession::WaitForEnd() {
    // The thread can't be left alone without its code.
    const milliseconds patience(VC::CanKeepLibrary() ? 900 : 10'000);
    std::unique_lock<std::mutex> lock(m_mutex);
    milliseconds hanging(0); // a callback may take its time
    while (m_isRunning || m_isCancelling) {
        if (hanging >= patience) {
            m_isAbandoned = m_isRunning.load();
            return false;
        }
        m_changed.wait_for(lock, kStep);
        hanging = m_isAsking || !m_isRunning ? hanging + kStep : milliseconds(0);
    }
    return true;
}

void PcscSession::End() {
    Disconnect();
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_isRunning = false;
    m_changed.notify_all();
}

struct PcscThread::State {
    const pid_t process = getpid();
    std::mutex control; // held while the thread is started or stopped
    pthread_t thread{};
    bool hasThread = false;
    Function function;
    PcscSession session;
    State* next = nullptr;

    void Join();
    bool End();
    static void* Run(void* state);
    static void* Cancel(void* state);
};

void* PcscThread::State::Run(void* state) {
    auto& self = *static_cast<State*>(state);
    try {
        self.function(self.session);
    } catch (...) {
    }
    self.session.End();
    return nullptr;
}

void* PcscThread::State::Cancel(void* state) {
    static_cast<State*>(state)->session.CancelUntilEnd();
    return nullptr;
}

void PcscThread::State::Join() {
    if (hasThread)
        pthread_join(thread, nullptr);
    hasThread = false;
}

bool PcscThread::State::End() {
    session.RequestStop();
    // A thread of its own, because this call hangs, too, when the service does.
    pthread_t canceller;
    session.m_isCancelling = true;
    const bool hasCanceller = VC::CreateThreadWithoutSignals(canceller, Cancel, this) == 0;
    if (!hasCanceller)
        session.m_isCancelling = false;
    const bool hasEnded = session.WaitForEnd();
    const auto leave = hasEnded ? +[](pthread_t ended) { pthread_join(ended, nullptr); }
                                : +[](pthread_t hanging) { pthread_detach(hanging); };
    leave(thread);
    if (hasCanceller)
        leave(canceller);
    hasThread = false;
    return hasEnded;
}

// Null in a forked process, too: there the thread doesn't exist, and its locks may be held for
// ever.
PcscThread::State* PcscThread::Find() const {
    State* const state = m_state;
    return state != nullptr && state->process == getpid() ? state : nullptr;
}

PcscThread::State& PcscThread::FindOrMake() {
    State* known = m_state;
    while (known == nullptr || known->process != getpid()) {
        auto fresh = std::make_unique<State>();
        if (m_state.compare_exchange_strong(known, fresh.get()))
            return *fresh.release();
    }
    return *known;
}

PcscThread::~PcscThread() {
    Stop();
    delete Find();
}

int PcscThread::Start(Function function) {
    if (IsRunning()) // also when the function itself asks, while another thread waits for its end
        return 0;
    State& state = FindOrMake();
    const std::lock_guard<std::mutex> lock(state.control);
    if (m_state != &state) // a stop has just left it to a service that hangs
        return Start(std::move(function));
    if (state.session.m_isRunning)
        return 0;
    state.Join();
    state.function = std::move(function);
    state.session.m_isStopping = false;
    state.session.m_isRunning = true;
    const int error = VC::CreateThreadWithoutSignals(state.thread, State::Run, &state);
    state.hasThread = error == 0;
    if (error != 0)
        state.session.m_isRunning = false;
    return error;
}

bool PcscThread::Stop() {
    State* const state = Find();
    if (state == nullptr)
        return true;
    const std::lock_guard<std::mutex> lock(state->control);
    if (!state->session.m_isRunning)
        state->Join();
    if (!state->hasThread || state->End())
        return true;
    VC::KeepLibrary();
    static std::atomic<State*> abandoned{nullptr}; // their threads may still come back
    state->next = abandoned.exchange(state);
    m_state = nullptr;
    return !state->session.IsAbandoned();
}

bool PcscThread::IsRunning() const {
    const State* const state = Find();
    return state != nullptr && state->session.m_isRunning;
}

bool PcscThread::IsConnected() const {
    const State* const state = Find();
    return state != nullptr && state->session.m_context != 0;
}
