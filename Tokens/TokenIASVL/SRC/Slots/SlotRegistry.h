// The slots of the machine's readers, as cards and readers come and go.
#pragma once

#include "CardTracker/CardTracker.h"
#include "IAS/SRC/Card/VlmCardFactory.h"
#include "IAS/SRC/Objects/VlmCardObjects.h"
#include "IAS/SRC/UserAuthentication/PasswordEntry.h"
#include "TokenIASVL/SRC/Slots/Slot.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <future>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace TokenIAS {

// A slot keeps its number, which counts from 1, for as long as the object lives: a reader that is
// plugged in again gets the one that it had, and so does an application that the next card has,
// too.
//
// Any thread may call it, holding no slot's lock. Cards are opened on threads of the registry's
// own, which may ask the user, or wait for a program that keeps all others from the card: meanwhile
// the slot has no token, and other slots go on.
class SlotRegistry : private CCardTracker {
public:
    SlotRegistry() = default;
    // Returns when the threads have ended.
    ~SlotRegistry() override;

    // Ends what the threads wait for, and gives up all cards. False when a thread doesn't end soon:
    // then the object has to stay for it.
    bool end();

    // Begins to watch the readers, unless it does, and returns when the cards are open that are
    // there now, but for those that other programs have for themselves. It waits for the user only
    // when there is no token without him: programs that list the tokens once would never see his.
    // Throws os_error when there is no thread to be had.
    void initialize();
    // Whether another program uses a card that was there at the start, and may be through with it
    // in a moment. Not for long: then it counts as one that isn't there yet. Waits for the user, as
    // `initialize` does, when he is asked for that card's password by now.
    bool isCardExpected();

    // Throws CKR_SLOT_ID_INVALID for one that isn't there, or isn't any more.
    std::shared_ptr<CSlot> getSlot(CK_SLOT_ID id) const;
    CK_SLOT_ID maxSlotID() const;

private:
    struct Entry {
        std::string reader;
        int cia;
        std::shared_ptr<CSlot> slot; // null while it isn't there
    };
    enum class Stage { NoToken, Opening, AskingUser, Busy, KeptByOthers, Open };
    // The last card that was looked at in a reader. The service counts what happens to each.
    struct Insertion {
        std::optional<unsigned> event; // none when that card has gone
        unsigned removals = 0;
        Stage stage = Stage::NoToken;
        std::shared_future<void> end;
    };
    // Lets others know that the user is asked.
    class Passwords : public IAS::PasswordEntry {
    public:
        explicit Passwords(SlotRegistry& registry) : m_registry(registry) {}
        void takeTurn(IAS::IPasswordVerifier& verifier, const Use& use) override;

    private:
        SlotRegistry& m_registry;
    };

    void onCardInsertion(const std::string& reader, SCARD_READERSTATE state) override;
    void onCardRemoval(const std::string& reader, SCARD_READERSTATE state) override;
    void onReaderInsertion(const std::string& reader, SCARD_READERSTATE state) override;
    void onReaderRemoval(const std::string& reader) override;

    void Take(const CReaderList& readers);
    void Add(const std::shared_ptr<CSlot>& slot);
    std::shared_ptr<CSlot> BaseSlot(const std::string& reader) const;
    // All applications of the reader, or all but the first one, lose their slots.
    std::vector<std::shared_ptr<CSlot>> Remove(const std::string& reader, int firstCia);
    // Nothing when another number of cards was removed than that.
    void LookAt(const std::string& reader, unsigned event, std::optional<unsigned> removals = {});
    void Look(const std::string& reader, unsigned event) noexcept;
    bool TakeIn(const std::string& reader, unsigned event); // false for a card that isn't ours
    std::shared_ptr<InsertedCard> Open(CSlot& slot, unsigned event);
    bool IsCurrentLocked(const std::string& reader, unsigned event);
    bool IsCurrent(const std::string& reader, unsigned event);
    void Replace(const std::string& reader, Stage before, Stage stage);
    void AwaitFirstLook(const std::string& reader);
    bool AwaitToken(); // whether another program still uses a card
    bool IsStarting() const;
    bool EndLooks();

    IAS::VlmCardObjects m_objects;
    Passwords m_passwords{*this};
    IAS::VlmCardFactory m_factory{IAS::VlmCardFactory::UsesTransactions, {m_objects, m_passwords}};

    std::mutex m_start; // held while the readers are listed
    bool m_isInitialized = false;
    std::atomic<std::chrono::steady_clock::time_point> m_listTime{};

    // For what follows. Nobody waits for anything else while holding it.
    mutable std::mutex m_mutex;
    std::condition_variable m_changed; // the looks, or the next member
    bool m_isEnding = false;
    std::vector<Entry> m_entries;
    std::map<std::string, Insertion> m_insertions;
};

} // namespace TokenIAS
