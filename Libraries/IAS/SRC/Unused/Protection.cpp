#include "IAS/SRC/Unused/Protection.h"

#include "IAS/SRC/CardInformation/AccessControlRule.h"
#include "IAS/SRC/Commands/FileControlParameters.h"

#include <algorithm>

namespace IAS {

namespace {

constexpr unsigned char kAllTogether = 0x80; // of the conditions in a byte
constexpr unsigned char kChannelOrTerminal = 0x60;
constexpr unsigned char kUser = 0x10;

// Callers know that 3 is the weaker one of 2 and 3.
ProtectionMechanism Either(ProtectionMechanism a, ProtectionMechanism b) {
    const auto [weaker, stronger] = std::minmax(a, b);
    return weaker == 2 && stronger == 3 ? stronger : weaker;
}

ProtectionMechanism Both(ProtectionMechanism a, ProtectionMechanism b) {
    const auto [weaker, stronger] = std::minmax(a, b);
    if (weaker == stronger || weaker == NeverAccessible)
        return weaker;
    return weaker == Free || stronger == NotDetermined ? stronger : OtherCondition;
}

} // namespace

ProtectionMechanism protFromSecurityCondition(int accessMode,
                                              const CSecurityAttributeCompact& attribute) {
    const auto [isThere, condition] = attribute.securityConditionByte(accessMode);
    if (!isThere)
        return NotDetermined;
    if (condition == 0)
        return Free;
    const bool takesUser = (condition & kUser) != 0;
    if ((condition & kAllTogether) == 0)
        return takesUser ? UserPin : OtherCondition;
    if ((condition & kChannelOrTerminal) != 0)
        return OtherCondition;
    return takesUser ? UserPin : Free;
}

bool accessModeAllowed(int accessMode, const CSecurityAttributeCompact& attribute) {
    const ProtectionMechanism protection = protFromSecurityCondition(accessMode, attribute);
    return protection == Free || protection == UserPin;
}

ProtectionMechanism protectionMechanism(const CFileControlParameters& fcp, int accessMode) {
    ProtectionMechanism protection = NotDetermined;
    for (const auto& attribute : fcp.securityAttributesCompact(CFileControlParameters::Contact))
        protection = Either(protection, protFromSecurityCondition(accessMode, attribute));
    return protection;
}

ProtectionMechanism protectionMechanism(const CCioSecurityCondition& condition,
                                        const VC::ByteVector& pinId) {
    switch (condition.type()) {
    case CCioSecurityCondition::Always:
        return Free;
    case CCioSecurityCondition::AuthId:
        return !pinId.empty() && condition.authId() == pinId ? UserPin : OtherCondition;
    case CCioSecurityCondition::AuthReference:
        return OtherCondition;
    case CCioSecurityCondition::Not:
        return NotDetermined;
    case CCioSecurityCondition::And: {
        ProtectionMechanism all = Free;
        for (const auto& operand : condition.andSc())
            all = Both(all, protectionMechanism(operand, pinId));
        return all;
    }
    case CCioSecurityCondition::Or: {
        ProtectionMechanism any = NotDetermined;
        for (const auto& operand : condition.orSc())
            any = Either(any, protectionMechanism(operand, pinId));
        return any;
    }
    default:
        return NeverAccessible;
    }
}

} // namespace IAS
