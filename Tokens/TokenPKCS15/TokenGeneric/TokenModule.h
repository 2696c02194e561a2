// The life of the module, and what all of its calls have in common.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokCriticalSection.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <functional>
#include <mutex>

struct TokenModule {
    // Keeps the calls of the process apart. A forked child begins without anything of its parent's.
    class Turn {
    public:
        Turn();

    private:
        std::unique_lock<CTokCriticalSection> m_lock;
    };

    // The log, the readers and the factory's managers. May be called again without End: the slots
    // stay then. Never throws.
    static CK_RV Start(CK_VERSION* version);
    // Ends all that runs on threads, and gives everything back. `before` is called in the turn, as
    // long as there is a log.
    static CK_RV End(const std::function<void()>& before);

    // The next two are called in a turn. The first one decides whether the steps of this call are
    // logged, the second one calls the factory: what it throws is CKR_GENERAL_ERROR.
    static bool DecideLogging();
    template <typename Work>
    static CK_RV Call(Work work) noexcept {
        try {
            return work(CTokFactory::getInstance());
        } catch (...) {
            return Failure();
        }
    }

    // All of that, for one call.
    template <typename Work>
    static CK_RV Run(Work work) noexcept {
        const Turn turn;
        DecideLogging();
        return Call(work);
    }

private:
    static CK_RV Failure() noexcept; // of the exception that is being handled
};
