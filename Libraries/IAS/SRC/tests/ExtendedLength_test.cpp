/*
 * Runs the set-up of extended length against a terminal with scripted answers and checks which
 * commands went out and which limits the terminal was left with. The set-up asks the card for its
 * sizes, tries a longer command if the card claims to take it, and falls back to 255 and 256 bytes
 * when the sizes or the trial are no good. What it returns can set up a second terminal for the
 * same card without a command.
 */
#include "IAS/SRC/Card/ExtendedLength.h"

#include "IAS/SRC/Commands/Card.h"
#include "ScriptedTerminal.h"

#include <gtest/gtest.h>

#include <set>
#include <utility>
#include <vector>

namespace {

// Refuses limits that can't be, as readers do.
class LimitedTerminal : public test::ScriptedTerminal {
public:
    std::set<std::pair<unsigned char, unsigned char>> shortCommands;

    void setMaxReceiveSize(int n) override {
        // The bound depends on the present mode, so extended length must be switched on before a
        // limit over 256 is set.
        VC::Require(n >= 1 && n <= (extendedLengthSupport() ? 65536 : 256));
        ScriptedTerminal::setMaxReceiveSize(n);
    }
    void setMaxSendSize(int n) override {
        VC::Require(n >= 1 && n <= (extendedLengthSupport() ? 65535 : 255));
        ScriptedTerminal::setMaxSendSize(n);
    }
    bool addCommandFilter(unsigned char cla, unsigned char ins) override {
        // False if the pair was registered before.
        return shortCommands.emplace(cla, ins).second;
    }
};

TEST(ExtendedLength, IsWhatTheCardTellsAndTakes) {
    using Texts = test::ScriptedTerminal::Texts;
    const std::string ask = "00CA7F66 ";
    const struct {
        std::deque<std::string> answers;
        // A number is the length asked for in a GET DATA of 7F66, and "use 2048" stands for the
        // SELECT that tries extended length.
        Texts sent;
        int maxSendSize;
        // From 02020400 02020800 020101 come 0400 = 1024 to send, 0800 = 2048 to receive, and 01
        // for extended length.
        int maxReceiveSize;
    } kCases[] = {
        {{"6A88"}, {"256"}, 255, 256},
        {{"7F66029000"}, {"256"}, 255, 256},
        {{"7F660B 02020400 02020800 020101 9000"}, {"256", "use 2048"}, 1024, 2048},
        // It says so, but doesn't take them.
        {{"7F660B 02020400 02020800 020101 9000", "6700"}, {"256", "use 2048"}, 255, 256},
        {{"7F660B 02020080 020200C0 020100 9000"}, {"256"}, 128, 192},
        // Sizes that can't be.
        {{"7F660B 02020000 02020800 020101 9000"}, {"256"}, 255, 256},
        {{"7F660B 02020400 02020800 020100 9000"}, {"256"}, 255, 256},
        // It wants to be asked for 14 bytes: the next ones are, too.
        {{"6C0E", "7F660B 02020400 02020800 020100 9000"}, {"256", "14"}, 255, 256},
        {{"7F660B 02020400 02020800 020100 9000"}, {"14"}, 255, 256},
        {{"6C00", "6A88"}, {"14", "256"}, 255, 256},
    };
    // Terminal and card are new in each round, but the length learned from 6C0E outlives them. The
    // cases therefore depend on their order.
    for (const auto& [answers, lengths, maxSendSize, maxReceiveSize] : kCases) {
        LimitedTerminal terminal;
        terminal.answers = answers;
        IAS::CCard card(terminal);
        const auto use = [&] { card.select(0x00, 0x00, VC::ByteVector("0002")); };
        const VC::ByteVector told = IAS::SetUpExtendedLength(card, use);
        Texts sent;
        for (const std::string& length : lengths)
            sent.push_back(length.rfind("use", 0) == 0 ? "00A40000 0002 2048" : ask + length);
        EXPECT_EQ(terminal.Sent(), sent);
        EXPECT_EQ(terminal.maxSendSize(), maxSendSize);
        EXPECT_EQ(terminal.maxReceiveSize(), maxReceiveSize);
        // GET CHALLENGE, whether a channel protects it or not.
        for (const unsigned char cla : {0x00, 0x0C, 0x80, 0x8C})
            EXPECT_EQ(terminal.shortCommands.count({cla, 0x84}), maxReceiveSize > 256 ? 1U : 0U);

        if (told.empty())
            continue;
        // This terminal has no answers to give: the limits and filters must come from told,
        // including the outcome of the trial.
        LimitedTerminal other;
        IAS::CCard sameCard(other);
        IAS::SetUpExtendedLength(
            sameCard, [&] { ADD_FAILURE() << "it was tried"; }, told);
        EXPECT_TRUE(other.Sent().empty());
        EXPECT_EQ(other.maxSendSize(), maxSendSize);
        EXPECT_EQ(other.maxReceiveSize(), maxReceiveSize);
        EXPECT_EQ(other.shortCommands, terminal.shortCommands);
    }
}

} // namespace
