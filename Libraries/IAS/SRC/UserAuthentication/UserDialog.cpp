/*
 * Shows the message box so that cancelling the authentication ends it, and turns what a PIN dialog
 * returned into bytes or an exception.
 */
#include "IAS/SRC/UserAuthentication/UserDialog.h"

#include "CoreLib/CardFrameworkException.h"
#include "DialogBridge/Dialogs/MessageDialog.h"
#include "DialogBridge/Dialogs/ResourceTexts.h"

namespace IAS {

VC::DialogResult AskInBox(Cancellation& cancellation, std::wstring_view text,
                          VC::MessageStyle style) {
    return ShowToUser(cancellation, [&] {
        return VC::ShowMessage(VC::TextOf(VC::TextId::UserAuthentication), text, style);
    });
}

bool HasGivenUp(VC::DialogResult result) {
    return result == VC::DialogResult::Cancelled || result == VC::DialogResult::Unreachable;
}

VC::ByteVector BytesOf(const crypto::SecretVector& secret) {
    return {secret.data(), static_cast<long>(secret.size())};
}

VC::ByteVector EnteredPin(const VC::Entry& entry) {
    // Must come before the check for Done, which would report a user who gave up as an unknown
    // error.
    VC::Require(!HasGivenUp(entry.result), VC::ExcCancelledByUser);
    VC::Require(entry.result == VC::DialogResult::Done);
    // Confirming without typing counts as cancelling, so no empty PIN gets out.
    VC::Require(!entry.secrets[0].empty(), VC::ExcCancelledByUser);
    return BytesOf(entry.secrets[0]);
}

} // namespace IAS
