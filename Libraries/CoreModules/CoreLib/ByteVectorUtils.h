// What byte vectors have in common with strings and with numbers.
#pragma once

#include <string>

#include "CoreLib/ByteVector.h"

namespace VC {

// NUL bytes are carried along.
ByteVector AsByteVector(const std::string& s);
std::string AsString(const ByteVectorBase& v);

ByteVector WithoutLeadingZeros(const ByteVectorBase& number);

} // namespace VC
