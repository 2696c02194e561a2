/*
 * Supplies the default for verifying with a choice of command class, which throws, and numbers the
 * fingers of both hands in one row.
 */
#include "IAS/SRC/Card/Authentications.h"

#include "CoreLib/CardFrameworkException.h"

namespace IAS {

void IAuth::verify(const VC::ByteVector&, bool) {
    throw VC::CardFrameworkException(VC::ExcNotImplemented);
}

int fingerDialogIndex(const std::pair<Side, Finger>& finger) {
    const auto [side, number] = finger;
    if ((side != Left && side != Right) || number < Thumb || number > LittleFinger)
        return -1;
    // With Thumb as 0 and LittleFinger as 4, the left thumb is 4 and the right one 5.
    return side == Left ? LittleFinger - number : LittleFinger + 1 + number;
}

} // namespace IAS
