/*
 * Keeps what a slot's token needs whatever the kind of card: its status, the identity of card and
 * application, the lock over several calls and the logins. Slots may share the card unit, so
 * identity and lock hold weak references to the unit they were made with. lockCard merely counts;
 * the next CTokTransaction opens the transaction, and unlockCard or endCardLock closes it.
 */
#include "TokenPKCS15/TokenGeneric/Classes/tokinterface.h"

#include "CardTracker/CardState.h"
#include "CoreLib/CardFrameworkException.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCSmartCardComm.h"
#include "TokenPKCS15/TokenGeneric/Classes/P15CardTracker.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace {

constexpr std::size_t kUserTypes = 16;

// The first token gets 1, so the 0 with which a Listed starts fits none. The counter is atomic, so
// threads can't draw the same number.
CK_ULONG NewDeviceId() {
    static std::atomic<CK_ULONG> last{0};
    return ++last;
}

} // namespace

CTokInterface::CTokInterface() : m_deviceId(NewDeviceId()), m_scu(std::make_shared<CardObject>()) {}

CTokInterface::~CTokInterface() {
    endCardLock(); // other slots may keep the card
}

// ---- The card ----

bool CTokInterface::setStatus(const PCSCStatus& status) {
    // The identity contains the reader's name and the insertion, so a change of either makes it
    // stale.
    if (CardMoved(m_status.dwState, status.dwState) || status.strReader != m_status.strReader)
        m_identifiedCard.reset();
    m_status = status;
    return TOK_ANSWER(!status.strReader.empty());
}

SCU::CardCondition CTokInterface::cardCondition() const {
    return SCU::ConditionOf(m_scu != nullptr ? m_scu->GetCardHandle() : 0);
}

void CTokInterface::RequireCard() const {
    if (m_isLooking)
        throw SCU::LookInVain();
}

void CTokInterface::setAID(const SCU::AID& aid) {
    m_identifiedCard.reset();
    m_aid = aid;
}

const CardIdentity& CTokInterface::identity() {
    // The null check comes first: an expired reference also locks to null and would pass for a
    // match.
    if (m_scu != nullptr && m_identifiedCard.lock() == m_scu)
        return m_identity;
    m_identity = {};
    if (m_scu == nullptr || !m_scu->IsOpen(true))
        return m_identity;
    try {
        const VC::ByteVector serialNumber = m_scu->GetCardSerialNumber();
        // Two applications on one card differ in the second value, which includes the AID, but
        // agree in the last, the serial number alone.
        m_identity = {CardIdentity::HashOf(m_status.strReader),
                      CardIdentity::HashOf(m_aid.ToString() + "/" + serialNumber.ToString()),
                      InsertionOf(m_status), CardIdentity::HashOf(serialNumber.ToString())};
        // Set only after success, so that a failed read leaves an empty identity and the next call
        // tries again.
        m_identifiedCard = m_scu;
    } catch (const VC::CardFrameworkException& e) {
        TOK_ERROR(e.GetDebugMessage(), 0);
    }
    return m_identity;
}

void CTokInterface::unlockCard() {
    // After two lockCard calls the first unlock leaves 1, and the second ends the transaction.
    if (m_lockCount > 1)
        --m_lockCount;
    else
        endCardLock();
}

void CTokInterface::endCardLock() {
    m_lockCount = 0;
    // The card may have gone since.
    if (const std::shared_ptr<CardObject> card = m_lockedCard.lock())
        EndTransaction(*card);
    m_lockedCard.reset();
}

// Destructors call this, and an exception leaving one would end the program; hence it swallows
// them all.
void CTokInterface::EndTransaction(CardObject& card) {
    try {
        if (card.IsOpen(true))
            card.UnlockCardAccess();
    } catch (...) {
        // It has gone, or there is no memory left.
    }
}

// ---- Users ----

CK_RV CTokInterface::setIsLoggedElement(CK_USER_TYPE user, bool isLogged) {
    // With 16 types stored a new one is refused, while those already there can still be changed.
    if (m_logged.size() == kUserTypes && m_logged.count(user) == 0)
        return TOK_RESULT(CKR_GENERAL_ERROR);
    m_logged[user] = isLogged;
    if (user == CKU_USER)
        setUserLoggedStatus(isLogged);
    return CKR_OK;
}

bool CTokInterface::getIsLoggedElement(CK_USER_TYPE user) const {
    const auto found = m_logged.find(user);
    return found != m_logged.end() && found->second;
}

bool CTokInterface::isAtLeastOneUserLogged() const {
    return std::any_of(m_logged.begin(), m_logged.end(),
                       [](const auto& user) { return user.second; });
}

void CTokInterface::setUserLoggedStatus(bool isLogged) {
    m_isUserLogged = isLogged;
    if (!isLogged) // the file may be one that only the user may read
        m_remembered.fileData.free();
}

void CTokInterface::Logout() {
    m_isExternalLogin = false;
    m_logged.clear();
    setUserLoggedStatus(false);
}

// ---- Abilities ----

bool CTokInterface::IsAuthPathProtected(unsigned short pinLength, bool checkLength) {
    return TOK_ANSWER(m_pinPad.IsThere(m_scu.get()) && (!checkLength || m_pinPad.Takes(pinLength)));
}

bool CTokInterface::GetSecurePinInfo(CK_SECURE_PIN_INFO& info) {
    info = {};
    // The call is virtual, so a kind of card that overrides it decides here too. The length 0
    // isn't looked at.
    info.userChange = IsAuthPathProtected(0, false);
    return TOK_ANSWER(info.userChange != 0);
}

bool CTokInterface::UseBiometric() {
    std::vector<std::shared_ptr<BioUnit>> units;
    GetBioUnits(units);
    std::vector<FINGER_DATA> fingers;
    return TOK_ANSWER(!units.empty() && GetBioData(fingers) > 0);
}

CK_RV CTokInterface::Give(const VC::ByteVectorBase& result, CK_BYTE* out, CK_ULONG* length) {
    // The caller learns the full length in every case. For a result of 256 bytes and room for 128,
    // *length becomes 256 and nothing is copied.
    const CK_ULONG room = std::exchange(*length, static_cast<CK_ULONG>(result.size()));
    if (out == nullptr)
        return CKR_OK;
    if (room < *length)
        return CKR_BUFFER_TOO_SMALL;
    std::copy_n(result.begin(), result.size(), out);
    return CKR_OK;
}
