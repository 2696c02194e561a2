// The slots of the machine's readers, as cards and readers come and go.
#pragma once

#include "CardTracker/CardTracker.h"
#include "IAS/SRC/Card/VlmCardFactory.h"
#include "IAS/SRC/Objects/VlmCardObjects.h"
#include "IAS/SRC/UserAuthentication/PasswordEntry.h"
#include "TokenIASVL/SRC/Slots/Slot.h"

#include <atomic>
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
// own, which may ask the user: meanwhile the slot has no token, and other slots go on.
class SlotRegistry : private CCardTracker {
public:
    SlotRegistry() = default;
    // Ends what the threads wait for, and returns when they have ended.
    ~SlotRegistry() override;

    // Begins to watch the readers, unless it does, and returns when the cards are open that are
    // there now. Throws os_error when there is no thread to be had.
    void initialize();

    // Throws CKR_SLOT_ID_INVALID for one that isn't there, or isn't any more.
    std::shared_ptr<CSlot> getSlot(CK_SLOT_ID id) const;
    CK_SLOT_ID maxSlotID() const;

private:
    struct Entry {
        std::string reader;
        int cia;
        std::shared_ptr<CSlot> slot; // null while it isn't there
    };
    // The last card that was looked at in a reader. The service counts what happens to each.
    struct Look {
        std::optional<unsigned> event; // none when that card has gone
        unsigned removals = 0;
        std::shared_future<void> end;
    };

    void onCardInsertion(const std::string& reader, SCARD_READERSTATE state) override;
    void onCardRemoval(const std::string& reader, SCARD_READERSTATE state) override;
    void onReaderInsertion(const std::string& reader, SCARD_READERSTATE state) override;
    void onReaderRemoval(const std::string& reader) override;

    void ListReaders();
    void Add(const std::shared_ptr<CSlot>& slot);
    std::shared_ptr<CSlot> BaseSlot(const std::string& reader) const;
    // All applications of the reader, or all but the first one, lose their slots.
    std::vector<std::shared_ptr<CSlot>> Remove(const std::string& reader, int firstCia);
    unsigned Removals(const std::string& reader);
    std::shared_future<void> LookAt(const std::string& reader, unsigned event, std::launch policy);
    void Open(const std::string& reader, unsigned event);
    bool IsCurrent(const std::string& reader, unsigned event);
    void EndLooks();

    IAS::VlmCardObjects m_objects;
    IAS::PasswordEntry m_passwords;
    IAS::VlmCardFactory m_factory{IAS::VlmCardFactory::UsesTransactions, {m_objects, m_passwords}};

    std::mutex m_start; // held while the readers are listed
    bool m_isInitialized = false;
    std::atomic<bool> m_isEnding{false};

    // For what follows. Nobody waits for anything while holding it.
    mutable std::mutex m_mutex;
    std::vector<Entry> m_entries;
    std::map<std::string, Look> m_looks;
};

} // namespace TokenIAS
