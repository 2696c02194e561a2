// Ties an object to its record in one of the card's lists, and keeps the changes that are staged.
#pragma once

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Card/VlmCard.h"

#include <memory>

namespace IAS {

// Kind is a type of records that has objects; see ObjectLists.h. Used within card transactions, for
// a card that outlives it.
//
// References to records hold until the next call that may ask the user or write to the card. Those
// who need one for longer take a copy.
template <typename Kind>
class StoredRecord {
public:
    using Object = typename ObjectOf<Kind>::Type;

    // Of an object that isn't on the card yet, and of one that is.
    StoredRecord(VlmCard& card, int cia) : m_card(card), m_cia(cia) {}
    StoredRecord(VlmCard& card, const ObjectHandle& handle)
        : m_card(card), m_cia(handle.cia), m_handle(handle) {}

    VlmCard& card() const { return m_card; }
    int cia() const { return m_cia; }
    const ObjectHandle& handle() const { return m_handle; }
    bool IsOnCard() const { return m_handle != ObjectHandle::none; }
    // What paths in the record are relative to.
    CCiaPath Folder() const { return m_card.cioFilePath(m_cia, m_handle.file).parent(); }

    // The card's record. Throws "A required object was not found on the card." when it has gone,
    // and the given text for a record of another type.
    const Kind& Current() const;
    template <typename Type>
    const Type& CurrentAs(const char* otherwise = VC::ExcFormatNotSupported) const {
        const auto* const record = dynamic_cast<const Type*>(&Current());
        VC::Require(record != nullptr, otherwise);
        return *record;
    }

    // The staged record. All but Stage and Drop throw "Attempt to update Read-Only attribute." when
    // there is none.
    void Stage(std::unique_ptr<Kind> record) { m_staged = std::move(record); }
    void Drop() { m_staged.reset(); }
    Kind& Staged() const;
    std::unique_ptr<Kind> TakeStaged();

    // The directory file for a new record of those classes, and whether a new or changed one fits:
    // see VlmCard. Nothing is written.
    int FileForNew(ProtectionClass read, ProtectionClass update) const;
    void CheckNew(int file, const Kind& record) const;
    void CheckChanged(const Kind& record) const;

    // Before a file is made that a record is to name, so that nobody is asked until it does: what
    // changing that list takes is established then.
    void Prepare(int file, const Kind& record) const;

    // Write a record that was checked to fit, and keep the card object's lists. Create and Delete
    // take the object that stands for the record.
    void Create(int file, const Kind& record, const std::shared_ptr<Object>& object);
    void Update(const Kind& record) const;
    void Delete(const std::shared_ptr<Object>& object) const;

private:
    template <typename Change>
    void ChangeList(AccessClass access, const Change& change) const noexcept;

    VlmCard& m_card;
    int m_cia;
    ObjectHandle m_handle;
    std::unique_ptr<Kind> m_staged;
};

// The flags of a new record that these classes may read and change.
int FlagsFor(ProtectionClass read, ProtectionClass update);

} // namespace IAS
