// Lets the programs of one user, and their threads, ask him one after the other.
#pragma once

#include "IAS/SRC/UserAuthentication/Cancellation.h"

#include <chrono>
#include <memory>

struct SYS_ShmHandle;

namespace IAS {

// Belongs to the object that got it, also among those of one process, until that ends or its
// process does. Nobody takes it over, and no other user can keep it.
class UserTurn {
public:
    // Waits for it. Throws "Access conditions not met." after the limit, and what ends the wait.
    // Turns of different names have nothing to do with each other.
    UserTurn(const char* name, std::chrono::milliseconds limit, const Cancellation& cancellation);

    // Tells others that the user is asked, while the object lives.
    class Window {
    public:
        explicit Window(const UserTurn& turn) : m_turn(turn) { m_turn.SetBusy(1); }
        ~Window() { m_turn.SetBusy(0); }
        Window(const Window&) = delete;
        Window& operator=(const Window&) = delete;

    private:
        const UserTurn& m_turn;
    };

private:
    void SetBusy(unsigned char status) const;

    struct Closer {
        void operator()(SYS_ShmHandle* memory) const;
    };
    std::unique_ptr<SYS_ShmHandle, Closer> m_memory;
};

} // namespace IAS
