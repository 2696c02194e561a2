#include "IAS/SRC/Unused/Pkcs1Padding.h"

#include "CoreLib/CardFrameworkException.h"

#include <algorithm>

namespace IASSCU {

namespace {

constexpr unsigned char paddingByte = 0xFF;
constexpr int kTypeEnd = 2;
constexpr int kLeastOverhead = 11; // 00, the type, 8 bytes of padding, 00

using VC::Require;

// Past the end when there is no separator.
int DataStart(const VC::ByteVector& block, int type) {
    const unsigned char* const padding = block.begin() + kTypeEnd;
    if (type == 0) {
        const auto isData = [](unsigned char byte) { return byte != 0; };
        return static_cast<int>(std::find_if(padding, block.end(), isData) - block.begin());
    }
    const unsigned char* const separator = std::find(padding, block.end(), 0);
    if (type == 1)
        Require(std::count(padding, separator, paddingByte) == separator - padding,
                VC::ExcEncryptedDataInvalid);
    return static_cast<int>(separator - block.begin()) + 1;
}

} // namespace

VC::ByteVector CheckTypePkcsPadding(const VC::ByteVector& block, int& type) {
    Require(block.size() > kTypeEnd, VC::ExcWrongDataLength);
    Require(block[0] == 0 && block[1] <= 2, VC::ExcEncryptedDataInvalid);
    const int start = DataStart(block, block[1]);
    Require(start >= kLeastOverhead && start <= block.size(), VC::ExcEncryptedDataInvalid);
    type = block[1];
    return VC::ByteVector(VC::ByteVectorBase(start, block));
}

VC::ByteVector AddType1Pkcs1Padding(int length, const VC::ByteVector& data) {
    Require(length >= kLeastOverhead && length - kLeastOverhead >= data.size(),
            VC::ExcWrongDataLength);
    VC::ByteVector block(paddingByte, length);
    block[0] = 0;
    block[1] = 1;
    block[length - data.size() - 1] = 0;
    block.ReplacetAtByteVector(length - data.size(), data);
    return block;
}

} // namespace IASSCU
