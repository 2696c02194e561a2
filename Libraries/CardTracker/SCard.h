// The PC/SC service for callers that wait for it, and which one it is.
#pragma once

#include <unistd.h>

#include <cstdint>
#include <utility>

namespace SCard {

// As SCardEstablishContext does. Meanwhile the process doesn't fork: the client library of the
// service would never answer the child.
long EstablishContext(unsigned long scope, long& context);

constexpr unsigned long kTotalMs = 10000;
constexpr unsigned long kPeriodMs = 500;

// Tries again and again until the service answers or the total time is over; with 0, 0 it tries
// once. The caller ends the context with ReleaseContext; 0 when the service didn't answer.
long WaitForResourceAndGetContext(unsigned long totalMs = kTotalMs,
                                  unsigned long periodMs = kPeriodMs, unsigned long scope = 0);

// The same without keeping a context: whether the service answered.
bool WaitForSCManager(unsigned long totalMs = kTotalMs, unsigned long periodMs = kPeriodMs,
                      unsigned long scope = 0);

// The code of the service; 0x80070006 for no context.
long ReleaseContext(long context);

// Releases its context in the end, unless somebody has taken that, or it came with a fork.
class ContextHold {
public:
    explicit ContextHold(long context) : m_context(context) {}
    ~ContextHold();
    ContextHold(const ContextHold&) = delete;
    ContextHold& operator=(const ContextHold&) = delete;

    long Get() const { return m_context; }
    long Take() { return std::exchange(m_context, 0); }

private:
    const pid_t m_process = getpid();
    long m_context;
};

// When the service was started, in nanoseconds: it counts all cards anew then. 0 when it doesn't
// tell this program.
std::int64_t StartOfService();

} // namespace SCard
