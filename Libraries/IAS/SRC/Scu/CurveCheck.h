// Whether an elliptic curve from a card is one to agree on keys with.
#pragma once

namespace VC {
class CEcCrypto;
}

namespace IASSCU {

// Whoever is between terminal and card could give a curve on which private keys can be computed.
// False for curves that are too small, over binary fields, or of a kind that is known to be weak.
// Throws what VC::CEcCrypto does when none is selected.
bool IsStrongCurve(const VC::CEcCrypto& curve);

} // namespace IASSCU
