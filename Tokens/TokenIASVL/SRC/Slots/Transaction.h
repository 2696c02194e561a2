// Keeps other programs away from a slot's card, and brings the slot up to date with what they did
// to it before.
#pragma once

#include "IAS/SRC/Commands/Transaction.h"
#include "TokenIASVL/SRC/Slots/Slot.h"

#include <memory>

namespace TokenIAS {

// The caller holds the slot's lock for the lifetime of the object. Those of one slot may lie within
// each other. The constructor throws CKR_DEVICE_REMOVED for a slot without a usable card.
class CTransaction {
public:
    explicit CTransaction(CSlot& slot);
    // For work that mostly looks at what is known: see IAS::CTransaction.
    CTransaction(CSlot& slot, IAS::CTransaction::Look look);
    ~CTransaction();
    CTransaction(const CTransaction&) = delete;
    CTransaction& operator=(const CTransaction&) = delete;

private:
    CSlot& m_slot;
    const std::shared_ptr<IAS::ICard> m_card;
    const IAS::CTransaction m_transaction;
};

} // namespace TokenIAS
