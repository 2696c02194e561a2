// The windows in which the user enters a PIN, as the cancellation of an authentication ends them.
#pragma once

#include "DialogBridge/Dialogs/PinDialog.h"
#include "IAS/SRC/UserAuthentication/Cancellation.h"

namespace IAS {

constexpr std::size_t kLongestPin = 257;

// What `show` answers, which shows a window and waits for the user. Throws as Cancellation::Check
// does if that was called before or meanwhile, whatever the user did.
template <typename Show>
auto ShowToUser(Cancellation& cancellation, const Show& show) {
    const auto result = [&] {
        VC::OwnDialogs dialogs;
        const Cancellation::Wait wait(cancellation, [&] { dialogs.Cancel(); });
        return show();
    }();
    cancellation.Check();
    return result;
}

// Throws "The operation was cancelled by the user." or "An unknown error occurred." if there is
// none.
VC::ByteVector EnteredPin(const VC::Entry& entry);

} // namespace IAS
