// A token module in the test program itself: a card with objects, and a record of what was asked.
#pragma once

#include "TokenModule/token_module.h"

#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace test {

struct FakeToken {
    using Value = std::string;
    using Object = std::map<CK_ATTRIBUTE_TYPE, Value>;

    std::map<CK_OBJECT_HANDLE, Object> objects;
    std::set<CK_OBJECT_HANDLE> handedOut;
    std::set<CK_ATTRIBUTE_TYPE> large; // listed without length, read only on their own
    std::set<std::pair<CK_OBJECT_HANDLE, CK_ATTRIBUTE_TYPE>> unreadable; // for the moment
    std::map<std::string, CK_RV> answers; // what a function answers instead of doing its work
    std::vector<std::string> calls;

    // One slot, whatever its id is, with a card in it.
    DEVICE_STATUS status = {0, CK_TRUE, CK_FALSE, CK_FALSE, 0, 0};
    std::string serialNumber = "1234";
    CK_FLAGS tokenFlags = CKF_TOKEN_INITIALIZED;
    std::map<CK_MECHANISM_TYPE, CK_MECHANISM_INFO> mechanisms;

    // The last crypto operation: what Init named, all that came in since, and what goes out.
    CK_MECHANISM_TYPE mechanism = 0;
    CK_OBJECT_HANDLE key = 0;
    std::string input;
    std::string output = "output";

    CK_OBJECT_HANDLE Add(Object object);

    // The one of this process; Module() is its library handle.
    static FakeToken& Instance();
    static void* Module();
};

} // namespace test
