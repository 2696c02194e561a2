#include "Platform/shared_memory.h"

#include "CryptoTools/SecretBytes.h"
#include "CryptoTools/crypto_openssl.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <chrono>
#include <climits>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <thread>
#include <utility>

namespace {

using crypto::SecretBytes;

// What stands in front of the data in every object.
struct Header {
    unsigned char random[64];
    std::uint32_t references;
};
constexpr std::size_t kDataOffset = 68;
static_assert(sizeof(Header) == kDataOffset);

// Equal in all libraries and programs, or they couldn't read each other's data.
constexpr unsigned char g_pbDerivator[16] = {0x5d, 0x1f, 0xa8, 0x93, 0x36, 0xc4, 0x0b, 0x72,
                                             0xe9, 0x48, 0x81, 0x2e, 0xbf, 0x67, 0xd0, 0x14};
constexpr unsigned char g_pbIV[16] = {0xc2, 0x79, 0x0e, 0xb5, 0x63, 0x9a, 0xf1, 0x28,
                                      0x4d, 0xd6, 0x37, 0x8c, 0x05, 0xea, 0x50, 0xbb};

class Descriptor {
public:
    explicit Descriptor(int fd = -1) : m_fd(fd) {}
    ~Descriptor() { Close(); }
    Descriptor(Descriptor&& other) noexcept : m_fd(std::exchange(other.m_fd, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        std::swap(m_fd, other.m_fd);
        return *this;
    }
    int Get() const { return m_fd; }
    bool Close() { return m_fd == -1 || close(std::exchange(m_fd, -1)) == 0; }

private:
    int m_fd;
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
    Header* GetHeader() const { return static_cast<Header*>(m_start); }
    unsigned char* Data() const { return static_cast<unsigned char*>(m_start) + kDataOffset; }
    std::size_t DataLength() const { return m_size - kDataOffset; }

private:
    void* m_start = nullptr;
    std::size_t m_size = 0;
};

// Keeps attaching, creating and removing one object apart. Unlike a semaphore it ends with its
// holder and needs no name of its own. The wait is bounded, as any user can lock what all users
// share.
class ObjectLock {
public:
    explicit ObjectLock(int fd) : m_fd(fd) {
        const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(5);
        while (!(m_locked = flock(fd, LOCK_EX | LOCK_NB) == 0)) {
            if ((errno != EWOULDBLOCK && errno != EINTR) ||
                std::chrono::steady_clock::now() > deadline)
                return;
            std::this_thread::sleep_for(std::chrono::microseconds(200));
        }
    }
    ~ObjectLock() {
        if (m_locked)
            flock(m_fd, LOCK_UN);
    }
    ObjectLock(const ObjectLock&) = delete;
    ObjectLock& operator=(const ObjectLock&) = delete;
    explicit operator bool() const { return m_locked; }

private:
    int m_fd;
    bool m_locked = false;
};

std::string SystemName(const char* name, SYS_ShmAccess access) {
    std::string text = name;
    if (access == SYS_SHM_PRIVATE)
        text += '\0' + std::to_string(geteuid());
    std::array<unsigned char, 20> digest{};
    SYS_SHA1(text.data(), text.size(), digest.data());
    static const char digits[] = "0123456789ABCDEF";
    std::string systemName = "/";
    for (std::size_t i = 0; i < 14; ++i) {
        systemName += digits[digest[i] >> 4];
        systemName += digits[digest[i] & 15];
    }
    return systemName;
}

mode_t ModeOf(SYS_ShmAccess access) {
    return access == SYS_SHM_PRIVATE ? 0600 : 0666;
}

Descriptor Open(const std::string& systemName) {
    return Descriptor(shm_open(systemName.c_str(), O_RDWR, 0));
}

// Looks before it creates: the system may refuse to create what another user has already made.
Descriptor OpenOrCreate(const std::string& systemName, SYS_ShmAccess access) {
    Descriptor object = Open(systemName);
    if (object.Get() != -1 || errno != ENOENT)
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

std::uint32_t References(const Mapping& mapping) {
    return __atomic_load_n(&mapping.GetHeader()->references, __ATOMIC_ACQUIRE);
}

// An object that nobody uses is as good as none: its creator died, or a user who may not remove it
// was the last one to leave.
bool IsAlive(int fd) {
    std::uint32_t references = 0;
    return pread(fd, &references, sizeof references, offsetof(Header, references)) ==
               sizeof references &&
           references != 0;
}

// An object never gets shorter: that would kill the processes that have it mapped.
bool Reserve(int fd, struct stat& status, std::size_t size) {
    if (static_cast<std::size_t>(status.st_size) >= size)
        return true;
    return posix_fallocate(fd, 0, static_cast<off_t>(size)) == 0 && fstat(fd, &status) == 0;
}

bool Initialise(const Mapping& mapping) {
    std::memset(mapping.Data(), 0, mapping.DataLength());
    return SYS_RAND(mapping.GetHeader()->random, sizeof(Header::random)) == 0;
}

} // namespace

struct SYS_ShmHandle {
    std::string systemName;
    Descriptor object;
    Mapping mapping;
    pid_t owner = getpid(); // a forked process inherits the handle without being counted
};

namespace {

enum class Attempt { Done, Refused, Removed };

Attempt Attach(SYS_ShmHandle& handle, SYS_ShmAccess access, std::size_t sizeToCreate) {
    const bool mayCreate = sizeToCreate != 0;
    const int fd = handle.object.Get();
    const ObjectLock lock(fd);
    struct stat status {};
    if (!lock || fstat(fd, &status) != 0 || !IsTrusted(status, access))
        return Attempt::Refused;
    if (status.st_nlink == 0)
        return Attempt::Removed;
    if (!mayCreate && !IsAlive(fd))
        return Attempt::Refused;
    if (!Reserve(fd, status, sizeToCreate) || status.st_size > INT_MAX)
        return Attempt::Refused;
    Mapping mapping(fd, static_cast<std::size_t>(status.st_size));
    if (!mapping || (References(mapping) == 0 && !Initialise(mapping)))
        return Attempt::Refused;
    __atomic_add_fetch(&mapping.GetHeader()->references, 1, __ATOMIC_ACQ_REL);
    handle.mapping = std::move(mapping);
    return Attempt::Done;
}

SYS_ShmHandle* AttachByName(const char* name, SYS_ShmAccess access, std::size_t sizeToCreate) try {
    auto handle = std::make_unique<SYS_ShmHandle>();
    handle->systemName = SystemName(name, access);
    // The object may come or go between looking it up and locking it.
    for (int attempt = 0; attempt < 100; ++attempt) {
        handle->object =
            sizeToCreate != 0 ? OpenOrCreate(handle->systemName, access) : Open(handle->systemName);
        if (handle->object.Get() == -1) {
            if (errno == EEXIST)
                continue;
            return nullptr;
        }
        const Attempt result = Attach(*handle, access, sizeToCreate);
        if (result == Attempt::Done)
            return handle.release();
        if (result == Attempt::Refused)
            return nullptr;
    }
    return nullptr;
} catch (const std::exception&) {
    return nullptr;
}

// Counts the handle out. The last one removes the object while nobody can attach to it.
bool Detach(const SYS_ShmHandle& handle) {
    if (handle.owner != getpid())
        return true;
    const ObjectLock lock(handle.object.Get());
    std::uint32_t* references = &handle.mapping.GetHeader()->references;
    std::uint32_t before = __atomic_load_n(references, __ATOMIC_ACQUIRE);
    struct stat status {};
    bool removed = true;
    if (lock && before <= 1 && fstat(handle.object.Get(), &status) == 0 && status.st_nlink != 0)
        removed = shm_unlink(handle.systemName.c_str()) == 0 || errno == EACCES || errno == EPERM;
    while (before != 0 && !__atomic_compare_exchange_n(references, &before, before - 1, false,
                                                       __ATOMIC_ACQ_REL, __ATOMIC_ACQUIRE)) {
    }
    return lock && removed;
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
    if (!SYS_is_shm_valid(handle) || buffer == nullptr || length < 0 || length % 16 != 0)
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
        key.bytes[i] = random[permutation.bytes[i]];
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

SYS_ShmHandle* SYS_shm_create(const char* name, int length, SYS_ShmAccess access) {
    if (name == nullptr || length < 0 || length > INT_MAX - static_cast<int>(kDataOffset))
        return nullptr;
    return AttachByName(name, access, kDataOffset + static_cast<std::size_t>(length));
}

SYS_ShmHandle* SYS_shm_get(const char* name, SYS_ShmAccess access) {
    return name == nullptr ? nullptr : AttachByName(name, access, 0);
}

int SYS_shm_exist(const char* name, SYS_ShmAccess access) {
    return SYS_shm_read(name, nullptr, 0, access) == 0;
}

int SYS_shm_read(const char* name, void* buffer, int length, SYS_ShmAccess access) try {
    if (name == nullptr || length < 0)
        return -1;
    const Descriptor object = Open(SystemName(name, access));
    struct stat status {};
    if (object.Get() == -1 || fstat(object.Get(), &status) != 0 || !IsTrusted(status, access) ||
        !IsAlive(object.Get()))
        return -1;
    return static_cast<int>(
        pread(object.Get(), buffer, static_cast<std::size_t>(length), kDataOffset));
} catch (const std::exception&) {
    return -1;
}

void* SYS_shm_open(SYS_ShmHandle* handle) {
    return SYS_is_shm_valid(handle) ? handle->mapping.Data() : nullptr;
}

int SYS_shm_length(const SYS_ShmHandle* handle) {
    return SYS_is_shm_valid(handle) ? static_cast<int>(handle->mapping.DataLength()) : 0;
}

int SYS_is_shm_valid(const SYS_ShmHandle* handle) {
    return handle != nullptr && handle->mapping;
}

int SYS_shm_close(void*) {
    return 0;
}

int SYS_shm_delete(SYS_ShmHandle* handle) {
    const std::unique_ptr<SYS_ShmHandle> owned(handle);
    if (!SYS_is_shm_valid(handle))
        return -1;
    const bool detached = Detach(*handle);
    return handle->object.Close() && detached ? 0 : -1;
}

int SYS_shm_encrypt(const SYS_ShmHandle* handle, void* buffer, int length) {
    return Crypt(handle, buffer, length, 1);
}

int SYS_shm_decrypt(const SYS_ShmHandle* handle, void* buffer, int length) {
    return Crypt(handle, buffer, length, 0);
}

char* SYS_shm_unique_name(const char* name) {
    return name == nullptr ? nullptr : strdup(name);
}

int SYS_shm_reset_env(void) {
    return 0;
}
