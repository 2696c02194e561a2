// What a card tells of its own keys, to those who are about to authenticate with it.
#pragma once

#include "IAS/SRC/Channels/HandshakeParts.h"

#include <string>

namespace IAS {

// One object of the public key, or of the group for key agreement, that a reference names. The
// second one gives the object identifier of its curve as text. An answer without exactly one such
// object throws VC::CardFrameworkException.
VC::ByteVector ReadKeyObject(CCard& card, EnvironmentTemplate use, unsigned char keyRef,
                             unsigned char tag);
std::string ReadCurve(CCard& card, EnvironmentTemplate use, unsigned char keyRef);

} // namespace IAS
