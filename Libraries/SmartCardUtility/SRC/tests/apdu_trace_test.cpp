#include "SmartCardUtility/SRC/Readers/ApduTrace.h"

#include "CoreLib/ByteVector.h"

#include <gtest/gtest.h>

using SCU::ApduTrace;

TEST(ApduTrace, ShowsNoSecretOfACommand) {
    const struct {
        const char* command;
        const char* shown;
    } cases[] = {
        {"002000810431323334", "00 20 00 81 XX ..."},
        {"0020008131", "00 20 00 81 31 "},      // a length without data
        {"002000813131", "00 20 00 81 XX ..."}, // the shortest secret
        {"0020008100000431323334", "00 20 00 81 XX ..."},
        {"102401810431323334", "10 24 01 81 XX ..."},
        {"8C2C02810431323334", "8C 2C 02 81 XX ..."},
        {"8032000004AABBCCDD", "80 32 00 00 XX ..."},
        {"0021FE8104AABBCCDD", "00 21 FE 81 XX ..."},
        {"10DB00FF047F480292", "10 DB 00 FF XX ..."},
        {"00A40200023F00", "00 A4 02 00 02 3F 00 "},
        {"002A808603810102", "00 2A 80 86 03 81 01 02 "},
        {"002A90A003900102", "00 2A 90 A0 XX ..."}, // may be a text, and not its hash
        {"002A9E9A020102", "00 2A 9E 9A XX ..."},
        {"", ""},
        {"20", "20 "},
    };
    for (const auto& each : cases)
        EXPECT_EQ(ApduTrace::Command(VC::ByteVector(each.command)), each.shown) << each.command;
}

TEST(ApduTrace, ShowsNoSecretOfAnAnswer) {
    ApduTrace trace;
    const auto shown = [&](const char* command, const char* answer) {
        trace.Next(VC::ByteVector(command));
        return trace.Response(VC::ByteVector(answer));
    };
    EXPECT_EQ(shown("002A808603810102", "616103"), "XX ... 61 03 ");
    EXPECT_EQ(shown("00C0000003", "6162636102"), "XX ... 61 02 ");
    EXPECT_EQ(shown("00C0000002", "64659000"), "XX ... 90 00 ");
    EXPECT_EQ(shown("00B0000002", "64659000"), "64 65 90 00 ");
    EXPECT_EQ(shown("00C0000002", "64659000"), "64 65 90 00 ");
    EXPECT_EQ(shown("002A9E9A00", "64659000"), "64 65 90 00 ");                    // a signature
    EXPECT_EQ(shown("0020FD8108010203040506070800", "64659000"), "XX ... 90 00 "); // a session PIN
    EXPECT_EQ(shown("00200081", "63C3"), "63 C3 ");
    {
        const SCU::SecretExchange secret;
        EXPECT_EQ(shown("00B0000002", "64659000"), "XX ... 90 00 ");
        EXPECT_EQ(ApduTrace::Command(VC::ByteVector("00D60000026465")), "00 D6 00 00 XX ...");
    }
    EXPECT_EQ(shown("00B0000002", "64659000"), "64 65 90 00 ");
    EXPECT_EQ(shown("002A8086", ""), "");
}
