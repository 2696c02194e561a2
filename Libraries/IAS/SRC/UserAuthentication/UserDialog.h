// The windows in which the user answers, as the cancellation of an authentication ends them.
#pragma once

#include "DialogBridge/Dialogs/PinDialog.h"
#include "DialogBridge/Protocol/PinProtocol.h"
#include "IAS/SRC/Card/ICard.h"
#include "IAS/SRC/UserAuthentication/Cancellation.h"

#include <optional>
#include <utility>

namespace IAS {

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

// What `ask` answers, which waits for the user of that card. Other programs can use it meanwhile,
// and may change it: see ICard::leaveDuring.
template <typename Ask>
auto AskWithoutCard(ICard& card, const Ask& ask) {
    std::optional<decltype(ask())> answer;
    card.leaveDuring([&] { answer = ask(); });
    return *std::move(answer);
}

// Shows a message box that has an answer. Throws as ShowToUser does.
VC::DialogResult AskInBox(Cancellation& cancellation, std::wstring_view text,
                          VC::MessageStyle style);

// Whether the user doesn't want to answer, or can't be asked: callers don't tell these apart.
bool HasGivenUp(VC::DialogResult result);

VC::ByteVector BytesOf(const crypto::SecretVector& secret);

// Throws "The operation was cancelled by the user." or "An unknown error occurred." if there is
// none.
VC::ByteVector EnteredPin(const VC::Entry& entry);

} // namespace IAS
