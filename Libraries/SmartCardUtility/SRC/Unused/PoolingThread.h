// Polls the readers and ends the shared context of each card that has gone, for a process that has
// no tracker of readers to do it.
//
// SCUFactory::Start begins that, unless the settings forbid it, and SCUFactory::Stop ends it, which
// takes up to a second, or as long as the service hangs. Whoever starts the thread stops it before
// the library is unloaded. Not from two threads at once.
#pragma once

#include "SmartCardUtility/SRC/Readers/PCSCWrapper.h"

#include <pthread.h>

#include <condition_variable>
#include <list>
#include <mutex>

namespace SCU {

// Runs from its construction to its destruction and hands every change to
// SCUFactory::RaisePCSCStatusEvent. No failure ends it.
class PoolingThread {
public:
    // Looks for new readers once in that time. Throws VC::CardFrameworkException when the system
    // gives no thread.
    explicit PoolingThread(int periodMs);
    // Waits for the end of the thread, at most a second unless the PC/SC service hangs.
    ~PoolingThread();
    PoolingThread(const PoolingThread&) = delete;
    PoolingThread& operator=(const PoolingThread&) = delete;

private:
    using PCSCStatus = PCSCWrapper::PCSCStatus;

    void Run();
    void Poll();
    void SetReaders(const StringList& names);
    void Report(const PCSCStatus& status);
    void Pause();
    bool IsEnding();

    const int m_periodMs;
    std::list<PCSCStatus> m_readers; // as last reported
    std::mutex m_mutex;
    std::condition_variable m_end;
    bool m_isEnding = false;
    pthread_t m_thread;
};

} // namespace SCU
