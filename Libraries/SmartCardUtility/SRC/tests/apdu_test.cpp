#include "SmartCardUtility/SRC/Values/Apdu.h"

#include "SmartCardUtility/SRC/Values/Atr.h"
#include "SmartCardUtility/SRC/Values/CardServiceException.h"
#include "SmartCardUtility/SRC/Values/PathInfo.h"

#include <gtest/gtest.h>

#include <string>

using SCU::CommandApdu;
using SCU::CommandApduExt;
using SCU::PathInfo;
using SCU::ResponseApdu;
using VC::ByteVector;

namespace {

ByteVector Data(int size) {
    return ByteVector(0xDA, size);
}

std::string Start(const SCU::Apdu& apdu, int count) {
    return apdu.GetBytes().substr(0, count).ToString();
}

} // namespace

TEST(CommandApdu, ChangesDataAndLeApart) {
    CommandApdu command(0x00, 0xA4, 0x08, 0x0C);
    const auto expect = [&](const char* bytes, int isoCase, int lc, int le) {
        SCOPED_TRACE(bytes);
        EXPECT_EQ(command.ToString(), bytes);
        EXPECT_EQ(command.GetIsoCase(), isoCase);
        EXPECT_EQ(command.GetLc(), lc);
        EXPECT_EQ(command.GetData(), Data(lc));
        EXPECT_EQ(command.GetLe(), le);
    };
    expect("00 A4 08 0C ", 1, 0, -1);
    command.SetLe(0x10);
    expect("00 A4 08 0C 10 ", 2, 0, 0x10);
    command.SetData(Data(2));
    expect("00 A4 08 0C 02 DA DA 10 ", 4, 2, 0x10);
    command.SetLe(256);
    expect("00 A4 08 0C 02 DA DA 00 ", 4, 2, 0);
    command.SetExtendedLength(true);
    expect("00 A4 08 0C 00 00 02 DA DA 00 00 ", 4, 2, 0);
    command.SetLe(0x1234);
    expect("00 A4 08 0C 00 00 02 DA DA 12 34 ", 4, 2, 0x1234);
    command.SetData({});
    expect("00 A4 08 0C 00 12 34 ", 2, 0, 0x1234);
    command.SetLe(CommandApdu::kNoLe);
    expect("00 A4 08 0C ", 1, 0, -1);
    command.SetData(Data(1));
    expect("00 A4 08 0C 00 00 01 DA ", 3, 1, -1);
    command.SetExtendedLength(false);
    expect("00 A4 08 0C 01 DA ", 3, 1, -1);
}

TEST(CommandApdu, RefusesWhatItsFormCannotCarry) {
    CommandApdu command(0x00, 0xD6, 0x00, 0x00, Data(255), 256);
    const ByteVector before = command.GetBytes();
    EXPECT_THROW(command.SetData(Data(256)), VC::CardServiceException);
    EXPECT_THROW(command.SetLe(257), VC::CardServiceException);
    EXPECT_THROW(command.SetLe(-2), VC::CardServiceException);
    EXPECT_EQ(command.GetBytes(), before);

    command.SetExtendedLength(true);
    command.SetData(Data(65535));
    command.SetLe(65536);
    EXPECT_EQ(Start(command, 8), "00 D6 00 00 00 FF FF DA ");
    EXPECT_THROW(command.SetData(Data(65536)), VC::CardServiceException);
    EXPECT_THROW(command.SetExtendedLength(false), VC::CardServiceException);
    EXPECT_TRUE(command.IsExtendedLength());
    EXPECT_EQ(command.GetLc(), 65535);
}

TEST(CommandApdu, ReadsBytesFromOutside) {
    const struct {
        const char* bytes;
        int isoCase, lc, le;
    } cases[] = {
        {"", 1, 0, -1},
        {"00 A4", 1, 0, -1},
        {"00 B0 00 00 08", 2, 0, 8},
        {"00 D6 00 00 02 DA DA", 3, 2, -1},
        {"00 A4 00 00 02 DA DA 08", 4, 2, 8},
        {"00 D6 00 00 05 DA DA", 3, 2, -1}, // says more than it has
        {"00 B0 00 00 00 01 00", 2, 0, 256},
        {"00 D6 00 00 00 00 02 DA DA", 3, 2, -1},
        {"00 A4 00 00 00 00 02 DA DA 01 02", 4, 2, 0x102},
        {"00 D6 00 00 00 FF FF DA", 3, 1, -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bytes);
        const CommandApdu command{ByteVector(c.bytes)};
        EXPECT_EQ(command.GetBytes(), ByteVector(c.bytes));
        EXPECT_EQ(command.GetIsoCase(), c.isoCase);
        EXPECT_EQ(command.GetData(), Data(c.lc));
        EXPECT_EQ(command.GetLe(), c.le);
    }
}

TEST(CommandApduExt, WritesTheLengthOfItsDataAsInBerTlv) {
    CommandApduExt command(0x0C, 0xDB, 0x00, 0xFF, Data(127), 0x84);
    EXPECT_EQ(Start(command, 6), "0C DB 00 FF 7F DA ");
    command.SetData(Data(200));
    EXPECT_EQ(Start(command, 7), "0C DB 00 FF 81 C8 DA ");
    command.SetData(Data(300));
    EXPECT_EQ(Start(command, 8), "0C DB 00 FF 82 01 2C DA ");

    CommandApdu copy = command; // as the filters on the way to the card make one
    copy.SetData(Data(70000));
    EXPECT_EQ(Start(copy, 9), "0C DB 00 FF 83 01 11 70 DA ");
    EXPECT_EQ(copy.GetData(), Data(70000));
    EXPECT_EQ(copy.GetLe(), 0x84);
    EXPECT_THROW(copy.SetData(Data(1 << 24)), SCU::NotImplementedException);
    copy.SetData({});
    EXPECT_EQ(copy.ToString(), "0C DB 00 FF 84 ");
}

TEST(ResponseApdu, SeparatesDataAndStatus) {
    const struct {
        const char* bytes;
        const char* data;
        int sw;
        bool success;
    } cases[] = {
        {"", "", 0, false},           {"90", "", 0, false},
        {"6A 82", "", 0x6A82, false}, {"01 02 61 10", "01 02 ", 0x6110, true},
        {"90 01", "", 0x9001, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bytes);
        const ResponseApdu response{ByteVector(c.bytes)};
        EXPECT_EQ(response.GetData().ToString(), c.data);
        EXPECT_EQ(response.GetDataLength(), response.GetData().size());
        EXPECT_EQ(response.GetSw(), c.sw);
        EXPECT_EQ(response.GetSw1() << 8 | response.GetSw2(), c.sw);
        EXPECT_EQ(response.IsSuccess(), c.success);
    }
    const SCU::ResponseApduTLV answer(ByteVector("6F 03 84 01 AA"), 0x9000);
    EXPECT_EQ(answer.GetSw(), 0x9000);
    EXPECT_NE(answer.GetBerTLVData().findTag(0x84), nullptr);
}

TEST(PathInfo, FollowsSelections) {
    PathInfo path;
    path.SetEFId(0x4401);
    EXPECT_EQ(path, ByteVector("44 01"));
    EXPECT_FALSE(path.IsValid());

    path.ExtractPath(CommandApdu(0x00, 0xA4, 0x08, 0x0C, ByteVector("50 15 44 01")));
    EXPECT_TRUE(path.IsValid());
    path.SetEFId(0x0001);
    EXPECT_EQ(path, ByteVector("50 15 00 01"));

    path.ExtractPath(CommandApdu(0x00, 0xA4, 0x04, 0x0C, ByteVector("A0 00 00 00 63")));
    EXPECT_FALSE(path.IsValid());
    EXPECT_EQ(path, ByteVector("50 15 00 01"));
}

TEST(Atr, FindsTheHistoricalBytes) {
    const struct {
        const char* atr;
        const char* historical;
    } cases[] = {
        {"3B 62 00 00 01 02", "01 02 "},
        {"3B F2 13 00 00 81 31 FE 45 01 02 AA", "01 02 "}, // AA checks the others
        {"3B 80 01", ""},
        {"3B 65 00 00 01 02", "01 02 "}, // says more than it has
        {"3B F5 13 00", ""},
        {"3B 85 80", ""},
        {"3B", ""},
        {"", ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(SCU::Atr(ByteVector(c.atr)).GetHistoricalBytes().ToString(), c.historical)
            << c.atr;
}
