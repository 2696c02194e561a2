// The exported functions: what becomes of each, and how the log shows its arguments.
#include "DialogBridge/Process/UserWait.h"
#include "TokenModule/token_module.h"
#include "TokenPKCS15/TokenGeneric/CallTrace.h"
#include "TokenPKCS15/TokenGeneric/Module.h"

#include <functional>

// Programs find these only by the names that C++ gives them. The PKCS#11 library asks for the plain
// names, and takes it that the module doesn't encrypt.
#pragma GCC visibility push(default)
CK_RV TOK_Encrypt(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                  CK_ULONG* outputLength);
CK_RV TOK_CheckToken(CK_SLOT_ID slot);
CK_RV TOK_GetLastError(CK_ULONG* code, CK_BYTE* text, CK_ULONG* length);
#pragma GCC visibility pop

namespace {

// Goes into each CallText in this code, also into the one that EXPORT builds, so that the entries
// of different calls share one layout.
constexpr int kLabelWidth = 16;

// Runs a call whose log form is given as data. The forms in text and the arguments must agree in
// number and order, since they are matched by position. std::invoke takes both members of the
// factory and plain callables that expect the factory first.
template <typename Operation, typename... Arguments>
CK_RV Call(const CallText& text, Operation operation, Arguments... arguments) {
    // Numbers and pointers become one type, so CK_ULONG has to be as wide as a pointer. A login on
    // slot 1 as CKU_USER, which is 1, with 4 PIN characters gives {1, 1, address, 4}. Addresses
    // are kept, not contents, so output can be read after the call. At least one argument is
    // needed, as C++ has no empty arrays.
    const CK_ULONG values[] = {(CK_ULONG)arguments...};
    return Module::Run([&](CTokFactory& factory) {
        return TraceCall({text, values},
                         [&] { return std::invoke(operation, factory, arguments...); });
    });
}

// What the cards don't do.
constexpr auto Refuse = [](CTokFactory& factory, CK_SLOT_ID slot, auto...) {
    // The slot must be the first argument, because the rest is swallowed by auto... and ignored.
    // This lets one operation serve calls with quite different parameters.
    return factory.RefuseMechanism(slot);
};
// Even the slot falls under the ignored arguments here, since the answer is the same for each.
// Call still takes the function through Run and the trace.
constexpr auto NotSupported = [](CTokFactory&, auto...) {
    return TOK_RESULT(CKR_FUNCTION_NOT_SUPPORTED);
};

// Adapts the factory's function, which takes no slot, to the two arguments of the exported one.
// The slot still reaches the log, because Call records its arguments before they come here.
CK_RV GetDeviceError(CTokFactory& factory, CK_SLOT_ID, CK_ULONG* error) {
    return factory.GetDeviceError(error);
}

// Drops the template and its count, which the factory doesn't take. The parameters must remain in
// the list, as Call passes on each argument of the exported function.
CK_RV SignInit(CTokFactory& factory, CK_SLOT_ID slot, const CK_MECHANISM* mechanism,
               CK_OBJECT_HANDLE key, const CK_ATTRIBUTE*, CK_ULONG) {
    return factory.SignInit(slot, mechanism, key);
}

// Has the same five arguments after the factory as SignInit and leaves out the same two. A direct
// pointer to the factory's member wouldn't accept them.
CK_RV DecryptInit(CTokFactory& factory, CK_SLOT_ID slot, const CK_MECHANISM* mechanism,
                  CK_OBJECT_HANDLE key, const CK_ATTRIBUTE*, CK_ULONG) {
    return factory.DecryptInit(slot, mechanism, key);
}

} // namespace

using namespace trace_form;

// ---- Functions that need more than a row ----

CK_RV TOK_Initialize(CK_VERSION* version) {
    static constexpr CallText text{"TOK_Initialize", kLabelWidth, {VersionOutput("pVersion")}};
    // Stands for the array that Call would build: there is one form in text, so the address of one
    // number is enough. A second form would need a real array here.
    const auto value = reinterpret_cast<CK_ULONG>(version);
    // Start takes the place of Run, which is why Call can't be used and the trace is written out.
    return Module::Start([&](CTokFactory& factory) {
        return TraceCall({text, &value}, [&] {
            TOK_TRACE("Calling InitResources...");
            // Must stay before Initialize and inside the traced work, so the tracker already runs
            // while the factory sets itself up.
            Module::StartTracker();
            return factory.Initialize(version);
        });
    });
}

CK_RV TOK_Finalize(void*) {
    return Module::End([] {
        // The list of forms is empty, so no value is looked up and the pointer to the values may
        // be null. The check comes first because WriteEntry is called directly, without TraceCall.
        if (IsLogging())
            WriteEntry({{"TOK_Finalize", kLabelWidth, {}}, nullptr});
    });
}

// Bypasses Call, so setting a listener needs no factory and isn't logged.
CK_RV TOK_SetUserWaitListener(void (*listener)()) {
    VC::SetUserWaitListener(listener);
    return CKR_OK;
}

// With a count of 0 the call lists types and lengths: the attributes have no values.
CK_RV TOK_ReadObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle, CK_ATTRIBUTE* attributes,
                     CK_ULONG* count, CK_ULONG maxCount) {
    // Has to be decided before the call, which may store a number in *count. If it goes from 0 to
    // 7, the attributes are still a list without values. A null count is treated as a list too,
    // and testing it first keeps it from being read.
    const bool isList = count == nullptr || *count == 0;
    // Built anew for each call, not static like the others, because the form of the template
    // depends on the count passed in.
    const CallText text{"TOK_ReadObject",
                        kLabelWidth,
                        {NumberAgain("slotID"), Number("hObject"),
                         (isList ? ListedAttributes : ReadAttributes)("pTemplate"),
                         AttributeCount("pulCount"), Number("ulMaxCount")}};
    return Call(text, &CTokFactory::ReadObject, slot, handle, attributes, count, maxCount);
}

// The log has the arguments in another order.
CK_RV TOK_VerifyRecover(CK_SLOT_ID slot, CK_BYTE* signature, CK_ULONG length, CK_BYTE* data,
                        CK_ULONG* dataLength) {
    static constexpr CallText text{"TOK_VerifyRecover",
                                   kLabelWidth,
                                   {Number("slotID"), RecoveredData("pData"),
                                    RecoveredLength("pulDataLen        = "), Data("pSignature"),
                                    Number("ulSignatureLen")}};
    // The order follows the forms above, not the parameters: data and its length come before the
    // signature. That works because Refuse looks at the slot alone; a function of the factory
    // would get its arguments in this order as well.
    return Call(text, Refuse, slot, data, dataLength, signature, length);
}

// The table can't tell it from the declared function that has the plain name.
CK_RV TOK_Encrypt(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                  CK_ULONG* outputLength) {
    static constexpr CallText text{"TOK_Encrypt",
                                   kLabelWidth,
                                   {Number("slotID"), SecretData("pData"), Number("ulDataLen"),
                                    EncryptedOutput("pEncryptedData"),
                                    NumberAt("pulEncryptedDataLen")}};
    // Five arguments for five forms, in the order of the parameters. Refuse uses the slot, and the
    // others are there for the log.
    return Call(text, Refuse, slot, data, length, output, outputLength);
}

// ---- The others ----

// Defines a function that is declared in TokenModule/token_module.h or above:
//
//     EXPORT(name, operation, arguments as the log shows them)
//
// The operation is one of the factory, or a function above.
#define EXPORT(name, operation, ...)                                                               \
    CK_RV name(PARAMETERS(name, __VA_ARGS__)) {                                                    \
        static constexpr CallText text{#name, kLabelWidth, {__VA_ARGS__}};                         \
        return Call(text, operation, ARGUMENTS(__VA_ARGS__));                                      \
    }

// Slots
EXPORT(TOK_GetSlotList, &CTokFactory::GetSlotList, Bool("tokenPresent"), SlotsOutput("pSlotList"),
       CountOutput("pulCount"))
EXPORT(TOK_GetSlotInfo, &CTokFactory::GetSlotInfo, NumberAgain("slotID"), SlotInfoOutput("pInfo"),
       SlotNameOutput("pVirtualName"))
EXPORT(TOK_GetTokenInfo, &CTokFactory::GetTokenInfo, NumberAgain("slotID"),
       TokenInfoOutput("pInfo"), TokenNameOutput("pAID"))
EXPORT(TOK_Open, &CTokFactory::Open, Number("slotID"))
EXPORT(TOK_Close, &CTokFactory::Close, Number("slotID"))
EXPORT(TOK_CheckToken, NotSupported, Number("slotID"))
EXPORT(TOK_GetDeviceStatus, &CTokFactory::GetDeviceStatus, Number("slotID"),
       DeviceStatusOutput("pDeviceStatus"))
EXPORT(TOK_GetDeviceError, GetDeviceError, Number("slotID"), DeviceErrorOutput("pulDeviceError"))
EXPORT(TOK_GetLastError, &CTokFactory::GetLastError, ErrorCode("pulCustomError"),
       ErrorTextOutput("pErrorDesc"), ErrorLengthOutput("pulDescLen"))
EXPORT(TOK_GetMechanismList, &CTokFactory::GetMechanismList, NumberAgain("slotID"),
       MechanismsOutput("pMechanismList"), MechanismCountOutput("pulCount"))
EXPORT(TOK_GetMechanismInfo, &CTokFactory::GetMechanismInfo, Number("slotID"),
       MechanismType("type"), MechanismInfoOutput("pInfo"))
EXPORT(TOK_GetParam, &CTokFactory::GetParam, Number("ulTarget"), Number("ulType"),
       NumberAt("pulLength"), ParameterOutput("pValue"))
EXPORT(TOK_SetParam, &CTokFactory::SetParam, Number("ulTarget"), Number("ulType"),
       ParameterLength("ulLength"), Parameter("pValue"))

// PINs
EXPORT(TOK_InitToken, &CTokFactory::InitToken, Number("slotID"), SoPin("pPin"), Number("ulPinLen"),
       Label("pLabel"))
EXPORT(TOK_Login, &CTokFactory::Login, Number("slotID"), User("userType"), Pin("pPin"),
       Number("ulPinLen"))
EXPORT(TOK_Logout, &CTokFactory::Logout, Number("slotID"))
EXPORT(TOK_InitPIN, &CTokFactory::InitPIN, Number("slotID"), Pin("pPin"), Number("ulPinLen"))
EXPORT(TOK_SetPIN, &CTokFactory::SetPIN, Number("slotID"), User("userType"), Pin("pOldPin"),
       Number("ulOldPinLen"), Pin("pNewPin"), Number("ulNewPinLen"))

// Objects
EXPORT(TOK_FindObject, &CTokFactory::FindObject, Number("slotID"), HandleAt("phObject"),
       ObjectClass("ObjectClass"), Privacy("bObjectPrivate"))
EXPORT(TOK_WriteObject, &CTokFactory::WriteObject, Number("slotID"),
       HandleAt("phObject          = "), Template("pTemplate      = "), Number("ulCount"))
EXPORT(TOK_DestroyObject, &CTokFactory::DestroyObject, Number("slotID"), Number("hObject"))

// Crypto
EXPORT(TOK_SignInit, SignInit, Number("slotID"), Mechanism("pMechanism"), Handle("hKey"),
       Template("pTemplate"), Number("ulCount"))
EXPORT(TOK_SignRecoverInit, Refuse, Number("slotID"), Mechanism("pMechanism"), Handle("hKey"),
       Template("pTemplate"), Number("ulCount"))
EXPORT(TOK_VerifyInit, Refuse, Number("slotID"), Mechanism("pMechanism"), Handle("hKey"),
       Template("pTemplate"), Number("ulCount"))
EXPORT(TOK_VerifyRecoverInit, Refuse, Number("slotID"), Mechanism("pMechanism"), Handle("hKey"),
       Template("pTemplate"), Number("ulCount"))
EXPORT(TOK_EncryptInit, Refuse, Number("slotID"), Mechanism("pMechanism"), Handle("hKey"),
       Template("pTemplate"), Number("ulCount"))
EXPORT(TOK_DecryptInit, DecryptInit, Number("slotID"), Mechanism("pMechanism"), Handle("hKey"),
       Template("pTemplate"), Number("ulCount"))
EXPORT(TOK_DigestInit, Refuse, Number("slotID"), Mechanism("pMechanism"))

EXPORT(TOK_Sign, &CTokFactory::Sign, Number("slotID"), SecretData("pData"), Number("ulDataLen"),
       Output("pSignature"), NumberAt("pulSignatureLen"))
EXPORT(TOK_SignRecover, Refuse, Number("slotID"), SecretData("pData"), Number("ulDataLen"),
       Output("pSignature"), NumberAt("pulSignatureLen"))
EXPORT(TOK_Digest, Refuse, Number("slotID"), SecretData("pData"), Number("ulDataLen"),
       Output("pDigest"), NumberAt("pulDigestLen"))
EXPORT(TOK_Verify, Refuse, Number("slotID"), SecretData("pData"), Number("ulDataLen"),
       Data("pSignature"), Number("ulSignatureLen  = "))
EXPORT(TOK_Decrypt, &CTokFactory::Decrypt, Number("slotID"), EncryptedData("pEncryptedData"),
       Number("ulEncryptedDataLen"), SecretOutput("pData"), NumberAt("pulDataLen"),
       BoolAgain("isLast"))

EXPORT(TOK_GenerateKey, Refuse, Number("slotID"), Mechanism("pMechanism"), Handle("hKey"))
EXPORT(TOK_GenerateKeyPair, &CTokFactory::GenerateKeyPair, Number("slotID"),
       Mechanism("pMechanism"), Handle("hPubKey"), Handle("hPrivKey"))
EXPORT(TOK_SeedRandom, Refuse, Number("slotID"), Seed("pSeed           = "), Number("ulSeedLen"))
EXPORT(TOK_GenerateRandom, Refuse, Number("slotID"), RandomOutput("pRandomData"),
       NumberAgain("ulRandomLen"))
