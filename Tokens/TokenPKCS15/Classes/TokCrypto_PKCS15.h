// Makes what programs sign into what the card signs.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/TokCrypto.h"

// The card gets the digest alone where it knows the kind, also when the program has made it.
class CTokCrypto_PKCS15 : public CTokCrypto {
protected:
    CK_RV SignWith(CTokInterface& token, CTokObject& key, const SOperation& operation,
                   const VC::ByteVectorBase& data, CK_BYTE* signature, CK_ULONG* length) override;
};
