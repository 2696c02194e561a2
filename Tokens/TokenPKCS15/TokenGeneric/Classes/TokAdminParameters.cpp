// The settings of the module that programs know by number. Numbers are as the machine has them.
#include "TokenModule/extensions.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokAdmin.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokenChecks.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cstring>
#include <utility>

namespace {

// Answers with a length of their own go to the caller's buffer, whose size *length brings.
CK_RV Give(const void* answer, std::size_t size, CK_ULONG& length, CK_BYTE* value) {
    // The length is overwritten before the size check, so a caller whose buffer is too small
    // learns the size to come back with: length 0 for a one-byte answer returns
    // CKR_BUFFER_TOO_SMALL and leaves 1.
    const CK_ULONG room = length;
    length = size;
    if (room < size)
        return CKR_BUFFER_TOO_SMALL;
    // An empty answer may come with null pointers, which memcpy must not get even for zero bytes.
    if (size != 0)
        std::memcpy(value, answer, size);
    return CKR_OK;
}
// Copies the object's bytes as they lie in memory, so T has to be a plain value or struct. A
// ByteVector takes the overload below, which wins as a non-template; here its inner fields would
// be copied instead of its content.
template <typename T>
CK_RV Give(const T& answer, CK_ULONG& length, CK_BYTE* value) {
    return Give(&answer, sizeof answer, length, value);
}
CK_RV Give(const VC::ByteVector& answer, CK_ULONG& length, CK_BYTE* value) {
    return Give(answer.begin(), static_cast<std::size_t>(answer.size()), length, value);
}

// The reason goes only to the log. Whatever it was, the caller gets CKR_FUNCTION_FAILED.
CK_RV Fail(const char* text, CK_RV reason) {
    TOK_ERROR(text, reason);
    return CKR_FUNCTION_FAILED;
}

} // namespace

// ---- Reading ----

CK_RV CTokAdmin::GetParam(CTokInterface& token, CK_ULONG id, CK_ULONG& length, CK_BYTE* value) {
    // Lives until the answer is complete, so a helper that makes several calls to the card makes
    // them all within one transaction.
    const CTokTransaction transaction(token);
    const CK_RV rv = CheckPresence(token);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    switch (id) {
    case TOKPARAM_PIN_TO_BE_CHANGED:
        return TOK_RESULT(GetFirstPin(token, length, value));
    // Even the fixed answers need a card, because the presence check comes first. The two differ
    // in size: this one is a single byte, the next a CK_ULONG.
    case TOKPARAM_ALWAYS_0:
        return TOK_RESULT(Give(CK_BYTE{0}, length, value));
    case TOKPARAM_ALWAYS_8:
        return TOK_RESULT(Give(CK_ULONG{8}, length, value));
    case TOKPARAM_SECURE_PIN_INFO:
        return TOK_RESULT(GetSecureEntry(token, length, value));
    case TOKPARAM_TOKEN_EXT_INFO:
        return TOK_RESULT(GetContainers(token, length, value));
    case TOKPARAM_USER_PIN_TRIES:
        return TOK_RESULT(GetTries(token, CKU_USER, length, value));
    case TOKPARAM_SO_PIN_TRIES:
        return TOK_RESULT(GetTries(token, CKU_SO, length, value));
    case TOKPARAM_BIO_FINGERS:
        return TOK_RESULT(GetFingers(token, FINGER_DATA::Usable, length, value));
    case TOKPARAM_BIO_FINGERS_BLOCKED:
        return TOK_RESULT(GetFingers(token, FINGER_DATA::Blocked, length, value));
    case TOKPARAM_FILE_DATA:
        // Comes from memory, where Select or ReadFile has left it, and stays there, so a caller
        // can ask for the size first and fetch afterwards. An empty file can't be told from none.
        return TOK_RESULT(token.remembered().fileData.empty()
                              ? CKR_OPERATION_NOT_INITIALIZED
                              : Give(token.remembered().fileData, length, value));
    default:
        return TOK_RESULT(CKR_FUNCTION_NOT_SUPPORTED);
    }
}

CK_RV CTokAdmin::GetFirstPin(CTokInterface& token, CK_ULONG& length, CK_BYTE* value) {
    unsigned char mustBeChanged = 0;
    const CK_RV rv = token.GetFirstPinFlag(mustBeChanged);
    return rv == CKR_OK ? Give(mustBeChanged, length, value)
                        : Fail("Unable to get the first PIN flag", rv);
}

CK_RV CTokAdmin::GetSecureEntry(CTokInterface& token, CK_ULONG& length, CK_BYTE* value) {
    // Zeroed because the whole struct goes to the caller, with any field that the token leaves
    // alone.
    CK_SECURE_PIN_INFO info{};
    token.GetSecurePinInfo(info);
    return Give(info, length, value);
}

CK_RV CTokAdmin::GetContainers(CTokInterface& token, CK_ULONG& length, CK_BYTE* value) {
    // A question for the size is answered without reading the containers: Give fails on the short
    // length, sets the needed one and copies nothing.
    if (length < sizeof(CK_TOKEN_EXT_INFO))
        return Give(CK_TOKEN_EXT_INFO{}, length, value);
    std::list<CK_KEY_EXT_INFO> containers;
    const CK_RV rv = token.getKeyContainers(containers);
    if (rv != CKR_OK)
        return rv;
    // Looks at all containers, also those that the list below has no room for, so the flag can be
    // set without such a key among the listed ones.
    const bool hasConsentKey =
        std::any_of(containers.begin(), containers.end(), [](const CK_KEY_EXT_INFO& container) {
            return container.bKeyCode == CK_KEY_EXT_INFO::RsaConsent;
        });
    CK_TOKEN_EXT_INFO info{};
    info.bKeyFlags = CK_TOKEN_EXT_INFO::Always;
    if (hasConsentKey)
        info.bKeyFlags |= CK_TOKEN_EXT_INFO::HasConsentKey;
    // Containers beyond kMaxKeys are dropped without an error.
    info.ulKeyCount = std::min(containers.size(), CK_TOKEN_EXT_INFO::kMaxKeys);
    std::copy_n(containers.begin(), info.ulKeyCount, info.keys);
    return Give(info, length, value);
}

CK_RV CTokAdmin::GetTries(CTokInterface& token, CK_USER_TYPE user, CK_ULONG& length,
                          CK_BYTE* value) {
    const bool isSo = user == CKU_SO;
    const unsigned char pinRef = token.GetPinID(user);
    if (!IsPinReference(pinRef))
        return Fail(isSo ? "The SO pin is not present on the card"
                         : "The USER pin is not present on the card",
                    pinRef);
    CK_ULONG tries = kUnknownTries;
    // A known count other than 0 comes from the cache; otherwise the card is asked. A count that
    // stays unknown is handed out as kUnknownTries with CKR_OK.
    const CK_RV rv = GetPinTryLeft(token, pinRef, tries);
    return rv == CKR_OK ? Give(tries, length, value)
                        : Fail(isSo ? "Unable to get the try left for SO"
                                    : "Unable to get the try left for USER",
                               rv);
}

CK_RV CTokAdmin::GetFingers(CTokInterface& token, std::uint32_t status, CK_ULONG& length,
                            CK_BYTE* value) {
    constexpr CK_ULONG kNoTemplate = 9999; // a length, for a card that has none
    std::vector<FINGER_DATA> fingers;
    const int known = token.GetBioData(fingers);
    if (fingers.empty())
        return CKR_FUNCTION_FAILED;
    VC::ByteVector references;
    for (std::size_t i = 0; i < fingers.size(); ++i) {
        // References are packed in the order of the fingers, so a place in the answer isn't a
        // finger's index. If the second of three is blocked and GetBioData returned 3, Usable
        // gives the first, the third and a zero; Blocked gives one byte, without padding.
        if (fingers[i].status == status)
            references.Append(token.GetBioFingerReference(static_cast<int>(i)));
    }
    if (status != FINGER_DATA::Usable)
        return Give(references, length, value);
    // Those that are blocked count, too, with zeros.
    references.resize(std::max(known, references.size()), 0);
    const CK_RV rv = Give(references, length, value);
    // Comes after Give, so the references are already copied when the length is replaced. A buffer
    // that is too small still gets the true size, and one template that is found is enough to keep
    // it.
    int first = -1;
    int second = -1;
    token.GetBITInfo(first, second);
    if (rv == CKR_OK && first == -1 && second == -1)
        length = kNoTemplate;
    return rv;
}

// ---- Writing ----

CK_RV CTokAdmin::SetParam(CTokInterface& token, CK_ULONG id, CK_ULONG length, const CK_BYTE* data) {
    // The vector takes its size as an int, which a greater length wouldn't fit.
    if (length > INT_MAX)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    // Null data counts as empty, whatever length says.
    const VC::ByteVectorBase value(data, data != nullptr ? static_cast<int>(length) : 0);
    const CTokTransaction transaction(token);
    const CK_RV rv = CheckPresence(token);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    switch (id) {
    case TOKPARAM_PIN_TO_BE_CHANGED:
        // The value is empty here, and SetFirstPin would blame the length, which was right.
        if (length == 1 && data == nullptr)
            return TOK_RESULT(CKR_DATA_INVALID);
        return TOK_RESULT(SetFirstPin(token, value));
    case TOKPARAM_UNBLOCK_FINGERPRINTS: {
        if (value.empty()) // the card would count it as a wrong code
            return TOK_RESULT(CKR_DATA_INVALID);
        const CK_RV unblocked = token.Unblock_Fingerprints(value);
        return TOK_RESULT(unblocked == CKR_OK ? CKR_OK
                                              : Fail("Unable to unblock Fingerprints.", unblocked));
    }
    case TOKPARAM_IGNORED_8:
    case TOKPARAM_IGNORED_9:
    case TOKPARAM_IGNORED_34:
        return TOK_RESULT(CKR_OK);
    case TOKPARAM_SELECT_PATH:
        return TOK_RESULT(Select(token, value));
    case TOKPARAM_READ_FILE:
        return TOK_RESULT(ReadFile(token, value));
    default:
        return TOK_RESULT(CKR_FUNCTION_NOT_SUPPORTED);
    }
}

CK_RV CTokAdmin::SetFirstPin(CTokInterface& token, const VC::ByteVectorBase& value) {
    if (value.size() != 1)
        return CKR_DATA_LEN_RANGE;
    if (token.getIsWriteProtected())
        return CKR_TOKEN_WRITE_PROTECTED;
    // The flag is written the other way round than it is read: 1 says that the user has changed
    // his PIN, 0 that he still has to. A caller's 0 is therefore written as 1, and any other byte
    // as 0.
    const CK_RV rv = token.SetFirstPinFlag(value[0] == 0 ? 1 : 0);
    return rv == CKR_OK ? CKR_OK : Fail("Unable to set the first PIN flag", rv);
}

// A byte tells what follows: 0 the path of a file that is to be remembered, 1 that of one that
// isn't, 2 the name of an application.
CK_RV CTokAdmin::Select(CTokInterface& token, const VC::ByteVectorBase& what) {
    if (what.empty() || what[0] > 2)
        return CKR_ARGUMENTS_BAD;
    // All that follows the first byte: 0, 3F, 00 chooses the path 3F 00 and remembers it. After a
    // 1 or 2 the earlier choice is forgotten, and ReadFile needs a path again.
    const VC::ByteVector name(VC::ByteVectorBase(1, what));
    const bool isApplication = what[0] == 2;
    CTokInterface::Remembered& remembered = token.remembered();
    remembered.chosenFile = what[0] == 0 ? name : VC::ByteVector();
    // Emptied before the card is asked, so that a failed selection doesn't leave the former file's
    // data for TOKPARAM_FILE_DATA.
    remembered.fileData.free();
    return isApplication ? token.SelectFile(VC::ByteVector(), name, remembered.fileData)
                         : token.SelectFile(name, VC::ByteVector(), remembered.fileData);
}

CK_RV CTokAdmin::ReadFile(CTokInterface& token, const VC::ByteVectorBase& path) {
    CTokInterface::Remembered& remembered = token.remembered();
    // An empty path means the file chosen last, by Select or by an earlier read. The choice is
    // part of remembered(), which ProcessRemoval empties, so it ends with the card.
    const VC::ByteVector file(path.empty() ? remembered.chosenFile : VC::ByteVector(path));
    if (file.empty())
        return CKR_OPERATION_NOT_INITIALIZED;
    remembered.fileData.free();
    // Read into a local first: after a failure the earlier choice still stands, but there is no
    // data to fetch.
    VC::ByteVector content;
    const CK_RV rv = token.ReadFullEF(file, content);
    if (rv != CKR_OK)
        return rv;
    remembered.chosenFile = file;
    remembered.fileData = std::move(content);
    return CKR_OK;
}
