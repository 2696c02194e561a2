#include "IAS/SRC/Card/VlmSecurityHandler.h"

#include <algorithm>

namespace IAS {

bool VlmSecurityHandler::establish(ICard& card, int cia, const CCioSecurityCondition& condition,
                                   bool force) {
    const auto isMet = [&](const CCioSecurityCondition& part) {
        return establish(card, cia, part, force);
    };
    switch (condition.type()) {
    case CCioSecurityCondition::Always:
        return true;
    case CCioSecurityCondition::AuthReference:
        return card.establishAuthRef(cia, condition.authReference());
    case CCioSecurityCondition::And: {
        const auto parts = condition.andSc();
        return std::all_of(parts.begin(), parts.end(), isMet);
    }
    case CCioSecurityCondition::Or: {
        const auto parts = condition.orSc();
        return std::any_of(parts.begin(), parts.end(), isMet);
    }
    default:
        return false;
    }
}

} // namespace IAS
