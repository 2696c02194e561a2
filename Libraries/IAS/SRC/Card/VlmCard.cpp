/*
 * Joins the token layer's calls to the session that holds the card, and adds the rules for
 * transactions and access conditions. At the start of a transaction the session reports what has
 * changed, and the lists built from older contents are dropped accordingly. Conditions go through
 * establishSC to the registered handler, which may call back into this object; the flags and the
 * set of pending conditions in Private carry the state between those nested calls.
 */
#include "IAS/SRC/Card/VlmCard.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Applet/VlmAppletSelector.h"
#include "IAS/SRC/Card/Switches.h"
#include "IAS/SRC/Card/VlmCardPrivate.h"
#include "IAS/SRC/Commands/Failures.h"

#include <algorithm>
#include <exception>
#include <tuple>
#include <utility>

namespace IAS {

namespace {

// A condition for which the handler is at work. Objects of a card may protect each other: where
// that leads back to a condition, the card decides.
class Pending {
public:
    using Conditions = std::set<std::pair<int, CCioSecurityCondition>>;

    // None and Always are not entered, so they never count as a circle. For others a failed
    // insertion means that an outer call is already at work on the same pair.
    Pending(Conditions& all, const Conditions::value_type& condition) : m_all(all) {
        const auto type = condition.second.type();
        if (type != CCioSecurityCondition::None && type != CCioSecurityCondition::Always)
            std::tie(m_entry, m_isNew) = all.insert(condition);
    }
    ~Pending() {
        // Only the call that made the entry removes it. A nested duplicate has an iterator to the
        // outer call's entry and must leave it there.
        if (m_isNew && m_entry != m_all.end())
            m_all.erase(m_entry);
    }
    Pending(const Pending&) = delete;
    Pending& operator=(const Pending&) = delete;

    bool isInCircle() const { return !m_isNew; }

private:
    Conditions& m_all;
    Conditions::iterator m_entry = m_all.end();
    bool m_isNew = true;
};

} // namespace

// Private receives *this while m_private is still unset, so its constructor may keep the reference
// but must not call methods that go through m_private.
VlmCard::VlmCard(SCU::PCSCWrapper& pcsc, const std::vector<VC::ByteVector>& aids,
                 bool isContactless, bool usesTransactions, const CardServices& services)
    : m_private(std::make_unique<Private>(*this,
                                          std::make_shared<VlmTerminal>(pcsc, usesTransactions),
                                          aids, isContactless, services)) {}

VlmCard::VlmCard(const std::string& reader, const std::vector<VC::ByteVector>& aids,
                 bool isContactless, bool usesTransactions, const CardServices& services,
                 SCU::PCSCWrapper* asked)
    : m_private(std::make_unique<Private>(
          *this, std::make_shared<VlmTerminal>(reader, usesTransactions, asked), aids,
          isContactless, services)) {}

// Defined here because unique_ptr needs the complete Private to delete it.
VlmCard::~VlmCard() = default;

void VlmCard::onBeginTransaction() const {
    const SharedSession::Changes changes = m_private->session.Begin();
    // When both kinds of change are reported, only Reset runs.
    if (changes.ofObjects)
        m_private->Reset();
    else if (changes.ofAuthentications)
        forgetAuthentications();
}

void VlmCard::forgetAuthentications() const {
    for (const std::unique_ptr<Cia>& cia : m_private->cias)
        cia->ForgetAuthentications();
}

bool VlmCard::onBeginLook() const {
    return m_private->session.BeginLook();
}

bool VlmCard::onResume() const {
    return m_private->session.Resume();
}

void VlmCard::onEndLook() const {
    m_private->session.EndLook();
}

void VlmCard::onEndTransaction() const {
    m_private->session.End();
}

CIasTerminal& VlmCard::terminal() const {
    return m_private->session.terminal();
}

CCard& VlmCard::ciaCard() {
    return m_private->session.card();
}

// Some overlook that the user couldn't be asked, and send further commands.
void VlmCard::leaveDuring(const std::function<void()>& wait) {
    // Gives up the card while `wait` runs and takes it back afterwards, whether or not `wait`
    // threw. The new transaction may reset the lists, so callers must fetch their records again.
    VlmTerminal& terminal = m_private->session.terminal();
    if (!terminal.transactionActive())
        return wait();
    // Asked before the transaction ends, to be compared with the state after the new one has
    // begun.
    const bool wasProtected = ciaCard().sm();
    Succeeds([this] { onEndTransaction(); });
    terminal.endTransaction();
    std::exception_ptr failure;
    try {
        wait();
    } catch (...) {
        // Held back so that the caller, which expects an active transaction, gets it back before
        // the exception goes on.
        failure = std::current_exception();
    }
    try {
        terminal.beginTransaction();
        incrementTransactionCount();
        onBeginTransaction();
        if (wasProtected && !ciaCard().sm())
            secureMessaging(true);
    } catch (...) {
        // A failure of `wait` takes precedence over one in starting again; the latter is thrown
        // only when `wait` succeeded.
        if (!failure)
            throw;
    }
    if (failure)
        std::rethrow_exception(failure);
}

std::shared_ptr<CCardCache> VlmCard::cardCache() const {
    return m_private->session.cache();
}

void VlmCard::registerSecurityHandler(ISecurityHandler* handler) {
    m_private->handler = handler;
}

void VlmCard::establishSC(int cia, const CCioSecurityCondition& condition, bool force) {
    ISecurityHandler* const handler = m_private->handler;
    // Without a handler this returns normally with nothing established, which
    // withoutAuthenticating relies on.
    if (handler == nullptr)
        return;
    // The application is part of the entry: the same condition in another application is no
    // circle.
    const Pending pending(m_private->pending, {cia, condition});
    if (pending.isInCircle())
        return;
    if (handler->establish(*this, cia, condition, force))
        return;
    // Cleared before the throw, so that the choice doesn't carry over to the next operation.
    setUseSignPin(false);
    throw VC::CardFrameworkException(VC::ExcNoAccess);
}

bool VlmCard::establishAuthRef(int cia, const CCioAuthReference& reference) {
    enum Method : int { Channel = 0x01, Terminal = 0x02 };
    const int methods = reference.authMethod();
    // Accepts 1, 2 and 3. With 5, for example, bit 4 remains after the mask, and the answer is
    // false without a command for the channel.
    if (methods == 0 || (methods & ~(Channel | Terminal)) != 0)
        return false;
    if ((methods & Terminal) != 0 &&
        !m_private->SetUp(cia).seReferencesMwDeviceAuth(reference.seIdentifier()))
        return false;
    // Reached for Terminal alone, too: both methods turn on secure messaging.
    secureMessaging(true);
    return true;
}

bool VlmCard::establishAssumed(int cia, const CCioSecurityCondition& condition) {
    struct Assumption {
        Private& card;
        // Runs on an exception as well, so a failed attempt can't leave later calls of
        // assumeVerified answering true.
        ~Assumption() { card.mayAssumeVerified = false; }
    } const assumption{*m_private};
    m_private->mayAssumeVerified = true;
    // The mark outlasts each call, so an earlier one must be cleared before establishSC. An
    // assumeVerified made within establishSC sets it, and it becomes the result.
    m_private->hasAssumedVerified = false;
    establishSC(cia, condition, false);
    return m_private->hasAssumedVerified;
}

bool VlmCard::assumeVerified() {
    // Asking has an effect: a true answer is recorded as relied upon and reported by
    // establishAssumed.
    if (m_private->mayAssumeVerified)
        m_private->hasAssumedVerified = true;
    return m_private->mayAssumeVerified;
}

void VlmCard::withoutAuthenticating(const std::function<void()>& work) {
    struct Handler {
        // Must stay declared before `before`, whose initializer reads through it. The destructor
        // puts the handler back even if `work` throws, and nested uses restore in reverse order.
        ISecurityHandler*& current;
        ISecurityHandler* const before = std::exchange(current, nullptr);
        ~Handler() { current = before; }
    } const none{m_private->handler};
    work();
}

void VlmCard::setUseSignPin(bool use) {
    m_private->useSignPin = use;
}

bool VlmCard::isUsingSignPin() const {
    return m_private->useSignPin;
}

bool VlmCard::isPaceWithGlobalPinAuthentication() const {
    return m_private->session.selector().isPaceWithGlobalPinAuthentication();
}

bool VlmCard::paceActive() const {
    return cardCache()->paceActive();
}

void VlmCard::logout() {
    // That the card has proved itself to the terminal opens nothing.
    const auto isEnded = [](const std::shared_ptr<IAuth>& authentication) {
        return authentication->type() == IAuth::InternalAuth || authentication->logout();
    };
    const bool areEnded = Succeeds([&] {
        for (int cia = 0; cia < numCia(); ++cia) {
            const auto authentications = enumAuth(cia);
            // One authentication that doesn't end is enough to break off the loop, and the whole
            // card is then reset instead.
            VC::Require(std::all_of(authentications.begin(), authentications.end(), isEnded));
        }
    });
    if (!areEnded)
        m_private->session.ResetCard();
}

int VlmCard::numCia() const {
    return static_cast<int>(m_private->cias.size());
}

std::string VlmCard::model(int) const {
    // Firmware 3.0 gives "Vellum V2", 3.1 "Vellum V3" and 4.0 "Vellum V4"; the application makes
    // no difference.
    const auto [major, minor] = firmwareVersion();
    if (major > 3)
        return "Vellum V4";
    return major == 3 && minor > 0 ? "Vellum V3" : "Vellum V2";
}

VC::ByteVector VlmCard::serialNumber() const {
    return m_private->session.serialNumber();
}

VC::ByteVector VlmCard::iccSerialNumber() const {
    return m_private->session.iccSerialNumber();
}

std::pair<int, int> VlmCard::hardwareVersion() const {
    const VC::ByteVector atr = terminal().atr();
    // Bytes missing from a short answer to reset count as 0, so an empty one gives {0, 0}.
    const auto byte = [&](int i) { return i < atr.size() ? atr[i] : 0; };
    return {byte(0), byte(1)};
}

std::pair<int, int> VlmCard::firmwareVersion() const {
    return m_private->session.firmwareVersion();
}

void VlmCard::autoUpdateCardCf(bool on) {
    m_private->autoUpdateCardCf = on;
}

unsigned VlmCard::marker(MarkerCounter counter) const {
    return m_private->session.marker(counter);
}

unsigned VlmCard::updateMarker(MarkerCounter counter) const {
    return m_private->session.updateMarker(counter);
}

// Without an application and a path it is the master file.
void VlmCard::selectDF(const CCiaPath& path, CFileControlParameters* fcp) const {
    // Both parts must be empty: with an application given, an empty path is handed on as it is.
    const bool isRoot = path.aid().empty() && path.efidOrPath().empty();
    m_private->session.card().selectDF(path.aid(),
                                       isRoot ? VC::ByteVector("3F00") : path.efidOrPath(), fcp);
}

void VlmCard::selectEF(const CCiaPath& path, CFileControlParameters* fcp) const {
    m_private->session.card().selectEF(path.aid(), path.efidOrPath(), fcp);
}

bool VlmCard::isContactless() const {
    return m_private->session.isContactless();
}

void VlmCard::secureMessaging(bool on) const {
    m_private->session.secureMessaging(on);
}

void VlmCard::leaveOtherAid() const {
    m_private->session.selector().leaveOtherAid();
}

bool VlmCard::getPINProtectFreeKeys() {
    // A setting of the installation, not of this card: all cards in the process get the same
    // answer.
    return CardSwitches::pinProtectFreeKeysCtl();
}

bool VlmCard::allowLowerSizeKeyGen() {
    return CardSwitches::allowLowerSizeKeyGen();
}

CObjectTable& VlmCard::objectTable() {
    return m_private->session.objectTable();
}

} // namespace IAS
