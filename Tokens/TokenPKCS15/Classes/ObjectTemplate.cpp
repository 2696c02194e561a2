/*
 * Finds attributes in a program's template and gives their values as bytes, flags or numbers;
 * where one is missing the caller's default counts, and a flag or number of the wrong length is
 * refused through Accept.
 */
#include "TokenPKCS15/Classes/ObjectTemplate.h"

#include <algorithm>
#include <cstring>

using VC::ByteVectorBase;

const CObjAttribute* ObjectTemplate::Find(CK_ATTRIBUTE_TYPE type) const {
    // The first one counts when a type is given twice.
    const auto found = std::find_if(begin(), end(), [&](const CObjAttribute& attribute) {
        return attribute.getType() == type;
    });
    return found != end() ? &*found : nullptr;
}

ByteVectorBase ObjectTemplate::Bytes(CK_ATTRIBUTE_TYPE type) const {
    const CObjAttribute* const attribute = Find(type);
    return attribute != nullptr ? ByteVectorBase(attribute->getValue()) : ByteVectorBase();
}

bool ObjectTemplate::Flag(CK_ATTRIBUTE_TYPE type, bool otherwise) const {
    if (!Has(type))
        return otherwise;
    const ByteVectorBase value = Bytes(type);
    Accept(value.size() == sizeof(CK_BBOOL), CKR_ATTRIBUTE_VALUE_INVALID);
    return value[0] != CK_FALSE;
}

CK_ULONG ObjectTemplate::Number(CK_ATTRIBUTE_TYPE type, CK_ULONG otherwise) const {
    if (!Has(type))
        return otherwise;
    const ByteVectorBase value = Bytes(type);
    CK_ULONG number = 0;
    Accept(value.size() == sizeof number, CKR_ATTRIBUTE_VALUE_INVALID);
    // Copied, because the bytes needn't be aligned for a CK_ULONG.
    std::memcpy(&number, value.begin(), sizeof number);
    return number;
}

std::string TextOf(const ByteVectorBase& value) {
    // Without a zero the whole value is taken.
    return {value.begin(), std::find(value.begin(), value.begin() + value.size(), 0)};
}
