#include "IAS/SRC/Card/VlmCardPrivate.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/CardFiles/CiaInfoRewriting.h"
#include "IAS/SRC/Values/Hex.h"

#include <algorithm>

namespace IAS {

using VC::ByteVector;
using VC::Require;

namespace {

enum CardFlag : int { AuthRequired = 1 << 1, RandomNumberGenerator = 1 << 2 };

bool HasFlag(const CCiaInfoFile& info, CardFlag flag) {
    return (info.cardflags() & flag) != 0;
}

std::string WithoutTrailingBlanks(const std::string& text) {
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

// A label that takes no more bytes than the old one moves nothing, and is written by one command.
ByteVector InPlaceOf(const ByteVector& old, const std::string& text) {
    ByteVector label = VC::AsByteVector(WithoutTrailingBlanks(text));
    label.resize(std::max(label.size(), old.size()), ' ');
    return label;
}

// After a failure the old content is put back, as far as the card still takes commands.
void Write(const CCiaInfoFile& changed, const CCiaInfoFile& before) {
    try {
        RewriteInfo(changed, before, changed);
    } catch (...) {
        try {
            CCiaInfoFile(before).update();
        } catch (...) { // the first failure tells more
        }
        throw;
    }
}

// What a condition takes of a user.
class AuthTypesOf {
public:
    AuthTypesOf(const VlmCard& card, int cia) : m_card(card), m_cia(cia) {}

    int Condition(const CCioSecurityCondition& condition) {
        switch (condition.type()) {
        case CCioSecurityCondition::AuthId:
            return Authentication(condition.authId());
        case CCioSecurityCondition::AuthReference:
            return ICard::NeedsAuthReference;
        case CCioSecurityCondition::And:
            return All(condition.andSc());
        case CCioSecurityCondition::Or:
            return All(condition.orSc());
        default:
            return 0;
        }
    }

private:
    int All(const std::vector<CCioSecurityCondition>& conditions) {
        int types = 0;
        for (const CCioSecurityCondition& condition : conditions)
            types |= Condition(condition);
        return types;
    }

    // Cards can have objects that protect each other.
    int Authentication(const ByteVector& authId) {
        if (!m_seen.insert(authId).second)
            return 0;
        const std::shared_ptr<IAuth> authentication = m_card.getAuth(m_cia, authId);
        if (authentication == nullptr)
            return 0;
        return TypeOf(*authentication) | Condition(authentication->verifyProtection());
    }

    static int TypeOf(const IAuth& authentication) {
        if (authentication.type() == IAuth::Pin)
            return ICard::NeedsPin;
        if (authentication.type() == IAuth::ExternalAuth)
            return ICard::NeedsExternalAuth;
        const auto* const bio = dynamic_cast<const IBio*>(&authentication);
        if (bio == nullptr)
            return 0;
        if (bio->bioType() == IBio::Iris)
            return ICard::NeedsIris;
        return bio->bioType() == IBio::OtherBio ? ICard::NeedsOtherBio : ICard::NeedsFinger;
    }

    const VlmCard& m_card;
    const int m_cia;
    std::set<ByteVector> m_seen;
};

} // namespace

std::string VlmCard::manufacturer(int cia) const {
    return VC::AsString(m_private->WithInfo(cia).info().manufacturerID());
}

std::string VlmCard::label(int cia) const {
    return WithoutTrailingBlanks(VC::AsString(m_private->WithInfo(cia).info().label()));
}

void VlmCard::label(int cia, const std::string& text) {
    Require(!isReadOnly(cia), VC::ExcAttributeReadOnly);
    const CCiaInfoFile& known = m_private->SetUp(cia).info();
    establishSC(cia, fcpToSC(cia, known.fileControlParameters(), kUpdateFile), false);

    // While the user was asked others may have changed it.
    Cia& application = m_private->SetUp(cia);
    CCiaInfoFile before(application.info());
    before.clearCache();
    LoadInfo(before);
    auto changed = std::make_unique<CCiaInfoFile>(before);
    changed->setLabel(InPlaceOf(before.label(), text));
    Require(ByteVector(*changed).size() <= changed->path().length(), VC::ExcCardFull);
    // Should this process be killed now, the others still learn that there is something new.
    m_private->session.Announce(ObjectsMarker);
    Write(*changed, before);
    application.SetInfo(std::move(changed));
    m_private->Mark(application, ObjectsMarker);
}

ByteVector VlmCard::serialNumber(int cia) const {
    return m_private->WithInfo(cia).info().serialNumber();
}

std::string VlmCard::serialNumberASCII(int cia) const {
    return ByteVectorToHex(serialNumber(cia));
}

int VlmCard::freeMemory() const {
    return m_private->facts.FreeMemory(m_private->session.card(),
                                       cardCache()->marker(ObjectsMarker));
}

bool VlmCard::sessionPinSupported(unsigned char pinReference) const {
    return m_private->facts.HasSessionPin(m_private->session.card(), pinReference);
}

bool VlmCard::isReadOnly(int cia) const {
    return m_private->WithInfo(cia).isReadOnly();
}

bool VlmCard::isPublicReadOnly(int cia) const {
    return protFromSC(cia, scDfCia(cia, kUpdateFile)) != PROT_FREE;
}

bool VlmCard::isLoginRequired(int cia) const {
    return HasFlag(m_private->WithInfo(cia).info(), AuthRequired) ||
           (isContactless() && getPINProtectFreeKeys());
}

bool VlmCard::supportedCardFunction(int cia, CryptoOperation operation) const {
    const Cia& application = m_private->WithInfo(cia);
    switch (operation) {
    case RsaPkcsMd5:
        return supportedCardFunction(cia, RsaPkcsSign);
    case RsaPss:
    case AnyRsa:
        return application.hasRsa();
    case RsaGenerate:
        return application.hasRsa() && supportedKeyLengths(cia, RsaGenerate).first > 0;
    case EcGenerate:
    case Ecdsa:
    case AnyEc:
        return application.hasEc();
    case RandomNumbers:
        return HasFlag(m_private->At(cia).info(), RandomNumberGenerator);
    default:
        return application.algReference(operation) >= 0;
    }
}

std::set<CryptoOperation> VlmCard::supportedCardFunctions(int cia) const {
    std::set<CryptoOperation> operations;
    for (const auto& [reference, operation] : m_private->WithInfo(cia).operations())
        operations.insert(operation);
    for (const CryptoOperation operation : {RsaPkcsMd5, RsaGenerate, RsaPss, EcGenerate, Ecdsa}) {
        if (supportedCardFunction(cia, operation))
            operations.insert(operation);
    }
    return operations;
}

CCioSecurityCondition VlmCard::getRoleSC(int cia, AuthRole role) const {
    return scFromProt(cia, role);
}

CCioSecurityCondition VlmCard::scDfCia(int cia, int access) const {
    return fcpToSC(cia, m_private->SetUp(cia).dfParameters(), access);
}

int VlmCard::authTypesOfSC(int cia, const CCioSecurityCondition& condition) const {
    return AuthTypesOf(*this, cia).Condition(condition);
}

ObjectHandle VlmCard::authenticationFromId(int cia, const ByteVector& authId) const {
    Cia& application = m_private->SetUp(cia);
    for (int file = 0; file < static_cast<int>(application.files().size()); ++file) {
        const Cia::DirectoryFile& known = application.files().at(static_cast<std::size_t>(file));
        if (!known.IsListOf<CCioAuthentication>() || known.readClass != PROT_FREE)
            continue;
        const auto& list = ListOf<CCioAuthentication>(application.getFile(file, false));
        for (int entry = 0; entry < list.count(); ++entry) {
            const CCioAuthentication* const record = list.object(entry);
            if (record != nullptr && record->authId() == authId)
                return {cia, file, m_private->session.objectTable().sharedId(cia, file, entry)};
        }
    }
    throw VC::CardFrameworkException(VC::ExcFail);
}

} // namespace IAS
