#include "IAS/SRC/UserAuthentication/UserTurn.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/Sleep.h"
#include "Platform/shared_memory.h"

namespace IAS {

void UserTurn::Closer::operator()(SYS_ShmHandle* memory) const {
    SYS_shm_delete(memory);
}

UserTurn::UserTurn(const char* name, std::chrono::milliseconds limit,
                   const Cancellation& cancellation) {
    constexpr int kPauseMs = 20;
    const auto end = std::chrono::steady_clock::now() + limit;
    for (;;) {
        // Anew each time: the system may have removed the memory that the last attempt found.
        m_memory.reset(SYS_shm_create(name, 1));
        // Another user can keep it from being made. Then there are no turns.
        if (m_memory == nullptr || SYS_shm_claim(m_memory.get(), 0, 1) == 0)
            return;
        m_memory.reset();
        VC::Require(std::chrono::steady_clock::now() < end, VC::ExcNoAccess);
        Sleep(kPauseMs);
        cancellation.Check();
    }
}

void UserTurn::SetBusy(unsigned char status) const {
    SYS_shm_write(m_memory.get(), 0, &status, 1);
}

} // namespace IAS
