#include "IAS/SRC/UserAuthentication/UserDialog.h"

#include "CoreLib/CardFrameworkException.h"

namespace IAS {

VC::ByteVector EnteredPin(const VC::Entry& entry) {
    const crypto::SecretVector& pin = entry.secrets[0];
    const bool isDone = entry.result == VC::DialogResult::Done;
    // Callers don't tell a user who can't be asked from one who doesn't want to answer.
    const bool hasGivenUp = entry.result == VC::DialogResult::Cancelled ||
                            entry.result == VC::DialogResult::Unreachable ||
                            (isDone && pin.empty());
    VC::Require(!hasGivenUp, VC::ExcCancelledByUser);
    VC::Require(isDone);
    return VC::ByteVector(pin.data(), static_cast<long>(pin.size()));
}

} // namespace IAS
