// What users see of their PINs: boxes beside a reader on which they enter them, and errors.
#include "CoreLib/CardFrameworkException.h"
#include "DialogBridge/Dialogs/MessageDialog.h"
#include "DialogBridge/Dialogs/ResourceTexts.h"
#include "DialogBridge/Protocol/PinProtocol.h"
#include "Platform/config_file.h"
#include "TokenPKCS15/Classes/CardPins.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokenChecks.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>

namespace {

using SCU::ResponseApdu;
using VC::ByteVectorBase;
using VC::TextId;

bool ReadColour(const std::string& section, const std::string& label, long& colour) {
    const VC::ConfigHandle settings(SYS_ConfigOpen(VC::SystemConfigPath(section.c_str()).c_str()));
    std::int32_t value = 0;
    if (settings == nullptr || SYS_ConfigSearchInt(settings.get(), label.c_str(), &value) != 0)
        return false;
    colour = value;
    return true;
}

} // namespace

bool getSlotColor(std::string cardName, std::string label, long& colour) {
    std::replace(cardName.begin(), cardName.end(), ' ', '_');
    label.erase(label.find_last_not_of(" \n\r\t\f\v") + 1);
    const std::string unit = "SCU/SCUKestrelV2/";
    return ReadColour(unit + "SupportedSmartCards/" + cardName + "/PinPrompterColors", label,
                      colour) ||
           ReadColour(unit + "PinPrompterColors", label, colour);
}

// Tells the user what to do on the reader, until its end.
class CardPins::Box {
public:
    Box(CTokInterface& token, TextId title, const std::wstring& text) {
        const std::string label = token.getLabel();
        long colour = 0;
        if (getSlotColor(token.getSCU()->GetSmartCardName(), label, colour))
            VC::ShowLabelledMessage(VC::TextOf(title), text, label,
                                    static_cast<unsigned long>(colour));
        else
            VC::ShowMessage(VC::TextOf(title), text, VC::InformationStyle);
    }
    ~Box() { m_dialogs.Cancel(); }
    Box(const Box&) = delete;
    Box& operator=(const Box&) = delete;

private:
    VC::OwnDialogs m_dialogs;
};

// ---- On the reader ----

bool CardPins::CanUsePad(const SPin& pin, int length) {
    return !NeedsChannel(pin) &&
           m_token.IsAuthPathProtected(static_cast<unsigned short>(length), true);
}

CK_RV CardPins::VerifyOnPad(const SPin& pin, CK_ULONG& triesLeft) {
    if (!CanUsePad(pin, pin.storedLength))
        return CKR_PIN_INVALID;
    if (!m_bCheckPinPadAnswer) {
        m_entry.FinishVerification();
        return CKR_OK;
    }
    VC::LoadTranslation();
    const Box box(m_token, TextId::PadPinEntry,
                  std::wstring(VC::TextOf(pin.isSo ? TextId::EnterAdminPinOnPad
                                                   : TextId::EnterUserPinOnPad)));
    ResponseApdu response;
    const CK_RV rv = m_entry.VerifyPin_PinPad(pin, response);
    return rv == CKR_FUNCTION_CANCELED ? rv : mapCkrvFromPinMgmtCardResponse(response, triesLeft);
}

CK_RV CardPins::ChangeOnPad(const SPin& pin, const ByteVectorBase& oldPin, CK_ULONG& triesLeft) {
    const bool canModify = m_pinPad.GetVersion() != PinPad::Version::Keyboard;
    if (!canModify ||
        !m_token.IsAuthPathProtected(static_cast<unsigned short>(2 * pin.storedLength), true))
        return CKR_PIN_INVALID;
    if (NeedsChannel(pin))
        return CKR_FUNCTION_FAILED;
    VC::LoadTranslation();
    const TextId first =
        pin.isSo || pin.isInitialized ? TextId::Step1CurrentPin : TextId::Step1InitialPin;
    const VC::PinSteps steps =
        pin.isSo ? VC::PinSteps{first, TextId::Step2NewAdminPin, TextId::Step3ConfirmAdminPin}
                 : VC::PinSteps{first, TextId::Step2NewUserPin, TextId::Step3ConfirmUserPin};
    const Box box(m_token, TextId::PadPinChange, VC::Instructions(steps));
    ResponseApdu response;
    const CK_RV rv = m_entry.ModifyPin_PinPad(pin, oldPin, response);
    const CK_RV answer = mapCkrvFromPinMgmtCardResponse(response, triesLeft);
    return rv != CKR_OK && answer != CKR_PIN_LOCKED ? rv : answer;
}

CK_RV CardPins::UnblockOnPad(const ByteVectorBase& unblockingPin, CK_ULONG& triesLeft) {
    const bool canModify = m_pinPad.GetVersion() != PinPad::Version::Keyboard;
    const int length = m_so.storedLength + m_user.storedLength;
    if (!canModify || !m_token.IsAuthPathProtected(static_cast<unsigned short>(length), true))
        return CKR_PIN_INVALID;
    if (NeedsChannel(m_user) || NeedsChannel(m_so))
        return CKR_DEVICE_ERROR;
    VC::LoadTranslation();
    const Box box(m_token, TextId::PadPinUnblocking,
                  VC::Instructions({TextId::Step1AdminPin, TextId::Step2NewUserPin,
                                    TextId::Step3ConfirmUserPin}));
    ResponseApdu response;
    const CK_RV rv = m_entry.UnblockPin_PinPad(m_user, m_so, unblockingPin, response);
    const CK_RV answer = mapCkrvFromPinMgmtCardResponse(response, triesLeft);
    return rv != CKR_OK && answer != CKR_PIN_LOCKED ? rv : answer;
}

// ---- Again ----

bool CardPins::CheckPinValidation(bool force) {
    const unsigned char pinRef = GetPinID(CKU_USER);
    if (!m_token.getUserLoggedStatus() || !IsPinReference(pinRef))
        return false;
    CTokAdmin& admin = CTokFactory::getInstance().getTokAdmin();
    const auto known = admin.pinCache().Get(m_token.identity(), pinRef);
    if (!force && (!known || known->lastVerifyOk))
        return false;
    if (m_settings.trustsChanges && m_bPinChangedOnToken)
        return true;
    CK_RV rv = admin.relog(m_token);
    while (rv == CKR_PIN_INCORRECT && m_token.IsAuthPathProtected(m_user.storedLength, true) &&
           ShowErrorAndRepeat(rv))
        rv = admin.relog(m_token);
    return rv == CKR_OK;
}

bool CardPins::ShowErrorAndRepeat(CK_RV rv, bool wasSent) {
    CK_ULONG tries = kUnknownTries;
    if (wasSent && rv == CKR_PIN_INCORRECT && GetPinTryLeft(GetPinID(CKU_USER), tries) != CKR_OK)
        return false;
    const bool isLocked = rv == CKR_PIN_LOCKED || tries == 0;
    std::wstring text = isLocked ? L"Your card is locked." : L"The entered PIN code is wrong.";
    if (!isLocked && tries != kUnknownTries && m_settings.showsTriesLeft)
        text += L"\nPIN will be blocked after " + std::to_wstring(tries) +
                L" incorrect presentation(s).";
    if (m_settings.showsErrors) {
        CTokPause pause(m_token);
        VC::ShowMessage(L"Smart Card Error", text, VC::ConfirmStyle);
        VC::Require(pause.End(), VC::ExcCardRemoved);
    }
    return !isLocked && m_settings.asksAgain;
}
