// What a slot's token and its PINs are like.
#include "TokenIASVL/SRC/Objects/Mechanisms.h"
#include "TokenIASVL/SRC/Slots/Sensors.h"
#include "TokenIASVL/SRC/Slots/SlotPrivate.h"
#include "TokenModule/texts.h"

#include <algorithm>

namespace TokenIAS {

namespace {

using IAS::IPin;
using IAS::KeyPairInfo;

// ---- Token ----

struct PinFlags {
    CK_FLAGS locked;
    CK_FLAGS finalTry;
    CK_FLAGS toBeChanged;
};
// The same three states have other bits in CK_TOKEN_INFO for each of the two PINs, so FlagsOf is
// told which set to use.
constexpr PinFlags kUserFlags = {CKF_USER_PIN_LOCKED, CKF_USER_PIN_FINAL_TRY,
                                 CKF_USER_PIN_TO_BE_CHANGED};
constexpr PinFlags kAdministratorFlags = {CKF_SO_PIN_LOCKED, CKF_SO_PIN_FINAL_TRY,
                                          CKF_SO_PIN_TO_BE_CHANGED};

// The caller brings the tries, since DescribePins gets them in a different way for each PIN. An
// expired PIN with 1 try left gets finalTry and toBeChanged; a negative number sets neither locked
// nor finalTry.
CK_FLAGS FlagsOf(const IPin& pin, int tries, const PinFlags& flags) {
    CK_FLAGS result = 0;
    if (tries == 0)
        result |= flags.locked;
    if (tries == 1)
        result |= flags.finalTry;
    if (CSecurityHandler::isExpired(pin))
        result |= flags.toBeChanged;
    return result;
}

// Without a positive maximum the stored length counts. Negative numbers become 0 before the cast,
// which would turn -1 into a huge length.
CK_ULONG LongestOf(const IPin& pin) {
    const int longest = pin.maxPinLength() > 0 ? pin.maxPinLength() : pin.storedPinLength();
    return static_cast<CK_ULONG>(std::max(longest, 0));
}

CK_ULONG ShortestOf(const IPin& pin) {
    return static_cast<CK_ULONG>(std::max(pin.minPinLength(), 0));
}

std::string LastOf(const std::string& text, std::size_t length) {
    return text.size() > length ? text.substr(text.size() - length) : text;
}

CK_VERSION VersionOf(const std::pair<int, int>& version) {
    return {static_cast<CK_BYTE>(version.first), static_cast<CK_BYTE>(version.second)};
}

} // namespace

void CSlot::tokenInfo(CK_TOKEN_INFO* info) const {
    Private::Run(*this, [&] {
        const Private& self = *m_private;
        const IAS::ICard& card = self.Card();
        const int cia = ciaId();
        *info = {};
        FillText(info->label, card.label(cia));
        FillText(info->manufacturerID, card.manufacturer(cia));
        FillText(info->model, card.model(cia));
        const std::string number = LastOf(card.serialNumberASCII(cia), sizeof info->serialNumber);
        // The tail is taken first and then ends at its first zero byte. Without one find gives
        // npos, and substr keeps it whole.
        FillText(info->serialNumber, number.substr(0, number.find('\0')));
        FillText(info->utcTime, "");

        // Assigned, not added: it must come before DescribePins, which adds its own flags to
        // these.
        info->flags = CKF_TOKEN_INITIALIZED;
        if (card.isLoginRequired(cia))
            info->flags |= CKF_LOGIN_REQUIRED;
        if (card.isReadOnly(cia))
            info->flags |= CKF_WRITE_PROTECTED;
        if (card.supportedCardFunction(cia, IAS::RandomNumbers))
            info->flags |= CKF_RNG;
        self.DescribePins(info);

        // A negative number stands for one that isn't known. The one number goes to both fields,
        // so their sum would count it twice.
        const int memory = card.freeMemory();
        info->ulTotalPublicMemory = info->ulTotalPrivateMemory = CK_UNAVAILABLE_INFORMATION;
        info->ulFreePublicMemory = info->ulFreePrivateMemory =
            memory < 0 ? CK_UNAVAILABLE_INFORMATION : static_cast<CK_ULONG>(memory);
        info->hardwareVersion = VersionOf(card.hardwareVersion());
        info->firmwareVersion = VersionOf(card.firmwareVersion());
    });
}

void CSlot::Private::DescribePins(CK_TOKEN_INFO* info) const {
    // The user's flags and lengths are those of the signature PIN while the card uses that one.
    const bool isSignPin = Card().hasAux0Pin(cia) && Card().isUsingSignPin();
    const IAS::AuthRole role = isSignPin ? IAS::kSignatureRole : IAS::kUserRole;
    if (CSecurityHandler::isInitialized(Card(), cia, Card().getRoleSC(cia, role)))
        info->flags |= CKF_USER_PIN_INITIALIZED;
    if (const std::shared_ptr<IPin> pin = RolePin(role)) {
        // One without a value yet can't be wrong, or old. A program that starts asks the card
        // itself: others may have used up tries, and its user is to know before he enters the PIN.
        if (pin->isInitialized())
            info->flags |= FlagsOf(*pin, pin->remainingTries(), kUserFlags);
        info->ulMaxPinLen = LongestOf(*pin);
        info->ulMinPinLen = ShortestOf(*pin);
    }
    // login makes the same test before it asks for a PIN that the program didn't give. A sensor
    // counts too.
    if (protectedAuthPath(role))
        info->flags |= CKF_PROTECTED_AUTHENTICATION_PATH;
    try {
        // Comes last, since it widens the lengths that the user's PIN has set: 4 to 8 and 6 to 12
        // give 4 to 12. Without a user's PIN the minimum stays 0 from the cleared structure. A
        // failure here takes back none of the user's flags.
        if (const std::shared_ptr<IPin> pin = RolePin(IAS::kAdministratorRole)) {
            info->flags |= FlagsOf(*pin, pin->shownTries(), kAdministratorFlags);
            info->ulMaxPinLen = std::max(info->ulMaxPinLen, LongestOf(*pin));
            info->ulMinPinLen = std::min(info->ulMinPinLen, ShortestOf(*pin));
        }
    } catch (const VC::CardFrameworkException&) {
        // Users don't need him.
    }
}

// ---- Records of this system's own ----

namespace {

// What can't be read leaves what stands behind it 0.
template <typename Describe>
void TryTo(Describe describe) {
    // What was set before the failure stays, and an exception of another type goes on to the
    // caller.
    try {
        describe();
    } catch (const VC::CardFrameworkException&) {
    }
}

CK_BYTE PaddingCode(const IPin& pin) {
    if (!pin.needsPadding())
        return 0x0F;
    switch (pin.paddingCharacter()) {
    case 0x00:
        return 0x00;
    case 0xFF:
        return 0x01;
    // Padded, but with some other character. getTokenExtendedInfo uses the same value when there
    // is no PIN.
    default:
        return 0xFF;
    }
}

// One bit of the usage is enough. The key type must fit as well, so an operation whose row is for
// another type doesn't count.
bool CanDo(const KeyPairInfo& key, CK_FLAGS usage) {
    return std::any_of(key.operations.begin(), key.operations.end(), [&](auto operation) {
        const MechanismRow* const row = FindMechanism(operation);
        return row != nullptr && row->keyType == key.keyType && (row->privateKeyFlags & usage) != 0;
    });
}

CK_KEY_EXT_INFO Describe(const KeyPairInfo& key) {
    using Info = CK_KEY_EXT_INFO;
    const bool isRsa = key.keyType == IAS::RsaKeyType;
    Info info = {};
    info.ulKeySize = static_cast<CK_ULONG>(key.keySize);
    info.bSign = CanDo(key, CKF_SIGN);
    // An EC key that can only derive is therefore shown as one that decrypts.
    info.bDecrypt = CanDo(key, CKF_DECRYPT | CKF_DERIVE);
    // A key that wants its PIN each time but also decrypts isn't a consent key: with RSA it
    // becomes RsaPrivate.
    const bool onlySignsWithPin = key.alwaysAuthenticate && info.bDecrypt == 0;
    if (!key.isPrivate)
        info.bKeyCode = isRsa ? Info::RsaPublic : Info::EcPublic;
    else if (onlySignsWithPin)
        info.bKeyCode = isRsa ? Info::RsaConsent : Info::EcConsent;
    else
        info.bKeyCode = isRsa ? Info::RsaPrivate : Info::EcPrivate;
    info.bKeyBits = static_cast<CK_BYTE>(Info::IsThere | (key.inUse ? Info::HasKey : 0) |
                                         (key.notModifiable ? Info::IsFixed : 0));
    return info;
}

} // namespace

void CSlot::Private::getSecurePinInfo(CK_SECURE_PIN_INFO* info) const {
    // The two parts stand alone: when the user's can't be read, the administrator's is still
    // filled in.
    TryTo([&] {
        const std::shared_ptr<IPin> pin = RolePin(IAS::kUserRole);
        if (pin != nullptr && IsEnteredSecurely(*pin)) {
            info->userLogin = info->userChange = 1;
            // Set only while speSupported is false; where both ways are supported it is 0.
            info->screenPad = pin->SoftSpeSupported() && !pin->speSupported();
        }
        const int kinds = Card().authTypesOfSC(cia, Card().getRoleSC(cia, IAS::kUserRole));
        const bool hasFinger = (kinds & IAS::ICard::NeedsFinger) != 0;
        // Masked to one kind, so that a sensor for the other doesn't answer for it.
        info->finger = HasSensorFor(kinds & IAS::ICard::NeedsFinger);
        info->otherBio = HasSensorFor(kinds & IAS::ICard::NeedsOtherBio);
        info->onlyFinger = hasFinger && pin == nullptr;
    });
    TryTo([&] {
        const std::shared_ptr<IPin> pin = RolePin(IAS::kAdministratorRole);
        info->administratorLogin = info->administratorChange = info->unblocking =
            pin != nullptr && IsEnteredSecurely(*pin);
    });
}

void CSlot::Private::getTokenExtendedInfo(CK_TOKEN_EXT_INFO* info) const {
    constexpr CK_BYTE kUnknown = 0xFF;
    info->bHeader = 0xFF;
    info->bPinPadding = kUnknown;
    TryTo([&] {
        const std::shared_ptr<IPin> pin = RolePin(IAS::kUserRole);
        // Stored last: if PaddingCode fails, bPinEntry stays as the caller gave it. Without a PIN
        // it is kUnknown, else 1 or 0.
        const CK_BYTE entry = pin != nullptr ? IsEnteredSecurely(*pin) : kUnknown;
        if (pin != nullptr)
            info->bPinPadding = PaddingCode(*pin);
        info->bPinEntry = entry;
    });
    std::fill(std::begin(info->ulReserved), std::end(info->ulReserved), CK_UNAVAILABLE_INFORMATION);
    info->bKeyFlags = CK_TOKEN_EXT_INFO::Always;
    for (const KeyPairInfo& key : Card().enumKeyPairSDO(cia)) {
        // ulKeyCount must be 0 on entry, as nothing here clears it. Pairs beyond kMaxKeys are left
        // out, and don't count for HasConsentKey either.
        if (info->ulKeyCount == CK_TOKEN_EXT_INFO::kMaxKeys)
            break;
        const CK_KEY_EXT_INFO described = info->keys[info->ulKeyCount++] = Describe(key);
        if (described.bKeyCode == CK_KEY_EXT_INFO::RsaConsent ||
            described.bKeyCode == CK_KEY_EXT_INFO::EcConsent)
            info->bKeyFlags |= CK_TOKEN_EXT_INFO::HasConsentKey;
    }
}

} // namespace TokenIAS
