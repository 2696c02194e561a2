// The elements of a directory file, so that writing its list again keeps what the list doesn't hold
// and the form of what is unchanged.
#pragma once

#include "CoreLib/ByteVector.h"

#include <vector>

namespace IAS {

// A plain value; throws nothing.
class CElementList {
public:
    // The next element as it was read, and the bytes that its entry in the list is written as; no
    // bytes when it has none.
    void Add(const VC::ByteVector& source, const VC::ByteVector& entry = VC::ByteVector()) {
        m_elements.push_back({source, entry});
    }
    // The file's content for the list as it is now, given as the bytes of its entries.
    VC::ByteVector With(const std::vector<VC::ByteVector>& entries) const;

private:
    struct Element {
        VC::ByteVector source;
        VC::ByteVector entry;
    };

    std::vector<Element> m_elements;
};

} // namespace IAS
