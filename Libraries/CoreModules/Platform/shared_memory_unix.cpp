#include "Platform/shared_memory.h"

#include "CryptoTools/SecretBytes.h"
#include "CryptoTools/crypto_openssl.h"
#include "Platform/hex.h"

#include <dirent.h>
#include <fcntl.h>
#include <pthread.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cinttypes>
#include <climits>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <type_traits>
#include <utility>
#include <vector>

namespace {

using crypto::SecretBytes;

// What stands in front of the data in every object.
struct Header {
    unsigned char random[64];
    std::uint32_t references; // 1: who uses the object is told by the locks on it, see TakePart
};
constexpr std::size_t kDataOffset = 68;
static_assert(sizeof(Header) == kDataOffset);

// Equal in all libraries and programs, or they couldn't read each other's data.
constexpr unsigned char g_pbDerivator[16] = {0x5d, 0x1f, 0xa8, 0x93, 0x36, 0xc4, 0x0b, 0x72,
                                             0xe9, 0x48, 0x81, 0x2e, 0xbf, 0x67, 0xd0, 0x14};
constexpr unsigned char g_pbIV[16] = {0xc2, 0x79, 0x0e, 0xb5, 0x63, 0x9a, 0xf1, 0x28,
                                      0x4d, 0xd6, 0x37, 0x8c, 0x05, 0xea, 0x50, 0xbb};

struct flock Lock(short type, off_t start, off_t length) {
    struct flock lock {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    lock.l_start = start;
    lock.l_len = length;
    return lock;
}

// The host program may close all descriptors, as daemons do when they start, and get the number for
// a file of its own. So nothing is done with one that isn't the object's any more.
class Descriptor {
public:
    explicit Descriptor(int fd = -1) : m_fd(fd) {
        if (fd != -1)
            fstat(fd, &m_opened);
    }
    ~Descriptor() { Close(); }
    Descriptor(Descriptor&& other) noexcept
        : m_fd(std::exchange(other.m_fd, -1)), m_opened(other.m_opened),
          m_process(other.m_process) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        std::swap(m_fd, other.m_fd);
        std::swap(m_opened, other.m_opened);
        std::swap(m_process, other.m_process);
        return *this;
    }
    int Get() const { return m_fd; }
    bool HasObjectOf(const Descriptor& other) const {
        return other.m_fd != -1 && other.m_opened.st_dev == m_opened.st_dev &&
               other.m_opened.st_ino == m_opened.st_ino;
    }
    bool GetStatus(struct stat& status) const {
        return fstat(m_fd, &status) == 0 && status.st_dev == m_opened.st_dev &&
               status.st_ino == m_opened.st_ino;
    }
    // False in a forked child, which has no part in the object.
    bool IsOwn() const { return m_process == getpid(); }
    bool Close() {
        struct stat status {};
        if (m_fd == -1)
            return true;
        const bool isObject = GetStatus(status);
        const int fd = std::exchange(m_fd, -1);
        if (isObject && IsOwn())
            Unlock(fd);
        return isObject && close(fd) == 0;
    }

private:
    // Otherwise the locks would last as long as a child that has inherited the descriptor.
    static void Unlock(int fd) {
        flock(fd, LOCK_UN);
        struct flock all = Lock(F_UNLCK, 0, 0);
        fcntl(fd, F_OFD_SETLK, &all);
    }

    int m_fd;
    struct stat m_opened {};
    pid_t m_process = getpid();
};

class Mapping {
public:
    Mapping() = default;
    Mapping(int fd, std::size_t size) : m_size(size) {
        void* start = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
        m_start = start == MAP_FAILED ? nullptr : start;
    }
    ~Mapping() {
        if (m_start != nullptr)
            munmap(m_start, m_size);
    }
    Mapping(Mapping&& other) noexcept
        : m_start(std::exchange(other.m_start, nullptr)), m_size(std::exchange(other.m_size, 0)) {}
    Mapping& operator=(Mapping&& other) noexcept {
        std::swap(m_start, other.m_start);
        std::swap(m_size, other.m_size);
        return *this;
    }
    explicit operator bool() const { return m_start != nullptr; }
    const Header* GetHeader() const { return static_cast<const Header*>(m_start); }
    unsigned char* Data() const { return static_cast<unsigned char*>(m_start) + kDataOffset; }

private:
    void* m_start = nullptr;
    std::size_t m_size = 0;
};

std::string SystemName(const char* name, SYS_ShmAccess access) {
    std::string text = name;
    if (access == SYS_SHM_PRIVATE)
        text += '\0' + std::to_string(geteuid());
    std::array<unsigned char, 20> digest{};
    SYS_SHA1(text.data(), text.size(), digest.data());
    return "/" + VC::HexText(digest.data(), 14);
}

// Where a stranger has taken the name of a private object, the user's processes use another one. It
// begins like the first and goes on with its time. Its end is random, or he would take that, too.
std::string NewFurtherName(const std::string& systemName) {
    std::uint64_t random = 0;
    SYS_RAND(&random, sizeof random);
    std::array<char, 33> ending{};
    std::snprintf(ending.data(), ending.size(), "%016" PRIX64 "%016" PRIX64,
                  std::uint64_t(std::chrono::steady_clock::now().time_since_epoch().count()),
                  random);
    return systemName + ending.data();
}

mode_t ModeOf(SYS_ShmAccess access) {
    return access == SYS_SHM_PRIVATE ? 0600 : 0666;
}

// Without O_NONBLOCK a stranger who has a lease on his file could keep its users waiting.
Descriptor Open(const std::string& systemName) {
    return Descriptor(shm_open(systemName.c_str(), O_RDWR | O_NONBLOCK, 0));
}

// The object gets its name when all users can open it already, so that nobody has to wait for that.
// Some sandboxes refuse it.
Descriptor CreateForAll(const std::string& systemName) {
    const std::string directory = "/dev/shm";
    const mode_t mode = ModeOf(SYS_SHM_ALL_USERS);
    Descriptor object(open(directory.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, mode));
    const std::string unnamed = "/proc/self/fd/" + std::to_string(object.Get());
    if (object.Get() == -1 || fchmod(object.Get(), mode) != 0 ||
        linkat(AT_FDCWD, unnamed.c_str(), AT_FDCWD, (directory + systemName).c_str(),
               AT_SYMLINK_FOLLOW) != 0)
        return Descriptor();
    Descriptor named = Open(systemName); // the first one doesn't tell the system's tools the name
    return named.Get() != -1 ? std::move(named) : std::move(object);
}

// Looks before it creates: the system may refuse to create what another user has already made.
Descriptor OpenOrCreate(const std::string& systemName, SYS_ShmAccess access) {
    Descriptor object = Open(systemName);
    if (object.Get() != -1 || errno != ENOENT)
        return object;
    if (access == SYS_SHM_ALL_USERS)
        object = CreateForAll(systemName);
    if (object.Get() != -1)
        return object;
    object = Descriptor(shm_open(systemName.c_str(), O_RDWR | O_CREAT | O_EXCL, ModeOf(access)));
    if (object.Get() != -1)
        fchmod(object.Get(), ModeOf(access)); // whatever mask the host program has set
    return object;
}

bool IsTrusted(const struct stat& status, SYS_ShmAccess access) {
    if (!S_ISREG(status.st_mode))
        return false;
    return access == SYS_SHM_ALL_USERS ||
           (status.st_uid == geteuid() && (status.st_mode & 07777) == ModeOf(access));
}

// Of the user's own objects, the oldest first.
std::vector<std::string> FindFurtherNames(const std::string& systemName) {
    const std::unique_ptr<DIR, int (*)(DIR*)> directory(opendir("/dev/shm"), closedir);
    std::vector<std::string> names;
    while (const dirent* file = directory ? readdir(directory.get()) : nullptr) {
        const std::string name = std::string("/") + file->d_name;
        struct stat status {};
        if (name != systemName && name.compare(0, systemName.size(), systemName) == 0 &&
            fstatat(dirfd(directory.get()), file->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0 &&
            IsTrusted(status, SYS_SHM_PRIVATE))
            names.push_back(name);
    }
    std::sort(names.begin(), names.end());
    return names;
}

} // namespace

struct SYS_ShmHandle {
    SYS_ShmHandle();
    ~SYS_ShmHandle();
    SYS_ShmHandle(const SYS_ShmHandle&) = delete;
    SYS_ShmHandle& operator=(const SYS_ShmHandle&) = delete;

    std::string systemName;
    SYS_ShmAccess access = SYS_SHM_PRIVATE;
    Descriptor object;
    Mapping mapping;        // of a private object
    SecretBytes<32> secret; // of a private object, see TakeSecret
    std::size_t length = 0;
    SYS_ShmHandle* next = nullptr;
};

namespace {

// All handles of the process. Exit handlers may still use them.
std::mutex g_handlesMutex; // held for moments only, also while the process forks
SYS_ShmHandle* g_handles = nullptr;
static_assert(std::is_trivially_destructible_v<std::mutex>);
std::atomic_bool g_hasEnded{false}; // threads may run on, but must not leave anything new behind

// A forked child has no part in its parent's objects. It would keep their locks after the parent
// has ended.
void LeaveToParent() {
    for (SYS_ShmHandle* handle = g_handles; handle != nullptr; handle = handle->next) {
        handle->object.Close();
        explicit_bzero(handle->secret.bytes, sizeof handle->secret.bytes);
    }
    g_handlesMutex.unlock();
}

[[maybe_unused]] const int g_forkHandlers =
    pthread_atfork([] { g_handlesMutex.lock(); }, [] { g_handlesMutex.unlock(); }, LeaveToParent);

// A file that is left behind must not have the key to what is in it. So the key has a second half:
// where the handles hold locks, far behind the data. The system forgets those with the last handle.
// Other users can see them, but not the half in the file.
bool TakeSecret(SYS_ShmHandle& handle, bool isNew) {
    constexpr off_t kRange = off_t{1} << 60;
    const int fd = handle.object.Get();
    std::array<off_t, sizeof handle.secret.bytes / sizeof(off_t)> places{};
    if (isNew && SYS_RAND(places.data(), sizeof places) != 0)
        return false;
    off_t start = 0;
    for (off_t& place : places) {
        struct flock others = Lock(F_WRLCK, start += kRange, kRange);
        if (!isNew && (fcntl(fd, F_OFD_GETLK, &others) != 0 || others.l_type == F_UNLCK))
            return false;
        place = isNew ? start + (place & (kRange - 1)) : others.l_start;
        struct flock own = Lock(F_RDLCK, place, 1);
        if (fcntl(fd, F_OFD_SETLK, &own) != 0)
            return false;
    }
    std::memcpy(handle.secret.bytes, places.data(), sizeof places);
    return true;
}

// Every handle holds a shared lock on its object, which ends with its process. Who gets the object
// for itself alone knows that nobody uses it. That state lasts for a moment only, unless its holder
// is stopped: then nobody waits for it.
enum class Part { Alone, Shared, Stuck };

bool TakeAlone(int fd) {
    return flock(fd, LOCK_EX | LOCK_NB) == 0;
}

bool Share(int fd) {
    return flock(fd, LOCK_SH | LOCK_NB) == 0;
}

Part TakePart(SYS_ShmHandle& handle) {
    constexpr std::chrono::milliseconds patience(200);
    const int fd = handle.object.Get();
    const auto deadline = std::chrono::steady_clock::now() + patience;
    do {
        if (TakeAlone(fd))
            return Part::Alone;
        if (Share(fd) && (handle.access == SYS_SHM_ALL_USERS || TakeSecret(handle, false)))
            return Part::Shared;
        flock(fd, LOCK_UN); // the last one who had the secret is just leaving
        std::this_thread::sleep_for(std::chrono::microseconds(100));
    } while (std::chrono::steady_clock::now() < deadline);
    return Part::Stuck;
}

// Only for an object that nobody uses. One that another user has made may have to stay, empty.
void Remove(const SYS_ShmHandle& handle) {
    if (shm_unlink(handle.systemName.c_str()) != 0 && handle.access == SYS_SHM_ALL_USERS)
        (void)!ftruncate(handle.object.Get(), 0);
}

// What is mapped must have its memory, or the process ends when there is none left. An object never
// gets shorter that way.
bool Reserve(const SYS_ShmHandle& handle, std::size_t size) {
    const auto end = static_cast<off_t>(size);
    const off_t start = handle.access == SYS_SHM_PRIVATE ? 0 : end - 1;
    int error = EINTR; // the program's signals may come often
    for (int attempt = 0; attempt < 100 && error == EINTR; ++attempt)
        error = posix_fallocate(handle.object.Get(), start, end - start);
    return error == 0;
}

bool Initialise(SYS_ShmHandle& handle, std::size_t size) {
    Header header{{}, 1};
    return Reserve(handle, size) && SYS_RAND(header.random, sizeof header.random) == 0 &&
           (handle.access == SYS_SHM_ALL_USERS || TakeSecret(handle, true)) &&
           pwrite(handle.object.Get(), &header, sizeof header, 0) == sizeof header;
}

struct Wish {
    std::size_t size; // at least; 0 for whatever is there
    bool mayMake;
};

enum class Attempt {
    Done,
    Missing, // or the system refuses
    Taken,   // by a stranger
    Again,
};

// For an object that nobody else uses: it is new, or its last user was killed.
Attempt Make(SYS_ShmHandle& handle, const struct stat& status, const Wish& wish) {
    if (status.st_size != 0 || !wish.mayMake) {
        Remove(handle);
        return wish.mayMake ? Attempt::Again : Attempt::Missing;
    }
    if (Initialise(handle, wish.size) && Share(handle.object.Get()))
        return Attempt::Done;
    Remove(handle);
    return Attempt::Missing;
}

// Somebody may have removed the object until the handle had its part in it.
Attempt Map(SYS_ShmHandle& handle, const Wish& wish) {
    struct stat status {};
    if (fstat(handle.object.Get(), &status) != 0 || status.st_size > INT_MAX)
        return Attempt::Missing;
    std::size_t size = static_cast<std::size_t>(status.st_size);
    if (status.st_nlink == 0 || (size == 0 && handle.access == SYS_SHM_PRIVATE))
        return Attempt::Again;
    if (size < kDataOffset && wish.size == 0)
        return Attempt::Missing;
    const std::size_t needed = std::max(wish.size, kDataOffset);
    if (size < needed && !Reserve(handle, size = needed))
        return Attempt::Missing;
    handle.length = size - kDataOffset;
    if (handle.access == SYS_SHM_ALL_USERS)
        return Attempt::Done;
    // A mapping keeps the locks of the descriptor that it was made with, in forked children, too.
    const Descriptor unlocked = Open(handle.systemName);
    if (!handle.object.HasObjectOf(unlocked))
        return Attempt::Again;
    handle.mapping = Mapping(unlocked.Get(), size);
    return handle.mapping ? Attempt::Done : Attempt::Missing;
}

Attempt Attach(SYS_ShmHandle& handle, const Wish& wish) {
    const int fd = handle.object.Get();
    struct stat status {};
    if (fstat(fd, &status) != 0 || !IsTrusted(status, handle.access))
        return Attempt::Taken;
    const Part part = TakePart(handle);
    if (fstat(fd, &status) != 0 || status.st_nlink == 0)
        return Attempt::Again;
    if (part == Part::Alone) {
        const Attempt made = Make(handle, status, wish);
        if (made != Attempt::Done)
            return made;
    }
    // What another user's stopped process keeps to itself can't be removed. It is used without a
    // part in it.
    if (part == Part::Stuck && shm_unlink(handle.systemName.c_str()) == 0)
        return Attempt::Again;
    return Map(handle, wish);
}

// Another user who is just making an object for all opens it to them in a second step.
bool IsInTheMaking(const std::string& systemName) {
    struct stat status {};
    return stat(("/dev/shm" + systemName).c_str(), &status) != 0 ||
           std::time(nullptr) <= status.st_ctime + 1;
}

// All other errors tell that something stands there which no process of the user can open: a file,
// a folder or a link of a stranger.
bool IsRefusal(int error) {
    static constexpr int refusals[] = {ENOENT, EMFILE, ENFILE, ENOMEM, ENOSPC};
    return std::find(std::begin(refusals), std::end(refusals), error) != std::end(refusals);
}

// The object may come or go between looking it up and taking part in it.
Attempt Attach(SYS_ShmHandle& handle, const std::string& systemName, const Wish& wish) {
    handle.systemName = systemName;
    for (int attempt = 0; attempt < 1000; ++attempt) {
        handle.object = wish.mayMake ? OpenOrCreate(systemName, handle.access) : Open(systemName);
        const int error = errno;
        if (handle.object.Get() != -1) {
            const Attempt result = Attach(handle, wish);
            if (result != Attempt::Again)
                return result;
        } else if (error == EACCES && handle.access == SYS_SHM_ALL_USERS && wish.mayMake &&
                   attempt < 100 && IsInTheMaking(systemName)) {
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        } else if (error != EEXIST) {
            return IsRefusal(error) ? Attempt::Missing : Attempt::Taken;
        }
    }
    return Attempt::Missing;
}

// False when others use it, too.
bool RemoveIfLast(const SYS_ShmHandle& handle) {
    struct stat status {};
    const Descriptor& object = handle.object;
    if (!object.IsOwn() || !object.GetStatus(status) || !TakeAlone(object.Get()) ||
        !object.GetStatus(status) || status.st_nlink == 0)
        return false;
    Remove(handle);
    return true;
}

// What the user's processes share already, under whichever name.
Attempt Join(SYS_ShmHandle& handle, const std::string& systemName, std::size_t size) {
    if (Attach(handle, systemName, {size, false}) == Attempt::Done)
        return Attempt::Done;
    for (const std::string& name : FindFurtherNames(systemName)) {
        if (Attach(handle, name, {size, false}) == Attempt::Done)
            return Attempt::Done;
    }
    return Attempt::Missing;
}

Attempt AttachPrivate(SYS_ShmHandle& handle, const std::string& systemName, std::size_t size) {
    for (int attempt = 0; attempt < 10; ++attempt) {
        if (Attach(handle, systemName, {size, false}) == Attempt::Done)
            return Attempt::Done;
        SYS_ShmHandle own;
        if (FindFurtherNames(systemName).empty()) {
            const Attempt made =
                size != 0 ? Attach(handle, systemName, {size, true}) : Attempt::Missing;
            if (made != Attempt::Taken)
                return made;
            Attach(own, NewFurtherName(systemName), {size, true});
        }
        // Others may be just as far. In a moment all see the same objects, and join the oldest.
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        const Attempt joined = Join(handle, systemName, size);
        RemoveIfLast(own);
        if (joined == Attempt::Done)
            return Attempt::Done;
    }
    return Attempt::Missing;
}

// With a size the object is made when there is none.
SYS_ShmHandle* AttachByName(const char* name, SYS_ShmAccess access, std::size_t size) try {
    if (g_hasEnded)
        return nullptr;
    auto handle = std::make_unique<SYS_ShmHandle>();
    handle->access = access;
    const std::string systemName = SystemName(name, access);
    const Attempt result = access == SYS_SHM_PRIVATE
                               ? AttachPrivate(*handle, systemName, size)
                               : Attach(*handle, systemName, {size, size != 0});
    return result == Attempt::Done ? handle.release() : nullptr;
} catch (const std::exception&) {
    return nullptr;
}

// For programs that end without giving their handles back. Their threads may run on for a moment,
// so the data stay as they are.
__attribute__((destructor)) void RemoveTheRest() {
    // The program may end out of a signal handler that has interrupted whoever holds the lock.
    std::unique_lock<std::mutex> hold(g_handlesMutex, std::try_to_lock);
    for (int attempt = 0; !hold && attempt < 100; ++attempt) {
        std::this_thread::sleep_for(std::chrono::microseconds(100));
        (void)!hold.try_lock();
    }
    g_hasEnded = true;
    for (const SYS_ShmHandle* handle = hold ? g_handles : nullptr; handle != nullptr;
         handle = handle->next)
        RemoveIfLast(*handle);
}

bool IsInside(const SYS_ShmHandle* handle, int offset, int length) {
    return handle != nullptr && offset >= 0 && length >= 0 &&
           static_cast<std::size_t>(offset) + static_cast<std::size_t>(length) <= handle->length;
}

struct flock Claim(int offset, int length) {
    return Lock(F_WRLCK, static_cast<off_t>(kDataOffset) + offset, length);
}

// The permutation that srand and rand would give, without touching the host program's generator.
void FillPermutation(std::uint32_t seed, SecretBytes<32>& permutation) {
    SecretBytes<128> state;
    random_data generator{};
    initstate_r(seed, reinterpret_cast<char*>(state.bytes), sizeof state.bytes, &generator);
    for (std::size_t i = 0; i < sizeof permutation.bytes; ++i) {
        std::int32_t number = 0;
        random_r(&generator, &number);
        const std::size_t j = static_cast<std::size_t>(number) % (i + 1);
        permutation.bytes[i] = permutation.bytes[j];
        permutation.bytes[j] = static_cast<unsigned char>(i);
    }
}

int Crypt(const SYS_ShmHandle* handle, void* buffer, int length, int encrypt) try {
    if (handle == nullptr || !handle->mapping || !handle->object.IsOwn() || buffer == nullptr ||
        length < 0 || length % 16 != 0)
        return -1;
    const std::string input =
        std::string(reinterpret_cast<const char*>(g_pbDerivator), sizeof g_pbDerivator) +
        handle->systemName;
    SecretBytes<32> digest;
    SYS_SHA256(input.data(), input.size(), digest.bytes);

    std::uint32_t seed = 0;
    std::memcpy(&seed, digest.bytes, sizeof seed);
    SecretBytes<32> permutation;
    FillPermutation(seed, permutation);

    const unsigned char* random =
        handle->mapping.GetHeader()->random + (digest.bytes[15] % 2 != 0 ? 0 : 32);
    SecretBytes<32> key;
    for (std::size_t i = 0; i < sizeof key.bytes; ++i)
        key.bytes[i] = random[permutation.bytes[i]] ^ handle->secret.bytes[i];
    SecretBytes<16> iv;
    for (std::size_t i = 0; i < sizeof iv.bytes; ++i)
        iv.bytes[i] = digest.bytes[i] ^ g_pbIV[i];

    auto* bytes = static_cast<unsigned char*>(buffer);
    return SYS_AES_cbc(bytes, static_cast<std::size_t>(length), bytes, iv.bytes, key.bytes,
                       sizeof key.bytes, encrypt);
} catch (const std::exception&) {
    return -1;
}

} // namespace

SYS_ShmHandle::SYS_ShmHandle() {
    const std::lock_guard<std::mutex> hold(g_handlesMutex);
    next = std::exchange(g_handles, this);
}

SYS_ShmHandle::~SYS_ShmHandle() {
    const std::lock_guard<std::mutex> hold(g_handlesMutex);
    SYS_ShmHandle** link = &g_handles;
    while (*link != this)
        link = &(*link)->next;
    *link = next;
}

SYS_ShmHandle* SYS_shm_create(const char* name, int length, SYS_ShmAccess access) {
    if (name == nullptr || length < 0 || length > INT_MAX - static_cast<int>(kDataOffset))
        return nullptr;
    return AttachByName(name, access, kDataOffset + static_cast<std::size_t>(length));
}

SYS_ShmHandle* SYS_shm_get(const char* name, SYS_ShmAccess access) {
    return name == nullptr ? nullptr : AttachByName(name, access, 0);
}

int SYS_shm_exist(const char* name, SYS_ShmAccess access) {
    SYS_ShmHandle* const handle = SYS_shm_get(name, access);
    return handle != nullptr && SYS_shm_delete(handle) == 0 ? 1 : 0;
}

int SYS_shm_is_current(const SYS_ShmHandle* handle) {
    struct stat status {};
    return handle != nullptr && handle->object.IsOwn() && handle->object.GetStatus(status) &&
                   status.st_nlink != 0 &&
                   static_cast<std::size_t>(status.st_size) >= kDataOffset + handle->length
               ? 1
               : 0;
}

void* SYS_shm_open(SYS_ShmHandle* handle) {
    return handle != nullptr && handle->mapping ? handle->mapping.Data() : nullptr;
}

int SYS_shm_length(const SYS_ShmHandle* handle) {
    return handle != nullptr ? static_cast<int>(handle->length) : 0;
}

int SYS_shm_read(const SYS_ShmHandle* handle, int offset, void* buffer, int length) {
    return IsInside(handle, offset, length) &&
                   pread(handle->object.Get(), buffer, static_cast<std::size_t>(length),
                         static_cast<off_t>(kDataOffset) + offset) == length
               ? 0
               : -1;
}

int SYS_shm_write(const SYS_ShmHandle* handle, int offset, const void* data, int length) {
    return IsInside(handle, offset, length) &&
                   pwrite(handle->object.Get(), data, static_cast<std::size_t>(length),
                          static_cast<off_t>(kDataOffset) + offset) == length
               ? 0
               : -1;
}

int SYS_shm_claim(const SYS_ShmHandle* handle, int offset, int length) {
    if (!IsInside(handle, offset, length))
        return -1;
    struct flock part = Claim(offset, length);
    return fcntl(handle->object.Get(), F_OFD_SETLK, &part) == 0 ? 0 : -1;
}

int SYS_shm_is_claimed(const SYS_ShmHandle* handle, int offset, int length) {
    return SYS_shm_find_claim(handle, offset, length) != -1 ? 1 : 0;
}

int SYS_shm_find_claim(const SYS_ShmHandle* handle, int offset, int length) {
    if (!IsInside(handle, offset, length) || length == 0) // which would be all that follows
        return -1;
    struct flock part = Claim(offset, length);
    if (fcntl(handle->object.Get(), F_OFD_GETLK, &part) != 0 || part.l_type == F_UNLCK)
        return -1;
    // It may begin before the part.
    return static_cast<int>(
        std::max(part.l_start - static_cast<off_t>(kDataOffset), static_cast<off_t>(offset)));
}

int SYS_is_shm_valid(const SYS_ShmHandle* handle) {
    return handle != nullptr ? 1 : 0;
}

int SYS_shm_delete(SYS_ShmHandle* handle) {
    const std::unique_ptr<SYS_ShmHandle> owned(handle);
    if (handle == nullptr)
        return -1;
    if (RemoveIfLast(*handle) && handle->mapping)
        explicit_bzero(handle->mapping.Data(), handle->length);
    return handle->object.Close() ? 0 : -1;
}

int SYS_shm_encrypt(const SYS_ShmHandle* handle, void* buffer, int length) {
    return Crypt(handle, buffer, length, 1);
}

int SYS_shm_decrypt(const SYS_ShmHandle* handle, void* buffer, int length) {
    return Crypt(handle, buffer, length, 0);
}
