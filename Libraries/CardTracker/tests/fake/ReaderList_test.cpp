/*
 * Checks the list of readers and the functions that get and release a PC/SC context, with the
 * service replaced by a fake. The list is compared record by record, also after copying,
 * subtracting and clearing, since its records point to its own names. Further tests let the
 * service fail, or change the readers between two calls of one search. The last one numbers the
 * contexts by attempt, so that a result tells how often the service was asked.
 */
#include "CardTracker/ReaderList.h"

#include "CardTracker/SCard.h"
#include "CardTracker/os_error.h"
#include "FakeService.h"

#include <gtest/gtest.h>

#include <deque>

namespace {

using Names = std::vector<std::string>;

// The readers get the numbers 0, 1, 2 in the order of the names. ExpectNames relies on this: in a
// list made from A, B, C the number equals the distance of the name from 'A'.
CReaderList ListOf(const Names& names) {
    FakeService service;
    for (const std::string& name : names)
        service.Set(name, FakeService::kCard);
    CReaderList list;
    list.findReaders(1);
    return list;
}

// Every record belongs to the name in its place, and the pseudo-reader stands last.
void ExpectNames(const CReaderList& list, const Names& names) {
    EXPECT_EQ(list.readers(), names);
    for (std::size_t i = 0; i < names.size(); ++i) {
        // Compares addresses, not texts: the record has to point into the string of this very
        // list, not of the one it was copied from.
        EXPECT_EQ(list.readerStates()[i].szReader, list[i].c_str());
        EXPECT_EQ(list.readerStates()[i].dwCurrentState >> 16, DWORD(names[i][0] - 'A'));
    }
    EXPECT_STREQ(list.readerStates()[names.size()].szReader, "\\\\?PnP?\\Notification");
}

TEST(ReaderList, KeepsNamesAndStatesTogether) {
    const CReaderList all = ListOf({"A", "B", "C"});
    ExpectNames(all, {"A", "B", "C"});

    CReaderList some = all - ListOf({"B", "D"});
    ExpectNames(some, {"A", "C"});
    ExpectNames(all, {"A", "B", "C"});
    EXPECT_NE(some, all);
    EXPECT_NE(some, ListOf({"A", "B"}));

    // Index 2 is the pseudo-reader, behind A and C. Its state survives clear(), and the comparison
    // with an empty list ignores it.
    some.readerStates()[2].dwCurrentState = 7;
    some.clear();
    ExpectNames(some, {});
    EXPECT_EQ(some.readerStates()->dwCurrentState, 7u);
    EXPECT_EQ(some, CReaderList());
}

TEST(ReaderList, LeavesOutUnusableReadersAndReportsFailures) {
    FakeService service;
    CReaderList list;
    EXPECT_TRUE(list.findReaders(1).empty());
    service.Set("A", FakeService::kEmpty);
    service.Set("B", SCARD_STATE_UNAVAILABLE);
    // The comma makes the search run before the list is passed on.
    ExpectNames((list.findReaders(1), list), {"A"});

    test::g_scard.ListReaders = nullptr;
    long result = 0;
    // With a place for the result the failure goes there and the list is empty; without one, as
    // below, it is thrown.
    ExpectNames((list.findReaders(1, &result), list), {});
    EXPECT_EQ(result, SCARD_E_NO_SERVICE);
    try {
        list.findReaders(1);
        ADD_FAILURE();
    } catch (const os_error& error) {
        EXPECT_STREQ(error.what(), "Operating system error: 8010001D");
    }
}

TEST(ReaderList, CopesWithReadersThatComeAndGoMeanwhile) {
    FakeService service;
    service.Set("A", FakeService::kEmpty);
    // One of these runs after each listing call. The list with A alone takes 3 characters, with B
    // 5, so a buffer made for the first length is too small.
    std::deque<std::function<void()>> changes = {
        [&] { service.Set("B", FakeService::kEmpty); }, // after the length was asked
        [] {}, [&] { service.Unplug("A"); },            // after the names were read
    };
    test::g_scard.ListReaders = [&, list = test::g_scard.ListReaders](auto... arguments) {
        const LONG result = list(arguments...);
        if (!changes.empty()) {
            changes.front()();
            changes.pop_front();
        }
        return result;
    };
    CReaderList list;
    EXPECT_EQ(list.findReaders(1), Names{"B"});
    // The search took at least three calls; otherwise some change would be left.
    EXPECT_TRUE(changes.empty());
}

TEST(SCard, TriesAsOftenAsTheTimeAllows) {
    int attempts = 0;
    test::g_scard.EstablishContext = [&](DWORD, LPCVOID, LPCVOID, SCARDCONTEXT* context) -> LONG {
        *context = ++attempts;
        // The first three attempts fail, so the context 4 below comes from the first that
        // succeeds.
        return attempts < 4 ? SCARD_E_NO_SERVICE : SCARD_S_SUCCESS;
    };
    EXPECT_EQ(SCard::WaitForResourceAndGetContext(0, 0), 0);
    EXPECT_FALSE(SCard::WaitForSCManager(1, 1));
    EXPECT_EQ(SCard::WaitForResourceAndGetContext(9, 2), 4);

    SCARDCONTEXT released = 0;
    test::g_scard.ReleaseContext = [&](SCARDCONTEXT context) -> LONG {
        released = context;
        return SCARD_E_INVALID_HANDLE;
    };
    EXPECT_TRUE(SCard::WaitForSCManager(0, 0));
    // The fifth attempt succeeded, and its context was released; that the release failed doesn't
    // change the answer.
    EXPECT_EQ(released, 5);
    EXPECT_EQ(SCard::ReleaseContext(6), SCARD_E_INVALID_HANDLE);
    EXPECT_EQ(SCard::ReleaseContext(0), 0x80070006);
    // Still 6: a context of 0 isn't handed to the service.
    EXPECT_EQ(released, 6);
}

} // namespace
