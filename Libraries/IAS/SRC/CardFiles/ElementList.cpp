#include "IAS/SRC/CardFiles/ElementList.h"

#include <algorithm>

namespace IAS {

using VC::ByteVector;

ByteVector CElementList::With(const std::vector<ByteVector>& entries) const {
    ByteVector content;
    auto next = m_elements.begin();
    const auto keepUpTo = [&](auto end) {
        for (; next != end; ++next) {
            if (next->entry.empty())
                content += next->source;
        }
    };
    for (const ByteVector& entry : entries) {
        const auto isSame = [&](const Element& element) { return element.entry == entry; };
        const auto same = std::find_if(next, m_elements.end(), isSame);
        if (same != m_elements.end()) {
            keepUpTo(same);
            content += same->source;
            ++next;
            continue;
        }
        const auto moved = std::find_if(m_elements.begin(), next, isSame);
        content += moved != next ? moved->source : entry;
    }
    keepUpTo(m_elements.end());
    return content;
}

} // namespace IAS
