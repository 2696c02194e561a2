#include "SmartCardUtility/SRC/Unused/PoolingThread.h"

#include "Platform/thread.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Unused/MoreConfig.h"

#include <unistd.h>
#include <winscard.h>

#include <algorithm>
#include <chrono>
#include <exception>
#include <memory>

namespace SCU {

namespace {

constexpr int kLongestPeriodMs = 1000;       // so that the thread ends soon
constexpr unsigned long kNewReader = 0x0800; // the thread's own mark in an event

void Raise(const PCSCWrapper::PCSCStatus& status) {
    if (SCUFactory::AreReadersEnabled())
        SCUFactory::RaisePCSCStatusEvent(status);
}

void RaiseRemoval(PCSCWrapper::PCSCStatus status) {
    status.dwState = (status.dwState & ~SCARD_STATE_PRESENT) | SCARD_STATE_EMPTY;
    Raise(status);
}

// The service counts in the upper half of a state how often a card came or went.
bool IsOtherCard(unsigned long before, unsigned long now) {
    return (before & now & SCARD_STATE_PRESENT) != 0 && before >> 16 != now >> 16;
}

// Never destroyed: the end of the process would wait for a service that hangs.
std::unique_ptr<PoolingThread>& ProcessThread() {
    static auto& thread = *new std::unique_ptr<PoolingThread>;
    static pid_t process = getpid();
    if (process != getpid()) { // a forked one starts anew: the thread is its parent's
        process = getpid();
        static_cast<void>(thread.release());
    }
    return thread;
}

} // namespace

void SCUFactory::Start() {
    auto& thread = ProcessThread();
    if (thread != nullptr)
        return;
    if (!MoreConfig::PCSCPoolingEnabled()) {
        SCU_TRACE(INFO, "PCSC pooling disabled by config.");
        return;
    }
    try {
        thread = std::make_unique<PoolingThread>(MoreConfig::PCSCPoolingTimeout());
    } catch (const VC::CardFrameworkException& e) {
        SCU_TRACE(ERROR, e.GetDebugMessage());
    }
}

void SCUFactory::Stop() {
    ProcessThread().reset();
}

PoolingThread::PoolingThread(int periodMs) : m_periodMs(std::min(periodMs, kLongestPeriodMs)) {
    const auto run = [](void* thread) -> void* {
        static_cast<PoolingThread*>(thread)->Run();
        return nullptr;
    };
    if (VC::CreateThreadWithoutSignals(m_thread, run, this) != 0)
        throw VC::CardFrameworkException("Impossible to create PC/SC pooling thread.");
}

PoolingThread::~PoolingThread() {
    {
        const std::lock_guard hold(m_mutex);
        m_isEnding = true;
        m_end.notify_one();
    }
    pthread_join(m_thread, nullptr);
}

bool PoolingThread::IsEnding() {
    const std::lock_guard hold(m_mutex);
    return m_isEnding;
}

void PoolingThread::Pause() {
    std::unique_lock hold(m_mutex);
    m_end.wait_for(hold, std::chrono::milliseconds(m_periodMs), [this] { return m_isEnding; });
}

void PoolingThread::Run() {
    SCU_TRACE(INFO, "PCSC pooling thread started (poolingTimeout=" << m_periodMs << " ms)");
    while (!IsEnding()) {
        try {
            Poll();
            continue;
        } catch (const VC::CardFrameworkException& e) {
            SCU_TRACE(WARNING, "PCSC pooling thread caught an exception:" << e.GetDebugMessage());
        } catch (const std::exception& e) {
            SCU_TRACE(WARNING, "PCSC pooling thread caught an exception:" << e.what());
        }
        Pause();
    }
    SCU_TRACE(INFO, "PCSC pooling thread ending");
}

void PoolingThread::Poll() {
    try {
        StringList names;
        SCUFactory::GetReaderList(names);
        SetReaders(names);
        if (m_readers.empty())
            return Pause();
        std::list<PCSCStatus> now;
        if (SCUFactory::GetReaderStatusChange(m_readers, now, m_periodMs))
            std::for_each(now.begin(), now.end(), [this](const auto& status) { Report(status); });
    } catch (const SCardCommException& e) {
        // Unless a reader has just gone, the service has ended, which shows as many codes. Even if
        // it is back at once, the cards have lost their power.
        if (e.GetReturnCode() != SCARD_E_UNKNOWN_READER)
            SetReaders({});
        throw;
    }
}

// A reader that stays keeps its old state, so that the next wait tells what changed meanwhile.
void PoolingThread::SetReaders(const StringList& names) {
    for (auto reader = m_readers.begin(); reader != m_readers.end();) {
        if (names.ContainsString(reader->strReader)) {
            ++reader;
            continue;
        }
        RaiseRemoval(*reader);
        reader = m_readers.erase(reader);
    }
    for (const std::string& name : names)
        SCUFactory::SetPCSCStatus(SCUFactory::GetPCSCStatus(m_readers, name), m_readers);
}

void PoolingThread::Report(const PCSCStatus& status) {
    const unsigned long before = SCUFactory::GetPCSCStatus(m_readers, status.strReader).dwState;
    const unsigned long ended = before & ~status.dwState;
    const bool isNew = before == SCARD_STATE_UNAWARE;
    const bool isOtherCard = IsOtherCard(before, status.dwState);
    PCSCStatus reported = status;
    if (isOtherCard)
        RaiseRemoval(status);
    if (isNew)
        reported.dwState |= kNewReader;
    if (isNew || isOtherCard || (ended & (SCARD_STATE_PRESENT | SCARD_STATE_EMPTY)) != 0)
        Raise(reported);
    reported.dwState = status.dwState & ~SCARD_STATE_CHANGED;
    SCUFactory::SetPCSCStatus(reported, m_readers);
}

} // namespace SCU
