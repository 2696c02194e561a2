// The byte strings of test cards and of the code under test, made into each other.
#pragma once

#include "CoreLib/ByteVector.h"
#include "TestSupport.h"

namespace test {

inline VC::ByteVector VectorOf(const Bytes& bytes) {
    return VC::ByteVector(bytes.data(), static_cast<long>(bytes.size()));
}

inline Bytes BytesOf(const VC::ByteVector& bytes) {
    return {bytes.begin(), bytes.end()};
}

} // namespace test
