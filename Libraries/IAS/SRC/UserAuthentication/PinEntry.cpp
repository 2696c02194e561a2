/*
 * Verifies one PIN in the first way that it supports: the reader's keys, then the pad in a window,
 * then a window with a field. VerifyPin turns down a PIN that can't succeed before anything is
 * shown, loads the texts and lets Verify choose the way. Errors of the card come back through
 * VerifyPin, which marks the PIN as used.
 */
#include "IAS/SRC/UserAuthentication/PinEntry.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/UserAuthentication/PinTexts.h"
#include "IAS/SRC/UserAuthentication/ReaderEntry.h"
#include "IAS/SRC/UserAuthentication/ScreenPad.h"
#include "IAS/SRC/UserAuthentication/UserDialog.h"

namespace IAS {

namespace {

using VC::TextId;
using VC::TextOf;

void VerifyFromWindow(UserContext& context, IPin& pin, bool report) {
    const std::wstring message = WindowMessage(pin, context.usesSignPin);
    const TextId title =
        context.usesSignPin ? TextId::SignPinAuthentication : TextId::UserAuthentication;
    const VC::EntryTexts texts = {TextOf(title), message, TextOf(TextId::Ok),
                                  TextOf(TextId::Cancel)};
    // The card is free for others only while the window is open; pin.verify runs once
    // AskWithoutCard has returned.
    const VC::ByteVector value = EnteredPin(AskWithoutCard(pin.card(), [&] {
        return ShowToUser(context.cancellation,
                          [&] { return VC::AskForSecret(VC::Secret::Pin, texts); });
    }));
    pin.verify(value);
    if (report)
        context.report(pin, CUserAuthentication::PresentedData, value);
}

void Verify(UserContext& context, IPin& pin, bool report) {
    if (pin.speSupported())
        return VerifyOnReader(context, pin, report);
    // A PIN that must be entered at the reader doesn't fall back to a window.
    VC::Require(!pin.speRequired(), VC::ExcCancelledByUser);
    if (pin.SoftSpeSupported())
        return VerifyOnScreen(context, pin, report);
    VerifyFromWindow(context, pin, report);
}

} // namespace

void VerifyPin(UserContext& context, IPin& pin, bool report) {
    VC::Require(pin.isInitialized(), VC::ExcAuthMechNotInit);
    VC::Require(pin.remainingTries() != 0, VC::ExcAuthMechBlocked);
    VC::LoadTranslation();
    try {
        Verify(context, pin, report);
    } catch (const ImpossiblePin&) {
        // Caught ahead of IsoException, so that this one leaves the PIN unmarked.
        throw;
    } catch (const SCU::IsoException&) {
        pin.setUsed(true);
        throw;
    }
}

} // namespace IAS
