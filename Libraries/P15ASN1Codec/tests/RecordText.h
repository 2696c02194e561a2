// Values of records as texts to compare.
#pragma once

#include <string>

#include "P15ASN1Codec/pkcs15.h"
#include "TestSupport.h"

inline std::string Text(const P15Id& id) {
    return test::ToHex(id.value, id.length);
}

// The octets, the type, where the value starts, and its length.
inline std::string Text(const P15Path& path) {
    return test::ToHex(path.value, path.length) + ":" + std::to_string(path.type) + ":" +
           std::to_string(path.index) + "+" + std::to_string(path.count);
}
