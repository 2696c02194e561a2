#include "SmartCardUtility/SRC/CardUnit/PCSCSmartCardComm.h"

#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"
#include "SmartCardUtility/SRC/CardUnit/SCUBase.h"
#include "SmartCardUtility/SRC/CardUnit/SmartCardCommFilter.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"
#include "SmartCardUtility/SRC/Values/CardServiceException.h"

#include <gtest/gtest.h>

#include <deque>
#include <functional>
#include <memory>
#include <string>

using SCU::CommandApdu;
using SCU::PCSCSmartCardComm;
using SCU::PCSCTransaction;
using SCU::ResponseApdu;
using VC::ByteVector;

namespace {

constexpr long kReset = 0x80100068;
constexpr long kNoProtocol = 0x8010000F;
constexpr long kUnpowered = 0x80100067;
constexpr long kRemoved = 0x80100069;
constexpr long kNotTransacted = 0x80100016;
constexpr long kInvalidHandle = 0x80100003;

// What happens at the next call of that name.
struct Event {
    std::string call;
    long code;
    const char* answer = "";
};

// Everything that is called, in its order, and what comes of it. Without an event a call succeeds.
struct Script {
    std::deque<Event> events;
    std::string calls;

    Event Next(const std::string& call) {
        calls += (calls.empty() ? "" : ", ") + call;
        if (events.empty() || events.front().call != call)
            return {call, 0};
        const Event event = events.front();
        events.pop_front();
        return event;
    }
    void Call(const char* call) { SCU::ThrowIfFailed(Next(call).code); }
};

class ScriptedReader : public SCU::PCSCWrapperMicrosoft {
public:
    ScriptedReader(Script& script, unsigned long protocol)
        : m_script(script), m_protocol(protocol) {}

    unsigned long GetActiveProtocol() const override { return m_protocol; }
    void Transmit(const ByteVector& command, ByteVector& response, int maxLength) override {
        EXPECT_EQ(maxLength, 300);
        const Event event = m_script.Next(command.ToString());
        SCU::ThrowIfFailed(event.code);
        response = ByteVector(*event.answer != '\0' ? event.answer : "9000");
    }
    void BeginTransaction() override { m_script.Call("begin"); }
    void EndTransaction() override { m_script.Call("end"); }
    void WarmReset() override { m_script.Call("warm"); }
    void ColdReset() override { m_script.Call("cold"); }
    void Reconnect() override { m_script.Call("reconnect"); }
    void Status(PCSCStatus& status) override {
        m_script.Call("status");
        status.bufAtr = ByteVector("3B800101");
    }
    void Detach(bool release) override { m_script.Call(release ? "detach" : "forget"); }

private:
    Script& m_script;
    const unsigned long m_protocol;
};

// A card unit that repairs nothing but says so.
class Unit : public SCU::SCUBase {
public:
    explicit Unit(Script& script) : m_script(script) {}
    long ResetCardConnection_(bool, bool noReattach) override {
        const Event event = m_script.Next(noReattach ? "restore" : "repair");
        if (event.code == kRemoved && onRemoved)
            onRemoved();
        return event.code;
    }
    void TakeCard_() override {
        if (m_script.Next("take").code != 0)
            throw VC::CardServiceException("refused");
    }

    std::function<void()> onRemoved;

private:
    Script& m_script;
};

struct Transport {
    explicit Transport(unsigned long protocol = SCARD_PROTOCOL_T1)
        : comm(std::make_unique<ScriptedReader>(script, protocol), unit) {}

    // The PC/SC code that the work fails with, or 0.
    long CodeOf(const std::function<void()>& work) {
        try {
            work();
            return 0;
        } catch (const SCU::SCardCommException& failure) {
            return failure.GetReturnCode();
        }
    }

    Script script;
    Unit unit{script};
    PCSCSmartCardComm comm;
};

} // namespace

TEST(Transport, CompletesAnExchange) {
    constexpr auto kT0 = SCARD_PROTOCOL_T0;
    constexpr auto kT1 = SCARD_PROTOCOL_T1;
    const struct {
        unsigned long protocol;
        const char* command;
        std::deque<Event> answers;
        const char* sent;
        const char* response;
    } cases[] = {
        {kT0, "00A40400 01AA 00", {}, "00 A4 04 00 01 AA ", "9000"},
        {kT0, "00D60000 01AA", {}, "00 D6 00 00 01 AA ", "9000"},
        {kT0, "00440000", {}, "00 44 00 00 ", "9000"},
        {kT1, "00A40400 01AA 00", {}, "00 A4 04 00 01 AA 00 ", "9000"},
        {kT1, "00D60000 01AA", {}, "00 D6 00 00 01 AA 00 ", "9000"},
        {kT1, "00440000", {}, "00 44 00 00 00 ", "9000"},
        {kT1, "00B0000008", {}, "00 B0 00 00 08 ", "9000"},
        {kT1, "00D60000 000001AA", {}, "00 D6 00 00 00 00 01 AA ", "9000"},
        // Another length: what comes then is the end of it.
        {kT1,
         "00B0000000",
         {{"00 B0 00 00 00 ", 0, "6C10"}, {"00 B0 00 00 10 ", 0, "AA6102"}},
         "00 B0 00 00 00 , 00 B0 00 00 10 ",
         "AA6102"},
        // An answer in pieces.
        {kT0,
         "0CA40400 01AA 00",
         {{"0C A4 04 00 01 AA ", 0, "6102"}, {"0C C0 00 00 02 ", 0, "AABB9000"}},
         "0C A4 04 00 01 AA , 0C C0 00 00 02 ",
         "AABB9000"},
        {kT1,
         "00CA0000",
         {{"00 CA 00 00 00 ", 0, "019F02"},
          {"00 C0 00 00 02 ", 0, "026103"},
          {"00 C0 00 00 03 ", 0, "036104"}},
         "00 CA 00 00 00 , 00 C0 00 00 02 , 00 C0 00 00 03 ",
         "0102036104"},
        {kT1, "00C0000002", {{"00 C0 00 00 02 ", 0, "016101"}}, "00 C0 00 00 02 ", "016101"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.command);
        Transport transport(c.protocol);
        transport.script.events = c.answers;
        CommandApdu command{ByteVector(c.command)};
        ResponseApdu response(ByteVector("AA"), 0x6F00);
        transport.comm.SendCommandAPDU(command, response);
        EXPECT_EQ(transport.script.calls, "begin, take, " + std::string(c.sent) + ", end");
        EXPECT_EQ(response.GetBytes(), ByteVector(c.response));
    }
}

TEST(Transport, TakesSomeAnswersForALostState) {
    const struct {
        bool check6D00, check6E00;
        const char* command;
        const char* answer;
        bool isLost;
    } cases[] = {
        {true, true, "00 B0 00 00 01 ", "6D00", true},
        {true, true, "00 B0 00 00 01 ", "6E00", true},
        {true, true, "00 B0 00 00 01 ", "6B00", true},
        {true, true, "00 B0 00 00 01 ", "AA6B00", false},
        {true, true, "00 B0 00 00 01 ", "6A86", false},
        {true, false, "00 B0 00 00 01 ", "6E00", false},
        {true, false, "00 B0 00 00 01 ", "6D00", true},
        {false, true, "00 B0 00 00 01 ", "6E00", false},
        {false, true, "00 B0 00 00 01 ", "6D00", false},
        {false, false, "00 A4 00 00 00 ", "6A86", true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.command) + c.answer);
        Transport transport;
        if (!c.check6D00)
            transport.comm.Disable6D00Check();
        if (!c.check6E00)
            transport.comm.Disable6E00Check();
        transport.script.events = {{c.command, 0, c.answer}};
        CommandApdu command{ByteVector(c.command)};
        ResponseApdu response;
        EXPECT_EQ(transport.CodeOf([&] { transport.comm.SendCommandAPDU_(command, response); }),
                  c.isLost ? kReset : 0);
    }
}

TEST(Transport, RecoversFromAReset) {
    const auto send = [](const char* bytes) {
        return [bytes](PCSCSmartCardComm& comm) {
            CommandApdu command{ByteVector(bytes)};
            ResponseApdu response;
            comm.SendCommandAPDU(command, response);
            EXPECT_EQ(response.GetSw(), 0x9000);
        };
    };
    const auto read = send("00B0000001");
    const std::string kRead = "00 B0 00 00 01 ";
    const std::string kFailedRead = "begin, take, 00 B0 00 00 01 , end";
    const auto status = [](PCSCSmartCardComm& comm) {
        SCU::Atr atr;
        comm.GetAtr(atr);
    };
    const struct {
        const char* name;
        std::function<void(PCSCSmartCardComm&)> work;
        std::deque<Event> events;
        std::string calls;
        long code;
    } cases[] = {
        {"once", read, {{kRead, kReset}}, kFailedRead + ", repair, " + kFailedRead, 0},
        {"during a reset",
         read,
         {{kRead, kNoProtocol}},
         kFailedRead + ", repair, " + kFailedRead,
         0},
        {"lost state", read, {{kRead, 0, "6D00"}}, kFailedRead + ", repair, " + kFailedRead, 0},
        {"twice",
         read,
         {{kRead, kReset}, {kRead, kUnpowered}},
         kFailedRead + ", repair, " + kFailedRead + ", repair",
         kReset},
        {"then another failure",
         read,
         {{kRead, kReset}, {kRead, kNotTransacted}},
         kFailedRead + ", repair, " + kFailedRead,
         kReset},
        {"not repaired",
         read,
         {{kRead, kReset}, {"repair", -1}},
         kFailedRead + ", repair, repair",
         kReset},
        {"another card",
         read,
         {{kRead, kReset}, {"repair", kRemoved}},
         kFailedRead + ", repair",
         kRemoved},
        {"no power", read, {{kRead, kUnpowered}}, kFailedRead + ", repair", kUnpowered},
        {"other failure", read, {{kRead, kNotTransacted}}, kFailedRead, kNotTransacted},
        {"wrapped command",
         send("0CB0000001"),
         {{"0C B0 00 00 01 ", kReset}},
         "begin, take, 0C B0 00 00 01 , end, repair",
         kReset},
        {"last piece of a digest",
         send("002A90A001AA"),
         {{"00 2A 90 A0 01 AA 00 ", kReset}},
         "begin, take, 00 2A 90 A0 01 AA 00 , end, repair",
         kReset},
        {"ATR", status, {{"status", kReset}}, "status, repair, status", 0},
        {"warm reset",
         [](auto& comm) { comm.WarmReset(); },
         {{"warm", kReset}},
         "warm, repair, warm, restore",
         0},
        {"cold reset",
         [](auto& comm) { comm.ColdReset(); },
         {{"cold", kReset}, {"cold", kReset}},
         "cold, repair, cold, repair",
         kReset},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Transport transport;
        transport.script.events = c.events;
        EXPECT_EQ(transport.CodeOf([&] { c.work(transport.comm); }), c.code);
        EXPECT_EQ(transport.script.calls, c.calls);
    }
}

TEST(Transport, LocksAndUnlocksOnceWhateverFails) {
    const struct {
        const char* name;
        std::deque<Event> events;
        const char* calls; // of a lock within another one
        long code;         // that the lock fails with
    } cases[] = {
        {"nothing", {}, "begin, take, end", 0},
        {"reset before",
         {{"begin", kReset}},
         "begin, reconnect, begin, take, restore, take, end",
         0},
        {"reset before, not restored",
         {{"begin", kReset}, {"restore", -1}},
         "begin, reconnect, begin, take, restore, take, end",
         0},
        {"another card",
         {{"begin", kReset}, {"restore", kRemoved}},
         "begin, reconnect, begin, take, restore, end",
         kRemoved},
        {"no power", {{"begin", kUnpowered}}, "begin, repair, begin, take, end", 0},
        {"no power, not repaired",
         {{"begin", kUnpowered}, {"repair", -1}},
         "begin, repair",
         kUnpowered},
        {"reset without end",
         {{"begin", kReset}, {"reconnect", kReset}, {"repair", kRemoved}},
         "begin, reconnect, repair",
         kRemoved},
        {"other failure", {{"begin", kInvalidHandle}}, "begin", kInvalidHandle},
        {"reset before the end", {{"end", kReset}}, "begin, take, end, repair, end", 0},
        {"reset before the end, not repaired",
         {{"end", kReset}, {"repair", -1}},
         "begin, take, end, repair, repair, reconnect, end",
         0},
        {"no end", {{"end", kNotTransacted}}, "begin, take, end, reconnect, end", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Transport transport;
        transport.script.events = c.events;
        {
            const PCSCTransaction outer(transport.comm);
            EXPECT_EQ(transport.CodeOf([&] { outer.Require(); }), c.code);
            if (c.code == 0)
                const PCSCTransaction inner(transport.comm);
        }
        EXPECT_EQ(transport.script.calls, c.calls);
        transport.comm.UnlockCardAccess(); // has no lock
        EXPECT_EQ(transport.script.calls, c.calls);
    }
}

TEST(Transport, AsksWhichCardItIsAfterALockThatDidNotEnd) {
    Transport transport;
    transport.script.events = {{"end", kRemoved}};
    for (const char* calls : {"begin, take, end, reconnect, end", "begin, take, restore, take, end",
                              "begin, take, end"}) {
        transport.script.calls.clear();
        PCSCTransaction(transport.comm).Require();
        EXPECT_EQ(transport.script.calls, calls);
    }
}

TEST(Transport, HasNoLockWhenTheCardUnitRefusesTheCard) {
    Transport transport;
    transport.script.events = {{"take", -1}, {"end", kNotTransacted}};
    CommandApdu command(0, 0x20, 0, 1, ByteVector("31"));
    ResponseApdu response;
    EXPECT_THROW(transport.comm.SendCommandAPDU(command, response), VC::CardServiceException);
    EXPECT_EQ(transport.script.calls, "begin, take, end, reconnect, end");
}

TEST(Transport, EndsLocksWithTheConnection) {
    const struct {
        const char* name;
        std::function<void(Transport&)> end;
        std::deque<Event> events;
        const char* calls;
    } cases[] = {
        {"detached", [](Transport& t) { t.comm.ReleaseLockAndDetach(true); }, {}, "end, detach"},
        {"end refused",
         [](Transport& t) { t.comm.ReleaseLockAndDetach(true); },
         {{"end", kReset}},
         "end, detach"},
        {"another's connection",
         [](Transport& t) { t.comm.ReleaseLockAndDetach(false); },
         {},
         "end, forget"},
        {"another reader", [](Transport& t) { t.comm.SetPCSCWrapper(nullptr); }, {}, "end"},
        // As a card unit does that finds another card.
        {"by a command",
         [](Transport& t) {
             t.unit.onRemoved = [&t] { t.comm.ReleaseLockAndDetach(true); };
             CommandApdu command(0, 0xB0, 0, 0, {}, 1);
             ResponseApdu response;
             EXPECT_EQ(t.CodeOf([&] { t.comm.SendCommandAPDU(command, response); }), kRemoved);
         },
         {{"00 B0 00 00 01 ", kReset}, {"repair", kRemoved}},
         "00 B0 00 00 01 , repair, end, detach"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Transport transport;
        {
            const PCSCTransaction outer(transport.comm);
            const PCSCTransaction inner(transport.comm);
            transport.script = {c.events, {}};
            c.end(transport);
        }
        EXPECT_EQ(transport.script.calls, c.calls);
    }

    Script script;
    Unit unit(script);
    PCSCSmartCardComm(std::make_unique<ScriptedReader>(script, SCARD_PROTOCOL_T1), unit)
        .LockCardAccess();
    EXPECT_EQ(script.calls, "begin, take, end");
}

namespace {

class Filter : public SCU::SmartCardCommFilter {
public:
    using SmartCardCommFilter::SmartCardCommFilter;

protected:
    void SendCommandAPDUFilterMode(CommandApdu&, ResponseApdu& response) override {
        response = ResponseApdu({}, 0x6F00);
    }
};

} // namespace

TEST(SmartCardCommFilter, HandlesCommandsAndHandsOnTheRest) {
    Script script;
    Unit unit(script);
    Filter top(std::make_unique<Filter>(std::make_unique<PCSCSmartCardComm>(
        std::make_unique<ScriptedReader>(script, SCARD_PROTOCOL_T1), unit)));
    auto& next = dynamic_cast<Filter&>(top.GetSmartCardComm());
    const auto send = [&] {
        CommandApdu command(0, 0xB0, 0, 0, {}, 1);
        ResponseApdu response;
        top.SendCommandAPDU(command, response);
        return response.GetSw();
    };
    EXPECT_EQ(send(), 0x6F00);
    top.SetTransparentMode(true);
    EXPECT_EQ(send(), 0x6F00);
    EXPECT_EQ(script.calls, "");
    next.SetTransparentMode(true);
    EXPECT_EQ(send(), 0x9000);

    script.calls.clear();
    top.LockCardAccess();
    top.UnlockCardAccess();
    top.WarmReset();
    top.ColdReset();
    SCU::Atr atr;
    top.GetAtr(atr);
    EXPECT_EQ(script.calls, "begin, take, end, warm, restore, cold, restore, status");
    top.Disable6D00Check();
    EXPECT_FALSE(next.GetSmartCardComm().Is6D00CheckEnabled());
    EXPECT_TRUE(next.GetSmartCardComm().Is6E00CheckEnabled());
    top.Enable6D00Check();
    top.Disable6E00Check();
    EXPECT_TRUE(top.Is6D00CheckEnabled());
    EXPECT_FALSE(top.Is6E00CheckEnabled());

    top.SetSmartCardCommObject(nullptr);
    EXPECT_THROW(send(), VC::CardServiceException);
    EXPECT_THROW(top.LockCardAccess(), VC::CardServiceException);
}
