// Conversions between byte vectors and strings; NUL bytes are carried along.
#pragma once

#include <string>

#include "CoreLib/ByteVector.h"

namespace VC {

ByteVector AsByteVector(const std::string& s);
std::string AsString(const ByteVectorBase& v);

} // namespace VC
