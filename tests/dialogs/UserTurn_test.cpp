/*
 * Tests that a turn with the user belongs to one holder at a time. While it lasts, others fail
 * with ExcNoAccess, whether they wait for it or not; once the holder ends, even by being killed,
 * the next one gets it. A holder that runs as another user keeps nobody out.
 */
#include "IAS/SRC/UserAuthentication/UserTurn.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/tests/FailureOf.h"
#include "OwnMachine.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

// Empty if the turn was free. The temporary object gives it back at once.
std::string Take(std::chrono::milliseconds limit = 0ms) {
    return test::FailureOf(
        [&] { IAS::UserTurn(".vex.ias.lock.status", limit, IAS::Cancellation()); });
}

// Keeps its turn with a window open until it is killed.
int Keep(const test::ChildProcess::Parent& parent) {
    const IAS::UserTurn turn(".vex.ias.lock.status", 0ms, IAS::Cancellation());
    const IAS::UserTurn::Window window(turn);
    parent.Report('t');
    parent.Wait();
    return 0;
}

} // namespace

TEST(UserTurn, BelongsToOneUntilItEnds) {
    const test::OwnMachine machine;
    {
        const IAS::UserTurn turn(".vex.ias.lock.status", 0ms, IAS::Cancellation());
        EXPECT_EQ(Take(), VC::ExcNoAccess);
    }
    test::ChildProcess other(Keep);
    ASSERT_EQ(other.Next(), 't');
    EXPECT_EQ(Take(50ms), VC::ExcNoAccess);
    other.Kill();
    EXPECT_EQ(Take(), "");
}

TEST(UserTurn, IsNotKeptByOtherUsers) {
    SKIP_WITHOUT_ROOT();
    const test::OwnMachine machine;
    const test::ChildProcess other(Keep, 65534);
    ASSERT_EQ(other.Next(), 't');
    EXPECT_EQ(Take(), "");
}
