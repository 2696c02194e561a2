#include "IAS/SRC/UserAuthentication/PinTexts.h"

#include "DialogBridge/Dialogs/ResourceTexts.h"

#include <algorithm>
#include <iterator>

namespace IAS {

namespace {

// Labels that tell the user nothing that he could read in his language.
bool HasOwnName(const std::string& label) {
    constexpr std::string_view kGeneral[] = {"", "User PIN", "SO PIN", "Signature PIN"};
    return std::find(std::begin(kGeneral), std::end(kGeneral), label) == std::end(kGeneral);
}

PinSteps Steps(int first, int second, int third) {
    return {VC::TextOf(first), VC::TextOf(second), VC::TextOf(third)};
}

PinSteps StepsOfNewPin(const IPin& pin) {
    return pin.isUsingSignPin() ? Steps(0, 183, 184) : Steps(0, 113, 114);
}

} // namespace

std::wstring_view TextOf(PinText text) {
    return VC::TextOf(static_cast<int>(text));
}

bool IsForAdministration(const IPin& pin) {
    return (pin.pwdFlags() & CCioAuthentication::ForAdministration) != 0;
}

std::wstring WindowMessage(const IPin& pin, bool isSignPin) {
    const std::string label = pin.label();
    return VC::TextWithName(8042, HasOwnName(label)
                                      ? VC::FromUtf8(label)
                                      : std::wstring(VC::TextOf(isSignPin ? 8163 : 8055)));
}

std::wstring ScreenPadMessage(const IPin& pin) {
    const bool isAdministrators = IsForAdministration(pin) && !HasOwnName(pin.label());
    return isAdministrators ? std::wstring(VC::TextOf(8142))
                            : WindowMessage(pin, pin.isUsingSignPin());
}

std::wstring ReaderMessage(const IPin& pin) {
    const std::string label = pin.label();
    if (HasOwnName(label))
        return VC::TextWithName(8943, VC::FromUtf8(label));
    if (IsForAdministration(pin))
        return std::wstring(VC::TextOf(8024));
    return std::wstring(VC::TextOf(pin.isUsingSignPin() ? 8157 : 105));
}

PinSteps StepsOfChange(const IPin& pin, bool isOldKnown) {
    if (isOldKnown)
        return StepsOfNewPin(pin);
    const int first = (pin.pwdFlags() & CCioAuthentication::Initialized) != 0 ? 106 : 120;
    if (IsForAdministration(pin))
        return Steps(first, 111, 110);
    return pin.isUsingSignPin() ? Steps(first, 181, 182) : Steps(first, 108, 109);
}

PinSteps StepsOfUnblocking(const IPin& pin, bool isUnblockingKnown) {
    if (isUnblockingKnown)
        return StepsOfNewPin(pin);
    return pin.isUsingSignPin() ? Steps(112, 181, 182) : Steps(112, 108, 109);
}

std::wstring Instructions(const PinSteps& steps) {
    const std::wstring indent(4, L' ');
    std::wstring text = indent + std::wstring(VC::TextOf(8036)) + indent + L"\n";
    for (const std::wstring_view step : steps) {
        if (!step.empty())
            text += L"\n" + indent + std::wstring(step) + indent;
    }
    return text;
}

} // namespace IAS
