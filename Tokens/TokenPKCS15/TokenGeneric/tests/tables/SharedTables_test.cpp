// What processes share about cards. Two objects of one process share it like those of two.
#include "CoreLib/CardFrameworkException.h"
#include "OwnMachine.h"
#include "Soon.h"
#include "TestSupport.h"
#include "TokenPKCS15/TokenGeneric/Classes/ObjectTable.h"
#include "TokenPKCS15/TokenGeneric/Classes/PinCache.h"
#include "TokenPKCS15/TokenGeneric/Classes/SessionTable.h"
#include "TokenPKCS15/TokenGeneric/Classes/tokinterface.h"

#include <gtest/gtest.h>
#include <sys/sem.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <memory>
#include <random>
#include <set>
#include <thread>
#include <vector>

using test::ChildProcess;
using VC::ByteVector;

// As in a sandbox, or when the system has no semaphores left.
static bool g_areLocksRefused = false;
// Defined in the test program, this takes the place of the C library's semget for the code under
// test. It asks the kernel through syscall, since a call by name would end up here again. errno is
// ENOSPC beforehand and only tells something when the result is -1.
extern "C" int semget(key_t key, int count, int flags) noexcept {
    errno = ENOSPC;
    return g_areLocksRefused ? -1 : static_cast<int>(syscall(SYS_semget, key, count, flags));
}

namespace {

constexpr unsigned char kPin = 0x81;
// Added to a table's data length when files are compared by size, and skipped when a test reads or
// overwrites the data.
constexpr int kHeader = 68; // of shared memory, in front of the data

// Equal names give equal hashes, so two processes that call this with the same arguments mean the
// same card. The insertion number alone is enough to make it another one.
CardIdentity Card(const std::string& reader, const std::string& card, std::uint32_t insertion = 1) {
    return {CardIdentity::HashOf(reader), CardIdentity::HashOf(card), insertion};
}
const CardIdentity kCard = Card("reader", "card");

ByteVector Pin(const std::string& digits) {
    return {reinterpret_cast<const unsigned char*>(digits.data()), static_cast<long>(digits.size()),
            0};
}

// The least that the tables need of an object: a class and a place on the card. Its attributes are
// never asked for, so the override reports success without a value.
class Object : public CTokObject {
public:
    // The path is pathLength bytes of 0x50. With the default length, two objects differ by their
    // offset alone, so Object(0) and Object(32) get handles of their own.
    explicit Object(int offset, int pathLength = 4) {
        setObjectClass(CKO_DATA);
        setCurrentFileRef({ByteVector(static_cast<unsigned char>(0x50), pathLength), offset, 32});
    }
    CK_RV GetAttributeValue(CK_ATTRIBUTE_TYPE, ByteVector&) override { return CKR_OK; }
};

// One set of the three tables, as a process would have it. Nothing is passed between two of these,
// so what one learns of the other has come through shared memory.
struct Process {
    PinCache pins;
    ObjectTable objects;
    SessionTable sessions;
};

// As the system does when the user logs out. The length picks one of the tables.
void TakeAway(std::uintmax_t length = 0) {
    const std::vector<std::string> files = test::SharedMemoryFiles();
    // The set drops a name that is listed twice. Without it the second round would ask for the
    // size of a file that is already removed, and file_size throws then.
    for (const std::string& file : std::set<std::string>(files.begin(), files.end())) {
        // Zero takes every table. Otherwise the size has to match with the header included:
        // 0x34000 is 212992, so the file that goes has 213060 bytes.
        if (length == 0 || std::filesystem::file_size(file) == kHeader + length)
            std::filesystem::remove(file);
    }
}

class SharedTablesTest : public testing::Test {
protected:
    // Members are made in this order and destroyed in the reverse one, so the machine is there
    // before the first table and outlives the last.
    const test::OwnMachine m_machine;
    Process m_one;
    Process m_other;
};

TEST_F(SharedTablesTest, ACardIsTheSameForAllProcessesAndNoOtherOne) {
    // The first three differ from kCard in one part each: reader, card, insertion. The last is an
    // identity that nobody has filled in.
    const CardIdentity strangers[] = {Card("second reader", "card"), Card("reader", "second card"),
                                      Card("reader", "card", 2), CardIdentity()};
    m_one.pins.StorePin(kCard, kPin, Pin("1234"));
    m_one.pins.StoreTries(kCard, kPin, true, 3);
    // A PIN and a count of tries are enough for an entry to exist, but neither of them says that
    // the PIN is initialized. Only StoreInitialized does, in both directions.
    EXPECT_FALSE(m_other.pins.Get(kCard, kPin)->isInitialized) << "nobody has said so or not";
    for (const bool isInitialized : {false, true}) {
        m_one.pins.StoreInitialized(kCard, kPin, isInitialized);
        EXPECT_EQ(m_other.pins.Get(kCard, kPin)->isInitialized, isInitialized);
    }
    const CK_OBJECT_HANDLE handle = m_one.objects.HandleOf(kCard, Object(0));
    ASSERT_NE(handle, 0U);

    // The same is checked from a real second process. Its exit code tells what failed: 1 if a
    // stranger got something of kCard, 2 if kCard itself looked different.
    ChildProcess other([&](const ChildProcess::Parent&) {
        Process own;
        for (const CardIdentity& stranger : strangers) {
            // The object is the same Object(0) that has the handle under kCard. A stranger must
            // still get another handle for it, or one card's handle would lead to another card's
            // object.
            if (own.pins.Get(stranger, kPin) || !own.pins.GetPin(stranger, kPin).empty() ||
                own.objects.Find(stranger, handle) ||
                own.objects.HandleOf(stranger, Object(0)) == handle)
                return 1;
        }
        // A second card gets a PIN under the same number. Reading kCard afterwards shows that the
        // two entries don't overwrite each other.
        own.pins.StorePin(strangers[0], kPin, Pin("9999"));
        own.pins.StoreTries(strangers[0], kPin, false, 1);
        const auto state = own.pins.Get(kCard, kPin);
        const bool isSame = state && state->triesLeft == 3 && state->lastVerifyOk &&
                            own.pins.GetPin(kCard, kPin) == Pin("1234") &&
                            own.objects.HandleOf(kCard, Object(0)) == handle;
        // Comes after isSame is settled, as it changes what was compared. The parent then has to
        // see 2 tries left, with the PIN still in its place after the failed attempt.
        own.pins.StoreTries(kCard, kPin, false, 2);
        return isSame ? 0 : 2;
    });
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(m_one.pins.GetPin(kCard, kPin), Pin("1234"));
    EXPECT_EQ(m_one.pins.Get(kCard, kPin)->triesLeft, 2U);

    // Both objects lose kCard though only one of them was told. The card in the second reader has
    // the same insertion number and stays, so the reader's name counts too.
    m_other.pins.ForgetCards("reader", 1);
    EXPECT_FALSE(m_one.pins.Get(kCard, kPin));
    EXPECT_EQ(m_one.pins.GetPin(strangers[0], kPin), Pin("9999"));
}

TEST_F(SharedTablesTest, ChangesReachTheOthersOnce) {
    // Brings both to a known start: a lock left to be taken would be mistaken for the one that is
    // sent below, so its result is dropped here.
    for (Process* process : {&m_one, &m_other}) {
        process->sessions.TakeSessionLock();
        process->sessions.UpdateSharedReaderList({"reader"});
        process->objects.SetUpToDate();
    }
    // Publishing makes the others out of date and not the one who publishes, which knows its own
    // change already.
    m_one.objects.Publish();
    EXPECT_TRUE(m_one.objects.IsUpToDate());
    EXPECT_FALSE(m_other.objects.IsUpToDate());
    m_other.objects.SetUpToDate();
    EXPECT_TRUE(m_other.objects.IsUpToDate());

    // The sender isn't locked by its own call. The other one gets the lock once: the first
    // TakeSessionLock uses it up and the second finds nothing.
    m_one.sessions.LockOtherSessions();
    EXPECT_FALSE(m_one.sessions.TakeSessionLock());
    EXPECT_TRUE(m_other.sessions.TakeSessionLock());
    EXPECT_FALSE(m_other.sessions.TakeSessionLock());

    // Two processes see the same break, and the first to ask reports it. When the second asks once
    // more, it must mean a later break, which is reported again.
    EXPECT_TRUE(m_one.sessions.IsFirstToReportBreak("reader"));
    EXPECT_FALSE(m_other.sessions.IsFirstToReportBreak("reader"));
    EXPECT_TRUE(m_other.sessions.IsFirstToReportBreak("reader"));

    // Another process may still have the card whose removal this one has seen.
    m_other.objects.HandleOf(kCard, Object(0));
    m_one.objects.ForgetCards("reader", 1);
    EXPECT_FALSE(m_other.objects.IsUpToDate());
}

TEST_F(SharedTablesTest, NothingOldHasAMeaningAfterTheUserLoggedOut) {
    // Collects the handles of all rounds. insert tells false for a handle that was given before,
    // so a new table that began to count from the same number again would be noticed.
    std::set<CK_OBJECT_HANDLE> handles;
    for (int round = 1; round <= 5; ++round) {
        m_one.pins.StorePin(kCard, kPin, Pin("1234"));
        // What one object has sealed the other can open, so the key is shared as well. Once the
        // files are gone, the same bytes open to nothing.
        const ByteVector sealed = m_one.pins.Seal(Pin("12345678"));
        EXPECT_EQ(m_other.pins.Open(sealed), Pin("12345678"));
        m_one.objects.SetUpToDate();
        m_other.objects.SetUpToDate();
        const CK_OBJECT_HANDLE handle = m_one.objects.HandleOf(kCard, Object(0));
        EXPECT_TRUE(handles.insert(handle).second);

        TakeAway();
        EXPECT_FALSE(m_one.objects.IsUpToDate());
        EXPECT_TRUE(m_other.pins.GetPin(kCard, kPin).empty());
        EXPECT_TRUE(m_one.pins.Open(sealed).empty());
        EXPECT_FALSE(m_one.objects.Find(kCard, handle));
        // Here m_other is the first to store an object after the loss, and it is a different one.
        // Its handle must not be one that m_one gave out before.
        EXPECT_TRUE(handles.insert(m_other.objects.HandleOf(kCard, Object(32))).second);
        // The first call only clears what may be pending in the new table. The lock that is sent
        // next arrives only if both objects have found the same new table.
        m_other.sessions.TakeSessionLock();
        m_one.sessions.LockOtherSessions();
        EXPECT_TRUE(m_other.sessions.TakeSessionLock());
    }
    // One after the other, with a call between them.
    m_one.objects.SetUpToDate();
    // Only one table goes this time. HasRoom uses the tables in between, and that must not pass
    // for being up to date: only SetUpToDate may bring that back.
    TakeAway(0x34000);
    EXPECT_FALSE(m_one.objects.IsUpToDate());
    m_one.objects.HasRoom(kCard);
    EXPECT_FALSE(m_one.objects.IsUpToDate());
    m_one.objects.SetUpToDate();
    EXPECT_TRUE(m_one.objects.IsUpToDate());
}

TEST_F(SharedTablesTest, KilledProcessesLeaveNoLockNoNameAndNoHalfPin) {
    // Long and of one digit each, so a PIN that was half overwritten would be a mixture of 1 and 2
    // and equal neither.
    const std::string pins[] = {std::string(500, '1'), std::string(500, '2')};
    // The seed is fixed, so each run has the same series of waiting times.
    std::mt19937 random(1);
    m_one.pins.StoreTries(kCard, kPin, true, 3);
    m_one.sessions.LockOtherSessions();
    m_one.objects.Publish();
    for (int round = 0; round < 100; ++round) {
        ChildProcess killed([&](const ChildProcess::Parent& parent) {
            Process own;
            own.sessions.TakeSessionLock();
            own.objects.SetUpToDate();
            // Reported once the child has used its tables, so that the kill falls into the loop
            // and not into the start.
            parent.Report('s');
            for (int i = 0;; ++i) {
                own.pins.StorePin(kCard, kPin, Pin(pins[i % 2]));
                // Each object is removed at once. Otherwise the endless loop would fill the table
                // and HasRoom would fail for that reason.
                own.objects.Remove(kCard, own.objects.HandleOf(kCard, Object(i)));
                own.objects.Publish();
                own.sessions.LockOtherSessions();
            }
            // Never reached, but it gives the lambda its return type of int.
            return 0;
        });
        ASSERT_EQ(killed.Next(), 's');
        // Between 0 and 2999 microseconds, so the kills are spread over the steps of the loop,
        // also those where a lock is held.
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 3000));
        killed.Kill();
        const auto start = std::chrono::steady_clock::now();
        const ByteVector pin = m_one.pins.GetPin(kCard, kPin);
        // Nothing at all is allowed too, as the child may have died while it was replacing the
        // PIN. One whole PIN or the other is the only alternative.
        ASSERT_TRUE(pin.empty() || pin == Pin(pins[0]) || pin == Pin(pins[1]));
        ASSERT_TRUE(m_one.objects.HasRoom(kCard));
        ASSERT_LT(std::chrono::steady_clock::now() - start, test::kSoon) << "a lock stayed";
    }

    m_one.objects.Publish();
    m_one.sessions.LockOtherSessions();
    int names = 0;
    for (const std::string& file : test::SharedMemoryFiles()) {
        const std::string table = test::ReadFile(file).substr(kHeader);
        // The size of one record follows from the size of the table. Only tables with records of
        // 16 or 4192 bytes are searched for names; for others the loop doesn't start.
        const std::size_t record = table.size() / ProcessTable::kRecords;
        for (std::size_t i = 0; (record == 16 || record == 4192) && i < table.size(); i += record) {
            std::uint64_t process = 0;
            // The number of the process is in the first eight bytes of a record, and 0 means that
            // the record is free.
            table.copy(reinterpret_cast<char*>(&process), sizeof process, i);
            names += process != 0 ? 1 : 0;
            EXPECT_TRUE(process == 0 || process == static_cast<std::uint64_t>(getpid()));
        }
    }
    EXPECT_EQ(names, 2);
}

TEST_F(SharedTablesTest, ProcessesThatStartTogetherShareOneTable) {
    constexpr int kProcesses = 4;
    constexpr int kObjects = 10;
    for (int round = 0; round < 10; ++round) {
        std::vector<std::unique_ptr<ChildProcess>> starters;
        for (int i = 0; i < kProcesses; ++i)
            starters.push_back(std::make_unique<ChildProcess>([&](const auto& parent) {
                ObjectTable table;
                // The table object is made before the wait, and all are told together, so that
                // their first calls collide.
                parent.Wait();
                for (int object = 0; object < kObjects; ++object)
                    table.HandleOf(kCard, Object(i * kObjects + object));
                parent.Report('d');
                // Keeps the process and its table alive until the parent has counted.
                parent.Wait();
                return 0;
            }));
        for (const auto& starter : starters)
            starter->Tell();
        for (const auto& starter : starters)
            ASSERT_EQ(starter->Next(), 'd');
        std::set<CK_OBJECT_HANDLE> handles;
        for (const SObjRefEntry& entry : ObjectTable().All(kCard))
            handles.insert(entry.handle);
        // Each starter has ten offsets of its own, such as 20 to 29 for the third, which makes 40.
        // Fewer would mean that two tables came into being or that a handle was given twice.
        EXPECT_EQ(handles.size(), kProcesses * kObjects);
    }
}

TEST_F(SharedTablesTest, FullTablesRefuseAndKeepWhatTheyHave) {
    // Each PIN has as many digits as its number, so a mix-up of two entries would show. Sixteen
    // fit for one card and the next is refused.
    for (unsigned char pin = 1; pin <= 16; ++pin)
        EXPECT_EQ(m_one.pins.StorePin(kCard, pin, Pin(std::string(pin, '1'))), CKR_OK);
    EXPECT_EQ(m_one.pins.StorePin(kCard, 17, Pin("1")), CKR_HOST_MEMORY);
    // A PIN of 512 bytes is too long, and the refusal leaves the old one of 16 digits as it was.
    // One of 511 fits, and its last byte, 0x80, has to count as content.
    EXPECT_EQ(m_one.pins.StorePin(kCard, 16, Pin(std::string(512, '1'))), CKR_HOST_MEMORY);
    EXPECT_EQ(m_one.pins.GetPin(kCard, 16), Pin(std::string(16, '1')));
    EXPECT_EQ(m_one.pins.StorePin(kCard, 16, Pin(std::string(510, '1') + '\x80')), CKR_OK);
    EXPECT_EQ(m_one.pins.GetPin(kCard, 16).size(), 511);

    CK_OBJECT_HANDLE last = 0;
    for (int i = 0; i < ObjectTable::kObjects; ++i) {
        EXPECT_TRUE(m_one.objects.HasRoom(kCard));
        last = m_one.objects.HandleOf(kCard, Object(i));
    }
    EXPECT_FALSE(m_one.objects.HasRoom(kCard));
    EXPECT_EQ(m_one.objects.HandleOf(kCard, Object(ObjectTable::kObjects)), 0U);
    // A full table refuses only what is new. An object that it knows still gets its handle.
    EXPECT_EQ(m_one.objects.HandleOf(kCard, Object(ObjectTable::kObjects - 1)), last);
    Object key(ObjectTable::kObjects);
    key.setObjectClass(CKO_PRIVATE_KEY);
    // Room depends on the class: a private key still gets in where data is refused. The last data
    // object isn't lost by that, as Remove still finds it.
    EXPECT_TRUE(m_one.objects.HasRoom(kCard, CKO_PRIVATE_KEY));
    EXPECT_GT(m_one.objects.HandleOf(kCard, key), last) << "keys are worth more than data";
    EXPECT_TRUE(m_one.objects.Remove(kCard, last));
    // Remove has just freed a place, so the 0 is due to the path of 33 bytes.
    EXPECT_EQ(m_one.objects.HandleOf(kCard, Object(0, 33)), 0U) << "the path is too long";

    // Starts at 1 because kCard has one of the places already.
    for (int i = 1; i < CardBlocks::kCount; ++i)
        EXPECT_EQ(m_one.pins.StorePin(Card(std::to_string(i), ""), 1, Pin("1")), CKR_OK);
    EXPECT_EQ(m_one.pins.StorePin(Card("17th", ""), 1, Pin("1")), CKR_HOST_MEMORY);
    EXPECT_EQ(m_one.pins.GetPin(kCard, 1), Pin("1"));
    // The next card in a reader takes the place of the one before.
    EXPECT_EQ(m_one.pins.StoreTries(Card("1", "next", 3), 1, true, 3), CKR_OK);
    EXPECT_TRUE(m_one.pins.GetPin(Card("1", "next", 3), 1).empty());
    EXPECT_FALSE(m_one.pins.Get(Card("1", ""), 1));
}

TEST_F(SharedTablesTest, AProcessTooManyIsHeardAndNeverBelievesOldData) {
    std::vector<std::unique_ptr<Process>> processes;
    // Runs up to and including kRecords, so the last process finds no free record.
    for (int i = 0; i <= ProcessTable::kRecords; ++i) {
        processes.push_back(std::make_unique<Process>());
        processes.back()->objects.SetUpToDate();
        EXPECT_FALSE(processes.back()->sessions.TakeSessionLock());
    }
    EXPECT_TRUE(processes.front()->objects.IsUpToDate());
    // Without a record nobody could tell this process about changes, so it has to count as out of
    // date even right after SetUpToDate.
    EXPECT_FALSE(processes.back()->objects.IsUpToDate());
    // It can still send, though: the first process hears of both the change and the lock.
    processes.back()->objects.Publish();
    processes.back()->sessions.LockOtherSessions();
    EXPECT_FALSE(processes.front()->objects.IsUpToDate());
    EXPECT_TRUE(processes.front()->sessions.TakeSessionLock());
    // Destroying the first process frees its record, which the last one can then take.
    processes.erase(processes.begin());
    processes.back()->objects.SetUpToDate();
    EXPECT_TRUE(processes.back()->objects.IsUpToDate());
}

TEST_F(SharedTablesTest, NonsenseInTheTablesIsSurvived) {
    std::mt19937 random(1);
    // Goes through the calls of all three tables. Results are ignored, as there is no right answer
    // to nonsense; the calls only have to come back without a crash or an endless loop.
    const auto use = [](Process& process, const CardIdentity& card) {
        process.pins.Get(card, kPin);
        process.pins.GetPin(card, kPin);
        process.pins.StorePin(card, kPin, Pin("1234"));
        process.pins.DeleteAllPins(card);
        const CK_OBJECT_HANDLE handle = process.objects.HandleOf(card, Object(0));
        process.objects.Find(card, handle);
        Object object(0);
        for (const SObjRefEntry& entry : process.objects.All(card)) {
            UpdateObject(entry, object);
            process.objects.Update(card, object);
        }
        process.objects.IsUpToDate();
        process.objects.Publish();
        process.sessions.UpdateSharedReaderList({"reader", std::string(300, 'r')});
        process.sessions.IsFirstToReportBreak("reader");
        process.sessions.LockOtherSessions();
        process.sessions.TakeSessionLock();
    };
    use(m_one, kCard);
    for (int round = 0; round < 20; ++round) {
        for (const std::string& file : test::SharedMemoryFiles()) {
            std::string content = test::ReadFile(file);
            // The header is left alone and all data replaced: with 0xFF in the first round, with 1
            // in the second, and at random in the other 18.
            std::generate(content.begin() + kHeader, content.end(), [&] {
                return static_cast<char>(round == 0 ? 0xFF : round == 1 ? 1 : random());
            });
            test::WriteFile(file, content);
        }
        // Also as the owner of a part that has nonsense in it.
        CardIdentity owner;
        // In the first two rounds each byte of the data is known, so an identity of the same bytes
        // can match what is in a table. In the second round its insertion is therefore 0x01010101.
        if (round < 2) {
            owner.reader.fill(round == 0 ? 0xFF : 1);
            owner.application = owner.reader;
            owner.insertion = round == 0 ? 0xFFFFFFFF : 0x01010101;
        }
        use(m_one, owner);
        use(m_other, kCard);
    }
}

TEST(CardObjectTest, IsRefusedWithoutLocks) {
    // The constructor itself has to fail, so that no card object exists that would work without a
    // lock.
    g_areLocksRefused = true;
    EXPECT_THROW(CardObject(), VC::CardFrameworkException);
}

// The layout is in common with whoever reads the table.
TEST(ObjectEntryTest, IsComparedWithoutItsPlace) {
    // The offset is 7 here while the entry has 0, and the two are still equal. Each field changed
    // further down has to make them differ.
    Object object(7);
    object.computeObjectChecksum(Pin("content"));
    SObjRefEntry same{};
    same.objectClass = CKO_DATA;
    same.isModifiable = 1;
    same.pathLength = 4;
    std::fill_n(same.path, 4, 0x50);
    same.checksum = object.getObjectChecksum();
    EXPECT_TRUE(object == same);
    const auto isOther = [&](auto change) {
        SObjRefEntry entry = same;
        change(entry);
        return !(object == entry);
    };
    EXPECT_TRUE(isOther([](SObjRefEntry& entry) { entry.objectClass = CKO_PUBLIC_KEY; }));
    EXPECT_TRUE(isOther([](SObjRefEntry& entry) { entry.isModifiable = 2; }));
    EXPECT_TRUE(isOther([](SObjRefEntry& entry) { entry.isPrivate = 2; }));
    // Longer than any path a table takes, as 33 bytes are refused already. The comparison has to
    // see this from the length.
    EXPECT_TRUE(isOther([](SObjRefEntry& entry) { entry.pathLength = 40; }));
    EXPECT_TRUE(isOther([](SObjRefEntry& entry) { entry.path[3] = 0; }));
    // The last byte of the checksum, so a comparison that stops early would be noticed.
    EXPECT_TRUE(isOther([](SObjRefEntry& entry) { entry.checksum[19] ^= 1; }));
}

} // namespace
