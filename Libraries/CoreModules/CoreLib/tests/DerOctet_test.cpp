/*
 * Tests a DER element that is decoded from bytes, taken apart into a tree, changed and written
 * again. Der builds an element from hex, Text turns bytes back into hex, and Outcome gives the
 * text of the exception that a call throws. Bytes that were read are returned as they stood, long
 * length forms included, until something within changes; then the headers around the change are
 * written anew in their shortest form.
 */
#include "CoreLib/DerOctet.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "DerText.h"

using test::Der;
using test::Hex;
using test::Outcome;
using test::Text;
using VC::CDerOctet;
using VC::TagClass;

namespace {

std::string Repeated(const std::string& text, int count) {
    std::string result;
    while (count-- > 0)
        result += text;
    return result;
}

// Constructed elements in each other, with lengths of two bytes in their long form.
std::string Nested(int levels) {
    std::string hex;
    for (int inner = 0; inner < levels; ++inner) {
        // Each inner element is a bare header of 4 bytes around the next, so the content is 4
        // bytes per level. At 16000 levels this is 63996, which still fits the two length bytes.
        const int length = 4 * inner;
        const unsigned char header[] = {0x30, 0x82, static_cast<unsigned char>(length >> 8),
                                        static_cast<unsigned char>(length)};
        hex.insert(0, test::ToHex(header, sizeof header));
    }
    return hex;
}

} // namespace

TEST(DerOctet, ReadsTheFirstElement) {
    const struct {
        const char* input;
        TagClass tagClass;
        bool constructed;
        // Numbers from 31 on follow in groups of 7 bits, the top bit marking that more come: 81 00
        // is 1 * 128 + 0. In 8f ff ff ff 7f there are 4 + 28 set bits, the largest number
        // accepted.
        unsigned long number;
        const char* data;
        // Ends with the first element, so the 0102 after 0500 is left out, and a length written in
        // four bytes stays that way.
        const char* octet;
    } cases[] = {
        {"3000", TagClass::Universal, true, 16, "", "3000"},
        {"05000102", TagClass::Universal, false, 5, "", "0500"},
        {"048103112233", TagClass::Universal, false, 4, "112233", "048103112233"},
        {"6f840000000101ff", TagClass::Application, true, 15, "01", "6f840000000101"},
        {"1f810000", TagClass::Universal, false, 128, "", "1f810000"},
        {"9f8fffffff7f00", TagClass::Context, false, 0xFFFFFFFF, "", "9f8fffffff7f00"},
        {"ff1f0100", TagClass::Private, true, 31, "00", "ff1f0100"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.input);
        const CDerOctet element = Der(c.input);
        EXPECT_EQ(element.Class(), c.tagClass);
        EXPECT_EQ(element.Constructed(), c.constructed);
        EXPECT_EQ(element.TagNumber(), c.number);
        EXPECT_EQ(Text(element.Data()), c.data);
        EXPECT_EQ(Text(element.Octet()), c.octet);
    }
}

TEST(DerOctet, RejectsWhatIsNoElement) {
    const struct {
        std::string input;
        // A length of 7fffffff can be represented but exceeds the data, while 80000000 is already
        // too large as a number, hence the different texts. A tag of 10 followed by four empty
        // groups is 2^32, one more than fits.
        const char* text;
    } cases[] = {
        {"", VC::ExcBEREmptyOctet},
        {"1f", VC::ExcBERUnexpectedEndOfOctet},
        {"1f81", VC::ExcBERUnexpectedEndOfOctet},
        {"02", VC::ExcBERUnexpectedEndOfOctet},
        {"028201", VC::ExcBERUnexpectedEndOfOctet},
        {"9f908080800000", VC::ExcBERTagValueOverflow},
        {"3080", VC::ExcBERUnexpectedIndefiniteLength},
        {"020501", VC::ExcBERInconsistentDataLength},
        {"04847fffffff00", VC::ExcBERInconsistentDataLength},
        {"048480000000", VC::ExcBERDataOverflow},
        {"04ff" + Repeated("ff", 127), VC::ExcBERDataOverflow},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Outcome([&] { Der(c.input); }), c.text) << c.input;

    // Decoding the outer element doesn't look at the lengths inside. The error appears when the
    // parts are asked for, and the bytes stay readable after it.
    const CDerOctet broken = Der("3003020501");
    EXPECT_EQ(Outcome([&] { broken.SubOctetList(); }), VC::ExcBERInconsistentDataLength);
    EXPECT_EQ(Text(broken.Octet()), "3003020501");
}

TEST(DerOctet, LimitsNesting) {
    CDerOctet element = Der(Nested(64));
    int levels = 0;
    // The innermost element is only its header of 4 bytes, which ends the walk: 64 elements are 63
    // steps apart.
    for (const CDerOctet* next = &element; next->Octet().size() > 4; ++levels)
        next = next->SubOctetList().front();
    EXPECT_EQ(levels, 63);
    EXPECT_EQ(Outcome([] { Der(Nested(65)); }), VC::ExcFormatDecodingError);
    // Refused like 65 levels; recursion that followed the input to its end could exhaust the
    // stack.
    EXPECT_EQ(Outcome([] { Der(Nested(16000)); }), VC::ExcFormatDecodingError);
}

TEST(DerOctet, WritesHeadersInTheShortestForm) {
    // 30 is the last number that fits the five bits of the first byte, where 31 announces that
    // more bytes follow.
    EXPECT_EQ(Text(CDerOctet::IdentOctets(TagClass::Universal, true, 30)), "3e");
    EXPECT_EQ(Text(CDerOctet::IdentOctets(TagClass::Context, true, 31)), "bf1f");
    EXPECT_EQ(Text(CDerOctet::IdentOctets(TagClass::Application, false, 128)), "5f8100");
    EXPECT_EQ(Text(CDerOctet::LengthOctets(127)), "7f");
    // Lengths up to 127 take one byte; from 128 on, a first byte gives the number of length bytes.
    EXPECT_EQ(Text(CDerOctet::LengthOctets(128)), "8180");
    EXPECT_EQ(Text(CDerOctet::LengthOctets(0x7FFFFFFF)), "847fffffff");
    EXPECT_EQ(Outcome([] { CDerOctet(TagClass::Any, false, 0).Octet(); }), VC::ExcBERIllegalClass);
}

TEST(DerOctet, WritesAgainWhatWasChangedWithin) {
    // Hands out the element inside the tree and not a copy, which is why a change to it reaches
    // the outer element.
    const auto firstLeaf = [](const CDerOctet& element) {
        return element.SubOctetList()[0]->SubOctetList()[0];
    };
    const std::function<void(CDerOctet&)> changes[] = {
        [](CDerOctet& leaf) { leaf.Data(Hex("05")); },
        [](CDerOctet& leaf) { leaf = Der("020105"); },
        [](CDerOctet& leaf) { leaf.Decode(Hex("020105")); },
    };
    for (const auto& change : changes) {
        CDerOctet element = Der("30810a 308103020101 04810100");
        EXPECT_EQ(Text(firstLeaf(element)->Octet()), "020101");
        // Looking at the parts alone doesn't count as a change.
        EXPECT_FALSE(element.Modified());
        EXPECT_EQ(Text(element.Octet()), "30810a30810302010104810100");
        change(*firstLeaf(element));
        EXPECT_TRUE(element.Modified());
        // What wasn't changed keeps its length form.
        EXPECT_EQ(Text(element.Octet()), "3009300302010504810100");
        EXPECT_EQ(Text(element.Data()), "300302010504810100");
        EXPECT_EQ(element, Der("3009300302010504810100"));
    }
}

TEST(DerOctet, InsertsInOrder) {
    const struct {
        void (CDerOctet::*insert)(const CDerOctet&);
        const char* before;
        const char* added;
        // InsertAscending orders by the encoded bytes. InsertByTag looks at the tag alone, class
        // before number, so 49 goes ahead of 81 although its number is higher, and an equal tag
        // goes behind the one already there.
        const char* after;
    } cases[] = {
        {&CDerOctet::InsertLast, "3003020105", "0500", "30050201050500"},
        {&CDerOctet::InsertAscending, "3106040101040103", "040102", "3109040101040102040103"},
        {&CDerOctet::InsertAscending, "310481008100", "810100", "3107810081008101 00"},
        {&CDerOctet::InsertByTag, "310481008300", "8200", "3106810082008300"},
        {&CDerOctet::InsertByTag, "310481008300", "4900", "3106490081008300"},
        {&CDerOctet::InsertByTag, "3104810083 00", "810100", "3107810081010083 00"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.after);
        CDerOctet element = Der(c.before);
        (element.*c.insert)(Der(c.added));
        EXPECT_EQ(element, Der(c.after));
    }
}

TEST(DerOctet, KeepsPrimitiveAndConstructedApart) {
    CDerOctet primitive = Der("0400");
    CDerOctet constructed = Der("3000");
    const std::function<void()> mistakes[] = {
        [&] { primitive.SubOctetList(); },
        [&] { primitive.InsertLast(constructed); },
        [&] { constructed.Data(Hex("0500")); },
    };
    for (const auto& mistake : mistakes)
        EXPECT_EQ(Outcome(mistake), VC::ExcBERInconsistentOperation);
}

TEST(DerOctet, TakesItsOwnPartsAsArguments) {
    CDerOctet element = Der("3005a003020105");
    // The element must be copied before it changes: 5 bytes of old content and a copy of 7 bytes
    // make 0c.
    element.InsertLast(element);
    EXPECT_EQ(Text(element.Octet()), "300ca0030201053005a003020105");
    element.InsertLast(*element.SubOctetList()[0]);
    // The source belongs to the tree that this assignment replaces, so it has to outlive the old
    // content.
    element = *element.SubOctetList()[2];
    EXPECT_EQ(Text(element.Octet()), "a003020105");
    // Removes the content but keeps the tag.
    element.Clear();
    EXPECT_EQ(Text(element.Octet()), "a000");
}

TEST(DerOctet, ComparesEncodings) {
    // Compared byte by byte and not by length first: 0201ff precedes 02020100 because 01 is less
    // than 02 in the second byte, and 0400 follows both though it is shorter.
    const char* const ascending[] = {"0000", "020101", "0201ff", "02020100", "0400", "a000"};
    for (int i = 0; i < 6; ++i) {
        for (int j = 0; j < 6; ++j) {
            const CDerOctet a = Der(ascending[i]);
            const CDerOctet b = Der(ascending[j]);
            EXPECT_EQ(a < b, i < j);
            EXPECT_EQ(a == b, i == j);
            EXPECT_EQ(a >= b, i >= j);
        }
    }
    EXPECT_EQ(CDerOctet(), CDerOctet::null);
}
