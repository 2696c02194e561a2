/*
 * Carries out the calls of the module and turns whatever goes wrong into a return value. Most
 * methods check their pointers and then hand a lambda to one of three nested helpers: OnSlot finds
 * and locks the slot, OnToken adds a transaction with the card and repeats the work where that
 * does no harm, and OnToldToken also checks that the card is the one GetDeviceStatus last
 * reported. Operate and DeriveKey add the end of a crypto operation. The slots and the map of
 * reported cards are shared by all calls, and the signing and decrypting calls need their Init
 * before them.
 */
#include "TokenIASVL/SRC/Calls/IasToken.h"

#include "TokenIASVL/SRC/Errors/CkException.h"
#include "TokenIASVL/SRC/Objects/Attribute.h"
#include "TokenIASVL/SRC/Slots/CryptoOperation.h"
#include "TokenIASVL/SRC/Slots/Transaction.h"

#include <exception>
#include <optional>

namespace TokenIAS {

namespace {

using VC::ByteVector;

// The outermost frame of the helpers: the work reports failure by throwing, and nothing derived
// from std::exception gets past here. No slot is known at this point, so asCkError gets null for
// it.
template <typename Work>
CK_RV Answer(Work work) {
    try {
        work();
        return CKR_OK;
    } catch (const VC::CardFrameworkException& failure) {
        return CkException::asCkError(failure, nullptr);
    } catch (const std::exception&) {
        return CKR_GENERAL_ERROR;
    }
}

// A null pointer is fine for an empty buffer. The default length of 1 makes the pointer required.
bool IsMissing(const void* pointer, CK_ULONG length = 1) {
    return pointer == nullptr && length != 0;
}

// For who asks what the card of a slot can do, and not for one that he knows.
CK_RV WithoutCard(CK_RV rv) {
    // Any other value passes unchanged, CKR_OK too.
    return rv == CKR_DEVICE_REMOVED ? CKR_TOKEN_NOT_PRESENT : rv;
}

ByteVector PinOf(const CK_UTF8CHAR* pin, CK_ULONG length) {
    constexpr CK_ULONG kLongest = 255; // a command holds no longer one
    // Called within the work and not before it, so that what it throws for a bad length reaches
    // Answer.
    return Input(pin, length, kLongest, CKR_PIN_LEN_RANGE);
}

} // namespace

// ---- The way to a slot ----

template <typename Work>
CK_RV CIasToken::OnSlot(CK_SLOT_ID id, Work work) {
    return Answer([&] {
        m_slots.initialize();
        // The shared pointer keeps the slot alive while this thread uses it. It is declared before
        // the lock, so the lock is given up first, while its slot still exists.
        const std::shared_ptr<CSlot> slot = m_slots.getSlot(id);
        const SCU::ThreadLock lock(slot->threadSync());
        // GetSlotList relies on this very value to keep such a slot in its list.
        Check(!slot->isRefused(), CKR_HOST_MEMORY); // which is not "no card"
        work(*slot);
    });
}

// Another program that ends while it uses the card makes the service reset it; the call in the
// midst of which that happens fails, and the next one doesn't. So a call that had no effect yet, or
// may have it twice, is repeated.
template <typename Work>
CK_RV CIasToken::OnToken(CK_SLOT_ID id, Work work, Kind kind) {
    // Lives outside the attempt because OnSlot turns the exception into a number, which doesn't
    // tell whether a repetition makes sense.
    bool isToBeRepeated = false;
    const auto attempt = [&](bool isLook) {
        return OnSlot(id, [&](CSlot& slot) {
            isToBeRepeated = false;
            bool hasBegun = false;
            const SCU::CardCondition condition = slot.cardCondition();
            // Stands outside the try block, so a busy card is reported at once and leads to no
            // repetition.
            Check(condition != SCU::CardCondition::Busy, CKR_CARD_BUSY);
            try {
                // Optional, so that one of two constructors can be chosen. It belongs to the try
                // block, so after a failure the transaction has ended before the handler runs.
                std::optional<CTransaction> transaction;
                if (isLook && condition == SCU::CardCondition::Ready)
                    transaction.emplace(slot, IAS::CTransaction::Look());
                else
                    transaction.emplace(slot);
                // Parts a failure to get the card, after which even a kOnce call may be repeated,
                // from one in the midst of the work.
                hasBegun = true;
                work(slot);
                isToBeRepeated = slot.wasLookInVain();
            } catch (const VC::CardFrameworkException& failure) {
                // The result isn't used: the call lets the slot take in the failure before it is
                // asked about it below. The return value comes from Answer, which is why the
                // exception is thrown on.
                slot.asCkError(failure);
                isToBeRepeated =
                    slot.wasLookInVain() || (slot.wasCardReset() && (kind != kOnce || !hasBegun));
                throw;
            }
        });
    };
    CK_RV rv = attempt(kind == kLook);
    // A look that was in vain doesn't count.
    if (isToBeRepeated && kind == kLook)
        rv = attempt(false);
    return isToBeRepeated ? attempt(false) : rv;
}

// For what belongs to a session, such as PINs and handles: there may be another card than that
// which the caller was told of.
template <typename Work>
CK_RV CIasToken::OnToldToken(CK_SLOT_ID id, Work work, Kind kind) {
    // The check is part of the work, so it is made with the card in hand and again at each
    // repetition. If card 3 was reported and card 4 is there now, the answer is CKR_DEVICE_REMOVED
    // until GetDeviceStatus reports the new one. A slot without an entry accepts any card.
    const auto workWithToldCard = [&](CSlot& slot) {
        const auto told = m_toldCards.find(id);
        Check(told == m_toldCards.end() || told->second == slot.cardNumber(), CKR_DEVICE_REMOVED);
        work(slot);
    };
    return OnToken(id, workWithToldCard, kind);
}

// ---- Slots and tokens ----

CK_RV CIasToken::GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID* slots, CK_ULONG* count) {
    return Answer([&] {
        Check(count != nullptr, CKR_ARGUMENTS_BAD);
        m_slots.initialize();
        Check(!m_slots.isCardExpected(), CKR_CARD_BUSY);
        // Has to be read before the count is overwritten below.
        const CK_ULONG room = *count;
        CK_ULONG listed = 0;
        for (CK_SLOT_ID id = 1; id <= m_slots.maxSlotID(); ++id) {
            // OnSlot has its own Answer, so a slot that fails gives a value here and doesn't end
            // the loop.
            const CK_RV rv = OnSlot(id, [&](CSlot& slot) {
                if (tokenPresent)
                    slot.checkTokenPresent();
            });
            // A refused slot is listed even if only slots with a card are asked for, since whether
            // it has one isn't known.
            if (rv != CKR_OK && rv != CKR_HOST_MEMORY)
                continue;
            // Counting goes on when the list is full, so that the caller learns the size he needs.
            // With room for one and three slots found, the list gets slot 1, the count becomes 3
            // and the answer is CKR_BUFFER_TOO_SMALL.
            if (slots != nullptr && listed < room)
                slots[listed] = id;
            ++listed;
        }
        *count = listed;
        // Must come after the count is set, as it throws. Without a list the count alone is the
        // answer.
        Check(slots == nullptr || listed <= room, CKR_BUFFER_TOO_SMALL);
    });
}

// Needs the slot but no transaction with a card. The name buffer is passed on unchecked, so it may
// be null as far as this method goes.
CK_RV CIasToken::GetSlotInfo(CK_SLOT_ID slot, CK_SLOT_INFO* info, CK_BYTE* applicationName) {
    if (IsMissing(info))
        return CKR_ARGUMENTS_BAD;
    return OnSlot(
        slot, [&](CSlot& found) { found.info(info, reinterpret_cast<char*>(applicationName)); });
}

CK_RV CIasToken::GetTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO* info) {
    if (IsMissing(info))
        return CKR_ARGUMENTS_BAD;
    return OnToken(
        slot, [&](CSlot& found) { found.tokenInfo(info); }, kLook);
}

// Only looks the slot up, to answer whether there is one; it takes no lock and keeps nothing open.
// Close does the same.
CK_RV CIasToken::Open(CK_SLOT_ID slot) {
    return Answer([&] {
        m_slots.initialize();
        m_slots.getSlot(slot);
    });
}

CK_RV CIasToken::GetDeviceStatus(CK_SLOT_ID slot, DEVICE_STATUS* status) {
    if (IsMissing(status))
        return CKR_ARGUMENTS_BAD;
    return OnSlot(slot, [&](CSlot& found) {
        // Comes first because the value for the cache below is derived from it.
        status->LastEvent = found.lastEvent();
        status->bTokenPresent = found.tokenPresent();
        status->bUserLogged = found.tokenPresent() && found.loginState() != CSlot::LoggedOut;
        // Without a card there is no cache to ask, and it counts as refreshed only if the last
        // event was the removal.
        status->bCacheRefreshed = found.tokenPresent()
                                      ? found.cacheRefreshed()
                                      : status->LastEvent == CKF_EVENT_CARD_REMOVAL;
        status->DeviceID = found.cardNumber();
        // With no card the old number stays in the map. A new card is thus still refused for PINs
        // and handles until this method has reported it.
        if (status->DeviceID != 0)
            m_toldCards[slot] = status->DeviceID;
    });
}

CK_RV CIasToken::GetDeviceError(CK_SLOT_ID slot, CK_ULONG* error) {
    if (IsMissing(error))
        return CKR_ARGUMENTS_BAD;
    return OnSlot(slot, [&](const CSlot& found) { *error = found.deviceError(); });
}

CK_RV CIasToken::GetMechanismList(CK_SLOT_ID slot, CK_MECHANISM_TYPE* list, CK_ULONG* count) {
    // Only the count is required; a null list is passed on to the slot.
    if (IsMissing(count))
        return CKR_ARGUMENTS_BAD;
    return WithoutCard(OnToken(
        slot, [&](const CSlot& found) { found.mechanismList(list, count); }, kLook));
}

CK_RV CIasToken::GetMechanismInfo(CK_SLOT_ID slot, CK_MECHANISM_TYPE type,
                                  CK_MECHANISM_INFO* info) {
    if (IsMissing(info))
        return CKR_ARGUMENTS_BAD;
    return WithoutCard(OnToken(
        slot, [&](const CSlot& found) { found.mechanismInfo(type, info); }, kLook));
}

CK_RV CIasToken::GetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG* length, CK_BYTE* value) {
    // The order matters: the length is read for the second check, so it must not be null by then.
    if (IsMissing(length) || IsMissing(value, *length))
        return CKR_ARGUMENTS_BAD;
    return OnToken(slot, [&](CSlot& found) { found.getParam(id, length, value); });
}

CK_RV CIasToken::SetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG length, const CK_BYTE* value) {
    if (IsMissing(value, length))
        return CKR_ARGUMENTS_BAD;
    return OnToken(slot, [&](CSlot& found) {
        // 65535 bytes, given to Input as the limit, with the error for a longer value.
        constexpr CK_ULONG kLongest = 0xFFFF; // no parameter comes near
        found.setParam(id, Input(value, length, kLongest, CKR_DATA_LEN_RANGE));
    });
}

// ---- PINs ----

CK_RV CIasToken::InitToken(CK_SLOT_ID slot, const CK_UTF8CHAR* pin, CK_ULONG length,
                           const CK_UTF8CHAR* label) {
    if (IsMissing(pin, length))
        return CKR_ARGUMENTS_BAD;
    // Uses OnToken, so it works with whatever card is there, even one not yet reported.
    return OnToken(slot, [&](CSlot& found) { found.initToken(PinOf(pin, length), label); });
}

CK_RV CIasToken::Login(CK_SLOT_ID slot, CK_USER_TYPE user, const CK_UTF8CHAR* pin,
                       CK_ULONG length) {
    if (IsMissing(pin, length))
        return CKR_ARGUMENTS_BAD;
    // Runs as kOnce: a PIN that has reached the card may have cost a try, so it isn't sent again
    // after a reset in the midst of it.
    return OnToldToken(slot, [&](CSlot& found) { found.login(user, PinOf(pin, length)); });
}

CK_RV CIasToken::Logout(CK_SLOT_ID slot) {
    // Makes no check against the reported card, so a changed card is no obstacle to logging out.
    return OnToken(slot, [&](CSlot& found) { found.logout(); });
}

CK_RV CIasToken::InitPIN(CK_SLOT_ID slot, const CK_UTF8CHAR* pin, CK_ULONG length) {
    if (IsMissing(pin, length))
        return CKR_ARGUMENTS_BAD;
    return OnToldToken(slot, [&](CSlot& found) { found.initPIN(PinOf(pin, length)); });
}

CK_RV CIasToken::SetPIN(CK_SLOT_ID slot, CK_USER_TYPE user, const CK_UTF8CHAR* oldPin,
                        CK_ULONG oldLength, const CK_UTF8CHAR* newPin, CK_ULONG newLength) {
    // Each PIN is judged with its own length, so either may be null only if it is empty.
    if (IsMissing(oldPin, oldLength) || IsMissing(newPin, newLength))
        return CKR_ARGUMENTS_BAD;
    return OnToldToken(slot, [&](CSlot& found) {
        found.setPIN(user, PinOf(oldPin, oldLength), PinOf(newPin, newLength));
    });
}

// ---- Objects ----

CK_RV CIasToken::FindObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle,
                            const CK_OBJECT_CLASS* objectClass, const CK_BBOOL* isPrivate) {
    if (IsMissing(handle))
        return CKR_ARGUMENTS_BAD;
    // Handles belong to one card, hence the check for the reported one. The class and the privacy
    // may be null here and go on as they are.
    return OnToldToken(
        slot, [&](CSlot& found) { *handle = found.findObject(objectClass, isPrivate); }, kLook);
}

CK_RV CIasToken::ReadObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle, CK_ATTRIBUTE* attributes,
                            CK_ULONG* count, CK_ULONG maxCount) {
    // With a count of 0 the room is given by maxCount instead. So null attributes are refused for
    // a count of 0 and a maxCount of 8, and accepted if both are 0.
    if (IsMissing(count) || IsMissing(attributes, *count != 0 ? *count : maxCount))
        return CKR_ARGUMENTS_BAD;
    return OnToldToken(
        slot, [&](const CSlot& found) { found.readObject(handle, attributes, count, maxCount); },
        kLook);
}

CK_RV CIasToken::WriteObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle,
                             const CK_ATTRIBUTE* attributes, CK_ULONG count) {
    if (IsMissing(handle) || IsMissing(attributes, count))
        return CKR_ARGUMENTS_BAD;
    return OnToldToken(slot, [&](CSlot& found) {
        // Handle 0 is never a valid one in PKCS #11, so it serves here as the wish for a new
        // object, whose handle is written back. If creating fails, the caller's 0 stays.
        if (*handle != 0)
            found.changeObject(*handle, attributes, count);
        else
            *handle = found.createObject(attributes, count);
    });
}

CK_RV CIasToken::DestroyObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle) {
    // kOnce by default, since a second run could meet an object that the first one has already
    // deleted.
    return OnToldToken(slot, [&](CSlot& found) { found.destroyObject(handle); });
}

// ---- Crypto ----

CK_RV CIasToken::SignInit(CK_SLOT_ID slot, const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    // Only prepares the operation in the slot, so it may be repeated like a look. Sign finds it
    // there later through cryptoOper with the same flag.
    return OnToldToken(
        slot, [&](CSlot& found) { found.cryptoInit(CKF_SIGN, mechanism, key); }, kLook);
}

CK_RV CIasToken::DecryptInit(CK_SLOT_ID slot, const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    return OnToldToken(
        slot, [&](CSlot& found) { found.cryptoInit(CKF_DECRYPT, mechanism, key); }, kLook);
}

// The operation ends with its result and with every failure but a buffer that is too small.
template <typename Work>
CK_RV CIasToken::Operate(CK_SLOT_ID id, CK_FLAGS type, const CK_BYTE* out, Work work) {
    // Repeating is allowed since the operation stays in the slot until cryptoFinal below, so a
    // second run finds it again.
    const CK_RV rv = OnToken(
        id, [&](CSlot& slot) { work(slot.cryptoOper(type)); }, kTwice);
    // A null output only asks for the length, so the operation must last for the call that fetches
    // the result. If none was begun or the card was busy, there is nothing to end or the caller
    // can try again.
    const bool isPending = rv == CKR_BUFFER_TOO_SMALL || (rv == CKR_OK && out == nullptr) ||
                           rv == CKR_OPERATION_NOT_INITIALIZED || rv == CKR_CARD_BUSY;
    // The slot is locked anew for this, and the outcome is ignored so that the caller gets the
    // value of the operation itself.
    if (!isPending)
        OnSlot(id, [](CSlot& slot) { slot.cryptoFinal(); });
    return rv;
}

CK_RV CIasToken::Sign(CK_SLOT_ID slot, const CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
                      CK_ULONG* signatureLength) {
    if (IsMissing(data, length) || signatureLength == nullptr)
        return CKR_ARGUMENTS_BAD;
    // The signature pointer is given twice: Operate needs it to tell a question for the length
    // from the real call.
    return Operate(slot, CKF_SIGN, signature, [&](const CCryptoOperation& operation) {
        operation.sign(Input(data, length, kLongestInput, CKR_DATA_LEN_RANGE), signature,
                       signatureLength);
    });
}

CK_RV CIasToken::Decrypt(CK_SLOT_ID slot, const CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                         CK_ULONG* outputLength, CK_BBOOL isLast) {
    if (IsMissing(data, length) || outputLength == nullptr)
        return CKR_ARGUMENTS_BAD;
    // The length is 0 here, as the check above refuses null data with any other. The operation
    // ended with the call that gave the output, so asking the slot again would find none.
    if (isLast && data == nullptr) { // all was deciphered before
        *outputLength = 0;
        return CKR_OK;
    }
    return Operate(slot, CKF_DECRYPT, output, [&](CCryptoOperation& operation) {
        // Differs from Sign in the error for input that is too long, as PKCS #11 has one of its
        // own for encrypted data.
        operation.decrypt(Input(data, length, kLongestInput, CKR_ENCRYPTED_DATA_LEN_RANGE), output,
                          outputLength);
    });
}

CK_RV CIasToken::DeriveKey(CK_SLOT_ID slot, const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE baseKey,
                           CK_BYTE* value, CK_ULONG* length) {
    // Unlike Sign, this has no question for the length: the buffer is required.
    if (value == nullptr || length == nullptr)
        return CKR_ARGUMENTS_BAD;
    // Beginning and deriving are one piece of work, so a repetition starts with a new operation
    // and not with a half-used one.
    const auto derive = [&](CSlot& found) {
        found.cryptoInit(CKF_DERIVE, mechanism, baseKey).deriveKey(value, length);
    };
    const CK_RV rv = OnToldToken(slot, derive, kTwice);
    // Done after success and failure alike, since no later call goes on with this operation.
    OnSlot(slot, [](CSlot& found) { found.cryptoFinal(); });
    return rv;
}

CK_RV CIasToken::GenerateKeyPair(CK_SLOT_ID slot, const CK_MECHANISM* mechanism,
                                 CK_OBJECT_HANDLE publicKey, CK_OBJECT_HANDLE privateKey) {
    // Checked here because the lambda follows the pointer. Both handles come by value, so the
    // caller must have them before this call and gets no new ones from it.
    if (IsMissing(mechanism))
        return CKR_ARGUMENTS_BAD;
    // Runs as kOnce, so that a reset in the midst of the work doesn't make the card generate a
    // second pair.
    return OnToldToken(
        slot, [&](CSlot& found) { found.generateKeyPair(*mechanism, publicKey, privateKey); });
}

} // namespace TokenIAS
