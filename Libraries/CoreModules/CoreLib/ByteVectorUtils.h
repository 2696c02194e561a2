// Byte vectors as strings and as numbers, and what one has that another hasn't.
#pragma once

#include <string>

#include "CoreLib/ByteVector.h"

namespace VC {

// NUL bytes are carried along.
ByteVector AsByteVector(const std::string& s);
std::string AsString(const ByteVectorBase& v);

ByteVector WithoutLeadingZeros(const ByteVectorBase& number);

// The part of the new bytes that isn't as the old ones have it, for a card that gets no more than
// that. When there are more or fewer of them than before, it goes up to their end.
ByteVectorBase ChangeOf(const ByteVectorBase& old, const ByteVectorBase& next);

} // namespace VC
