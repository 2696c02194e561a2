#include "IAS/SRC/Applet/AccessPasswords.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/Terminal.h"
#include "IAS/SRC/SharedState/CardCache.h"
#include "Platform/config_file.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

#include <winscard.h>

namespace IAS {

namespace {

using VC::ByteVector;

constexpr int kChannelFlags = CSecureMessaging::kProtection | CSecureMessaging::Reestablish;

// What the card cache calls the kinds of secrets; those of PACE have their own numbers.
constexpr int kNoSecret = 0;
constexpr int kCsdSecret = IPasswordVerifier::Csd;

// With which passwords a card does PACE.
enum PaceSupportBit : int { kMrz = 1, kCan = 2, kPin = 4, kSuspendedPin = 8 };

// A number from 0 to 255. Others count as not set.
unsigned char Setting(const char* key, unsigned char otherwise) {
    const VC::ConfigHandle section(SYS_ConfigOpen("SCU/SCUIasVellumV4"));
    const std::int32_t value = VC::ConfigInt(section.get(), key, otherwise);
    return value >= 0 && value <= 0xFF ? static_cast<unsigned char>(value) : otherwise;
}

ByteVector Padded(const ByteVector& pin, const char* lengthKey, const char* paddingKey) {
    ByteVector padded = pin;
    padded.resize(Setting(lengthKey, 8), Setting(paddingKey, 0));
    return padded;
}

unsigned char TransportPinId() {
    return Setting("TransportPinID", 17);
}

CSmPaceAuth::PasswordType PaceTypeOf(IPasswordVerifier::Type type) {
    return type == IPasswordVerifier::Mrz   ? CSmPaceAuth::Mrz
           : type == IPasswordVerifier::Can ? CSmPaceAuth::Can
                                            : CSmPaceAuth::Pin;
}

bool IsInterruption(const SCU::SCardCommException& e) {
    return e.GetReturnCode() == SCARD_W_RESET_CARD || e.GetReturnCode() == SCARD_E_COMM_DATA_LOST;
}

} // namespace

AccessPasswords::~AccessPasswords() {
    ForgetPace();
}

// ---- Asking ----

void AccessPasswords::TakeTurn(const IPasswordEntry::Use& use) {
    // A dialog that fails may have left the card to others.
    struct Resumption {
        ~Resumption() {
            try {
                if (passwords.m_isStopped)
                    passwords.startTransaction();
            } catch (...) {
            }
        }
        AccessPasswords& passwords;
    } const resumption{*this};
    m_entry.takeTurn(*this, use);
}

void AccessPasswords::AskForPace(const Ask& ask) {
    const int support = PaceSupport();
    if (support == 0)
        return;
    ask((support & kPin) != 0 ? Pin : (support & kCan) != 0 ? Can : Mrz);
    if ((support & kSuspendedPin) != 0)
        ask(PinAfterCan);
    Give();
}

int AccessPasswords::PaceSupport() {
    int support = 0;
    try {
        m_pace.setFlags(kChannelFlags);
        m_pace.getPaceSupport(m_card, support);
    } catch (const SCU::SCardCommException&) {
        ForgetPace();
        throw;
    } catch (...) {
        ForgetPace();
        return 0;
    }
    return support;
}

std::string AccessPasswords::reader() const {
    return m_card.terminal().name();
}

void AccessPasswords::stopTransaction() {
    m_isStopped = true;
    m_card.terminal().endTransaction();
}

void AccessPasswords::startTransaction() {
    m_isStopped = false;
    m_card.CCiaCard::onBeginTransaction();
    m_card.terminal().beginTransaction();
}

bool AccessPasswords::connectionExists() {
    constexpr int kUnusedChannel = 3;
    const int channel = m_card.logicalChannel();
    bool exists = true;
    m_card.setLogicalChannel(kUnusedChannel);
    try {
        m_card.readBinary(0, 1);
    } catch (const SCU::IsoException&) {
    } catch (const VC::CardFrameworkException&) {
        exists = false;
    }
    m_card.setLogicalChannel(channel);
    return exists;
}

bool AccessPasswords::verifyPassword(Type type, const ByteVector& password) {
    WithCache([](CCardCache& cache) { cache.updateMarker(TriesMarker); });
    switch (type) {
    case Mrz:
    case Can:
    case Pin:
    case PinAfterCan:
        return !password.empty() && VerifyPace(type, password);
    case Csd:
        try {
            SendCsd(password);
            m_csd.put(password);
        } catch (const VC::CardFrameworkException&) {
            m_csd.clear();
        }
        return hasCsd();
    case TransportPin:
        try {
            m_card.verify(TransportPinId(),
                          Padded(password, "TransportPinLength", "TransportPinPadding"));
            return true;
        } catch (const VC::CardFrameworkException&) {
            return false;
        }
    }
    throw VC::CardFrameworkException(VC::ExcFail);
}

bool AccessPasswords::checkTransportPinStatus() {
    m_card.verify(TransportPinId(), CCard::nodata);
    return true;
}

// ---- PACE ----

void AccessPasswords::SetPacePassword(CSmPaceAuth::PasswordType type, const ByteVector& password) {
    m_pace.setFlags(kChannelFlags);
    m_pace.setPacePassword(type, password);
    m_hasPacePassword = true;
}

ByteVector AccessPasswords::PacePassword() const {
    CSmPaceAuth::PasswordType type{};
    ByteVector password;
    m_pace.getPacePassword(type, password);
    return password;
}

bool AccessPasswords::hasPacePin() const {
    CSmPaceAuth::PasswordType type{};
    ByteVector password;
    m_pace.getPacePassword(type, password);
    return hasPace() && type == CSmPaceAuth::Pin;
}

void AccessPasswords::ForgetPace() {
    if (m_card.secureMessageHandler() == &m_pace)
        m_card.setSecureMessageHandler(nullptr);
    m_pace = CSmPaceAuth();
    m_hasPacePassword = false;
}

void AccessPasswords::OpenPaceChannel() {
    if (OpensWithKnownPassword())
        return;
    TakeTurn([this](const Ask& ask) {
        if (!OpensWithKnownPassword())
            AskForPace(ask);
    });
}

bool AccessPasswords::OpensWithKnownPassword() {
    // The user may have entered a new one elsewhere: the old one would cost a try.
    Take();
    if (!hasPace())
        return false;
    try {
        m_pace.establish(m_card);
        return true;
    } catch (const SCU::SCardCommException&) {
        throw;
    } catch (...) {
        Withdraw(PacePassword());
        // Who doesn't know that a PIN was refused may share it again.
        if (!m_pace.isPinRefused())
            ForgetPace();
        return false;
    }
}

bool AccessPasswords::VerifyPace(Type type, const ByteVector& password) {
    const ByteVector can = type == PinAfterCan ? PacePassword() : ByteVector();
    try {
        RunPace(type, password, can);
        return true;
    } catch (const SCU::IsoException&) {
        if (type == PinAfterCan) {
            SetPacePassword(CSmPaceAuth::Can, can);
            return false;
        }
        ForgetPace();
    } catch (...) {
        ForgetPace();
        throw;
    }
    if (type == Pin && (PaceSupport() & (kPin | kSuspendedPin)) != kPin)
        throw VC::CardFrameworkException(VC::ExcAuthMechBlocked);
    return false;
}

// The PIN after the CAN goes through a channel that the CAN opens.
void AccessPasswords::RunPace(Type type, const ByteVector& password, const ByteVector& can) {
    const bool isPin = PaceTypeOf(type) == CSmPaceAuth::Pin;
    const ByteVector secret =
        isPin ? Padded(password, "PacePasswordLength", "PacePasswordPadding") : password;
    const CTerminal& terminal = m_card.terminal();
    unsigned long count = terminal.transmitCountLocal();
    const auto run = [&] {
        if (type == PinAfterCan) {
            // Others that had the card meanwhile have ended its channel.
            SetPacePassword(CSmPaceAuth::Can, can);
            m_pace.establish(m_card);
            count = terminal.transmitCountLocal();
        }
        SetPacePassword(PaceTypeOf(type), secret);
        m_pace.establish(m_card, type != PinAfterCan);
    };
    try {
        return run();
    } catch (const SCU::SCardCommException& e) {
        // Beyond the first command the card may have counted a wrong PIN.
        const bool isHarmless = !isPin || terminal.transmitCountLocal() - count <= 1;
        if (!IsInterruption(e) || !isHarmless)
            throw;
    }
    run();
}

// ---- The other secret of contactless cards ----

void AccessPasswords::PresentCsd() {
    m_card.smoff();
    if (IsKnownCsdAccepted())
        return;
    TakeTurn([this](const Ask& ask) {
        Take();
        if (IsKnownCsdAccepted())
            return;
        ask(Csd);
        Give();
    });
}

bool AccessPasswords::IsKnownCsdAccepted() {
    if (!hasCsd())
        return false;
    const ByteVector csd = m_csd.get();
    try {
        SendCsd(csd);
        return true;
    } catch (const SCU::IsoException&) {
        Withdraw(csd);
        m_csd.clear();
        return false;
    }
}

void AccessPasswords::SendCsd(const ByteVector& csd) {
    m_card.select(0x04, 0x00, CCard::nodata);
    m_card.send(CCardCommand(0x80, 0x32, 0, 0, csd));
}

// ---- The PIN of a card that is new to its user ----

void AccessPasswords::PresentTransportPin() {
    if (!WantsTransportPin())
        return;
    TakeTurn([this](const Ask& ask) {
        if (WantsTransportPin())
            ask(TransportPin);
    });
}

bool AccessPasswords::WantsTransportPin() {
    constexpr int kUnknownCommand = 0x6D00;
    m_card.CCiaCard::onBeginTransaction();
    try {
        m_card.select(0x00, 0x00, ByteVector("3F00"));
    } catch (const SCU::IsoException& e) {
        return e.sw12() == kUnknownCommand;
    }
    return false;
}

// ---- Other processes ----

// Without it each process asks for itself.
template <typename Use>
void AccessPasswords::WithCache(Use use) const {
    try {
        CCardCache cache(SharedNameOf(reader()));
        use(cache);
    } catch (const VC::CardFrameworkException&) {
    }
}

ByteVector AccessPasswords::Share() {
    if (m_pace.isPinRefused()) {
        Withdraw(PacePassword());
        ForgetPace();
    }
    // Those of others are newer: who has a new one gives it at once.
    const ByteVector aid = Take();
    Give();
    return aid;
}

void AccessPasswords::Give() {
    if (!hasPace() && !hasCsd())
        return;
    WithCache([&](CCardCache& cache) {
        CSmPaceAuth::PasswordType type{};
        ByteVector secret;
        if (hasPace())
            m_pace.getPacePassword(type, secret);
        else
            secret = m_csd.get();
        // Whoever finds this half done must not take the one secret for the other.
        cache.setPaceType(kNoSecret);
        cache.setPace(secret);
        cache.setPaceType(hasPace() ? static_cast<int>(type) : kCsdSecret);
        if (hasPace())
            cache.setPaceActive(m_pace.active());
    });
}

ByteVector AccessPasswords::Take() {
    ByteVector aid;
    WithCache([&](CCardCache& cache) {
        const int type = cache.paceType();
        const ByteVector secret = cache.pace();
        if (type == kNoSecret)
            return ForgetRefused(secret);
        aid = cache.aid();
        if (secret.empty())
            return;
        if (type == kCsdSecret && !hasCsd())
            m_csd.put(secret);
        // One that was refused stays so.
        if (type >= CSmPaceAuth::Mrz && type <= CSmPaceAuth::Pin && secret != PacePassword())
            SetPacePassword(static_cast<CSmPaceAuth::PasswordType>(type), secret);
    });
    return aid;
}

// What the card has refused to another process would cost this one a try, too.
void AccessPasswords::ForgetRefused(const ByteVector& secret) {
    if (secret.empty())
        return;
    if (m_hasPacePassword && PacePassword() == secret)
        ForgetPace();
    if (hasCsd() && m_csd.get() == secret)
        m_csd.clear();
}

void AccessPasswords::Withdraw(const ByteVector& refused) const {
    WithCache([&](CCardCache& cache) {
        cache.updateMarker(TriesMarker);
        if (cache.pace() == refused)
            cache.setPaceType(kNoSecret);
    });
}

} // namespace IAS
