#include "p11mux/base/call_lock.h"

#include <algorithm>
#include <atomic>
#include <new>
#include <thread>
#include <type_traits>

namespace {

// Calls may still come when exit handlers have run.
static_assert(std::is_trivially_destructible_v<std::mutex>);
std::mutex g_callMutex;
std::mutex g_stateMutex;
int g_semaphore = -1; // guarded by g_callMutex

std::atomic<int> g_waits{0};
thread_local bool t_isWaiting = false;

using Clock = std::chrono::steady_clock;
struct {
    const void* function = nullptr; // null when there is none
    Clock::time_point time;
} g_givenUp; // the last wait for a card that was in vain; guarded by g_stateMutex

int MachineLock() {
    if (g_semaphore == -1)
        g_semaphore = SYS_SemaphoreInit("SEM_P11MUX", SYS_SEM_ALL_USERS);
    return g_semaphore;
}

} // namespace

thread_local CallLock::Turn* CallLock::t_turn = nullptr;

// A lock on the machine is lost to the next one waiting when the call takes very long. The
// process's own lock is not, so its threads stay apart in any case.
CallLock::Turn::Turn(const char* function) : call(g_callMutex), machine(MachineLock(), function) {
    t_turn = this;
}

CallLock::Turn::~Turn() {
    t_turn = nullptr;
}

CallLock::CallLock(const char* function, Kind kind) {
    if (kind == kOrdinary)
        m_turn.emplace(function);
    m_state = HoldState();
}

CallLock::~CallLock() = default;

bool CardWait::LetOthersCall() {
    constexpr std::chrono::milliseconds kMoment(20);
    constexpr std::chrono::milliseconds kLeast(1700); // modules hold back their slots for less
    constexpr std::chrono::minutes kSomeTime(1);
    const auto now = Clock::now();
    CallLock::Turn* const turn = CallLock::t_turn;
    if (turn == nullptr) { // other calls may wait for this one with the machine's lock
        std::this_thread::sleep_for(kMoment);
        return now < m_start + kLeast;
    }
    const bool isHopeless = g_givenUp.function != nullptr && now - g_givenUp.time < kSomeTime;
    const auto end = isHopeless ? m_start + kLeast
                                : std::max(m_start + kLeast, turn->start + VC::SemaphoreTimeOut());
    if (now >= end) {
        g_givenUp = {m_function, now};
        return false;
    }
    turn->machine.killSemaphore(__func__);
    std::this_thread::sleep_for(kMoment);
    turn->machine.lockSemaphore(__func__);
    return true;
}

void CardWait::End() const {
    if (g_givenUp.function == m_function)
        g_givenUp = {};
}

void CallLock::BeginWait() {
    m_wait.hasBegun = t_isWaiting = true;
    ++g_waits;
}

CallLock::Wait::~Wait() {
    if (!hasBegun)
        return;
    t_isWaiting = false;
    --g_waits;
}

bool IsWaiting() {
    return t_isWaiting;
}

bool AreOthersWaiting() {
    return g_waits > (t_isWaiting ? 1 : 0);
}

void LetOtherProcessesCall() {
    if (CallLock::t_turn != nullptr)
        CallLock::t_turn->machine.killSemaphore(__func__);
}

std::unique_lock<std::mutex> HoldState() {
    return std::unique_lock<std::mutex>(g_stateMutex);
}

std::unique_lock<std::mutex> TryToHoldState() {
    return std::unique_lock<std::mutex>(g_stateMutex, std::try_to_lock);
}

void RenewCallLocks() {
    new (&g_callMutex) std::mutex;
    new (&g_stateMutex) std::mutex;
    g_waits = 0;
}
