#include "IAS/SRC/Objects/UserSecret.h"

#include "IAS/SRC/Card/KeyContainers.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/Failures.h"
#include "IAS/SRC/Commands/IasTerminal.h"
#include "IAS/SRC/Scu/Random.h"

#include <algorithm>

namespace IAS {

using VC::ByteVector;
using VC::Require;

namespace {

constexpr int kMostData = 255; // of a command

// What the card's bytes about the state of a PIN or a finger tell, by their places.
constexpr int kTries = 0;
constexpr int kUnblocking = 3;
constexpr unsigned char kByAdministratorsKey = 0x40;

ByteVector StateIn(const ByteVector& dataObject) {
    constexpr unsigned long kState = 0xDF21;
    ByteVector state;
    Succeeds([&] {
        const CBerTlv found = CBerTlv(dataObject).getSubTlv(kState);
        if (!found.isNull())
            state = found.data();
    });
    return state;
}

int TriesIn(const ByteVector& state) {
    return state.size() > kTries ? state[kTries] : -1;
}

} // namespace

ByteVector UserSecret::ReadDataObject() const {
    ByteVector name("A0038301");
    name.Append(Reference());
    const unsigned marker = card().marker(TriesMarker);
    SelectFolder();
    m_dataObject = card().ciaCard().getData(0x00, 0xFF, name, true);
    m_triesMarker = marker;
    SharedTries().Set(marker, TriesIn(StateIn(m_dataObject)));
    return m_dataObject;
}

ByteVector UserSecret::DataObject() const {
    if (card().marker(TriesMarker) != m_triesMarker) {
        m_dataObject.free();
        Succeeds([&] { ReadDataObject(); });
    }
    return m_dataObject;
}

ByteVector UserSecret::State() const {
    return StateIn(DataObject());
}

int UserSecret::RemainingTries() const {
    return TriesIn(State());
}

int UserSecret::ShownTries() const {
    const std::optional<int> known = SharedTries().Get(card().marker(TriesMarker));
    return known ? *known : RemainingTries();
}

MarkedNumber UserSecret::SharedTries() const {
    return {*card().cardCache(), CCardCache::TriesData, CCardCache::keyOf(cia(), Reference())};
}

std::vector<std::shared_ptr<IAuth>> UserSecret::UnblockAuth() const {
    std::vector<std::shared_ptr<IAuth>> all;
    const ByteVector authId = Current().authIdReference();
    if (!authId.empty()) {
        if (const auto named = card().getAuth(cia(), authId))
            all.push_back(named);
    }
    const ByteVector state = State();
    if (state.size() <= kUnblocking || (state[kUnblocking] & kByAdministratorsKey) == 0)
        return all;
    const auto administrators = card().getRoleAuth(cia(), kAdministratorRole);
    const auto key = std::find_if(administrators.begin(), administrators.end(),
                                  [](const auto& a) { return a->type() == IAuth::ExternalAuth; });
    if (key != administrators.end())
        all.push_back(*key);
    return all;
}

bool UserSecret::SecureAir() const {
    return !card().isContactless() || card().ciaCard().sm() ||
           Succeeds([&] { card().secureMessaging(true); });
}

std::pair<unsigned, unsigned long> UserSecret::Now() const {
    return {card().transactionCount(), card().terminal().transmitCountLocal()};
}

void UserSecret::SetVerified(bool isVerified) {
    m_isVerified = isVerified;
    m_verifiedAt = Now();
}

bool UserSecret::AskVerified(bool odd) {
    Establish(CCioAccessControlRule::Execute);
    // It was the card's last word, or it will say when it is used.
    if (m_isVerified && (m_verifiedAt == Now() || card().assumeVerified()))
        return true;
    SelectFolder();
    try {
        card().ciaCard().verify(0x00, Reference(), CCard::nodata, odd);
        SetVerified(true);
    } catch (const SCU::IsoException& refusal) {
        if (StatusWord::TriesLeft(refusal.sw12()))
            m_isVerified = false;
    }
    return m_isVerified;
}

bool UserSecret::Logout(bool odd) {
    constexpr unsigned char kEnd = 0xFF;
    m_isVerified = false;
    try {
        SelectFolder();
        card().ciaCard().verify(kEnd, Reference(), CCard::nodata, odd);
        return true;
    } catch (...) {
        return false;
    }
}

unsigned char UserSecret::InCommands(int reference) {
    const int number = CardReference(reference);
    Require(number >= 0 && number <= 0xFF, VC::ExcFormatNotSupported);
    return static_cast<unsigned char>(number);
}

void UserSecret::Block(int length, const std::function<void(const ByteVector&)>& verify) {
    constexpr int kMostTries = 50;
    for (int i = 0; i < kMostTries; ++i) {
        try {
            verify(IASSCU::GenerateRandom(std::clamp(length, 1, kMostData)));
        } catch (const SCU::IsoException& refusal) {
            if (StatusWord::IsBlocked(refusal.sw12()))
                return;
            if (!StatusWord::TriesLeft(refusal.sw12()))
                throw;
        }
    }
    throw VC::CardFrameworkException(VC::ExcFail);
}

void RequirePossible(const IPin& pin, const ByteVector& value) {
    if (!pin.canBe(value))
        throw ImpossiblePin();
}

ByteVector PaddedPin(const IPin& pin, const ByteVector& value) {
    ByteVector padded = value;
    const int length = pin.storedPinLength();
    if (pin.needsPadding() && length > value.size()) {
        Require(length <= kMostData, VC::ExcFormatNotSupported);
        padded.resize(length, pin.paddingCharacter());
    }
    return padded;
}

ByteVector LeadingPin(const IPin& pin, const ByteVector& value) {
    RequirePossible(pin, value);
    Require(!pin.needsPadding() || value.size() <= pin.storedPinLength(), VC::ExcPinLength);
    return PaddedPin(pin, value);
}

void SendConfirmed(IPin& pin, const ByteVector& value, const std::function<void()>& send) {
    if (pin.needsPadding())
        return send();
    const bool wasVerified = pin.isVerified();
    try {
        pin.verify(value);
    } catch (const SCU::IsoException& refusal) {
        constexpr int kWrong = 0x63;
        if (refusal.sw12() >> 8 == kWrong)
            throw;
    }
    try {
        send();
    } catch (...) {
        if (!wasVerified)
            pin.logout();
        throw;
    }
}

ByteVector UnblockingData(const IAuth* authentication, const ByteVector& value) {
    if (const auto* const pin = dynamic_cast<const IPin*>(authentication))
        return LeadingPin(*pin, value);
    Require(authentication != nullptr && authentication->type() == IAuth::ExternalAuth,
            VC::ExcFunctionNotAllowed);
    return CBerTlv(0x7F2E, CBerTlv(0x81, value).octet()).octet();
}

} // namespace IAS
