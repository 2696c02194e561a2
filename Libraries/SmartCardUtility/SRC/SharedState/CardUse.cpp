#include "SmartCardUtility/SRC/SharedState/CardUse.h"

#include "CoreLib/CardFrameworkException.h"
#include "CryptoTools/crypto_openssl.h"
#include "Platform/shared_memory.h"

#include <unistd.h>

#include <utility>

namespace SCU {

namespace {

// What all users of the machine share about a reader.
struct LastUse {
    std::uint64_t number; // 0 before the first use
    std::uint32_t user;
    std::uint32_t reserved;
};

std::uint64_t NewNumber() {
    std::uint64_t number = 0;
    while (number == 0)
        VC::Require(SYS_RAND(reinterpret_cast<unsigned char*>(&number), sizeof number) == 0);
    return number;
}

} // namespace

void CardUse::Detach::operator()(SYS_ShmHandle* handle) const {
    SYS_shm_delete(handle);
}

CardUse::CardUse(std::string reader) : CardUse(std::move(reader), geteuid()) {}

CardUse::CardUse(std::string reader, std::uint32_t user)
    : m_name("Shm_PTX50_SCU_Use_" + std::move(reader)), m_user(user) {}

CardUse::~CardUse() = default;

std::uint64_t CardUse::Look() const {
    return SYS_shm_is_current(m_handle.get()) != 0 ? OwnNumber() : 0;
}

std::uint64_t CardUse::OwnNumber() const {
    LastUse last{};
    const bool isRead = SYS_shm_read(m_handle.get(), 0, &last, sizeof last) == 0;
    return isRead && last.user == m_user ? last.number : 0;
}

// The numbers are random, so that one from before the memory was lost doesn't come again. When it
// can't be had, every use counts as another one.
std::uint64_t CardUse::Take() {
    if (SYS_shm_is_current(m_handle.get()) == 0)
        m_handle.reset(SYS_shm_create(m_name.c_str(), sizeof(LastUse), SYS_SHM_ALL_USERS));
    if (const std::uint64_t number = OwnNumber(); number != 0)
        return number;
    const LastUse last{NewNumber(), m_user, 0};
    SYS_shm_write(m_handle.get(), 0, &last, sizeof last);
    return last.number;
}

} // namespace SCU
