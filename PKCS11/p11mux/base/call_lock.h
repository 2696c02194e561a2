// Keeps PKCS#11 calls apart: at most one runs in a process, and, unless it takes very long, on the
// machine.
#pragma once

#include "p11mux/base/SemaphoreLocker.h"

#include <mutex>

// Every call holds one from its first to its last step. The function's name outlives it.
class CallLock {
public:
    explicit CallLock(const char* function);
    ~CallLock();
    CallLock(const CallLock&) = delete;
    CallLock& operator=(const CallLock&) = delete;

    // Let other calls run meanwhile, which may change anything.
    void Release();
    void Retake();

    // The innermost lock, which alone protects the library's state. To wait with it lets in
    // whoever calls HoldState, but no other call.
    std::unique_lock<std::mutex>& State() { return m_state; }

private:
    const char* m_function;
    std::unique_lock<std::mutex> m_call;
    CSemaphoreLocker m_machine;
    std::unique_lock<std::mutex> m_state;
};

// What a waiting call holds for a short look at the state, having released its CallLock. Never take
// a CallLock with it.
std::unique_lock<std::mutex> HoldState();

// For the child of a fork: the threads that hold the locks aren't there.
void RenewCallLocks();
