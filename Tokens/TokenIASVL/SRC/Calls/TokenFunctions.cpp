// The exported functions, each with its trace around CIasToken's function of the same name.
#include "DialogBridge/Biometry/BioDialog.h"
#include "DialogBridge/Dialogs/DialogFunctions.h"
#include "DialogBridge/Dialogs/LoggingConsent.h"
#include "DialogBridge/Process/UserWait.h"
#include "Platform/thread.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"
#include "TokenIASVL/SRC/Calls/CallTrace.h"
#include "TokenIASVL/SRC/Calls/IasToken.h"

#include <exception>
#include <memory>
#include <utility>

using TokenIAS::CIasToken;
using TokenIAS::TraceLines;

namespace {

CIasToken* g_pIasToken = nullptr;

// Those that threads still use can't be destroyed. Leak checkers find them here.
struct LeftToken {
    CIasToken* token;
    const LeftToken* before;
};
const LeftToken* g_leftTokens = nullptr;

// For calls that tell nothing but their return value.
void Nothing(TraceLines&, CK_RV) {}
void NoArguments(TraceLines&) {}

// The work of a call that needs the token object.
template <typename Work>
auto WithToken(Work work) {
    return [=]() -> CK_RV {
        if (g_pIasToken == nullptr || !g_pIasToken->IsOfThisProcess())
            return CKR_GENERAL_ERROR;
        return work(*g_pIasToken);
    };
}

// A length that a call has written, for what it has written with it.
CK_ULONG Written(CK_RV rv, const CK_ULONG* length) {
    return rv == CKR_OK && length != nullptr ? *length : 0;
}

CK_RV Initialize() {
    try {
        // The parent's threads aren't in a forked child, which can only leave the object alone.
        if (g_pIasToken != nullptr && !g_pIasToken->IsOfThisProcess())
            g_pIasToken = nullptr;
        if (g_pIasToken == nullptr)
            g_pIasToken = new CIasToken;
        return CKR_OK;
    } catch (const std::exception&) {
        return CKR_HOST_MEMORY;
    }
}

// The windows that are still open, and what the process shares with others. All is made again when
// it is needed.
void EndOtherLibraries() {
    CancelDialogUnix();
    BioDlgClose(1, 0);
    deleteLogMemory();
    SCU::ContextStore::ReleaseAll();
}

CK_RV Finalize() {
    if (g_pIasToken == nullptr)
        return CKR_GENERAL_ERROR;
    CIasToken* const token = std::exchange(g_pIasToken, nullptr);
    if (token->IsOfThisProcess()) {
        bool hasEnded = token->End();
        for (int attempt = 0; !hasEnded && !VC::CanKeepLibrary() && attempt < 3; ++attempt)
            hasEnded = token->End();
        if (hasEnded) {
            delete token;
        } else {
            VC::KeepLibrary();
            g_leftTokens = new LeftToken{token, g_leftTokens};
        }
    }
    if (g_leftTokens == nullptr) // they need all that
        EndOtherLibraries();
    return CKR_OK;
}

// What the card doesn't do.
CK_RV NotSupported(CIasToken&) {
    return CKR_FUNCTION_NOT_SUPPORTED;
}
CK_RV NoMechanism(CIasToken&) {
    return CKR_MECHANISM_INVALID;
}

// ---- Calls of one form ----

using InitFunction = CK_RV (*)(CIasToken& token, CK_SLOT_ID slot, const CK_MECHANISM* mechanism,
                               CK_OBJECT_HANDLE key);

CK_RV Init(const char* function, CK_SLOT_ID slot, const CK_MECHANISM* mechanism,
           CK_OBJECT_HANDLE key, const CK_ATTRIBUTE* attributes, CK_ULONG count,
           InitFunction init = nullptr) {
    return TokenIAS::Traced(
        function, 11,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slot).Mechanism(mechanism).Hex("hKey", key);
            lines.Template(attributes).Decimal("ulCount", count);
        },
        WithToken([=](CIasToken& token) {
            return init != nullptr ? init(token, slot, mechanism, key) : CKR_FUNCTION_NOT_SUPPORTED;
        }),
        [&](TraceLines& lines, CK_RV) { lines.Mechanism(mechanism).Template(attributes); });
}

constexpr int kDataWidth = 19;

// Signatures, digests and what is recovered from a signature.
template <typename Work>
CK_RV Transform(const char* function, CK_SLOT_ID slot, const char* inName, const char* inLengthName,
                const CK_BYTE* in, CK_ULONG inLength, const char* outName,
                const char* outLengthName, const CK_BYTE* out, const CK_ULONG* outLength,
                Work work) {
    return TokenIAS::Traced(
        function, kDataWidth,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slot).Pointer(inName, in);
            lines.Decimal(inLengthName, inLength).Pointer(outName, out);
            lines.Counted(outLengthName, outLength);
        },
        WithToken(work),
        [&](TraceLines& lines, CK_RV rv) {
            if (rv == CKR_OK)
                lines.Bytes(outName, out, *outLength);
            else
                lines.Pointer(outName, out);
            lines.Counted(outLengthName, outLength);
        });
}

} // namespace

// ---- Module and slots ----

CK_RV TOK_Initialize(CK_VERSION* pVersion) {
    return TokenIAS::Traced(
        "TOK_Initialize", 8, [&](TraceLines& lines) { lines.Pointer("pVersion", pVersion); },
        [&] {
            const CK_RV rv = Initialize();
            if (pVersion != nullptr)
                *pVersion = TOKEN_API_VERSION;
            return rv;
        },
        [&](TraceLines& lines, CK_RV) { lines.Pointer("pVersion", pVersion).Record(pVersion); });
}

CK_RV TOK_Finalize(void*) {
    return TokenIAS::Traced("TOK_Finalize", 0, NoArguments, Finalize, Nothing);
}

CK_RV TOK_SetUserWaitListener(void (*listener)()) {
    VC::SetUserWaitListener(listener);
    return CKR_OK;
}

CK_RV TOK_Open(CK_SLOT_ID slotID) {
    return TokenIAS::Traced(
        "TOK_Open", 6, [&](TraceLines& lines) { lines.Decimal("slotID", slotID); },
        WithToken([=](CIasToken& token) { return token.Open(slotID); }), Nothing);
}

CK_RV TOK_Close(CK_SLOT_ID slotID) {
    return TokenIAS::Traced(
        "TOK_Close", 6, [&](TraceLines& lines) { lines.Decimal("slotID", slotID); },
        WithToken([=](CIasToken& token) { return token.Close(slotID); }), Nothing);
}

CK_RV TOK_GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID* pSlotList, CK_ULONG* pulCount) {
    return TokenIAS::Traced(
        "TOK_GetSlotList", 12,
        [&](TraceLines& lines) {
            lines.Bool("tokenPresent", tokenPresent).Pointer("pSlotList", pSlotList);
            lines.Pointer("pulCount", pulCount);
        },
        WithToken(
            [=](CIasToken& token) { return token.GetSlotList(tokenPresent, pSlotList, pulCount); }),
        [&](TraceLines& lines, CK_RV rv) {
            lines.Slots("pSlotList", pSlotList, Written(rv, pulCount))
                .Counted("pulCount", pulCount);
        });
}

CK_RV TOK_GetSlotInfo(CK_SLOT_ID slotID, CK_SLOT_INFO* pInfo, CK_BYTE* pVirtualName) {
    constexpr std::size_t kNameSize = 15;
    return TokenIAS::Traced(
        "TOK_GetSlotInfo", 12,
        [&](TraceLines& lines) { lines.Decimal("slotID", slotID).Pointer("pInfo", pInfo); },
        [&] {
            if (pInfo != nullptr)
                *pInfo = {};
            if (pVirtualName != nullptr)
                *pVirtualName = 0;
            return WithToken(
                [=](CIasToken& token) { return token.GetSlotInfo(slotID, pInfo, pVirtualName); })();
        },
        [&](TraceLines& lines, CK_RV) {
            lines.Pointer("pInfo", pInfo);
            if (pInfo != nullptr)
                lines.Record(*pInfo);
            lines.Text("pVirtualName", pVirtualName, kNameSize);
        });
}

CK_RV TOK_GetTokenInfo(CK_SLOT_ID slotID, CK_TOKEN_INFO* pInfo, CK_BYTE* pAID) {
    return TokenIAS::Traced(
        "TOK_GetTokenInfo", 12,
        [&](TraceLines& lines) { lines.Decimal("slotID", slotID).Pointer("pInfo", pInfo); },
        [&] {
            if (pInfo != nullptr)
                *pInfo = {};
            if (pAID != nullptr)
                *pAID = 0;
            return WithToken([=](CIasToken& token) { return token.GetTokenInfo(slotID, pInfo); })();
        },
        [&](TraceLines& lines, CK_RV rv) {
            lines.Pointer("pInfo", pInfo);
            if (rv == CKR_OK)
                lines.Record(*pInfo);
            lines.Align(4).Text("pAID", pAID, 1);
        });
}

CK_RV TOK_GetDeviceStatus(CK_SLOT_ID slotID, DEVICE_STATUS* pDeviceStatus) {
    return TokenIAS::Traced(
        "TOK_GetDeviceStatus", 13,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).Pointer("pDeviceStatus", pDeviceStatus);
        },
        WithToken([=](CIasToken& token) { return token.GetDeviceStatus(slotID, pDeviceStatus); }),
        [&](TraceLines& lines, CK_RV) {
            lines.Pointer("pDeviceStatus", pDeviceStatus);
            if (pDeviceStatus != nullptr)
                lines.Record(*pDeviceStatus);
        });
}

CK_RV TOK_GetDeviceError(CK_SLOT_ID slotID, CK_ULONG* pulDeviceError) {
    return TokenIAS::Traced(
        "TOK_GetDeviceError", 16,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).Pointer("pulDeviceError", pulDeviceError);
        },
        WithToken([=](CIasToken& token) { return token.GetDeviceError(slotID, pulDeviceError); }),
        [&](TraceLines& lines, CK_RV) {
            lines.Target("pulDeviceError", pulDeviceError, "ulDeviceError: ");
        });
}

CK_RV TOK_GetMechanismList(CK_SLOT_ID slotID, CK_MECHANISM_TYPE* pMechanismList,
                           CK_ULONG* pulCount) {
    return TokenIAS::Traced(
        "TOK_GetMechanismList", kDataWidth,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).Pointer("pMechanismList", pMechanismList);
            lines.Counted("pulCount", pulCount);
        },
        WithToken([=](CIasToken& token) {
            return token.GetMechanismList(slotID, pMechanismList, pulCount);
        }),
        [&](TraceLines& lines, CK_RV rv) {
            lines.Pointer("pMechanismList", pMechanismList);
            if (pMechanismList != nullptr && rv == CKR_OK)
                lines.Record(pMechanismList, *pulCount);
            lines.Counted("pulCount", pulCount);
        });
}

CK_RV TOK_GetMechanismInfo(CK_SLOT_ID slotID, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* pInfo) {
    return TokenIAS::Traced(
        "TOK_GetMechanismInfo", 11,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).MechanismType("type", type).Pointer("pInfo", pInfo);
        },
        WithToken([=](CIasToken& token) { return token.GetMechanismInfo(slotID, type, pInfo); }),
        [&](TraceLines& lines, CK_RV) {
            lines.Pointer("pInfo", pInfo);
            if (pInfo != nullptr)
                lines.Record(*pInfo);
        });
}

// Values may be unblocking codes, and what the card keeps for its user only.
CK_RV TOK_GetParam(CK_SLOT_ID slotID, CK_ULONG ulType, CK_ULONG* pulLength, CK_BYTE* pValue) {
    return TokenIAS::Traced(
        "TOK_GetParam", 16,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).Decimal("ulType", ulType);
            lines.Counted("pulLength", pulLength).Pointer("pValue", pValue);
        },
        WithToken(
            [=](CIasToken& token) { return token.GetParam(slotID, ulType, pulLength, pValue); }),
        [&](TraceLines& lines, CK_RV) {
            lines.Counted("pulLength", pulLength).Pointer("pValue", pValue);
        });
}

CK_RV TOK_SetParam(CK_SLOT_ID slotID, CK_ULONG ulType, CK_ULONG ulLength, CK_BYTE* pValue) {
    return TokenIAS::Traced(
        "TOK_SetParam", 16,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).Decimal("ulType", ulType);
            lines.Decimal("ulLength", ulLength).Pointer("pValue", pValue);
        },
        WithToken(
            [=](CIasToken& token) { return token.SetParam(slotID, ulType, ulLength, pValue); }),
        [&](TraceLines& lines, CK_RV) { lines.Pointer("pValue", pValue); });
}

// ---- PINs ----

CK_RV TOK_InitToken(CK_SLOT_ID slotID, CK_UTF8CHAR* pPin, CK_ULONG ulPinLen, CK_UTF8CHAR* pLabel) {
    constexpr std::size_t kLabelSize = 32;
    return TokenIAS::Traced(
        "TOK_InitToken", 8,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).Pointer("pPin", pPin).Decimal("ulPinLen", ulPinLen);
            lines.Text("pLabel", pLabel, kLabelSize, "");
        },
        WithToken(
            [=](CIasToken& token) { return token.InitToken(slotID, pPin, ulPinLen, pLabel); }),
        Nothing);
}

CK_RV TOK_Login(CK_SLOT_ID slotID, CK_USER_TYPE userType, CK_UTF8CHAR* pPin, CK_ULONG ulPinLen) {
    return TokenIAS::Traced(
        "TOK_Login", 8,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).User("userType", userType);
            lines.Pointer("pPin", pPin).Decimal("ulPinLen", ulPinLen);
        },
        WithToken([=](CIasToken& token) { return token.Login(slotID, userType, pPin, ulPinLen); }),
        Nothing);
}

CK_RV TOK_Logout(CK_SLOT_ID slotID) {
    return TokenIAS::Traced(
        "TOK_Logout", 6, [&](TraceLines& lines) { lines.Decimal("slotID", slotID); },
        WithToken([=](CIasToken& token) { return token.Logout(slotID); }), Nothing);
}

CK_RV TOK_InitPIN(CK_SLOT_ID slotID, CK_UTF8CHAR* pPin, CK_ULONG ulPinLen) {
    return TokenIAS::Traced(
        "TOK_InitPIN", 8,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).Pointer("pPin", pPin).Decimal("ulPinLen", ulPinLen);
        },
        WithToken([=](CIasToken& token) { return token.InitPIN(slotID, pPin, ulPinLen); }),
        Nothing);
}

CK_RV TOK_SetPIN(CK_SLOT_ID slotID, CK_USER_TYPE userType, CK_UTF8CHAR* pOldPin, CK_ULONG ulOldLen,
                 CK_UTF8CHAR* pNewPin, CK_ULONG ulNewLen) {
    return TokenIAS::Traced(
        "TOK_SetPIN", 11,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).User("userType", userType);
            lines.Pointer("pOldPin", pOldPin).Decimal("ulOldPinLen", ulOldLen);
            lines.Pointer("pPin", pNewPin).Decimal("ulPinLen", ulNewLen);
        },
        WithToken([=](CIasToken& token) {
            return token.SetPIN(slotID, userType, pOldPin, ulOldLen, pNewPin, ulNewLen);
        }),
        Nothing);
}

// ---- Objects ----

CK_RV TOK_FindObject(CK_SLOT_ID slotID, CK_OBJECT_HANDLE* phObject, CK_OBJECT_CLASS* pObjectClass,
                     CK_BBOOL* pIsPrivateScope) {
    const auto describe = [&](TraceLines& lines) {
        lines.Target("phObject", phObject, "hObject: ").ObjectClass("pObjectClass", pObjectClass);
        lines.Scope("pIsPrivateScope", pIsPrivateScope);
    };
    return TokenIAS::Traced(
        "TOK_FindObject", 15, [&](TraceLines& lines) { describe(lines.Decimal("slotID", slotID)); },
        WithToken([=](CIasToken& token) {
            return token.FindObject(slotID, phObject, pObjectClass, pIsPrivateScope);
        }),
        [&](TraceLines& lines, CK_RV) { describe(lines); });
}

CK_RV TOK_ReadObject(CK_SLOT_ID slotID, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE* pTemplate,
                     CK_ULONG* pulCount, CK_ULONG ulMaxCount) {
    return TokenIAS::Traced(
        "TOK_ReadObject", 11,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).Hex("hObject", hObject).Pointer("pTemplate", pTemplate);
            lines.Counted("pulCount", pulCount).Decimal("ulMaxCount", ulMaxCount);
        },
        WithToken([=](CIasToken& token) {
            return token.ReadObject(slotID, hObject, pTemplate, pulCount, ulMaxCount);
        }),
        [&](TraceLines& lines, CK_RV) {
            const bool isFilled = pulCount != nullptr && *pulCount != 0;
            lines.Template(isFilled ? pTemplate : nullptr);
            lines.Counted("pulCount", pulCount);
        });
}

CK_RV TOK_WriteObject(CK_SLOT_ID slotID, CK_OBJECT_HANDLE* phObject, CK_ATTRIBUTE* pTemplate,
                      CK_ULONG ulCount) {
    const CK_ATTRIBUTE* const first = ulCount != 0 ? pTemplate : nullptr;
    return TokenIAS::Traced(
        "TOK_WriteObject", 11,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).Target("phObject", phObject);
            lines.Template(first).Decimal("ulCount", ulCount);
        },
        WithToken([=](CIasToken& token) {
            return token.WriteObject(slotID, phObject, pTemplate, ulCount);
        }),
        [&](TraceLines& lines, CK_RV) { lines.Target("phObject", phObject).Template(first); });
}

CK_RV TOK_DestroyObject(CK_SLOT_ID slotID, CK_OBJECT_HANDLE hObject) {
    return TokenIAS::Traced(
        "TOK_DestroyObject", 11,
        [&](TraceLines& lines) { lines.Decimal("slotID", slotID).Hex("hObject", hObject); },
        WithToken([=](CIasToken& token) { return token.DestroyObject(slotID, hObject); }), Nothing);
}

// ---- Crypto ----

CK_RV TOK_EncryptInit(CK_SLOT_ID slotID, CK_MECHANISM* pMechanism, CK_OBJECT_HANDLE hKey,
                      CK_ATTRIBUTE* pTemplate, CK_ULONG ulCount) {
    return Init("TOK_EncryptInit", slotID, pMechanism, hKey, pTemplate, ulCount);
}
CK_RV TOK_SignRecoverInit(CK_SLOT_ID slotID, CK_MECHANISM* pMechanism, CK_OBJECT_HANDLE hKey,
                          CK_ATTRIBUTE* pTemplate, CK_ULONG ulCount) {
    return Init("TOK_SignRecoverInit", slotID, pMechanism, hKey, pTemplate, ulCount);
}
CK_RV TOK_VerifyInit(CK_SLOT_ID slotID, CK_MECHANISM* pMechanism, CK_OBJECT_HANDLE hKey,
                     CK_ATTRIBUTE* pTemplate, CK_ULONG ulCount) {
    return Init("TOK_VerifyInit", slotID, pMechanism, hKey, pTemplate, ulCount);
}
CK_RV TOK_VerifyRecoverInit(CK_SLOT_ID slotID, CK_MECHANISM* pMechanism, CK_OBJECT_HANDLE hKey,
                            CK_ATTRIBUTE* pTemplate, CK_ULONG ulCount) {
    return Init("TOK_VerifyRecoverInit", slotID, pMechanism, hKey, pTemplate, ulCount);
}
CK_RV TOK_SignInit(CK_SLOT_ID slotID, CK_MECHANISM* pMechanism, CK_OBJECT_HANDLE hKey,
                   CK_ATTRIBUTE* pTemplate, CK_ULONG ulCount) {
    return Init("TOK_SignInit", slotID, pMechanism, hKey, pTemplate, ulCount,
                [](CIasToken& token, CK_SLOT_ID slot, const CK_MECHANISM* mechanism,
                   CK_OBJECT_HANDLE key) { return token.SignInit(slot, mechanism, key); });
}
CK_RV TOK_DecryptInit(CK_SLOT_ID slotID, CK_MECHANISM* pMechanism, CK_OBJECT_HANDLE hKey,
                      CK_ATTRIBUTE* pTemplate, CK_ULONG ulCount) {
    return Init("TOK_DecryptInit", slotID, pMechanism, hKey, pTemplate, ulCount,
                [](CIasToken& token, CK_SLOT_ID slot, const CK_MECHANISM* mechanism,
                   CK_OBJECT_HANDLE key) { return token.DecryptInit(slot, mechanism, key); });
}

CK_RV TOK_DigestInit(CK_SLOT_ID slotID, CK_MECHANISM* pMechanism) {
    return TokenIAS::Traced(
        "TOK_DigestInit", 11,
        [&](TraceLines& lines) { lines.Decimal("slotID", slotID).Mechanism(pMechanism); },
        WithToken(NoMechanism), [&](TraceLines& lines, CK_RV) { lines.Mechanism(pMechanism); });
}

CK_RV TOK_Digest(CK_SLOT_ID slotID, CK_BYTE* pData, CK_ULONG ulDataLen, CK_BYTE* pDigest,
                 CK_ULONG* pulDigestLen) {
    return Transform("TOK_Digest", slotID, "pData", "ulDataLen", pData, ulDataLen, "pDigest",
                     "pulDigestLen", pDigest, pulDigestLen, NotSupported);
}
CK_RV TOK_Sign(CK_SLOT_ID slotID, CK_BYTE* pData, CK_ULONG ulDataLen, CK_BYTE* pSignature,
               CK_ULONG* pulSignatureLen) {
    return Transform("TOK_Sign", slotID, "pData", "ulDataLen", pData, ulDataLen, "pSignature",
                     "pulSignatureLen", pSignature, pulSignatureLen, [=](CIasToken& token) {
                         return token.Sign(slotID, pData, ulDataLen, pSignature, pulSignatureLen);
                     });
}
CK_RV TOK_SignRecover(CK_SLOT_ID slotID, CK_BYTE* pData, CK_ULONG ulDataLen, CK_BYTE* pSignature,
                      CK_ULONG* pulSignatureLen) {
    return Transform("TOK_SignRecover", slotID, "pData", "ulDataLen", pData, ulDataLen,
                     "pSignature", "pulSignatureLen", pSignature, pulSignatureLen, NotSupported);
}
CK_RV TOK_VerifyRecover(CK_SLOT_ID slotID, CK_BYTE* pSignature, CK_ULONG ulSignatureLen,
                        CK_BYTE* pData, CK_ULONG* pulDataLen) {
    return Transform("TOK_VerifyRecover", slotID, "pSignature", "ulSignatureLen", pSignature,
                     ulSignatureLen, "pData", "pulDataLen", pData, pulDataLen, NotSupported);
}

CK_RV TOK_Verify(CK_SLOT_ID slotID, CK_BYTE* pData, CK_ULONG ulDataLen, CK_BYTE* pSignature,
                 CK_ULONG ulSignatureLen) {
    return TokenIAS::Traced(
        "TOK_Verify", kDataWidth,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).Pointer("pData", pData);
            lines.Decimal("ulDataLen", ulDataLen).Bytes("pSignature", pSignature, ulSignatureLen);
            lines.Decimal("ulSignatureLen", ulSignatureLen);
        },
        WithToken(NotSupported), Nothing);
}

CK_RV TOK_Encrypt(CK_SLOT_ID slotID, CK_BYTE* pData, CK_ULONG ulDataLen, CK_BYTE* pEncryptedData,
                  CK_ULONG* pulEncryptedDataLen, CK_BBOOL bIsLast) {
    return TokenIAS::Traced(
        "TOK_Encrypt", kDataWidth,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).Pointer("pData", pData).Decimal("ulDataLen", ulDataLen);
            lines.Pointer("pEncryptedData", pEncryptedData);
            lines.Counted("pulEncryptedDataLen", pulEncryptedDataLen).Bool("bIsLast", bIsLast);
        },
        WithToken(NotSupported),
        [&](TraceLines& lines, CK_RV) {
            lines.Pointer("pEncryptedData", pEncryptedData);
            lines.Counted("pulEncryptedDataLen", pulEncryptedDataLen);
        });
}

CK_RV TOK_Decrypt(CK_SLOT_ID slotID, CK_BYTE* pEncryptedData, CK_ULONG ulEncryptedDataLen,
                  CK_BYTE* pData, CK_ULONG* pulDataLen, CK_BBOOL bIsLast) {
    return TokenIAS::Traced(
        "TOK_Decrypt", kDataWidth,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID);
            lines.Bytes("pEncryptedData", pEncryptedData, ulEncryptedDataLen);
            lines.Decimal("ulEncryptedDataLen", ulEncryptedDataLen).Pointer("pData", pData);
            lines.Counted("pulDataLen", pulDataLen).Bool("bIsLast", bIsLast);
        },
        WithToken([=](CIasToken& token) {
            return token.Decrypt(slotID, pEncryptedData, ulEncryptedDataLen, pData, pulDataLen,
                                 bIsLast);
        }),
        [&](TraceLines& lines, CK_RV) {
            lines.Pointer("pData", pData).Counted("pulDataLen", pulDataLen);
        });
}

CK_RV TOK_GenerateKey(CK_SLOT_ID slotID, CK_MECHANISM* pMechanism, CK_OBJECT_HANDLE hKey) {
    return TokenIAS::Traced(
        "TOK_GenerateKey", 11,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).Mechanism(pMechanism).Hex("hKey", hKey);
        },
        WithToken(NoMechanism), [&](TraceLines& lines, CK_RV) { lines.Mechanism(pMechanism); });
}

CK_RV TOK_GenerateKeyPair(CK_SLOT_ID slotID, CK_MECHANISM* pMechanism, CK_OBJECT_HANDLE hPubKey,
                          CK_OBJECT_HANDLE hPrivKey) {
    return TokenIAS::Traced(
        "TOK_GenerateKeyPair", 11,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).Mechanism(pMechanism);
            lines.Hex("hPubKey", hPubKey).Hex("hPrivKey", hPrivKey);
        },
        WithToken([=](CIasToken& token) {
            return token.GenerateKeyPair(slotID, pMechanism, hPubKey, hPrivKey);
        }),
        [&](TraceLines& lines, CK_RV) { lines.Mechanism(pMechanism); });
}

CK_RV TOK_DeriveKey(CK_SLOT_ID slotID, CK_MECHANISM* pMechanism, CK_OBJECT_HANDLE hBaseKey,
                    CK_BYTE* pDerivedKey, CK_ULONG* pulDerivedKeyLen) {
    constexpr int kKeyWidth = 17;
    return TokenIAS::Traced(
        "TOK_DeriveKey", 11,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).Mechanism(pMechanism);
            lines.Align(kKeyWidth).Hex("hBaseKey", hBaseKey);
            lines.Pointer("pDerivedKey", pDerivedKey);
            lines.Counted("pulDerivedKeyLen", pulDerivedKeyLen);
        },
        WithToken([=](CIasToken& token) {
            return token.DeriveKey(slotID, pMechanism, hBaseKey, pDerivedKey, pulDerivedKeyLen);
        }),
        [&](TraceLines& lines, CK_RV) {
            lines.Mechanism(pMechanism).Align(kKeyWidth).Pointer("pDerivedKey", pDerivedKey);
            lines.Counted("pulDerivedKeyLen", pulDerivedKeyLen);
        });
}

CK_RV TOK_SeedRandom(CK_SLOT_ID slotID, CK_BYTE* pSeed, CK_ULONG ulSeedLen) {
    return TokenIAS::Traced(
        "TOK_SeedRandom", kDataWidth,
        [&](TraceLines& lines) {
            lines.Decimal("slotID", slotID).Pointer("pSeed", pSeed).Decimal("ulSeedLen", ulSeedLen);
        },
        WithToken(NotSupported), Nothing);
}

CK_RV TOK_GenerateRandom(CK_SLOT_ID slotID, CK_BYTE* pRandomData, CK_ULONG ulRandomLen) {
    const auto describe = [&](TraceLines& lines) {
        lines.Pointer("pRandomData", pRandomData).Decimal("ulRandomLen", ulRandomLen);
    };
    return TokenIAS::Traced(
        "TOK_GenerateRandom", kDataWidth,
        [&](TraceLines& lines) { describe(lines.Decimal("slotID", slotID)); },
        WithToken(NotSupported), [&](TraceLines& lines, CK_RV) { describe(lines); });
}

// Nobody finds these two by their plain names: keys can't be wrapped.
#pragma GCC visibility push(default)
CK_RV TOK_WrapKey(CK_MECHANISM* mechanism, unsigned long wrappingKey, unsigned long key,
                  unsigned char* wrappedKey, unsigned long* wrappedKeyLength);
CK_RV TOK_UnwrapKey(CK_MECHANISM* mechanism, unsigned long unwrappingKey, unsigned char* wrappedKey,
                    unsigned long wrappedKeyLength, unsigned long key);
#pragma GCC visibility pop

CK_RV TOK_WrapKey(CK_MECHANISM*, unsigned long, unsigned long, unsigned char*, unsigned long*) {
    return TokenIAS::Traced(
        "TOK_WrapKey", 0, NoArguments, [] { return CKR_FUNCTION_NOT_SUPPORTED; }, Nothing);
}
CK_RV TOK_UnwrapKey(CK_MECHANISM*, unsigned long, unsigned char*, unsigned long, unsigned long) {
    return TokenIAS::Traced(
        "TOK_UnwrapKey", 0, NoArguments, [] { return CKR_FUNCTION_NOT_SUPPORTED; }, Nothing);
}
