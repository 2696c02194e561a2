// Opening a card, and keeping in step with others that use it.
#include "OpenedCard.h"

#include <gtest/gtest.h>

using IAS::CTransaction;
using test::ChildProcess;
using test::OpenedCardTest;
using VC::ByteVector;

namespace {

class CardSessionTest : public OpenedCardTest {};

} // namespace

TEST_F(CardSessionTest, ProcessesShareOneOpening) {
    ChildProcess other([this](const auto& parent) {
        parent.Wait();
        const auto card = Open();
        parent.Report('o');
        parent.Wait();
        const CTransaction transaction(*card);
        return 0;
    });
    const auto card = Open();
    m_inserted->ClearLog();
    other.Tell();
    ASSERT_EQ(other.Next(), 'o');
    EXPECT_EQ(Commands("b0"), 0);

    m_inserted->ClearLog();
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    { const CTransaction transaction(*card); }
    EXPECT_EQ(Commands(), 0);
}
