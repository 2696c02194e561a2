#include "p11mux/base/call_lock.h"

#include <atomic>
#include <new>
#include <type_traits>

namespace {

// Calls may still come when exit handlers have run.
static_assert(std::is_trivially_destructible_v<std::mutex>);
std::mutex g_callMutex;
std::mutex g_stateMutex;
int g_semaphore = -1; // guarded by g_callMutex

thread_local CSemaphoreLocker* t_machine = nullptr; // of this thread's call, or null

std::atomic<int> g_waits{0};
thread_local bool t_isWaiting = false;

int MachineLock() {
    if (g_semaphore == -1)
        g_semaphore = SYS_SemaphoreInit("SEM_P11MUX", SYS_SEM_ALL_USERS);
    return g_semaphore;
}

} // namespace

// A lock on the machine is lost to the next one waiting when the call takes very long. The
// process's own lock is not, so its threads stay apart in any case.
CallLock::Turn::Turn(const char* function) : call(g_callMutex), machine(MachineLock(), function) {}

CallLock::CallLock(const char* function, Kind kind) {
    if (kind == kOrdinary) {
        m_turn.emplace(function);
        t_machine = &m_turn->machine;
    }
    m_state = HoldState();
}

CallLock::~CallLock() {
    t_machine = nullptr;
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
    if (t_machine != nullptr)
        t_machine->killSemaphore(__func__);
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
