// The functions that a token module exports for the PKCS#11 library, which looks each of them up by
// name. Slot ids and object handles are the module's own.
#pragma once

#include <p11-kit/pkcs11.h>

#pragma GCC visibility push(default)
extern "C" {

// Writes the handle of the next object of that class and privacy (null means any) that the module
// hasn't handed out yet, or 0 when there is none left. What *handle held before doesn't matter. The
// module forgets what it handed out when it reads the card anew. Private objects need a login.
CK_RV TOK_FindObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle, CK_OBJECT_CLASS* objectClass,
                     CK_BBOOL* isPrivate);

// With a count of 0: lists the object's attributes, at most maxCount, with type and length each,
// and sets the count. With another count: fills in each attribute's length, and its value if it has
// a buffer. An attribute that can't be had, or doesn't fit, gets a length of all ones, or makes the
// call fail.
CK_RV TOK_ReadObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle, CK_ATTRIBUTE* attributes,
                     CK_ULONG* count, CK_ULONG maxCount);

// Changes the object's attributes. With a handle of 0: makes an object and writes its handle;
// CKR_FUNCTION_NOT_SUPPORTED when the card can't hold such an object.
CK_RV TOK_WriteObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle, CK_ATTRIBUTE* attributes,
                      CK_ULONG count);

// Deletes the object from the card.
CK_RV TOK_DestroyObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle);

} // extern "C"
#pragma GCC visibility pop
