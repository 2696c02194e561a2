#include "Platform/shared_secret.h"

#include "CryptoTools/crypto_openssl.h"

#include <sys/ipc.h>
#include <sys/mman.h>
#include <sys/shm.h>
#include <unistd.h>

namespace VC {

struct SharedSecret::Memory {
    Mark mark;
    Bytes bytes;
};

namespace {

// Others may have got the number after its bytes had gone.
bool IsOwn(int number, std::size_t size) {
    shmid_ds status{};
    return shmctl(number, IPC_STAT, &status) == 0 && status.shm_segsz >= size &&
           status.shm_perm.cuid == geteuid();
}

} // namespace

SharedSecret::SharedSecret(int number) : m_process(getpid()) {
    void* const memory = shmat(number, nullptr, 0);
    if (memory == reinterpret_cast<void*>(-1))
        return;
    m_number = number;
    m_memory = static_cast<Memory*>(memory);
    // A child that goes on without the library would keep the bytes alive.
    madvise(m_memory, sizeof *m_memory, MADV_DONTFORK);
}

SharedSecret::~SharedSecret() {
    if (m_memory != nullptr && m_process == getpid())
        shmdt(m_memory);
}

// The system removes marked memory with its last user. Until then others can join it by its number.
SharedSecret SharedSecret::Make(const Mark& mark) {
    const int number = shmget(IPC_PRIVATE, sizeof(Memory), IPC_CREAT | 0600);
    SharedSecret secret(number);
    if (number != -1)
        shmctl(number, IPC_RMID, nullptr);
    if (secret.m_memory == nullptr)
        return secret;
    secret.m_memory->mark = mark;
    Bytes& bytes = secret.m_memory->bytes;
    return SYS_RAND(bytes.data(), bytes.size()) == 0 ? std::move(secret) : SharedSecret();
}

SharedSecret SharedSecret::Join(int number, const Mark& mark) {
    SharedSecret secret(IsOwn(number, sizeof(Memory)) ? number : -1);
    return secret.m_memory != nullptr && secret.m_memory->mark == mark ? std::move(secret)
                                                                       : SharedSecret();
}

const SharedSecret::Bytes* SharedSecret::Get() const {
    return m_memory != nullptr && m_process == getpid() ? &m_memory->bytes : nullptr;
}

} // namespace VC
