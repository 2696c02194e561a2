/*
 * Puts the fixed DER prefix of a digest algorithm before the digest, by a search through a small
 * table.
 */
#include "IAS/SRC/Scu/DigestInfo.h"

#include "CoreLib/CardFrameworkException.h"

namespace IASSCU {

namespace {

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

} // namespace

VC::ByteVector EncodeDigestInfo(VC::CDigest::Algorithm algorithm, const VC::ByteVector& digest) {
    for (const auto& row : kDigestInfos) {
        // The prefix already states the length of the digest, so one of another length would make
        // a malformed structure. It is passed over like a wrong algorithm, and both end at the
        // throw below.
        if (row.algorithm != algorithm || VC::CDigest::length(algorithm) != digest.size())
            continue;
        VC::ByteVector info(row.prefix, 64);
        info += digest;
        return info;
    }
    throw VC::CardFrameworkException(VC::ExcIllegalParameter);
}

} // namespace IASSCU
