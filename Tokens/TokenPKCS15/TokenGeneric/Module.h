// The life of the module, and what all of its calls have in common.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <functional>
#include <mutex>

// Recursive: the thread that holds it may lock it again.
using CTokCriticalSection = std::recursive_mutex;

struct Module {
    // Keeps the calls of the process apart. A forked child begins without anything of its parent's.
    class Turn {
    public:
        Turn();

    private:
        std::unique_lock<CTokCriticalSection> m_lock;
    };

    // Opens the log, and calls the factory in a turn. May be called again without End. The work
    // begins with StartTracker, which does nothing when the readers are known. A failure is an End.
    static CK_RV Start(const std::function<CK_RV(CTokFactory&)>& work) noexcept;
    static void StartTracker();
    // Ends all that runs on threads, and gives everything back. `before` is called in the turn, as
    // long as there is a log.
    static CK_RV End(const std::function<void()>& before) noexcept;

    // Calls the factory in a turn: what it throws is CKR_GENERAL_ERROR, but CKR_HOST_MEMORY when
    // the system refuses what processes share, and CKR_DEVICE_ERROR when another program doesn't
    // give the card back. Whether the steps of the call are logged is decided before.
    template <typename Work>
    static CK_RV Run(Work work) noexcept {
        const Turn turn;
        DecideLogging();
        return Call(work);
    }

private:
    static CK_RV EndAll(const std::function<void()>& before) noexcept;
    static void DecideLogging();
    template <typename Work>
    static CK_RV Call(Work work) noexcept {
        try {
            return work(CTokFactory::getInstance());
        } catch (...) {
            return Failure();
        }
    }

    static CK_RV Failure() noexcept; // of the exception that is being handled
};
