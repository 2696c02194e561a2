/*
 * Answers for the state of one session and carries its PIN operations to the token module. The
 * login isn't the session's own: it lies in the SlotState that all sessions of the slot share, so
 * a login or logout here changes what the others report. Checks against that state come before the
 * module is called, and the state changes only after the module has agreed.
 */
#include "p11mux/slots/session.h"

#include "p11mux/base/token_function.h"

namespace {

// A null PIN means that the token is to ask for it by its own means, such as a PIN pad. The module
// is asked whether it can only in that case.
CK_RV CheckPin(const SlotState& slot, const CK_UTF8CHAR* pin) {
    if (pin != nullptr)
        return CKR_OK;
    CK_TOKEN_INFO info{};
    CK_BYTE extraName[kExtraNameSize] = {};
    const CK_RV rv = TOKEN_FUNCTION(slot.module, TOK_GetTokenInfo)(slot.slot, &info, extraName);
    if (rv != CKR_OK)
        return LOGGED(rv);
    const bool canAskForPin = (info.flags & CKF_PROTECTED_AUTHENTICATION_PATH) != 0;
    return LOGGED(canAskForPin ? CKR_OK : CKR_PIN_INCORRECT);
}

CK_RV CheckLogin(const SlotState& slot, unsigned char newLogin) {
    if (slot.login == newLogin)
        return LOGGED(CKR_USER_ALREADY_LOGGED_IN);
    if (slot.login != kNobodyLoggedIn)
        return LOGGED(CKR_USER_ANOTHER_ALREADY_LOGGED_IN);
    // PKCS#11 has no state for a security officer in a read-only session. CSlot::OpenSession keeps
    // the same rule from the other side.
    if (newLogin == kSecurityOfficerLoggedIn && slot.readOnlySessionCount != 0)
        return LOGGED(CKR_SESSION_READ_ONLY_EXISTS);
    return CKR_OK;
}

CK_STATE StateFor(unsigned char login, bool isReadWrite) {
    switch (login) {
    case kSecurityOfficerLoggedIn:
        return CKS_RW_SO_FUNCTIONS;
    case kUserLoggedIn:
        return isReadWrite ? CKS_RW_USER_FUNCTIONS : CKS_RO_USER_FUNCTIONS;
    default:
        return isReadWrite ? CKS_RW_PUBLIC_SESSION : CKS_RO_PUBLIC_SESSION;
    }
}

} // namespace

CSession::CSession(SlotState& slot, CK_SESSION_HANDLE handle, CK_FLAGS flags)
    : m_slot(slot), m_handle(handle), m_flags(flags), m_crypto(slot) {}

CSession::~CSession() {
    // CSlot ends a session before it drops this table, so the session's objects can still be found
    // by its handle.
    if (m_slot.sessionObjects != nullptr)
        m_slot.sessionObjects->CleanTable(m_handle);
}

CK_RV CSession::GetSessionInfo(CK_SESSION_INFO* info) {
    if (info == nullptr)
        return LOGGED(CKR_OK);
    info->flags = m_flags;
    info->state = StateFor(m_slot.login, IsReadWrite());
    // An error that the shared table has noted goes first; the module is asked only when there is
    // none.
    info->ulDeviceError = m_slot.shared != nullptr ? m_slot.shared->GetLastInternalCode() : 0;
    if (info->ulDeviceError != 0)
        return LOGGED(CKR_OK);
    // The rest of the answer is good without it.
    const CK_RV rv =
        TOKEN_FUNCTION(m_slot.module, TOK_GetDeviceError)(m_slot.slot, &info->ulDeviceError);
    if (LOGGED(rv) != CKR_OK)
        info->ulDeviceError = 0;
    return CKR_OK;
}

// ---- PINs ----

CK_RV CSession::Login(CK_USER_TYPE user, CK_UTF8CHAR* pin, CK_ULONG length) {
    if (user != CKU_USER && user != CKU_SO && user != CKU_CONTEXT_SPECIFIC)
        return LOGGED(CKR_USER_TYPE_INVALID);
    CK_RV rv = CheckPin(m_slot, pin);
    if (rv != CKR_OK)
        return rv;
    const unsigned char login = user == CKU_SO ? kSecurityOfficerLoggedIn : kUserLoggedIn;
    const bool isForOneOperation = user == CKU_CONTEXT_SPECIFIC;
    // A login for one operation comes while the user is logged in already, which CheckLogin would
    // refuse. It leaves the slot's login as it is.
    rv = isForOneOperation ? m_crypto.ReclaimModule() : CheckLogin(m_slot, login);
    if (rv != CKR_OK)
        return rv;
    rv = TOKEN_FUNCTION(m_slot.module, TOK_Login)(m_slot.slot, user, pin, length);
    if (rv == CKR_OK && !isForOneOperation)
        m_slot.SetLogin(login);
    return LOGGED(rv);
}

CK_RV CSession::Logout() {
    if (m_slot.login == kNobodyLoggedIn)
        return LOGGED(CKR_USER_NOT_LOGGED_IN);
    const CK_RV rv = TOKEN_FUNCTION(m_slot.module, TOK_Logout)(m_slot.slot);
    if (rv == CKR_OK)
        m_slot.SetLogin(kNobodyLoggedIn);
    return LOGGED(rv);
}

CK_RV CSession::InitPIN(CK_UTF8CHAR* pin, CK_ULONG length) {
    const CK_RV rv = CheckPin(m_slot, pin);
    if (rv != CKR_OK)
        return rv;
    if (!IsReadWrite() || m_slot.login != kSecurityOfficerLoggedIn)
        return LOGGED(CKR_USER_NOT_LOGGED_IN);
    return LOGGED(TOKEN_FUNCTION(m_slot.module, TOK_InitPIN)(m_slot.slot, pin, length));
}

CK_RV CSession::SetPIN(CK_UTF8CHAR* oldPin, CK_ULONG oldLength, CK_UTF8CHAR* newPin,
                       CK_ULONG newLength) {
    // Either PIN missing counts as both missing: the token must then be able to ask for them.
    const CK_RV rv = CheckPin(m_slot, oldPin != nullptr ? newPin : nullptr);
    if (rv != CKR_OK)
        return rv;
    if (!IsReadWrite())
        return LOGGED(CKR_SESSION_READ_ONLY);
    // With nobody logged in, it is the user's PIN that changes.
    const CK_USER_TYPE user = m_slot.login == kSecurityOfficerLoggedIn ? CKU_SO : CKU_USER;
    return LOGGED(TOKEN_FUNCTION(m_slot.module, TOK_SetPIN)(m_slot.slot, user, oldPin, oldLength,
                                                            newPin, newLength));
}
