// The templates that tests give to the library.
#pragma once

#include "TestSupport.h"

#include <p11-kit/pkcs11.h>

#include <cstring>
#include <utility>
#include <vector>

namespace test {

// Keeps its own copy of the value, so a test can build templates from temporaries.
struct Attribute {
    CK_ATTRIBUTE_TYPE type;
    Bytes value;

    Attribute(CK_ATTRIBUTE_TYPE itsType, Bytes bytes) : type(itsType), value(std::move(bytes)) {}
    // The terminating zero stays out, so "abc" gives three bytes.
    Attribute(CK_ATTRIBUTE_TYPE itsType, const char* text)
        : type(itsType), value(text, text + std::strlen(text)) {}
    Attribute(CK_ATTRIBUTE_TYPE itsType, bool flag) : type(itsType), value(1, flag ? 1 : 0) {}
    // Keeps the number's own bytes. A plain int fits this constructor and the bool one equally
    // well and doesn't compile, so numbers have to be CK_ULONG already.
    Attribute(CK_ATTRIBUTE_TYPE itsType, CK_ULONG number) : type(itsType), value(sizeof number) {
        std::memcpy(value.data(), &number, sizeof number);
    }
};

using Attributes = std::vector<Attribute>;

inline Attributes operator+(Attributes first, const Attributes& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

// Points into the attributes.
inline std::vector<CK_ATTRIBUTE> Template(Attributes& attributes) {
    // The pointers hold only while the attributes live and none is added, removed or given a new
    // value.
    std::vector<CK_ATTRIBUTE> pointers;
    for (Attribute& attribute : attributes)
        pointers.push_back({attribute.type, attribute.value.data(), attribute.value.size()});
    return pointers;
}

} // namespace test
