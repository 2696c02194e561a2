// The functions that a token module exports for the PKCS#11 library, which looks each of them up by
// name. Slot ids and object handles are the module's own.
//
// Calls come from any thread, but one at a time in a process. They answer as the PKCS#11 functions
// of the same names do, unless said otherwise. A module leaves out what it doesn't offer, or
// answers CKR_FUNCTION_NOT_SUPPORTED.
#pragma once

#include <p11-kit/pkcs11.h>

#include <cstddef>

// What TOK_Initialize reports.
constexpr CK_VERSION TOKEN_API_VERSION = {1, 0};

// Events of DEVICE_STATUS::LastEvent.
constexpr CK_ULONG CKF_EVENT_READER_PLUG = 1;
constexpr CK_ULONG CKF_EVENT_READER_UNPLUG = 2;
constexpr CK_ULONG CKF_EVENT_CARD_INSERTION = 4;
constexpr CK_ULONG CKF_EVENT_CARD_REMOVAL = 8;

// What a call that needs the card answers while another program has it for itself. Nothing has been
// done then: the library lets others call, and makes the call again. In the end programs get
// CKR_DEVICE_ERROR.
constexpr CK_RV CKR_CARD_BUSY = CKR_VENDOR_DEFINED | 0x42555359;

// All zero before a module fills it in. DeviceID and EventsCounter stay the same as long as a card
// is in the slot, whatever others do to it.
struct DEVICE_STATUS {
    CK_ULONG LastEvent; // what happened since the last query, 0 for nothing
    CK_BBOOL bTokenPresent;
    CK_BBOOL bUserLogged;     // the card still takes a user for logged in
    CK_BBOOL bCacheRefreshed; // the card was read anew: objects may have changed
    CK_ULONG DeviceID;        // tells one inserted card from the next, 0 for none or unknown
    CK_ULONG EventsCounter;   // counts with DeviceID only
};
static_assert(sizeof(DEVICE_STATUS) == 32 && offsetof(DEVICE_STATUS, DeviceID) == 16);

#pragma GCC visibility push(default)
extern "C" {

// ---- Module and slots ----

// Writes the TOKEN_API_VERSION that the module was made for.
CK_RV TOK_Initialize(CK_VERSION* version);
CK_RV TOK_Finalize(void* reserved); // null

// What the module calls before it waits for the user, in the thread that waits. The library sets it
// after TOK_Initialize, and null before TOK_Finalize.
CK_RV TOK_SetUserWaitListener(void (*listener)());

// The applications of a card are always in the same order.
//
// CKR_HOST_MEMORY, also from TOK_GetSlotInfo, when the system has no room for looking at a card
// that may be there. Programs are told so, and not that there is none.
//
// CKR_CARD_BUSY only for a short time after the start, for programs that list their slots once: the
// slot has no token then until its card can be had.
CK_RV TOK_GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID* slots, CK_ULONG* count);

// Also writes the name of the card application that the slot stands for, zero-terminated and at
// most 20 bytes; an empty one for a slot that is the reader itself.
CK_RV TOK_GetSlotInfo(CK_SLOT_ID slot, CK_SLOT_INFO* info, CK_BYTE* applicationName);

// Also writes a text, at most 48 bytes, that tells tokens with the same serial number apart.
CK_RV TOK_GetTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO* info, CK_BYTE* extraName);

// Enclose the use of a slot.
CK_RV TOK_Open(CK_SLOT_ID slot);
CK_RV TOK_Close(CK_SLOT_ID slot);

// CKR_OK, CKR_DEVICE_REMOVED, CKR_TOKEN_NOT_PRESENT and CKR_TOKEN_NOT_RECOGNIZED come with a
// status.
CK_RV TOK_GetDeviceStatus(CK_SLOT_ID slot, DEVICE_STATUS* status);
CK_RV TOK_GetDeviceError(CK_SLOT_ID slot, CK_ULONG* error);

CK_RV TOK_GetMechanismList(CK_SLOT_ID slot, CK_MECHANISM_TYPE* list, CK_ULONG* count);
CK_RV TOK_GetMechanismInfo(CK_SLOT_ID slot, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info);

// The parameters of extensions.h, which the library passes on as they are.
CK_RV TOK_GetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG* length, CK_BYTE* value);
CK_RV TOK_SetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG length, CK_BYTE* value);

// ---- PINs ----

// After TOK_GetDeviceStatus, what a session does is for the card that it told of: all that follows
// but TOK_InitToken and TOK_Logout. CKR_DEVICE_REMOVED when another one has come, which doesn't get
// the PIN.
//
// A null PIN is asked for by the module itself.
CK_RV TOK_InitToken(CK_SLOT_ID slot, CK_UTF8CHAR* pin, CK_ULONG length, CK_UTF8CHAR* label);
CK_RV TOK_Login(CK_SLOT_ID slot, CK_USER_TYPE user, CK_UTF8CHAR* pin, CK_ULONG length);
CK_RV TOK_Logout(CK_SLOT_ID slot);
CK_RV TOK_InitPIN(CK_SLOT_ID slot, CK_UTF8CHAR* pin, CK_ULONG length);
CK_RV TOK_SetPIN(CK_SLOT_ID slot, CK_USER_TYPE user, CK_UTF8CHAR* oldPin, CK_ULONG oldLength,
                 CK_UTF8CHAR* newPin, CK_ULONG newLength);

// ---- Objects ----

// Writes the handle of the next object of that class and privacy (null means any) that the module
// hasn't handed out yet, or 0 when there is none left. What *handle held before doesn't matter.
// Private objects need a login: those of a user who must change his PIN are CKR_PIN_EXPIRED, after
// all public ones.
//
// A handle stays with its object whoever writes to the card, and is never another one's. Objects
// that others have changed are handed out again.
CK_RV TOK_FindObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle, CK_OBJECT_CLASS* objectClass,
                     CK_BBOOL* isPrivate);

// With a count of 0: lists the object's attributes, at most maxCount, with type and length each,
// and sets the count. With another count: fills in each attribute's length, and its value if it has
// a buffer. An attribute that can't be had, or doesn't fit, gets a length of all ones, or makes the
// call fail.
//
// One that the object has, but can't be read now, doesn't keep the others of a list from being
// read. Asked for alone it makes the call fail, and not with CKR_ATTRIBUTE_TYPE_INVALID or
// CKR_ATTRIBUTE_VALUE_INVALID, which mean that there is none. CKR_DEVICE_ERROR is for a card that
// gives nothing at all.
//
// The list may lack CKA_VALUE, CKA_SUBJECT, CKA_MODULUS and CKA_PUBLIC_EXPONENT: they are asked for
// one by one when somebody wants them, or searches by them.
CK_RV TOK_ReadObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle, CK_ATTRIBUTE* attributes,
                     CK_ULONG* count, CK_ULONG maxCount);

// Changes the object's attributes. With a handle of 0: makes an object and writes its handle;
// CKR_FUNCTION_NOT_SUPPORTED when the card can't hold such an object.
CK_RV TOK_WriteObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle, CK_ATTRIBUTE* attributes,
                      CK_ULONG count);

// Deletes the object from the card.
CK_RV TOK_DestroyObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle);

// ---- Crypto ----

// An Init prepares the slot's one operation and replaces the one before. CKR_MECHANISM_INVALID
// makes the library do without the module where it can. The template is null.
CK_RV TOK_SignInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key,
                   CK_ATTRIBUTE* attributes, CK_ULONG count);
CK_RV TOK_SignRecoverInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key,
                          CK_ATTRIBUTE* attributes, CK_ULONG count);
CK_RV TOK_VerifyInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key,
                     CK_ATTRIBUTE* attributes, CK_ULONG count);
CK_RV TOK_VerifyRecoverInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key,
                            CK_ATTRIBUTE* attributes, CK_ULONG count);
CK_RV TOK_EncryptInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key,
                      CK_ATTRIBUTE* attributes, CK_ULONG count);
CK_RV TOK_DecryptInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key,
                      CK_ATTRIBUTE* attributes, CK_ULONG count);
CK_RV TOK_DigestInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism);

// Take the whole message at once. A null output asks for the length; that, and
// CKR_BUFFER_TOO_SMALL, leave the operation prepared.
CK_RV TOK_Sign(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
               CK_ULONG* signatureLength);
CK_RV TOK_SignRecover(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
                      CK_ULONG* signatureLength);
CK_RV TOK_Verify(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
                 CK_ULONG signatureLength);
CK_RV TOK_VerifyRecover(CK_SLOT_ID slot, CK_BYTE* signature, CK_ULONG length, CK_BYTE* data,
                        CK_ULONG* dataLength);
CK_RV TOK_Digest(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* digest,
                 CK_ULONG* digestLength);

// Take parts in order and are told which is the last; a last call without input collects what
// remains. Lengths as above.
CK_RV TOK_Encrypt(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                  CK_ULONG* outputLength, CK_BBOOL isLast);
CK_RV TOK_Decrypt(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                  CK_ULONG* outputLength, CK_BBOOL isLast);

// Make the keys of objects that TOK_WriteObject has created.
CK_RV TOK_GenerateKey(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key);
CK_RV TOK_GenerateKeyPair(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE publicKey,
                          CK_OBJECT_HANDLE privateKey);

// Writes the value of the derived key; *length brings the buffer's size. Without a derivation
// function that is the secret itself, or its end where the buffer is shorter.
CK_RV TOK_DeriveKey(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE baseKey,
                    CK_BYTE* value, CK_ULONG* length);

CK_RV TOK_SeedRandom(CK_SLOT_ID slot, CK_BYTE* seed, CK_ULONG length);
CK_RV TOK_GenerateRandom(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length);

} // extern "C"
#pragma GCC visibility pop
