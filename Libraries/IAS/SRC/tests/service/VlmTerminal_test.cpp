#include "IAS/SRC/Applet/VlmTerminal.h"

#include "FileCard.h"
#include "GiveUpCard.h"
#include "IAS/SRC/Commands/Transaction.h"
#include "PcscService.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TestSupport.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <thread>
#include <utility>

using IAS::CTransaction;
using IAS::VlmTerminal;
using test::InsertedCard;
using test::PcscService;

namespace {

class VlmTerminalTest : public testing::Test {
protected:
    static void Select(IAS::CScuTerminal& terminal) {
        VC::ByteVector answer;
        unsigned short sw = 0;
        terminal.sendAPDU(0, 0xA4, 0, 0x0C, VC::ByteVector("3F00"), 0, answer, sw);
        EXPECT_EQ(sw, 0x9000);
    }

    PcscService m_service;
    InsertedCard m_inserted{std::make_shared<test::FileCard>()};
};

} // namespace

TEST_F(VlmTerminalTest, LeavesTheCardToOthersWithinATransaction) {
    VlmTerminal terminal(PcscService::kReader, true);
    const std::pair<const char*, std::function<void()>> meanwhile[] = {
        {"nothing", [] {}},
        {"a command", [&] { Select(terminal); }},
        {"reset by another program", [] { IAS::CScuTerminal(PcscService::kReader).reset(); }},
        {"reset, which a command found",
         [&] {
             IAS::CScuTerminal(PcscService::kReader).reset();
             EXPECT_THROW(Select(terminal), SCU::PCSCResetException);
             Select(terminal);
         }},
    };
    for (const auto& [name, happen] : meanwhile) {
        SCOPED_TRACE(name);
        {
            const CTransaction transaction(terminal);
            Select(terminal);
            terminal.endTransaction();
            EXPECT_FALSE(test::GiveUpCard(terminal));
            happen();
            terminal.beginTransaction();
            Select(terminal);
        }
        EXPECT_FALSE(test::GiveUpCard(terminal)); // it was begun once
        const CTransaction transaction(terminal);
        EXPECT_TRUE(test::GiveUpCard(terminal));
    }
    EXPECT_EQ(terminal.resetCount(), 2U);
}

TEST_F(VlmTerminalTest, KeepsNobodyAwayWhenItIsNotToldTo) {
    VlmTerminal terminal(PcscService::kReader, false);
    const CTransaction transaction(terminal);
    Select(terminal);
    EXPECT_FALSE(test::GiveUpCard(terminal));
    EXPECT_EQ(terminal.sync(), nullptr);
}

TEST_F(VlmTerminalTest, GetsItsTurnWhileAnotherProcessNeverPauses) {
    const auto useCard = [](VlmTerminal& terminal) {
        const CTransaction transaction(terminal);
        Select(terminal);
    };
    const test::ChildProcess other([&](const test::ChildProcess::Parent& parent) {
        VlmTerminal terminal(PcscService::kReader, true);
        useCard(terminal);
        parent.Report('1');
        for (;;)
            useCard(terminal);
        return 0;
    });
    ASSERT_EQ(other.Next(), '1');
    VlmTerminal terminal(PcscService::kReader, true);
    std::size_t commands = 0;
    for (int i = 0; i < 8; ++i) {
        m_inserted.ClearLog();
        while (m_inserted.Log().size() < 10) // the other has the card again
            std::this_thread::yield();
        m_inserted.ClearLog();
        useCard(terminal);
        commands += m_inserted.Log().size();
    }
    EXPECT_LT(commands, 1000U); // else it waits for thousands each time
}
