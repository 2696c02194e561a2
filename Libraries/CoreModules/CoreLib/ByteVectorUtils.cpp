#include "CoreLib/ByteVectorUtils.h"

#include <algorithm>

namespace VC {

ByteVector AsByteVector(const std::string& s) {
    return ByteVector(reinterpret_cast<const unsigned char*>(s.data()),
                      static_cast<long>(s.size()));
}

std::string AsString(const ByteVectorBase& v) {
    return std::string(v.begin(), v.begin() + v.size());
}

ByteVector WithoutLeadingZeros(const ByteVectorBase& number) {
    int zeros = 0;
    while (zeros < number.size() && number[zeros] == 0)
        ++zeros;
    return ByteVector(ByteVectorBase(number.begin() + zeros, number.size() - zeros));
}

ByteVectorBase ChangeOf(const ByteVectorBase& old, const ByteVectorBase& next) {
    int start = 0;
    int end = next.size();
    while (start < std::min(old.size(), end) && old[start] == next[start])
        ++start;
    while (end > start && old.size() == next.size() && old[end - 1] == next[end - 1])
        --end;
    return {next.begin() + start, end - start};
}

} // namespace VC
