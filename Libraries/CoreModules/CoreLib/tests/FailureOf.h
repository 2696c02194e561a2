// The text with which a call fails.
#pragma once

#include <string>

#include "CoreLib/CardFrameworkException.h"

namespace test {

// Empty when no CardFrameworkException comes.
template <typename Call>
std::string FailureOf(const Call& call) {
    try {
        call();
    } catch (const VC::CardFrameworkException& e) {
        return e.GetDebugMessage();
    }
    return "";
}

} // namespace test
