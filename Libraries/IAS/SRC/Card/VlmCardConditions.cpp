#include "IAS/SRC/Card/VlmCardPrivate.h"

#include "CoreLib/CardFrameworkException.h"

namespace IAS {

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

} // namespace IAS
