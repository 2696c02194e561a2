// What a card tells of its own keys, to those who are about to authenticate with it.
#pragma once

#include "IAS/SRC/Channels/DeviceAuthentication.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

#include <stdexcept>
#include <string>

namespace IAS {

// One object of the public key, or of the group for key agreement, that a reference names. The
// second one gives the object identifier of its curve as text. An answer without exactly one such
// object throws VC::CardFrameworkException.
VC::ByteVector ReadKeyObject(CCard& card, EnvironmentTemplate use, unsigned char keyRef,
                             unsigned char tag);
std::string ReadCurve(CCard& card, EnvironmentTemplate use, unsigned char keyRef);

// Whether the call came to its end. What the card or its data make fail is no reason to give up,
// but a failure of the reader is: that is thrown.
template <typename Call>
bool Succeeds(const Call& call) {
    try {
        call();
        return true;
    } catch (const SCU::SCardCommException&) {
        throw;
    } catch (const VC::CardFrameworkException&) {
    } catch (const std::runtime_error&) {
    }
    return false;
}

} // namespace IAS
