/*
 * Reads attributes of the table's current object, so the key must have been selected before.
 * Failures come out as CKR_KEY_HANDLE_INVALID for an object that is gone and as
 * CKR_FUNCTION_FAILED otherwise.
 */
#include "p11mux/crypto/key_attributes.h"

#include "p11mux/base/step_log.h"

#include <algorithm>

CK_RV ReadAttribute(CObjectTable& table, CK_ATTRIBUTE_TYPE type, crypto::SecretVector* value) {
    value->clear();
    CK_ATTRIBUTE attribute{type, nullptr, 0};
    CK_RV rv = table.GetObjectAttributes(&attribute, 1, CP11Object::kInternalRead);
    // An absent attribute is no failure: the value stays empty, and the caller decides what that
    // means.
    if (rv == CKR_ATTRIBUTE_TYPE_INVALID)
        return CKR_OK;
    // The first call, with a null pValue, only learned the length.
    if (rv == CKR_OK && attribute.ulValueLen != 0) {
        value->resize(attribute.ulValueLen);
        attribute.pValue = value->data();
        rv = table.GetObjectAttributes(&attribute, 1, CP11Object::kInternalRead);
    }
    if (rv == CKR_OBJECT_HANDLE_INVALID)
        return LOGGED(CKR_KEY_HANDLE_INVALID);
    return rv == CKR_OK ? CKR_OK : LOGGED(CKR_FUNCTION_FAILED);
}

CK_RV ReadModulus(CObjectTable& table, crypto::SecretVector* modulus) {
    const CK_RV rv = ReadAttribute(table, CKA_MODULUS, modulus);
    // The bytes 00 00 C1 05 become C1 05, so size() is the true length.
    modulus->erase(modulus->begin(), std::find_if(modulus->begin(), modulus->end(),
                                                  [](CK_BYTE byte) { return byte != 0; }));
    return rv;
}

bool MayLeaveToken(CObjectTable& table) {
    std::optional<CK_BBOOL> isExtractable, isSensitive;
    ReadAttribute(table, CKA_EXTRACTABLE, &isExtractable);
    ReadAttribute(table, CKA_SENSITIVE, &isSensitive);
    // Both must agree: an extractable key that is sensitive stays in the token.
    return isExtractable.value_or(CK_TRUE) != CK_FALSE &&
           isSensitive.value_or(CK_FALSE) == CK_FALSE;
}
