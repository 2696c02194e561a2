// Tells whether somebody else has used the card in a reader: a process of another user, such as a
// login program that runs as root.
//
// The processes of one user tell each other what is selected on a card, and the keys of its secure
// channel. Another user's processes don't know that, and the card has only one selection and one
// channel. Whoever remembers such things keeps the number from here with them.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

struct SYS_ShmHandle;

namespace SCU {

// An object is used by one thread at a time. It stands for the user who made it, also when the
// process becomes another one: make it together with what is remembered.
class CardUse {
public:
    // For who tells nobody what he does with the card, so that all users must notice it.
    static constexpr std::uint32_t kStranger = UINT32_MAX;

    explicit CardUse(std::string reader);
    CardUse(std::string reader, std::uint32_t user);
    ~CardUse();
    CardUse(const CardUse&) = delete;
    CardUse& operator=(const CardUse&) = delete;

    // To be called inside of each card transaction, before anything is sent to the card. The same
    // number as the last time in any process of this user: nobody else has used the card since.
    // Another number: nothing that was remembered of the card's state holds any more. Never 0.
    // Throws VC::CardFrameworkException when the system gives no random bytes.
    std::uint64_t Take();
    // The same for who only looks, at any time: 0 when another user has used the card last.
    std::uint64_t Look() const;

    // For who has changed what is stored on the card, and couldn't note that on the card itself:
    // tells all users. To be called in the same transaction, after Take.
    void AnnounceChange() const;
    // Another number after each such change, whoever has used the card since; 0 when there was
    // none.
    std::uint32_t LastChange() const;

private:
    struct Detach {
        void operator()(SYS_ShmHandle* handle) const;
    };

    struct LastUse;
    LastUse Read() const; // zeros when it can't be read

    std::string m_name;
    std::uint32_t m_user;
    std::unique_ptr<SYS_ShmHandle, Detach> m_handle;
};

} // namespace SCU
