/*
 * Neither default hands back an empty record: a channel must override both functions before it can
 * be handed over.
 */
#include "IAS/SRC/Commands/SecureMessaging.h"

#include "CoreLib/CardFrameworkException.h"

namespace IAS {

VC::ByteVector CSecureMessaging::save() const {
    throw VC::CardFrameworkException(VC::ExcNotImplemented);
}

void CSecureMessaging::restore(const VC::ByteVector&) {
    throw VC::CardFrameworkException(VC::ExcNotImplemented);
}

} // namespace IAS
