#include "SmartCardUtility/SRC/SharedState/CardUse.h"

#include "CoreLib/CardFrameworkException.h"
#include "CryptoTools/crypto_openssl.h"
#include "Platform/shared_memory.h"

#include <unistd.h>

#include <utility>

namespace SCU {

// What all users of the machine share about a reader.
struct CardUse::LastUse {
    std::uint64_t number; // 0 before the first use
    std::uint32_t user;
    std::uint32_t change; // processes of earlier versions set it to 0

    std::uint64_t NumberFor(std::uint32_t who) const { return user == who ? number : 0; }
};

namespace {

template <typename Number>
Number NewNumber() {
    Number number = 0;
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

CardUse::LastUse CardUse::Read() const {
    LastUse last{};
    return SYS_shm_read(m_handle.get(), 0, &last, sizeof last) == 0 ? last : LastUse{};
}

std::uint64_t CardUse::Look() const {
    return SYS_shm_is_current(m_handle.get()) != 0 ? Read().NumberFor(m_user) : 0;
}

// The numbers are random, so that one from before the memory was lost doesn't come again. When it
// can't be had, every use counts as another one.
std::uint64_t CardUse::Take() {
    if (SYS_shm_is_current(m_handle.get()) == 0)
        m_handle.reset(SYS_shm_create(m_name.c_str(), sizeof(LastUse), SYS_SHM_ALL_USERS));
    LastUse last = Read();
    if (const std::uint64_t number = last.NumberFor(m_user); number != 0)
        return number;
    last.number = NewNumber<std::uint64_t>();
    last.user = m_user;
    SYS_shm_write(m_handle.get(), 0, &last, sizeof last);
    return last.number;
}

void CardUse::AnnounceChange() const {
    LastUse last = Read();
    last.change = NewNumber<std::uint32_t>();
    SYS_shm_write(m_handle.get(), 0, &last, sizeof last);
}

std::uint32_t CardUse::LastChange() const {
    return Read().change;
}

} // namespace SCU
