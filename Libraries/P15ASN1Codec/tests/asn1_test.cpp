/*
 * Checks the codec's encoder and decoder against fixed octets and against what OpenSSL writes for
 * the same value. Single values come first, then templates of several entries, then the functions
 * for one element, and last the algorithm records. Encoded and Decode carry the value and template
 * tests: they put a value into a template that an empty entry ends, call the codec, and give back
 * hexadecimal text or a result number. The decoder stores through the pointers in the entries and
 * marks in their flags what it found, so a template is changed by reading. No state passes from
 * one test to another.
 */
#include "P15ASN1Codec/asn1.h"

#include <gtest/gtest.h>
#include <openssl/asn1.h>
#include <openssl/evp.h>
#include <openssl/objects.h>
#include <openssl/x509.h>

#include <array>
#include <climits>
#include <tuple>

#include "OpenSslPeer.h"
#include "P15ASN1Codec/asn1-algorithm.h"

namespace {

using test::Bytes;
using test::FromHex;
using test::Owned;
using test::ToHex;
using test::WrittenByOpenSsl;

// Context class, primitive, numbers 0 and 1: the elements start with the octets 80 and 81 in the
// texts below.
constexpr std::uint32_t kFirst = asn::ASN1_CONTEXT | 0;
constexpr std::uint32_t kSecond = asn::ASN1_CONTEXT | 1;

// What the encoder wrote, or the number of its error.
std::string Encoded(const AsnTemplateEntry* entries) {
    OwnedOctets out;
    const int result = cc_asn1_encode(nullptr, entries, out.Out(), out.OutLength());
    // Errors are negative, so the minus sign tells "-1401" from hexadecimal digits. An empty text
    // is a success that wrote no octets.
    return result == 0 ? ToHex(out.data(), out.size()) : std::to_string(result);
}

// The entry needs ASN1_PRESENT, or the encoder takes the value as missing and writes an empty
// element or gives an error. `length` is a parameter whose address goes into the entry, which is
// enough because the entry is used only during this call. The const_cast is there because entries
// serve for reading too, and so hold a plain pointer.
std::string Encoded(std::uint32_t type, std::uint32_t tag, const void* parm, std::size_t length = 0,
                    std::uint32_t flags = 0) {
    const AsnTemplateEntry entries[] = {
        {"value", type, tag, flags | asn::ASN1_PRESENT, const_cast<void*>(parm), &length}, {}};
    return Encoded(entries);
}

// The octets are gone when this returns, so a test may only look at what the decoder copied or
// allocated. Spaces in `hex` are allowed. `left` gets the number of octets behind what the
// template took.
int Decode(AsnTemplateEntry* entries, const std::string& hex, std::size_t* left = nullptr) {
    const Bytes der = FromHex(hex);
    return cc_asn1_decode(nullptr, entries, der.data(), der.size(), nullptr, left);
}

// `length` goes both ways: the room at `parm` before the call, the size of what was read after it.
// ASN1_PRESENT isn't given here, since the decoder sets it.
int Decode(std::uint32_t type, std::uint32_t tag, const std::string& hex, void* parm,
           std::size_t* length = nullptr, std::uint32_t flags = 0) {
    AsnTemplateEntry entries[] = {{"value", type, tag, flags, parm, length}, {}};
    return Decode(entries, hex);
}

// --- Values --------------------------------------------------------------------------------------

TEST(Asn1, IntegersAreThoseOfOpenSsl) {
    const Owned<ASN1_INTEGER, ASN1_INTEGER_free> peer(ASN1_INTEGER_new());
    // The values lie where the number of octets changes. DER integers have a sign, so 127 is
    // 02017f but 128 needs a zero in front, 02020080; likewise 0x7FFF takes two octets and 0x8000
    // three.
    for (const int value : {0, 1, 127, 128, 255, 256, 0x7FFF, 0x8000, 0x800000, INT_MAX}) {
        ASN1_INTEGER_set(peer.get(), value);
        const std::string hex = WrittenByOpenSsl(peer.get(), i2d_ASN1_INTEGER);
        EXPECT_EQ(Encoded(asn::ASN1_INTEGER, 2, &value), hex);
        // Starts at a value that isn't in the list, so that a decoder that stores nothing fails
        // for 0 as well.
        int read = -1;
        EXPECT_EQ(Decode(asn::ASN1_INTEGER, 2, hex, &read), 0);
        EXPECT_EQ(read, value);
    }
}

TEST(Asn1, NegativeIntegersHaveFourOctets) {
    // OpenSSL is no peer here, as it writes -1 in its shortest form, 0201ff. The codec writes all
    // four octets, and must: the reader doesn't extend the sign of shorter contents, so ff alone
    // comes back as 255, and only four octets fill the sign bit of an int.
    for (const auto& [value, hex] : {std::pair(-1, "0204ffffffff"), {INT_MIN, "020480000000"}}) {
        EXPECT_EQ(Encoded(asn::ASN1_INTEGER, 2, &value), hex);
        int read = 0;
        EXPECT_EQ(Decode(asn::ASN1_INTEGER, 2, hex, &read), 0);
        EXPECT_EQ(read, value);
    }
    int read = 0;
    EXPECT_EQ(Decode(asn::ASN1_INTEGER, 2, "0201ff", &read), 0);
    EXPECT_EQ(read, 255) << "cards write unsigned numbers";
}

TEST(Asn1, BitFieldsAreThoseOfOpenSsl) {
    // Bit 0 of the value is the first bit of the string, which is the highest one of its first
    // octet, and zero bits at the end are left out. So 6, with bits 1 and 2, is 03020560: five
    // unused bits, then 01100000. 0 has no bits at all and is 030100.
    for (const unsigned value : {0u, 1u, 6u, 0x80u, 0x100u, 0x12345u, 0x80000000u, 0xFFFFFFFFu}) {
        const Owned<ASN1_BIT_STRING, ASN1_BIT_STRING_free> peer(ASN1_BIT_STRING_new());
        // OpenSSL counts bits from the start of the string as well, so the numbers can be used
        // unchanged.
        for (int bit = 0; bit < 32; ++bit)
            ASN1_BIT_STRING_set_bit(peer.get(), bit, value >> bit & 1);
        const std::string hex = WrittenByOpenSsl(peer.get(), i2d_ASN1_BIT_STRING);
        EXPECT_EQ(Encoded(asn::ASN1_BIT_FIELD, 3, &value, sizeof value), hex);
        unsigned read = 7;
        std::size_t size = sizeof read;
        EXPECT_EQ(Decode(asn::ASN1_BIT_FIELD, 3, hex, &read, &size), 0);
        EXPECT_EQ(read, value);
    }
}

TEST(Asn1, ObjectIdentifiersAreThoseOfOpenSsl) {
    // The first two components share one number, 40 times the first plus the second. 2.47 gives
    // 127, the last that fits one octet; 2.48 gives 128 and takes two, 8100; 2.999 gives 1079,
    // which is 8837. 2147483647 is the largest component and takes five octets. Zeros inside and
    // at the end must not be taken for the end of the identifier, and 14 components are the most
    // that pass.
    for (const char* text :
         {"1.2", "0.9.2342.19200300.100.1.1", "1.3.0.0.1", "1.2.840.113549.1.1.11", "2.5.4.3",
          "2.39.1", "2.40.1", "2.47.1", "2.48", "2.999.0", "2.16.840.2147483647.128.127",
          "1.2.3.4.5.6.7.8.9.10.11.12.13.14"}) {
        SCOPED_TRACE(text);
        const Owned<ASN1_OBJECT, ASN1_OBJECT_free> peer(OBJ_txt2obj(text, 1));
        const std::string hex = WrittenByOpenSsl(peer.get(), i2d_ASN1_OBJECT);
        ObjectIdRecord id;
        EXPECT_EQ(cc_format_oid(&id, text), 0);
        EXPECT_EQ(Encoded(asn::ASN1_OBJECT, 6, &id), hex);
        ObjectIdRecord read;
        EXPECT_EQ(Decode(asn::ASN1_OBJECT, 6, hex, &read), 0);
        EXPECT_TRUE(cc_compare_oid(&read, &id));
    }
}

TEST(Asn1, RefusesObjectIdentifiers) {
    // cc_format_oid takes all of these texts and returns 0; it is the encoder that refuses them.
    // An identifier needs two components, the first is at most 2, and below 2 the second is at
    // most 39, since 1.40 would have the same octets as 2.0.
    for (const auto& [text, error] :
         {std::pair("1", CC_ERROR_INVALID_ARGUMENTS),
          {"1.40", CC_ERROR_INVALID_ARGUMENTS},
          {"3.1", CC_ERROR_INVALID_ARGUMENTS},
          {"1.2.3.4.5.6.7.8.9.10.11.12.13.14.15", CC_ERROR_INVALID_ASN1_OBJECT}}) {
        ObjectIdRecord id;
        EXPECT_EQ(cc_format_oid(&id, text), 0);
        EXPECT_EQ(Encoded(asn::ASN1_OBJECT, 6, &id), std::to_string(error)) << text;
    }
    // The first octet stands for two components, so 14 octets below 80 make 15 components. In 2a86
    // the last octet has its high bit set, which announces another one. 8880808000 is 8 times
    // 2^28, one more than the largest component accepted above.
    for (const auto& [hex, error] :
         {std::pair("0600", CC_ERROR_INVALID_ARGUMENTS),
          {"060e2a030405060708090a0b0c0d0e0f", CC_ERROR_NOT_SUPPORTED}, // 15 components
          {"06022a86", CC_ERROR_INVALID_ASN1_OBJECT},                   // ends within one
          {"06062a8880808000", CC_ERROR_NOT_SUPPORTED}}) {              // 2^31
        ObjectIdRecord id;
        EXPECT_EQ(Decode(asn::ASN1_OBJECT, 6, hex, &id), error) << hex;
    }
}

// ASN1_BIT_STRING reverses the bits of each octet, so that the first bit of the string becomes the
// lowest one; ASN1_BIT_STRING_NI leaves the octets as they are. For 01a0 the results are 8005 and
// 01a0. With six unused bits, ff counts only as 11, read as 03 and written as c0. The form that
// isn't turned round can be read with 10 bits, but is refused when written with them.
TEST(Asn1, BitStringsAreTurnedRoundOrNot) {
    const struct {
        std::uint32_t type;
        const char* der;
        const char* octets;
        std::size_t bits;
        const char* written;
    } cases[] = {
        {asn::ASN1_BIT_STRING, "03030681ff", "8103", 10, "03030681c0"},
        {asn::ASN1_BIT_STRING, "03030001a0", "8005", 16, "03030001a0"},
        {asn::ASN1_BIT_STRING, "030100", "", 0, "030100"},
        {asn::ASN1_BIT_STRING_NI, "03030001a0", "01a0", 16, "03030001a0"},
        {asn::ASN1_BIT_STRING_NI, "03030681c0", "81c0", 10, "-1408"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.der);
        std::uint8_t* octets = nullptr;
        std::size_t bits = 0;
        // With ASN1_ALLOC the decoder stores a new buffer in `octets`, which the caller has to
        // free. A failure ends the test here, before the pointer is used.
        ASSERT_EQ(Decode(row.type, 3, row.der, &octets, &bits, asn::ASN1_ALLOC), 0);
        EXPECT_EQ(bits, row.bits);
        // The length of a bit string counts bits, not octets: 10 bits take (10 + 7) / 8 = 2
        // octets.
        EXPECT_EQ(ToHex(octets, (bits + 7) / 8), row.octets);
        EXPECT_EQ(Encoded(row.type, 3, octets, bits), row.written);
        std::free(octets);
    }
}

TEST(Asn1, ReadsOctetsAndTexts) {
    // With room for three octets, the types differ in what they do with longer contents. An octet
    // string of four is cut to three and still gives 0, while texts and bit strings give an error.
    // "AB" just fits, because a text gets a zero behind it; "ABC" doesn't. ASN1_UNSIGNED drops the
    // zero that keeps an integer positive, 0081 to 81, but a lone 00 stays.
    constexpr std::size_t kRoom = 3;
    const struct {
        std::uint32_t type;
        std::uint32_t flags;
        const char* der;
        int result;
        const char* octets;
    } cases[] = {
        {asn::ASN1_OCTET_STRING, 0, "04020102", 0, "0102"},
        {asn::ASN1_OCTET_STRING, 0, "040401020304", 0, "010203"},
        {asn::ASN1_OCTET_STRING, 0, "0400", 0, ""},
        {asn::ASN1_OCTET_STRING, asn::ASN1_UNSIGNED, "02020081", 0, "81"},
        {asn::ASN1_OCTET_STRING, asn::ASN1_UNSIGNED, "020100", 0, "00"},
        {asn::ASN1_GENERALIZEDTIME, 0, "18023230", 0, "3230"},
        {asn::ASN1_UTF8STRING, 0, "0c024142", 0, "414200"},
        {asn::ASN1_PRINTABLESTRING, 0, "1303414243", CC_ERROR_BUFFER_TOO_SMALL, nullptr},
        {asn::ASN1_BIT_STRING, 0, "03050001020304", CC_ERROR_BUFFER_TOO_SMALL, nullptr},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.der);
        std::uint8_t octets[kRoom] = {};
        std::size_t length = sizeof octets;
        // The first octet can serve as the tag because all rows have universal, primitive elements
        // with numbers below 31. A constructed one would need ASN1_CONSTRUCTED instead of the bit
        // in the octet.
        const auto tag = static_cast<std::uint32_t>(FromHex(row.der)[0]);
        EXPECT_EQ(Decode(row.type, tag, row.der, octets, &length, row.flags), row.result);
        // Rows that fail name no octets, as nothing is expected of the buffer then.
        if (row.octets) {
            EXPECT_EQ(ToHex(octets, length), row.octets);
        }
    }
}

TEST(Asn1, RefusesMalformedValues) {
    std::uint32_t value = 0;
    std::size_t size = sizeof value;
    // The contents must fit the four octets of `value`, and a bit string must begin with its count
    // of unused bits. The last bit field has that count and five octets: it is well formed, and so
    // gives a different error from the damaged ones.
    const struct {
        std::uint32_t type;
        const char* der;
        int result;
    } cases[] = {
        {asn::ASN1_BOOLEAN, "01020101", CC_ERROR_INVALID_ASN1_OBJECT},
        {asn::ASN1_INTEGER, "02050102030405", CC_ERROR_INVALID_ASN1_OBJECT},
        {asn::ASN1_BIT_FIELD, "0300", CC_ERROR_INVALID_ASN1_OBJECT},
        {asn::ASN1_BIT_FIELD, "030107", CC_ERROR_INVALID_ASN1_OBJECT}, // 7 of no bits are unused
        {asn::ASN1_BIT_FIELD, "0306000102030405", CC_ERROR_BUFFER_TOO_SMALL},
        {17, "1100", CC_ERROR_INVALID_ASN1_OBJECT}, // a type without a reader
    };
    for (const auto& row : cases)
        EXPECT_EQ(Decode(row.type, FromHex(row.der)[0], row.der, &value, &size), row.result)
            << row.der;
}

TEST(Asn1, WritesElements) {
    const int yes = 1;
    const std::uint8_t octets[200] = {0x81, 0x02};
    // Class and constructed bit go into the first octet: 40 + 20 + 1e is 7e. 30 is the highest
    // number that can be written, as 31 in these five bits announces a longer tag. ASN1_UNSIGNED
    // puts a zero before 81, which would otherwise read as negative. An empty octet string is a
    // valid element, but an empty text and an integer without a value are refused.
    const struct {
        std::uint32_t type;
        std::uint32_t tag;
        std::uint32_t flags;
        const void* parm;
        std::size_t length;
        std::string written;
    } cases[] = {
        {asn::ASN1_BOOLEAN, 1, 0, &yes, 0, "0101ff"},
        {asn::ASN1_BOOLEAN, kFirst, 0, &yes, 0, "8001ff"},
        {asn::ASN1_BOOLEAN, asn::ASN1_APPLICATION | asn::ASN1_CONSTRUCTED | 30, 0, &yes, 0,
         "7e01ff"},
        {asn::ASN1_BOOLEAN, asn::ASN1_PRIVATE | 31, 0, &yes, 0, "-1300"},
        {asn::ASN1_OCTET_STRING, 4, 0, octets, 2, "04028102"},
        {asn::ASN1_OCTET_STRING, 2, asn::ASN1_UNSIGNED, octets, 2, "0203008102"},
        {asn::ASN1_OCTET_STRING, 4, 0, octets, 0, "0400"},
        {asn::ASN1_OCTET_STRING, 4, 0, octets, 128, "048180" + ToHex(octets, 128)},
        {asn::ASN1_UTF8STRING, 12, 0, "AB", 2, "0c024142"},
        {asn::ASN1_UTF8STRING, 12, 0, "", 0, "-1401"},
        {asn::ASN1_NULL, 5, 0, nullptr, 0, "0500"},
        {asn::ASN1_INTEGER, 2, 0, nullptr, 0, "-1401"},
        {17, asn::ASN1_CONSTRUCTED | 17, 0, &yes, 0, "-1401"}, // a type without a writer
    };
    for (const auto& row : cases)
        EXPECT_EQ(Encoded(row.type, row.tag, row.parm, row.length, row.flags), row.written);
}

TEST(Asn1, LongContentsHaveTheLengthsOfOpenSsl) {
    // These are the edges of the length field: 7f, 8180, 81ff, 820100, 82ffff and 83010000.
    for (const std::size_t length : {127, 128, 255, 256, 65535, 65536}) {
        const Bytes content(length, 0x55);
        const Owned<ASN1_OCTET_STRING, ASN1_OCTET_STRING_free> peer(ASN1_OCTET_STRING_new());
        ASN1_OCTET_STRING_set(peer.get(), content.data(), static_cast<int>(length));
        const std::string hex = WrittenByOpenSsl(peer.get(), i2d_ASN1_OCTET_STRING);
        // Compared as a truth value, so that a failure prints the length and not more than 131000
        // digits.
        EXPECT_TRUE(Encoded(asn::ASN1_OCTET_STRING, 4, content.data(), length) == hex) << length;
        Bytes read(length);
        std::size_t readLength = length;
        EXPECT_EQ(Decode(asn::ASN1_OCTET_STRING, 4, hex, read.data(), &readLength), 0);
        EXPECT_TRUE(readLength == length && read == content) << length;
    }
}

// --- Templates -----------------------------------------------------------------------------------

TEST(Asn1, DecodesWhatATemplateLists) {
    constexpr std::uint32_t kOptional = asn::ASN1_OPTIONAL;
    // Entries are matched in order, and what the template doesn't list is left for the caller. An
    // optional entry that isn't there, or is cut short like 8102, ends the reading without an
    // error. A mandatory one that is missing gives an error, but values found before it are
    // already stored. Empty data, or data that begin with 00 or ff, are the end of the contents,
    // even though the first entry is mandatory.
    const struct {
        const char* der;
        std::uint32_t secondFlags;
        int result;
        int first;  // -1: not found
        int second; // likewise
        std::size_t left;
    } cases[] = {
        {"800101 810102", 0, 0, 1, 2, 0},
        {"800101 810102 0500", 0, 0, 1, 2, 2},
        {"800101 0500", kOptional, 0, 1, -1, 2},
        {"800101", kOptional, 0, 1, -1, 0},
        {"800101 00", kOptional, 0, 1, -1, 1},
        {"800101 0500", 0, CC_ERROR_ASN1_OBJECT_NOT_FOUND, 1, -1, 9},
        {"800101 8102", kOptional, 0, 1, -1, 2},
        {"810102", kOptional, CC_ERROR_ASN1_OBJECT_NOT_FOUND, -1, -1, 9},
        {"", kOptional, CC_ERROR_ASN1_END_OF_CONTENTS, -1, -1, 9},
        {"0000", kOptional, CC_ERROR_ASN1_END_OF_CONTENTS, -1, -1, 9},
        {"ffff", kOptional, CC_ERROR_ASN1_END_OF_CONTENTS, -1, -1, 9},
        {"ff", kOptional, CC_ERROR_ASN1_END_OF_CONTENTS, -1, -1, 9},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.der);
        int first = -1;
        int second = -1;
        AsnTemplateEntry entries[] = {
            {"first", asn::ASN1_INTEGER, kFirst, 0, &first},
            {"second", asn::ASN1_INTEGER, kSecond, row.secondFlags, &second},
            {}};
        // No row leaves 9 octets, so a 9 afterwards shows that errors don't touch `left`.
        std::size_t left = 9;
        EXPECT_EQ(Decode(entries, row.der, &left), row.result);
        EXPECT_EQ(first, row.first);
        EXPECT_EQ(second, row.second);
        // ASN1_PRESENT is how a caller learns whether an optional element was there.
        EXPECT_EQ((entries[1].flags & asn::ASN1_PRESENT) != 0, row.second >= 0);
        EXPECT_EQ(left, row.left);
    }
}

TEST(Asn1, OnlyTheCallersDataCanEnd) {
    // Inside an element, missing contents are an error, also when padding stands in their place.
    // If the end were reported from there, a caller that reads entry after entry would take a
    // damaged one for the end of its file.
    int value = 0;
    AsnTemplateEntry content[] = {{"value", asn::ASN1_INTEGER, 2, 0, &value}, {}};
    for (const char* der : {"3000", "30020000"})
        EXPECT_EQ(Decode(asn::ASN1_STRUCT, asn::ASN1_TAG_SEQUENCE, der, content),
                  CC_ERROR_ASN1_OBJECT_NOT_FOUND);
}

TEST(Asn1, OneOfTheAlternativesIsChosen) {
    int value = 0;
    // Makes a new template each time, because decoding sets flags in it and encoding goes by the
    // same flags.
    const auto alternatives = [&value](std::uint32_t firstFlags, std::uint32_t secondFlags) {
        return std::array<AsnTemplateEntry, 3>{
            {{"first", asn::ASN1_INTEGER, kFirst, firstFlags, &value},
             {"second", asn::ASN1_INTEGER, kSecond, secondFlags, &value},
             {}}};
    };
    for (const auto& [hex, result] : {std::pair("800107", 0),
                                      {"810107", 1},
                                      {"820107", CC_ERROR_ASN1_OBJECT_NOT_FOUND},
                                      {"", CC_ERROR_ASN1_END_OF_CONTENTS}}) {
        auto entries = alternatives(0, 0);
        const Bytes der = FromHex(hex);
        // The result is the position of the alternative found, counted from 0, so success is any
        // number that isn't negative, and a caller must not test for 0.
        EXPECT_EQ(cc_asn1_decode_choice(nullptr, entries.data(), der.data(), der.size(), nullptr,
                                        nullptr),
                  result);
    }

    value = 7;
    constexpr std::uint32_t kPresent = asn::ASN1_PRESENT;
    // The choice has no tag of its own: the alternative that is present is written bare. Exactly
    // one has to be present, so both or none is an error.
    for (const auto& [first, second, written] : {std::tuple(kPresent, 0u, "800107"),
                                                 {0u, kPresent, "810107"},
                                                 {kPresent, kPresent, "-1401"},
                                                 {0u, 0u, "-1401"}})
        EXPECT_EQ(Encoded(asn::ASN1_CHOICE, 0, alternatives(first, second).data()), written);
}

TEST(Asn1, WritesWhatIsPresent) {
    int value = 5;
    AsnTemplateEntry content[] = {{"value", asn::ASN1_INTEGER, 2, asn::ASN1_OPTIONAL, &value}, {}};
    AsnTemplateEntry entries[] = {{"list", asn::ASN1_STRUCT, asn::ASN1_TAG_SEQUENCE, 0, content},
                                  {"octets", asn::ASN1_OCTET_STRING, 4},
                                  {}};
    // Neither entry is marked present. The list still gives 3000, as its only content is optional,
    // and the octet string gives 0400.
    EXPECT_EQ(Encoded(entries), "30000400") << "empty elements stand for what is missing";
    // This also takes ASN1_OPTIONAL from the integer, which is then mandatory and present.
    entries[0].flags = content[0].flags = asn::ASN1_PRESENT;
    EXPECT_EQ(Encoded(entries), "30030201050400");
    // An integer has no empty form to stand for a missing value, so a mandatory one that isn't
    // marked present makes the whole encoding fail.
    content[0].flags = 0;
    EXPECT_EQ(Encoded(entries), "-1401");
    // Only the ending entry is left: an empty template is a success without octets.
    EXPECT_EQ(Encoded(entries + 2), "");
}

TEST(Asn1, NestingIsLimited) {
    AsnTemplateEntry endless[] = {{"nested", asn::ASN1_STRUCT, asn::ASN1_TAG_SEQUENCE,
                                   asn::ASN1_OPTIONAL | asn::ASN1_PRESENT},
                                  {}};
    // The template contains itself. Reading ends with the data, because the entry is optional;
    // writing finds it present at every level and would never end without a limit.
    endless[0].parm = endless;
    // Gives `levels` sequences, one in the other: 3000 for 1, 30023000 for 2. Octets written under
    // the tag of a sequence serve as the wrapping.
    const auto nested = [](int levels) {
        Bytes der = FromHex("3000");
        while (--levels > 0)
            der = FromHex(
                Encoded(asn::ASN1_OCTET_STRING, asn::ASN1_TAG_SEQUENCE, der.data(), der.size()));
        return ToHex(der);
    };
    // The limit lies somewhere from 20 up to 39 levels; this test doesn't fix it more exactly.
    EXPECT_EQ(Decode(endless, nested(20)), 0);
    EXPECT_EQ(Decode(endless, nested(40)), CC_ERROR_INVALID_ASN1_OBJECT);
    EXPECT_EQ(Encoded(endless), "-1401");
}

TEST(Asn1, CallbacksHandleTheContent) {
    int value = 0;
    // For callbacks the entry is used differently: `parm` is the function, and the place of the
    // length holds the argument that is handed to it. The function gets the content without tag
    // and length.
    const AsnDecodeCallback read = [](CodecContext*, void* arg, const std::uint8_t* content,
                                      std::size_t length, int) {
        return cc_asn1_decode_integer(content, length, static_cast<int*>(arg));
    };
    // The callback hands out a malloc buffer with the content alone; the encoder takes it over and
    // puts tag and length before it.
    const AsnEncodeCallback write = [](CodecContext*, void* arg, std::uint8_t** out,
                                       std::size_t* length, int) {
        *out = static_cast<std::uint8_t*>(std::malloc(1));
        **out = static_cast<std::uint8_t>(*static_cast<int*>(arg));
        *length = 1;
        return 0;
    };
    // The lambdas capture nothing, so they convert to function pointers, which `parm` can carry
    // after a cast. The type has to be that of the direction used, as nothing can check it behind
    // the cast.
    AsnTemplateEntry entries[] = {{"value", asn::ASN1_CALLBACK, kFirst, asn::ASN1_PRESENT,
                                   reinterpret_cast<void*>(read), &value},
                                  {}};
    EXPECT_EQ(Decode(entries, "800107"), 0);
    EXPECT_EQ(value, 7);
    // Five octets are too many for an int, and the callback's error becomes the result of the
    // whole decoding.
    EXPECT_EQ(Decode(entries, "80050102030405"), CC_ERROR_INVALID_ASN1_OBJECT);
    entries[0].parm = reinterpret_cast<void*>(write);
    EXPECT_EQ(Encoded(entries), "800107");
}

// --- Single elements -----------------------------------------------------------------------------

TEST(Asn1, ReadsTagsAndLengths) {
    // The class octet is the first one without its five low bits, so it includes the constructed
    // bit. A longer tag keeps its octets: 7f49 gives 60 and 1F49. At most three octets may follow
    // the first, and at most four may hold the length, where leading zeros are accepted. A first
    // octet of 00 or ff is no error: the result is 0 and there is no element.
    const struct {
        const char* der;
        int result;
        unsigned classOctet;
        unsigned tag;
        std::size_t length;
        std::size_t header; // 0: there is no element
    } cases[] = {
        {"0201ff", 0, 0x00, 0x02, 1, 2},
        {"7f4903010203", 0, 0x60, 0x1F49, 3, 3},
        {"bf818001 00", 0, 0xA0, 0x1F818001, 0, 5},
        {"0481020102", 0, 0x00, 0x04, 2, 3},
        {"0484000000020102", 0, 0x00, 0x04, 2, 6},
        {"0001", 0, 0, 0, 0, 0},
        {"ff01", 0, 0, 0, 0, 0},
        {"04", CC_ERROR_INVALID_ASN1_OBJECT, 0, 0, 0, 0},
        {"040201", CC_ERROR_INVALID_ASN1_OBJECT, 0, 0, 0, 0},
        {"048201", CC_ERROR_INVALID_ASN1_OBJECT, 0, 0, 0, 0},
        {"04850000000000", CC_ERROR_INVALID_ASN1_OBJECT, 0, 0, 0, 0},
        {"30800000", CC_ERROR_INVALID_ASN1_OBJECT, 0, 0, 0, 0}, // no indefinite lengths
        {"1f8180800100", CC_ERROR_INVALID_ASN1_OBJECT, 0, 0, 0, 0},
        {"1f81", CC_ERROR_INVALID_ASN1_OBJECT, 0, 0, 0, 0},
        {"1f01", CC_ERROR_INVALID_ASN1_OBJECT, 0, 0, 0, 0},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.der);
        const Bytes der = FromHex(row.der);
        const std::uint8_t* data = der.data();
        unsigned classOctet = 0;
        unsigned tag = 0;
        std::size_t length = 0;
        EXPECT_EQ(cc_asn1_read_tag(&data, der.size(), &classOctet, &tag, &length), row.result);
        EXPECT_EQ(classOctet, row.classOctet);
        EXPECT_EQ(tag, row.tag);
        EXPECT_EQ(length, row.length);
        if (row.result == 0) {
            // A caller has to test the pointer as well as the result, since 0 with a null pointer
            // means that nothing follows.
            EXPECT_EQ(data, row.header != 0 ? der.data() + row.header : nullptr);
        }
    }
}

TEST(Asn1, FindsAndSkipsElements) {
    // Three elements of four octets each; the first and the last differ only in their class.
    const Bytes der = FromHex("5f2d0165 4f020102 1f2d0166");
    std::size_t length = 0;
    // cc_asn1_find_tag takes the tag as its octets stand, with class: 0x5F2D and 0x1F2D are
    // different tags, and 0x2D alone must not match the second octet of either.
    const auto found = [&](unsigned tag) {
        const std::uint8_t* content =
            cc_asn1_find_tag(nullptr, der.data(), der.size(), tag, &length);
        return content ? ToHex(content, length) : "none";
    };
    EXPECT_EQ(found(0x5F2D), "65");
    EXPECT_EQ(found(0x4F), "0102");
    EXPECT_EQ(found(0x1F2D), "66");
    EXPECT_EQ(found(0x2D), "none");

    // Starts at the second element, 4f020102. cc_asn1_skip_tag takes the flags of templates
    // instead of octets, so 4f is the application class with number 15. With the wrong class it
    // returns null and moves nothing; otherwise it returns the content and moves behind the
    // element.
    const std::uint8_t* data = der.data() + 4;
    std::size_t left = 8;
    EXPECT_FALSE(cc_asn1_skip_tag(nullptr, &data, &left, asn::ASN1_CONTEXT | 15, &length));
    EXPECT_EQ(left, 8u);
    EXPECT_EQ(cc_asn1_skip_tag(nullptr, &data, &left, asn::ASN1_APPLICATION | 15, &length),
              der.data() + 6);
    EXPECT_EQ(data, der.data() + 8);
    EXPECT_EQ(left, 4u);
}

TEST(Asn1, PutsShortElements) {
    const std::uint8_t content[128] = {1, 2};
    std::uint8_t out[200];
    std::uint8_t* next = nullptr;
    // Two octets of content need four with tag and length, so a room of 4 is just enough and 3
    // isn't. Empty content still needs 2.
    EXPECT_EQ(cc_asn1_put_tag(0x80, content, 2, out, 4, &next), 0);
    EXPECT_EQ(next, out + 4);
    EXPECT_EQ(ToHex(out, 4), "80020102");
    EXPECT_EQ(cc_asn1_put_tag(0x80, content, 2, out, 3, nullptr), CC_ERROR_INVALID_ARGUMENTS);
    EXPECT_EQ(cc_asn1_put_tag(0x80, content, 0, out, 1, nullptr), CC_ERROR_INVALID_ARGUMENTS);
    // 200 octets would hold this, but the length is written as one octet, which ends at 127.
    EXPECT_EQ(cc_asn1_put_tag(0x80, content, 128, out, 200, nullptr), CC_ERROR_INVALID_ARGUMENTS);
}

// --- Algorithms ----------------------------------------------------------------------------------

using OwnedAlgorithm = OwnedRecord<AlgorithmIdRecord, cc_asn1_clear_algorithm_id>;

// `id` should have an owner, because the decoder may hang allocated parameters on it.
int DecodeAlgorithm(const std::string& hex, AlgorithmIdRecord& id) {
    return Decode(asn::ASN1_ALGORITHM_ID, asn::ASN1_TAG_SEQUENCE, hex, &id);
}

std::string EncodedAlgorithm(const AlgorithmIdRecord& id) {
    return Encoded(asn::ASN1_ALGORITHM_ID, asn::ASN1_TAG_SEQUENCE, &id);
}

TEST(Asn1, EncryptionWithPasswordGoesRound) {
    const Bytes salt = FromHex("000102030405060708090a0b0c0d0e0f10111213");
    Bytes iv = FromHex("a0a1a2a3a4a5a6a7");
    // OpenSSL writes neither a key length nor the function for the derivation here, since HMAC
    // with SHA-1 is the default of PBKDF2.
    const Owned<X509_ALGOR, X509_ALGOR_free> peer(
        PKCS5_pbe2_set_iv(EVP_des_ede3_cbc(), 5000, const_cast<std::uint8_t*>(salt.data()),
                          static_cast<int>(salt.size()), iv.data(), NID_hmacWithSHA1));
    const std::string hex = WrittenByOpenSsl(peer.get(), i2d_X509_ALGOR);

    OwnedAlgorithm id;
    ASSERT_EQ(DecodeAlgorithm(hex, id), 0);
    // What `parameters` points to depends on the algorithm, so each number is asserted before the
    // cast that relies on it.
    ASSERT_EQ(id.algorithm, ALGORITHM_PBES2);
    const auto& parameters = *static_cast<const Pbes2Params*>(id.parameters);
    ASSERT_EQ(parameters.encryption.algorithm, ALGORITHM_3DES);
    EXPECT_EQ(ToHex(static_cast<const std::uint8_t*>(parameters.encryption.parameters), 8),
              ToHex(iv));
    ASSERT_EQ(parameters.derivation.algorithm, ALGORITHM_PBKDF2);
    const auto& derivation = *static_cast<const Pbkdf2Params*>(parameters.derivation.parameters);
    EXPECT_EQ(ToHex(derivation.salt.value, derivation.salt.length), ToHex(salt));
    EXPECT_EQ(derivation.iterations, 5000);
    // The two elements left out come back as 0 and as SHA-1. Writing must leave them out again, or
    // the comparison with the peer's octets fails.
    EXPECT_EQ(derivation.keyLength, 0);
    EXPECT_EQ(derivation.prf.algorithm, ALGORITHM_SHA1);
    EXPECT_EQ(EncodedAlgorithm(id), hex);
}

TEST(Asn1, AlgorithmsAreKnownByTheirIdentifiers) {
    // SHA-1 may come without parameters, but is written with a NULL. An unknown identifier can be
    // read and leaves -1, though it can't be written. Triple DES needs an initial vector of
    // exactly 8 octets: NULL, 7 and 9 are refused, and the number stays -1.
    const struct {
        const char* der;
        int result;
        int algorithm;
        const char* written;
    } cases[] = {
        {"300d06092a864886f70d0101010500", 0, ALGORITHM_RSA, "300d06092a864886f70d0101010500"},
        {"300706052b0e03021a", 0, ALGORITHM_SHA1, "300906052b0e03021a0500"},
        // Another key's algorithm, with parameters.
        {"301306072a8648ce3d020106082a8648ce3d030107", 0, -1, "-1300"},
        {"300906052b0e0302070500", CC_ERROR_INVALID_ASN1_OBJECT, -1, nullptr},
        {"301006052b0e030207040701020304050607", CC_ERROR_INVALID_ASN1_OBJECT, -1, nullptr},
        {"301206052b0e0302070409010203040506070809", CC_ERROR_INVALID_ASN1_OBJECT, -1, nullptr},
        {"3000", CC_ERROR_ASN1_OBJECT_NOT_FOUND, -1, nullptr},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.der);
        OwnedAlgorithm id;
        EXPECT_EQ(DecodeAlgorithm(row.der, id), row.result);
        EXPECT_EQ(id.algorithm, row.algorithm);
        if (row.written) {
            EXPECT_EQ(EncodedAlgorithm(id), row.written);
        }
    }
    // Without an identifier in the record, the encoder finds it by the number.
    AlgorithmIdRecord byNumber;
    byNumber.algorithm = ALGORITHM_RSA;
    EXPECT_EQ(EncodedAlgorithm(byNumber), cases[0].written);
}

} // namespace
