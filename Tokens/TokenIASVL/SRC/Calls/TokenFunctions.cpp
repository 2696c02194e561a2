// The exported functions: what becomes of each, and how the log shows its arguments.
#include "DialogBridge/Biometry/BioDialog.h"
#include "DialogBridge/Dialogs/DialogFunctions.h"
#include "DialogBridge/Dialogs/LoggingConsent.h"
#include "DialogBridge/Process/UserWait.h"
#include "Platform/thread.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"
#include "TokenIASVL/SRC/Calls/CallTrace.h"
#include "TokenIASVL/SRC/Calls/IasToken.h"

#include <exception>
#include <functional>
#include <type_traits>
#include <utility>

using TokenIAS::CIasToken;

namespace {

CIasToken* g_pIasToken = nullptr;

// Those that threads still use can't be destroyed. Leak checkers find them here.
struct LeftToken {
    CIasToken* token;
    const LeftToken* before;
};
const LeftToken* g_leftTokens = nullptr;

// Calls the token object, unless the module isn't initialised.
template <typename Operation, typename... Arguments>
CK_RV OnToken(Operation operation, Arguments... arguments) {
    if (g_pIasToken == nullptr || !g_pIasToken->IsOfThisProcess())
        return CKR_GENERAL_ERROR;
    return std::invoke(operation, *g_pIasToken, arguments...);
}

CK_RV Initialize(CK_VERSION* version) {
    if (version != nullptr)
        *version = TOKEN_API_VERSION;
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

CK_RV Finalize(void*) {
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

CK_RV GetSlotInfo(CK_SLOT_ID slot, CK_SLOT_INFO* info, CK_BYTE* applicationName) {
    if (info != nullptr)
        *info = {};
    if (applicationName != nullptr)
        *applicationName = 0;
    return OnToken(&CIasToken::GetSlotInfo, slot, info, applicationName);
}

CK_RV GetTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO* info, CK_BYTE* extraName) {
    if (info != nullptr)
        *info = {};
    if (extraName != nullptr)
        *extraName = 0;
    return OnToken(&CIasToken::GetTokenInfo, slot, info);
}

CK_RV SignInit(CIasToken& token, CK_SLOT_ID slot, const CK_MECHANISM* mechanism,
               CK_OBJECT_HANDLE key, const CK_ATTRIBUTE*, CK_ULONG) {
    return token.SignInit(slot, mechanism, key);
}

CK_RV DecryptInit(CIasToken& token, CK_SLOT_ID slot, const CK_MECHANISM* mechanism,
                  CK_OBJECT_HANDLE key, const CK_ATTRIBUTE*, CK_ULONG) {
    return token.DecryptInit(slot, mechanism, key);
}

// What the card doesn't do.
constexpr auto NotSupported = [](CIasToken&, auto...) { return CKR_FUNCTION_NOT_SUPPORTED; };
constexpr auto NoMechanism = [](CIasToken&, auto...) { return CKR_MECHANISM_INVALID; };

template <typename Operation, typename... Arguments>
CK_RV Call(const CallText& text, Operation operation, Arguments... arguments) {
    const CK_ULONG values[] = {(CK_ULONG)arguments...};
    return TokenIAS::Traced({text, values}, [&]() -> CK_RV {
        if constexpr (std::is_same_v<Operation, CK_RV>)
            return operation;
        else if constexpr (std::is_invocable_v<Operation, Arguments...>)
            return operation(arguments...);
        else
            return OnToken(operation, arguments...);
    });
}

} // namespace

// Nobody finds these two by their plain names: keys can't be wrapped.
#pragma GCC visibility push(default)
CK_RV TOK_WrapKey(CK_MECHANISM* mechanism, unsigned long wrappingKey, unsigned long key,
                  unsigned char* wrappedKey, unsigned long* wrappedKeyLength);
CK_RV TOK_UnwrapKey(CK_MECHANISM* mechanism, unsigned long unwrappingKey, unsigned char* wrappedKey,
                    unsigned long wrappedKeyLength, unsigned long key);
#pragma GCC visibility pop

CK_RV TOK_SetUserWaitListener(void (*listener)()) {
    VC::SetUserWaitListener(listener);
    return CKR_OK;
}

using namespace TokenIAS::trace_form;

// Defines a function of TokenModule/token_module.h:
//
//     EXPORT(name, operation, width of the labels in the log, arguments as the log shows them)
//
// The operation is one of the token object, a function above, or a result.
#define EXPORT(name, operation, labelWidth, ...)                                                   \
    CK_RV name(PARAMETERS(name, __VA_ARGS__)) {                                                    \
        static constexpr CallText text{#name, labelWidth, {__VA_ARGS__}};                          \
        return Call(text, operation, ARGUMENTS(__VA_ARGS__));                                      \
    }

// Module and slots
EXPORT(TOK_Initialize, Initialize, 8, VersionOutput("pVersion"))
EXPORT(TOK_Finalize, Finalize, 0, Hidden("pReserved"))
EXPORT(TOK_Open, &CIasToken::Open, 6, Number("slotID"))
EXPORT(TOK_Close, &CIasToken::Close, 6, Number("slotID"))
EXPORT(TOK_GetSlotList, &CIasToken::GetSlotList, 12, Bool("tokenPresent"), SlotsOutput("pSlotList"),
       CountOutput("pulCount"))
EXPORT(TOK_GetSlotInfo, GetSlotInfo, 12, Number("slotID"), SlotInfoOutput("pInfo"),
       SlotNameOutput("pVirtualName"))
EXPORT(TOK_GetTokenInfo, GetTokenInfo, 12, Number("slotID"), TokenInfoOutput("pInfo"),
       TokenNameOutput("pAID = "))
EXPORT(TOK_GetDeviceStatus, &CIasToken::GetDeviceStatus, 13, Number("slotID"),
       DeviceStatusOutput("pDeviceStatus"))
EXPORT(TOK_GetDeviceError, &CIasToken::GetDeviceError, 16, Number("slotID"),
       DeviceErrorOutput("pulDeviceError"))
EXPORT(TOK_GetMechanismList, &CIasToken::GetMechanismList, 19, Number("slotID"),
       MechanismsOutput("pMechanismList"), NumberAt("pulCount"))
EXPORT(TOK_GetMechanismInfo, &CIasToken::GetMechanismInfo, 11, Number("slotID"),
       MechanismType("type"), MechanismInfoOutput("pInfo"))

// Values may be unblocking codes, and what the card keeps for its user only.
EXPORT(TOK_GetParam, &CIasToken::GetParam, 16, Number("slotID"), Number("ulType"),
       NumberAt("pulLength"), AddressAgain("pValue"))
EXPORT(TOK_SetParam, &CIasToken::SetParam, 16, Number("slotID"), Number("ulType"),
       Number("ulLength"), AddressAgain("pValue"))

// PINs
EXPORT(TOK_InitToken, &CIasToken::InitToken, 8, Number("slotID"), Address("pPin"),
       Number("ulPinLen"), Label("pLabel"))
EXPORT(TOK_Login, &CIasToken::Login, 8, Number("slotID"), User("userType"), Address("pPin"),
       Number("ulPinLen"))
EXPORT(TOK_Logout, &CIasToken::Logout, 6, Number("slotID"))
EXPORT(TOK_InitPIN, &CIasToken::InitPIN, 8, Number("slotID"), Address("pPin"), Number("ulPinLen"))
EXPORT(TOK_SetPIN, &CIasToken::SetPIN, 11, Number("slotID"), User("userType"), Address("pOldPin"),
       Number("ulOldPinLen"), Address("pPin"), Number("ulPinLen"))

// Objects
EXPORT(TOK_FindObject, &CIasToken::FindObject, 15, Number("slotID"), FoundObject("phObject"),
       ObjectClass("pObjectClass"), Privacy("pIsPrivateScope"))
EXPORT(TOK_ReadObject, &CIasToken::ReadObject, 11, Number("slotID"), Handle("hObject"),
       TemplateOutput("pTemplate"), NumberAt("pulCount"), Number("ulMaxCount"))
EXPORT(TOK_WriteObject, &CIasToken::WriteObject, 11, Number("slotID"), HandleAt("phObject"),
       Template("pTemplate"), Number("ulCount"))
EXPORT(TOK_DestroyObject, &CIasToken::DestroyObject, 11, Number("slotID"), Handle("hObject"))

// Crypto
EXPORT(TOK_EncryptInit, NotSupported, 11, Number("slotID"), Mechanism("pMechanism"), Handle("hKey"),
       Template("pTemplate"), Number("ulCount"))
EXPORT(TOK_SignRecoverInit, NotSupported, 11, Number("slotID"), Mechanism("pMechanism"),
       Handle("hKey"), Template("pTemplate"), Number("ulCount"))
EXPORT(TOK_VerifyInit, NotSupported, 11, Number("slotID"), Mechanism("pMechanism"), Handle("hKey"),
       Template("pTemplate"), Number("ulCount"))
EXPORT(TOK_VerifyRecoverInit, NotSupported, 11, Number("slotID"), Mechanism("pMechanism"),
       Handle("hKey"), Template("pTemplate"), Number("ulCount"))
EXPORT(TOK_SignInit, SignInit, 11, Number("slotID"), Mechanism("pMechanism"), Handle("hKey"),
       Template("pTemplate"), Number("ulCount"))
EXPORT(TOK_DecryptInit, DecryptInit, 11, Number("slotID"), Mechanism("pMechanism"), Handle("hKey"),
       Template("pTemplate"), Number("ulCount"))
EXPORT(TOK_DigestInit, NoMechanism, 11, Number("slotID"), Mechanism("pMechanism"))

EXPORT(TOK_Digest, NotSupported, 19, Number("slotID"), Address("pData"), Number("ulDataLen"),
       Output("pDigest"), NumberAt("pulDigestLen"))
EXPORT(TOK_Sign, &CIasToken::Sign, 19, Number("slotID"), Address("pData"), Number("ulDataLen"),
       Output("pSignature"), NumberAt("pulSignatureLen"))
EXPORT(TOK_SignRecover, NotSupported, 19, Number("slotID"), Address("pData"), Number("ulDataLen"),
       Output("pSignature"), NumberAt("pulSignatureLen"))
EXPORT(TOK_Verify, NotSupported, 19, Number("slotID"), Address("pData"), Number("ulDataLen"),
       Data("pSignature"), Number("ulSignatureLen"))
EXPORT(TOK_VerifyRecover, NotSupported, 19, Number("slotID"), Address("pSignature"),
       Number("ulSignatureLen"), Output("pData"), NumberAt("pulDataLen"))
EXPORT(TOK_Encrypt, NotSupported, 19, Number("slotID"), Address("pData"), Number("ulDataLen"),
       AddressAgain("pEncryptedData"), NumberAt("pulEncryptedDataLen"), Bool("bIsLast"))
EXPORT(TOK_Decrypt, &CIasToken::Decrypt, 19, Number("slotID"), Data("pEncryptedData"),
       Number("ulEncryptedDataLen"), AddressAgain("pData"), NumberAt("pulDataLen"), Bool("bIsLast"))

EXPORT(TOK_GenerateKey, NoMechanism, 11, Number("slotID"), Mechanism("pMechanism"), Handle("hKey"))
EXPORT(TOK_GenerateKeyPair, &CIasToken::GenerateKeyPair, 11, Number("slotID"),
       Mechanism("pMechanism"), Handle("hPubKey"), Handle("hPrivKey"))
EXPORT(TOK_DeriveKey, &CIasToken::DeriveKey, 17, Number("slotID      = "),
       Mechanism("pMechanism  = "), Handle("hBaseKey"), AddressAgain("pDerivedKey"),
       NumberAt("pulDerivedKeyLen"))
EXPORT(TOK_WrapKey, CKR_FUNCTION_NOT_SUPPORTED, 0, Hidden("mechanism"), Hidden("wrappingKey"),
       Hidden("key"), Hidden("wrappedKey"), Hidden("wrappedKeyLength"))
EXPORT(TOK_UnwrapKey, CKR_FUNCTION_NOT_SUPPORTED, 0, Hidden("mechanism"), Hidden("unwrappingKey"),
       Hidden("wrappedKey"), Hidden("wrappedKeyLength"), Hidden("key"))
EXPORT(TOK_SeedRandom, NotSupported, 19, Number("slotID"), Address("pSeed"), Number("ulSeedLen"))
EXPORT(TOK_GenerateRandom, NotSupported, 19, Number("slotID"), AddressAgain("pRandomData"),
       NumberAgain("ulRandomLen"))
