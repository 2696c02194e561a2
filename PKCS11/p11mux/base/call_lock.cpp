#include "p11mux/base/call_lock.h"

#include <new>
#include <type_traits>

namespace {

// Calls may still come when exit handlers have run.
static_assert(std::is_trivially_destructible_v<std::mutex>);
std::mutex g_callMutex;
std::mutex g_stateMutex;
int g_semaphore = -1; // guarded by g_callMutex

int MachineLock() {
    if (g_semaphore == -1)
        g_semaphore = SYS_SemaphoreInit("SEM_P11MUX");
    return g_semaphore;
}

} // namespace

// A lock on the machine is lost to the next one waiting when the call takes very long. The
// process's own lock is not, so its threads stay apart in any case.
CallLock::CallLock(const char* function)
    : m_function(function), m_call(g_callMutex), m_machine(MachineLock(), function),
      m_state(g_stateMutex) {}

CallLock::~CallLock() = default;

void CallLock::Release() {
    m_state.unlock();
    m_machine.killSemaphore(m_function);
    m_call.unlock();
}

void CallLock::Retake() {
    m_call.lock();
    m_machine.lockSemaphore(m_function);
    m_state.lock();
}

std::unique_lock<std::mutex> HoldState() {
    return std::unique_lock<std::mutex>(g_stateMutex);
}

void RenewCallLocks() {
    new (&g_callMutex) std::mutex;
    new (&g_stateMutex) std::mutex;
}
