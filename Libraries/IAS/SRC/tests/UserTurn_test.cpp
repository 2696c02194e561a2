/*
 * Checks that a named turn shuts out a second taker, in the same process or in another one, and
 * comes free when its holder ends or is killed. Take asks for the turn and gives the failure as
 * text, so an empty string means that it got the turn. Keep runs in a child process, which reports
 * once it holds the turn.
 */
#include "IAS/SRC/UserAuthentication/UserTurn.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/tests/FailureOf.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <string>

using namespace std::chrono_literals;

namespace {

// Tests may run side by side.
const std::string kName = "test.turn." + std::to_string(getpid());

std::string Take(std::chrono::milliseconds limit = 0ms) {
    return test::FailureOf([&] { IAS::UserTurn(kName.c_str(), limit, IAS::Cancellation()); });
}

// Keeps its turn with a window open until it is killed.
int Keep(const test::ChildProcess::Parent& parent) {
    const IAS::UserTurn turn(kName.c_str(), 0ms, IAS::Cancellation());
    const IAS::UserTurn::Window window(turn);
    parent.Report('t');
    parent.Wait();
    return 0;
}

} // namespace

TEST(UserTurn, BelongsToOneUntilItEnds) {
    {
        const IAS::UserTurn turn(kName.c_str(), 0ms, IAS::Cancellation());
        EXPECT_EQ(Take(), VC::ExcNoAccess);
    }
    test::ChildProcess other(Keep);
    // Waiting for the report makes sure that the child has the turn before Take asks for it.
    ASSERT_EQ(other.Next(), 't');
    EXPECT_EQ(Take(50ms), VC::ExcNoAccess);
    other.Kill();
    EXPECT_EQ(Take(), "");
}

TEST(UserTurn, IsNotKeptByOtherUsers) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs two users";
    const test::ChildProcess other(Keep, 65534);
    ASSERT_EQ(other.Next(), 't');
    EXPECT_EQ(Take(), "");
}
