#include "CoreLib/ByteVectorUtils.h"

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

} // namespace VC
