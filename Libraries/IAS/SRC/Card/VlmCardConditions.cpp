/*
 * Translates between protection classes and the security conditions of the card, and tells which
 * kinds of login a condition may ask of the user. The translations are left to the application
 * that SetUp gives for the cia. The kinds of login are found here, by following a condition into
 * the authentication objects it names and on into what protects those. The result is a set of bits
 * joined into one number.
 */
#include "IAS/SRC/Card/VlmCardPrivate.h"

#include "CoreLib/CardFrameworkException.h"

namespace IAS {

namespace {

// What a condition takes of a user.
class AuthTypesOf {
public:
    AuthTypesOf(const VlmCard& card, int cia) : m_card(card), m_cia(cia) {}

    // And and Or are treated alike: the bits of all branches are joined, so the result says what
    // may be needed, not what is enough. An Or of a PIN and an iris gives NeedsPin | NeedsIris.
    // Types without a case add nothing.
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
    int Authentication(const VC::ByteVector& authId) {
        // If A is protected by B and B by A, the second visit to A ends here with 0. Nothing is
        // lost, as the first visit adds A's bits. The set is never emptied, so an instance serves
        // for one question.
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
        // Biometry that is neither Iris nor OtherBio counts as a finger.
        return bio->bioType() == IBio::OtherBio ? ICard::NeedsOtherBio : ICard::NeedsFinger;
    }

    const VlmCard& m_card;
    const int m_cia;
    std::set<VC::ByteVector> m_seen;
};

} // namespace

CCioSecurityCondition VlmCard::scOfObject(const CCioObject& record, int accessMode) {
    return ScOfObject(record, accessMode);
}

CCioSecurityCondition VlmCard::fcpToSC(int cia, const CFileControlParameters& fcp,
                                       int access) const {
    return m_private->SetUp(cia).fcpToSC(fcp, access);
}

ProtectionClass VlmCard::protFromSC(int cia, const CCioSecurityCondition& condition) const {
    return m_private->SetUp(cia).protFromSC(condition);
}

void VlmCard::validateProt(ProtectionClass protection, int accessMode) {
    // Reading and updating take the range from PROT_FREE to kUserOrAdministrator. Execute takes
    // PROT_FREE, kUserRole and whatever starts at kSignatureRole. With another access mode isValid
    // stays false, so every class is refused.
    const bool isFurther = protection >= kSignatureRole;
    bool isValid = false;
    if (accessMode == CCioAccessControlRule::Read || accessMode == CCioAccessControlRule::Update)
        isValid = protection >= PROT_FREE && protection <= kUserOrAdministrator;
    else if (accessMode == CCioAccessControlRule::Execute)
        isValid = protection == PROT_FREE || protection == kUserRole || isFurther;
    VC::Require(isValid, VC::ExcIllegalParameter);
}

CCioSecurityCondition VlmCard::scFromProt(int cia, ProtectionClass protection) const {
    return m_private->SetUp(cia).scFromProt(protection);
}

CCioSecurityCondition VlmCard::getRoleSC(int cia, AuthRole role) const {
    return scFromProt(cia, role);
}

CCioSecurityCondition VlmCard::scDfCia(int cia, int access) const {
    return fcpToSC(cia, m_private->SetUp(cia).dfParameters(), access);
}

int VlmCard::authTypesOfSC(int cia, const CCioSecurityCondition& condition) const {
    // A new AuthTypesOf for each call, so that objects met in an earlier question are counted
    // again.
    return AuthTypesOf(*this, cia).Condition(condition);
}

} // namespace IAS
