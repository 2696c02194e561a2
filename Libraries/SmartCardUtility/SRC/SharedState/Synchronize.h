// A named lock between all threads of a user's processes.
#pragma once

#include <string>

namespace SCU {

// The rules are those of Platform/semaphore.h: the lock isn't recursive, also not through another
// object of the same name, and whoever keeps it for longer than the configured time-out loses it.
class Synchronize {
public:
    // Throws SharingException "Unable to initialize semaphore.".
    explicit Synchronize(const std::string& name);
    ~Synchronize();
    Synchronize(const Synchronize&) = delete;
    Synchronize& operator=(const Synchronize&) = delete;

    // Throw SharingException "Semaphore locking error." and VC::CardFrameworkException "Semaphore
    // unlocking error.".
    void Lock() const;
    void Unlock() const;

    // Lets another thread of the process unlock what the calling thread has locked; throws like
    // Unlock when that has no lock.
    void HandOver() const;

private:
    std::string m_name;
    int m_semaphore;
};

// Holds a Synchronize for the lifetime of the object.
class Lock {
public:
    explicit Lock(const Synchronize& synchronize) : m_synchronize(synchronize) {
        m_synchronize.Lock();
    }
    // A release that fails is only traced.
    ~Lock();
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

private:
    const Synchronize& m_synchronize;
};

} // namespace SCU
