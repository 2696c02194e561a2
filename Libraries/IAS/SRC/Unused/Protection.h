// How a card protects files and objects, in one number.
#pragma once

#include "CoreLib/ByteVector.h"

namespace IAS {

class CCioSecurityCondition;
class CFileControlParameters;
class CSecurityAttributeCompact;

enum ProtectionMechanism : int {
    NeverAccessible = -1,
    Free = 0,
    UserPin = 1,
    // 2 and 3 belong to callers.
    OtherCondition = 4,
    NotDetermined = 5,
};

// For one way of access: 1 to read, 2 to update, and the others of CSecurityAttributeCompact.
ProtectionMechanism protFromSecurityCondition(int accessMode,
                                              const CSecurityAttributeCompact& attribute);
// Whether it takes no more than the user's PIN.
bool accessModeAllowed(int accessMode, const CSecurityAttributeCompact& attribute);
// The weakest that any of a file's attributes asks for.
ProtectionMechanism protectionMechanism(const CFileControlParameters& fcp, int accessMode);

// For an object's condition; pinId identifies the user's PIN and may be empty.
ProtectionMechanism protectionMechanism(const CCioSecurityCondition& condition,
                                        const VC::ByteVector& pinId);

} // namespace IAS
