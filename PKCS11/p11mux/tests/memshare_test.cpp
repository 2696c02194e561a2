/*
 * Tests CSharedMemory, a table through which processes tell each other which card objects changed,
 * and CSemaphoreLocker. A user that attaches takes a block of its own if one is free: a header
 * with login state, session count and process id, then one entry per object. An object has the
 * same index in all blocks, and a change is reported to each other user once. The fixture attaches
 * several users in one process and also opens the segment directly, to check or spoil the bytes
 * behind the class's back.
 */
#undef _FORTIFY_SOURCE // with it, the headers define pread, too
#include "p11mux/objects/memshare.h"

#include "Platform/semaphore.h"
#include "Platform/shared_memory.h"
#include "TestSupport.h"
#include "p11mux/base/SemaphoreLocker.h"

#include <gtest/gtest.h>
#include <sys/sem.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdint>
#include <filesystem>
#include <memory>
#include <vector>

// How often shared memory was read.
static int g_reads = 0;
// Defined in the program, this takes precedence over the C library's pread, so reads made by the
// platform code are counted. It makes the system call directly, as calling pread would recurse.
extern "C" ssize_t pread(int fd, void* buffer, std::size_t length, off_t offset) {
    ++g_reads;
    return syscall(SYS_pread64, fd, buffer, length, offset);
}

namespace {

using test::ChildProcess;

// A header of 8 bytes and 1152 entries of 16: 8 + 18432 = 18440.
constexpr int kBlockLength = 18440;
constexpr int kBlockCount = 128;
constexpr int kEntryCount = 1152;

class SharedTableTest : public testing::Test {
protected:
    // One more user of the table; several in one process count like several processes.
    std::unique_ptr<CSharedMemory> Attach() const {
        auto user = std::make_unique<CSharedMemory>(m_descriptor);
        EXPECT_EQ(user->InitializeTable(), CKR_OK);
        return user;
    }

    // The table as any program sees it, for as long as the test runs.
    SYS_ShmHandle* Raw() {
        // Opens the segment again when the one held has been replaced, so the tests see the table
        // that users share now.
        if (SYS_shm_is_current(m_segment.get()) == 0)
            m_segment.reset(SYS_shm_get(m_name.c_str(), SYS_SHM_ALL_USERS));
        return m_segment.get();
    }
    test::Bytes RawBytes(int offset, int length) {
        test::Bytes bytes(static_cast<std::size_t>(length));
        EXPECT_EQ(SYS_shm_read(Raw(), offset, bytes.data(), length), 0);
        return bytes;
    }
    void Overwrite(int offset, int length) {
        const test::Bytes foreign(static_cast<std::size_t>(length), 0xff);
        EXPECT_EQ(SYS_shm_write(Raw(), offset, foreign.data(), length), 0);
    }
    std::string File() {
        Raw();
        return test::SharedMemoryFiles().at(0);
    }

    // 40 + 7 + 17 = 64 characters, the length of a slot description in PKCS#11. The serial number
    // below has 9 digits and 7 spaces, the 16 of a token's, and the process id in it keeps
    // parallel runs apart.
    std::string m_description = std::string(40, ' ') + "reader " + std::string(17, 'x');
    std::string m_serial = std::to_string(100000000 + getpid()) + "       ";
    std::string m_name =
        "SMOT_" + m_description + "-extra-" + m_serial + "-" + std::string(47, 't');
    // Each part is longer than what the name may hold. The tails must be cut off, at 64, 16 and 47
    // characters and at the zero byte inside the second part, or Raw would open another segment
    // than the users do.
    SHARED_MEMORY_DESCRIPTOR m_descriptor{m_description + "cut", std::string("extra\0cut", 9),
                                          m_serial + "cut", std::string(47, 't') + "cut"};

    struct Delete {
        void operator()(SYS_ShmHandle* segment) const { SYS_shm_delete(segment); }
    };
    // Counts as a use of the segment too, so it must be reset before the file can be expected to
    // vanish.
    std::unique_ptr<SYS_ShmHandle, Delete> m_segment;
};

// The process id follows lowest byte first: 0x1234 becomes 34 12 00 00.
test::Bytes Header(int loggedState, int sessions, std::int32_t process) {
    test::Bytes header{static_cast<unsigned char>(loggedState),
                       static_cast<unsigned char>(sessions), 0, 0};
    for (int shift = 0; shift < 32; shift += 8)
        header.push_back(static_cast<unsigned char>(process >> shift));
    return header;
}

// Asking has an effect: a stale or changed entry is reported once and is current from then on.
// Tests also call this just to make a user trust an entry. The 99 shows if no answer was written.
unsigned char State(CSharedMemory& user, int index) {
    unsigned char state = 99;
    EXPECT_EQ(user.GetObjectModifiedState(index, &state), CKR_OK);
    return state;
}

TEST_F(SharedTableTest, BlocksComeAndGoInTheAgreedLayout) {
    auto first = Attach();
    ASSERT_NE(Raw(), nullptr);
    const auto second = Attach();
    EXPECT_EQ(RawBytes(0, 8), Header(kNobodyLoggedIn, 0, getpid()));
    EXPECT_EQ(RawBytes(kBlockLength, 8), Header(kNobodyLoggedIn, 0, getpid()));

    EXPECT_EQ(second->SetLoggedState(kUserLoggedIn), CKR_OK);
    // With no session open the count must not wrap round to 255. Two opened and one closed then
    // leave 1.
    EXPECT_EQ(second->SetROSessionClosed(), CKR_OK); // stays 0
    EXPECT_EQ(second->SetROSessionOpened(), CKR_OK);
    EXPECT_EQ(second->SetROSessionOpened(), CKR_OK);
    EXPECT_EQ(second->SetROSessionClosed(), CKR_OK);
    EXPECT_EQ(second->FindFreeObjectIndex(0x0102030405060708), 0);
    EXPECT_EQ(RawBytes(kBlockLength, 8), Header(kUserLoggedIn, 1, getpid()));
    // The object's number, lowest byte first, and then its state in the first of 8 more bytes.
    EXPECT_EQ(RawBytes(kBlockLength + 8, 16), test::FromHex("0807060504030201 0200000000000000"));
    unsigned char value = 0;
    EXPECT_EQ(second->GetLoggedState(&value), CKR_OK);
    EXPECT_EQ(value, kUserLoggedIn);
    EXPECT_EQ(second->GetROSessionCounter(&value), CKR_OK);
    EXPECT_EQ(value, 1);
    EXPECT_EQ(first->GetLoggedState(&value), CKR_OK);
    EXPECT_EQ(value, kNobodyLoggedIn);

    EXPECT_EQ(first->FreeTable(), CKR_OK);
    // Freeing twice is allowed and changes nothing.
    EXPECT_EQ(first->FreeTable(), CKR_OK);
    EXPECT_EQ(RawBytes(0, 8), Header(0, 0, 0));
    EXPECT_EQ(first->RefreshTable(), CKR_FUNCTION_FAILED);
    EXPECT_EQ(first->GetLastInternalCode(), kTableNotAttached);
    first = Attach();
    EXPECT_EQ(RawBytes(0, 8), Header(kNobodyLoggedIn, 0, getpid()));
    // The block was taken anew and starts empty, though the second user still has this object.
    EXPECT_EQ(first->GetObjectIndex(0x0102030405060708), -1);
}

TEST_F(SharedTableTest, ChangesReachTheOthersOnce) {
    const auto writer = Attach();
    const auto reader = Attach();
    const int index = writer->FindFreeObjectIndex(77);
    // The writer's new object is entered for users already attached as well.
    EXPECT_EQ(reader->GetObjectIndex(77), index);
    EXPECT_EQ(State(*reader, index), kObjectStale);
    EXPECT_EQ(State(*reader, index), kObjectCurrent);

    EXPECT_EQ(writer->SetObjectModifiedState(index, kObjectChanged), CKR_OK);
    // Whoever makes the change knows of it, so it is news for the reader alone.
    EXPECT_EQ(State(*writer, index), kObjectCurrent);
    EXPECT_EQ(State(*reader, index), kObjectChanged);
    EXPECT_EQ(State(*reader, index), kObjectCurrent);

    // Makes the reader doubt its own entries; the writer's stay current.
    EXPECT_EQ(reader->RefreshTable(), CKR_OK);
    EXPECT_EQ(State(*reader, index), kObjectStale);
    EXPECT_EQ(State(*writer, index), kObjectCurrent);

    // Setting this state withdraws the object, so neither user finds it afterwards.
    EXPECT_EQ(writer->SetObjectModifiedState(index, kObjectStale), CKR_OK);
    EXPECT_EQ(reader->GetObjectIndex(77), -1);
    EXPECT_EQ(writer->GetObjectIndex(77), -1);
    EXPECT_EQ(State(*reader, index), kObjectCurrent);

    unsigned char state = 0;
    // The nearest values outside the valid range of 0 to 1151.
    for (const int outside : {-1, kEntryCount}) {
        EXPECT_EQ(reader->GetObjectModifiedState(outside, &state), CKR_FUNCTION_FAILED);
        EXPECT_EQ(reader->SetObjectModifiedState(outside, 1), CKR_FUNCTION_FAILED);
        EXPECT_EQ(reader->GetLastInternalCode(), kTableBadArgument);
    }
}

TEST_F(SharedTableTest, AnObjectHasOneIndexInAllProcesses) {
    const auto first = Attach();
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(first->FindFreeObjectIndex(100 + i), i);
    const auto second = Attach();
    // This user came after the object was entered, so its own block lacks it until it asks for a
    // place, and then it gets the index that the first user has.
    EXPECT_EQ(second->GetObjectIndex(103), -1);
    EXPECT_EQ(second->FindFreeObjectIndex(103), 3);
    EXPECT_EQ(second->GetObjectIndex(103), 3);
    // A place must be free in all blocks, and the first user has 0 to 4.
    EXPECT_EQ(second->FindFreeObjectIndex(200), 5); // though its own entry 0 is free
    EXPECT_EQ(first->GetObjectIndex(200), 5);
    EXPECT_EQ(first->GetObjectIndex(103), 3);
    EXPECT_EQ(first->FindFreeObjectIndex(0), -1);
}

// A card may have hundreds of them, which a program lists before it does anything else.
TEST_F(SharedTableTest, SharesAnObjectWithFewReads) {
    constexpr int kOwn = 5;
    const auto user = Attach();
    const auto other = Attach();
    // Attaching reads as well, which isn't to be counted.
    g_reads = 0;
    EXPECT_EQ(user->GetObjectIndex(7), -1);
    EXPECT_EQ(State(*user, user->FindFreeObjectIndex(7)), kObjectStale);
    // At most 6 reads for both calls, so going through 128 blocks or 1152 entries one by one would
    // fail.
    EXPECT_LE(g_reads, kOwn + 1);
    // Shows that the counting pread is really the one in use.
    EXPECT_GT(g_reads, 0);
}

TEST_F(SharedTableTest, AFullTableReusesWhatNobodyTrusts) {
    const auto user = Attach();
    const auto other = Attach();
    for (int i = 0; i < kEntryCount; ++i) {
        ASSERT_EQ(user->FindFreeObjectIndex(1 + i), i);
        // Makes the entry current, which keeps others from reusing its place.
        State(*user, i);
    }
    EXPECT_EQ(user->FindFreeObjectIndex(5000), -1);
    // The other user now trusts entry 0. After the refresh the first user trusts none, so the
    // lowest place to reuse is 1, which object 2 loses.
    State(*other, 0);
    EXPECT_EQ(user->RefreshTable(), CKR_OK);
    EXPECT_EQ(user->FindFreeObjectIndex(5000), 1);
    EXPECT_EQ(user->GetObjectIndex(2), -1);
    EXPECT_EQ(other->GetObjectIndex(1), 0);
    EXPECT_EQ(other->GetObjectIndex(5000), 1);
}

TEST_F(SharedTableTest, KilledProcessesLeaveTheirPlaces) {
    std::vector<std::unique_ptr<ChildProcess>> clients;
    for (int i = 0; i < kBlockCount; ++i) {
        clients.push_back(std::make_unique<ChildProcess>([this](const ChildProcess::Parent& test) {
            const auto user = Attach();
            user->FindFreeObjectIndex(5);
            test.Report(user->GetLastInternalCode() == 0 ? '+' : '-');
            test.Wait();
            return 0;
        }));
        // Waiting for each child before starting the next gives client i block i, which the kill
        // of clients[7] relies on.
        ASSERT_EQ(clients.back()->Next(), '+');
    }
    CSharedMemory next(m_descriptor);
    const test::Bytes before = RawBytes(0, kBlockCount * kBlockLength);
    EXPECT_EQ(next.InitializeTable(), CKR_OK) << "anybody can take all places";
    const auto another = Attach();
    EXPECT_EQ(next.FindFreeObjectIndex(7), 0);
    EXPECT_EQ(another->GetObjectIndex(7), 0) << "a user's processes still share";
    // Users without a block must not write into those of others. Compared as a bool, since a
    // failure would otherwise print over two million bytes.
    EXPECT_TRUE(RawBytes(0, kBlockCount * kBlockLength) == before);
    EXPECT_FALSE(next.RenewTable());

    clients[7]->Kill();
    // The killed process may take a moment to disappear, hence the repeated tries. Its block goes
    // to this user with a new header and without its object 5.
    EXPECT_TRUE(test::Becomes([&] { return next.RenewTable(); }));
    EXPECT_EQ(RawBytes(7 * kBlockLength, 8), Header(kNobodyLoggedIn, 0, getpid()));
    EXPECT_EQ(next.GetObjectIndex(5), -1);

    // Asked for while the segment is still there to be found.
    const std::string file = File();
    for (const auto& client : clients)
        client->Kill();
    next.FreeTable();
    m_segment.reset();
    EXPECT_FALSE(std::filesystem::exists(file)) << "nobody uses it any more";
}

TEST_F(SharedTableTest, AForkedChildLeavesItsParentsBlockAlone) {
    const auto user = Attach();
    const int index = user->FindFreeObjectIndex(9);
    State(*user, index);
    const test::Bytes before = RawBytes(0, kBlockLength);
    ChildProcess child([&](const ChildProcess::Parent&) {
        unsigned char state = 0;
        // The child inherits the object but not the block, whose header names the parent's
        // process. Each call must fail until the child attaches itself, and then it gets the
        // second block.
        const bool isDetached = user->FindFreeObjectIndex(10) == -1 &&
                                user->GetObjectModifiedState(index, &state) != CKR_OK &&
                                user->SetLoggedState(kUserLoggedIn) != CKR_OK &&
                                user->GetLastInternalCode() == kTableNotAttached;
        const bool attachesItself = user->InitializeTable() == CKR_OK &&
                                    RawBytes(kBlockLength, 8) == Header(1, 0, getpid()) &&
                                    user->FreeTable() == CKR_OK;
        return isDetached && attachesItself ? 0 : 1;
    });
    EXPECT_EQ(child.Join(), 0);
    EXPECT_EQ(RawBytes(0, kBlockLength), before);
    EXPECT_EQ(user->GetObjectIndex(9), index);
}

TEST_F(SharedTableTest, ForeignContentDoesNoHarm) {
    const auto user = Attach();
    // Spares just the header of the first block, so the user still owns it while all entries and
    // the other headers are 0xff.
    Overwrite(8, kBlockCount * kBlockLength - 8);
    EXPECT_EQ(State(*user, 0), kObjectStale);
    // Every place looks taken by some other object.
    EXPECT_EQ(user->FindFreeObjectIndex(1), -1);
    CSharedMemory other(m_descriptor);
    EXPECT_EQ(other.InitializeTable(), CKR_OK);

    // The block is no longer this process's to read or free.
    Overwrite(0, 8);
    EXPECT_EQ(user->SetLoggedState(kUserLoggedIn), CKR_FUNCTION_FAILED);
    // Succeeds, but must leave the bytes alone, as the next line checks.
    EXPECT_EQ(user->FreeTable(), CKR_OK);
    EXPECT_EQ(RawBytes(0, 8), test::Bytes(8, 0xff));
}

// As a process that has a killed one's block, and hasn't written there yet.
TEST_F(SharedTableTest, NobodyTakesAPlaceThatAnotherTrusts) {
    constexpr std::uint64_t kObject = 8;
    const auto user = Attach();
    const auto other = Attach();
    EXPECT_EQ(State(*user, user->FindFreeObjectIndex(7)), kObjectStale);
    // Puts object 8 at index 0 of the second block, while the first user trusts index 0 for object
    // 7. A third user asking for 8 must therefore get 1 instead of joining it at 0.
    EXPECT_EQ(SYS_shm_write(Raw(), kBlockLength + 8, &kObject, sizeof kObject), 0);
    EXPECT_EQ(Attach()->FindFreeObjectIndex(kObject), 1);
    EXPECT_TRUE(user->HasObjectIndex(0, 7));
}

// The system removes the table when the user who made it logs out, and any user can shorten it.
TEST_F(SharedTableTest, UsersMeetAgainInANewTable) {
    for (const bool isRemoved : {true, false}) {
        const auto user = Attach();
        const auto other = Attach();
        EXPECT_EQ(user->SetLoggedState(kUserLoggedIn), CKR_OK);
        EXPECT_EQ(user->SetROSessionOpened(), CKR_OK);
        const int index = user->FindFreeObjectIndex(9);
        State(*user, index);
        EXPECT_FALSE(user->RenewTable());

        if (isRemoved)
            ASSERT_TRUE(std::filesystem::remove(File()));
        else
            std::filesystem::resize_file(File(), 0);
        // Each user notices the loss for itself: the first to renew makes the new table and the
        // second joins it. Renewing again finds nothing to do.
        EXPECT_TRUE(other->RenewTable());
        EXPECT_TRUE(user->RenewTable());
        EXPECT_FALSE(user->RenewTable());
        // Objects are forgotten with the old table, but the login state and session count below
        // are carried over into the new block.
        EXPECT_EQ(user->GetObjectIndex(9), -1);
        unsigned char value = 0;
        EXPECT_EQ(user->GetLoggedState(&value), CKR_OK);
        EXPECT_EQ(value, kUserLoggedIn);
        EXPECT_EQ(user->GetROSessionCounter(&value), CKR_OK);
        EXPECT_EQ(value, 1);
        const int again = user->FindFreeObjectIndex(9);
        EXPECT_EQ(other->GetObjectIndex(9), again);
    }
}

TEST_F(SharedTableTest, LockerHoldsTheLockForItsLife) {
    const int semaphore = SYS_SemaphoreInit(m_name.c_str());
    // A value of 1 means that nobody holds the semaphore.
    const auto isFree = [=] { return semctl(semaphore, 0, GETVAL) == 1; };
    {
        CSemaphoreLocker locker(semaphore, "C_Sign");
        EXPECT_FALSE(isFree());
        // Releases the lock early. It is taken again before the scope ends, so the last check
        // covers the destructor.
        locker.killSemaphore("C_Sign");
        EXPECT_TRUE(isFree());
        locker.lockSemaphore("C_Sign");
        EXPECT_FALSE(isFree());
    }
    EXPECT_TRUE(isFree());
    // Without a semaphore, making and destroying a locker must still work.
    const CSemaphoreLocker none(-1, "C_Sign");
    // A System V semaphore outlives its process, so the test removes it.
    semctl(semaphore, 0, IPC_RMID);
}

} // namespace
