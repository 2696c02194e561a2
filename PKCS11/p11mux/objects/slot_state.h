// What a slot and its sessions have in common.
#pragma once

#include "p11mux/objects/memshare.h"
#include "p11mux/objects/objtable.h"

#include <memory>

class SessionOperation;

struct SlotState {
    CK_SLOT_ID slot = 0;    // the module's id for it
    void* module = nullptr; // outlives the slot

    // Each may be null while no session is open.
    std::unique_ptr<CSharedMemory> shared;
    std::unique_ptr<CObjectTable> tokenObjects;
    std::unique_ptr<CObjectTable> sessionObjects;

    CK_ULONG sessionCount = 0;
    CK_ULONG readOnlySessionCount = 0;

    // kNobodyLoggedIn, kUserLoggedIn or kSecurityOfficerLoggedIn; the same for all sessions.
    unsigned char login = kNobodyLoggedIn;

    // The module has one operation per slot. This is the SessionOperation that prepared it last, or
    // null when something else has taken its place since.
    const SessionOperation* moduleOperation = nullptr;

    // Sets the login, and with it whether private objects can be seen.
    void SetLogin(unsigned char newLogin);

    // The table that a handle belongs to; null when there is none.
    CObjectTable* TableOf(CK_OBJECT_HANDLE handle) const;

    // Makes an object current in its table and gives the table. CKR_OBJECT_HANDLE_INVALID for a
    // handle without one; CKR_USER_NOT_LOGGED_IN for a private object while no user is logged in.
    CK_RV SelectObject(CK_OBJECT_HANDLE handle, CObjectTable** table);

    // The same for a key, whose missing handle is CKR_KEY_HANDLE_INVALID.
    CK_RV SelectKey(CK_OBJECT_HANDLE handle, CObjectTable** table);
};
