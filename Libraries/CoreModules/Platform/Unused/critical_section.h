// Mutexes between the threads of one process.
#pragma once

#include <pthread.h>

extern "C" {

// All answer 1 for success and 0 for failure, also for a NULL mutex.

// Puts a new mutex into the slot (NULL after a failure); the caller ends it with SYS_cs_delete. A
// recursive one can be locked again by the thread that holds it, and is unlocked as often.
int SYS_cs_create(pthread_mutex_t** slot, int recursive);
int SYS_cs_lock(pthread_mutex_t* mutex);
int SYS_cs_unlock(pthread_mutex_t* mutex);
// Nobody may hold the mutex or wait for it.
int SYS_cs_delete(pthread_mutex_t* mutex);

} // extern "C"

// A recursive mutex as an object; std::lock_guard accepts it.
class COsiCriticalSection {
public:
    // The mutex is recursive whatever the flag says. Throws std::bad_alloc.
    explicit COsiCriticalSection(bool recursive = true);
    ~COsiCriticalSection();
    COsiCriticalSection(const COsiCriticalSection&) = delete;
    COsiCriticalSection& operator=(const COsiCriticalSection&) = delete;

    void Enter() { SYS_cs_lock(m_mutex); }
    void Leave() { SYS_cs_unlock(m_mutex); }
    void lock() { Enter(); }
    void unlock() { Leave(); }

private:
    pthread_mutex_t* m_mutex;
};
