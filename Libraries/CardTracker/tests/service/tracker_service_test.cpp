/*
 * Runs the trackers against a real PC/SC service that the tests start and stop, with cards
 * inserted into its readers and pulled out again. Events are taken from the log in the order in
 * which they were reported, and an empty rest at the end shows that nothing was told twice.
 * Several tests fork, because a child has a copy of the tracker but not its thread.
 */
#include "../RecordingTracker.h"
#include "CardTracker/SCard.h"
#include "FileCard.h"
#include "PcscService.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <thread>
#include <vector>

namespace {

const std::string kReader = test::PcscService::kReader;
const std::string kSecondReader = test::PcscService::kSecondReader;
const std::string kPluggedReader = test::PcscService::kPluggedReader;

std::shared_ptr<test::CardType> NewCard() {
    return std::make_shared<test::FileCard>();
}

// Another program uses the card for itself, and resets it.
void UseExclusively(const std::string& reader) {
    SCARDCONTEXT context;
    SCARDHANDLE card;
    DWORD protocol;
    ASSERT_EQ(SCardEstablishContext(SCARD_SCOPE_USER, nullptr, nullptr, &context), 0);
    ASSERT_EQ(SCardConnect(context, reader.c_str(), SCARD_SHARE_EXCLUSIVE,
                           SCARD_PROTOCOL_T0 | SCARD_PROTOCOL_T1, &card, &protocol),
              0);
    // The reset leaves the card in its reader, so the trackers must not take it for a removal.
    EXPECT_EQ(SCardDisconnect(card, SCARD_RESET_CARD), 0);
    SCardReleaseContext(context);
}

TEST(CardTrackerService, AnswersProcessesThatAreForkedWhileAThreadConnects) {
    const test::PcscService service;
    // Repeated because a fork meets the other thread inside the connecting only by chance.
    for (int i = 0; i < 20; ++i) {
        std::vector<long> contexts(5);
        std::thread other([&] {
            for (long& context : contexts)
                context = SCard::WaitForResourceAndGetContext(0, 0);
        });
        test::ChildProcess child([](const auto&) {
            constexpr unsigned kSeconds = 10;
            // Ends a child that gets no answer, so that Join doesn't block for ever. It is set in
            // the child because a fork doesn't inherit alarms.
            alarm(kSeconds);
            return SCard::WaitForSCManager(0, 0) ? 0 : 1;
        });
        EXPECT_EQ(child.Join(), 0);
        // The thread writes the contexts, so they may be read only after this.
        other.join();
        for (const long context : contexts)
            SCard::ReleaseContext(context);
    }
}

TEST(CardTrackerService, ReportsEachEventOnceAndInOrder) {
    test::PcscService service;
    RecordingTracker tracker;
    test::InsertedCard first(NewCard());
    // The card is already there, and with false the tracker doesn't report what it finds at the
    // start: the first event is the removal.
    tracker.start(false);
    UseExclusively(kReader);
    first.Pull();
    EXPECT_EQ(tracker.Take(1), Events{"card- " + kReader});
    test::InsertedCard second(NewCard(), kSecondReader);
    EXPECT_EQ(tracker.Take(1), Events{"card+ " + kSecondReader});
    {
        service.PlugReader();
        test::InsertedCard third(NewCard(), kPluggedReader);
        EXPECT_EQ(tracker.Take(2),
                  Events({"reader+ " + kPluggedReader, "card+ " + kPluggedReader}));
        service.UnplugReader();
        EXPECT_EQ(tracker.Take(2),
                  Events({"card- " + kPluggedReader, "reader- " + kPluggedReader}));
    }
    // After this the removal of the second card must go unreported.
    tracker.stop();
    second.Pull();
    EXPECT_EQ(tracker.Rest(), Events{});
}

TEST(CardTrackerService, ReportsASwappedCardWhileItIsBusy) {
    test::PcscService service;
    RecordingTracker tracker;
    auto first = std::make_unique<test::InsertedCard>(NewCard());
    std::unique_ptr<test::InsertedCard> second;
    tracker.whileReporting = [&](const std::string& event) {
        // The new card gives the same event again; without the second condition it would be
        // swapped too, and so on.
        if (event != "card+ " + kReader || second != nullptr)
            return;
        // Both happen inside the handler, while the tracker isn't waiting. When it looks again
        // there is a card as before, yet it has to report the swap.
        first->Pull();
        second = std::make_unique<test::InsertedCard>(NewCard());
    };
    tracker.start(true);
    EXPECT_EQ(tracker.Take(5),
              Events({"reader+ " + kReader, "card+ " + kReader, "reader+ " + kSecondReader,
                      "card- " + kReader, "card+ " + kReader}));
    tracker.stop();
    EXPECT_EQ(tracker.Rest(), Events{});
}

TEST(CardTrackerService, OutlivesTheService) {
    test::PcscService service;
    test::InsertedCard card(NewCard());
    service.Stop();
    RecordingTracker tracker;
    // An hour in milliseconds: if stop() didn't end the pause, the test would hang.
    tracker.setTimeoutWaitSCRM(3'600'000);
    tracker.start(false);
    EXPECT_EQ(tracker.state(), 1);
    tracker.stop(); // ends the long pause
    EXPECT_EQ(tracker.state(), 0);

    tracker.setTimeoutWaitSCRM(0);
    tracker.start(false);
    // The card may get its power before or after the second reader appears.
    const Events found = {"card+ " + kReader, "reader+ " + kReader, "reader+ " + kSecondReader};
    // Sorts the events because their order may vary; found is written in sorted order for that
    // reason.
    const auto takeSorted = [&] {
        Events events = tracker.Take(3);
        std::sort(events.begin(), events.end());
        return events;
    };
    // Taken unsorted: when the service goes, the order is fixed, with the card before its reader.
    const Events lost = {"card- " + kReader, "reader- " + kReader, "reader- " + kSecondReader};
    service.Start();
    EXPECT_EQ(takeSorted(), found);
    EXPECT_EQ(tracker.state(), 3);
    service.Stop();
    EXPECT_EQ(tracker.Take(3), lost);
    service.Start();
    EXPECT_EQ(takeSorted(), found);
    tracker.stop();
    EXPECT_EQ(tracker.Rest(), Events{});
}

TEST(CardTrackerService, IsStoppedInAForkedProcess) {
    test::PcscService service;
    test::InsertedCard card(NewCard());
    // On the heap so that the child can destroy its copy while the parent keeps its own.
    auto tracker = std::make_unique<RecordingTracker>();
    tracker->start(false);
    while (tracker->state() != 3)
        std::this_thread::yield();
    // The PC/SC library can't be forked while it connects or begins to wait.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    // The child checks that the copied tracker counts as stopped, that stop() returns although
    // there is no thread, that it can be started anew and then destroyed. The exit code tells
    // which step failed.
    test::ChildProcess child([&](const test::ChildProcess::Parent&) {
        if (tracker->state() != 0)
            return 1;
        tracker->stop();
        tracker->start(true);
        if (tracker->Take(2) != Events({"reader+ " + kReader, "card+ " + kReader}))
            return 2;
        tracker.reset();
        return 0;
    });
    EXPECT_EQ(child.Join(), 0);
    // What the child did with its copy must not have touched the tracker of the parent, which
    // still reports.
    EXPECT_EQ(tracker->state(), 3);
    card.Pull();
    EXPECT_EQ(tracker->Take(1), Events{"card- " + kReader});
}

TEST(CardRemovalTrackerService, WatchesOneCard) {
    test::PcscService service;
    RecordingRemovalTracker tracker(kReader);
    // The event comes while the thread is still finishing; waiting for isRunning() to turn false
    // makes sure that the next start() begins a new watch.
    const auto expectEnd = [&](long result) {
        EXPECT_EQ(tracker.Take(1), Events{std::to_string(result)});
        while (tracker.isRunning())
            std::this_thread::yield();
    };
    // No card is in the reader yet, so the watch ends with 0 by itself.
    tracker.start();
    expectEnd(0);

    test::InsertedCard card(NewCard());
    tracker.start();
    // Takes effect only with the next start(): the running watch goes on with the old reader and
    // ends as cancelled, and the one after it finds the reader unknown.
    tracker.setReader("No Reader");
    UseExclusively(kReader);
    tracker.stop();
    expectEnd(SCARD_E_CANCELLED);
    tracker.start();
    expectEnd(SCARD_E_UNKNOWN_READER);

    tracker.setReader(kReader);
    tracker.start();
    card.Pull();
    expectEnd(0);

    service.Stop();
    tracker.start();
    expectEnd(SCARD_E_NO_SERVICE);
    // Stopping a tracker that has already ended adds no second event.
    tracker.stop();
    EXPECT_EQ(tracker.Rest(), Events{});
}

} // namespace
