#include "TokenIASVL/SRC/Objects/Attribute.h"

#include "CoreLib/ByteVectorUtils.h"
#include "TokenIASVL/SRC/Errors/CkException.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace TokenIAS {

namespace {

template <typename Number>
Number ReadNumber(const CK_ATTRIBUTE& attribute) {
    Number number;
    Check(attribute.pValue != nullptr && attribute.ulValueLen == sizeof number,
          CKR_ATTRIBUTE_VALUE_INVALID);
    std::memcpy(&number, attribute.pValue, sizeof number);
    return number;
}

int ReadPart(const std::string& digits, int lowest, int highest) {
    int number = 0;
    Check(std::sscanf(digits.c_str(), "%d", &number) == 1 && number >= lowest && number <= highest,
          CKR_ATTRIBUTE_VALUE_INVALID);
    return number;
}

} // namespace

void CAttribute::getAttribute(CK_ATTRIBUTE& out) const {
    if (out.pValue != nullptr) {
        if (out.ulValueLen < length()) {
            out.ulValueLen = CK_UNAVAILABLE_INFORMATION;
            throw CkException(CKR_BUFFER_TOO_SMALL);
        }
        std::copy(m_value.begin(), m_value.end(), static_cast<unsigned char*>(out.pValue));
    }
    out.ulValueLen = length();
    out.type = m_type;
}

bool CAttribute::asBool() const {
    Check(length() == sizeof(CK_BBOOL), CKR_FUNCTION_FAILED);
    return m_value[0] != CK_FALSE;
}

void CAttribute::setBool(bool value) {
    m_value = VC::ByteVector(static_cast<unsigned char>(value ? CK_TRUE : CK_FALSE), 1);
}

void CAttribute::setULong(CK_ULONG value) {
    m_value = VC::ByteVector(reinterpret_cast<const unsigned char*>(&value), sizeof value);
}

void CAttribute::setString(const std::string& value) {
    m_value = VC::AsByteVector(value);
}

void CAttribute::setDate(const IAS::Date& value) {
    setVoid();
    if (value.year != 0)
        setString(value.toBER().substr(0, sizeof(CK_DATE)));
}

const CK_ATTRIBUTE& Template::find(CK_ATTRIBUTE_TYPE type, CK_RV missing) const {
    const CK_ATTRIBUTE* const found = std::find_if(
        begin(), end(), [&](const CK_ATTRIBUTE& attribute) { return attribute.type == type; });
    Check(found != end(), missing);
    return *found;
}

VC::ByteVector Input(const void* data, CK_ULONG length, CK_ULONG longest, CK_RV otherwise) {
    if (data == nullptr || length == 0)
        return VC::ByteVector();
    Check(length <= longest, otherwise);
    return {static_cast<const unsigned char*>(data), static_cast<long>(length), 0};
}

bool AsBool(const CK_ATTRIBUTE& attribute) {
    return ReadNumber<CK_BBOOL>(attribute) != CK_FALSE;
}

CK_ULONG AsULong(const CK_ATTRIBUTE& attribute) {
    return ReadNumber<CK_ULONG>(attribute);
}

std::string AsString(const CK_ATTRIBUTE& attribute) {
    return VC::AsString(AsBytes(attribute));
}

VC::ByteVector AsBytes(const CK_ATTRIBUTE& attribute) {
    return Input(attribute.pValue, attribute.ulValueLen, kLongestInput,
                 CKR_ATTRIBUTE_VALUE_INVALID);
}

IAS::Date AsDate(const CK_ATTRIBUTE& attribute) {
    const std::string digits = AsString(attribute);
    IAS::Date date;
    if (digits.empty())
        return date;
    Check(digits.size() == sizeof(CK_DATE), CKR_FUNCTION_FAILED);
    date.year = ReadPart(digits.substr(0, 4), 1900, 9999);
    date.month = static_cast<unsigned char>(ReadPart(digits.substr(4, 2), 1, 12));
    date.day = static_cast<unsigned char>(ReadPart(digits.substr(6, 2), 1, 31));
    return date;
}

} // namespace TokenIAS
