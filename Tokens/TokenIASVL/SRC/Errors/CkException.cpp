#include "TokenIASVL/SRC/Errors/CkException.h"

#include "IAS/SRC/Commands/CardException.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/SharedState/SharingException.h"
#include "TokenIASVL/SRC/Errors/Log.h"

#include <winscard.h>

#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace TokenIAS {

namespace {

struct Meaning {
    const char* text;
    CK_RV rv;
};
const Meaning kMeanings[] = {
    {VC::ExcAttributeReadOnly, CKR_ATTRIBUTE_READ_ONLY},
    {VC::ExcCancelledByUser, CKR_FUNCTION_CANCELED},
    {VC::ExcCardFull, CKR_DEVICE_MEMORY},
    {VC::ExcCiphertextInvalid, CKR_ENCRYPTED_DATA_INVALID},
    {VC::ExcEncryptedDataInvalid, CKR_ENCRYPTED_DATA_INVALID},
    {VC::ExcFileFull, CKR_DEVICE_MEMORY},
    {VC::ExcNoAccess, CKR_USER_NOT_LOGGED_IN},
    {VC::ExcTimeOut, CKR_FUNCTION_CANCELED},
    {VC::ExcWrongDataLength, CKR_DATA_LEN_RANGE},
    {VC::ExcWrongEncryptedDataLength, CKR_ENCRYPTED_DATA_LEN_RANGE},
    {VC::ExcPinConfirmFailed, CKR_PIN_INCORRECT},
    {VC::ExcPinInvalid, CKR_PIN_INVALID},
    {VC::ExcPinLength, CKR_PIN_LEN_RANGE},
    {VC::ExcPinTooWeak, kPinTooWeak},
    {VC::ExcIllegalParameter, CKR_ATTRIBUTE_VALUE_INVALID},
    {VC::ExcAuthMechBlocked, CKR_PIN_LOCKED},
    {VC::ExcAuthMechNotInit, CKR_USER_PIN_NOT_INITIALIZED},
    {VC::ExcCardRemoved, CKR_DEVICE_REMOVED},
    {VC::ExcNotImplemented, CKR_FUNCTION_NOT_SUPPORTED},
    {VC::ExcActionProhibited, CKR_ACTION_PROHIBITED},
    {VC::ExcCurveNotSupported, CKR_CURVE_NOT_SUPPORTED},
};

CK_RV MeaningOf(const char* text) {
    for (const Meaning& meaning : kMeanings)
        if (std::strcmp(meaning.text, text) == 0)
            return meaning.rv;
    return CKR_FUNCTION_FAILED;
}

CK_RV MeaningOf(unsigned short statusWord) {
    namespace StatusWord = IAS::StatusWord;
    if (statusWord == StatusWord::SecurityNotSatisfied)
        return CKR_USER_NOT_LOGGED_IN;
    if (StatusWord::IsBlocked(statusWord))
        return CKR_PIN_LOCKED;
    if (statusWord == StatusWord::WrongSecret || StatusWord::TriesLeft(statusWord))
        return CKR_PIN_INCORRECT;
    return CKR_DEVICE_ERROR;
}

CK_RV MeaningOf(long serviceCode) {
    switch (serviceCode) {
    case SCARD_W_REMOVED_CARD:
        return CKR_DEVICE_REMOVED;
    case SCARD_E_TIMEOUT: // another program has the card for itself
        return CKR_DEVICE_ERROR;
    default:
        return CKR_FUNCTION_FAILED;
    }
}

__attribute__((format(printf, 1, 2))) void Log(const char* format, ...) {
    if (!IsLogging())
        return;
    char text[320];
    va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    g_pLoggerIASLog->vex_log_msg(VEX_LOG_ERROR, VEX_LOG_PLACE "%s", __FILE_NAME__, __LINE__,
                                 "asCkError", text);
}

void Report(CK_ULONG* deviceError, CK_ULONG code) {
    if (deviceError != nullptr)
        *deviceError = code;
}

} // namespace

CkException::CkException(CK_RV rv, const char* file, int line, const char* function) noexcept
    : CardFrameworkException("CkException"), m_rv(rv) {
    if (IsLogging())
        g_pLoggerIASLog->vex_log_msg(
            VEX_LOG_ERROR, VEX_LOG_PLACE "%s@%d in %s\nCkException (rv = 0x%lx)\n", __FILE_NAME__,
            __LINE__, __func__, FileNameOf(file), line, function, rv);
}

CK_RV CkException::asCkError(const VC::CardFrameworkException& failure,
                             CK_ULONG* deviceError) noexcept {
    if (const auto* own = dynamic_cast<const CkException*>(&failure))
        return own->rv();
    if (const auto* card = dynamic_cast<const SCU::IsoException*>(&failure)) {
        Log("SCU::IsoException (RetCode = 0x%.4X)", static_cast<unsigned>(card->sw12()));
        Report(deviceError, 0xFFF00000 + card->sw12());
        return MeaningOf(card->sw12());
    }
    if (const auto* reader = dynamic_cast<const SCU::PCSCException*>(&failure)) {
        const auto code = static_cast<CK_ULONG>(reader->GetReturnCode());
        Log("SCU::PCSCException (RetCode = 0x%.8lX)", code);
        Report(deviceError, code);
        return MeaningOf(reader->GetReturnCode());
    }
    if (const auto* system = dynamic_cast<const SCU::OsException*>(&failure)) {
        Report(deviceError, system->osError());
        return CKR_FUNCTION_FAILED;
    }
    Log("SCU::CardFrameworkException (\"%s\")", failure.GetDebugMessage());
    Report(deviceError, 0xFFFF0000);
    return dynamic_cast<const SCU::SharingException*>(&failure) != nullptr
               ? CKR_HOST_MEMORY
               : MeaningOf(failure.GetDebugMessage());
}

} // namespace TokenIAS
