/*
 * Checks that a transaction keeps the card for one program at a time and gets over whatever
 * interrupts it: another process, its death, a reset, an exchanged card, another thread or a fork.
 * Each test runs twice, with the flag that Connect hands to the terminal off and on. The card has
 * two files that each hold their own number, so a wrong byte shows that another program's
 * selection got in between. Parent and child keep in step with Report and Next in one direction
 * and Tell and Wait in the other.
 */
#include "IAS/SRC/Commands/Transaction.h"

#include "CoreLib/tests/FailureOf.h"
#include "DespiteReset.h"
#include "FileCard.h"
#include "GiveUpCard.h"
#include "PcscService.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <thread>

using IAS::CIasTerminal;
using IAS::CTransaction;
using test::ChildProcess;
using test::InsertedCard;
using test::PcscService;
using VC::ByteVector;

using namespace std::chrono_literals;

namespace {

// Without and with the named lock.
class TransactionTest : public testing::TestWithParam<bool> {
protected:
    TransactionTest() : m_card(std::make_shared<test::FileCard>()) {
        m_card->AddFile("0001", {1});
        m_card->AddFile("0002", {2});
        Insert();
    }

    void Insert() { m_inserted = std::make_unique<InsertedCard>(m_card); }
    void Exchange() {
        m_inserted->Pull();
        Insert();
    }

    static std::unique_ptr<CIasTerminal> Connect() {
        return std::make_unique<CIasTerminal>(PcscService::kReader, GetParam());
    }

    static ByteVector Send(CIasTerminal& terminal, unsigned char ins, const ByteVector& data,
                           unsigned long le) {
        ByteVector answer;
        unsigned short sw = 0;
        // Only selecting takes 0x0C as its last parameter, which in ISO 7816 asks for no answer
        // data.
        terminal.sendAPDU(0, ins, 0, ins == 0xA4 ? 0x0C : 0, data, le, answer, sw);
        EXPECT_EQ(sw, 0x9000);
        return answer;
    }
    static void Select(CIasTerminal& terminal, unsigned char file) {
        Send(terminal, 0xA4, ByteVector(test::Bytes{0, file}.data(), 2), 0);
    }

    // Selects and reads in one transaction, so often that another program gets in between.
    static bool ReadsOnly(CIasTerminal& terminal, unsigned char file) {
        for (int i = 0; i < 100; ++i) {
            // The selection is kept by the card, not by the terminal, so both commands have to
            // stand in the same transaction.
            const CTransaction transaction(terminal);
            Select(terminal, file);
            if (Send(terminal, 0xB0, ByteVector(), 1) != ByteVector(file, 1))
                return false;
        }
        return true;
    }

    PcscService m_service;
    std::shared_ptr<test::FileCard> m_card;
    std::unique_ptr<InsertedCard> m_inserted;
};

INSTANTIATE_TEST_SUITE_P(, TransactionTest, testing::Bool());

} // namespace

TEST_P(TransactionTest, ProcessesTakeTurns) {
    ChildProcess other([](const auto& parent) {
        const auto terminal = Connect();
        parent.Report('r');
        parent.Wait();
        return ReadsOnly(*terminal, 2) ? 0 : 1;
    });
    EXPECT_EQ(other.Next(), 'r');
    const auto terminal = Connect();
    // The child has connected by now but waits for this, so the two loops run side by side.
    other.Tell();
    EXPECT_TRUE(ReadsOnly(*terminal, 1));
    EXPECT_EQ(other.Join(), 0);
}

TEST_P(TransactionTest, GoesOnWhenTheProcessWithTheCardDies) {
    ChildProcess other([](const auto& parent) {
        const auto terminal = Connect();
        parent.Report('r');
        parent.Wait();
        const CTransaction transaction(*terminal);
        Select(*terminal, 2);
        parent.Report('t');
        parent.Wait();
        return 0;
    });
    EXPECT_EQ(other.Next(), 'r');
    const auto terminal = Connect();
    other.Tell();
    EXPECT_EQ(other.Next(), 't');
    // The child dies while it has the card and file 2 is selected. The future is destroyed before
    // the child object and its destructor waits for the thread, so Kill never meets an object that
    // is gone.
    const auto killer = std::async(std::launch::async, [&] {
        std::this_thread::sleep_for(100ms); // while the test waits for the card
        other.Kill();
    });
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(test::DespiteReset([&] { return ReadsOnly(*terminal, 1); }));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
}

TEST_P(TransactionTest, AnotherThreadMayEndIt) {
    ChildProcess other([](const auto& parent) {
        parent.Wait();
        return ReadsOnly(*Connect(), 2) ? 0 : 1;
    });
    const auto terminal = Connect();
    auto transaction = std::make_unique<CTransaction>(*terminal);
    Select(*terminal, 1);
    // A lock that belongs to the thread that took it couldn't be released here, and the child
    // would wait in vain.
    std::thread([&] { transaction.reset(); }).join();
    const auto start = std::chrono::steady_clock::now();
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
}

TEST_P(TransactionTest, HasTheCardAgainAfterItWasPulled) {
    const auto terminal = Connect();
    const struct {
        const char* name;
        std::function<void()> interrupt;
    } cases[] = {
        {"reset",
         [&] {
             terminal->reset();
             Select(*terminal, 1);
         }},
        {"exchanged",
         [&] {
             Exchange();
             // The old connection fails until this terminal resets it. In the next case another
             // program has done the reset, so one Select reports that and the next one works.
             EXPECT_THROW(Select(*terminal, 1), SCU::PCSCException);
             terminal->reset();
         }},
        {"exchanged and reset by another program",
         [&] {
             Exchange();
             IAS::CScuTerminal(PcscService::kReader).reset();
             EXPECT_THROW(Select(*terminal, 1), SCU::PCSCResetException);
         }},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        const CTransaction transaction(*terminal);
        Select(*terminal, 1);
        each.interrupt();
        Select(*terminal, 1);
        // The first call finds a transaction to give up and the second finds none, so the
        // interruption has neither lost it nor begun it twice.
        EXPECT_TRUE(test::GiveUpCard(*terminal));
        EXPECT_FALSE(test::GiveUpCard(*terminal));
    }
}

TEST_P(TransactionTest, ForkedProcessLeavesItAlone) {
    const auto terminal = Connect();
    auto transaction = std::make_unique<CTransaction>(*terminal);
    Select(*terminal, 1);
    terminal->threadSync().Lock(); // as a thread does that isn't there after the fork
    ChildProcess child([&](const auto&) {
        // The child has a copy of the locked mutex that nobody there will unlock, so ending the
        // transaction mustn't wait for it. It mustn't end the parent's transaction either.
        transaction.reset();
        EXPECT_EQ(test::FailureOf([&] { CTransaction(*terminal, false); }), VC::ExcFail);
        return HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(child.Join(), 0);
    terminal->threadSync().Unlock();
    // The parent still has the card, whatever the child did with its copy.
    EXPECT_TRUE(test::GiveUpCard(*terminal));
}
