// Values as text and back. A structure names its members once for both ways:
//
//     template <typename Archive> void Exchange(Archive& archive) { archive(name, size); }
#pragma once

#include <iomanip>
#include <locale>
#include <map>
#include <sstream>
#include <string>
#include <type_traits>
#include <vector>

namespace testtoken {

class TextWriter {
public:
    // The host program may have set a locale that writes numbers its own way.
    TextWriter() { m_text.imbue(std::locale::classic()); }

    template <typename... Values>
    void operator()(Values&... values) {
        (Put(values), ...);
    }

    std::string Text() const { return m_text.str(); }

private:
    template <typename T>
    void Put(T& value) {
        if constexpr (std::is_arithmetic_v<T>)
            m_text << value << '\n';
        else
            value.Exchange(*this);
    }

    template <typename T>
    void Put(std::vector<T>& list) {
        m_text << list.size() << '\n';
        for (T& value : list)
            Put(value);
    }

    template <typename Key, typename T>
    void Put(std::map<Key, T>& map) {
        m_text << map.size() << '\n';
        for (auto& [key, value] : map) {
            Key copy = key;
            Put(copy);
            Put(value);
        }
    }

    void Put(std::string& text) { m_text << std::quoted(text) << '\n'; }

    std::ostringstream m_text;
};

// Throws std::ios_base::failure for a text that ends early.
class TextReader {
public:
    explicit TextReader(const std::string& text) : m_text(text) {
        m_text.imbue(std::locale::classic());
        m_text.exceptions(std::ios::failbit | std::ios::badbit);
    }

    template <typename... Values>
    void operator()(Values&... values) {
        (Get(values), ...);
    }

private:
    void Get(std::string& text) { m_text >> std::quoted(text); }

    template <typename T>
    void Get(std::vector<T>& list) {
        std::size_t count = 0;
        Get(count);
        list.resize(count);
        for (T& value : list)
            Get(value);
    }

    template <typename Key, typename T>
    void Get(std::map<Key, T>& map) {
        std::size_t count = 0;
        for (Get(count); count > 0; --count) {
            Key key{};
            Get(key);
            Get(map[key]);
        }
    }

    template <typename T>
    void Get(T& value) {
        if constexpr (std::is_arithmetic_v<T>)
            m_text >> value;
        else
            value.Exchange(*this);
    }

    std::istringstream m_text;
};

// The text of a new file is empty and gives a new value.
template <typename T>
T FromText(const std::string& text) {
    T value;
    if (!text.empty())
        TextReader{text}(value);
    return value;
}

template <typename T>
std::string ToText(T& value) {
    TextWriter writer;
    writer(value);
    return writer.Text();
}

} // namespace testtoken
