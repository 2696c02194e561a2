/*
 * Keeps the reason of a cancellation and a chain of waits, innermost first, under one lock. A wait
 * checks the reason and joins the chain in one step, so no Cancel can slip in between.
 */
#include "IAS/SRC/UserAuthentication/Cancellation.h"

#include "CoreLib/CardFrameworkException.h"

#include <utility>

namespace IAS {

void Cancellation::Cancel(Reason reason) {
    const std::lock_guard hold(m_mutex);
    const bool isFirst = !m_reason;
    m_reason = reason;
    // Later reasons replace the first but run no end again; no wait can have joined since.
    for (const Wait* wait = m_innermost; isFirst && wait != nullptr; wait = wait->m_outer)
        wait->m_end();
}

void Cancellation::Check() const {
    const std::lock_guard hold(m_mutex);
    CheckLocked();
}

void Cancellation::CheckLocked() const {
    VC::Require(m_reason != Reason::CardRemoved, VC::ExcCardRemoved);
    VC::Require(m_reason != Reason::SessionEnded, VC::ExcEndOfSession);
    VC::Require(!m_reason);
}

Cancellation::Wait::Wait(Cancellation& cancellation, std::function<void()> end)
    : m_cancellation(cancellation), m_end(std::move(end)) {
    const std::lock_guard hold(m_cancellation.m_mutex);
    m_cancellation.CheckLocked();
    m_outer = std::exchange(m_cancellation.m_innermost, this);
}

Cancellation::Wait::~Wait() {
    const std::lock_guard hold(m_cancellation.m_mutex);
    m_cancellation.m_innermost = m_outer;
}

} // namespace IAS
