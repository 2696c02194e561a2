// Ends what waits for the user, once his card has gone or his session has ended.
#pragma once

#include "IAS/SRC/UserAuthentication/UserAuthentication.h"

#include <functional>
#include <mutex>
#include <optional>

namespace IAS {

// Cancel may come from any thread, the rest from the one that waits.
class Cancellation {
public:
    using Reason = CUserAuthentication::CancelReason;

    // Returns when the waits have been told; they may last a moment longer.
    void Cancel(Reason reason);
    // Throws "Card removed." or "Session has ended." from then on.
    void Check() const;

    // Something that Cancel ends. Waits may lie within each other.
    class Wait {
    public:
        // Throws as Check does. `end` runs at most once, on the thread that cancels. It must not
        // wait for the thread of this object, nor for anything that this one holds.
        Wait(Cancellation& cancellation, std::function<void()> end);
        ~Wait(); // `end` doesn't run any more
        Wait(const Wait&) = delete;
        Wait& operator=(const Wait&) = delete;

    private:
        friend class Cancellation;
        Cancellation& m_cancellation;
        const std::function<void()> m_end;
        Wait* m_outer = nullptr;
    };

private:
    void CheckLocked() const;

    mutable std::mutex m_mutex;
    std::optional<Reason> m_reason;
    Wait* m_innermost = nullptr;
};

} // namespace IAS
