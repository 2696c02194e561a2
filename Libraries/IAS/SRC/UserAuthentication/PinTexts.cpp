/*
 * Chooses the texts for PIN entry by the PIN's label, its flags and whether it is a signature PIN.
 * A label that says something of its own goes into the message; a general one gives way to a
 * translated text. The steps for a change or an unblocking have three places: what authorises, the
 * new PIN, and its confirmation.
 */
#include "IAS/SRC/UserAuthentication/PinTexts.h"

#include <algorithm>
#include <iterator>

namespace IAS {

using VC::PinSteps;
using VC::TextId;

namespace {

// Labels that tell the user nothing that he could read in his language.
bool HasOwnName(const std::string& label) {
    // Compared exactly: "User PIN" gives way to the translated text, while "User PIN 2" is shown
    // as it stands. An empty label counts as general, so that the message doesn't lack a name.
    constexpr std::string_view kGeneral[] = {"", "User PIN", "SO PIN", "Signature PIN"};
    return std::find(std::begin(kGeneral), std::end(kGeneral), label) == std::end(kGeneral);
}

PinSteps StepsOfNewPin(const IPin& pin) {
    // None holds the first place, so that the new PIN is at index 1 and its confirmation at index
    // 2 whether or not an old PIN is asked for; SetNewPin counts on that.
    return pin.isUsingSignPin()
               ? PinSteps{TextId::None, TextId::Step1NewSignaturePin,
                          TextId::Step2ConfirmSignaturePin}
               : PinSteps{TextId::None, TextId::Step1NewUserPin, TextId::Step2ConfirmUserPin};
}

// `first` is the old or the unblocking PIN.
PinSteps StepsAfter(TextId first, const IPin& pin) {
    return pin.isUsingSignPin()
               ? PinSteps{first, TextId::Step2NewSignaturePin, TextId::Step3ConfirmSignaturePin}
               : PinSteps{first, TextId::Step2NewUserPin, TextId::Step3ConfirmUserPin};
}

} // namespace

bool IsForAdministration(const IPin& pin) {
    return (pin.pwdFlags() & CCioAuthentication::ForAdministration) != 0;
}

std::wstring WindowMessage(const IPin& pin, bool isSignPin) {
    const std::string label = pin.label();
    const TextId general = isSignPin ? TextId::SignaturePinCode : TextId::PinCode;
    const std::wstring name =
        HasOwnName(label) ? VC::FromUtf8(label) : std::wstring(VC::TextOf(general));
    return VC::TextWithName(TextId::EnterNamedPin, name);
}

std::wstring ScreenPadMessage(const IPin& pin) {
    // An administrator's PIN labelled "SO PIN" gets the administrator's text; one labelled
    // "Office" is asked for by that name.
    const bool isAdministrators = IsForAdministration(pin) && !HasOwnName(pin.label());
    return isAdministrators ? std::wstring(VC::TextOf(TextId::EnterAdminPinOnPad))
                            : WindowMessage(pin, pin.isUsingSignPin());
}

std::wstring ReaderMessage(const IPin& pin) {
    const std::string label = pin.label();
    if (HasOwnName(label))
        return VC::TextWithName(TextId::EnterNamedPinOnPad, VC::FromUtf8(label));
    if (IsForAdministration(pin))
        return std::wstring(VC::TextOf(TextId::EnterAdminPinOnReader));
    return std::wstring(VC::TextOf(pin.isUsingSignPin() ? TextId::EnterSignaturePinOnReader
                                                        : TextId::EnterUserPinOnReader));
}

PinSteps StepsOfChange(const IPin& pin, bool isOldKnown) {
    if (isOldKnown)
        return StepsOfNewPin(pin);
    const bool isInitialized = (pin.pwdFlags() & CCioAuthentication::Initialized) != 0;
    const TextId first = isInitialized ? TextId::Step1CurrentPin : TextId::Step1InitialPin;
    if (IsForAdministration(pin))
        return {first, TextId::Step2NewAdminPin, TextId::Step3ConfirmAdminPin};
    return StepsAfter(first, pin);
}

PinSteps StepsOfUnblocking(const IPin& pin, bool isUnblockingKnown) {
    return isUnblockingKnown ? StepsOfNewPin(pin) : StepsAfter(TextId::Step1AdminPin, pin);
}

} // namespace IAS
