/*
 * Answers questions about a slot, its token and its mechanisms by asking the token and putting the
 * answers into PKCS#11 structures. Token info is gathered within one card transaction. Its flags
 * come from the token's properties and from the PIN tries, for which the admin's cache decides
 * whether the card has to be asked. The mechanism list comes from the token, but key sizes and
 * flags of a mechanism come from a fixed table, so the two have to be kept in step.
 */
#include "TokenPKCS15/TokenGeneric/Classes/TokInfo.h"

#include "TokenModule/texts.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokenChecks.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <cstddef>
#include <string>

namespace {

struct MechanismInfo {
    CK_MECHANISM_TYPE type;
    CK_MECHANISM_INFO info;
};
constexpr CK_FLAGS kSigning = CKF_HW | CKF_SIGN;
// The two numbers are the smallest and largest key in bits. A mechanism that a token newly lists
// needs a row here as well, or GetMechanismInfo answers CKR_MECHANISM_INVALID for it.
constexpr MechanismInfo G_MECHANISMINFOS[] = {
    {CKM_RSA_PKCS, {1024, 2048, kSigning | CKF_DECRYPT | CKF_UNWRAP}},
    {CKM_MD5_RSA_PKCS, {1024, 2048, kSigning}},
    {CKM_SHA1_RSA_PKCS, {1024, 2048, kSigning}},
    {CKM_SHA256_RSA_PKCS, {1024, 2048, kSigning}},
    {CKM_RSA_PKCS_KEY_PAIR_GEN, {1024, 2048, CKF_HW | CKF_GENERATE_KEY_PAIR}},
};

constexpr std::size_t kApplicationNameLength = 16;
constexpr std::size_t kExtraNameLength = 48;

// Cut to the field, or with zeros behind it.
void Write(const std::string& text, CK_BYTE* field, std::size_t size) {
    // copy_n returns the end of what it wrote, and the zeros start there. In a field of 48 a text
    // of 32 characters gets 16 zeros; one of 48 or more fills the field and has no zero behind it.
    std::fill(std::copy_n(text.begin(), std::min(text.size(), size), field), field + size, 0);
}

} // namespace

CK_RV CTokInfo::GetSlotInfo(CTokInterface& token, CK_SLOT_INFO& info, CK_BYTE* applicationName) {
    std::string name;
    const CK_RV rv = token.GetSlotInfo(info, name);
    // The name is cut to 16 characters for a field of 17, so a zero ends it even at full length.
    // The caller's buffer must have room for all 17 bytes, and stays as it was on failure.
    if (rv == CKR_OK)
        Write(name.substr(0, kApplicationNameLength), applicationName, kApplicationNameLength + 1);
    return TOK_RESULT(rv);
}

CK_RV CTokInfo::GetTokenInfo(CTokInterface& token, CK_TOKEN_INFO& info, CK_BYTE* extraName) {
    const CTokTransaction transaction(token);
    const CK_RV rv = CheckPresence(token);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    // Both failures come before the first write to info and extraName, so the caller's structures
    // are untouched by them.
    if (!token.IsSessionOpen() || token.GetTokenInfo() != CKR_OK)
        return TOK_RESULT(CKR_DEVICE_ERROR);
    FillText(info.label, token.getLabel());
    FillText(info.manufacturerID, token.getManufacturerID());
    FillText(info.model, token.getModel());
    FillText(info.serialNumber, token.getSerialNumber());
    Write(token.getAID().ToString(), extraName, kExtraNameLength);
    info.flags = FlagsOf(token);
    token.getFirmware(info.firmwareVersion);
    token.getHardwareOS(info.hardwareVersion);
    token.getPinRange(info.ulMinPinLen, info.ulMaxPinLen);
    token.GetFreePrivateSpace(info.ulFreePrivateMemory);
    token.GetFreePublicSpace(info.ulFreePublicMemory);
    token.GetTotalPrivateSpace(info.ulTotalPrivateMemory);
    token.GetTotalPublicSpace(info.ulTotalPublicMemory);
    return TOK_RESULT(CKR_OK);
}

// kUnknownTries for a PIN that the card doesn't have, too.
CK_ULONG CTokInfo::TriesOf(CTokInterface& token, CK_USER_TYPE user) {
    const unsigned char pinRef = token.GetPinID(user);
    CK_ULONG tries = kUnknownTries;
    if (!IsPinReference(pinRef))
        return tries;
    // The card is spared only if the PIN is logged in, the cache has an entry for it and that
    // entry has no number of tries. A cached number, say 2, leads to GetPinTryLeft all the same.
    const auto known = m_admin.pinCache().Get(token.identity(), pinRef);
    // Cards don't tell them of a PIN that was right, however often they are asked.
    if (!token.getIsLoggedElement(user) || !known || known->triesLeft != kUnknownTries)
        m_admin.GetPinTryLeft(token, pinRef, tries);
    return tries;
}

CK_FLAGS CTokInfo::FlagsOf(CTokInterface& token) {
    CK_FLAGS flags = CKF_TOKEN_INITIALIZED;
    const auto add = [&](bool condition, CK_FLAGS flag) { flags |= condition ? flag : 0; };
    const bool isLoginRequired = token.getIsLoginRequired();
    add(isLoginRequired, CKF_LOGIN_REQUIRED);
    add(token.getIsWriteProtected(), CKF_WRITE_PROTECTED);
    add(token.getIsPRNG(), CKF_RNG);

    // The user's PIN on the reader, or his finger.
    CK_SECURE_PIN_INFO entry{};
    add(token.GetSecurePinInfo(entry) && (entry.userLogin != 0 || entry.finger != 0),
        CKF_PROTECTED_AUTHENTICATION_PATH);

    // One that must be changed is there: programs with NSS couldn't change it else.
    unsigned char mustBeChanged = 0;
    const bool hasUserPin = IsPinReference(token.GetPinID(CKU_USER));
    add(hasUserPin, CKF_USER_PIN_INITIALIZED);
    // The order of the conditions keeps a token without a user PIN, or without need of a login,
    // from being asked for the flag.
    add(hasUserPin && isLoginRequired && token.GetFirstPinFlag(mustBeChanged) == CKR_OK &&
            mustBeChanged != 0,
        CKF_USER_PIN_TO_BE_CHANGED);
    if (isLoginRequired) {
        const CK_ULONG tries = TriesOf(token, CKU_USER);
        add(tries == 1, CKF_USER_PIN_FINAL_TRY);
        // One try left gives the final-try flag alone, even with blocked fingers. With 3 tries and
        // blocked fingers the PIN counts as locked, as it does with 0 tries.
        add(tries == 0 || (tries != 1 && token.remembered().areFingersBlocked),
            CKF_USER_PIN_LOCKED);
    }
    // Asked for whether or not the token requires a login, unlike the tries of the user's PIN.
    const CK_ULONG tries = TriesOf(token, CKU_SO);
    add(tries == 1, CKF_SO_PIN_FINAL_TRY);
    add(tries == 0, CKF_SO_PIN_LOCKED);
    return flags;
}

CK_RV CTokInfo::GetMechanismList(CTokInterface& token, CK_MECHANISM_TYPE* list, CK_ULONG& count) {
    if (const CK_RV rv = CheckPresence(token); rv != CKR_OK)
        return TOK_RESULT(rv);
    std::vector<CK_MECHANISM_TYPE> mechanisms;
    if (token.GetMechanismList(mechanisms) != CKR_OK) {
        TOK_ERROR("Unable to retrieve list of mechanism in CTokInterface", CKR_FUNCTION_FAILED);
        return TOK_RESULT(CKR_FUNCTION_FAILED);
    }
    // count comes in as the room in the list and goes out as the number of mechanisms, also on
    // failure. With room for 3 and 5 mechanisms it becomes 5, and nothing is copied. Without a
    // list only the number is given.
    const CK_ULONG room = count;
    count = mechanisms.size();
    if (list != nullptr && room < count)
        return TOK_RESULT(CKR_BUFFER_TOO_SMALL);
    if (list != nullptr)
        std::copy(mechanisms.begin(), mechanisms.end(), list);
    return TOK_RESULT(CKR_OK);
}

CK_RV CTokInfo::GetMechanismInfo(CTokInterface& token, CK_MECHANISM_TYPE type,
                                 CK_MECHANISM_INFO& info) {
    if (const CK_RV rv = CheckPresence(token); rv != CKR_OK)
        return TOK_RESULT(rv);
    for (const MechanismInfo& known : G_MECHANISMINFOS) {
        if (known.type == type) {
            info = known.info;
            return TOK_RESULT(CKR_OK);
        }
    }
    return TOK_RESULT(CKR_MECHANISM_INVALID);
}
