// Whatever bytes a card sends: a parser reads them or refuses them.
#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/CardFiles/ApplicationDirectoryFile.h"
#include "IAS/SRC/CardFiles/CiaInfoFile.h"
#include "IAS/SRC/CardFiles/CioFile.h"
#include "IAS/SRC/CardFiles/ObjectDirectoryFile.h"
#include "IAS/SRC/CardInformation/CioAuthentication.h"
#include "IAS/SRC/Channels/CardAccess.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/FileControlParameters.h"
#include "IAS/SRC/tests/CardBytes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <stdexcept>

namespace {

using test::CardBytes;
using VC::ByteVector;

// What a parser has read and written again must be read as the same. Gives false for refused bytes.
template <typename Value>
bool Survives(const ByteVector& bytes, Value read(const ByteVector&)) {
    ByteVector written;
    try {
        written = ByteVector(read(bytes));
    } catch (const VC::CardFrameworkException&) {
        return false;
    }
    // This reading stands outside the try block, so a parser that refuses its own output ends the
    // test instead of passing for a refusal. It is compared with the first output and not with the
    // bytes, since the same value may have come in another encoding.
    EXPECT_EQ(ByteVector(read(written)), written) << bytes;
    return true;
}

// Cuts the bytes into objects and joins their encodings again, so that Survives() can compare a
// whole list as one value.
ByteVector Objects(const ByteVector& bytes) {
    ByteVector objects;
    for (const IAS::CBerTlv& object : IAS::CBerTlv::getSubTlvs(bytes))
        objects += object.octet();
    return objects;
}

// Sends the object through split() and merge(), so that Survives() judges what comes out of this
// pair and not just out of the constructor.
IAS::CBerTlv SplitAndMerge(const ByteVector& bytes) {
    IAS::CBerTlv object(bytes);
    ByteVector headers;
    ByteVector values;
    object.split(headers, values);
    object.merge(headers, values);
    return object;
}

// Takes the first half as headers and the rest as values, which seldom fit together. Of 5 bytes, 2
// become headers and 3 values.
IAS::CBerTlv MergeWithItself(const ByteVector& bytes) {
    IAS::CBerTlv object(0x70, 0);
    const int half = bytes.size() / 2;
    object.merge(bytes.substr(0, half), bytes.substr(half, bytes.size()));
    return object;
}

// For files that are filled by load() and not by a constructor; the return converts the file back
// to its bytes.
template <typename File>
ByteVector Reloaded(const ByteVector& bytes) {
    File file;
    file.load(bytes);
    return file;
}

// A refusal and an underflow count as "no PACE"; another exception would end the test.
bool HasPace(const ByteVector& bytes) {
    try {
        return !IAS::ChoosePaceInfo(bytes).protocol.empty();
    } catch (const VC::CardFrameworkException&) {
    } catch (const std::underflow_error&) { // of the cofactor
    }
    return false;
}

// Survives() takes a function pointer, which can't point to a constructor, so this wraps one.
template <typename Value>
Value Read(const ByteVector& bytes) {
    return Value(bytes);
}

TEST(CardBytesTest, AreReadOrRefused) {
    const ByteVector samples[] = {
        ByteVector("6F1D 621B 81020200 820101 83022F01 8800 8A0105 A109 8C03031234 9C028112"),
        ByteVector("621C 80020100 820138 8405A000000001 A504 C0020102 8C03031234 850107"),
        ByteVector("4703010203 0000 460105 7F66080202010002020100"),
        ByteVector("7081 0C 30068001AA8101BB 3002 8200"), ByteVector("3004 8002 8104 112233445566"),
        ByteVector("8D102030"),
        // PACE on a curve with its numbers in the file.
        ByteVector("31553012060A04007F00070202040202020102020128303F060904007F000702"
                   "020402302F06072A8648CE3D02013024020101300C06072A8648CE3D01010201"
                   "173006040101040101040304030702011C020101020128"),
        ByteVector("610C 4F0401020304 500141 7F0100 62028000 FF 6106 4F0401020304"),
        ByteVector("A006 300404024404 A804 A002 3000 00 A706 300404024405 00"),
        ByteVector("3022 020101 8003414243 03020640 3005 3003020101 A505 180332305A A603 0C0141 "
                   "C10105"),
        ByteVector("3024 3003030100 3003040101 A118 3016 03020410 0A0101 020104 020108 020108 "
                   "800181 810105 FFFF"),
        // What a change leaves that was cut off.
        ByteVector("3003030100 0401AA 0208 0005 000A 11223344 3003030100 3003030101 3003030102")};
    CardBytes card;
    // One counter for each way of reading. Its index is printed if the count stays too low.
    int accepted[11] = {};
    for (int i = 0; i < 9000; ++i) {
        // Rounds 0, 4, 8 and so on, 2250 of the 9000, take random bytes. The other 6750 take a
        // changed sample, which gets further into the parsers.
        const ByteVector bytes =
            i % 4 == 0 ? card.Random() : card.Mutated(samples[card.Below(std::size(samples))]);
        // The result doesn't matter, just that the call comes back: nothing catches an exception
        // here, and the second argument, 0 to 79, is chosen without regard to the number of bytes.
        IAS::CBerTlv::getBerTlvSize(bytes, static_cast<unsigned long>(card.Below(80)));
        accepted[0] += Survives(bytes, Read<IAS::CFileControlParameters>);
        accepted[1] += Survives(bytes, Read<IAS::CSecurityAttributeCompact>);
        accepted[2] += Survives(bytes, Objects);
        accepted[3] += Survives(bytes, Read<IAS::CBerTlv>);
        accepted[4] += Survives(bytes, SplitAndMerge);
        accepted[6] += HasPace(bytes);
        accepted[7] += Survives(bytes, Reloaded<IAS::CApplicationDirectoryFile>);
        accepted[8] += Survives(bytes, Reloaded<IAS::CObjectDirectoryFile>);
        accepted[9] += Survives(bytes, Reloaded<IAS::CCiaInfoFile>);
        accepted[10] +=
            Survives(bytes, Reloaded<IAS::CCryptoInfoObjectFile<IAS::CCioAuthentication>>);
        try {
            // Not through Survives(), as a null object is a possible outcome here that mustn't
            // count as accepted.
            accepted[5] += !MergeWithItself(bytes).isNull();
        } catch (const VC::CardFrameworkException&) {
        }
    }
    // Without these the parsers have only seen what they refuse at once.
    for (const int& count : accepted)
        EXPECT_GT(count, 50) << &count - accepted;
}

TEST(CardBytesTest, OfManyObjectsAreReadQuickly) {
    // 64 KiB of attributes of one byte each.
    IAS::CBerTlv fcp(0x62, 0);
    fcp << IAS::CBerTlv(0x8C, 0xFFFF);
    const IAS::CFileControlParameters file(fcp.octet());
    // One attribute for each of the 65535 bytes. No time is measured, so work that grows with the
    // square of the count would show by a test that hardly ends.
    EXPECT_EQ(file.securityAttributesCompact(IAS::CFileControlParameters::Contact).size(), 0xFFFFU);
    EXPECT_EQ(ByteVector(file), fcp.octet());
}

} // namespace
