// The names and meanings of PKCS#11 values.
#pragma once

#include <p11-kit/pkcs11.h>

// A constant and its name, as the tables list them.
#define NAME(constant) constant, #constant

namespace trace {

struct Name {
    CK_ULONG value;
    const char* name;
};

// How the value of an attribute is shown.
enum class Kind { ObjectClass, KeyType, CertificateType, Date, Boolean, Text, Number, Bytes };

struct Attribute {
    CK_ATTRIBUTE_TYPE type;
    const char* name;
    Kind kind;
};

// Null for a value without a name.
const Attribute* FindAttribute(CK_ATTRIBUTE_TYPE type);
const char* MechanismName(CK_MECHANISM_TYPE type);
const char* ObjectClassName(CK_OBJECT_CLASS objectClass);
const char* KeyTypeName(CK_KEY_TYPE type);

} // namespace trace
