// A PKCS#11 attribute with a value of its own, and values that programs pass in.
#pragma once

#include "CoreLib/ByteVector.h"
#include "IAS/SRC/Values/Date.h"
#include "TokenModule/extensions.h"

#include <p11-kit/pkcs11.h>

#include <string>
#include <vector>

namespace TokenIAS {

// Numbers and flags lie in it as they do in a CK_ATTRIBUTE, dates as 8 digits.
class CAttribute {
public:
    explicit CAttribute(CK_ATTRIBUTE_TYPE type) : m_type(type) {}

    CK_ATTRIBUTE_TYPE type() const { return m_type; }
    CK_ULONG length() const { return static_cast<CK_ULONG>(m_value.size()); }

    // Fills in the type, the length and, unless pValue is null, the value. Throws
    // CKR_BUFFER_TOO_SMALL, with a length of CK_UNAVAILABLE_INFORMATION.
    void getAttribute(CK_ATTRIBUTE& out) const;

    // With a pointer to this object's value, for those who only read it.
    CK_ATTRIBUTE Pointer() const {
        return {m_type, const_cast<unsigned char*>(m_value.begin()), length()};
    }

    bool asBool() const; // a value of another length throws CKR_FUNCTION_FAILED
    const VC::ByteVector& asBytes() const { return m_value; }

    void setVoid() { m_value.clear(); }
    void setBool(bool value);
    void setULong(CK_ULONG value);
    void setString(const std::string& value);
    void setBytes(const VC::ByteVector& value) { m_value = value; }
    void setDate(const IAS::Date& value); // a year of 0 is no date

private:
    CK_ATTRIBUTE_TYPE m_type;
    VC::ByteVector m_value;
};

// The attributes that a program passes in, for a range-based loop. They must outlive it.
class Template {
public:
    Template(const CK_ATTRIBUTE* attributes, CK_ULONG count)
        : m_begin(attributes), m_end(attributes != nullptr ? attributes + count : nullptr) {}

    const CK_ATTRIBUTE* begin() const { return m_begin; }
    const CK_ATTRIBUTE* end() const { return m_end; }

    // The first one of that type; throws `missing` when there is none.
    const CK_ATTRIBUTE& find(CK_ATTRIBUTE_TYPE type, CK_RV missing) const;

private:
    const CK_ATTRIBUTE* m_begin;
    const CK_ATTRIBUTE* m_end;
};

// A copy of bytes that a program passes in; a null pointer means none. Throws `otherwise` when
// there are more than `longest`.
constexpr CK_ULONG kLongestInput = 0x7FFFFFFF; // which a byte string can hold
VC::ByteVector Input(const void* data, CK_ULONG length, CK_ULONG longest, CK_RV otherwise);

// The value of such an attribute. Throw CKR_ATTRIBUTE_VALUE_INVALID for a flag or number of another
// length and for a date that can't be, and CKR_FUNCTION_FAILED for a date of another length. A null
// value is an empty one.
bool AsBool(const CK_ATTRIBUTE& attribute);
CK_ULONG AsULong(const CK_ATTRIBUTE& attribute);
std::string AsString(const CK_ATTRIBUTE& attribute);
VC::ByteVector AsBytes(const CK_ATTRIBUTE& attribute);
IAS::Date AsDate(const CK_ATTRIBUTE& attribute);

} // namespace TokenIAS
