/*
 * Each operation works on m_card, this process's copy of the card in the shared files, and reports
 * failure by throwing through Require. Update replaces that copy after outside changes, while
 * ChangeCard runs a change on the stored card and then copies the outcome back. Login state, the
 * pending key operation and the handles already given out stay in this object and are dropped when
 * the plugged state changes. Signing and decrypting need Prepare first, and for some keys a
 * further Login, before Finish runs the operation.
 */
#include "token_slot.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace testtoken {

namespace {

// Fills a fixed field that has no terminating zero: the rest stays blank, and text longer than
// Length is cut off.
template <std::size_t Length>
void Pad(CK_UTF8CHAR (&field)[Length], const std::string& text) {
    std::memset(field, ' ', Length);
    text.copy(reinterpret_cast<char*>(field), Length);
}

// No tries left gives the locked flag alone. One try left, when kMaxTries is larger, gives the low
// count and the final try together.
CK_FLAGS PinFlags(const Pin& pin, CK_FLAGS countLow, CK_FLAGS finalTry, CK_FLAGS locked) {
    if (pin.triesLeft == 0)
        return locked;
    return (pin.triesLeft < Pin::kMaxTries ? countLow : 0) | (pin.triesLeft == 1 ? finalTry : 0);
}

// The needed size goes into length before the check, so a caller with too little room learns it
// from the failed call: 100 offered for a result of 128 throws and leaves 128.
void Deliver(const std::string& result, CK_BYTE* output, CK_ULONG& length) {
    const bool fits = length >= result.size();
    length = result.size();
    Require(fits, CKR_BUFFER_TOO_SMALL);
    std::memcpy(output, result.data(), result.size());
}

} // namespace

TokenSlot::TokenSlot(SharedFiles& files, const Control::Slot& plugged, CK_ULONG event)
    : m_files(files), m_plugged(plugged), m_event(event) {
    // m_plugged already equals plugged here, so this only reads the card and leaves m_event as it
    // was given.
    Update(plugged);
}

// ---- The reader and the card in it ----

void TokenSlot::Update(const Control::Slot& plugged) {
    // A card that is plugged but not recognized leaves m_card empty while HasCard is true.
    // Inserted tells these two states apart.
    const auto card = plugged.card.empty() || !plugged.isRecognized
                          ? std::optional<Card>()
                          : m_files.Read<Card>(Card::File(plugged.card));
    // An equal change number means that the reader and card stayed in place and at most the card's
    // contents differ, so the login and the operation survive.
    if (plugged.change == m_plugged.change) {
        if (card && m_card)
            Notice(*card);
        m_card = card;
        m_plugged = plugged;
        return;
    }
    // Events add up until GetDeviceStatus takes them. HasCard still speaks of the old card here,
    // so m_plugged must be replaced last. Exchanging one card for another gives both removal and
    // insertion.
    CK_ULONG event = m_event;
    if (plugged.reader != m_plugged.reader)
        event |= CKF_EVENT_READER_PLUG;
    if (HasCard())
        event |= CKF_EVENT_CARD_REMOVAL;
    if (!plugged.card.empty())
        event |= CKF_EVENT_CARD_INSERTION;
    m_user.reset();
    m_operation.reset();
    m_handedOut.clear();
    m_deviceError = 0;
    m_isRefreshed = true;
    m_event = event;
    m_card = card;
    m_plugged = plugged;
}

// Somebody else may have changed the objects: they are all new to the caller then.
void TokenSlot::Notice(const Card& card) {
    // Needs a value in m_card, which both callers make sure of.
    if (card.objectChanges == m_card->objectChanges)
        return;
    m_handedOut.clear();
    m_isRefreshed = true;
}

Card& TokenSlot::Inserted() {
    Require(HasCard(), CKR_TOKEN_NOT_PRESENT);
    Require(m_card.has_value(), CKR_TOKEN_NOT_RECOGNIZED);
    return *m_card;
}

// Notice compares before the change is made, so only changes from elsewhere reset the search. The
// process's own new objectChanges number reaches m_card with the copy. If change throws, m_card
// keeps its old state.
void TokenSlot::ChangeCard(const std::function<void(Card&)>& change) {
    Inserted();
    m_files.Change<Card>(Card::File(m_plugged.card), [&](Card& card) {
        Notice(card);
        change(card);
        m_card = card;
    });
}

void TokenSlot::GetSlotInfo(CK_SLOT_INFO& info, CK_BYTE* applicationName) const {
    info = {};
    Pad(info.slotDescription, m_plugged.reader);
    Pad(info.manufacturerID, "Test");
    info.flags = CKF_REMOVABLE_DEVICE | CKF_HW_SLOT | (HasCard() ? CKF_TOKEN_PRESENT : 0);
    constexpr std::size_t kMaxNameLength = 19;
    // copy returns the number of characters written, which is where the zero goes, so
    // applicationName needs room for 20 bytes.
    applicationName[m_plugged.application.copy(reinterpret_cast<char*>(applicationName),
                                               kMaxNameLength)] = 0;
}

void TokenSlot::GetTokenInfo(CK_TOKEN_INFO& info, CK_BYTE* extraName) {
    const Card& card = Inserted();
    info = {};
    Pad(info.label, card.label);
    Pad(info.manufacturerID, "Test");
    Pad(info.model, "Test card");
    Pad(info.serialNumber, m_plugged.card);
    Pad(info.utcTime, "");
    info.flags =
        CKF_LOGIN_REQUIRED | CKF_TOKEN_INITIALIZED |
        (card.userPin.value.empty() ? 0 : CKF_USER_PIN_INITIALIZED) |
        PinFlags(card.userPin, CKF_USER_PIN_COUNT_LOW, CKF_USER_PIN_FINAL_TRY,
                 CKF_USER_PIN_LOCKED) |
        PinFlags(card.soPin, CKF_SO_PIN_COUNT_LOW, CKF_SO_PIN_FINAL_TRY, CKF_SO_PIN_LOCKED);
    info.ulMinPinLen = Pin::kMinLength;
    info.ulMaxPinLen = Pin::kMaxLength;
    for (CK_ULONG* size : {&info.ulTotalPublicMemory, &info.ulFreePublicMemory,
                           &info.ulTotalPrivateMemory, &info.ulFreePrivateMemory})
        *size = CK_UNAVAILABLE_INFORMATION;
    extraName[0] = 0;
}

void TokenSlot::GetDeviceStatus(DEVICE_STATUS& status) {
    // Reading the status uses up the event and the refreshed mark. All fields are filled before an
    // unrecognized card is reported.
    status.LastEvent = std::exchange(m_event, 0);
    status.bTokenPresent = HasCard();
    status.bUserLogged = m_user.has_value();
    status.bCacheRefreshed = std::exchange(m_isRefreshed, false);
    Require(!HasCard() || m_card, CKR_TOKEN_NOT_RECOGNIZED);
}

void TokenSlot::SetParam(const std::string& value) {
    ChangeCard([&](Card& card) { card.parameter = value; });
}

// ---- PINs ----

void TokenSlot::VerifyPin(Pin Card::*pin, const std::string& given) {
    // The result is carried out of the change instead of thrown inside it, so that ChangeCard
    // finishes and m_card has the count of tries as Verify left it.
    CK_RV rv = CKR_OK;
    ChangeCard([&](Card& card) { rv = (card.*pin).Verify(given); });
    constexpr CK_ULONG kTriesLeft = 0xFFF063C0; // as cards answer, with the number added
    // With two tries left this gives 0xFFF063C2.
    m_deviceError =
        rv == CKR_OK ? 0 : kTriesLeft + static_cast<CK_ULONG>(((*m_card).*pin).triesLeft);
    Require(rv == CKR_OK, rv);
}

void TokenSlot::InitToken(const std::string& pin, const std::string& label) {
    VerifyPin(&Card::soPin, pin);
    ChangeCard([&](Card& card) {
        card.label = label;
        card.userPin = {};
        card.objects.clear();
        ++card.objectChanges;
    });
    m_user.reset();
}

void TokenSlot::Login(CK_USER_TYPE user, const std::string& pin) {
    Require(user <= CKU_CONTEXT_SPECIFIC, CKR_USER_TYPE_INVALID);
    if (user != CKU_CONTEXT_SPECIFIC) {
        VerifyPin(user == CKU_SO ? &Card::soPin : &Card::userPin, pin);
        // Reached only when the PIN was right, since VerifyPin throws otherwise. A failed login
        // leaves the earlier user in place.
        m_user = user;
        return;
    }
    // Checked before the PIN, so a call without an operation does not reach Verify. This login
    // frees the one pending operation and leaves m_user alone.
    Require(m_operation.has_value(), CKR_OPERATION_NOT_INITIALIZED);
    VerifyPin(&Card::userPin, pin);
    m_operation->isAllowed = true;
}

void TokenSlot::Logout() {
    Inserted();
    m_user.reset();
    m_operation.reset();
}

void TokenSlot::InitPIN(const std::string& pin) {
    Require(m_user == CKU_SO, CKR_USER_NOT_LOGGED_IN);
    ChangeCard([&](Card& card) { card.userPin.Set(pin); });
}

void TokenSlot::SetPIN(CK_USER_TYPE user, const std::string& oldPin, const std::string& newPin) {
    const auto pin = user == CKU_SO ? &Card::soPin : &Card::userPin;
    VerifyPin(pin, oldPin);
    ChangeCard([&](Card& card) { (card.*pin).Set(newPin); });
}

// ---- Objects ----

bool TokenSlot::MayUse(const Object& object) const {
    // Private objects are open to CKU_USER only. A login as CKU_SO sees just the public ones.
    return m_user == CKU_USER || !object.IsTrue(CKA_PRIVATE);
}

// Gives one new handle per call and 0 when none is left: matches 3, 5 and 8 come out in three
// calls, then 0. The insertion stands last in the condition so that objects failing the filter are
// not marked as handed out.
CK_OBJECT_HANDLE TokenSlot::FindObject(const CK_OBJECT_CLASS* objectClass,
                                       const CK_BBOOL* isPrivate) {
    for (const auto& [handle, object] : Inserted().objects) {
        if ((objectClass == nullptr || *objectClass == object.Number(CKA_CLASS)) &&
            (isPrivate == nullptr || (*isPrivate != CK_FALSE) == object.IsTrue(CKA_PRIVATE)) &&
            MayUse(object) && m_handedOut.insert(handle).second)
            return handle;
    }
    return 0;
}

// A hidden object gives the same error as an absent one.
Object& TokenSlot::Find(Card& card, CK_OBJECT_HANDLE handle, CK_RV missing) const {
    const auto found = card.objects.find(handle);
    Require(found != card.objects.end() && MayUse(found->second), missing);
    return found->second;
}

CK_OBJECT_HANDLE TokenSlot::CreateObject(Object object) {
    object.Complete();
    Require(MayUse(object), CKR_USER_NOT_LOGGED_IN);
    CK_OBJECT_HANDLE handle = 0;
    ChangeCard([&](Card& card) { handle = card.Add(std::move(object)); });
    return handle;
}

void TokenSlot::ChangeObject(CK_OBJECT_HANDLE handle, const Object& changes) {
    ChangeCard([&](Card& card) {
        Object& object = Find(card, handle, CKR_OBJECT_HANDLE_INVALID);
        // Attributes that changes does not name keep their values.
        for (const auto& [type, value] : changes.attributes)
            object.attributes[type] = value;
        ++card.objectChanges;
    });
}

void TokenSlot::DestroyObject(CK_OBJECT_HANDLE handle) {
    ChangeCard([&](Card& card) {
        // Called for its check alone: it throws before anything is erased.
        Find(card, handle, CKR_OBJECT_HANDLE_INVALID);
        card.objects.erase(handle);
        ++card.objectChanges;
    });
}

void TokenSlot::GenerateKeyPair(const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE publicHandle,
                                CK_OBJECT_HANDLE privateHandle) {
    // The keys are generated on copies, so a failure there leaves the card untouched. Both handles
    // are looked up again inside the change, because the stored card may differ from m_card by
    // then.
    Object publicKey = Find(Inserted(), publicHandle, CKR_KEY_HANDLE_INVALID);
    Object privateKey = Find(Inserted(), privateHandle, CKR_KEY_HANDLE_INVALID);
    testtoken::GenerateKeyPair(mechanism, publicKey, privateKey);
    ChangeCard([&](Card& card) {
        Find(card, publicHandle, CKR_KEY_HANDLE_INVALID) = publicKey;
        Find(card, privateHandle, CKR_KEY_HANDLE_INVALID) = privateKey;
        ++card.objectChanges;
    });
}

// ---- Private keys ----

void TokenSlot::Prepare(const CK_MECHANISM& mechanism, CK_FLAGS use, CK_OBJECT_HANDLE handle) {
    // Dropped first, so a failed Prepare leaves no older operation to be used by mistake.
    m_operation.reset();
    const Object& key = Find(Inserted(), handle, CKR_KEY_HANDLE_INVALID);
    m_operation = Operation{{mechanism, use, key}, !key.IsTrue(CKA_ALWAYS_AUTHENTICATE), ""};
}

TokenSlot::Operation& TokenSlot::Prepared(CK_FLAGS use) {
    Inserted();
    Require(m_operation && m_operation->use.Use() == use, CKR_OPERATION_NOT_INITIALIZED);
    return *m_operation;
}

// The operation is taken out before Run, so it is gone if Run throws. It is put back when the room
// is too small, before Deliver throws, and the caller can repeat the call with a larger buffer. A
// missing PIN also keeps it.
void TokenSlot::Finish(const std::string& input, CK_BYTE* output, CK_ULONG& length) {
    Require(m_operation->isAllowed, CKR_USER_NOT_LOGGED_IN);
    auto operation = std::exchange(m_operation, std::nullopt);
    const std::string result = operation->use.Run(input);
    if (length < result.size())
        m_operation = std::move(operation);
    Deliver(result, output, length);
}

void TokenSlot::Sign(const std::string& message, CK_BYTE* signature, CK_ULONG& length) {
    const Operation& operation = Prepared(CKF_SIGN);
    if (signature == nullptr)
        length = operation.use.MaxLength();
    else
        Finish(message, signature, length);
}

// Parts are only collected until the last one: after 100 bytes and then 156, the first call
// returns length 0 and the second runs on all 256. A null output asks for the size and does not
// collect data.
void TokenSlot::Decrypt(const std::string& data, CK_BYTE* output, CK_ULONG& length, bool isLast) {
    Operation& operation = Prepared(CKF_DECRYPT);
    if (output == nullptr) {
        length = isLast ? operation.use.MaxLength() : 0;
    } else if (isLast) {
        Finish(operation.input + data, output, length);
    } else {
        operation.input += data;
        length = 0;
    }
}

void TokenSlot::DeriveKey(const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE handle, CK_BYTE* value,
                          CK_ULONG& length) {
    const Object& key = Find(Inserted(), handle, CKR_KEY_HANDLE_INVALID);
    // A local operation, so one pending in m_operation is not disturbed.
    const KeyOperation operation(mechanism, CKF_DERIVE, key);
    if (value == nullptr) {
        length = operation.MaxLength();
        return;
    }
    // A key that is shorter than the secret is its end.
    const std::string secret = operation.Run("");
    // For a secret of 32 bytes, a length of 24 skips the first 8. A length of 48 gives all 32 and
    // is set to 32, so Deliver always finds enough room here.
    Deliver(secret.substr(secret.size() - std::min(secret.size(), length)), value, length);
}

} // namespace testtoken
