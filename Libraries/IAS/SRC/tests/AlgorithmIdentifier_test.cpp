// Algorithm identifiers and the hashes that they tell of.
#include "IAS/SRC/CardInformation/AlgorithmIdentifier.h"

#include "CoreLib/tests/DerText.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using IAS::CAlgId;
using IAS::DigestInfo;
using test::Hex;
using test::Outcome;
using test::Text;

// The same identifier as text and as a whole element: tag 06, length 9 and nine bytes.
const std::string kSha256 = "2 16 840 1 101 3 4 2 1";
const std::string kSha256Element = "0609608648016503040201";

TEST(AlgorithmIdentifierTest, AreWrittenAndRead) {
    // Arcs are separated by spaces, so dots are refused. Parameters must be nothing or a complete
    // element: 0501 announces a byte that doesn't follow.
    const struct {
        std::string algorithm;
        std::string parameters;
        std::string der;
    } cases[] = {
        {kSha256, "", "300b" + kSha256Element},
        {kSha256, "0500", "300d" + kSha256Element + "0500"},
        {"2.16.840", "", VC::ExcBERIllegalObjectIdentifier},
        {"", "", VC::ExcBERIllegalObjectIdentifier},
        {kSha256, "0501", VC::ExcBERInconsistentDataLength},
    };
    for (const auto& c : cases) {
        const std::string der =
            Outcome([&] { return Text(CAlgId(c.algorithm, Hex(c.parameters)).encode()); });
        EXPECT_EQ(der, c.der);
        // A refused case left the text of an exception in der, and there is nothing to read back.
        // Encodings begin with 30.
        if (der.front() != '3')
            continue;
        const CAlgId read(Hex(der));
        EXPECT_EQ(read.algorithm(), c.algorithm);
        EXPECT_EQ(Text(read.parameters()), c.parameters);
    }
}

TEST(AlgorithmIdentifierTest, DigestInfos) {
    DigestInfo info;
    info.setDigestAlgorithm(CAlgId(kSha256, Hex("0500")));
    const std::string algorithm = "300d" + kSha256Element + "0500";
    // A digest that wasn't set is written as an empty octet string: 15 bytes of algorithm and 2
    // for 0400 make 17, or 11 in hex.
    EXPECT_EQ(Text(info.encode()), "3011" + algorithm + "0400");
    const std::string digest(64, 'a');
    // 64 digits are 32 bytes, so the length grows to 15 + 34 = 49, or 31 in hex.
    info.setDigest(Hex(digest));
    EXPECT_EQ(Text(info.encode()), "3031" + algorithm + "0420" + digest);

    const DigestInfo read(info.encode());
    EXPECT_EQ(read.digestAlgorithm().algorithm(), kSha256);
    EXPECT_EQ(Text(read.digest()), digest);
    // In turn: a set in place of the sequence, a constructed octet string, a number as digest, an
    // algorithm without identifier, and an identifier whose last arc doesn't end, as 80 announces
    // another byte.
    const struct {
        std::string der;
        const char* failure;
    } refused[] = {
        {"3112" + algorithm + "040101", VC::ExcFormatDecodingError},
        {"3012" + algorithm + "240101", VC::ExcFormatDecodingError},
        {"3012" + algorithm + "020101", VC::ExcBERMandatoryDataMissing},
        {"3005 3000 040101", VC::ExcBERMandatoryDataMissing},
        {"3008 3003 060180 040101", VC::ExcBERUnexpectedEndOfOctet},
    };
    for (const auto& c : refused)
        EXPECT_EQ(Outcome([&] { DigestInfo{Hex(c.der)}; }), c.failure) << c.der;
}

} // namespace
