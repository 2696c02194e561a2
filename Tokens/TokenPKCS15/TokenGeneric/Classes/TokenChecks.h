// What most calls ask of a token before they use it.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/tokinterface.h"

// CKR_TOKEN_NOT_PRESENT and CKR_TOKEN_NOT_RECOGNIZED.
inline CK_RV CheckPresence(CTokInterface& token) {
    if (!token.IsSlotPresent())
        return CKR_TOKEN_NOT_PRESENT;
    return token.getIsTokenRecognized() ? CKR_OK : CKR_TOKEN_NOT_RECOGNIZED;
}

// The same, also for a card of another kind.
inline CK_RV CheckCard(CTokInterface& token) {
    const CK_RV rv = CheckPresence(token);
    return rv == CKR_OK && !token.IsATRValid() ? CKR_TOKEN_NOT_RECOGNIZED : rv;
}

// Repairs the session with the card if that is needed.
inline CK_RV RepairSession(CTokInterface& token) {
    return token.IsSessionBroken() ? token.RestoreSession() : CKR_OK;
}

inline bool IsPinReference(unsigned char reference) {
    return reference != 0 && reference != 0xFF;
}

// Whether this program's user may have the object. The card can't tell: it still knows the PIN of
// one who has logged out, or logged in with another program.
inline CK_RV CheckUser(CTokInterface& token, const CTokObject& object) {
    const bool needsLogin = object.getIsPrivate() && IsPinReference(token.GetPinID(CKU_USER));
    return needsLogin && !token.getIsLoggedElement(CKU_USER) ? CKR_USER_NOT_LOGGED_IN : CKR_OK;
}
