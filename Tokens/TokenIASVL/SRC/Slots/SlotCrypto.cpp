// The operation that a slot is prepared for, and what its card can do at all.
#include "TokenIASVL/SRC/Objects/Mechanisms.h"
#include "TokenIASVL/SRC/Slots/SlotPrivate.h"

#include <algorithm>

namespace TokenIAS {

CCryptoOperation& CSlot::cryptoInit(CK_FLAGS type, const CK_MECHANISM* mechanism,
                                    CK_OBJECT_HANDLE key) {
    // Stands before the check, so that a call with a null mechanism also leaves no older operation
    // for cryptoOper to return.
    cryptoFinal();
    Check(mechanism != nullptr, CKR_ARGUMENTS_BAD);
    // A handle of some other object, such as a certificate, gets the same error as one that isn't
    // there. The error is chosen by whoever calls findKey.
    const auto findKey = [this, key](CK_RV missing) -> CPrivateKey& {
        auto* const found = dynamic_cast<CPrivateKey*>(&getObject(key, missing));
        Check(found != nullptr, missing);
        return *found;
    };
    return Private::Run(*this, [&]() -> CCryptoOperation& {
        // If the constructor throws, nothing is assigned, and the slot stays without an operation.
        m_private->cryptoOperation = std::make_unique<CCryptoOperation>(type, *mechanism, findKey);
        return *m_private->cryptoOperation;
    });
}

CCryptoOperation& CSlot::cryptoOper(CK_FLAGS type) const {
    CCryptoOperation* const operation = m_private->cryptoOperation.get();
    Check(operation != nullptr && operation->type() == type, CKR_OPERATION_NOT_INITIALIZED);
    return *operation;
}

void CSlot::cryptoFinal() {
    m_private->cryptoOperation.reset();
}

void CSlot::mechanismList(CK_MECHANISM_TYPE* list, CK_ULONG* count) const {
    Private::Run(*this, [&] {
        // Names a mechanism once, though several operations of the card may belong to it.
        std::set<CK_MECHANISM_TYPE> mechanisms;
        for (const IAS::CryptoOperation operation :
             m_private->Card().supportedCardFunctions(ciaId()))
            if (const MechanismRow* const row = FindMechanism(operation))
                mechanisms.insert(row->mechanism);
        // Read before it is overwritten. With room for 2 and 5 mechanisms *count becomes 5, the
        // list stays untouched and the call ends with CKR_BUFFER_TOO_SMALL, so the caller knows
        // what to bring next time.
        const CK_ULONG room = *count;
        *count = mechanisms.size();
        if (list == nullptr)
            return;
        Check(room >= mechanisms.size(), CKR_BUFFER_TOO_SMALL);
        std::copy(mechanisms.begin(), mechanisms.end(), list);
    });
}

void CSlot::mechanismInfo(CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info) const {
    Private::Run(*this, [&] {
        const IAS::ICard& card = m_private->Card();
        CK_FLAGS flags = 0;
        int shortest = 0, longest = 0; // 0 while no operation tells
        for (const MechanismRow& row : CryptOperMap) {
            if (row.mechanism != type || !card.supportedCardFunction(ciaId(), row.operation))
                continue;
            flags |= row.privateKeyFlags | row.curveFlags;
            const auto [from, to] = card.supportedKeyLengths(ciaId(), row.operation);
            // The ranges are joined: 1024 to 2048 and 2048 to 4096 give 1024 to 4096. A lower end
            // of 0 or less is passed over.
            if (from > 0 && (shortest == 0 || from < shortest))
                shortest = from;
            longest = std::max(longest, to);
        }
        // Checked before the first write to info, which a refused type leaves as it was.
        Check(flags != 0, CKR_MECHANISM_INVALID);
        const bool isKnown = shortest > 0 && longest >= shortest;
        info->flags = flags | CKF_HW;
        info->ulMinKeySize = isKnown ? static_cast<CK_ULONG>(shortest) : CK_UNAVAILABLE_INFORMATION;
        info->ulMaxKeySize = isKnown ? static_cast<CK_ULONG>(longest) : CK_UNAVAILABLE_INFORMATION;
    });
}

} // namespace TokenIAS
