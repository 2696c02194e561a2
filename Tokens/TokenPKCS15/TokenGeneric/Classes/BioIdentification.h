// Lets the user show a finger, in a dialog, and the card compare it with what it knows of him.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/tokinterface.h"

// In a transaction of the caller: other programs may have the card while the user is asked. Returns
// when it has judged a finger, when the user cancels, when the card goes, or after ten seconds. No
// dialog is left then, and no thread but one whose sensor doesn't stop.
//
// `finger` gets the finger's reference and behind it the sample, as VerifyBioLib wants them.
CK_RV IdentifyByFinger(CTokInterface& token, VC::ByteVector& finger);
