/*
 * Checks how commands and answers turn into bytes and back. A command is built, written and read
 * again for data sizes around the limits of the length field, and broken bytes must be refused by
 * both classes.
 */
#include "IAS/SRC/Commands/CardCommand.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/tests/FailureOf.h"

#include <gtest/gtest.h>

namespace {

using IAS::CCardCommand;
using IAS::CCardResponse;
using test::FailureOf;
using VC::ByteVector;

TEST(CardCommandTest, GoesRoundAsBytes) {
    const struct {
        int size;
        const char* length;
    } cases[] = {{0, ""}, {1, "01 "}, {255, "FF "}, {256, "00 01 00 "}, {65535, "00 FF FF "}};
    for (const auto& c : cases) {
        const CCardCommand command(0x0C, 0xA4, 4, 0x0C, ByteVector(0x11, c.size));
        const ByteVector bytes = command;
        // ToString() gives three characters for a byte, so the header takes 12. From 256 bytes on
        // the length has three bytes, the first of them 00.
        EXPECT_EQ(bytes.ToString().substr(0, 12 + std::string(c.length).size()),
                  std::string("0C A4 04 0C ") + c.length);
        const CCardCommand read(bytes);
        EXPECT_EQ(ByteVector(read), bytes);
        EXPECT_EQ(read.data.size(), c.size);
    }
}

TEST(CardCommandTest, RefusesOtherBytes) {
    CCardCommand command(1, 2, 3, 4, ByteVector("AA"));
    for (const char* bytes : {"00A404", "0020008108112233445566778800", "00B00000000100"}) {
        SCOPED_TRACE(bytes);
        EXPECT_EQ(FailureOf([&] { command = ByteVector(bytes); }), VC::ExcIllegalParameter);
    }
    // A failed assignment leaves the command as it was before.
    EXPECT_EQ(ByteVector(command), ByteVector("0102030401AA"));

    EXPECT_EQ(CCardResponse(ByteVector("01026110")).sw, 0x6110);
    EXPECT_EQ(CCardResponse(ByteVector("9000")).data.size(), 0);
    // A single byte can't hold a status word.
    EXPECT_EQ(FailureOf([] { CCardResponse{ByteVector("90")}; }), VC::ExcFormatDecodingError);
}

} // namespace
