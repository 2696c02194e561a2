#include "SmartCardUtility/SRC/SharedState/Synchronize.h"

#include "CoreLib/CardFrameworkException.h"
#include "Platform/semaphore.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/SharedState/SharingException.h"

namespace SCU {

Synchronize::Synchronize(const std::string& name)
    : m_name(name), m_semaphore(SYS_SemaphoreInit(name.c_str())) {
    if (m_semaphore < 0)
        throw SharingException("Unable to initialize semaphore.");
    SCU_TRACE(DEBUG, "\t\tSynchronize                  -> SYS_SemaphoreInit(" << m_name << ")");
}

Synchronize::~Synchronize() {
    SYS_SemaphoreDestroy(m_semaphore);
    SCU_TRACE(DEBUG, "\t\tSynchronize                  <- SYS_SemaphoreDestroy(" << m_name << ")");
}

void Synchronize::Lock() const {
    if (SYS_SemaphoreLock(m_semaphore) != 0)
        throw SharingException("Semaphore locking error.");
}

void Synchronize::Unlock() const {
    if (SYS_SemaphoreUnLock(m_semaphore) != 0)
        throw VC::CardFrameworkException("Semaphore unlocking error.");
}

void Synchronize::HandOver() const {
    if (SYS_SemaphoreHandOver(m_semaphore) != 0)
        throw VC::CardFrameworkException("Semaphore unlocking error.");
}

Lock::~Lock() {
    try {
        m_synchronize.Unlock();
    } catch (const VC::CardFrameworkException& e) {
        SCU_TRACE(ERROR, e.GetDebugMessage());
    }
}

} // namespace SCU
