#include "IAS/SRC/Applet/VlmAppletSelector.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Applet/AccessPasswords.h"
#include "IAS/SRC/Applet/ISmDualAuth.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/IasSecureMessaging.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <exception>

namespace IAS {

namespace {

using VC::ByteVector;
using VC::Require;

constexpr int kNeedsCsd = 0x6985;

// How long the card's answer about its applet is: 0 until a card has refused that. Cards of
// one kind agree, so all of the process share it.
std::atomic<unsigned char> g_aidAnswerLength{0};

void Select(CCard& card, const ByteVector& aid) {
    constexpr unsigned char kByName = 0x04;
    card.select(kByName, 0x00, aid);
}

// Opens the channel and nothing else.
void Open(CSecureMessaging& channel, CCard& card) {
    if (auto* const dual = dynamic_cast<ISmDualAuth*>(&channel))
        dual->establishNoAuth(card);
    else
        channel.establish(card);
}

// The status word that a failure is about; 0 for another one.
int StatusIn(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const SCU::IsoException& e) {
        return e.sw12();
    } catch (...) {
        return 0;
    }
}

// The card's channel and protection as they were, and what was selected.
class Before {
public:
    explicit Before(CCiaCard& card)
        : m_card(card), m_before(card), m_flags(card.sm() ? Channel()->flags() : 0),
          m_isPace(IsPace()) {}
    ~Before() {
        if (isProtected())
            Channel()->setFlags(m_flags);
    }
    Before(const Before&) = delete;
    Before& operator=(const Before&) = delete;

    bool isProtected() const { return m_before.sm(); }
    CSecureMessaging* Channel() const { return m_before.secureMessageHandler(); }
    // Whether a password has opened the channel.
    bool isPace() const { return m_isPace; }

    void RestoreProtection() const { Protect(Channel(), isProtected()); }
    // Selects it again, under the protection that there is now.
    void Reselect() const {
        CSecureMessaging* const channel = m_card.secureMessageHandler();
        const bool isProtecting = m_card.sm();
        m_card = m_before;
        Protect(channel, isProtecting);
        m_card.reselectCurrent();
    }

private:
    void Protect(CSecureMessaging* channel, bool isOn) const {
        m_card.setSecureMessageHandler(channel);
        if (isOn)
            m_card.smon();
        else
            m_card.smoff();
    }
    bool IsPace() const {
        const auto* const channel = dynamic_cast<const CIasSecureMessaging*>(Channel());
        return isProtected() && channel != nullptr &&
               channel->iasVersion() == CIasSecureMessaging::Version3;
    }

    CCiaCard& m_card;
    const CCiaCard m_before;
    const int m_flags;
    const bool m_isPace;
};

} // namespace

class VlmAppletSelector::Private {
public:
    Private(CCiaCard& cardObject, bool contactless, IPasswordEntry& entry)
        : card(cardObject), isContactless(contactless), passwords(cardObject, entry) {}

    void SelectFirst(const std::vector<ByteVector>& aids);
    bool SelectAgain(const Before& before, bool check);
    ByteVector CurrentAid(const ByteVector& expected);

    // Runs a selection. When it fails the card object is protected as before.
    template <typename Selection>
    auto Run(Selection select) {
        const Before before(card);
        const Selecting selecting(*this);
        try {
            return select(before);
        } catch (...) {
            before.RestoreProtection();
            card.CCiaCard::onBeginTransaction();
            throw;
        }
    }

    CCiaCard& card;
    const bool isContactless;
    AccessPasswords passwords;
    ByteVector aid;
    bool isSelecting = false;

private:
    class Selecting {
    public:
        explicit Selecting(Private& selector) : m_selector(selector) {
            selector.isSelecting = true;
        }
        ~Selecting() { m_selector.isSelecting = false; }
        Selecting(const Selecting&) = delete;
        Selecting& operator=(const Selecting&) = delete;

    private:
        Private& m_selector;
    };

    int TrySelect(const ByteVector& name);
    void MeetCondition(int sw);
    bool IsStillSelected(const Before& before);
    std::exception_ptr TryToOpen(CSecureMessaging& channel);
    bool OpenAccess(const Before& before);
    void SelectApplet(const Before& before, bool isConditionMet);
    void OpenChannelAgain(const Before& before);
};

int VlmAppletSelector::Private::TrySelect(const ByteVector& name) {
    try {
        Select(card, name);
        return StatusWord::Success;
    } catch (const SCU::IsoException& e) {
        return e.sw12();
    }
}

// Does what the card wants before it lets the applet be selected.
void VlmAppletSelector::Private::MeetCondition(int sw) {
    constexpr int kNeedsChannel = 0x6982;
    constexpr int kChannelLost = 0x6999;
    if (sw == kNeedsChannel || sw == kChannelLost)
        return passwords.OpenPaceChannel();
    if (sw == kNeedsCsd)
        return passwords.PresentCsd();
    throw SCU::IsoException(static_cast<unsigned short>(sw), "IsoException");
}

void VlmAppletSelector::Private::SelectFirst(const std::vector<ByteVector>& aids) {
    bool isConditionMet = false;
    card.smoff();
    for (const ByteVector& name : aids) {
        int sw = TrySelect(name);
        if (sw != StatusWord::Success && !StatusWord::IsMissing(sw)) {
            Require(!isConditionMet, VC::ExcFormatNotSupported);
            isConditionMet = true;
            MeetCondition(sw);
            sw = TrySelect(name);
        }
        if (sw == StatusWord::Success) {
            aid = name;
            return;
        }
        Require(StatusWord::IsMissing(sw), VC::ExcFormatNotSupported);
    }
    throw VC::CardFrameworkException(VC::ExcFormatNotSupported);
}

// Empty when the card doesn't tell. Some want to be asked for exactly as much as they have.
ByteVector VlmAppletSelector::Private::CurrentAid(const ByteVector& expected) {
    constexpr int kBeforeAid = 8;
    const auto ask = [&](unsigned char length) {
        const CCardCommand query(static_cast<unsigned char>(card.logicalChannel()), 0xA6, 0, 0);
        const ByteVector answer = card.sendReceive(query, length).data;
        Require(answer.size() > kBeforeAid);
        return answer.substr(kBeforeAid, answer.size());
    };
    const auto usual = static_cast<unsigned char>(expected.size() + kBeforeAid);
    int length = 0;
    try {
        return ask(g_aidAnswerLength != 0 ? g_aidAnswerLength.load() : usual);
    } catch (const SCU::IsoException& e) {
        if (const auto told = StatusWord::RightLength(e.sw12()))
            length = *told;
        else if (e.sw12() == StatusWord::WrongLength && !aid.empty())
            length = aid.size() + kBeforeAid;
        else
            return ByteVector();
    }
    try {
        const ByteVector current = ask(static_cast<unsigned char>(length));
        g_aidAnswerLength = static_cast<unsigned char>(length);
        return current;
    } catch (const SCU::IsoException&) {
        return ByteVector();
    }
}

bool VlmAppletSelector::Private::SelectAgain(const Before& before, bool check) {
    if (check && IsStillSelected(before))
        return false;
    SelectApplet(before, OpenAccess(before));
    OpenChannelAgain(before);
    return true;
}

// With the channel of before open again.
bool VlmAppletSelector::Private::IsStillSelected(const Before& before) {
    std::exception_ptr failure;
    bool isReopened = false;
    if (before.isProtected()) {
        CSecureMessaging& channel = *before.Channel();
        // A card that has left the applet has lost the channel, too.
        channel.setFlags(channel.flags() & ~CSecureMessaging::Reestablish);
        isReopened = !channel.active();
        if (isReopened)
            failure = TryToOpen(channel);
    }
    if (failure && StatusIn(failure) == kNeedsCsd)
        return false;
    if (CurrentAid(aid) != aid)
        return false;
    if (failure) {
        // It may need another channel, that a password opens.
        if (!passwords.hasPace() && !before.isPace())
            std::rethrow_exception(failure);
        return false;
    }
    // PACE reads a file of its own.
    if (isReopened && before.isPace())
        before.Reselect();
    return true;
}

std::exception_ptr VlmAppletSelector::Private::TryToOpen(CSecureMessaging& channel) {
    card.smoff();
    try {
        Open(channel, card);
        return nullptr;
    } catch (...) {
        return std::current_exception();
    }
}

// Whether that took a password, which a card that still refuses doesn't want.
bool VlmAppletSelector::Private::OpenAccess(const Before& before) {
    if (passwords.hasPace() || before.isPace()) {
        passwords.OpenPaceChannel();
        return true;
    }
    card.smoff();
    if (!passwords.hasCsd())
        return false;
    passwords.PresentCsd();
    return true;
}

void VlmAppletSelector::Private::SelectApplet(const Before& before, bool isConditionMet) {
    // A plain command would end the channel that is wanted.
    if (!isContactless && !before.isPace())
        card.smoff();
    for (;;) {
        try {
            Select(card, aid);
            return before.Reselect();
        } catch (const SCU::IsoException& e) {
            if (isConditionMet)
                throw;
            isConditionMet = true;
            MeetCondition(e.sw12());
        }
    }
}

void VlmAppletSelector::Private::OpenChannelAgain(const Before& before) {
    if (!before.isProtected())
        return before.RestoreProtection();
    if (before.isPace())
        return Require(card.sm(), VC::ExcNoAccess);
    // Within the channel that a password has opened, if there is one.
    Open(*before.Channel(), card);
}

// ---- The selector ----

VlmAppletSelector::VlmAppletSelector(CCiaCard& card, bool isContactless, IPasswordEntry& passwords)
    : m_private(std::make_unique<Private>(card, isContactless, passwords)) {}

VlmAppletSelector::~VlmAppletSelector() = default;

ByteVector VlmAppletSelector::aid() const {
    return m_private->aid;
}

void VlmAppletSelector::selectAid(const std::vector<ByteVector>& aids) {
    m_private->Run([&](const Before&) { m_private->SelectFirst(aids); });
    m_private->card.CCiaCard::onBeginTransaction();
}

bool VlmAppletSelector::findSelectedAid(const std::vector<ByteVector>& aids) {
    const ByteVector current = m_private->CurrentAid(aids.empty() ? ByteVector() : aids.front());
    if (current.empty() || std::find(aids.begin(), aids.end(), current) == aids.end())
        return false;
    m_private->aid = current;
    return true;
}

void VlmAppletSelector::joinAid(const ByteVector& aid) {
    m_private->aid = aid;
}

bool VlmAppletSelector::selectAid(bool check) {
    Require(!m_private->aid.empty(), VC::ExcFunctionNotAllowed);
    return m_private->Run(
        [&](const Before& before) { return m_private->SelectAgain(before, check); });
}

void VlmAppletSelector::leaveOtherAid() {
    // With another applet the card would have ended the channel.
    if (m_private->card.sm())
        return;
    m_private->Run([&](const Before& before) {
        const ByteVector& aid = m_private->aid; // it may be the beginning of a longer one
        const ByteVector current = m_private->CurrentAid(aid);
        if (!current.empty() && current.substr(0, aid.size()) != aid)
            m_private->SelectAgain(before, false);
    });
}

bool VlmAppletSelector::isSelecting() const {
    return m_private->isSelecting;
}

void VlmAppletSelector::checkTransportPIN() {
    m_private->passwords.PresentTransportPin();
}

bool VlmAppletSelector::isPaceWithGlobalPinAuthentication() const {
    return m_private->passwords.hasPacePin();
}

ByteVector VlmAppletSelector::firmware() const {
    constexpr unsigned char kLength = 10;
    try {
        return CBerTlv(m_private->card.getData(0xDF, 0x30, kLength, false)).data();
    } catch (const VC::CardFrameworkException&) {
        return ByteVector();
    }
}

std::pair<int, int> VlmAppletSelector::useFirmware(const ByteVector& firmware) const {
    if (firmware.empty())
        return {-1, -1};
    CCiaCard& card = m_private->card;
    int major = 0;
    int minor = 0;
    std::sscanf(VC::AsString(firmware).c_str(), "%9d.%9d", &major, &minor);
    if (major >= 5 && minor >= 2)
        card.useScheme2_32Bytes();
    else
        card.useScheme2_16Bytes();
    return {major, minor};
}

void VlmAppletSelector::cache() {
    const ByteVector aid = m_private->passwords.Share();
    if (m_private->aid.empty())
        m_private->aid = aid;
}

} // namespace IAS
