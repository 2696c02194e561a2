// Lists of records that other programs write, too.
#include "IAS/SRC/CardFiles/CioFile.h"

#include "CoreLib/tests/DerText.h"
#include "IAS/SRC/CardInformation/CioDataContainer.h"
#include "IAS/SRC/CardInformation/CioPrivateKey.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

namespace {

using IAS::CCioDataContainer;
using IAS::CCioPrivateKey;
using test::Hex;
using test::Outcome;
using test::Text;
using DataFile = IAS::CCryptoInfoObjectFile<CCioDataContainer>;

// A data object with a label of one byte.
std::string Data(const std::string& label) {
    return "301230060c01" + label + "0301003000a10630040402b101";
}

// As no program here would write them: a length in three bytes and elements that aren't known; a
// type that isn't known; one without an end.
const std::string kOdd = "3082001a 30090c01 41030100 c10107 3003c10107 a104 3002 0400 c2020500";
const std::string kUnknown = "a910 30060c0142030100a10630040402b101";
const std::string kMalformed = "3006 3004 0c050102";

std::string Contents(const DataFile& file) {
    return Text(VC::ByteVector(file));
}

std::string Joined(std::initializer_list<std::string> records) {
    std::string text;
    for (const std::string& record : records)
        text += Text(Hex(record));
    return text;
}

TEST(CioFileTest, KeepsWhatOtherProgramsHaveWritten) {
    DataFile file;
    file.load(Hex(Data("41") + "00" + kUnknown + kOdd + "ffff" + kMalformed + Data("43") + "ff"));
    ASSERT_EQ(file.count(), 5);
    EXPECT_EQ(file.object(1), nullptr);
    EXPECT_EQ(file.object(3), nullptr);
    EXPECT_EQ(Contents(file), Joined({Data("41"), kUnknown, kOdd, kMalformed, Data("43")}));

    file.append(IAS::CCioOpaqueDO(Hex(Data("44"))));
    file.remove(0);
    file.object(3)->setLabel(Hex("45"));
    EXPECT_EQ(Contents(file), Joined({kUnknown, kOdd, kMalformed, Data("45"), Data("44")}));
    // Another object, or the same one with a change taken back.
    file.replace(1, IAS::CCioOpaqueDO(Hex(Data("46"))));
    file.object(3)->setLabel(Hex("43"));
    EXPECT_EQ(Contents(file), Joined({kUnknown, Data("46"), kMalformed, Data("43"), Data("44")}));
    EXPECT_THROW(file.remove(5), std::out_of_range);
    EXPECT_THROW(file.object(-1), std::out_of_range);
}

TEST(CioFileTest, FailedLoadLeavesTheListAsItWas) {
    DataFile file;
    file.load(Hex(Data("41")));
    EXPECT_EQ(Outcome([&] { file.load(Hex(Data("42") + "6100")); }), VC::ExcFormatDecodingError);
    EXPECT_EQ(Outcome([&] { file.load(Hex(Data("42") + "300501")); }),
              VC::ExcBERInconsistentDataLength);
    EXPECT_EQ(Contents(file), Data("41"));
    file.load(Hex("ffff"));
    EXPECT_EQ(file.count(), 0);
}

TEST(CioFileTest, TypesHaveTheirTags) {
    IAS::CCryptoInfoObjectFile<CCioPrivateKey> file;
    IAS::CCioPrivateECKey ecKey;
    IAS::CCioPrivateRSAKey rsaKey;
    rsaKey.setModulusLength(2048);
    file.append(ecKey);
    file.append(rsaKey);
    const VC::ByteVector written(file);
    EXPECT_EQ(written[0], 0xA0);
    file.load(written);
    EXPECT_EQ(file.object(0)->choice(), 0);
    EXPECT_EQ(file.object(1)->choice(), -1);
    EXPECT_EQ(VC::ByteVector(file), written);
}

} // namespace
