// A recursive lock between the threads of the process.
#pragma once

#include "SmartCardUtility/SRC/Runtime/Log.h"

#include <mutex>

namespace SCU {

class ThreadSynchronize {
public:
    void Lock() { m_mutex.lock(); }
    void Unlock() { m_mutex.unlock(); }

private:
    std::recursive_mutex m_mutex;
};

// Holds a ThreadSynchronize for the lifetime of the object, and traces the waiting.
class ThreadLock {
public:
    explicit ThreadLock(ThreadSynchronize& synchronize) : m_synchronize(synchronize) {
        SCU_TRACE(DEBUG, "wait sync lock:" << &m_synchronize);
        m_synchronize.Lock();
        SCU_TRACE(DEBUG, "OK sync lock:" << &m_synchronize);
    }
    ~ThreadLock() {
        SCU_TRACE(DEBUG, "sync unlocking:" << &m_synchronize);
        m_synchronize.Unlock();
        SCU_TRACE(DEBUG, "OK sync unlock:" << &m_synchronize);
    }
    ThreadLock(const ThreadLock&) = delete;
    ThreadLock& operator=(const ThreadLock&) = delete;

private:
    ThreadSynchronize& m_synchronize;
};

} // namespace SCU
