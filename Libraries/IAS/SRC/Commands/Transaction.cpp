#include "IAS/SRC/Commands/Transaction.h"

#include "CoreLib/CardFrameworkException.h"

namespace IAS {

namespace {

template <typename Step>
void IgnoreFailure(Step step) {
    try {
        step();
    } catch (...) {
    }
}

} // namespace

CTransaction::CTransaction(CIasTerminal& terminal, const CTransactedObject* object, bool lockOnly)
    : m_terminal(terminal) {
    const SCU::Synchronize* const sync = terminal.sync();
    if (terminal.isInherited() || (lockOnly && sync == nullptr))
        throw VC::CardFrameworkException(VC::ExcFail);

    const SCU::ThreadLock lock(terminal.threadSync());
    const bool isOutermost = terminal.lockCount() == 0;
    if (isOutermost && sync != nullptr)
        sync->Lock();
    terminal.incrLockCount();
    try {
        if (isOutermost && sync != nullptr)
            sync->HandOver(); // to the thread that will end the last transaction
        Begin(isOutermost ? object : nullptr, lockOnly);
    } catch (...) {
        End();
        throw;
    }
}

CTransaction::~CTransaction() {
    if (m_terminal.isInherited())
        return;
    const SCU::ThreadLock lock(m_terminal.threadSync());
    End();
}

void CTransaction::Begin(const CTransactedObject* object, bool lockOnly) {
    if (!lockOnly && !m_terminal.transactionActive()) {
        m_terminal.beginTransaction();
        m_terminal.transactionActive(true);
    }
    if (object != nullptr) {
        object->incrementTransactionCount();
        object->onBeginTransaction();
        m_begunObject = object;
    }
}

void CTransaction::End() {
    if (m_begunObject != nullptr)
        IgnoreFailure([&] { m_begunObject->onEndTransaction(); });
    if (m_terminal.lockCount() == 1) {
        // One that can't be ended isn't there any more: the card was pulled, or the service ended.
        const bool isActive = m_terminal.transactionActive();
        m_terminal.transactionActive(false);
        if (isActive)
            IgnoreFailure([&] { m_terminal.endTransaction(); });
        if (m_terminal.sync() != nullptr)
            IgnoreFailure([&] { m_terminal.sync()->Unlock(); });
    }
    m_terminal.decrLockCount();
}

} // namespace IAS
