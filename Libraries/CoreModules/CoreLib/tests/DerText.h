// DER as hexadecimal text, for tables of cases.
#pragma once

#include <string>
#include <type_traits>

#include "CoreLib/DerOctet.h"
#include "CoreLib/tests/FailureOf.h"
#include "TestSupport.h"

namespace test {

inline VC::ByteVectorBase View(const Bytes& bytes) {
    return {bytes.data(), static_cast<int>(bytes.size())};
}

inline VC::ByteVector Hex(const std::string& text) {
    return View(FromHex(text));
}

inline VC::CDerOctet Der(const std::string& hex) {
    return VC::CDerOctet(Hex(hex));
}

inline std::string Text(const VC::ByteVectorBase& bytes) {
    return ToHex(bytes.begin(), static_cast<std::size_t>(bytes.size()));
}

inline std::string Text(const VC::CDerOctet& element) {
    return Text(element.Octet());
}

// What the function returns as text, or the text of its exception.
template <typename Function>
std::string Outcome(Function function) {
    std::string result = "done";
    const std::string failure = FailureOf([&] {
        if constexpr (std::is_void_v<decltype(function())>)
            function();
        else
            result = function();
    });
    return failure.empty() ? result : failure;
}

} // namespace test
