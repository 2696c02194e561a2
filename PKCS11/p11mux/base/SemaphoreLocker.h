// Holds a named lock for the length of a call.
#pragma once

#include "Platform/semaphore.h"

// A lock that can't be had doesn't stop the call: it then runs without. The caller's name outlives
// the object; it is there for whoever looks at a hanging process.
class CSemaphoreLocker {
public:
    CSemaphoreLocker() = default; // without a lock
    CSemaphoreLocker(int semaphore, const char* caller) : m_semaphore(semaphore), m_caller(caller) {
        lockSemaphore(caller);
    }
    ~CSemaphoreLocker() { killSemaphore(m_caller); }
    CSemaphoreLocker(const CSemaphoreLocker&) = delete;
    CSemaphoreLocker& operator=(const CSemaphoreLocker&) = delete;

    // Give the lock back before the end, and take it again.
    void killSemaphore(const char*) {
        if (m_held)
            SYS_SemaphoreUnLock(m_semaphore);
        m_held = false;
    }
    void lockSemaphore(const char*) {
        if (!m_held)
            m_held = SYS_SemaphoreLock(m_semaphore) == 0;
    }

private:
    int m_semaphore = -1;
    const char* m_caller = "";
    bool m_held = false;
};
