#include "FakeSCard.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <reader.h>

#include <cstring>

using SCU::PCSCException;
using SCU::PCSCWrapper;
using SCU::PCSCWrapperMicrosoft;
using test::g_scard;

namespace {

using StatusList = std::list<PCSCWrapper::PCSCStatus>;

PCSCWrapper::PCSCStatus MakeStatus(const std::string& reader, unsigned long state = 0,
                                   const char* atr = "") {
    return {reader, state, 0, VC::ByteVector(atr)};
}

template <typename Call>
long CodeOf(Call call) {
    try {
        call();
    } catch (const SCU::SCardCommException& failure) {
        return failure.GetReturnCode();
    }
    return 0;
}

// A service with one card whose connections, contexts and commands are counted.
class AccessTest : public testing::Test {
protected:
    AccessTest() {
        g_scard.EstablishContext = [this](DWORD, LPCVOID, LPCVOID, SCARDCONTEXT* context) -> LONG {
            *context = ++m_contexts;
            ++m_openContexts;
            return 0;
        };
        g_scard.ReleaseContext = [this](SCARDCONTEXT) -> LONG {
            --m_openContexts;
            return 0;
        };
        g_scard.Connect = [this](SCARDCONTEXT, LPCSTR, DWORD, DWORD, SCARDHANDLE* card,
                                 DWORD* protocol) -> LONG {
            *card = 7;
            *protocol = m_protocol;
            ++m_openCards;
            return 0;
        };
        g_scard.Disconnect = [this](SCARDHANDLE card, DWORD how) -> LONG {
            EXPECT_EQ(card, 7);
            EXPECT_EQ(how, DWORD{SCARD_LEAVE_CARD});
            --m_openCards;
            return 0;
        };
        g_scard.ListReaders = [this](SCARDCONTEXT, LPCSTR, LPSTR names, DWORD* length) -> LONG {
            return ListReaders(names, length);
        };
        g_scard.Transmit = [this](SCARDHANDLE, const SCARD_IO_REQUEST* protocol,
                                  const BYTE* command, DWORD length, SCARD_IO_REQUEST*,
                                  BYTE* answer, DWORD* answerLength) -> LONG {
            m_commands.push_back(std::to_string(protocol->dwProtocol) + ":" +
                                 test::ToHex(command, length));
            std::memcpy(answer, "\x90\x00", 2);
            *answerLength = 2;
            return m_transmitResult;
        };
    }

    LONG ListReaders(LPSTR names, DWORD* length) {
        const DWORD room = *length;
        *length = m_readers.size();
        if (m_readers.empty())
            return SCARD_E_NO_READERS_AVAILABLE;
        if (room < m_readers.size()) {
            m_readers.insert(0, m_arrivingReader);
            m_arrivingReader.clear();
            return SCARD_E_INSUFFICIENT_BUFFER;
        }
        m_readers.copy(names, m_readers.size());
        return 0;
    }

    std::string m_readers = std::string("Reader\0\0", 8);
    std::string m_arrivingReader;
    std::vector<std::string> m_commands;
    long m_transmitResult = 0;
    DWORD m_protocol = SCARD_PROTOCOL_T1;
    int m_contexts = 0;
    int m_openContexts = 0;
    int m_openCards = 0;
};

} // namespace

TEST(PCSCStatus, IsDescribed) {
    PCSCWrapper::PCSCStatus status = MakeStatus("Reader", 0x10022, "3B00");
    status.dwActiveProtocol = 2;
    EXPECT_EQ(status.StateToString(), "\t\tstrReader        = Reader\n"
                                      "\t\tdwActiveProtocol = 2\n"
                                      "\t\tdwState          = (0x10022) SCARD_STATE_CHANGED | "
                                      "SCARD_STATE_PRESENT | \n"
                                      "\t\tbufAtr           = 3B 00 ");
    EXPECT_EQ(MakeStatus("", SCARD_SPECIFIC).StatusToString(),
              "\t\tstrReader        = \n"
              "\t\tdwActiveProtocol = 0\n"
              "\t\tdwStatus          = (0x40) SCARD_SPECIFIC\n"
              "\t\tbufAtr           = ");
    EXPECT_NE(MakeStatus("", 0x22).StatusToString().find("(0x22) Unknown card state \n"),
              std::string::npos);
    EXPECT_NE(MakeStatus("", 0x1000).StateToString().find("(0x1000) SCARD_STATE_RESET | \n"),
              std::string::npos);
}

TEST(PCSCStatus, ListHasOneEntryForEachReader) {
    StatusList list;
    EXPECT_FALSE(PCSCWrapper::SetPCSCStatus(MakeStatus("a", 1), list));
    EXPECT_FALSE(PCSCWrapper::SetPCSCStatus(MakeStatus("A", 2), list));
    EXPECT_TRUE(PCSCWrapper::SetPCSCStatus(MakeStatus("a", 3, "3B00"), list));
    ASSERT_EQ(list.size(), 2U);
    EXPECT_EQ(list.front().dwState, 3U);
    EXPECT_EQ(PCSCWrapper::GetPCSCStatus(list, "a").bufAtr, VC::ByteVector("3B00"));
    EXPECT_EQ(PCSCWrapper::GetPCSCStatus(list, "A").dwState, 2U);
    const auto unknown = PCSCWrapper::GetPCSCStatus(list, "b");
    EXPECT_EQ(unknown.strReader, "b");
    EXPECT_EQ(unknown.dwState, 0U);
}

TEST_F(AccessTest, ClosesWhatItOwns) {
    {
        PCSCWrapperMicrosoft access;
        access.AttachByReader("Reader", SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1);
        EXPECT_EQ(CodeOf([&] { access.AttachByReader("Reader", 2, 2); }), 0xE0100001);
        EXPECT_EQ(CodeOf([&] { access.AttachByHandle(8, 0, 2, 2, true, false); }), 0xE0100001);
        EXPECT_EQ(access.GetCardHandle(), 7);
        EXPECT_EQ(m_openCards, 1);
    }
    EXPECT_EQ(m_openCards, 0);
    EXPECT_EQ(m_openContexts, 0);

    PCSCWrapperMicrosoft access;
    access.AttachByHandle(7, 1, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1, false, false);
    access.Detach(true);
    EXPECT_EQ(m_openCards, 0);
    EXPECT_EQ(m_openContexts, -1);
    access.AttachByHandle(7, 1, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1, true, false);
    access.Detach(false);
    EXPECT_EQ(access.GetCardHandle(), 0);
    EXPECT_EQ(access.GetCardContext(), 0);
    EXPECT_EQ(access.GetActiveProtocol(), 0U);
    EXPECT_EQ(m_openContexts, -1);
    access.AttachByReader(1, "Reader", SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1);
    EXPECT_EQ(m_openCards, 1);
    access.Detach(true);
    EXPECT_EQ(m_openCards, 0);
    EXPECT_EQ(m_openContexts, -2);
}

TEST_F(AccessTest, AttachesAfterAFailureOnlyWhenDetached) {
    const auto connect =
        std::exchange(g_scard.Connect, [](auto...) { return SCARD_W_REMOVED_CARD; });
    PCSCWrapperMicrosoft access;
    EXPECT_EQ(CodeOf([&] { access.AttachByReader("Reader", 2, 2); }), SCARD_W_REMOVED_CARD);
    g_scard.Connect = connect;
    EXPECT_EQ(CodeOf([&] { access.AttachByReader("Reader", 2, 2); }), 0xE0100001);
    access.Detach(true);
    EXPECT_EQ(access.AttachByReader("Reader", 2, 2), 0);
}

TEST_F(AccessTest, ConnectsWithTheContextThatHasAsked) {
    SCU::StringList readers;
    PCSCWrapperMicrosoft asked;
    asked.GetReaderList(readers);
    PCSCWrapperMicrosoft access;
    access.AttachAfter(asked, "Reader", SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1);
    EXPECT_EQ(asked.GetCardContext(), 0);
    access.Detach(true);
    access.GetReaderList(readers);
    access.AttachAfter(access, "Reader", SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1);
    EXPECT_EQ(m_contexts, 2);
    EXPECT_EQ(m_openContexts, 1);
    EXPECT_EQ(m_openCards, 1);
}

TEST_F(AccessTest, RenewsTheConnection) {
    std::vector<DWORD> renewals;
    g_scard.Reconnect = [&](SCARDHANDLE, DWORD share, DWORD protocols, DWORD how,
                            DWORD* protocol) -> LONG {
        EXPECT_EQ(share, DWORD{SCARD_SHARE_SHARED});
        EXPECT_EQ(protocols, DWORD{SCARD_PROTOCOL_T1});
        *protocol = protocols;
        renewals.push_back(how);
        return 0;
    };
    PCSCWrapperMicrosoft access;
    access.AttachByReader("Reader", SCARD_SHARE_SHARED, SCARD_PROTOCOL_ANY);
    access.Reconnect();
    access.SetForbidReconnect(true);
    access.Reconnect();
    access.WarmReset();
    access.ColdReset();
    EXPECT_EQ(renewals,
              (std::vector<DWORD>{SCARD_LEAVE_CARD, SCARD_RESET_CARD, SCARD_UNPOWER_CARD}));
}

TEST_F(AccessTest, OverwritesThePinInTheCard) {
    const std::string zeros = "00a4020004" + std::string(8, '0');
    const struct {
        const char* command;
        DWORD protocol;
        std::string overwriting;
    } cases[] = {
        {"002000810431323334", SCARD_PROTOCOL_T1, "2:" + zeros + "00"},
        {"00200081043132333400", SCARD_PROTOCOL_T1, "2:" + zeros + "00"},
        {"802401810431323334", SCARD_PROTOCOL_T0, "1:" + zeros},
        {"002C02810431323334", SCARD_PROTOCOL_T1, "2:" + zeros + "00"},
        {"002001810431323334", SCARD_PROTOCOL_T1, ""},     // no PIN
        {"0C2000810431323334", SCARD_PROTOCOL_T1, ""},     // enciphered
        {"102000810431323334", SCARD_PROTOCOL_T1, ""},     // would break the chain
        {"0020008100000431323334", SCARD_PROTOCOL_T1, ""}, // the length has three bytes
        {"002000810531323334", SCARD_PROTOCOL_T1, ""},
        {"0020008100", SCARD_PROTOCOL_T1, ""},
        {"00B0000004", SCARD_PROTOCOL_T1, ""},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.command);
        PCSCWrapperMicrosoft access;
        m_protocol = each.protocol;
        access.AttachByReader("Reader", 2, 3);
        m_commands.clear();
        VC::ByteVector response;
        access.Transmit(VC::ByteVector(each.command), response, 300);
        EXPECT_EQ(response, VC::ByteVector("9000"));
        EXPECT_EQ(m_commands.size() > 1 ? m_commands[1] : "", each.overwriting);
    }
}

TEST_F(AccessTest, OverwritesThePinAlsoWhenTheCommandFailed) {
    PCSCWrapperMicrosoft access;
    access.AttachByReader("Reader", 2, 3);
    m_transmitResult = SCARD_W_RESET_CARD;
    VC::ByteVector response;
    EXPECT_THROW(access.Transmit(VC::ByteVector("002000810431323334"), response, 300),
                 SCU::PCSCResetException);
    EXPECT_EQ(m_commands.size(), 2U);
}

TEST_F(AccessTest, AnswerWithoutStatusIsAFailure) {
    g_scard.Transmit = [](SCARDHANDLE, const SCARD_IO_REQUEST*, const BYTE*, DWORD,
                          SCARD_IO_REQUEST*, BYTE*, DWORD* length) -> LONG {
        *length = 0;
        return SCARD_S_SUCCESS;
    };
    PCSCWrapperMicrosoft access;
    access.AttachByReader("Reader", 2, 3);
    VC::ByteVector response;
    EXPECT_EQ(CodeOf([&] { access.Transmit(VC::ByteVector("00B0000004"), response, 300); }),
              SCARD_E_NOT_TRANSACTED);
}

TEST_F(AccessTest, EndsAlsoTheTransactionOfAProgramThatDied) {
    int locks = 0;
    g_scard.BeginTransaction = [&](SCARDHANDLE) -> LONG { return locks += 2, SCARD_S_SUCCESS; };
    g_scard.EndTransaction = [&](SCARDHANDLE, DWORD) -> LONG {
        return locks > 0 ? --locks, SCARD_S_SUCCESS : SCARD_E_NOT_TRANSACTED;
    };
    PCSCWrapperMicrosoft access;
    access.AttachByReader("R", SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1);
    access.BeginTransaction();
    access.EndTransaction();
    EXPECT_EQ(locks, 0);

    access.Detach(true);
    access.AttachByHandle(7, 0, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1, true, false);
    access.BeginTransaction();
    access.EndTransaction();
    EXPECT_EQ(locks, 1) << "that may be one of the handle's owner";
}

TEST_F(AccessTest, ControlsTheReader) {
    LONG result = SCARD_S_SUCCESS;
    g_scard.Control = [&](SCARDHANDLE card, DWORD code, LPCVOID in, DWORD inLength, LPVOID out,
                          DWORD outLength, DWORD* length) -> LONG {
        EXPECT_EQ(card, 7);
        EXPECT_EQ(code, DWORD{SCARD_CTL_CODE(3400)});
        EXPECT_EQ(test::ToHex(static_cast<const BYTE*>(in), inLength), "0102");
        EXPECT_EQ(outLength, 300U);
        std::memcpy(out, "\xAA\xBB\xCC", 3);
        *length = 3;
        return result;
    };
    PCSCWrapperMicrosoft access;
    access.AttachByReader("Reader", 2, 3);
    VC::ByteVector answer;
    const auto control = [&] {
        access.Control(SCARD_CTL_CODE(3400), VC::ByteVector("0102"), answer, 300);
    };
    control();
    EXPECT_EQ(answer, VC::ByteVector("AABBCC"));
    result = SCARD_E_UNSUPPORTED_FEATURE;
    EXPECT_EQ(CodeOf(control), SCARD_E_UNSUPPORTED_FEATURE);
}

TEST_F(AccessTest, ListsReaders) {
    PCSCWrapperMicrosoft access;
    SCU::StringList list;
    m_arrivingReader = std::string(MAX_READERNAME - 1, 'x') + '\0';
    EXPECT_EQ(access.GetReaderList(list), 0);
    EXPECT_EQ(list.GetCount(), 2);

    m_arrivingReader = std::string("New\0", 4);
    EXPECT_EQ(access.GetReaderList(list), 0);
    EXPECT_EQ(list.GetCount(), 3);
    EXPECT_EQ(list.GetString(0), "New");
    EXPECT_EQ(list.GetString(1), std::string(MAX_READERNAME - 1, 'x'));
    EXPECT_EQ(m_contexts, 1);

    m_readers.clear();
    EXPECT_EQ(access.GetReaderList(list), SCARD_E_NO_READERS_AVAILABLE);
    EXPECT_EQ(list.GetCount(), 0);
}

TEST_F(AccessTest, TellsTheCardsStatus) {
    const std::string name(MAX_READERNAME - 1, 'x');
    g_scard.Status = [&](SCARDHANDLE card, LPSTR reader, DWORD* length, DWORD* state,
                         DWORD* protocol, BYTE* atr, DWORD* atrLength) -> LONG {
        EXPECT_EQ(card, 9);
        if (*length <= name.size() || *atrLength < MAX_ATR_SIZE)
            return SCARD_E_INSUFFICIENT_BUFFER;
        name.copy(reader, name.size());
        *state = 0x10000 | SCARD_PRESENT | SCARD_POWERED | SCARD_NEGOTIABLE;
        *protocol = SCARD_PROTOCOL_T0;
        std::memset(atr, 0x3B, *atrLength);
        return 0;
    };
    PCSCWrapperMicrosoft access;
    access.AttachByHandle(9, false, true);
    EXPECT_EQ(access.GetActiveProtocol(), DWORD{SCARD_PROTOCOL_T0});
    PCSCWrapper::PCSCStatus status;
    access.Status(status);
    EXPECT_EQ(status.strReader, name);
    EXPECT_EQ(status.dwState, DWORD{SCARD_SPECIFIC});
    EXPECT_EQ(status.bufAtr, VC::ByteVector(0x3B, MAX_ATR_SIZE));
}

TEST_F(AccessTest, WaitsForReaders) {
    long result = 0;
    DWORD events = 0x10000;
    g_scard.GetStatusChange = [&](SCARDCONTEXT, DWORD timeout, SCARD_READERSTATE* states,
                                  DWORD count) -> LONG {
        EXPECT_EQ(timeout, DWORD{INFINITE});
        for (DWORD i = 0; i < count; ++i) {
            EXPECT_EQ(states[i].szReader, std::to_string(i));
            states[i].dwEventState = states[i].dwCurrentState + events;
            states[i].rgbAtr[0] = 0x3B;
            states[i].cbAtr = 1;
        }
        return result;
    };
    StatusList in;
    for (unsigned long i = 0; i < 20; ++i)
        in.push_back(MakeStatus(std::to_string(i), i));
    StatusList out;
    PCSCWrapperMicrosoft access;

    EXPECT_TRUE(access.GetReaderStatusChange(in, out, -1));
    ASSERT_EQ(out.size(), 20U);
    EXPECT_EQ(out.back().strReader, "19");
    EXPECT_EQ(out.back().dwState, 0x10013U);
    EXPECT_EQ(out.back().bufAtr, VC::ByteVector("3B"));

    result = SCARD_E_TIMEOUT;
    EXPECT_TRUE(access.GetReaderStatusChange(in, out, -1)) << "cards were swapped all the same";
    EXPECT_EQ(out.back().dwState, 0x10013U);
    events = 0;
    EXPECT_FALSE(access.GetReaderStatusChange(in, out, -1));
    EXPECT_EQ(out.back().dwState, 0x13U);

    result = SCARD_E_UNKNOWN_READER;
    EXPECT_EQ(CodeOf([&] { access.GetReaderStatusChange(in, out, -1); }), SCARD_E_UNKNOWN_READER);
    EXPECT_EQ(m_openContexts, 0);
}
