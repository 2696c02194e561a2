#include "Platform/semaphore.h"

#include "CryptoTools/crypto_openssl.h"
#include "Platform/config_file.h"

#include <pthread.h>
#include <sys/ipc.h>
#include <sys/sem.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fstream>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <optional>
#include <string>
#include <utility>

namespace {

constexpr int kDefaultMaxAttempt = 5;
constexpr int kDefaultTimeOut = 30;
constexpr std::chrono::milliseconds kMoment(10);
constexpr std::chrono::seconds kCreation(1); // far longer than it takes

std::atomic<int> iSem_Max_Attempt{kDefaultMaxAttempt};
std::atomic<int> iTimeOutValue{kDefaultTimeOut};
std::atomic<std::int64_t> g_waitedForOthers{0}; // in nanoseconds

// The members of a lock's semaphore set. The lock itself is 1 when free and 0 when taken. The two
// others make a forced release safe: the system can change a set only as a whole, so a step that
// also tests the number of the current hold can't hit a later one.
enum Member : unsigned short {
    kLock,
    kHoldNumber, // goes up with each taking
    kTakeover, // above 0 while a lock is being taken away from its holder: nobody gets it meanwhile
    kMemberCount,
};

constexpr short kLastHoldNumber = 32000; // far enough from the system's limit for holders that die

// What a thread holds. The kernel's undo record isn't inherited by a forked child, so the entry
// isn't either. The list is a plain pointer: an object with a destructor would pin the library.
struct Hold {
    int semaphore; // as the caller names it
    int opened;
    short number;
    pid_t process;
    Hold* next;
};
thread_local Hold* t_holds = nullptr;

// With it a lock is found again after it was removed from the system.
struct Name {
    key_t folded = 0;
    SYS_SemaphoreAccess access = SYS_SEM_PRIVATE;
};

// What the process remembers until the library is unloaded.
struct ProcessLocks {
    // Held for a moment only, and while the process forks: a signal handler may end the program in
    // the midst of that, and its exit handlers need the mutex too.
    std::recursive_mutex mutex;
    Hold* handedOver = nullptr;
    std::map<int, Name>* names = nullptr; // of the identifiers that callers were given
};
ProcessLocks g_process;

[[maybe_unused]] const int g_forkHandlers =
    pthread_atfork([] { g_process.mutex.lock(); }, [] { g_process.mutex.unlock(); },
                   [] { new (&g_process.mutex) std::recursive_mutex; }); // its owner isn't here

// Plain pointers, which threads that run on while the program ends can still use.
const struct FreeAtUnload {
    ~FreeAtUnload() {
        const std::lock_guard hold(g_process.mutex);
        delete std::exchange(g_process.names, nullptr);
        while (g_process.handedOver != nullptr)
            delete std::exchange(g_process.handedOver, g_process.handedOver->next);
    }
} g_freeAtUnload;

std::unique_ptr<Hold> TakeHold(Hold*& holds, int semaphore) {
    const pid_t process = getpid();
    for (Hold** link = &holds; *link != nullptr; link = &(*link)->next) {
        if ((*link)->semaphore != semaphore || (*link)->process != process)
            continue;
        std::unique_ptr<Hold> found(*link);
        *link = found->next;
        return found;
    }
    return nullptr;
}

key_t Fold(const char* name) {
    std::array<unsigned char, 4> folded{};
    const std::size_t length = strnlen(name, 127);
    for (std::size_t i = 0; i < length; ++i)
        folded[i % 4] ^= static_cast<unsigned char>(name[i]);
    key_t key = 0;
    static_assert(sizeof key == sizeof folded);
    std::memcpy(&key, folded.data(), sizeof key);
    // Key 0 would give every process a lock of its own.
    return key == IPC_PRIVATE ? 1 : key;
}

void ReadNumber(std::istream& words, int& setting) {
    words >> std::ws;
    if (words.peek() == ':')
        words.get();
    int number = 0;
    if (words >> number)
        setting = number;
    else if (!words.eof())
        words.clear();
}

void ReadSettings() {
    int maxAttempt = kDefaultMaxAttempt;
    int timeOut = kDefaultTimeOut;
    std::ifstream words(VC::SystemConfigPath("sem.cnf"));
    words.imbue(std::locale::classic());
    for (std::string word; words >> word;) {
        if (word == "SemMaxAttempt")
            ReadNumber(words, maxAttempt);
        else if (word == "TimeOutDelay")
            ReadNumber(words, timeOut);
    }
    iSem_Max_Attempt = maxAttempt;
    iTimeOutValue = timeOut > 0 ? timeOut : kDefaultTimeOut;
}

union SemctlArgument {
    int value;
    semid_ds* status;
    seminfo* limits;
};

sembuf Step(Member member, int change, int flags = 0) {
    return {member, static_cast<short>(change), static_cast<short>(flags)};
}

// A new set is all 0, as if somebody had the lock. Who has waited too long for its creator may have
// taken it by now.
void FreeNew(int semaphore) {
    std::array<sembuf, 2> free{Step(kHoldNumber, 0, IPC_NOWAIT), Step(kLock, 1)};
    semop(semaphore, free.data(), free.size());
}

int Control(int semaphore, int command, semid_ds& status) {
    SemctlArgument argument{};
    argument.status = &status;
    return semctl(semaphore, 0, command, argument);
}

// ---- Private locks ----

// Another user may be the first to take a key. So each lock has as many as the system has sets, one
// after the other, and the set that is there is the lock, whatever other keys are free by now.
//
// The keys of two locks may overlap: a set under another key than the first has a member more.
class PrivateLock {
public:
    explicit PrivateLock(key_t name);

    int Open() const;
    int Find(int except = -1) const; // -1 when there is none

private:
    static constexpr std::uint32_t kKeyCount = 32768;

    static int MemberCount(std::uint32_t number) { return kMemberCount + (number != 0 ? 1 : 0); }
    key_t Key(std::uint32_t number) const { return static_cast<key_t>(m_firstKey + number); }
    bool Is(const semid_ds& set) const;
    int FindAt(std::uint32_t number) const;
    int Publish(int made) const;

    const uid_t m_user = geteuid();
    std::uint32_t m_firstKey = 0;
};

PrivateLock::PrivateLock(key_t name) {
    const std::uint32_t whose[] = {static_cast<std::uint32_t>(name), m_user};
    std::array<unsigned char, 20> digest{};
    SYS_SHA1(whose, sizeof whose, digest.data());
    std::memcpy(&m_firstKey, digest.data(), sizeof m_firstKey);
}

// Who has created a set can always use it, and give it to another user.
bool IsPrivate(const semid_ds& set) {
    return set.sem_perm.cuid == set.sem_perm.uid && (set.sem_perm.mode & 0777) == 0600;
}

bool PrivateLock::Is(const semid_ds& set) const {
    const std::uint32_t number = static_cast<std::uint32_t>(set.sem_perm.__key) - m_firstKey;
    return IsPrivate(set) && set.sem_perm.uid == m_user && number < kKeyCount &&
           set.sem_nsems == static_cast<unsigned long>(MemberCount(number));
}

int PrivateLock::FindAt(std::uint32_t number) const {
    semid_ds status{};
    const int found = semget(Key(number), 0, 0);
    return found != -1 && Control(found, IPC_STAT, status) != -1 && Is(status) ? found : -1;
}

int PrivateLock::Find(int except) const {
    const int first = FindAt(0);
    if (first != -1 && first != except)
        return first;
    seminfo limits{};
    SemctlArgument argument{};
    argument.limits = &limits;
    const int last = semctl(0, 0, SEM_INFO, argument);
    for (int index = 0; index <= last; ++index) {
        semid_ds status{};
        const int found = Control(index, SEM_STAT, status);
        const bool isFurther = status.sem_nsems > kMemberCount;
        if (found != -1 && found != except && isFurther && Is(status))
            return found;
    }
    return -1;
}

int PrivateLock::Open() const {
    int found = Find();
    for (std::uint32_t number = 0; found == -1 && number < kKeyCount; ++number) {
        const int made = semget(Key(number), MemberCount(number), IPC_CREAT | IPC_EXCL | 0600);
        if (made != -1)
            return Publish(made);
        if (errno != EEXIST)
            return -1;
        found = FindAt(number); // of a process that has started at the same moment
    }
    return found;
}

// That process has another key when a stranger gives one back just now. Nobody has got either lock
// yet: who sees the other's set leaves it at that. If both do, they open the lock once more when
// they want it.
int PrivateLock::Publish(int made) const {
    const int other = Find(made);
    if (other == -1) {
        FreeNew(made);
        return made;
    }
    semctl(made, 0, IPC_RMID);
    return other;
}

// ---- Locks of all users ----

// Also finds a set that its user keeps to himself, which is seen when the lock is wanted.
int OpenForAll(key_t key) {
    // Another process may create or remove the set between the two steps.
    for (int attempt = 0; attempt < 10; ++attempt) {
        int semaphore = semget(key, 0, 0);
        if (semaphore != -1 || errno != ENOENT)
            return semaphore;
        semaphore = semget(key, kMemberCount, IPC_CREAT | IPC_EXCL | 0666);
        if (semaphore != -1)
            FreeNew(semaphore);
        if (semaphore != -1 || errno != EEXIST)
            return semaphore;
    }
    return -1;
}

int Open(const Name& name) {
    return name.access == SYS_SEM_PRIVATE ? PrivateLock(name.folded).Open()
                                          : OpenForAll(name.folded);
}

void Remember(int semaphore, const Name& name) {
    const std::lock_guard hold(g_process.mutex);
    if (g_process.names == nullptr)
        g_process.names = new std::map<int, Name>;
    g_process.names->insert_or_assign(semaphore, name);
}

std::optional<Name> FindName(int semaphore) {
    const std::lock_guard hold(g_process.mutex);
    if (g_process.names == nullptr)
        return std::nullopt;
    const auto found = g_process.names->find(semaphore);
    return found != g_process.names->end() ? std::optional(found->second) : std::nullopt;
}

using Clock = std::chrono::steady_clock;

timespec ToTimespec(std::chrono::nanoseconds duration) {
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(duration);
    return {seconds.count(), static_cast<long>((duration - seconds).count())};
}

// 0, or the error number: EAGAIN when the limit has passed.
int WaitForLock(int semaphore, std::chrono::nanoseconds limit) {
    const auto deadline = Clock::now() + limit;
    std::array<sembuf, 3> take{Step(kTakeover, 0), Step(kLock, -1, SEM_UNDO), Step(kHoldNumber, 1)};
    for (;;) {
        const timespec rest = ToTimespec(limit);
        if (semtimedop(semaphore, take.data(), take.size(), &rest) == 0)
            return 0;
        if (errno != EINTR)
            return errno;
        limit = std::max<std::chrono::nanoseconds>(deadline - Clock::now(),
                                                   std::chrono::nanoseconds(0));
    }
}

bool IsRemoved(int error) {
    return error == EINVAL || error == EIDRM;
}

int HoldNumber(int semaphore) {
    return semctl(semaphore, kHoldNumber, GETVAL);
}

// 0, which no hold has, when another process has got the lock since: this one may be stopped for
// long before it notices that the lock was given to it.
short OwnHoldNumber(int semaphore) {
    const int number = HoldNumber(semaphore);
    const bool isOwn = semctl(semaphore, kHoldNumber, GETPID) == getpid();
    return static_cast<short>(isOwn ? number : 0);
}

// Takes the lock away from the holder that had it all the time since the number was read; a lock
// that has changed hands meanwhile is in use and stays as it is.
void ForceRelease(int semaphore, int holdNumber) {
    std::array<sembuf, 4> begin{
        Step(kHoldNumber, -holdNumber, IPC_NOWAIT), Step(kHoldNumber, 0, IPC_NOWAIT),
        Step(kHoldNumber, holdNumber % kLastHoldNumber + 1), Step(kTakeover, 1, SEM_UNDO)};
    if (semop(semaphore, begin.data(), begin.size()) == -1)
        return;
    // Setting the value is the one way to void the old holder's undo record, which would otherwise
    // free the lock under a later holder when the old one ends.
    SemctlArgument argument{};
    argument.value = 1;
    semctl(semaphore, kLock, SETVAL, argument);
    sembuf end = Step(kTakeover, -1, SEM_UNDO);
    semop(semaphore, &end, 1);
}

// Whether a process of this user has the lock. Others can't make it look so: the system notes who
// was the last to change a member.
bool IsHeldByUser(int semaphore) {
    const int process = semctl(semaphore, kLock, GETPID);
    struct stat status {};
    return semctl(semaphore, kLock, GETVAL) == 0 &&
           semctl(semaphore, kHoldNumber, GETPID) == process &&
           semctl(semaphore, kTakeover, GETPID) == process &&
           stat(("/proc/" + std::to_string(process)).c_str(), &status) == 0 &&
           status.st_uid == geteuid();
}

// How long to wait for other users, who may keep the lock or take it time and again. After as much
// as the time-out in all, the user's processes spare them only a moment at a time for a while. They
// tell each other by his private lock of that name: when it was last made or set.
std::chrono::nanoseconds PatienceWithOthers(key_t name) {
    constexpr std::time_t kWhile = 600;
    const std::chrono::nanoseconds timeOut = std::chrono::seconds(iTimeOutValue);
    const PrivateLock own(name);
    semid_ds sign{};
    if (g_waitedForOthers >= timeOut.count()) {
        g_waitedForOthers = 0;
        const int semaphore = own.Open();
        if (Control(semaphore, IPC_STAT, sign) != -1)
            Control(semaphore, IPC_SET, sign); // changes nothing but the time
        return kMoment;
    }
    const bool isSpent = Control(own.Find(), IPC_STAT, sign) != -1 &&
                         std::abs(std::time(nullptr) - sign.sem_ctime) < kWhile;
    return isSpent ? kMoment : timeOut;
}

// 0, or the error number.
int Wait(int semaphore, const Name& name) {
    int error = 0;
    for (int forced = 0; (error = WaitForLock(semaphore, {})) == EAGAIN; ++forced) {
        const int holdNumber = HoldNumber(semaphore);
        if (holdNumber == -1)
            return errno;
        const bool isOthers = name.access == SYS_SEM_ALL_USERS && !IsHeldByUser(semaphore);
        const bool isNew = holdNumber == 0; // and stays taken if its creator has died
        std::chrono::nanoseconds limit =
            isOthers ? PatienceWithOthers(name.folded) : std::chrono::seconds(iTimeOutValue);
        if (isNew)
            limit = std::min<std::chrono::nanoseconds>(limit, kCreation);
        const auto start = Clock::now();
        error = WaitForLock(semaphore, limit);
        if (isOthers)
            g_waitedForOthers += (Clock::now() - start).count();
        if (error != EAGAIN || limit == kMoment || (forced > iSem_Max_Attempt && !isNew))
            break;
        ForceRelease(semaphore, holdNumber);
    }
    return error;
}

// The same, whatever has become of the set that the hold names.
int Wait(Hold& hold, const Name& name) {
    // When a user logs out, the system may remove what that user's processes created. And a process
    // may become another user, who has a private lock of his own.
    const bool isPrivate = name.access == SYS_SEM_PRIVATE;
    const auto isToBeOpened = [&](int error) {
        return IsRemoved(error) || (error == EACCES && isPrivate);
    };
    // The identifier of a removed set may name a stranger's one day.
    semid_ds set{};
    if (isPrivate && Control(hold.opened, IPC_STAT, set) != -1 && !IsPrivate(set))
        hold.opened = Open(name);
    int error = Wait(hold.opened, name);
    for (int attempt = 0; attempt < 10 && isToBeOpened(error); ++attempt)
        error = Wait(hold.opened = Open(name), name);
    return error;
}

// What other users refuse, or keep for too long, the user's private lock of that name replaces.
int Wait(Hold& hold) {
    const std::optional<Name> name = FindName(hold.semaphore);
    if (!name)
        return Wait(hold.opened, Name());
    const int error = Wait(hold, *name);
    if (error == 0 || name->access == SYS_SEM_PRIVATE)
        return error;
    const Name standIn{name->folded, SYS_SEM_PRIVATE};
    hold.opened = Open(standIn);
    return Wait(hold, standIn);
}

} // namespace

int SYS_SemaphoreInit(const char* name, SYS_SemaphoreAccess access) try {
    if (name == nullptr || *name == '\0')
        return -1;
    ReadSettings();
    const Name known{Fold(name), access};
    const int semaphore = Open(known);
    if (semaphore != -1)
        Remember(semaphore, known);
    return semaphore;
} catch (const std::exception&) {
    return -1;
}

int SYS_SemaphoreLock(int semaphore) {
    std::unique_ptr<Hold> hold(new (std::nothrow) Hold{semaphore, semaphore, 0, getpid(), nullptr});
    if (hold == nullptr || Wait(*hold) != 0)
        return -1;
    hold->number = OwnHoldNumber(hold->opened);
    hold->next = t_holds;
    t_holds = hold.release();
    return 0;
}

int SYS_SemaphoreUnLock(int semaphore) {
    std::unique_ptr<Hold> hold = TakeHold(t_holds, semaphore);
    if (hold == nullptr) {
        const std::lock_guard process(g_process.mutex);
        hold = TakeHold(g_process.handedOver, semaphore);
    }
    if (hold == nullptr)
        return -1;
    const int nextNumber = hold->number < kLastHoldNumber ? hold->number : 1;
    std::array<sembuf, 5> release{Step(kHoldNumber, -hold->number, IPC_NOWAIT),
                                  Step(kHoldNumber, 0, IPC_NOWAIT), Step(kHoldNumber, nextNumber),
                                  Step(kLock, 0, IPC_NOWAIT), Step(kLock, 1, SEM_UNDO)};
    if (semop(hold->opened, release.data(), release.size()) == 0)
        return 0;
    return errno == EAGAIN || IsRemoved(errno) ? 0 : -1;
}

int SYS_SemaphoreHandOver(int semaphore) {
    std::unique_ptr<Hold> hold = TakeHold(t_holds, semaphore);
    if (hold == nullptr)
        return -1;
    const std::lock_guard process(g_process.mutex);
    hold->next = g_process.handedOver;
    g_process.handedOver = hold.release();
    return 0;
}

int SYS_SemaphoreDestroy(int) {
    return 0;
}

std::chrono::seconds VC::SemaphoreTimeOut() {
    return std::chrono::seconds(iTimeOutValue);
}
