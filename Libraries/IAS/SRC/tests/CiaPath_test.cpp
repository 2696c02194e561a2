// Paths on a card: read, written, joined and taken apart.
#include "IAS/SRC/CardInformation/CiaPath.h"

#include "CoreLib/tests/DerText.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using IAS::CCiaPath;
using test::Hex;
using test::Outcome;
using test::Text;

const VC::ByteVector kNone;

// An empty text for aid gives a path outside of any application.
CCiaPath In(const char* aid, const char* path) {
    return CCiaPath(Hex(aid), Hex(path));
}

// Shows all parts in one line, such as "2 /5015#99" for a tag or "1 /3f005015@0+256" for a window
// into the file. An index of -1 means that there is no window, and its length is then left out.
std::string Show(const CCiaPath& path) {
    return std::to_string(path.type()) + " " + Text(path.aid()) + "/" + Text(path.efidOrPath()) +
           (path.tag().empty() ? "" : "#" + Text(path.tag())) +
           (path.index() == -1
                ? ""
                : "@" + std::to_string(path.index()) + "+" + std::to_string(path.length()));
}

TEST(CiaPathTest, IsReadAndWritten) {
    // The four types are a plain path, a path with a tag (a0), an application with a path (a1) and
    // an application with a tag (a2). In the last case a length comes without an index; it is
    // ignored and not written again.
    const struct {
        const char* der;
        const char* path;
        const char* written = nullptr; // the same when null
    } cases[] = {
        {"300604043f005015", "1 /3f005015"},
        {"300d04043f0050150201008002 0100", "1 /3f005015@0+256"},
        {"30020400", "1 /"},
        {"3009a007 040199 04025015", "2 /5015#99"},
        {"300da00b 040199 040650150000 0000", "2 /501500000000#99"},
        {"300da10b 4f05a000000001 04025015", "3 a000000001/5015"},
        {"300ca20a 4f05a000000001 040199", "4 a000000001/#99"},
        {"300704025015800105", "1 /5015", "300404025015"},
    };
    for (const auto& c : cases) {
        const CCiaPath path(Hex(c.der));
        EXPECT_EQ(Show(path), c.path);
        EXPECT_EQ(path.encode(), Hex(c.written == nullptr ? c.der : c.written)) << c.der;
    }
}

TEST(CiaPathTest, BadBytesAreRefused) {
    // The index in the second case has the value 1 but takes five bytes, and that alone makes it
    // an overflow. An empty application identifier counts as a missing one.
    const struct {
        const char* der;
        const char* failure;
    } cases[] = {
        {"300704025015020105", VC::ExcFormatDecodingError}, // a window without an end
        {"300e0402501502050000000001800105", VC::ExcBERDataOverflow},
        {"3003020105", VC::ExcFormatDecodingError},
        {"3004a3020400", VC::ExcFormatDecodingError},
        {"3004a1024f00", VC::ExcBERMandatoryDataMissing},
        {"3000", VC::ExcBERMandatoryDataMissing},
        {"040400000000", VC::ExcFormatDecodingError},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Outcome([&] { CCiaPath(Hex(c.der)); }), c.failure) << c.der;
}

TEST(CiaPathTest, TakesWhatItsTypeAllows) {
    CCiaPath path;
    EXPECT_TRUE(path.isNull());
    // A path that is still null takes its type from what is set: an application makes it
    // AppFileRef, and a tag in addition AppTagRef.
    path.setAid(Hex("a000000001"));
    EXPECT_EQ(path.type(), CCiaPath::AppFileRef);
    path.setTag(Hex("99"));
    EXPECT_EQ(path.type(), CCiaPath::AppTagRef);

    // A path that was read as a plain one keeps its type, so it takes neither an application nor a
    // tag.
    CCiaPath fixed(Hex("300404025015"));
    EXPECT_EQ(Outcome([&] { fixed.setAid(Hex("a000000001")); }), VC::ExcIllegalParameter);
    EXPECT_EQ(Outcome([&] { fixed.setTag(Hex("99")); }), VC::ExcIllegalParameter);
    // Setting nothing is allowed, as it leaves the type as it is.
    fixed.setAid(kNone);
    EXPECT_EQ(Show(fixed), "1 /5015");
    EXPECT_EQ(Outcome([] { CCiaPath(kNone, kNone, kNone); }), VC::ExcIllegalParameter);
}

TEST(CiaPathTest, LeadsToFoldersAndFiles) {
    // Identifiers have two bytes. An odd byte at the end tells how to select the path and is not
    // part of it: with 08 it starts at the master file, so the parent of 501508 is 3f00, while
    // 5015 alone has an empty parent. The value 04 is refused. A path within an application must
    // not start at 3f00 to have a parent, and a path with a tag has neither parent nor identifier.
    const struct {
        CCiaPath path;
        const char* parent;
        const char* fid;
    } cases[] = {
        {In("", "3f0050154401"), "1 /3f005015", "4401"},
        {In("", "3f00"), "1 /", "3f00"},
        {In("", "5015"), "1 /", "5015"},
        {In("", "501508"), "1 /3f00", "5015"},
        {In("", "3f00501508"), "1 /3f00", "5015"},
        {In("", "50154401 01"), "1 /5015", "4401"},
        {In("", "501504"), VC::ExcIllegalParameter, "5015"},
        {In("", "08"), "1 /", VC::ExcFail},
        {In("", ""), VC::ExcFail, VC::ExcFail},
        {In("a0", "50004401"), "3 a0/5000", "4401"},
        {In("a0", "3f005015"), VC::ExcIllegalParameter, "5015"},
        {CCiaPath(kNone, Hex("5015"), Hex("99")), VC::ExcFail, VC::ExcFail},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(Show(c.path));
        EXPECT_EQ(Outcome([&] { return Show(c.path.parent()); }), c.parent);
        EXPECT_EQ(Outcome([&] { return Text(c.path.fid()); }), c.fid);
    }
}

TEST(CiaPathTest, AreJoinedAndTakenApart) {
    // A window of 8 bytes from index 4 on, to see which side of a sum keeps its window.
    CCiaPath window = In("", "4400");
    window.setIndex(4);
    window.setLength(8);
    const CCiaPath object(kNone, Hex("5015"), Hex("99"));
    // A sum appends the right path and writes a shared folder once: 3f005000 and 50004400 give
    // 3f0050004400. A right path that starts at 3f00 or names an application replaces the left
    // one. Only the window of the right path is kept. A difference takes the right path off the
    // start of the left one; if the right path belongs elsewhere, the left one either stays whole
    // or the call fails, as the cases show.
    const struct {
        CCiaPath left;
        CCiaPath right;
        const char* sum;
        const char* difference;
    } cases[] = {
        {In("", "3f005000"), In("", "50004400"), "1 /3f0050004400", VC::ExcFail},
        {In("", "3f005000"), window, "1 /3f0050004400@4+8", VC::ExcFail},
        {window, In("", "5000"), "1 /44005000", VC::ExcFail},
        {In("a0", "5000"), In("", "3f001234"), "1 /3f001234", "3 a0/5000"},
        {In("a0", "50004401"), In("a0", "5000"), "3 a0/5000", "1 /4401"},
        {In("a0", "5000"), In("a0", "5000"), "3 a0/5000", "1 /"},
        {In("a0", "5000"), In("", "4401"), "3 a0/50004401", VC::ExcFail},
        {In("a0", "5015"), In("a1", "5015"), "3 a1/5015", "3 a0/5015"},
        {In("", "3f0050154401"), In("", "3f005015"), "1 /3f005015", "1 /4401"},
        {In("", "3f005015"), In("", "440104"), VC::ExcIllegalParameter, VC::ExcIllegalParameter},
        {object, object, VC::ExcFail, VC::ExcFail},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(Show(c.left) + ", " + Show(c.right));
        EXPECT_EQ(Outcome([&] { return Show(c.left + c.right); }), c.sum);
        EXPECT_EQ(Outcome([&] { return Show(c.left - c.right); }), c.difference);
    }
    // The same identifier is not the same path when one of them is relative and the other starts
    // at the master file.
    EXPECT_NE(In("", "5015"), In("", "501508"));
    // The window counts in a comparison, too.
    EXPECT_NE(window, In("", "4400"));
}

} // namespace
