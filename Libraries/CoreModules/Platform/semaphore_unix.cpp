#include "Platform/semaphore.h"

#include "Platform/config_file.h"

#include <pthread.h>
#include <sys/ipc.h>
#include <sys/sem.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstring>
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

std::atomic<int> iSem_Max_Attempt{kDefaultMaxAttempt};
std::atomic<int> iTimeOutValue{kDefaultTimeOut};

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

// What the process remembers until the library is unloaded.
struct ProcessLocks {
    std::mutex mutex; // held for a moment only, also while the process forks
    Hold* handedOver = nullptr;
    // The keys of the identifiers that callers were given: with its key a lock is found again after
    // it was removed from the system.
    std::map<int, key_t>* keys = nullptr;
};
ProcessLocks g_process;

[[maybe_unused]] const int g_forkHandlers =
    pthread_atfork([] { g_process.mutex.lock(); }, [] { g_process.mutex.unlock(); },
                   [] { g_process.mutex.unlock(); });

// Plain pointers, which threads that run on while the program ends can still use.
const struct FreeAtUnload {
    ~FreeAtUnload() {
        const std::lock_guard hold(g_process.mutex);
        delete std::exchange(g_process.keys, nullptr);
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

key_t KeyOf(const char* name) {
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
    unsigned short* values;
};

int Create(key_t key) {
    const int semaphore = semget(key, kMemberCount, IPC_CREAT | IPC_EXCL | 0666);
    if (semaphore == -1)
        return -1;
    unsigned short values[kMemberCount] = {1, 0, 0};
    SemctlArgument argument{};
    argument.values = values;
    return semctl(semaphore, 0, SETALL, argument) == -1 ? -1 : semaphore;
}

int OpenOrCreate(key_t key) {
    // Another process may create or remove the set between the two steps.
    for (int attempt = 0; attempt < 10; ++attempt) {
        int semaphore = semget(key, kMemberCount, 0600);
        if (semaphore != -1 || errno != ENOENT)
            return semaphore;
        semaphore = Create(key);
        if (semaphore != -1 || errno != EEXIST)
            return semaphore;
    }
    return -1;
}

void Remember(int semaphore, key_t key) {
    const std::lock_guard hold(g_process.mutex);
    if (g_process.keys == nullptr)
        g_process.keys = new std::map<int, key_t>;
    g_process.keys->insert_or_assign(semaphore, key);
}

std::optional<key_t> FindKey(int semaphore) {
    const std::lock_guard hold(g_process.mutex);
    if (g_process.keys == nullptr)
        return std::nullopt;
    const auto found = g_process.keys->find(semaphore);
    return found != g_process.keys->end() ? std::optional(found->second) : std::nullopt;
}

int OpenAgain(int semaphore) {
    const std::optional<key_t> key = FindKey(semaphore);
    return key ? OpenOrCreate(*key) : -1;
}

sembuf Step(Member member, int change, int flags = 0) {
    return {member, static_cast<short>(change), static_cast<short>(flags)};
}

timespec ToTimespec(std::chrono::nanoseconds duration) {
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(duration);
    return {seconds.count(), static_cast<long>((duration - seconds).count())};
}

// 0, or the error number: EAGAIN when the limit has passed.
int WaitForLock(int semaphore, std::chrono::nanoseconds limit) {
    using Clock = std::chrono::steady_clock;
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

// 0, or the error number.
int Wait(int semaphore) {
    int error = WaitForLock(semaphore, std::chrono::nanoseconds(0));
    for (int forced = 0; error == EAGAIN; ++forced) {
        const int holdNumber = HoldNumber(semaphore);
        if (holdNumber == -1)
            return errno;
        error = WaitForLock(semaphore, std::chrono::seconds(iTimeOutValue));
        if (error != EAGAIN || forced > iSem_Max_Attempt)
            break;
        ForceRelease(semaphore, holdNumber);
    }
    return error;
}

} // namespace

int SYS_SemaphoreInit(const char* name) try {
    if (name == nullptr || *name == '\0')
        return -1;
    ReadSettings();
    const key_t key = KeyOf(name);
    const int semaphore = OpenOrCreate(key);
    if (semaphore != -1)
        Remember(semaphore, key);
    return semaphore;
} catch (const std::exception&) {
    return -1;
}

int SYS_SemaphoreLock(int semaphore) {
    std::unique_ptr<Hold> hold(new (std::nothrow) Hold{semaphore, semaphore, 0, getpid(), nullptr});
    if (hold == nullptr)
        return -1;
    int error = Wait(semaphore);
    // When a user logs out, the system may remove what that user's processes created.
    for (int attempt = 0; attempt < 10 && IsRemoved(error); ++attempt)
        error = Wait(hold->opened = OpenAgain(semaphore));
    if (error != 0)
        return -1;
    hold->number = static_cast<short>(HoldNumber(hold->opened));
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
