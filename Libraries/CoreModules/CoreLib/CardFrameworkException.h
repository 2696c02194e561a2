// The root of all exceptions of the card stack, and the texts by which their catchers tell them
// apart.
#pragma once

#include <atomic>

class IVexLogger;

// Where this component keeps its logger, null as long as it has none. The component's set-up points
// it at the variable that holds the logger; that variable must stay, and may hold null.
extern std::atomic<IVexLogger**> g_ppCorelibLogger;

namespace VC {

// Catchers compare these character for character: a text never changes, whatever its wording.
inline constexpr char ExcActionProhibited[] = "The attempted operation is not allowed.";
inline constexpr char ExcAttributeReadOnly[] = "Attempt to update Read-Only attribute.";
inline constexpr char ExcAuthMechBlocked[] = "The authentication mechanism has been blocked.";
inline constexpr char ExcAuthMechNotInit[] = "The authentication mechanism is not initialized.";
inline constexpr char ExcBERDataOverflow[] = "Data overflow in BER octet.";
inline constexpr char ExcBEREmptyOctet[] = "BER octet is empty.";
inline constexpr char ExcBERIllegalClass[] = "Illegal tag class.";
inline constexpr char ExcBERIllegalObjectIdentifier[] = "Illegal object identifier format.";
inline constexpr char ExcBERInconsistentDataLength[] = "Inconsistent data length in BER octet.";
inline constexpr char ExcBERInconsistentOperation[] =
    "The operation is inconsistent for this type of BER octet.";
inline constexpr char ExcBERMandatoryDataMissing[] = "Mandatory data member is missing.";
inline constexpr char ExcBEROIDSubIdentifierOverflow[] =
    "OID sub-identifier overflow in BER octet.";
inline constexpr char ExcBERTagValueOverflow[] = "Tag overflow in BER octet.";
inline constexpr char ExcBERUnexpectedEndOfOctet[] = "Unexpected end of BER octet encountered.";
inline constexpr char ExcBERUnexpectedIndefiniteLength[] =
    "Unexpected instance of indefinite length in BER octet.";
inline constexpr char ExcCancelledByUser[] = "The operation was cancelled by the user.";
inline constexpr char ExcCardFull[] = "There is no more space on the card.";
inline constexpr char ExcCardRemoved[] = "Card removed.";
inline constexpr char ExcCiphertextInvalid[] =
    "The data could not be decrypted with attempted key.";
inline constexpr char ExcCurveNotSupported[] = "The curve is not supported by this token.";
inline constexpr char ExcEncryptedDataInvalid[] = "Encrypted data not valid.";
inline constexpr char ExcEndOfSession[] = "Session has ended.";
inline constexpr char ExcFail[] = "An unknown error occurred.";
inline constexpr char ExcFileFull[] = "Card file is full.";
inline constexpr char ExcFormatDecodingError[] = "Error encountered while decoding format.";
inline constexpr char ExcFormatNotSupported[] = "The data format is not supported.";
inline constexpr char ExcFunctionNotAllowed[] = "The attempted function is not allowed.";
inline constexpr char ExcIllegalParameter[] = "Illegal parameter in function call.";
inline constexpr char ExcInconsistentFileType[] = "File type not consistent with usage.";
inline constexpr char ExcMessageIntegrityError[] = "Message integrity check failed.";
inline constexpr char ExcNoAccess[] = "Access conditions not met.";
inline constexpr char ExcNotImplemented[] = "The attempted function is not implemented.";
inline constexpr char ExcObjectNotFound[] = "A required object was not found on the card.";
inline constexpr char ExcPinConfirmFailed[] = "Confirmation of new PIN entry failed.";
inline constexpr char ExcPinInvalid[] = "The PIN contain invalid characters.";
inline constexpr char ExcPinLength[] = "The PIN length is out of bounds.";
inline constexpr char ExcPinTooWeak[] = "The PIN is too weak so that it could be easy to guess.";
inline constexpr char ExcTimeOut[] = "The operation timed out.";
inline constexpr char ExcWrongDataLength[] = "Length of data not consistent with mechanism.";
inline constexpr char ExcWrongEncryptedDataLength[] =
    "Length of encrypted data not consistent with mechanism";
inline constexpr char ExcWrongSignatureLength[] =
    "Length of signature not consistent with mechanism.";

// Carries one text. Making one also writes the text as an error line to the component's logger, if
// there is one; a copy writes nothing.
class CardFrameworkException {
public:
    explicit CardFrameworkException(const char* message) noexcept { SetDebugMessage(message); }
    CardFrameworkException(const CardFrameworkException&) = default;
    CardFrameworkException& operator=(const CardFrameworkException&) = default;
    virtual ~CardFrameworkException() = default;

    // Keeps the first 255 characters and logs all of them. Never fails.
    void SetDebugMessage(const char* message) noexcept;
    // Belongs to the exception.
    const char* GetDebugMessage() const noexcept { return m_message; }
    // The number that follows the first "= " of the text, decimal, octal (0...) or hexadecimal
    // (0x...), of at most 10 characters; 0 when there is none.
    unsigned long GetErrorCodeFromDebugMessage() const noexcept;

private:
    char m_message[256] = {};
};

// Throws a CardFrameworkException with that text unless the condition holds.
inline void Require(bool condition, const char* otherwise = ExcFail) {
    if (!condition)
        throw CardFrameworkException(otherwise);
}

} // namespace VC
