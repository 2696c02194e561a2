/*
 * Keeps the state of one slot: its card, login, objects and prepared operations, and what happened
 * to it last. Insertion and removal reset that state, and every piece of work on the card is
 * bracketed by a CTransaction. Its constructor calls beginTransaction, which checks the token and
 * brings the objects up to date; its destructor calls endTransaction, which settles the login and
 * the change markers. Errors pass through asCkError, whose stored result endTransaction reads.
 * Slots for further applications of one card share its InsertedCard and the thread lock.
 */
#include "TokenIASVL/SRC/Slots/Slot.h"

#include "IAS/SRC/Commands/IasTerminal.h"
#include "TokenIASVL/SRC/Slots/SlotPrivate.h"
#include "TokenIASVL/SRC/Slots/Transaction.h"
#include "TokenModule/texts.h"
#include "TokenModule/token_module.h"

#include <winscard.h>

#include <reader.h>

#include <atomic>
#include <utility>

namespace TokenIAS {

namespace {

constexpr std::size_t kApplicationNameSize = 15;

// As the reader tells it, else the first word of its name. It tells nothing while another program
// has the card for itself.
std::string VendorOf(const std::string& reader, const InsertedCard* inserted) {
    const long card = inserted != nullptr ? inserted->card->terminal().pcsc().GetCardHandle() : 0;
    if (card != 0) {
        unsigned char name[256];
        DWORD length = sizeof name;
        const LONG result = SCardGetAttrib(card, SCARD_ATTR_VENDOR_NAME, name, &length);
        if (result == SCARD_S_SUCCESS) {
            const std::string text(reinterpret_cast<const char*>(name), length);
            return text.substr(0, text.find('\0'));
        }
        // Only a sharing violation leads on to the reader's name. After any other failure the
        // vendor stays empty.
        if (result != SCARD_E_SHARING_VIOLATION)
            return {};
    }
    constexpr std::size_t kLongest = 32;
    const std::size_t end = reader.find(' ');
    // A name without a space gives npos, which fails this test too, so the result is then empty
    // rather than the whole name.
    return end < kLongest ? reader.substr(0, end) : std::string();
}

CK_ULONG NewCardNumber() {
    // Counts from 1, so that 0 can mean "no card" in cardNumber(). A card that is opened again
    // gets a new number.
    static std::atomic<CK_ULONG> last{0};
    return ++last;
}

} // namespace

// ---- The card ----

InsertedCard::InsertedCard(std::unique_ptr<IAS::ICard> opened)
    : card(std::move(opened)), securityHandler(std::make_unique<CSecurityHandler>(*card)),
      number(NewCardNumber()) {
    card->registerSecurityHandler(securityHandler.get());
}

InsertedCard::~InsertedCard() {
    // Others may still hold the card through iasCard(), so it must not keep a pointer to the
    // handler that is destroyed right after this.
    card->registerSecurityHandler(nullptr);
}

std::shared_ptr<InsertedCard> CSlot::Private::Find() const {
    // The caller gets a share of its own, so the card stays alive for him even if Set replaces it
    // a moment later.
    const std::lock_guard hold(insertedMutex);
    return inserted;
}

InsertedCard& CSlot::Private::Inserted() const {
    // Only those who hold the slot's lock take it away.
    InsertedCard* const found = Find().get();
    Check(found != nullptr, CKR_DEVICE_REMOVED);
    return *found;
}

void CSlot::Private::Set(std::shared_ptr<InsertedCard> card) {
    const std::lock_guard hold(insertedMutex);
    // The old card leaves in the parameter, which is destroyed after the lock is released. Its
    // destructor therefore doesn't run under the mutex.
    inserted.swap(card);
}

// ---- The slot ----

CSlot::CSlot(const std::string& reader) : m_private(std::make_unique<Private>()) {
    m_private->reader = reader;
    m_private->threadSync = std::make_shared<SCU::ThreadSynchronize>();
}

CSlot::CSlot(const CSlot& base, int cia) : m_private(std::make_unique<Private>()) {
    Check(cia >= 1, CKR_FUNCTION_FAILED);
    m_private->reader = base.reader();
    m_private->cia = cia;
    // Both slots talk to the same card, so they must also wait for the same lock.
    m_private->threadSync = base.m_private->threadSync;
    m_private->inserted = base.m_private->Find();
    // The base slot may have no card, and a slot for a further application makes no sense without
    // one.
    Check(m_private->inserted != nullptr, CKR_FUNCTION_FAILED);
    m_private->tokenState = TokenPresent;
}

CSlot::~CSlot() = default;

const std::string& CSlot::reader() const {
    return m_private->reader;
}

int CSlot::ciaId() const {
    return m_private->cia;
}

SCU::ThreadSynchronize& CSlot::threadSync() const {
    return *m_private->threadSync;
}

std::shared_ptr<IAS::ICard> CSlot::iasCard() const {
    return m_private->Inserted().card;
}

bool CSlot::isRefused() const {
    return m_private->isRefused;
}

void CSlot::setRefused(bool isRefused) {
    m_private->isRefused = isRefused;
}

void CSlot::cancelAuthentication() {
    // Uses Find and not Inserted, so that an empty slot is no error. The local share keeps the
    // handler alive during the call.
    if (const std::shared_ptr<InsertedCard> inserted = m_private->Find())
        inserted->securityHandler->cancel(CSecurityHandler::CardRemoved);
}

// ---- What happens to the slot ----

void CSlot::onCardInsertion(std::shared_ptr<InsertedCard> inserted) {
    // Clears whatever belonged to the card before, even if its removal was never reported. This
    // may set a removal event, which a recognized card then replaces by its insertion.
    onCardRemoval();
    m_private->tokenState = inserted != nullptr ? TokenPresent : TokenNotRecognized;
    if (inserted != nullptr)
        m_private->lastEvent = CKF_EVENT_CARD_INSERTION;
    m_private->Set(std::move(inserted));
}

void CSlot::onCardRemoval() {
    Private& self = *m_private;
    // Must look at the state before it is reset below. A card that wasn't recognized leaves no
    // removal event.
    if (self.tokenState == TokenPresent)
        self.lastEvent = CKF_EVENT_CARD_REMOVAL;
    self.tokenState = NoToken;
    self.loginState = LoggedOut;
    self.clearObjects();
    self.programsKnow.clear();
    self.refreshMarker = 0;
    self.cryptoOperation.reset();
    self.keyGeneration.reset();
    self.fileData.clear();
    self.filePath = {};
    // The card is let go last, after the objects and operations that were made for it.
    self.Set(nullptr);
}

void CSlot::setLastEvent(CK_ULONG event) {
    m_private->lastEvent = event;
}

// ---- Without commands to the card ----

void CSlot::info(CK_SLOT_INFO* info, char* extra) const {
    const std::shared_ptr<InsertedCard> inserted = m_private->Find();
    // Determined once and then kept, also when the card is changed: onCardRemoval leaves it alone.
    if (!m_private->manufacturer)
        m_private->manufacturer = VendorOf(reader(), inserted.get());
    *info = {};
    FillText(info->slotDescription, reader());
    FillText(info->manufacturerID, *m_private->manufacturer);
    info->flags = CKF_REMOVABLE_DEVICE | CKF_HW_SLOT | (tokenPresent() ? CKF_TOKEN_PRESENT : 0);
    if (extra == nullptr)
        return;
    const bool isOneOfMany = inserted != nullptr && inserted->card->numCia() > 1;
    const std::string name = isOneOfMany ? "App " + std::to_string(ciaId() + 1) : std::string();
    // copy returns how many characters it wrote, at most 14, so the terminator fits into 15 bytes.
    // "App 2" ends at index 5; a card with a single application gives an empty string.
    extra[name.copy(extra, kApplicationNameSize - 1)] = '\0';
}

bool CSlot::tokenPresent() const {
    return m_private->tokenState == TokenPresent;
}

SCU::CardCondition CSlot::cardCondition() const {
    const std::shared_ptr<InsertedCard> inserted = m_private->Find();
    return inserted != nullptr ? SCU::ConditionOf(inserted->card->terminal().pcsc().GetCardHandle())
                               : SCU::CardCondition::Disturbed;
}

void CSlot::checkTokenPresent() const {
    // The order decides the error: an empty slot is reported as such, and what remains is a card
    // that nobody could read as a token.
    Check(m_private->tokenState != NoToken, CKR_TOKEN_NOT_PRESENT);
    Check(m_private->tokenState == TokenPresent, CKR_TOKEN_NOT_RECOGNIZED);
}

CSlot::LoginState CSlot::loginState() const {
    return m_private->loginState;
}

CK_ULONG CSlot::deviceError() const {
    return m_private->deviceError;
}

bool CSlot::wasCardReset() const {
    return deviceError() == static_cast<CK_ULONG>(SCARD_W_RESET_CARD);
}

bool CSlot::wasLookInVain() const {
    const std::shared_ptr<InsertedCard> inserted = m_private->Find();
    return inserted != nullptr && inserted->card->terminal().look().isInVain;
}

CK_ULONG CSlot::lastEvent() {
    // Reading the event clears it, so each one is reported once.
    return std::exchange(m_private->lastEvent, 0);
}

CK_ULONG CSlot::cardNumber() const {
    const std::shared_ptr<InsertedCard> inserted = m_private->Find();
    return inserted != nullptr ? inserted->number : 0;
}

bool CSlot::cacheRefreshed() {
    const unsigned marker = iasCard()->marker(IAS::ObjectsMarker);
    // The first question after a removal finds 0 and normally says true. Later ones say false
    // until the marker moves or LoadObjects sets it back to 0.
    if (m_private->refreshMarker == marker)
        return false;
    m_private->refreshMarker = marker;
    return true;
}

CK_RV CSlot::asCkError(const VC::CardFrameworkException& failure) const {
    CK_RV rv = CkException::asCkError(failure, &m_private->deviceError);
    // To the caller, a cancelled request after the login was lost means that he must log in again.
    // Because the result is stored, endTransaction then sets the slot to LoggedOut.
    if (rv == CKR_FUNCTION_CANCELED && m_private->IsLoginLost())
        rv = CKR_USER_NOT_LOGGED_IN;
    return m_private->lastCkError = rv;
}

// ---- Transactions ----

CTransaction::CTransaction(CSlot& slot)
    : m_slot(slot), m_card(slot.iasCard()), m_transaction(*m_card) {
    // If this throws, the destructor doesn't run and endTransaction isn't called, but
    // m_transaction is still destroyed as a finished member.
    m_slot.beginTransaction();
}

CTransaction::CTransaction(CSlot& slot, IAS::CTransaction::Look look)
    : m_slot(slot), m_card(slot.iasCard()), m_transaction(*m_card, look) {
    m_slot.beginTransaction();
}

CTransaction::~CTransaction() {
    // Runs before m_transaction is destroyed, so endTransaction can still read the card's markers
    // within the transaction.
    m_slot.endTransaction();
}

void CSlot::beginTransaction() {
    Private& self = *m_private;
    Private::Run(*this, [&] {
        checkTokenPresent();
        // An error left from the last transaction would otherwise make endTransaction log the user
        // out again.
        self.lastCkError = CKR_OK;
        self.hasChangedCard = false;
        self.questionsBefore = self.SecurityHandler().questions();
        LoadObjects();
    });
}

void CSlot::LoadObjects() {
    Private& self = *m_private;
    self.loadObjects(*this, false);
    self.NoticeChangedPin();
    LoadPrivateObjects();
    // The card's objects have changed since cacheRefreshed was last asked. With 0 here,
    // endTransaction won't move the marker along and hide that change.
    if (self.refreshMarker != self.Card().marker(IAS::ObjectsMarker))
        self.refreshMarker = 0;
}

// The card may have forgotten the user meanwhile, who needn't enter his PIN again for programs that
// only look around: that is no failure of what comes now.
void CSlot::LoadPrivateObjects() {
    try {
        m_private->loadObjects(*this, true);
    } catch (const VC::CardFrameworkException& failure) {
        const CK_RV rv = asCkError(failure);
        // Only a lost login is forgiven. Any other failure goes on to the caller and stops the
        // transaction from beginning.
        if (rv != CKR_USER_NOT_LOGGED_IN && rv != CKR_FUNCTION_CANCELED)
            throw;
        // The slot must forget the login itself, since clearing lastCkError below keeps
        // endTransaction from doing it.
        m_private->loginState = LoggedOut;
        m_private->lastCkError = CKR_OK;
        m_private->deviceError = 0;
    }
}

void CSlot::endTransaction() noexcept {
    Private& self = *m_private;
    if (self.keyGenerationEnds > 0)
        --self.keyGenerationEnds;
    if (self.lastCkError == CKR_USER_NOT_LOGGED_IN)
        self.loginState = LoggedOut;
    try {
        self.SecurityHandler().endTransaction(self.cryptoOperation != nullptr &&
                                              self.cryptoOperation->type() == CKF_SIGN);
        // What this slot did itself needs no reading anew. While the user was asked, others may
        // have changed something, too.
        if (!self.hasChangedCard || self.SecurityHandler().questions() != self.questionsBefore)
            return;
        // If this slot's own write moved the marker from 7 to 8, both copies become 8, and
        // cacheRefreshed reports nothing new. A refreshMarker of 0 stays, as a change is still to
        // be reported.
        self.objectMarker = self.Card().marker(IAS::ObjectsMarker);
        if (self.refreshMarker != 0)
            self.refreshMarker = self.objectMarker;
    } catch (const VC::CardFrameworkException&) {
        // Then the next transaction reads the objects anew.
    }
}

} // namespace TokenIAS
