#include "IAS/SRC/Values/Hex.h"

#include <algorithm>

namespace IAS {

std::string ByteVectorToHex(const VC::ByteVector& bytes) {
    std::string text = bytes.ToString();
    text.erase(std::remove(text.begin(), text.end(), ' '), text.end());
    return text;
}

} // namespace IAS
