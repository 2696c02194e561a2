/*
 * Tries to parse the bytes; the sequence itself is thrown away.
 */
#include "IAS/SRC/Objects/CardKey.h"

#include "CoreLib/DerUniversal.h"
#include "IAS/SRC/Commands/Failures.h"

namespace IAS {

bool IsName(const VC::ByteVector& der) {
    return Succeeds([&] { VC::CSequence(VC::CDerOctet(der)); });
}

} // namespace IAS
