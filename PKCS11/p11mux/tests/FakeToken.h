// A token module in the test program itself: a card with objects, and a record of what was asked.
#pragma once

#include "TokenModule/token_module.h"

#include <map>
#include <set>
#include <string>
#include <vector>

namespace test {

struct FakeToken {
    using Value = std::string;
    using Object = std::map<CK_ATTRIBUTE_TYPE, Value>;

    std::map<CK_OBJECT_HANDLE, Object> objects;
    std::set<CK_OBJECT_HANDLE> handedOut;
    std::set<CK_ATTRIBUTE_TYPE> large;    // listed without length, read only on their own
    std::map<std::string, CK_RV> answers; // what a function answers instead of doing its work
    std::vector<std::string> calls;

    CK_OBJECT_HANDLE Add(Object object);

    // The one of this process; Module() is its library handle.
    static FakeToken& Instance();
    static void* Module();
};

} // namespace test
