// Keeps PKCS#11 calls apart: at most one runs in a process, and, unless it takes very long, on the
// machine.
#pragma once

#include "p11mux/base/SemaphoreLocker.h"

#include <chrono>
#include <mutex>
#include <optional>

// Every call holds one from its first to its last step, and gives it back in the thread that made
// it. The function's name outlives it.
class CallLock {
public:
    // A call that may wait for an event holds State() alone: other calls run, and may change
    // anything, whenever it sleeps with that, and no other process can hold it up.
    enum Kind { kOrdinary, kWaiting };

    explicit CallLock(const char* function, Kind kind = kOrdinary);
    ~CallLock();
    CallLock(const CallLock&) = delete;
    CallLock& operator=(const CallLock&) = delete;

    // From now until its end, the call is one that IsWaiting and AreOthersWaiting tell of.
    void BeginWait();

    // The innermost lock, which alone protects the library's state.
    std::unique_lock<std::mutex>& State() { return m_state; }

private:
    struct Wait {
        ~Wait();
        bool hasBegun = false;
    };
    friend class CardWait;
    friend void LetOtherProcessesCall();
    struct Turn { // among the calls of the process and of the machine
        explicit Turn(const char* function);
        ~Turn();
        const std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
        std::unique_lock<std::mutex> call;
        CSemaphoreLocker machine;
    };

    static thread_local Turn* t_turn; // of this thread's call, or null

    Wait m_wait; // ends last
    std::optional<Turn> m_turn;
    std::unique_lock<std::mutex> m_state;
};

// A call of a module's function that may have to wait for a card, as another program has it for
// itself.
class CardWait {
public:
    explicit CardWait(const void* function) : m_function(function) {}

    // Sleeps for a moment, in which other processes may have the machine's lock. False when the
    // call has taken as long as one waits for a lock: then it's time to give up. For some time
    // after that calls give up sooner, unless the function finds a card that it can have.
    bool LetOthersCall();
    void End() const; // there was no need to wait any longer

private:
    const void* const m_function;
    const std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};

// Whether this thread is in a call that waits, which a signal handler may ask; and whether another
// thread is.
bool IsWaiting();
bool AreOthersWaiting();

// From now until its end this thread's call runs as one that takes very long: no other process
// waits for it.
void LetOtherProcessesCall();

// The innermost lock without the others. Never take a CallLock with it. The second gives an empty
// one when somebody has it, and may be called in the midst of any call.
std::unique_lock<std::mutex> HoldState();
std::unique_lock<std::mutex> TryToHoldState();

// For the child of a fork: the threads that hold the locks aren't there.
void RenewCallLocks();
