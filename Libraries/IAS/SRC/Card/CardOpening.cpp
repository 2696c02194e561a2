// How a card session begins.
#include "IAS/SRC/Applet/VlmAppletSelector.h"
#include "IAS/SRC/Card/ExtendedLength.h"
#include "IAS/SRC/Card/ResumedChannel.h"
#include "IAS/SRC/Card/SharedSession.h"
#include "IAS/SRC/Card/Switches.h"
#include "IAS/SRC/Commands/Failures.h"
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
constexpr char kDeviceAuthEntries[] = "3F000003";

bool Is(const VC::CardFrameworkException& failure, const char* text) {
    return std::strcmp(failure.GetDebugMessage(), text) == 0;
}

// When a process dies the service resets the card that it had, in the middle of what the next one
// sends.
bool MayPass(const VC::CardFrameworkException& failure) {
    return dynamic_cast<const SCU::PCSCResetException*>(&failure) != nullptr ||
           Is(failure, VC::ExcFormatNotSupported);
}

// Whether it would be no use to select the applet once more.
bool IsFinal(const VC::CardFrameworkException& failure) {
    constexpr const char* kTexts[] = {
        VC::ExcFail,         VC::ExcCardRemoved,        VC::ExcCancelledByUser,
        VC::ExcEndOfSession, VC::ExcFormatNotSupported, VC::ExcAuthMechBlocked};
    return std::any_of(std::begin(kTexts), std::end(kTexts),
                       [&](const char* text) { return Is(failure, text); });
}

bool HoldsCardInformation(const CApplicationTemplate& application) {
    const ByteVector prefix("E828BD080F", 5);
    return application.aid().substr(0, prefix.size()) == prefix;
}

} // namespace

SharedSession::SharedSession(std::shared_ptr<VlmTerminal> terminal,
                             const std::vector<ByteVector>& aids, bool isContactless,
                             IPasswordEntry& passwords)
    : m_terminal(std::move(terminal)), m_card(*m_terminal), m_isContactless(isContactless),
      m_cache(std::make_shared<CCardCache>(SharedNameOf(m_terminal->name()))),
      m_openingLock(SharedNameOf(m_terminal->name())),
      m_passwords(passwords, m_openingLock, [this] { return !SharedChannel().empty(); }),
      m_use(m_terminal->name()), m_fileCache(std::make_unique<CCiaFileCache>(*m_cache)),
      m_objectTable(std::make_unique<CObjectTable>(SharedNameOf(m_terminal->name()))) {
    m_terminal->setContactless(isContactless);
    try {
        Open(aids);
    } catch (const VC::CardFrameworkException& failure) {
        if (!MayPass(failure))
            throw;
        Open(aids);
    }
}

SharedSession::~SharedSession() = default;

void SharedSession::Open(const std::vector<ByteVector>& aids) {
    const CTransaction transaction(*m_terminal, false);
    const OpeningLock::Hold hold(m_openingLock);
    m_card.setSecureMessageHandler(nullptr);
    m_card.setAppletSelector(nullptr);
    m_card.onBeginTransaction();
    Reset();
    m_resetCount = m_terminal->resetCount();
    m_insertion = m_terminal->insertion();
    const Use use = CurrentUse();
    const bool isKnown = JoinOthers(use);

    m_selector = std::make_shared<VlmAppletSelector>(m_card, m_isContactless, m_passwords);
    m_selector->cache();
    const std::unique_ptr<ResumedChannel> resumed =
        isKnown && JoinSelection(aids) ? nullptr : SelectApplet(aids);
    AskOnce(NoTransportPin, [&] {
        m_selector->checkTransportPIN();
        return ByteVector();
    });
    m_firmwareVersion = AskFirmwareVersion();
    m_serialNumber = CCiaFile(m_card, CCiaPath::ofFile(kSerialNumber), m_fileCache.get()).read();
    const ByteVector aid = m_cache->aid();
    Require(aid.empty() || aid == m_selector->aid());

    const auto entries = [this] {
        return AskOnce(DeviceAuthEntries, [this] { return ReadDeviceAuthEntries(); });
    };
    m_deviceAuth = MakeDeviceAuth({m_card, m_selector, entries, CardSwitches::deviceAuthEntry(),
                                   m_serialNumber, [this] { return iccSerialNumber(); }});
    PrepareChannel(resumed != nullptr);
    const bool isUpToDate = SetUpLengths();
    if (!isUpToDate && (!isKnown || !JoinLastUpdate()))
        RefreshLastUpdate();
    ReadApplications();
    if (!m_selector->aid().empty())
        m_cache->setAid(m_selector->aid());
    m_card.setAppletSelector(m_selector);
    m_selector->cache();
    PublishChannel();
    Remember(use);
    m_objectsMarker = m_cache->marker(ObjectsMarker);
    m_authenticationsMarker = m_cache->marker(AuthenticationsMarker);
}

// Whether nobody else has used the card since the other processes did.
bool SharedSession::JoinOthers(const Use& use) {
    m_cache->check();
    const Use last = RememberedUse();
    const bool isKnown = !(last != use);
    if (last.insertion != use.insertion) {
        // It may hold the passwords of another card. From now on they are this one's, also when it
        // has to be opened once more.
        m_cache->clear();
        Remember({ByteVector(), use.insertion});
    } else if (!isKnown) {
        m_cache->setSmState(ByteVector());
        // Those who have the card open won't notice any more.
        m_cache->updateMarker(TriesMarker);
    }
    return isKnown;
}

// Takes the card for being where the other processes left it, as they do themselves. A card that
// isn't refuses the first command that needs it, and is brought back.
bool SharedSession::JoinSelection(const std::vector<ByteVector>& aids) {
    const ByteVector aid = m_cache->aid();
    if (m_isContactless || !SharedChannel().empty() ||
        std::find(aids.begin(), aids.end(), aid) == aids.end())
        return false;
    m_selector->joinAid(aid);
    m_card.setAppletSelector(m_selector);
    return true;
}

// Empty without the file.
std::optional<ByteVector> SharedSession::ReadDeviceAuthEntries() {
    try {
        return getSharedFile(CCiaPath::ofFile(kDeviceAuthEntries), true)->read();
    } catch (const SCU::IsoException& refusal) {
        return IsLasting(refusal) ? std::optional(ByteVector()) : std::nullopt;
    }
}

// Gives the channel of other processes if it was that which led to the applet.
std::unique_ptr<ResumedChannel> SharedSession::SelectApplet(const std::vector<ByteVector>& aids) {
    constexpr int kPause = 1000;
    for (int triesLeft = 3; triesLeft > 0; --triesLeft) {
        if (auto resumed = ResumeChannel(aids))
            return resumed;
        if (m_isContactless)
            EndForgottenChannel();
        try {
            if (m_isContactless || !m_selector->findSelectedAid(aids))
                m_selector->selectAid(aids);
            return nullptr;
        } catch (const SCU::PCSCException&) {
            throw;
        } catch (const VC::CardFrameworkException& failure) {
            // While a dialog was open another process may have got further.
            if (!SharedChannel().empty())
                continue;
            // What follows may still be readable.
            if (IsFinal(failure))
                return nullptr;
        }
        if (triesLeft > 1)
            Sleep(kPause);
    }
    return ResumeChannel(aids);
}

std::unique_ptr<ResumedChannel> SharedSession::ResumeChannel(const std::vector<ByteVector>& aids) {
    const ByteVector state = SharedChannel();
    if (state.empty())
        return nullptr;
    try {
        auto resumed = std::make_unique<ResumedChannel>(state);
        m_card.setSecureMessageHandler(resumed.get());
        m_card.smon();
        if (m_selector->findSelectedAid(aids))
            return resumed;
    } catch (const VC::CardFrameworkException&) {
    }
    m_card.setSecureMessageHandler(nullptr);
    m_cache->setSmState(ByteVector());
    return nullptr;
}

// From now on the card's channel is the one of this installation, with the keys of whichever was
// opened.
void SharedSession::PrepareChannel(bool isResumed) {
    if (isResumed || (!m_card.sm() && !m_isContactless)) {
        AdoptChannel();
    } else if (CardSwitches::enforceContactlessSM() || LastUpdateNeedsChannel()) {
        Authenticate();
    } else {
        AdoptChannel();
    }
    m_needsChannel = m_card.sm() && (m_isContactless || !m_deviceAuth.channel->interruptible());
}

// A card that still has somebody's channel would let its applet be selected without a
// password, and then refuse to be read. It ends the channel when a command isn't right.
void SharedSession::EndForgottenChannel() {
    ByteVector answer;
    unsigned short sw = 0;
    m_terminal->sendAPDU(0x0C, 0xA6, 0, 0, ByteVector("8E080000000000000000"), 0, answer, sw);
}

bool SharedSession::LastUpdateNeedsChannel() {
    constexpr int kChannel = 0x40;
    const int condition = ConditionOf(LastUpdateFile()->fileControlParameters(), kReadFile);
    return condition != kNever && (condition & kChannel) != 0;
}

// What is read from now on takes fewer commands then. Whether long ones work shows with the record
// of the last change: true if it was read.
bool SharedSession::SetUpLengths() {
    const ByteVector key("00");
    const CBerTlv known = m_cache->dataObject(CCardCache::LengthData, key);
    bool isRead = false;
    const auto read = [&] {
        RefreshLastUpdate();
        isRead = true;
    };
    const ByteVector lengths =
        SetUpExtendedLength(m_card, read, known.isNull() ? ByteVector() : known.data());
    if (known.isNull() && !lengths.empty())
        m_cache->setDataObject(CCardCache::LengthData, key, CBerTlv(0x04, lengths));
    return isRead;
}

// Passes over what can't be read.
void SharedSession::ReadApplications() {
    const ByteVector directory =
        CCiaFile(m_card, CCiaPath::ofFile(kApplications), m_fileCache.get()).readDirectory();
    m_applications.clear();
    for (const ByteVector& object : CBerTlv::objectsInFile(directory)) {
        try {
            const CApplicationTemplate application(object);
            if (HoldsCardInformation(application))
                m_applications.push_back(application);
        } catch (const VC::CardFrameworkException&) {
        }
    }
    Require(!m_applications.empty(), VC::ExcFormatNotSupported);
}

} // namespace IAS
