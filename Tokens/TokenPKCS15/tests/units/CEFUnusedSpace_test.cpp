/*
 * Checks the list of free places on a card: areas of files, given by path, offset and length, and
 * places for keys, given by a reference. Places are added, taken away, searched, and written to
 * bytes and read again. The outcome is mostly compared as text from TextOf, so the order of the
 * list counts too. That text doesn't show the path of an area.
 */
#include "TokenPKCS15/Classes/CEFUnusedSpace.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>

using VC::ByteVector;

namespace {

CUnusedSpace Area(int offset, int length, unsigned char authId = 0, const char* path = "3F004301") {
    CUnusedSpace space;
    space.area = {ByteVector(path), offset, length};
    space.authId = authId;
    return space;
}

CUnusedSpace KeyPlace(unsigned char reference) {
    CUnusedSpace space;
    space.keyReference = reference;
    return space;
}

// Writes an area as offset+length, with a "p" behind it if its authId isn't 0, and a key place as
// its reference.
std::string TextOf(const CEFUnusedSpace& spaces) {
    std::ostringstream text;
    for (const CUnusedSpace& each : spaces.getUnusedSpaceList()) {
        if (each.isKeyPlace())
            text << "key " << int{each.keyReference} << ", ";
        else
            text << each.area.offset << '+' << each.area.length
                 << (each.authId != 0 ? "p, " : ", ");
    }
    return text.str();
}

} // namespace

TEST(CEFUnusedSpaceTest, JoinsWhatTouches) {
    CEFUnusedSpace spaces;
    for (const CUnusedSpace& each :
         {Area(100, 50), Area(200, 50), Area(0, 10, 0, "3F004302"), KeyPlace(3), KeyPlace(3)})
        spaces.addUnusedSpace(each);
    // The areas at 100 and 200 have a gap of 50 between them and stay apart. The second key place
    // 3 adds nothing.
    EXPECT_EQ(TextOf(spaces), "100+50, 200+50, 0+10, key 3, ");
    // Fills the gap from 150 to 200, so three areas become one from 100 to 250.
    spaces.addUnusedSpace(Area(150, 50));
    EXPECT_EQ(TextOf(spaces), "100+150, 0+10, key 3, ");
}

TEST(CEFUnusedSpaceTest, GivesAwayOnlyWhatIsFree) {
    const struct {
        CUnusedSpace used;
        const char* left;
    } cases[] = {
        {Area(100, 60), "160+140, 400+50, key 3, "},
        {Area(150, 50), "100+50, 200+100, 400+50, key 3, "},
        {Area(100, 200), "400+50, key 3, "},
        {Area(50, 50), "100+200, 400+50, key 3, "}, // it only touches
        {Area(300, 100), "100+200, 400+50, key 3, "},
        {Area(250, 170), "100+150, 420+30, key 3, "},
        {Area(100, 60, 0, "3F004302"), "100+200, 400+50, key 3, "},
        {KeyPlace(3), "100+200, 400+50, "},
    };
    // Each case starts from a new list. Area(250, 170) covers 250 to 420 and so cuts two areas:
    // 100+200 keeps 150 bytes, and 400+50 keeps 30 from 420 on.
    for (const auto& c : cases) {
        CEFUnusedSpace spaces;
        for (const CUnusedSpace& each : {Area(100, 200), Area(400, 50), KeyPlace(3)})
            spaces.addUnusedSpace(each);
        spaces.removeUnusedSpace(c.used);
        EXPECT_EQ(TextOf(spaces), c.left);
    }
}

TEST(CEFUnusedSpaceTest, FindsTheFirstThatFits) {
    CEFUnusedSpace spaces;
    for (const CUnusedSpace& each : {Area(0, 500), Area(600, 40, 1), Area(700, 90, 1), KeyPlace(3)})
        spaces.addUnusedSpace(each);
    // Area 0+500 is long enough but has authId 0, and 600+40 is too short. 700+90 fits and is cut
    // to the 60 bytes asked for.
    const auto found = spaces.findUnusedSpace(true, 60);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->area.offset, 700);
    EXPECT_EQ(found->area.length, 60);
    EXPECT_FALSE(spaces.findUnusedSpace(true, 91));
    spaces.addUnusedSpace(Area(0x7FF0, 1000));
    EXPECT_TRUE(spaces.findUnusedSpace(false, 500));
    // 0+500 served the request for 500. For 501 there is just the area at 0x7FF0, which leaves 16
    // bytes below 0x8000.
    EXPECT_FALSE(spaces.findUnusedSpace(false, 501)); // where no command comes to
}

TEST(CEFUnusedSpaceTest, ReadsWhatItWrote) {
    CEFUnusedSpace spaces;
    CEFUnusedSpace read;
    EXPECT_TRUE(read.Decode(spaces.Encode()));
    EXPECT_EQ(TextOf(read), "");
    for (const CUnusedSpace& each : {Area(1000, 500), Area(600, 40, 0x81), KeyPlace(3)})
        spaces.addUnusedSpace(each);
    ByteVector file = spaces.Encode();
    // Zeros behind the last entry, as in a file with room left, must not disturb the reading.
    file.resize(200, 0);
    EXPECT_TRUE(read.Decode(file));
    EXPECT_EQ(TextOf(read), TextOf(spaces));
    EXPECT_FALSE(read.Decode(ByteVector("300430023F00")));
    // No file is so long.
    EXPECT_TRUE(read.Decode(ByteVector("30123010 04024301 02047FFFFFFF 80047FFFFFFF", 0)));
    read.addUnusedSpace(Area(0, 10));
    // The offset is brought down to 65535 and the length to 0. Unlimited, their sum would overflow
    // a 32-bit int.
    EXPECT_EQ(TextOf(read), "65535+0, 0+10, ");
    // What a change leaves that was broken off.
    ByteVector gap("300E 30020400 8008 0102030405060708", 0);
    // The gap is a whole entry of 14 bytes with an empty path, and Decode passes over it.
    gap += file;
    EXPECT_TRUE(read.Decode(gap));
    EXPECT_EQ(TextOf(read), TextOf(spaces));
    // What is to be wiped stays apart until that is done.
    CUnusedSpace released = Area(640, 20, 0x81);
    // 640+20 touches 600+40 and has the same authId, so without this mark the two would become
    // 600+60.
    released.isToWipe = true;
    spaces.addUnusedSpace(released);
    EXPECT_TRUE(read.Decode(spaces.Encode()));
    EXPECT_EQ(TextOf(read), "1000+500, 600+40p, key 3, 640+20p, ");
    EXPECT_FALSE(read.findUnusedSpace(true, 41));
    EXPECT_EQ(read.takeSpacesToWipe().size(), 1U);
}
