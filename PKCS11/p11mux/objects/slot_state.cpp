#include "p11mux/objects/slot_state.h"

#include "p11mux/base/step_log.h"

void SlotState::SetLogin(unsigned char newLogin) {
    login = newLogin;
    for (CObjectTable* table : {tokenObjects.get(), sessionObjects.get()}) {
        if (table != nullptr)
            table->SetTableAccess(login == kUserLoggedIn);
    }
    // The card has decided already: a failure here is for the log only.
    if (shared != nullptr)
        LOGGED(shared->SetLoggedState(login));
}

CObjectTable* SlotState::TableOf(CK_OBJECT_HANDLE handle) const {
    return (handle & CObjectTable::kSessionObject) != 0 ? sessionObjects.get() : tokenObjects.get();
}

CK_RV SlotState::SelectObject(CK_OBJECT_HANDLE handle, CObjectTable** table) {
    constexpr CK_OBJECT_HANDLE last = 0xFFFFFFFF;
    *table = TableOf(handle);
    if (handle > last || *table == nullptr)
        return LOGGED(CKR_OBJECT_HANDLE_INVALID);
    const CK_RV rv = (*table)->SetObjectHandle(handle);
    return rv != CKR_OK ? rv : (*table)->CheckCurrentAccess();
}

CK_RV SlotState::SelectKey(CK_OBJECT_HANDLE handle, CObjectTable** table) {
    const CK_RV rv = SelectObject(handle, table);
    return rv == CKR_OBJECT_HANDLE_INVALID ? LOGGED(CKR_KEY_HANDLE_INVALID) : rv;
}
