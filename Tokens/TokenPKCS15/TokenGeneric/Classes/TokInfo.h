// What slots and tokens say of themselves.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/TokAdmin.h"

// All calls come under the module's lock, and answer as the TOK_ functions of the same names do.
// They may throw what the card unit throws.
class CTokInfo {
public:
    // It knows the PINs, and outlives this one.
    explicit CTokInfo(CTokAdmin& admin) : m_admin(admin) {}

    CK_RV GetSlotInfo(CTokInterface& token, CK_SLOT_INFO& info, CK_BYTE* applicationName);
    CK_RV GetTokenInfo(CTokInterface& token, CK_TOKEN_INFO& info, CK_BYTE* extraName);
    CK_RV GetMechanismList(CTokInterface& token, CK_MECHANISM_TYPE* list, CK_ULONG& count);
    CK_RV GetMechanismInfo(CTokInterface& token, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO& info);

private:
    CK_FLAGS FlagsOf(CTokInterface& token);
    CK_ULONG TriesOf(CTokInterface& token, CK_USER_TYPE user);

    CTokAdmin& m_admin;
};
