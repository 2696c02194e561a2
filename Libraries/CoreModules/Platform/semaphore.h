// Named locks that processes share.
//
// A lock belongs to the thread that took it, and that thread gives it back, unless it has handed it
// over. A process that ends gives back what it holds. Whoever keeps a lock for longer than the
// time-out of "sem.cnf" loses it to the next one waiting; the loser notices nothing and its late
// release leaves the new holder alone.
//
// "sem.cnf" holds words: "TimeOutDelay : 30" is the time-out in seconds (below 1 it counts as 30),
// "SemMaxAttempt : 5" how often one wait may take a lock away from its holder (one time more than
// the number; a negative number means never). It is read by each SYS_SemaphoreInit and counts for
// all locks of the process.
#pragma once

#include <chrono>

extern "C" {

// Who shares a lock. Every process must name the same choice for the same lock.
enum SYS_SemaphoreAccess {
    // The processes of one user; no other user can keep the lock from them. It is that of the
    // effective user at SYS_SemaphoreInit, and of the present one as soon as the process may not
    // use the first any more.
    SYS_SEM_PRIVATE,
    // All users of the machine. Some may refuse it to the others, or keep it too often and too
    // long. The processes of a user then go on with a private lock of that name: what this one
    // guards must bear two users at a time.
    SYS_SEM_ALL_USERS,
};

// Opens the lock of that name, or creates it free. The result needs no closing, and stays good when
// the lock is removed from the system; -1 for an empty name, or when the system has room for no
// more locks. Two names may stand for one lock: a thread that holds it under one name and takes it
// under the other waits for itself.
int SYS_SemaphoreInit(const char* name, SYS_SemaphoreAccess access = SYS_SEM_PRIVATE);

// Waits for the lock; not recursive. 0 when it was taken, else -1: the identifier is invalid, or
// the holders kept taking it back until the attempts were used up.
int SYS_SemaphoreLock(int semaphore);

// Gives the lock back; 0 also when it had been lost to the time-out or removed from the system. -1
// when the calling thread never took it and nobody handed it over, or when the system refuses.
int SYS_SemaphoreUnLock(int semaphore);

// Hands what the calling thread holds over to all threads of the process: the next one that calls
// SYS_SemaphoreUnLock without holding the lock itself gives it back. 0, or -1 when the calling
// thread doesn't hold the lock.
int SYS_SemaphoreHandOver(int semaphore);

// Does nothing, answers 0: locks stay in the system until it restarts.
int SYS_SemaphoreDestroy(int semaphore);
}

namespace VC {

// The time-out of "sem.cnf", as the last SYS_SemaphoreInit found it.
std::chrono::seconds SemaphoreTimeOut();

// Holds a lock for the lifetime of the object; false when it wasn't had.
class SemaphoreHold {
public:
    explicit SemaphoreHold(int semaphore)
        : m_semaphore(semaphore), m_held(SYS_SemaphoreLock(semaphore) == 0) {}
    ~SemaphoreHold() {
        if (m_held)
            SYS_SemaphoreUnLock(m_semaphore);
    }
    SemaphoreHold(const SemaphoreHold&) = delete;
    SemaphoreHold& operator=(const SemaphoreHold&) = delete;
    explicit operator bool() const { return m_held; }

private:
    int m_semaphore;
    bool m_held;
};

} // namespace VC
