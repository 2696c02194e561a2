#include "IAS/SRC/Commands/ScuTerminal.h"

#include "CoreLib/tests/FailureOf.h"
#include "FakeSCard.h"
#include "IAS/SRC/Applet/VlmTerminal.h"
#include "IAS/SRC/Commands/Transaction.h"
#include "OwnMachine.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <reader.h>

#include <cstdint>
#include <cstring>
#include <deque>
#include <functional>
#include <future>
#include <map>
#include <thread>

using IAS::CIasTerminal;
using IAS::CScuTerminal;
using IAS::CTransaction;
using test::FailureOf;
using test::g_scard;
using VC::ByteVector;

using namespace std::chrono_literals;

namespace {

constexpr const char* kReader = "Reader";

template <typename Call>
long CodeOf(Call call) {
    try {
        call();
    } catch (const SCU::PCSCException& failure) {
        return failure.GetReturnCode();
    }
    return 0;
}

// A service with one card. It notes the calls, and gives the results that the test has set.
class TerminalTest : public testing::Test {
protected:
    TerminalTest() {
        g_scard.Connect = [this](SCARDCONTEXT, LPCSTR, DWORD, DWORD protocols, SCARDHANDLE* card,
                                 DWORD* protocol) -> LONG {
            *card = 1;
            *protocol = m_protocol;
            return (protocols & m_protocol) != 0 ? Answer("connect") : SCARD_E_PROTO_MISMATCH;
        };
        g_scard.Disconnect = [](SCARDHANDLE, DWORD) -> LONG { return 0; };
        g_scard.Reconnect = [this](SCARDHANDLE, DWORD, DWORD protocols, DWORD how,
                                   DWORD* protocol) -> LONG {
            const LONG result = protocols == 0
                                    ? SCARD_E_PROTO_MISMATCH
                                    : Answer(how == SCARD_LEAVE_CARD ? "reconnect" : "reset");
            *protocol = result == SCARD_S_SUCCESS ? m_protocol : 0;
            return result;
        };
        g_scard.Status = [this](SCARDHANDLE, LPSTR reader, DWORD*, DWORD* state, DWORD* protocol,
                                BYTE*, DWORD* atrLength) -> LONG {
            std::strcpy(reader, kReader);
            *state = SCARD_PRESENT;
            *protocol = m_protocol;
            *atrLength = 0;
            return Answer("status");
        };
        g_scard.BeginTransaction = [this](SCARDHANDLE) {
            const LONG code = Answer("begin");
            m_isLocked = m_isLocked || code == SCARD_S_SUCCESS;
            return code;
        };
        g_scard.EndTransaction = [this](SCARDHANDLE, DWORD) -> LONG {
            if (!m_isLocked) // the access object makes sure of that
                return SCARD_E_NOT_TRANSACTED;
            const LONG code = Answer("end");
            m_isLocked = code != SCARD_S_SUCCESS;
            return code;
        };
        g_scard.Transmit = [this](SCARDHANDLE, const SCARD_IO_REQUEST*, const BYTE* command,
                                  DWORD length, SCARD_IO_REQUEST*, BYTE* answer,
                                  DWORD* answerLength) -> LONG {
            m_command = test::ToHex(command, length);
            std::memcpy(answer, "\x01\x02\x6A\x82", 4);
            *answerLength = 4;
            return Answer("send");
        };
    }

    LONG Answer(const std::string& call) {
        m_calls += m_calls.empty() ? call : " " + call;
        std::deque<long>& results = m_results[call];
        if (results.empty())
            return 0;
        const long result = results.front();
        results.pop_front();
        return result;
    }

    std::string Calls() { return std::exchange(m_calls, ""); }

    static void Send(IAS::CTerminal& terminal, unsigned char ins = 0xB0) {
        ByteVector answer;
        unsigned short sw = 0;
        terminal.sendAPDU(0, ins, 0, 0, ByteVector(), 0, answer, sw);
    }

    // Takes the named lock as another program would, which waits for as long as it isn't free.
    static std::future<void> TakeLock() {
        return std::async(std::launch::async, [] {
            const SCU::Synchronize named("IASTERM_SEM_Reader");
            const SCU::Lock lock(named);
        });
    }
    static bool IsLockFree() { return TakeLock().wait_for(10s) == std::future_status::ready; }

    const test::OwnMachine m_machine;
    DWORD m_protocol = SCARD_PROTOCOL_T1;
    std::map<std::string, std::deque<long>> m_results; // of the next calls; 0 after them
    std::string m_calls;
    bool m_isLocked = false;
    std::string m_command;
};

class Card final : public IAS::CTransactedObject {
public:
    explicit Card(CIasTerminal& terminal) : m_terminal(terminal) {}
    void onBeginTransaction() const override { m_onBegin(); }
    void onEndTransaction() const override { m_onEnd(); }
    bool onBeginLook() const override { return m_isKnown; }
    bool onResume() const override { return !m_isUsedMeanwhile; }
    CIasTerminal& terminal() const override { return m_terminal; }

    std::function<void()> m_onBegin = [] {};
    std::function<void()> m_onEnd = [] {};
    bool m_isKnown = false;
    bool m_isUsedMeanwhile = false;

private:
    CIasTerminal& m_terminal;
};

} // namespace

TEST_F(TerminalTest, WritesCommandsAsTheProtocolWantsThem) {
    constexpr DWORD T0 = SCARD_PROTOCOL_T0;
    constexpr DWORD T1 = SCARD_PROTOCOL_T1;
    const std::string refused = "refused";
    const auto data = [](int n) { return test::ToHex(test::Bytes(n, 0x11)); };
    const struct {
        int line;
        DWORD protocol;
        bool isExtended;
        unsigned char ins; // CB is in the filter
        int dataLength;
        unsigned long le;
        std::string body;
    } cases[] = {
        {__LINE__, T1, false, 0xA4, 7, 256, "07" + data(7) + "00"},
        {__LINE__, T0, false, 0xA4, 7, 256, "07" + data(7)},
        {__LINE__, T1, false, 0xA4, 0, 0, ""},
        {__LINE__, T0, false, 0xA4, 0, 0, "00"},
        {__LINE__, T0, false, 0xA4, 0, 16, "10"},
        {__LINE__, T1, false, 0xA4, 0, 256, "00"},
        {__LINE__, T1, false, 0xA4, 255, 0, "ff" + data(255)},
        {__LINE__, T1, false, 0xA4, 256, 0, refused},
        {__LINE__, T1, false, 0xA4, 0, 257, refused},
        {__LINE__, T1, true, 0xA4, 0, 0, ""},
        {__LINE__, T1, true, 0xA4, 0, 16, "000010"},
        {__LINE__, T1, true, 0xA4, 1, 256, "000001" + data(1) + "0100"},
        {__LINE__, T1, true, 0xA4, 300, 65536, "00012c" + data(300) + "0000"},
        {__LINE__, T1, true, 0xA4, 0, 65537, refused},
        {__LINE__, T1, true, 0xCB, 7, 256, "07" + data(7) + "00"},
        {__LINE__, T1, true, 0xCB, 7, 65536, "07" + data(7) + "00"},
        {__LINE__, T1, true, 0xCB, 0, 257, refused},
        {__LINE__, T1, true, 0xCB, 256, 0, refused},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.line);
        m_protocol = each.protocol;
        CScuTerminal terminal(kReader);
        terminal.setExtendedLengthSupport(each.isExtended);
        terminal.addCommandFilter(0x80, 0xCB);
        m_command = refused;
        ByteVector answer;
        unsigned short sw = 0x6A82;
        const std::string failure = FailureOf([&] {
            terminal.sendAPDU(0x80, each.ins, 4, 0, ByteVector(0x11, each.dataLength), each.le,
                              answer, sw);
        });
        if (each.body == refused) {
            EXPECT_EQ(failure, VC::ExcIllegalParameter);
            EXPECT_EQ(m_command, refused);
            continue;
        }
        EXPECT_EQ(failure, "");
        EXPECT_EQ(m_command, "80" + test::ToHex(&each.ins, 1) + "0400" + each.body);
        EXPECT_EQ(answer, ByteVector("0102"));
        EXPECT_EQ(sw, 0x6A82);
    }
}

TEST_F(TerminalTest, LimitsFollowTheLengthsThatTheCardKnows) {
    CScuTerminal terminal(kReader);
    for (const bool isExtended : {false, true, false}) {
        const int longest = isExtended ? 65536 : 256;
        terminal.setExtendedLengthSupport(isExtended);
        for (const int tooMuch : {0, longest + 1}) {
            EXPECT_EQ(FailureOf([&] { terminal.setMaxReceiveSize(tooMuch); }),
                      VC::ExcIllegalParameter);
            EXPECT_EQ(FailureOf([&] { terminal.setMaxSendSize(tooMuch); }),
                      VC::ExcIllegalParameter);
        }
        EXPECT_EQ(terminal.maxReceiveSize(), longest);
        EXPECT_EQ(terminal.maxSendSize(), longest - 1);
    }
}

TEST_F(TerminalTest, RepeatsACommandOnlyWhereItCantDoHarm) {
    constexpr long kReset = SCARD_W_RESET_CARD;
    constexpr long kRemoved = SCARD_W_REMOVED_CARD;
    constexpr long kLost = SCARD_E_COMM_DATA_LOST;
    constexpr long kNoProtocol = SCARD_E_PROTO_MISMATCH;
    struct Case {
        int line;
        unsigned char ins;
        std::deque<long> sendResults;
        std::deque<long> statusResults;
        long failure;
        const char* calls;
    };
    std::vector<Case> cases = {
        {__LINE__, 0xB0, {kLost}, {}, 0, "send status send"},
        {__LINE__, 0xB0, {kLost, kLost}, {}, kLost, "send status send"},
        {__LINE__, 0xB0, {kLost}, {kRemoved}, kRemoved, "send status"},
        {__LINE__, 0xB0, {kReset}, {kReset}, kReset, "send status reconnect status"},
        // The card isn't the one for which the command was meant.
        {__LINE__, 0xB0, {kLost}, {kReset}, kReset, "send status reconnect status"},
        {__LINE__, 0xB0, {kNoProtocol}, {}, kReset, "send reconnect status"},
        {__LINE__, 0x20, {kNoProtocol}, {}, kReset, "send reconnect status"},
        // Callers repeat after a reset, and the card may have counted this one.
        {__LINE__, 0x20, {kLost}, {kReset}, kLost, "send status reconnect status"},
    };
    for (const unsigned char ins :
         {0x20, 0x21, 0x24, 0x25, 0x2C, 0x2D, 0x32, 0x82, 0x86, 0x87, 0xE4})
        cases.push_back({ins, ins, {kLost}, {}, kLost, "send status"});

    CScuTerminal terminal(kReader);
    terminal.pcsc().SetForbidReconnect(true);
    for (const Case& each : cases) {
        SCOPED_TRACE(each.line);
        m_results = {{"send", each.sendResults}, {"status", each.statusResults}};
        Calls();
        const unsigned long before = terminal.transmitCountLocal();
        EXPECT_EQ(CodeOf([&] { Send(terminal, each.ins); }), each.failure);
        const std::string calls = Calls();
        EXPECT_EQ(calls, each.calls);
        EXPECT_EQ(terminal.transmitCountLocal() - before, calls == "send status send" ? 2U : 1U);
        EXPECT_TRUE(terminal.pcsc().IsForbidReconnect());
    }
}

TEST_F(TerminalTest, WaitsUntilACardThatIsResetHasAProtocol) {
    CScuTerminal terminal(kReader);
    m_results = {{"begin", {SCARD_W_RESET_CARD}},
                 {"status", {SCARD_W_RESET_CARD}},
                 {"reconnect", {SCARD_E_PROTO_MISMATCH, SCARD_E_PROTO_MISMATCH}}};
    Calls();
    terminal.beginTransaction();
    EXPECT_EQ(Calls(), "begin status reconnect reconnect reconnect status begin");
}

TEST_F(TerminalTest, BeginsThoughOthersResetTheCardAgainMeanwhile) {
    CScuTerminal terminal(kReader);
    m_results = {{"begin", {SCARD_W_RESET_CARD, SCARD_W_RESET_CARD, SCARD_W_RESET_CARD}}};
    terminal.beginTransaction();
    EXPECT_TRUE(m_isLocked);
}

TEST_F(TerminalTest, AnswerWithoutStatusWordIsRefused) {
    struct : SCU::PCSCWrapperMicrosoft {
        void Transmit(const ByteVector&, ByteVector& response, int) override {
            response = ByteVector("90");
        }
    } access;
    access.AttachByReader(kReader, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1);
    CScuTerminal terminal(access);
    EXPECT_EQ(FailureOf([&] { Send(terminal); }), VC::ExcFormatDecodingError);
}

TEST_F(TerminalTest, SharesItsConnectionWithCopies) {
    auto first = std::make_unique<CScuTerminal>(kReader);
    Send(*first);
    CScuTerminal copy(*first);
    CScuTerminal assigned;
    EXPECT_EQ(FailureOf([&] { Send(assigned); }), VC::ExcFail);
    assigned = *first;
    first.reset();
    for (CScuTerminal* terminal : {&copy, &assigned}) {
        EXPECT_EQ(terminal->name(), kReader);
        Send(*terminal);
        EXPECT_EQ(terminal->transmitCountLocal(), 2U);
    }
}

TEST_F(TerminalTest, MendsTheConnectionWhenATransactionBeginsOrEnds) {
    constexpr long kReset = SCARD_W_RESET_CARD;
    constexpr long kRemoved = SCARD_W_REMOVED_CARD;
    constexpr long kNone = SCARD_E_NOT_TRANSACTED;
    const struct {
        int line;
        std::deque<long> results; // of beginnings or ends
        std::deque<long> statusResults;
        long failure;
        const char* more;
    } cases[] = {
        {__LINE__, {kReset}, {kReset}, 0, " status reconnect status "},
        {__LINE__, {kReset, kRemoved}, {kReset}, kRemoved, " status reconnect status "},
        {__LINE__, {kRemoved}, {kRemoved}, kRemoved, " status"},
        {__LINE__, {kReset, kNone}, {kReset}, kNone, " status reconnect status "},
    };
    CScuTerminal terminal(kReader);
    for (const auto& each : cases) {
        SCOPED_TRACE(each.line);
        for (const std::string call : {"begin", "end"}) {
            m_results = {{call, each.results}, {"status", each.statusResults}};
            Calls();
            const bool isEnd = call == "end";
            m_isLocked = isEnd;
            const long code =
                CodeOf([&] { isEnd ? terminal.endTransaction() : terminal.beginTransaction(); });
            EXPECT_EQ(code, isEnd && each.failure == kNone ? 0 : each.failure);
            const std::string more = each.more;
            EXPECT_EQ(Calls(), call + more + (more.back() == ' ' ? call : ""));
        }
    }
}

// The service doesn't count cards that come with their reader.
TEST_F(TerminalTest, TellsTokensApart) {
    std::uint32_t device = 0x00200105;
    g_scard.GetStatusChange = [](SCARDCONTEXT, DWORD, SCARD_READERSTATE*, DWORD) -> LONG {
        return 0;
    };
    g_scard.GetAttrib = [&](SCARDHANDLE, DWORD id, BYTE* value, DWORD* length) -> LONG {
        if (id != SCARD_ATTR_CHANNEL_ID || *length < sizeof device)
            return SCARD_E_INVALID_PARAMETER;
        std::memcpy(value, &device, *length = sizeof device);
        return 0;
    };
    const IAS::VlmTerminal terminal(kReader, true);
    const ByteVector first = terminal.insertion();
    EXPECT_EQ(terminal.insertion(), first);
    ++device;
    EXPECT_NE(terminal.insertion(), first);
}

TEST_F(TerminalTest, OutermostTransactionHoldsTheCard) {
    CIasTerminal terminal(kReader, false);
    Card card(terminal);
    card.m_onBegin = [&] {
        Answer("[");
        Send(terminal);
    };
    card.m_onEnd = [&] {
        Send(terminal);
        Answer("]");
        throw 1;
    };
    Calls();
    {
        const CTransaction outer(card);
        const CTransaction inner(&card);
        Send(terminal);
    }
    EXPECT_EQ(Calls(), "begin [ send send send ] end");
    EXPECT_EQ(card.transactionCount(), 2U);
    Send(terminal);
    EXPECT_EQ(Calls(), "begin send end");
    EXPECT_EQ(FailureOf([&] { CTransaction(terminal, true); }), VC::ExcFail);
}

TEST_F(TerminalTest, LookHasTheCardOnlyForCommandsThatFindItAsItWas) {
    const struct {
        int line;
        bool isKnown;
        bool isUsedMeanwhile;
        bool sends;
        const char* calls;
        long beginning = SCARD_S_SUCCESS;
    } cases[] = {
        {__LINE__, true, false, false, ""},
        {__LINE__, true, true, false, ""},
        {__LINE__, true, false, true, "begin send send ] end"},
        {__LINE__, true, true, true, "begin end"},
        {__LINE__, true, false, true, "begin", SCARD_E_TIMEOUT},
        {__LINE__, false, true, true, "begin [ send send ] end"},
    };
    CIasTerminal terminal(kReader, false);
    Card card(terminal);
    card.m_onBegin = [&] { Answer("["); };
    card.m_onEnd = [&] { Answer("]"); };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.line);
        card.m_isKnown = each.isKnown;
        card.m_isUsedMeanwhile = each.isUsedMeanwhile;
        const bool isRefused = each.beginning != SCARD_S_SUCCESS;
        const bool isInVain = each.isKnown && each.sends && (each.isUsedMeanwhile || isRefused);
        if (isRefused)
            m_results = {{"begin", {each.beginning}}};
        Calls();
        {
            const CTransaction look(card, CTransaction::Look());
            for (int i = 0; each.sends && i < 2; ++i)
                EXPECT_EQ(CodeOf([&] { Send(terminal); }), isRefused && i == 0 ? each.beginning
                                                           : isInVain ? SCARD_E_SHARING_VIOLATION
                                                                      : 0);
        }
        EXPECT_EQ(Calls(), each.calls);
        EXPECT_EQ(terminal.look().isInVain, isInVain);
    }
}

TEST_F(TerminalTest, CardIsFreeAfterAResetWithinATransaction) {
    CIasTerminal terminal(kReader, false);
    m_results = {{"send", {SCARD_E_PROTO_MISMATCH}}};
    Calls();
    {
        const CTransaction transaction(terminal);
        EXPECT_EQ(CodeOf([&] { Send(terminal); }), SCARD_W_RESET_CARD);
        Send(terminal);
    }
    EXPECT_EQ(Calls(), "begin send reconnect end status begin send end");
}

TEST_F(TerminalTest, NamedLockLeavesTheCardAloneUntilTheFirstCommand) {
    CIasTerminal terminal(kReader, true);
    Calls();
    { const CTransaction transaction(terminal); }
    EXPECT_EQ(Calls(), "");
    std::future<void> otherProgram;
    {
        const CTransaction transaction(terminal);
        otherProgram = TakeLock();
        EXPECT_EQ(otherProgram.wait_for(50ms), std::future_status::timeout);
        Send(terminal);
        Send(terminal);
    }
    EXPECT_EQ(otherProgram.wait_for(10s), std::future_status::ready);
    EXPECT_EQ(Calls(), "begin send send end");
    { const CTransaction transaction(terminal, false); }
    EXPECT_EQ(Calls(), "begin end");
}

TEST_F(TerminalTest, FailedBeginningLeavesNothingTaken) {
    CIasTerminal terminal(kReader, true);
    Card card(terminal);
    const auto begin = [&] { const CTransaction transaction(card, false); };
    Calls();
    m_results = {{"begin", {SCARD_W_REMOVED_CARD}}, {"status", {SCARD_W_REMOVED_CARD}}};
    EXPECT_EQ(CodeOf(begin), SCARD_W_REMOVED_CARD);
    EXPECT_EQ(Calls(), "begin status");

    for (const bool lockOnly : {false, true}) {
        card.m_onBegin = [&] {
            Send(terminal);
            throw 1;
        };
        EXPECT_THROW(CTransaction(card, lockOnly), int);
        EXPECT_EQ(Calls(), "begin send end");
    }

    EXPECT_TRUE(IsLockFree());
    card.m_onBegin = [] {};
    begin();
    EXPECT_EQ(Calls(), "begin end");
}

TEST_F(TerminalTest, NeverTrustsATransactionThatIsGone) {
    CIasTerminal terminal(kReader, false);
    const struct {
        int line;
        std::map<std::string, std::deque<long>> results;
        const char* calls;
    } cases[] = {
        {__LINE__, {{"end", {SCARD_E_NOT_TRANSACTED}}}, "begin end"},
        {__LINE__,
         {{"end", {SCARD_W_REMOVED_CARD}}, {"status", {SCARD_W_REMOVED_CARD}}},
         "begin end status"},
        {__LINE__,
         {{"end", {SCARD_W_RESET_CARD, SCARD_E_NOT_TRANSACTED}}, {"status", {SCARD_W_RESET_CARD}}},
         "begin end status reconnect status end"},
        {__LINE__,
         {{"end", {SCARD_E_NO_SERVICE}}, {"status", {SCARD_E_NO_SERVICE}}},
         "begin end status"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.line);
        Calls();
        m_results = each.results;
        { const CTransaction transaction(terminal); }
        EXPECT_EQ(Calls(), each.calls);
        Send(terminal);
        EXPECT_EQ(Calls(), "begin send end");
    }
}

TEST_F(TerminalTest, LastOfOverlappingThreadsFreesTheCard) {
    CIasTerminal terminal(kReader, true);
    Calls();
    auto first = std::make_unique<CTransaction>(terminal, false);
    std::thread([&] {
        const CTransaction second(terminal, false);
        first.reset();
        Send(terminal);
    }).join();
    EXPECT_EQ(Calls(), "begin send end");
    EXPECT_TRUE(IsLockFree());
}
