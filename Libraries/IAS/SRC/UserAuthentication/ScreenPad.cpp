/*
 * Takes PINs on the pad in a window and hands them to the card. Ask shows one pad, with the card
 * free for others while the user types; VerifyOnScreen needs it once, SetNewPin two or three
 * times. ChangeOnScreen and UnblockOnScreen share SetNewPin and pass in the card's command as a
 * function.
 */
#include "IAS/SRC/UserAuthentication/ScreenPad.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/UserAuthentication/PinTexts.h"
#include "IAS/SRC/UserAuthentication/UserDialog.h"

namespace IAS {

namespace {

using VC::TextId;
using VC::TextOf;

// The one that a PIN has now. A transport PIN may be shorter than those that its user chooses.
int ShortestOld(const IPin& pin) {
    // With a minimum of 6, a chosen PIN needs a length of 6, but a transport PIN is taken from 1
    // on; otherwise a user whose transport PIN has 4 digits could never enter it.
    return pin.isChosen() ? pin.minPinLength() : 1;
}

// `bounds` is the PIN that is entered.
VC::ByteVector Ask(Cancellation& cancellation, TextId title, std::wstring_view message,
                   const IPin& bounds, int shortest, const VC::ByteVector& layout) {
    const VC::EntryTexts texts = {TextOf(title), message, TextOf(TextId::EnterPin),
                                  TextOf(TextId::Close)};
    const int longest = bounds.maxPinLength();
    return EnteredPin(AskWithoutCard(bounds.card(), [&] {
        return ShowToUser(cancellation, [&] {
            return VC::AskOnPinPad(texts, shortest, longest, VC::AsString(layout));
        });
    }));
}

// Asks for what the steps say, and gives the card the new PIN with what authorises it: `known`, or
// what was entered first, which is the PIN `authorising`.
template <typename Set>
void SetNewPin(Cancellation& cancellation, TextId title, const VC::PinSteps& steps, IPin& pin,
               const IPin* authorising, const VC::ByteVector& known, const Set& set) {
    // The layout comes from `pin` even when `bounds` is the authorising PIN, and is generated anew
    // for each entry.
    const auto ask = [&](TextId step, const IPin& bounds, int shortest) {
        return Ask(cancellation, title, TextOf(step), bounds, shortest, pin.genPermutations());
    };
    VC::ByteVector authorisation = known;
    if (known.empty()) {
        // Null is allowed only with a known value; this fails before any window opens.
        VC::Require(authorising != nullptr);
        authorisation = ask(steps[0], *authorising, ShortestOld(*authorising));
    }
    const VC::ByteVector newPin = ask(steps[1], pin, pin.minPinLength());
    const VC::ByteVector confirmation = ask(steps[2], pin, pin.minPinLength());
    // Closing a pad doesn't mark the PIN as used, since all entries lie before this block. The
    // card sees the old PIN only in `set`, so a wrong one shows after the last entry.
    try {
        VC::Require(newPin == confirmation, VC::ExcPinConfirmFailed);
        set(authorisation, newPin);
    } catch (...) {
        pin.setUsed(true);
        throw;
    }
}

} // namespace

void VerifyOnScreen(UserContext& context, IPin& pin, bool report) {
    // Without `report` nobody would receive the session PIN, so the PIN is then verified plainly
    // even if the card could give one.
    const bool wantsSessionPin = report && pin.sessionPinSupported();
    const VC::ByteVector layout = wantsSessionPin ? VC::ByteVector() : pin.genPermutations();
    const VC::ByteVector value = Ask(context.cancellation, TextId::PadPinEntry,
                                     ScreenPadMessage(pin), pin, ShortestOld(pin), layout);
    if (wantsSessionPin)
        context.report(pin, CUserAuthentication::SessionPinData, pin.getSessionPin(value));
    else
        pin.verify(value);
}

void ChangeOnScreen(Cancellation& cancellation, IPin& pin, const VC::ByteVector& oldPin) {
    VC::LoadTranslation();
    // StepsOfChange and SetNewPin both go by whether `oldPin` is empty. They must agree, or the
    // first pad would open with the text for None.
    SetNewPin(cancellation, TextId::PadPinChange, StepsOfChange(pin, !oldPin.empty()), pin, &pin,
              oldPin, [&](const VC::ByteVector& authorisation, const VC::ByteVector& newPin) {
                  pin.change(authorisation, newPin);
              });
}

void UnblockOnScreen(Cancellation& cancellation, IPin& pin, const IPin* unblockingPin,
                     const VC::ByteVector& unblockingValue) {
    VC::LoadTranslation();
    SetNewPin(cancellation, TextId::PadPinUnblocking,
              StepsOfUnblocking(pin, !unblockingValue.empty()), pin, unblockingPin, unblockingValue,
              [&](const VC::ByteVector& authorisation, const VC::ByteVector& newPin) {
                  pin.unblock(authorisation, newPin);
              });
}

} // namespace IAS
