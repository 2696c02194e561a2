// Attributes with values of their own, for templates that outlive the caller's.
#pragma once

#include "CryptoTools/SecretBytes.h"

#include <p11-kit/pkcs11.h>

#include <vector>

// Values are wiped at the end. Running out of memory throws.
class AttributeTemplate {
public:
    AttributeTemplate() = default;
    AttributeTemplate(const CK_ATTRIBUTE* attributes, CK_ULONG count);
    AttributeTemplate(AttributeTemplate&&) = default;
    AttributeTemplate& operator=(AttributeTemplate&&) = default;

    // Copies the value; without one the attribute is there with length 0.
    void Add(CK_ATTRIBUTE_TYPE type, const void* value, CK_ULONG length);

    // Adds an attribute of that length for somebody to fill in through Data.
    void AddBuffer(CK_ATTRIBUTE_TYPE type, CK_ULONG length);

    // After Data was filled in: removes the attributes whose length says that they have no value,
    // or that it doesn't fit the buffer.
    void RemoveMissing();

    bool Has(CK_ATTRIBUTE_TYPE type) const;

    CK_ATTRIBUTE* Data() { return m_attributes.data(); }
    const CK_ATTRIBUTE* Data() const { return m_attributes.data(); }
    CK_ULONG Count() const { return m_attributes.size(); }

private:
    std::vector<CK_ATTRIBUTE> m_attributes;
    std::vector<crypto::SecretVector> m_values; // one for each attribute
};
