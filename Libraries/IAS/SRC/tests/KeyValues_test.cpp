// The values in records of keys and certificates: read, written and set.
#include "IAS/SRC/CardInformation/KeyValues.h"

#include "CoreLib/tests/DerText.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using IAS::CCioCredentialIdentifier;
using IAS::CCioKeyInfo;
using IAS::CCioObjectValue;
using IAS::CCioUsage;
using test::Hex;
using test::Outcome;
using test::Text;

// Blanks part the numbers; with dots, encoding fails, as AreSet shows. In DER the first two share
// a byte: 40 * 1 + 3 = 43, or 2b.
const char* const kClientAuthentication = "1 3 6 1 5 5 7 3 2";

// An exception from reading or from writing comes back in place of the hex, so one column of a
// table can hold either.
template <typename Value>
std::string Rewritten(const std::string& der) {
    return Outcome([&] { return Text(Value(Hex(der)).encode()); });
}

TEST(KeyValuesTest, AreReadAndWritten) {
    // A usage may be read under the outer tag a1, but is written under 30. Key info must begin
    // with an object identifier or a NULL. Of the types of credential identifiers tried here, 2
    // and 10 pass, while 0 and 11 are refused.
    const struct {
        std::string (*rewritten)(const std::string& der);
        const char* der;
        const char* written = nullptr; // the same bytes
    } cases[] = {
        {Rewritten<CCioUsage>, "3000"},
        {Rewritten<CCioUsage>, "3003030100"},
        {Rewritten<CCioUsage>, "3010030207 80300a06082b06010505070302"},
        {Rewritten<CCioUsage>, "a10403020780", "300403020780"},
        {Rewritten<CCioUsage>, "8000", VC::ExcFormatDecodingError},
        {Rewritten<CCioUsage>, "3004300206 00", VC::ExcBEREmptyOctet},
        {Rewritten<CCioKeyInfo>, "30020500"},
        {Rewritten<CCioKeyInfo>, "300906032b8104030206c0"},
        {Rewritten<CCioKeyInfo>, "3000", VC::ExcBERMandatoryDataMissing},
        {Rewritten<CCioKeyInfo>, "30020000", VC::ExcBERMandatoryDataMissing},
        {Rewritten<CCioKeyInfo>, "020105", VC::ExcFormatDecodingError},
        {Rewritten<CCioCredentialIdentifier>, "3007020102 04020102"},
        {Rewritten<CCioCredentialIdentifier>, "300702010a 30020500"},
        {Rewritten<CCioCredentialIdentifier>, "300702010b04020102", VC::ExcFormatDecodingError},
        {Rewritten<CCioCredentialIdentifier>, "3007020100 04020102", VC::ExcFormatDecodingError},
        {Rewritten<CCioCredentialIdentifier>, "3003020102", VC::ExcBERMandatoryDataMissing},
    };
    // Going through Hex and Text takes out the blanks that some rows have for legibility.
    for (const auto& c : cases)
        EXPECT_EQ(c.rewritten(c.der), c.written != nullptr ? c.written : Text(Hex(c.der))) << c.der;
}

TEST(KeyValuesTest, ObjectValuesAreContentsOrPlaces) {
    // The type decides how much of the encoding is the value: Direct loses its wrapper a0, the two
    // plain URLs lose tag and length, Indirect stays whole, and UrlWithDigest has 30 in place of
    // a3. Setting type and value must undo this and give the same bytes.
    const struct {
        const char* der;
        CCioObjectValue::ObjectValueType type;
        const char* value;
    } cases[] = {
        {"a0040402aabb", CCioObjectValue::Direct, "0402aabb"},
        {"300604043f005015", CCioObjectValue::Indirect, "300604043f005015"},
        {"1303616263", CCioObjectValue::PrintableUrl, "616263"},
        {"1603616263", CCioObjectValue::Ia5Url, "616263"},
        {"a3051603616263", CCioObjectValue::UrlWithDigest, "30051603616263"},
    };
    for (const auto& c : cases) {
        const CCioObjectValue read(Hex(c.der));
        EXPECT_EQ(read.type(), c.type);
        EXPECT_EQ(Text(read.value()), c.value);
        CCioObjectValue set;
        set.setType(c.type);
        set.setValue(Hex(c.value));
        EXPECT_EQ(Text(set.encode()), c.der);
    }
    // Tags that aren't known are no error: reading passes, and there is nothing to write.
    for (const char* const unknown : {"a1020500", "a2020500", "0c0161", "7f210101", "c00101"})
        EXPECT_EQ(Rewritten<CCioObjectValue>(unknown), "") << unknown;
    // Known tag numbers in primitive form are refused. The wrapper a0 must hold exactly one
    // element, so neither an empty one nor one with two NULLs will do.
    for (const char* const wrong : {"80020500", "a000", "a00405000500", "83020500"})
        EXPECT_EQ(Rewritten<CCioObjectValue>(wrong), VC::ExcFormatDecodingError) << wrong;
}

TEST(KeyValuesTest, AreSet) {
    CCioUsage usage;
    EXPECT_TRUE(usage.isNull());
    // Zero is a value, too: it ends isNull and is written as the empty bit string 030100.
    usage.setKeyUsage(0);
    EXPECT_FALSE(usage.isNull());
    usage.setExtKeyUsage({kClientAuthentication});
    EXPECT_EQ(Text(usage.encode()), "300f030100300a06082b06010505070302");
    EXPECT_EQ(CCioUsage(usage.encode()).extKeyUsage(),
              std::vector<std::string>{kClientAuthentication});
    // The setter accepts the malformed text, and the error comes up at encoding.
    usage.setExtKeyUsage({"1.3.6"});
    EXPECT_EQ(Outcome([&] { usage.encode(); }), VC::ExcBERIllegalObjectIdentifier);

    CCioKeyInfo info;
    EXPECT_TRUE(info.isNull());
    EXPECT_EQ(Outcome([&] { info.encode(); }), VC::ExcBEREmptyOctet);
    info.setNULLParameters();
    EXPECT_EQ(Text(info.encode()), "30020500");

    CCioCredentialIdentifier identifier;
    // An untouched identifier encodes to nothing, whereas untouched key info throws.
    EXPECT_EQ(Text(identifier.encode()), "");
    identifier.setIdType(2);
    // The refused 11 leaves the type at 2, as the encoding further down shows.
    EXPECT_EQ(Outcome([&] { identifier.setIdType(11); }), VC::ExcIllegalParameter);
    EXPECT_EQ(Outcome([&] { identifier.encode(); }), VC::ExcBEREmptyOctet);
    identifier.setOctetStringIdValue(Hex("0102"));
    EXPECT_EQ(Text(identifier.encode()), "300702010204020102");
    EXPECT_EQ(Text(identifier.octetStringIdValue()), "0102");
    // setIdValue takes a whole DER element, while setOctetStringIdValue takes contents and puts
    // them under tag 04. A NULL can thus be stored, but not read as an octet string.
    identifier.setIdValue(Hex("0500"));
    EXPECT_EQ(Outcome([&] { identifier.octetStringIdValue(); }), VC::ExcFormatDecodingError);
}

} // namespace
