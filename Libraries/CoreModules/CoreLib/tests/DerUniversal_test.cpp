/*
 * Checks the DER value classes in two ways: against hexadecimal text and against what OpenSSL
 * writes for the same value. Tables pass their input through Der and Outcome, so that a result and
 * the text of an exception can stand in the same column. The later tests declare structures on top
 * of CSequence and CSet, take apart a certificate made by OpenSSL and put it together again byte
 * for byte. The last test damages whole encodings one byte at a time. Apart from the tests, a
 * static object checks the shared constants before and after all other statics live.
 */
#include "CoreLib/DerUniversal.h"

#include <gtest/gtest.h>
#include <openssl/asn1.h>
#include <openssl/objects.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <limits>

#include "DerText.h"
#include "TestCertificate.h"

using test::Der;
using test::Hex;
using test::Outcome;
using test::Text;
using test::View;
using VC::CBitString;
using VC::CBoolean;
using VC::CDerOctet;
using VC::CGeneralizedTime;
using VC::CInteger;
using VC::CObjectIdentifier;
using VC::CTime;
using VC::TagClass;

namespace {

// The encoding that OpenSSL gives a value, which is freed.
template <typename T>
std::string OpenSslDer(T* value, int (*encode)(const T*, unsigned char**), void (*release)(T*)) {
    // With a null pointer to start from, the i2d function allocates the buffer itself, so it has
    // to go back through OPENSSL_free. The value is released here too: callers that still need
    // theirs must pass a copy.
    unsigned char* bytes = nullptr;
    const int size = encode(value, &bytes);
    const std::string hex = test::ToHex(bytes, static_cast<std::size_t>(size));
    OPENSSL_free(bytes);
    release(value);
    return hex;
}

// Uses each shared element through a conversion or an encoding, because an element that isn't
// constructed yet, or is already destroyed, would show in its contents.
bool ConstantsWork() {
    return Text(CDerOctet::null) == "0000" && CBoolean::IsTrue && !CBoolean::IsFalse &&
           Text(CBoolean(true)) == "0101ff" && CInteger(CInteger::IsZero) == 0;
}

// Made before all other statics and destroyed after them.
struct FirstAndLast {
    // Checking in both constructor and destructor covers the start and the end of the static
    // lifetime, since statics are destroyed in the reverse order of their construction.
    FirstAndLast() { Check(); }
    ~FirstAndLast() { Check(); }

    static void Check() {
        if (ConstantsWork())
            return;
        std::fputs("The shared elements depend on the order of statics.\n", stderr);
        // No test is running at either moment, so a failed check has to end the process itself.
        // std::exit would run static destructors, and calling it while they are already running is
        // undefined.
        std::_Exit(1);
    }
};
// Lower numbers are constructed first, and those up to 100 are reserved for the implementation, so
// 101 is the earliest that a program may ask for.
[[gnu::init_priority(101)]] FirstAndLast firstAndLast;

} // namespace

// Each reader builds one type from a parsed element and returns its encoding. A context tag stands
// for an implicit one: 800101 read as an integer becomes 020101, while a boolean keeps its 81. The
// constructed a003020101 is no integer, although its contents are. In 03020880 the first content
// byte claims 8 unused bits, where 7 is the limit. An explicit tag must hold exactly one element,
// so both a100 and a10405000500 fail.
TEST(DerUniversal, ChecksAndRetagsWhatWasRead) {
    const std::string bad = VC::ExcFormatDecodingError;
    const auto boolean = [](const CDerOctet& o) { return Text(CBoolean(o)); };
    const auto integer = [](const CDerOctet& o) { return Text(CInteger(o)); };
    const auto enumerated = [](const CDerOctet& o) { return Text(VC::CEnum(o)); };
    const auto bits = [](const CDerOctet& o) { return Text(CBitString(o)); };
    const auto oid = [](const CDerOctet& o) { return Text(CObjectIdentifier(o)); };
    const auto time = [](const CDerOctet& o) { return Text(CTime(o)); };
    const auto generalized = [](const CDerOctet& o) { return Text(CGeneralizedTime(o)); };
    // This one keeps the tag 80 it is given instead of writing tag 4, but still refuses another
    // universal tag (0c) and a constructed string (24).
    const auto octets = [](const CDerOctet& o) { return Text(VC::CUniversalOctet<false, 4>(o)); };
    const auto setOf = [](const CDerOctet& o) { return Text(VC::CSetOf(o)); };
    const auto sequence = [](const CDerOctet& o) { return Text(VC::CSequence(o)); };
    const auto explicitTag = [](const CDerOctet& o) { return Text(VC::CExplicitTag(o).Value()); };
    const struct {
        std::function<std::string(const CDerOctet&)> read;
        const char* input;
        std::string expected;
    } cases[] = {
        {boolean, "010105", "010105"},
        {boolean, "810100", "810100"},
        {boolean, "0102ffff", bad},
        {boolean, "020100", bad},
        {integer, "02020001", "02020001"},
        {integer, "0a0101", "0a0101"},
        {integer, "800101", "020101"},
        {integer, "0200", bad},
        {integer, "040101", bad},
        {integer, "a003020101", bad},
        {enumerated, "020101", "0a0101"},
        {bits, "80020780", "03020780"},
        {bits, "0300", bad},
        {bits, "03020880", bad},
        {oid, "0600", "0600"},
        {oid, "80012a", "06012a"},
        {oid, "04012a", bad},
        {time, "1700", "1700"},
        {time, "1900", bad},
        {generalized, "8000", "1800"},
        {generalized, "1700", bad},
        {octets, "800101", "800101"},
        {octets, "0c0101", bad},
        {octets, "2400", bad},
        {setOf, "a0020500", "31020500"},
        {setOf, "3000", bad},
        {setOf, "1100", bad},
        {sequence, "a0020500", "30020500"},
        {sequence, "3100", bad},
        {explicitTag, "a1020500", "0500"},
        {explicitTag, "a10405000500", bad},
        {explicitTag, "a100", bad},
        {explicitTag, "8100", bad},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Outcome([&] { return c.read(Der(c.input)); }), c.expected) << c.input;
}

// The values lie on both sides of the points where the encoding grows by a byte. For example 127
// is 7f, but 128 needs 0080 to stay positive; -128 is 80, but -129 needs ff7f.
TEST(DerUniversal, WritesIntegersAsOpenSslDoes) {
    for (const int value : {0, 1, -1, 127, 128, -128, -129, 255, 256, 32767, 32768, -32769, 8388608,
                            std::numeric_limits<int>::max(), std::numeric_limits<int>::min()}) {
        // OpenSslDer frees this object, so it must not be used after the comparison.
        ASN1_INTEGER* const expected = ASN1_INTEGER_new();
        ASN1_INTEGER_set_int64(expected, value);
        EXPECT_EQ(Text(CInteger(value)), OpenSslDer(expected, i2d_ASN1_INTEGER, ASN1_INTEGER_free));
        EXPECT_EQ(CInteger(value), value);
    }
    EXPECT_EQ(Text(VC::CEnum(5)), "0a0105");
}

// A leading byte may go only while the next one still shows the same sign. As a signed number
// 000080 shrinks to 0080 and no further, because 80 alone would be -128. As an unsigned number
// ffff gets a zero in front, giving 00ffff.
TEST(DerUniversal, StoresNumbersInTheirShortestForm) {
    const struct {
        const char* number;
        const char* asSigned;
        const char* asUnsigned;
    } cases[] = {
        {"000080", "0080", "0080"}, {"000001", "01", "01"}, {"ffff", "ff", "00ffff"},
        {"ff7f", "ff7f", "00ff7f"}, {"80", "80", "0080"},   {"0000", "00", "00"},
    };
    for (const auto& c : cases) {
        // Both setters work on the same object, so the second also shows that nothing of the first
        // value remains.
        CInteger integer;
        integer.Value(Hex(c.number));
        EXPECT_EQ(Text(integer.Value()), c.asSigned);
        integer.UnsignedValue(Hex(c.number));
        EXPECT_EQ(Text(integer.Value()), c.asUnsigned);
    }
    // The contents 0080000000 stand for 2147483648, one more than the largest int. They can be
    // read as unsigned bytes, without the sign byte, but converting them to a number overflows.
    CInteger integer(Der("02050080000000"));
    EXPECT_EQ(Text(integer.UnsignedValue()), "80000000");
    EXPECT_EQ(Outcome([&] { return std::to_string(integer); }), VC::ExcBERDataOverflow);
    // An integer has at least one content byte, so an empty number is refused instead of being
    // stored as zero.
    EXPECT_EQ(Outcome([&] { integer.UnsignedValue(VC::ByteVectorBase()); }),
              VC::ExcIllegalParameter);
}

TEST(DerUniversal, StoresBitsAsOpenSslDoes) {
    CBitString bits;
    ASN1_BIT_STRING* const expected = ASN1_BIT_STRING_new();
    // Makes the same change on both sides and compares after each step. Bit n is in byte n / 8,
    // counted from the highest bit, so bit 9 alone gives 0303060040: six unused bits, then 00 and
    // 40. Clearing a bit must also drop the zero bytes at the end, and clearing bit 100 of an
    // empty string must not lengthen it.
    const auto set = [&](int n, bool on) {
        bits.Set(n, on);
        ASN1_BIT_STRING_set_bit(expected, n, on);
        // A duplicate goes in because OpenSslDer frees its argument, while expected is needed for
        // the next step.
        EXPECT_EQ(Text(bits),
                  OpenSslDer(ASN1_STRING_dup(expected), i2d_ASN1_BIT_STRING, ASN1_BIT_STRING_free));
        EXPECT_EQ(bits.IsSet(n), on);
    };
    set(100, false);
    set(9, true);
    set(0, true);
    set(31, true);
    set(31, false);
    set(9, false);
    set(0, false);
    ASN1_BIT_STRING_free(expected);

    // Asking for a bit beyond the end is allowed and gives false; no storage is needed for it. A
    // negative number is refused when setting.
    EXPECT_FALSE(bits.IsSet(std::numeric_limits<int>::max()));
    EXPECT_EQ(Outcome([&] { bits.Set(-1, true); }), VC::ExcIllegalParameter);
}

// The first two numbers share one sub-identifier, 40 * first + second. So "2 47" gives 127, the
// last value that fits in one byte, and "2 48" gives 128, which takes two. "2 4294967215" gives
// 4294967295, the largest value in 32 bits.
TEST(DerUniversal, ConvertsObjectIdentifiersAsOpenSslDoes) {
    for (const std::string text : {"1 2 840 113549 1 1 1", "0 0", "0 39 1", "1 39", "2 0 0", "2 47",
                                   "2 48", "2 999 127 128", "2 4294967215", "1 3 4294967295"}) {
        std::string dotted = text;
        // CObjectIdentifier separates the numbers by blanks, OpenSSL by dots. The 1 passed to
        // OBJ_txt2obj below makes it accept numbers only, no names.
        std::replace(dotted.begin(), dotted.end(), ' ', '.');
        const CObjectIdentifier oid(text);
        EXPECT_EQ(Text(oid),
                  OpenSslDer(OBJ_txt2obj(dotted.c_str(), 1), i2d_ASN1_OBJECT, ASN1_OBJECT_free));
        EXPECT_EQ(std::string(oid), text);
    }
}

// The second number may exceed 39 only after a 2. "2 4294967216" fails because adding 80 gives
// 4294967296, beyond 32 bits, whereas a later number may use all 64. Reading stops at the first
// word that is no number: from "  1   2 840 prime 5 " only 1 2 840 remains, encoded as 2a8648.
TEST(DerUniversal, RejectsBadObjectIdentifiers) {
    const struct {
        const char* text;
        std::string expected;
    } texts[] = {
        {"", VC::ExcBERIllegalObjectIdentifier},
        {"1", VC::ExcBERIllegalObjectIdentifier},
        {"3 1", VC::ExcBERIllegalObjectIdentifier},
        {"1 40", VC::ExcBERIllegalObjectIdentifier},
        {"1 -2", VC::ExcBERIllegalObjectIdentifier},
        {"1.2.840", VC::ExcBERIllegalObjectIdentifier},
        {"2 4294967216", VC::ExcBERDataOverflow},
        {"1 2 18446744073709551616", VC::ExcBERDataOverflow},
        {"  1   2 840 prime 5 ", "06032a8648"},
        {"1 2 18446744073709551615", "060b2a81ffffffffffffffff7f"},
    };
    for (const auto& c : texts)
        EXPECT_EQ(Outcome([&] { return Text(CObjectIdentifier(c.text)); }), c.expected) << c.text;

    // These are accepted as elements and fail only when converted to text. 2a86 ends on a byte
    // that announces another one. In 9080808000 the five groups of seven bits make 16 * 2^28 =
    // 4294967296, one more than a sub-identifier may be when read.
    const struct {
        const char* input;
        const char* expected;
    } encodings[] = {
        {"0600", VC::ExcBEREmptyOctet},
        {"06022a86", VC::ExcBERUnexpectedEndOfOctet},
        {"06062a9080808000", VC::ExcBEROIDSubIdentifierOverflow},
    };
    for (const auto& c : encodings) {
        // Constructed outside Outcome on purpose: an exception at this point would fail the test
        // instead of matching the expected text.
        const CObjectIdentifier oid(Der(c.input));
        EXPECT_EQ(Outcome([&] { return std::string(oid); }), c.expected) << c.input;
    }
}

// The years 1950 to 2049 are written as UTCTime with two digits, others as GeneralizedTime, so the
// dates sit right at both ends of that range and just past the upper one.
TEST(DerUniversal, WritesTimesAsOpenSslDoes) {
    for (const char* const text :
         {"19500101000000", "19991231235959", "20491231235959", "20500101000000"}) {
        CTime time;
        time.Value(text);
        ASN1_TIME* const expected = ASN1_TIME_new();
        // CTime leaves out the zone, but OpenSSL wants the Z. The X509 variant also changes to
        // UTCTime where the year allows it, which the plain ASN1_TIME_set_string would not do for
        // this text.
        ASN1_TIME_set_string_X509(expected, (std::string(text) + 'Z').c_str());
        EXPECT_EQ(Text(time), OpenSslDer(expected, i2d_ASN1_TIME, ASN1_TIME_free));
        EXPECT_EQ(time.Value(), text);
    }
}

TEST(DerUniversal, ReadsOnlyTimes) {
    // Builds the element from a tag number and plain characters, so the cases can show the time as
    // it is written in the encoding. A year of 50 means 1950 and 49 means 2049. Zone and fraction
    // are accepted but not used: +0100 doesn't move the hour.
    const auto read = [](unsigned long number, const std::string& contents) {
        CDerOctet element(TagClass::Universal, false, number);
        element.Data(Hex(test::ToHex(test::Bytes(contents.begin(), contents.end()))));
        return Outcome([&] { return CTime(element).Value(); });
    };
    EXPECT_EQ(read(23, "500229120000Z"), "19500229120000");
    EXPECT_EQ(read(23, "490229120000+0100"), "20490229120000");
    // Length is checked before the digits. Without seconds, 4902291200Z is too short; with +0100
    // the text is long enough, but a plus sign stands where the seconds belong. The two lengths of
    // GeneralizedTime below show the same difference.
    EXPECT_EQ(read(23, "4902291200Z"), VC::ExcBERInconsistentDataLength);
    EXPECT_EQ(read(23, "4902291200+0100"), VC::ExcFormatDecodingError);
    EXPECT_EQ(read(24, "20240229120000.5Z"), "20240229120000");
    EXPECT_EQ(read(24, "2024022912000"), VC::ExcBERInconsistentDataLength);
    EXPECT_EQ(read(24, "2024022912000Z"), VC::ExcFormatDecodingError);

    // The setter takes exactly fourteen digits and no zone, from 1950 on.
    for (const char* const text : {"19491231235959", "2024022912000", "2024022912000Z"})
        EXPECT_EQ(Outcome([&] { CTime().Value(text); }), VC::ExcIllegalParameter);
    // With an explicit tag number the year must suit it: 23 has no room for 2050, and 22 is no
    // time at all.
    EXPECT_EQ(Outcome([] { return CTime(23, "20500101000000").Value(); }), VC::ExcIllegalParameter);
    EXPECT_EQ(Outcome([] { return CTime(22, "20240101000000").Value(); }), VC::ExcIllegalParameter);
}

// Unlike CTime, this class keeps the Z in its value and requires it on input. The length byte 0f
// counts the 14 digits and the Z.
TEST(DerUniversal, KeepsTheTextOfGeneralizedTimes) {
    EXPECT_EQ(Text(CGeneralizedTime("20240229120000Z")), "180f32303234303232393132303030305a");
    EXPECT_EQ(Outcome([] { return CGeneralizedTime("20240229120000").Value(); }),
              VC::ExcIllegalParameter);

    // OpenSSL knows whether the text is a time, and which.
    for (const bool withMilliseconds : {false, true}) {
        const std::string now = CGeneralizedTime().Now(withMilliseconds).Value();
        // Fourteen digits and the Z make 15; a point and three digits for the milliseconds make
        // 19.
        EXPECT_EQ(now.size(), withMilliseconds ? 19U : 15U);
        ASN1_GENERALIZEDTIME* const time = ASN1_GENERALIZEDTIME_new();
        ASSERT_EQ(ASN1_GENERALIZEDTIME_set_string(time, now.c_str()), 1) << now;
        // Starts at 1 so that the check for 0 also fails when ASN1_TIME_diff fails and sets
        // nothing.
        int days = 1;
        int seconds = 0;
        // The null pointer stands for the current time. The few seconds allowed below leave room
        // for a slow machine.
        ASN1_TIME_diff(&days, &seconds, time, nullptr);
        EXPECT_EQ(days, 0);
        EXPECT_LE(std::abs(seconds), 5);
        ASN1_GENERALIZEDTIME_free(time);
    }
}

namespace {

// Has one member of each kind: mandatory, implicit, with a default value, explicit, and one of any
// type. The last stands at the end because it would match whatever follows.
class Sample : public VC::CSequence {
public:
    Sample() { Declare(); }
    explicit Sample(const CDerOctet& o) : CSequence(o) {
        // The members must be declared before Decode, which assigns the elements to them. The base
        // constructor can't do it, as the declarations belong to the derived class.
        Declare();
        Decode();
    }

private:
    void Declare() {
        using namespace VC::Asn1;
        Define("number", Integer);
        Define("implicit", Context(0), Implicit | Optional);
        // No flags, but a default: when the member is missing, reading gives this value, and a
        // member equal to it isn't written.
        Define("flag", Boolean, 0, &CBoolean::IsFalse);
        Define("explicit", Context(1), Explicit | Optional);
        Define("any", Any, Optional);
    }
};

class Certificate : public VC::CSequence {
public:
    explicit Certificate(const CDerOctet& o) : CSequence(o) {
        using namespace VC::Asn1;
        Define("tbsCertificate", Sequence);
        Define("signatureAlgorithm", Sequence);
        Define("signatureValue", BitString);
        Decode();
    }
};

class TbsCertificate : public VC::CSequence {
public:
    explicit TbsCertificate(const CDerOctet& o) : CSequence(o) {
        using namespace VC::Asn1;
        // A certificate of version 1 leaves this out, hence zero as the default; version 3 is
        // stored as 2.
        Define("version", Context(0), Explicit, &CInteger::IsZero);
        Define("serialNumber", Integer);
        Define("signature", Sequence);
        Define("issuer", Sequence);
        Define("validity", Sequence);
        Define("subject", Sequence);
        Define("subjectPublicKeyInfo", Sequence);
        Define("issuerUniqueID", Context(1), Implicit | Optional);
        Define("subjectUniqueID", Context(2), Implicit | Optional);
        Define("extensions", Context(3), Explicit | Optional);
        Decode();
    }
};

class SampleSet : public VC::CSet {
public:
    explicit SampleSet(const CDerOctet& o) : CSet(o) {
        using namespace VC::Asn1;
        // Declared in the opposite order of the tags, so that OrdersSets can tell sorting by tag
        // from writing in the order of declaration.
        Define("two", Context(2), Implicit);
        Define("one", Context(1), Implicit | Optional);
        Decode();
    }
};

test::Bytes EcKey() {
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(EVP_EC_gen("P-256"),
                                                                  EVP_PKEY_free);
    // The first call only gives the size. The second moves the pointer it gets past what it wrote,
    // hence the separate variable next.
    test::Bytes bytes(static_cast<std::size_t>(i2d_PrivateKey(key.get(), nullptr)));
    unsigned char* next = bytes.data();
    i2d_PrivateKey(key.get(), &next);
    return bytes;
}

// Converts every value in the structure, and marks it as changed.
void ReadAll(CDerOctet& element) {
    if (element.Constructed()) {
        for (CDerOctet* const child : element.SubOctetList())
            ReadAll(*child);
        return;
    }
    // Goes by the number alone, whatever the class, so context tags are read as these types as
    // well. An exception from a type with its own case reaches the caller; only the default case
    // absorbs it, since strings and the like often are no integers.
    switch (element.TagNumber()) {
    case 1:
        static_cast<void>(static_cast<bool>(CBoolean(element)));
        break;
    case 3:
        // Bit 300 lies in byte 37, so a shorter string has to grow. The change is made in a
        // temporary, and element must keep its contents.
        CBitString(element).Set(CBitString(element).IsSet(7) ? 7 : 300, true);
        break;
    case 6:
        static_cast<void>(std::string(CObjectIdentifier(element)));
        break;
    case 23:
    case 24:
        CTime(element).Value();
        break;
    default:
        Outcome([&] { return std::to_string(CInteger(element)); });
    }
    // The same tag again changes no byte, so Octet must still give back the input.
    element.Tag(element.Class(), element.TagNumber());
}

} // namespace

// Each case adds one member to the number 5 and expects exact bytes; reading those and encoding
// again must give them back. An implicit tag replaces the original one but keeps the constructed
// bit: a boolean turns from 01 to 80, a sequence from 30 to a0. An explicit tag is put around the
// whole element, as in a103020105. The flag is written only when it is true.
TEST(DerStructure, WritesAndReadsDeclaredMembers) {
    const struct {
        std::function<void(Sample&)> set;
        const char* expected;
    } cases[] = {
        {[](Sample&) {}, "3003020105"},
        {[](Sample& s) { s.Member("implicit", CBoolean(true)); }, "30060201058001ff"},
        {[](Sample& s) { s.Member("implicit", VC::CSequence()); }, "3005020105a000"},
        {[](Sample& s) { s.Member("flag", CBoolean(false)); }, "3003020105"},
        {[](Sample& s) { s.Member("flag", CBoolean(true)); }, "30060201050101ff"},
        {[](Sample& s) { s.Member("explicit", CInteger(5)); }, "3008020105a103020105"},
        {[](Sample& s) { s.Member("any", Der("5f2001aa")); }, "30070201055f2001aa"},
    };
    for (const auto& c : cases) {
        Sample written;
        written.Member("number", CInteger(5));
        c.set(written);
        written.Encode();
        EXPECT_EQ(Text(written), c.expected);
        Sample read(Der(c.expected));
        read.Encode();
        EXPECT_EQ(Text(read), c.expected);
    }

    // The missing flag yields its default, and the missing optional member yields the null
    // element, so both can be read without asking first whether they were there.
    const Sample read(Der("30080201058001ff0500"));
    EXPECT_TRUE(CBoolean(read.Member("implicit")));
    EXPECT_FALSE(CBoolean(read.Member("flag")));
    EXPECT_EQ(read.Member("explicit"), CDerOctet::null);
    EXPECT_EQ(Text(read.Member("any")), "0500");
    EXPECT_EQ(CInteger(Sample(Der("3008020105a103020107")).Member("explicit")), 7);

    // An element 0000 ends the assignment of members: the 0500 behind it fits "any", but isn't
    // taken for it.
    const Sample nothing(Der("30070201050000 0500"));
    EXPECT_EQ(nothing.Member("any"), CDerOctet::null);
    EXPECT_EQ(nothing.Unread().size(), 2U);
}

// Names are compared with their case, so "Number" is unknown for reading and writing alike. Order
// counts in a sequence: with the flag in front, the number counts as missing even though it
// follows.
TEST(DerStructure, RefusesMissingAndUnknownMembers) {
    Sample sample;
    EXPECT_EQ(Outcome([&] { sample.Encode(); }), VC::ExcBERMandatoryDataMissing);
    EXPECT_EQ(Outcome([&] { return Text(sample.Member("Number")); }), VC::ExcIllegalParameter);
    EXPECT_EQ(Outcome([&] { return Text(sample.Member("Number", CInteger(1))); }),
              VC::ExcIllegalParameter);
    for (const char* const input : {"3000", "30060101ff020105"})
        EXPECT_EQ(Outcome([&] { return Text(Sample(Der(input))); }),
                  VC::ExcBERMandatoryDataMissing);
}

TEST(DerStructure, OrdersSets) {
    // The elements 8300 and 020105 belong to no declared member. A set skips them when reading and
    // leaves them out when encoding, which makes the length shrink from 11 to 6.
    SampleSet set(Der("310b8101018300020105820102"));
    EXPECT_EQ(Text(set.Member("two")), "820102");
    set.Encode();
    EXPECT_EQ(Text(set), "3106810101820102");

    // A set-of sorts its elements by their encoding as DER demands, while a sequence-of keeps the
    // order of insertion.
    VC::CSetOf setOf;
    VC::CSequenceOf sequenceOf;
    for (const char* const element : {"040102", "040101"}) {
        setOf.Insert(Der(element));
        sequenceOf.Insert(Der(element));
    }
    EXPECT_EQ(Text(setOf), "3106040101040102");
    EXPECT_EQ(Text(sequenceOf), "3006040102040101");
}

TEST(DerStructure, ReadsCertificatesAsOpenSslDoes) {
    const test::Bytes input = test::MakeCertificate(EVP_EC_gen("P-256"), 1);
    const unsigned char* next = input.data();
    const std::unique_ptr<X509, decltype(&X509_free)> expected(
        d2i_X509(nullptr, &next, static_cast<long>(input.size())), X509_free);

    Certificate certificate{CDerOctet(View(input))};
    TbsCertificate tbs(certificate.Member("tbsCertificate"));
    EXPECT_EQ(CInteger(tbs.Member("version")), X509_get_version(expected.get()));
    EXPECT_EQ(CInteger(tbs.Member("serialNumber")),
              ASN1_INTEGER_get(X509_get0_serialNumber(expected.get())));
    // The validity has no class of its own here; its first child is notBefore, the second
    // notAfter.
    const CTime notBefore(*tbs.Member("validity").SubOctetList()[0]);
    // Overwrites notAfter in OpenSSL's copy with the text that CTime read for notBefore. The
    // comparison that follows gives 0 only if this is the same moment as OpenSSL's own notBefore.
    EXPECT_EQ(ASN1_TIME_set_string_X509(X509_getm_notAfter(expected.get()),
                                        (notBefore.Value() + 'Z').c_str()),
              1);
    EXPECT_EQ(
        ASN1_TIME_compare(X509_get0_notAfter(expected.get()), X509_get0_notBefore(expected.get())),
        0);

    // Encodes from the inside out: the outer structure takes over the finished inner one. As DER
    // has one encoding for each value, the result must equal the input.
    tbs.Encode();
    certificate.Member("tbsCertificate", tbs);
    certificate.Encode();
    EXPECT_EQ(certificate.Octet(), View(input));
}

// Broken input may only lead to the exceptions of the card stack.
TEST(DerStructure, SurvivesEveryChangedByte) {
    // Builds 60 sequences, one inside the other, from the innermost 3000 outwards. Each length
    // counts what was there before it, and the largest, 118, still fits in a single length byte.
    test::Bytes nested;
    for (unsigned char length = 0; length < 120; length += 2)
        nested.insert(nested.begin(), {0x30, length});

    for (const test::Bytes& original :
         {test::MakeCertificate(EVP_EC_gen("P-256"), 0), EcKey(), nested}) {
        CDerOctet element(View(original));
        ReadAll(element);
        EXPECT_EQ(element.Octet(), View(original));

        // Every proper beginning has to fail, the empty one included, because the outermost length
        // promises more bytes than are left.
        for (std::size_t i = 0; i < original.size(); ++i) {
            const test::Bytes truncated(original.begin(), original.begin() + static_cast<long>(i));
            EXPECT_THROW(CDerOctet{View(truncated)}, VC::CardFrameworkException);

            const unsigned char byte = original[i];
            // 0x20 is the bit for constructed elements, 0x80 in a length means that its end isn't
            // given, and one more or less shifts the borders of elements. The cast wraps, so 0 - 1
            // becomes 0xFF.
            for (const int value : {0, 0x7F, 0x80, 0xFF, byte ^ 0x20, byte - 1, byte + 1}) {
                test::Bytes changed = original;
                changed[i] = static_cast<unsigned char>(value);
                // Outcome absorbs a CardFrameworkException and nothing else, so another kind still
                // fails the test. Its result is ignored because some changes leave the input
                // valid; what was readable must then survive another round of encoding and
                // parsing.
                Outcome([&] {
                    CDerOctet broken{View(changed)};
                    ReadAll(broken);
                    EXPECT_EQ(CDerOctet(broken.Octet()), broken);
                });
            }
        }
    }
}
