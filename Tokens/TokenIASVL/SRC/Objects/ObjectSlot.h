// What the objects of a card need to know of the slot that it is in.
#pragma once

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Card/ICard.h"

#include <p11-kit/pkcs11.h>

#include <memory>

namespace TokenIAS {

class ObjectSlot {
public:
    // Throws CKR_DEVICE_REMOVED when there is none any more.
    virtual std::shared_ptr<IAS::ICard> iasCard() const = 0;
    virtual int ciaId() const = 0; // the card's application
    // CkException::asCkError, and keeps the answer for those who ask the slot.
    virtual CK_RV asCkError(const VC::CardFrameworkException& failure) const = 0;

protected:
    ~ObjectSlot() = default;
};

} // namespace TokenIAS
