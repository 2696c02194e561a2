#include "IAS/SRC/UserAuthentication/ReaderEntry.h"

#include "DialogBridge/Dialogs/MessageDialog.h"
#include "IAS/SRC/Card/ICard.h"
#include "IAS/SRC/Commands/IasTerminal.h"
#include "IAS/SRC/UserAuthentication/PinTexts.h"
#include "IAS/SRC/UserAuthentication/UserDialog.h"
#include "Platform/config_file.h"

#include <optional>

namespace IAS {

namespace {

using VC::TextId;

// Stays for the lifetime of the object, unless the user closes it. Who can't see it can still use
// the reader.
class ReaderWindow {
public:
    ReaderWindow(Cancellation& cancellation, TextId title, const std::wstring& message,
                 const ReaderNames& names)
        : m_wait(cancellation, [this] { m_dialogs.Cancel(); }) {
        const std::wstring fullTitle =
            VC::FromUtf8(names.reader) + L" " + std::wstring(VC::TextOf(title));
        VC::ShowLabelledMessage(fullTitle, message, names.token,
                                static_cast<unsigned long>(ColourOf(names.token)));
        cancellation.Check();
    }
    ~ReaderWindow() { m_dialogs.Cancel(); }
    ReaderWindow(const ReaderWindow&) = delete;
    ReaderWindow& operator=(const ReaderWindow&) = delete;

private:
    VC::OwnDialogs m_dialogs;
    const Cancellation::Wait m_wait;
};

template <typename Entry>
void Guide(IPin& pin, TextId title, const VC::PinSteps& steps, const ReaderNames& names,
           const Entry& enter) {
    Cancellation nobody; // the reader notices itself when the card goes
    const ReaderWindow window(nobody, title, VC::Instructions(steps), names);
    try {
        enter();
    } catch (...) {
        pin.setUsed(true);
        throw;
    }
}

bool IsSessionPin(const VC::ByteVector& answer) {
    return answer != VC::ByteVector("0000000000000000");
}

} // namespace

// Failures here are final: another attempt would ask for the PIN again, and might cost one more
// try.
void VerifyOnReader(UserContext& context, IPin& pin, bool report) {
    std::optional<ReaderWindow> window;
    if (context.showsDialogs)
        window.emplace(context.cancellation, TextId::PadPinEntry, ReaderMessage(pin),
                       ReaderNames{pin.card().label(pin.cia()), pin.card().terminal().name()});
    if (!pin.sessionPinSupported()) {
        context.sessionPin.clear();
        pin.verifySpe();
        return;
    }
    // The card may go on with the one that it has given for this PIN, but not with another PIN's.
    const std::pair owner(pin.cia(), pin.authId());
    if (context.sessionPinOwner != owner)
        context.sessionPin.clear();
    context.sessionPinOwner = owner;
    const VC::ByteVector answer = pin.getSessionPinSpe();
    if (IsSessionPin(answer))
        context.sessionPin = answer;
    if (report)
        context.report(pin, CUserAuthentication::SessionPinData, context.sessionPin);
}

void ChangeOnReader(IPin& pin, const VC::ByteVector& oldPin, const ReaderNames& names) {
    VC::LoadTranslation();
    Guide(pin, TextId::PadPinChange, StepsOfChange(pin, !oldPin.empty()), names,
          [&] { pin.changeSpe(oldPin); });
}

void UnblockOnReader(IPin& pin, const VC::ByteVector& unblockingPin, const ReaderNames& names) {
    VC::LoadTranslation();
    Guide(pin, TextId::PadPinUnblocking, StepsOfUnblocking(pin, !unblockingPin.empty()), names,
          [&] { pin.unblockSpe(IAuth::NoUnblockOptions, unblockingPin); });
}

long ColourOf(const std::string& token) {
    constexpr std::int32_t kWhite = 0xFFFFFF;
    const std::string directory = VC::SystemConfigPath("SCU/SCUKestrelV2/PinPrompterColors");
    const VC::ConfigHandle colours(SYS_ConfigOpen(directory.c_str()));
    return VC::ConfigInt(colours.get(), token.c_str(), kWhite);
}

} // namespace IAS
