#include "FakeSCard.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"
#include "TestLog.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

struct AccessLogTest : test::LogTest {
    AccessLogTest() : LogTest("SCU") {}
};

} // namespace

TEST_F(AccessLogTest, ShowsCommandsWithoutTheirSecrets) {
    test::g_scard.Transmit = [](SCARDHANDLE, const SCARD_IO_REQUEST*, const BYTE*, DWORD,
                                SCARD_IO_REQUEST*, BYTE* answer, DWORD* length) -> LONG {
        std::memcpy(answer, "\xAB\xCD\x90\x00", 4);
        *length = 4;
        return 0;
    };
    SCU::PCSCWrapperMicrosoft access;
    access.AttachByHandle(7, 0, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1, false, true);
    VC::ByteVector response;
    for (const char* command : {"0020008104A1A2A3A4", "002A8086028101", "00C0000002", "00B0000002"})
        access.Transmit(VC::ByteVector(command), response, 300);

    const std::string log = m_log->Text();
    const char* const pattern = "*[[]PCSCWrapperMicrosoft.cpp@*(Transmit())] \n"
                                "\t\tApdu                         -> 00 20 00 81 XX ...\n"
                                "*\t\tApdu (* ms, * s) <- XX ... 90 00 \n"
                                "*-> 00 2A 80 86 02 81 01 \n*<- XX ... 90 00 \n"
                                "*-> 00 C0 00 00 02 \n*<- XX ... 90 00 \n"
                                "*-> 00 B0 00 00 02 \n*<- AB CD 90 00 \n*";
    EXPECT_TRUE(test::Matches(log, pattern));
    EXPECT_EQ(log.find("A1 A2"), std::string::npos);
}

TEST_F(AccessLogTest, NamesTheOperation) {
    test::g_scard.Reconnect = [](auto...) -> LONG { return 0; };
    SCU::PCSCWrapperMicrosoft access;
    access.AttachByHandle(0xAB, 0, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1, false, false);
    access.WarmReset();
    EXPECT_TRUE(test::Matches(m_log->Text(),
                              "*(WarmReset())] \nm_scardhandle = 0x000000AB\n"
                              "*(WarmReset())] \nSCardReconnect returned 0x00000000\n"
                              "*(WarmReset())] \nDone\n*"));
}
