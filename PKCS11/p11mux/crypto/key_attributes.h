// Reads the current key of an object table for the library's own use.
#pragma once

#include "p11mux/objects/objects.h"
#include "p11mux/objects/objtable.h"

#include <optional>

// The functions answer CKR_FUNCTION_FAILED when the key can't be read. An attribute that it doesn't
// have is no failure.

// The value of an attribute, a secret key's own too; empty without one. CKR_KEY_HANDLE_INVALID when
// the card turns out not to have the key any more.
CK_RV ReadAttribute(CObjectTable& table, CK_ATTRIBUTE_TYPE type, crypto::SecretVector* value);

// A number or a boolean; nothing without one.
template <typename T>
CK_RV ReadAttribute(CObjectTable& table, CK_ATTRIBUTE_TYPE type, std::optional<T>* value) {
    T number{};
    CK_ATTRIBUTE attribute{type, &number, sizeof number};
    const CK_RV rv = table.GetObjectAttributes(&attribute, 1, 0);
    value->reset();
    if (rv == CKR_OK && attribute.ulValueLen == sizeof number)
        *value = number;
    return rv == CKR_OK || rv == CKR_ATTRIBUTE_TYPE_INVALID ? CKR_OK : CKR_FUNCTION_FAILED;
}

// The same for CKA_MODULUS, without leading zeros, which some cards add.
CK_RV ReadModulus(CObjectTable& table, crypto::SecretVector* modulus);

// Whether a token's secret key may be used outside of it.
bool MayLeaveToken(CObjectTable& table);
