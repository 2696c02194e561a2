// The exported functions.
#include "TokenModule/token_module.h"
#include "TokenPKCS15/TokenGeneric/TokenModule.h"

CK_RV TOK_Initialize(CK_VERSION* version) {
    return TokenModule::Start(version);
}

CK_RV TOK_Finalize(void*) {
    return TokenModule::End([] {});
}

CK_RV TOK_GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID* slots, CK_ULONG* count) {
    return TokenModule::Run(
        [=](CTokFactory& factory) { return factory.GetSlotList(tokenPresent, slots, count); });
}

CK_RV TOK_GetSlotInfo(CK_SLOT_ID slot, CK_SLOT_INFO* info, CK_BYTE* applicationName) {
    return TokenModule::Run(
        [=](CTokFactory& factory) { return factory.GetSlotInfo(slot, info, applicationName); });
}

CK_RV TOK_GetTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO* info, CK_BYTE* extraName) {
    return TokenModule::Run(
        [=](CTokFactory& factory) { return factory.GetTokenInfo(slot, info, extraName); });
}

CK_RV TOK_Open(CK_SLOT_ID slot) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.Open(slot); });
}

CK_RV TOK_Close(CK_SLOT_ID slot) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.Close(slot); });
}

CK_RV TOK_GetDeviceStatus(CK_SLOT_ID slot, DEVICE_STATUS* status) {
    return TokenModule::Run(
        [=](CTokFactory& factory) { return factory.GetDeviceStatus(slot, status); });
}

CK_RV TOK_GetDeviceError(CK_SLOT_ID, CK_ULONG* error) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.GetDeviceError(error); });
}

CK_RV TOK_GetMechanismList(CK_SLOT_ID slot, CK_MECHANISM_TYPE* list, CK_ULONG* count) {
    return TokenModule::Run(
        [=](CTokFactory& factory) { return factory.GetMechanismList(slot, list, count); });
}

CK_RV TOK_GetMechanismInfo(CK_SLOT_ID slot, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info) {
    return TokenModule::Run(
        [=](CTokFactory& factory) { return factory.GetMechanismInfo(slot, type, info); });
}

CK_RV TOK_GetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG* length, CK_BYTE* value) {
    return TokenModule::Run(
        [=](CTokFactory& factory) { return factory.GetParam(slot, id, length, value); });
}

CK_RV TOK_SetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG length, CK_BYTE* value) {
    return TokenModule::Run(
        [=](CTokFactory& factory) { return factory.SetParam(slot, id, length, value); });
}

CK_RV TOK_InitToken(CK_SLOT_ID slot, CK_UTF8CHAR* pin, CK_ULONG length, CK_UTF8CHAR* label) {
    return TokenModule::Run(
        [=](CTokFactory& factory) { return factory.InitToken(slot, pin, length, label); });
}

CK_RV TOK_Login(CK_SLOT_ID slot, CK_USER_TYPE user, CK_UTF8CHAR* pin, CK_ULONG length) {
    return TokenModule::Run(
        [=](CTokFactory& factory) { return factory.Login(slot, user, pin, length); });
}

CK_RV TOK_Logout(CK_SLOT_ID slot) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.Logout(slot); });
}

CK_RV TOK_InitPIN(CK_SLOT_ID slot, CK_UTF8CHAR* pin, CK_ULONG length) {
    return TokenModule::Run(
        [=](CTokFactory& factory) { return factory.InitPIN(slot, pin, length); });
}

CK_RV TOK_SetPIN(CK_SLOT_ID slot, CK_USER_TYPE user, CK_UTF8CHAR* oldPin, CK_ULONG oldLength,
                 CK_UTF8CHAR* newPin, CK_ULONG newLength) {
    return TokenModule::Run([=](CTokFactory& factory) {
        return factory.SetPIN(slot, user, oldPin, oldLength, newPin, newLength);
    });
}

CK_RV TOK_FindObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle, CK_OBJECT_CLASS* objectClass,
                     CK_BBOOL* isPrivate) {
    return TokenModule::Run([=](CTokFactory& factory) {
        return factory.FindObject(slot, handle, objectClass, isPrivate);
    });
}

CK_RV TOK_ReadObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle, CK_ATTRIBUTE* attributes,
                     CK_ULONG* count, CK_ULONG maxCount) {
    return TokenModule::Run([=](CTokFactory& factory) {
        return factory.ReadObject(slot, handle, attributes, count, maxCount);
    });
}

CK_RV TOK_WriteObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle, CK_ATTRIBUTE* attributes,
                      CK_ULONG count) {
    return TokenModule::Run(
        [=](CTokFactory& factory) { return factory.WriteObject(slot, handle, attributes, count); });
}

CK_RV TOK_DestroyObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle) {
    return TokenModule::Run(
        [=](CTokFactory& factory) { return factory.DestroyObject(slot, handle); });
}

CK_RV TOK_SignInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key, CK_ATTRIBUTE*,
                   CK_ULONG) {
    return TokenModule::Run(
        [=](CTokFactory& factory) { return factory.SignInit(slot, mechanism, key); });
}

CK_RV TOK_SignRecoverInit(CK_SLOT_ID slot, CK_MECHANISM*, CK_OBJECT_HANDLE, CK_ATTRIBUTE*,
                          CK_ULONG) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.RefuseMechanism(slot); });
}

CK_RV TOK_VerifyInit(CK_SLOT_ID slot, CK_MECHANISM*, CK_OBJECT_HANDLE, CK_ATTRIBUTE*, CK_ULONG) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.RefuseMechanism(slot); });
}

CK_RV TOK_VerifyRecoverInit(CK_SLOT_ID slot, CK_MECHANISM*, CK_OBJECT_HANDLE, CK_ATTRIBUTE*,
                            CK_ULONG) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.RefuseMechanism(slot); });
}

CK_RV TOK_EncryptInit(CK_SLOT_ID slot, CK_MECHANISM*, CK_OBJECT_HANDLE, CK_ATTRIBUTE*, CK_ULONG) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.RefuseMechanism(slot); });
}

CK_RV TOK_DecryptInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key, CK_ATTRIBUTE*,
                      CK_ULONG) {
    return TokenModule::Run(
        [=](CTokFactory& factory) { return factory.DecryptInit(slot, mechanism, key); });
}

CK_RV TOK_DigestInit(CK_SLOT_ID slot, CK_MECHANISM*) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.RefuseMechanism(slot); });
}

CK_RV TOK_Sign(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
               CK_ULONG* signatureLength) {
    return TokenModule::Run([=](CTokFactory& factory) {
        return factory.Sign(slot, data, length, signature, signatureLength);
    });
}

CK_RV TOK_SignRecover(CK_SLOT_ID slot, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.RefuseMechanism(slot); });
}

CK_RV TOK_Verify(CK_SLOT_ID slot, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.RefuseMechanism(slot); });
}

CK_RV TOK_VerifyRecover(CK_SLOT_ID slot, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.RefuseMechanism(slot); });
}

CK_RV TOK_Digest(CK_SLOT_ID slot, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.RefuseMechanism(slot); });
}

CK_RV TOK_Decrypt(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                  CK_ULONG* outputLength, CK_BBOOL isLast) {
    return TokenModule::Run([=](CTokFactory& factory) {
        return factory.Decrypt(slot, data, length, output, outputLength, isLast);
    });
}

CK_RV TOK_GenerateKey(CK_SLOT_ID slot, CK_MECHANISM*, CK_OBJECT_HANDLE) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.RefuseMechanism(slot); });
}

CK_RV TOK_GenerateKeyPair(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE publicKey,
                          CK_OBJECT_HANDLE privateKey) {
    return TokenModule::Run([=](CTokFactory& factory) {
        return factory.GenerateKeyPair(slot, mechanism, publicKey, privateKey);
    });
}

CK_RV TOK_SeedRandom(CK_SLOT_ID slot, CK_BYTE*, CK_ULONG) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.RefuseMechanism(slot); });
}

CK_RV TOK_GenerateRandom(CK_SLOT_ID slot, CK_BYTE*, CK_ULONG) {
    return TokenModule::Run([=](CTokFactory& factory) { return factory.RefuseMechanism(slot); });
}
