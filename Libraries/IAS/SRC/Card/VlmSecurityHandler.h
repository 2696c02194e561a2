// Satisfies conditions that need no user: those that always hold, and those that the card object
// can meet by itself.
#pragma once

#include "IAS/SRC/Card/ICard.h"

namespace IAS {

// Has no state. A derived handler also decides about the parts of combined conditions.
class VlmSecurityHandler : public ISecurityHandler {
public:
    bool establish(ICard& card, int cia, const CCioSecurityCondition& condition,
                   bool force) override;
};

} // namespace IAS
