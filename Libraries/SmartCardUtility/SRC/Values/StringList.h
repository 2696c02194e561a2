// A list of names, as readers and card types are passed around.
#pragma once

#include <initializer_list>
#include <string>
#include <vector>

namespace SCU {

class StringList {
public:
    StringList() = default;
    StringList(std::initializer_list<std::string> strings) : m_strings(strings) {}

    void AddString(const std::string& text) { m_strings.push_back(text); }
    void Clear() { m_strings.clear(); }

    int GetCount() const { return static_cast<int>(m_strings.size()); }
    // Throws VC::CardFrameworkException "Index out of bound.".
    const std::string& GetString(int index) const;
    bool ContainsString(const std::string& text) const;

    std::vector<std::string>::const_iterator begin() const { return m_strings.begin(); }
    std::vector<std::string>::const_iterator end() const { return m_strings.end(); }
    bool operator==(const StringList& other) const { return m_strings == other.m_strings; }

    // The form of PC/SC: a NUL after every entry, and one more at the end.
    std::string ToMultiString() const;
    // Adds the entries of such a text, which ends at the first empty entry or with the text.
    void AddMultiString(const std::string& text);
    void AddMultiString(const char*) = delete; // would lose all but the first

private:
    std::vector<std::string> m_strings;
};

} // namespace SCU
