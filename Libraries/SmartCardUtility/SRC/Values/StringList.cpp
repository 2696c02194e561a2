#include "SmartCardUtility/SRC/Values/StringList.h"

#include "CoreLib/CardFrameworkException.h"

#include <algorithm>

namespace SCU {

const std::string& StringList::GetString(int index) const {
    if (index < 0 || index >= GetCount())
        throw VC::CardFrameworkException("Index out of bound.");
    return m_strings[static_cast<std::size_t>(index)];
}

bool StringList::ContainsString(const std::string& text) const {
    return std::find(begin(), end(), text) != end();
}

std::string StringList::ToMultiString() const {
    std::string text;
    for (const std::string& entry : m_strings)
        text.append(entry).push_back('\0');
    text.push_back('\0');
    return text;
}

void StringList::AddMultiString(const std::string& text) {
    std::size_t start = 0;
    while (start < text.size() && text[start] != '\0') {
        const std::size_t end = std::min(text.find('\0', start), text.size());
        AddString(text.substr(start, end - start));
        start = end + 1;
    }
}

} // namespace SCU
