// What the keys on the card do.
#include "CoreLib/CardFrameworkException.h"
#include "CryptoTools/SecretBytes.h"
#include "DialogBridge/Dialogs/PinDialog.h"
#include "DialogBridge/Dialogs/ResourceTexts.h"
#include "DialogBridge/Protocol/PinProtocol.h"
#include "TokenPKCS15/Classes/tokinterface_PKCS15.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokenChecks.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

namespace {

using SCU::ResponseApdu;
using VC::ByteVector;
using VC::ByteVectorBase;
using VC::TextId;

// The card may have refused the PIN that was remembered: that has ended the login.
CK_RV FailureWith(CTokInterface& token, const CTokObject& key) {
    // A login that has ended explains the failure better than a general error, so the result of
    // CheckUser goes first.
    const CK_RV rv = CheckUser(token, key);
    return rv != CKR_OK ? rv : CKR_FUNCTION_FAILED;
}

} // namespace

// ---- Consent ----

// A login for one signature: it doesn't count for the next one.
CK_RV CTokenInterface_PKCS15::LogInAgain(const ByteVectorBase& pin) {
    const CK_RV rv = CTokFactory::getInstance().getTokAdmin().Login(*this, CKU_USER, pin);
    // Set after Login and whatever its result, so that this login isn't taken for one that the
    // program made itself.
    setIsInternalLogin(true);
    return rv;
}

// `wasSent` becomes false for a PIN that can't be right.
CK_RV CTokenInterface_PKCS15::AskForPin(int attempt, bool& wasSent) {
    // With entry on the reader no dialog is shown. Login gets an empty PIN, and `wasSent` keeps
    // the true that AskUntilRight has set.
    if (IsAuthPathProtected(m_pins.User().storedLength, true))
        return LogInAgain({});
    VC::LoadTranslation();
    const std::string& label = m_pins.User().label;
    const std::wstring question = VC::TextWithName(
        TextId::EnterNamedPin, label.empty() ? VC::TextOf(TextId::PinCode) : VC::FromUtf8(label));
    TOK_TRACE("Loop#%d: Calling GUIAskPIN...", attempt);
    // The pause spans the dialog, so the card isn't held while the user thinks. It must end well
    // before a PIN can be sent.
    CTokPause pause(*this);
    const VC::EntryTexts texts = {VC::TextOf(TextId::UserAuthentication), question,
                                  VC::TextOf(TextId::Ok), VC::TextOf(TextId::Cancel)};
    const VC::Entry entry = VC::AskForSecret(VC::Secret::Pin, texts);
    TOK_TRACE("Loop#%d: GUIAskPIN finished", attempt);
    if (!pause.End())
        return CKR_DEVICE_REMOVED;
    if (entry.result != VC::DialogResult::Done)
        return entry.result == VC::DialogResult::Cancelled ? CKR_FUNCTION_CANCELED
                                                           : CKR_FUNCTION_FAILED;
    const auto& secret = entry.secrets.front();
    const ByteVectorBase pin(secret.data(), static_cast<int>(secret.size()));
    // A PIN that is empty or doesn't fit the description is kept from the card and so costs no
    // try. It gets the same result as a wrong one, and the loop can ask again.
    wasSent = !pin.empty() && m_pins.User().CanBe(pin);
    return wasSent ? LogInAgain(pin) : CKR_PIN_INCORRECT;
}

// Others could have the card meanwhile, and put another key in the place of this one.
CK_RV CTokenInterface_PKCS15::AskForConsent(CObjKeys_PKCS15*& key) {
    // The handle is saved before the dialog because the object behind `key` may be replaced
    // meanwhile. The old pointer must not be used afterwards.
    const CK_OBJECT_HANDLE handle = key->getObjectHandle();
    const CK_RV rv = AskUntilRight();
    return rv == CKR_OK ? FindAgain(handle, key) : rv;
}

// Changes are taken in first, so that the handle is looked up among the current objects. On
// failure `key` is null.
CK_RV CTokenInterface_PKCS15::FindAgain(CK_OBJECT_HANDLE handle, CObjKeys_PKCS15*& key) {
    CTokFactory::getInstance().getTokObjectManager().TakeChanges(*this);
    key = static_cast<CObjKeys_PKCS15*>(GetObjectFromHandle(handle));
    return key != nullptr ? CKR_OK : CKR_OBJECT_HANDLE_INVALID;
}

// Nothing but the signature tells of a program in a container that has put another key there, or
// else the card's files: that would cost commands each time.
CK_RV CTokenInterface_PKCS15::CheckSigner(CObjKeys_PKCS15*& key, const ByteVector& signature) {
    if (key->HasMade(signature))
        return CKR_OK;
    // A signature that doesn't fit the known key hints at outdated knowledge of the card. The
    // files are checked and `key` is looked up anew, so it may point to another object afterwards.
    m_files.Card().CheckFilesAnew();
    return FindAgain(key->getObjectHandle(), key);
}

// The card ends this once it has refused too many. What isn't sent to it may come from a program
// that always answers the same.
CK_RV CTokenInterface_PKCS15::AskUntilRight() {
    // Counts just the PINs that were not sent. After nine of them the user can go on, and the
    // tenth ends the loop.
    int unsentLeft = 10;
    for (int attempt = 1;; ++attempt) {
        CK_ULONG tries = kUnknownTries;
        // The tries are read anew in each round, before the question. At 0 the result is
        // CKR_PIN_LOCKED and no PIN is asked for.
        if (GetPinTryLeft(GetPinID(CKU_USER), tries) != CKR_OK)
            return CKR_PIN_INCORRECT;
        bool wasSent = true;
        const CK_RV rv = tries == 0 ? CKR_PIN_LOCKED : AskForPin(attempt, wasSent);
        const bool isWrong = rv == CKR_PIN_INCORRECT || rv == CKR_PIN_LOCKED;
        // The order matters: the error is shown for wrong or locked PINs alone, and an unsent PIN
        // is counted only if the user wants to repeat.
        if (!isWrong || !m_pins.ShowErrorAndRepeat(rv, wasSent) || (!wasSent && --unsentLeft == 0))
            return rv;
    }
}

// ---- Signing ----

ResponseApdu CTokenInterface_PKCS15::SignOnCard(const CObjKeys_PKCS15& key,
                                                const SOperation& operation,
                                                const ByteVectorBase& data) {
    CardObject& card = *getSCU();
    // The channel lives until the return and so covers the three commands below. A key that needs
    // consent gets kWithMac, others keep the card's current level.
    const Protected channel(card, key.getUserConsent() ? kWithMac : card.GetSecurityLevel());
    ResponseApdu response;
    // The card needs this order: the template chooses key and algorithm, then comes the hash, then
    // the signature. The first refusal returns at once, so that Sign sees the status word of the
    // command that failed.
    card.MSE_SetDigitalSignatureTemplate(static_cast<unsigned short>(operation.algorithm),
                                         key.getReference(), response);
    if (!response.IsSuccess()) {
        TOK_ERROR("MSE_SetDigitalSignatureTemplate returned an error", response.GetSw());
        return response;
    }
    card.PSO_HashExtern(ByteVector(data), response);
    if (!response.IsSuccess()) {
        TOK_ERROR("PSO_Hash returned an error", response.GetSw());
        return response;
    }
    card.PSO_ComputeDigitalSignature(response);
    if (!response.IsSuccess())
        TOK_ERROR("PSO_ComputeDigitalSignature returned an error", response.GetSw());
    return response;
}

CK_RV CTokenInterface_PKCS15::Sign(CTokObject& object, const SOperation& operation,
                                   const ByteVectorBase& data, CK_BYTE* signature,
                                   CK_ULONG* length) {
    auto* key = static_cast<CObjKeys_PKCS15*>(&object);
    // The modulus length is in bits and is rounded up to bytes: 2048 gives 256, and 1023 gives
    // 128.
    const CK_ULONG size = (key->Entry().Key().modulusLength + 7) / 8;
    // Questions about the length are answered before the card or the consent is touched, so they
    // don't use up the login that allows one signature.
    if (signature == nullptr || *length < size) {
        *length = size;
        return signature == nullptr ? CKR_OK : TOK_RESULT(CKR_BUFFER_TOO_SMALL);
    }
    // Who has just logged in has consented to one signature.
    const bool mustConsent = key->getUserConsent() && !isExternalLogin();
    // Must come after mustConsent is worked out. It uses up the consent of a fresh login, so the
    // next signature with such a key asks again.
    setIsInternalLogin(true);
    if (mustConsent) {
        // May make `key` point to another object, so the code below uses `key` and no longer
        // `object`.
        const CK_RV rv = AskForConsent(key);
        if (rv != CKR_OK)
            return TOK_RESULT(rv);
    } else if (key->getIsPrivate()) {
        m_pins.CheckPinValidation(false);
    }
    ResponseApdu response = SignOnCard(*key, operation, data);
    // One repetition at most, and none after consent, because that PIN was entered a moment ago.
    if (response.GetSw() == kNeedsPin && !mustConsent && m_pins.CheckPinValidation(true))
        response = SignOnCard(*key, operation, data);
    if (!response.IsSuccess())
        return TOK_RESULT(FailureWith(*this, *key));
    const CK_RV rv = CheckSigner(key, response.GetData());
    return TOK_RESULT(rv == CKR_OK ? Give(response.GetData(), signature, length) : rv);
}

// ---- Deciphering ----

ResponseApdu CTokenInterface_PKCS15::DecipherOnCard(const CObjKeys_PKCS15& key,
                                                    const SOperation& operation,
                                                    const ByteVectorBase& data) {
    ResponseApdu response;
    // The template tells the card which key and algorithm the next command uses. If it is refused,
    // the data isn't sent, and the caller gets that status word.
    getSCU()->MSE_SetConfidentialityTemplate(static_cast<unsigned short>(operation.algorithm),
                                             key.getReference(), response);
    if (!response.IsSuccess()) {
        TOK_ERROR("MSE_SetConfidentialityTemplate returned an error", response.GetSw());
        return response;
    }
    getSCU()->PSO_Decipher(ByteVector(data), response);
    if (!response.IsSuccess())
        TOK_ERROR("PSO_Decipher returned an error", response.GetSw());
    return response;
}

CK_RV CTokenInterface_PKCS15::Decrypt(CTokObject& object, const SOperation& operation,
                                      const ByteVectorBase& data, CK_BYTE* plaintext,
                                      CK_ULONG* length) {
    auto& key = static_cast<CObjKeys_PKCS15&>(object);
    if (key.getIsPrivate())
        m_pins.CheckPinValidation(false);
    // Unlike in Sign, no length is reported ahead: that of the plaintext is known only after
    // deciphering. A call with a null buffer that gets here therefore also makes the card work.
    ResponseApdu response = DecipherOnCard(key, operation, data);
    if (response.GetSw() == kNeedsPin && m_pins.CheckPinValidation(true))
        response = DecipherOnCard(key, operation, data);
    if (response.IsSuccess())
        return TOK_RESULT(Give(response.GetData(), plaintext, length));
    // In ISO 7816 these two mean a wrong length and wrong data. The fault then lies with the
    // input, so the login isn't checked.
    const bool isInvalid = response.GetSw() == 0x6700 || response.GetSw() == 0x6A80;
    return TOK_RESULT(isInvalid ? CKR_ENCRYPTED_DATA_INVALID : FailureWith(*this, key));
}
