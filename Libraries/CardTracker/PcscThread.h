// A thread that waits for the PC/SC service and ends promptly when it is told to.
#pragma once

#include <winscard.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>

// What the function in the thread works with.
class PcscSession {
public:
    bool IsStopping() const { return m_isStopping; }
    // False as soon as the thread is told to stop.
    bool Pause(std::uint32_t ms);

    // The code of the service. The end of the function disconnects, too.
    long Connect();
    // Goes on with a context that another thread has made; 0 for none.
    void Adopt(long context) { m_context = context; }
    void Disconnect();
    long Context() const { return m_context; } // 0 when not connected

    // SCardGetStatusChange, which a stop cancels.
    long WaitForChange(std::uint32_t ms, SCARD_READERSTATE* states, std::size_t count);

    // Every other call of the service goes through this. The service may hang, and a stop then goes
    // on without the thread: afterwards IsAbandoned is true, and the owner may be gone.
    template <typename Call>
    long Ask(Call call) {
        SetAsking(true);
        const long result = call();
        SetAsking(false);
        return result;
    }
    bool IsAbandoned() const { return m_isAbandoned; }

private:
    friend class PcscThread;

    void SetAsking(bool isAsking);
    void RequestStop();
    void CancelUntilEnd();
    bool WaitForEnd();
    void End();

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::atomic<bool> m_isRunning{false};
    std::atomic<bool> m_isStopping{false};
    std::atomic<long> m_context{0};
    std::atomic<bool> m_isAbandoned{false};
    std::atomic<bool> m_isCancelling{false};
    bool m_isAsking = false;
};

// Any thread may use it at any time. In a forked process it is a stopped one, which can be started.
class PcscThread {
public:
    using Function = std::function<void(PcscSession&)>;

    PcscThread() = default;
    ~PcscThread();
    PcscThread(const PcscThread&) = delete;
    PcscThread& operator=(const PcscThread&) = delete;

    // Runs the function, unless one runs already; what it throws ends it. None of the host's signal
    // handlers runs in the thread. 0, or the error number when there is no thread to be had.
    int Start(Function function);
    // Returns when the function has ended, which must not call it. False when the service hangs:
    // the thread then is left to itself, and its library stays in memory.
    bool Stop();

    bool IsRunning() const;
    bool IsConnected() const;

private:
    struct State;

    State* Find() const;
    State& FindOrMake();

    std::atomic<State*> m_state{nullptr};
};
