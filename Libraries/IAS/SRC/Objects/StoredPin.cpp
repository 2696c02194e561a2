#include "IAS/SRC/Objects/StoredPin.h"

#include "CoreLib/DerUniversal.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/Failures.h"
#include "IAS/SRC/Commands/SecureMessaging.h"

namespace IAS {

using VC::ByteVector;

namespace {

// By the number of the rule that a PIN breaks, from 1.
constexpr const char* kBrokenRules[] = {
    VC::ExcPinLength,  // too short
    VC::ExcPinLength,  // too long
    VC::ExcPinInvalid, // characters that can't be
    VC::ExcPinInvalid, // characters that must be are missing
    VC::ExcPinTooWeak, // too many characters are repeated
    VC::ExcPinTooWeak, // one is repeated too often
    VC::ExcPinTooWeak, // one is repeated at once
    VC::ExcPinTooWeak, // a PIN that was there before
    VC::ExcPinTooWeak, // too many in a row, as 123
    VC::ExcPinTooWeak, // too many are repeated at once
};

const char* TextOfRule(unsigned rule) {
    return rule >= 1 && rule <= std::size(kBrokenRules) ? kBrokenRules[rule - 1]
                                                        : VC::ExcPinInvalid;
}

} // namespace

void StoredPin::Prepare(int accessMode) const {
    PrepareWithoutTry(accessMode);
    BeginTry();
}

void StoredPin::PrepareWithoutTry(int accessMode) const {
    Establish(accessMode);
    CheckChannel();
    SelectFolder();
}

// A card may have dropped the channel. A question that costs nothing finds that out, and not the
// command with the PIN.
void StoredPin::CheckChannel() const {
    CCard& commands = card().ciaCard();
    if (commands.sm() || !SecureAir())
        return;
    const CSecureMessaging* const channel = commands.secureMessageHandler();
    const bool isOnlyForChannel = channel != nullptr && !channel->interruptible();
    if (Reference() == kGlobalPin || isOnlyForChannel)
        return;
    Succeeds([&] {
        SelectFolder();
        commands.verify(0x00, Reference(), CCard::nodata, false);
    });
}

void StoredPin::processPinResult(unsigned short status) const {
    switch (status) {
    case StatusWord::Success:
        return;
    case 0x6400:
        throw VC::CardFrameworkException(VC::ExcTimeOut);
    case 0x6401:
        throw VC::CardFrameworkException(VC::ExcCancelledByUser);
    case 0x6402:
        throw VC::CardFrameworkException(VC::ExcPinConfirmFailed);
    case 0x6403:
        throw VC::CardFrameworkException(VC::ExcPinLength);
    case StatusWord::WrongLength:
        throw SCU::IsoException(StatusWord::WrongSecret, "IsoException");
    case StatusWord::WrongData: {
        unsigned char rule = 0;
        Succeeds([&] { rule = lastError(); });
        throw VC::CardFrameworkException(TextOfRule(rule));
    }
    case 0x6B80:
    case 0xFFFF:
        throw VC::CardFrameworkException(VC::ExcFail);
    default:
        throw SCU::IsoException(status, "IsoException");
    }
}

unsigned char StoredPin::lastError() const {
    constexpr int kSize = 4;
    try {
        const ByteVector error = card().ciaCard().getData(0xDF, 0x40, kSize, false);
        return error.size() >= kSize ? error[kSize - 1] : 0;
    } catch (const SCU::IsoException&) {
        throw VC::CardFrameworkException(VC::ExcNotImplemented);
    }
}

bool StoredPin::updateCio(bool isInitialized, SetTimeOfLastChangeOption option) const {
    try {
        CCioPasswordAuth changed = Record();
        constexpr int kInitialized = CCioAuthentication::Initialized;
        const int flags = changed.pwdFlags();
        changed.setPwdFlags(isInitialized ? flags | kInitialized : flags & ~kInitialized);
        if (option == SetToNow)
            changed.setLastPasswordChange(VC::CGeneralizedTime().Now(false).Value());
        else if (option == ClearTime)
            changed.setLastPasswordChange("");
        return Write(changed);
    } catch (...) {
        return false;
    }
}

} // namespace IAS
