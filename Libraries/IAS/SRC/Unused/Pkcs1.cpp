#include "IAS/SRC/Unused/Pkcs1.h"

#include "CoreLib/CardFrameworkException.h"

#include <algorithm>

namespace IASSCU {

namespace {

constexpr unsigned char paddingByte = 0xFF;
constexpr int kTypeEnd = 2;
constexpr int kLeastOverhead = 11; // 00, the type, 8 bytes of padding, 00

constexpr char digestInfoMD2[] = "3020300C06082A864886F70D020205000410";
constexpr char digestInfoMD5[] = "3020300C06082A864886F70D020505000410";
constexpr char digestInfoSHA1[] = "3021300906052B0E03021A05000414";
constexpr char digestInfoSHA256[] = "3031300D060960864801650304020105000420";

constexpr struct {
    VC::CDigest::Algorithm algorithm;
    const char* prefix;
} kDigestInfos[] = {{VC::CDigest::MD2, digestInfoMD2},
                    {VC::CDigest::MD5, digestInfoMD5},
                    {VC::CDigest::SHA1, digestInfoSHA1},
                    {VC::CDigest::SHA256, digestInfoSHA256}};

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

VC::ByteVector EncodeDigestInfo(VC::CDigest::Algorithm algorithm, const VC::ByteVector& digest) {
    for (const auto& row : kDigestInfos) {
        if (row.algorithm != algorithm || VC::CDigest::length(algorithm) != digest.size())
            continue;
        VC::ByteVector info(row.prefix, 64);
        info += digest;
        return info;
    }
    throw VC::CardFrameworkException(VC::ExcIllegalParameter);
}

} // namespace IASSCU
