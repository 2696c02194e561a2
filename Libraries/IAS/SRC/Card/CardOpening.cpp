// How a card session begins.
#include "IAS/SRC/Applet/VlmAppletSelector.h"
#include "IAS/SRC/Card/CardSession.h"
#include "IAS/SRC/Card/ResumedChannel.h"
#include "IAS/SRC/Card/Switches.h"
#include "IAS/SRC/Commands/Sleep.h"
#include "IAS/SRC/Commands/Transaction.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

#include <algorithm>
#include <cstring>

namespace IAS {

using VC::ByteVector;
using VC::Require;

namespace {

constexpr char kApplications[] = "2F00";
constexpr char kSerialNumber[] = "3F000001";
constexpr char kDeviceAuthEntries[] = "3F000003";

CCiaPath File(const char* path) {
    return {ByteVector(0), ByteVector(path, 4)};
}

std::string SharedName(const CTerminal& terminal) {
    return "IASVLM_" + terminal.name();
}

bool Is(const VC::CardFrameworkException& failure, const char* text) {
    return std::strcmp(failure.GetDebugMessage(), text) == 0;
}

// When a process dies the service resets the card that it had, in the middle of what the next one
// sends.
bool MayPass(const VC::CardFrameworkException& failure) {
    return dynamic_cast<const SCU::PCSCResetException*>(&failure) != nullptr ||
           Is(failure, VC::ExcFormatNotSupported);
}

// Whether it would be no use to select the application once more.
bool IsFinal(const VC::CardFrameworkException& failure) {
    constexpr const char* kTexts[] = {VC::ExcFail, VC::ExcCardRemoved, VC::ExcCancelledByUser,
                                      VC::ExcFormatNotSupported, VC::ExcAuthMechBlocked};
    return std::any_of(std::begin(kTexts), std::end(kTexts),
                       [&](const char* text) { return Is(failure, text); });
}

bool HoldsCardInformation(const CApplicationTemplate& application) {
    const ByteVector prefix("E828BD080F", 5);
    return application.aid().substr(0, prefix.size()) == prefix;
}

} // namespace

CardSession::CardSession(std::shared_ptr<VlmTerminal> terminal, const std::vector<ByteVector>& aids,
                         bool isContactless, IPasswordEntry& passwords)
    : m_terminal(std::move(terminal)), m_card(*m_terminal), m_isContactless(isContactless),
      m_cache(std::make_shared<CCardCache>(SharedName(*m_terminal))),
      m_openingLock(SharedName(*m_terminal)), m_passwords(passwords, m_openingLock),
      m_use(m_terminal->name()), m_fileCache(std::make_unique<CCiaFileCache>(*m_cache)),
      m_objectTable(std::make_unique<CObjectTable>(SharedName(*m_terminal))) {
    m_terminal->setContactless(isContactless);
    try {
        Open(aids);
    } catch (const VC::CardFrameworkException& failure) {
        if (!MayPass(failure))
            throw;
        Open(aids);
    }
}

CardSession::~CardSession() = default;

void CardSession::Open(const std::vector<ByteVector>& aids) {
    const CTransaction transaction(*m_terminal, false);
    const OpeningLock::Hold hold(m_openingLock);
    m_card.setSecureMessageHandler(nullptr);
    m_card.onBeginTransaction();
    Reset();
    m_resetCount = m_terminal->resetCount();
    const Use use = CurrentUse();
    const bool isKnown = JoinOthers(use);

    m_selector = std::make_shared<VlmAppletSelector>(m_card, m_isContactless, m_passwords);
    m_selector->cache();
    const std::unique_ptr<ResumedChannel> resumed = SelectApplication(aids);
    m_selector->checkTransportPIN();
    m_firmwareVersion = m_selector->getFirmwareVersion();
    m_serialNumber = CCiaFile(m_card, File(kSerialNumber), m_fileCache.get()).read();
    const ByteVector aid = m_cache->aid();
    Require(aid.empty() || aid == m_selector->aid());

    ByteVector entries(0);
    try {
        entries = getSharedFile(File(kDeviceAuthEntries), true)->read();
    } catch (const SCU::IsoException&) {
    }
    m_deviceAuth = MakeDeviceAuth({m_card, m_selector, entries, CardSwitches::deviceAuthEntry(),
                                   m_serialNumber, [this] { return iccSerialNumber(); }});
    PrepareChannel(resumed != nullptr);

    m_lastUpdate = m_cache->lastUpdate();
    if (isKnown && IsWhole(m_lastUpdate))
        m_objectTable->init(m_lastUpdate);
    else
        RefreshLastUpdate();
    ReadApplications();
    Require(CurrentUse().insertion == use.insertion, VC::ExcCardRemoved);
    if (!m_selector->aid().empty())
        m_cache->setAid(m_selector->aid());
    m_card.setAppletSelector(m_selector);
    m_selector->cache();
    PublishChannel();
    Remember(use);
    RememberMarkers();
}

// Whether nobody else has used the card since the other processes did.
bool CardSession::JoinOthers(const Use& use) {
    m_cache->check();
    const Use last = RememberedUse();
    // It may hold the passwords of another card.
    if (last.insertion != use.insertion)
        m_cache->clear();
    else if (last.user != use.user)
        m_cache->setSmState(ByteVector(0));
    return last.insertion == use.insertion && last.user == use.user;
}
