/*
 * Runs the two trackers against a FakeService, whose readers change on command, and compares the
 * events they report with the expected ones. A test changes a reader, then takes the events from
 * the log, which also waits for the tracker's thread to catch up. Some tests replace single
 * functions of test::g_scard to count calls, to lose the service or to let a wait hang. They do so
 * after the FakeService is made, since its constructor sets some of the same functions.
 */
#include "../RecordingTracker.h"
#include "CardTracker/os_error.h"
#include "FakeService.h"

#include <gtest/gtest.h>

#include <pthread.h>
#include <signal.h>

#include <atomic>
#include <thread>
#include <vector>

namespace {

constexpr DWORD kEmpty = FakeService::kEmpty;
constexpr DWORD kCard = FakeService::kCard;
constexpr DWORD kMuteCard = FakeService::kMuteCard;

TEST(CardTracker, ReportsWhatHappensToCards) {
    FakeService service;
    service.Set("A", kCard);
    RecordingTracker tracker;
    tracker.start(false);
    // Each step starts from the state that the one before left. Set means another card, so a card
    // present before and after gives "card-" and "card+"; Reset keeps the card and changes only
    // its flags. A mute card is told as "card~" instead of "card+", and when it leaves, "card-"
    // follows as usual.
    const struct {
        void (FakeService::*change)(const std::string&, DWORD);
        DWORD state;
        Events events;
    } steps[] = {
        {&FakeService::Set, kCard, {"card- A", "card+ A"}}, // swapped, which nobody is told of
        {&FakeService::Set, kEmpty, {"card- A"}},
        {&FakeService::Set, kMuteCard, {"card~ A"}},
        {&FakeService::Set, kEmpty, {"card- A"}},
        {&FakeService::Set, kCard, {"card+ A"}},
        {&FakeService::Reset, kCard | SCARD_STATE_INUSE, {"card~ A"}},
        {&FakeService::Set, kCard, {"card- A", "card+ A"}}, // swapped
        {&FakeService::Reset, kMuteCard, {"card- A", "card~ A"}},
        {&FakeService::Reset, kCard, {"card- A", "card+ A"}},
        {&FakeService::Set, kEmpty, {"card- A"}},
    };
    // Taking the events of a step before the next change keeps the tracker from seeing two changes
    // as one.
    for (const auto& [change, state, events] : steps) {
        (service.*change)("A", state);
        EXPECT_EQ(tracker.Take(events.size()), events);
    }
    tracker.stop();
    EXPECT_EQ(tracker.Rest(), Events{});
}

TEST(CardTracker, ListsAndWatchesWithOneContext) {
    FakeService service;
    service.Set("A", kCard);
    std::atomic<int> contexts{0};
    const auto establish = test::g_scard.EstablishContext;
    // Counts the calls and passes them on, so the tracker still gets a context.
    test::g_scard.EstablishContext = [&](auto... how) {
        ++contexts;
        return establish(how...);
    };
    RecordingTracker tracker;
    EXPECT_EQ(tracker.start(false).readers(), std::vector<std::string>{"A"});
    service.Set("A", kEmpty);
    EXPECT_EQ(tracker.Take(1), Events{"card- A"});
    tracker.stop();
    // Put back while the counter that the replacement refers to still exists.
    test::g_scard.EstablishContext = establish;
    EXPECT_EQ(contexts, 1);
}

TEST(CardTracker, MissesNothingWhileItReports) {
    FakeService service;
    service.Set("A", kEmpty);
    service.Set("B", kEmpty);
    service.Set("C", kCard);
    RecordingTracker tracker;
    // Runs on the tracker's thread, so these changes happen while it isn't waiting. The exception
    // at the end must not stop the tracker: five more events are expected after it.
    tracker.whileReporting = [&](const std::string& event) {
        if (event != "card+ A")
            return;
        service.Set("B", kCard);
        service.Unplug("C");
        service.Set("D", kCard);
        throw std::runtime_error("dropped");
    };
    tracker.start(false);
    service.Set("A", kCard);
    // Not the order of the changes, which was B, C, D: the new reader comes first with its card,
    // then the reader that has gone, its card before itself, and last the card in the reader that
    // stayed.
    EXPECT_EQ(tracker.Take(6),
              Events({"card+ A", "reader+ D", "card+ D", "card- C", "reader- C", "card+ B"}));
}

TEST(CardTracker, ReportsTheCardWithWhichAReaderComes) {
    FakeService service;
    service.Set("A", kEmpty);
    RecordingTracker tracker;
    tracker.start(false);
    // With neither the empty nor the present flag the reader doesn't yet tell whether it holds a
    // card, so only the reader itself is reported.
    service.Set("B", SCARD_STATE_UNAWARE);
    EXPECT_EQ(tracker.Take(1), Events{"reader+ B"});
    // Now it tells, and the card follows as an event of its own.
    service.Reset("B", kCard);
    EXPECT_EQ(tracker.Take(1), Events{"card+ B"});
}

TEST(CardTracker, WatchesAsManyReadersAsTheServiceAllows) {
    FakeService service;
    // The fake refuses a wait for more than this number of states. With this many readers there is
    // no room for the pseudo-reader that tells of new ones, yet cards and unplugged readers must
    // still be noticed.
    for (char name = 'A'; name < 'A' + PCSCLITE_MAX_READERS_CONTEXTS; ++name)
        service.Set(std::string(1, name), kEmpty);
    RecordingTracker tracker;
    tracker.start(false);
    service.Set("B", kCard);
    EXPECT_EQ(tracker.Take(1), Events{"card+ B"});
    service.Unplug("C");
    EXPECT_EQ(tracker.Take(1), Events{"reader- C"});
}

TEST(CardTracker, TellsALostServiceFromAFailedWait) {
    FakeService service;
    service.Set("A", kCard);
    std::atomic<bool> isListLost{false};
    // The exchange makes just one listing fail; the next finds the service again.
    test::g_scard.ListReaders = [&, list = test::g_scard.ListReaders](auto... arguments) -> LONG {
        return isListLost.exchange(false) ? SCARD_E_NO_SERVICE : list(arguments...);
    };
    RecordingTracker tracker;
    tracker.setTimeoutWaitSCRM(0);
    tracker.start(true);
    EXPECT_EQ(tracker.Take(2), Events({"reader+ A", "card+ A"}));
    // A lost service takes its cards and readers with it, the card before its reader, and they are
    // reported anew when the service is back.
    const Events lostAndFound = {"card- A", "reader- A", "reader+ A", "card+ A"};
    for (const LONG lost : {SCARD_E_NO_SERVICE, SCARD_E_SERVICE_STOPPED, SCARD_E_SYSTEM_CANCELLED,
                            SCARD_F_COMM_ERROR}) {
        service.EndWait(lost);
        EXPECT_EQ(tracker.Take(4), lostAndFound);
    }
    // A cancelled wait alone is harmless, but here the listing that comes after it finds no
    // service, which counts as a loss.
    isListLost = true;
    service.EndWait(SCARD_E_CANCELLED);
    EXPECT_EQ(tracker.Take(4), lostAndFound);
    // After these codes the tracker waits again without reporting anything. EndWait blocks until a
    // wait goes on, so each code ends a wait of its own.
    for (const LONG harmless : {SCARD_E_UNKNOWN_READER, SCARD_E_CANCELLED, SCARD_E_NO_MEMORY})
        service.EndWait(harmless);
    // Proves that the tracker went on after the last code, before the card leaves.
    service.AwaitWait();
    service.Set("A", kEmpty);
    EXPECT_EQ(tracker.Take(1), Events{"card- A"});
}

TEST(CardTracker, StopsAlthoughTheServiceForgetsACancellation) {
    FakeService service;
    std::atomic<int> cancellations{0};
    test::g_scard.GetStatusChange = [&](auto...) -> LONG {
        // The wait ends only after the second cancellation, so a stop() that cancelled once and
        // then waited for the thread would never return.
        while (cancellations < 2)
            std::this_thread::yield();
        return SCARD_E_CANCELLED;
    };
    test::g_scard.Cancel = [&](SCARDCONTEXT) -> LONG {
        ++cancellations;
        return SCARD_S_SUCCESS;
    };
    RecordingTracker tracker;
    tracker.start(true);
    // In state 3 the tracker is watching; a stop before that might not meet the wait at all.
    while (tracker.state() != 3)
        std::this_thread::yield();
    tracker.stop();
    EXPECT_EQ(tracker.state(), 0);
}

TEST(CardTracker, StopsAlthoughTheServiceHangs) {
    FakeService service;
    service.Set("A", kCard);
    std::atomic<int> hanging{0};
    std::atomic<int> released{0};
    std::atomic<bool> goesOn{false};
    const auto wait = test::g_scard.GetStatusChange;
    test::g_scard.GetStatusChange = [&](SCARDCONTEXT context, DWORD ms, SCARD_READERSTATE* states,
                                        DWORD count) -> LONG {
        // Queries that don't wait pass through. The first two real waits, one of each tracker,
        // hang; once both do, later waits work as usual.
        if (ms == 0 || hanging == 2)
            return wait(context, ms, states, count);
        // Doesn't look at cancellations, so neither stop() can end it; only goesOn does.
        for (++hanging; !goesOn;)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return SCARD_E_NO_SERVICE;
    };
    test::g_scard.ReleaseContext = [&](SCARDCONTEXT) -> LONG {
        ++released;
        return SCARD_S_SUCCESS;
    };
    RecordingTracker tracker;
    RecordingRemovalTracker removalTracker("A");
    tracker.start(false);
    removalTracker.start();
    while (hanging != 2)
        std::this_thread::yield();
    tracker.stop();
    removalTracker.stop();
    EXPECT_EQ(tracker.state(), 0);
    // The removal tracker reports the cancellation although its wait hasn't returned.
    EXPECT_EQ(removalTracker.Take(1), Events{std::to_string(SCARD_E_CANCELLED)});

    // The new thread must work while the old one still hangs.
    tracker.start(false);
    const int before = released;
    goesOn = true;
    // Two more releases: each of the abandoned threads gives its context back once its wait
    // returns.
    while (released != before + 2)
        std::this_thread::yield();
    service.Set("A", kEmpty);
    EXPECT_EQ(tracker.Take(1), Events{"card- A"});
    tracker.stop();
    EXPECT_EQ(tracker.Rest(), Events{});
    // The abandoned waits returned SCARD_E_NO_SERVICE in the end, but neither tracker may report
    // anything because of it after its stop().
    EXPECT_EQ(removalTracker.Rest(), Events{});
}

TEST(CardTracker, CanBeStartedAndStoppedByManyThreadsAtOnce) {
    FakeService service;
    service.Set("A", kEmpty);
    std::atomic<int> contexts{0};
    // Counts the contexts that are open: up here, down in ReleaseContext. A context that a start
    // or stop lost would leave the count above 0.
    test::g_scard.EstablishContext = [&](DWORD, LPCVOID, LPCVOID, SCARDCONTEXT* context) -> LONG {
        ++contexts;
        *context = 1;
        return SCARD_S_SUCCESS;
    };
    test::g_scard.ReleaseContext = [&](SCARDCONTEXT) -> LONG {
        --contexts;
        return SCARD_S_SUCCESS;
    };
    RecordingTracker tracker;
    std::vector<std::thread> owners;
    for (int i = 0; i < 4; ++i)
        owners.emplace_back([&] {
            // Four threads with 50 rounds each make 200 pairs of start and stop on one tracker, in
            // any interleaving.
            for (int round = 0; round < 50; ++round) {
                tracker.start(false);
                tracker.stop();
            }
        });
    for (std::thread& owner : owners)
        owner.join();
    EXPECT_EQ(tracker.state(), 0);
    EXPECT_EQ(contexts, 0);
    // After all that the tracker must still be usable.
    tracker.start(false);
    service.Set("A", kCard);
    EXPECT_EQ(tracker.Take(1), Events{"card+ A"});
}

TEST(CardTracker, TellsWhenThereIsNoThread) {
    FakeService service;
    pthread_attr_t usual;
    pthread_attr_t huge;
    pthread_getattr_default_np(&usual);
    pthread_attr_init(&huge);
    // No address space has room for a stack of 2^50 bytes, so creating a thread fails with EAGAIN.
    pthread_attr_setstacksize(&huge, std::size_t{1} << 50);
    // Holds for the whole process, hence the usual attributes are put back before the last start.
    pthread_setattr_default_np(&huge);
    RecordingTracker tracker;
    RecordingRemovalTracker removalTracker("A");
    try {
        tracker.start(false);
        ADD_FAILURE();
    } catch (const os_error& error) {
        EXPECT_EQ(error.code(), EAGAIN);
    }
    // Unlike the other tracker this one doesn't throw: it just isn't running afterwards.
    removalTracker.start();
    EXPECT_EQ(tracker.state(), 0);
    EXPECT_FALSE(removalTracker.isRunning());

    pthread_setattr_default_np(&usual);
    tracker.start(true);
    EXPECT_NE(tracker.state(), 0);
}

TEST(CardTracker, LeavesSignalsToTheHost) {
    FakeService service;
    service.Set("A", kEmpty);
    RecordingTracker tracker;
    std::atomic<bool> isBlocked{false};
    tracker.whileReporting = [&](const std::string&) {
        sigset_t blocked;
        // With a null set the call changes nothing and only reads the mask of the calling thread,
        // here the tracker's.
        pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
        isBlocked = sigismember(&blocked, SIGALRM) == 1;
    };
    tracker.start(true);
    tracker.Take(1);
    // Report adds the event before it calls whileReporting, so Take can return before isBlocked is
    // set; stop() comes in between.
    tracker.stop();
    EXPECT_TRUE(isBlocked);
    sigset_t blocked;
    pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
    // The thread that called start() must have its own mask back, or the host would no longer get
    // its signals there.
    EXPECT_EQ(sigismember(&blocked, SIGALRM), 0);
}

TEST(CardRemovalTracker, EndsWhenItsCardIsNoLongerThere) {
    // Only the first two cases begin with a card that answers. The others have nothing to watch,
    // so the tracker ends by itself, with the same result 0.
    const struct {
        DWORD before;
        DWORD after;
    } cases[] = {{kCard, kCard}, {kCard, kMuteCard}, {kMuteCard, kMuteCard}, {kEmpty, kEmpty}};
    for (const auto& [before, after] : cases) {
        FakeService service;
        service.Set("A", before);
        RecordingRemovalTracker tracker("A");
        tracker.start();
        // In the other cases there may be no wait, and AwaitWait would block for ever.
        if (before == kCard) {
            service.AwaitWait();
            // The same card, now in use by somebody: this must not end the tracker. Then Set
            // brings another card, which must, even if it looks the same as in the first case.
            service.Reset("A", kCard | SCARD_STATE_INUSE);
            service.Set("A", after);
        }
        EXPECT_EQ(tracker.Take(1), Events{"0"}) << before << ' ' << after;
    }
}

} // namespace
