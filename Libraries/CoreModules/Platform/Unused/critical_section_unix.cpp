/*
 * Keeps pthread mutexes on the heap and turns pthread results into 1 or 0. The class creates its
 * mutex in the constructor and ends it in the destructor, with Enter and Leave working on it in
 * between.
 */
#include "Platform/Unused/critical_section.h"

#include <memory>
#include <new>

int SYS_cs_create(pthread_mutex_t** slot, int recursive) {
    *slot = nullptr;
    // Either failure return below frees this memory by itself; release() gives it to the slot once
    // the mutex is initialized.
    std::unique_ptr<pthread_mutex_t> mutex(new (std::nothrow) pthread_mutex_t());
    pthread_mutexattr_t attributes;
    if (!mutex || pthread_mutexattr_init(&attributes) != 0)
        return 0;
    const int type = recursive ? PTHREAD_MUTEX_RECURSIVE : PTHREAD_MUTEX_DEFAULT;
    const bool created = pthread_mutexattr_settype(&attributes, type) == 0 &&
                         pthread_mutex_init(mutex.get(), &attributes) == 0;
    pthread_mutexattr_destroy(&attributes);
    if (!created)
        return 0;
    *slot = mutex.release();
    return 1;
}

int SYS_cs_lock(pthread_mutex_t* mutex) {
    return mutex != nullptr && pthread_mutex_lock(mutex) == 0;
}

int SYS_cs_unlock(pthread_mutex_t* mutex) {
    return mutex != nullptr && pthread_mutex_unlock(mutex) == 0;
}

int SYS_cs_delete(pthread_mutex_t* mutex) {
    if (mutex == nullptr)
        return 0;
    pthread_mutex_destroy(mutex);
    delete mutex;
    return 1;
}

COsiCriticalSection::COsiCriticalSection(bool) {
    if (!SYS_cs_create(&m_mutex, 1))
        throw std::bad_alloc();
}

COsiCriticalSection::~COsiCriticalSection() {
    SYS_cs_delete(m_mutex);
}
