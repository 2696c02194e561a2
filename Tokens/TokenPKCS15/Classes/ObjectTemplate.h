// What a program says of an object that it creates or changes.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/tokobject.h"

#include <string>

// Thrown where such a template can't be: the answer for the program.
struct RefusedTemplate {
    CK_RV rv;
};
inline void Accept(bool condition, CK_RV otherwise) {
    if (!condition)
        throw RefusedTemplate{otherwise};
}

// A view of the attributes, which outlive it.
class ObjectTemplate {
public:
    explicit ObjectTemplate(const AttributeList& attributes) : m_attributes(attributes) {}

    AttributeList::const_iterator begin() const { return m_attributes.begin(); }
    AttributeList::const_iterator end() const { return m_attributes.end(); }

    bool Has(CK_ATTRIBUTE_TYPE type) const { return Find(type) != nullptr; }
    // Empty when it isn't there.
    VC::ByteVectorBase Bytes(CK_ATTRIBUTE_TYPE type) const;
    // Refuse a value of another length.
    bool Flag(CK_ATTRIBUTE_TYPE type, bool otherwise) const;
    CK_ULONG Number(CK_ATTRIBUTE_TYPE type, CK_ULONG otherwise) const;

private:
    const CObjAttribute* Find(CK_ATTRIBUTE_TYPE type) const;

    const AttributeList& m_attributes;
};

// Up to its first zero.
std::string TextOf(const VC::ByteVectorBase& value);
