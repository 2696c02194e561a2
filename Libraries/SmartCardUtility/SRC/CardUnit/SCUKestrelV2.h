// The card object of a token: the Kestrel V2 card unit with traces, as SCUKestrelVx has them, also
// of what only this kind of cards does.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/SCUKestrelVx.h"

namespace SCU {

// Each operation does what the one with the same name and an underscore behind it does, see
// SCUKestrelV2Internal.h.
class SCUKestrelV2 : public SCUKestrelVx<SCUKestrelV2Internal> {
public:
    void GetDataBer(const VC::ByteVector& request, ResponseApdu& response) {
        Send(__func__, State_Selected, {{"request", request}}, response,
             [&] { GetDataBer_(0x00FF, request, response); });
    }
    void GetModulusPublicKey(unsigned short keyRef, ResponseApdu& response) {
        Send(__func__, State_Selected, {{"keyRef", keyRef}}, response,
             [&] { GetModulusPublicKey_(keyRef, response); });
    }

    void PSO_ComputeDigitalSignature(ResponseApdu& response) {
        Send(__func__, State_Selected, {}, response,
             [&] { PSO_ComputeDigitalSignature_(response); });
    }
    // What programs sign without a digest may be secret.
    void PSO_HashExtern(const VC::ByteVector& hashedData, ResponseApdu& response) {
        Send(__func__, State_Selected, {Traced::Secret("hashedData", hashedData)}, response,
             [&] { PSO_HashExtern_(hashedData, response); });
    }

    void PutDataPublicKeyDST(unsigned short keyRef, const VC::ByteVector& modulus,
                             const VC::ByteVector& exponent, ResponseApdu& response) {
        Send(__func__, State_Selected,
             {{"keyRef", keyRef}, {"modulus", modulus}, {"exponent", exponent}}, response,
             [&] { PutDataPublicKeyDST_(keyRef, modulus, exponent, response); });
    }
    void PutDataPrivateKeyDST(unsigned short keyRef, KeyCRTElement element,
                              const VC::ByteVector& value, ResponseApdu& response) {
        Send(__func__, State_Selected, {{"keyRef", keyRef}, Traced::Secret("value", value)},
             response, [&] { PutDataPrivateKeyDST_(keyRef, element, value, response); });
    }
};

} // namespace SCU
