// The failure of a system or PC/SC call.
#pragma once

#include <stdexcept>
#include <string>

class os_error : public std::runtime_error {
public:
    explicit os_error(unsigned long code) : std::runtime_error(as_string(code)), m_code(code) {}

    unsigned long code() const { return m_code; }
    static std::string as_string(unsigned long code); // "Operating system error: 8010001D"

private:
    unsigned long m_code;
};
