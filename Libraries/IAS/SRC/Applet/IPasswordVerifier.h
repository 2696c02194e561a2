// The passwords that some cards want before they let their applet be selected, and who asks
// for them.
#pragma once

#include "CoreLib/ByteVector.h"

#include <functional>
#include <string>

namespace IAS {

// The card's side: tries what the user entered. Used by the thread that asked, for as long as its
// turn lasts.
class IPasswordVerifier {
public:
    enum Type : int {
        Mrz = 1, // the SHA-1 digest of the numbers in the machine-readable zone
        Can = 2, // the card access number, which is printed on the card
        Pin = 4,
        PinAfterCan = 8, // the last try of a PIN, once the card has accepted the CAN
        Csd = 16,        // "contactless secure data"
        TransportPin = 32,
    };

    virtual ~IPasswordVerifier() = default;

    // False when the card refused it. Throws VC::CardFrameworkException "The authentication
    // mechanism has been blocked." when there is no use in asking again, and other failures of the
    // card.
    virtual bool verifyPassword(Type type, const VC::ByteVector& password) = 0;
    virtual std::string reader() const = 0;

    // A dialog may stay open for long: other programs get the card between stop and start.
    virtual void startTransaction() = 0;
    virtual void stopTransaction() = 0;
    virtual bool connectionExists() = 0; // false when the card has gone
    // Throws SCU::IsoException with 63Cx while the PIN has x tries left.
    virtual bool checkTransportPinStatus() = 0;
};

// The user's side.
class IPasswordEntry {
public:
    virtual ~IPasswordEntry() = default;

    // Returns when the verifier has accepted a password; for PinAfterCan also when it hasn't or the
    // user cancels. Throws what the verifier throws, and VC::CardFrameworkException "The operation
    // was cancelled by the user.".
    using Ask = std::function<void(IPasswordVerifier::Type)>;
    // Calls `use`, which may ask, when nobody else asks the user. Others have had the card until
    // then, and may have shared what the user has entered: only what is still missing is to be
    // asked for. The others in turn wait until `use` returns. Throws what it throws, and what ends
    // the wait.
    using Use = std::function<void(const Ask&)>;
    virtual void takeTurn(IPasswordVerifier& verifier, const Use& use) = 0;
};

} // namespace IAS
