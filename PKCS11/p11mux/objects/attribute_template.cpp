/*
 * Keeps copies of attributes in two parallel vectors, where the CK_ATTRIBUTE at an index points
 * into the value at the same index, so both must grow and shrink together.
 */
#include "p11mux/objects/attribute_template.h"

#include <algorithm>

AttributeTemplate::AttributeTemplate(const CK_ATTRIBUTE* attributes, CK_ULONG count) {
    for (CK_ULONG i = 0; i < count; ++i)
        Add(attributes[i].type, attributes[i].pValue, attributes[i].ulValueLen);
}

void AttributeTemplate::Add(CK_ATTRIBUTE_TYPE type, const void* value, CK_ULONG length) {
    // A null value gets an empty buffer whatever its length says, and the copy below, which goes
    // by the buffer's size, reads nothing.
    AddBuffer(type, value == nullptr ? 0 : length);
    std::copy_n(static_cast<const unsigned char*>(value), m_values.back().size(),
                m_values.back().begin());
}

void AttributeTemplate::AddBuffer(CK_ATTRIBUTE_TYPE type, CK_ULONG length) {
    crypto::SecretVector value(length);
    // The value is stored before its address is taken. When m_values grows, the older pointers
    // hold because a moved vector keeps its memory.
    m_values.push_back(std::move(value));
    m_attributes.push_back({type, length == 0 ? nullptr : m_values.back().data(), length});
}

void AttributeTemplate::RemoveMissing() {
    // Goes backwards, so that erasing doesn't shift the entries still to be looked at. A 16-byte
    // buffer whose length came back as 32 is dropped, as is CK_UNAVAILABLE_INFORMATION, the
    // largest CK_ULONG.
    for (std::size_t i = m_values.size(); i-- > 0;) {
        if (m_attributes[i].ulValueLen <= m_values[i].size())
            continue;
        m_attributes.erase(m_attributes.begin() + static_cast<std::ptrdiff_t>(i));
        m_values.erase(m_values.begin() + static_cast<std::ptrdiff_t>(i));
    }
}

bool AttributeTemplate::Has(CK_ATTRIBUTE_TYPE type) const {
    return std::any_of(m_attributes.begin(), m_attributes.end(),
                       [&](const CK_ATTRIBUTE& attribute) { return attribute.type == type; });
}
