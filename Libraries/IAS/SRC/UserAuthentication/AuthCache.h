// The secrets with which the user has authenticated to a card, so that he needn't be asked again.
#pragma once

#include "CoreLib/ByteVector.h"

#include <memory>
#include <string>

namespace IAS {

class ICard;

// For one card in a reader, from its insertion to its removal: then all secrets are wiped, also
// those of other processes, and the object is disconnected. In a forked process it always is.
//
// Any thread may call it. What a disconnected object can't do throws VC::CardFrameworkException
// "The attempted function is not allowed."; a number of an application that isn't in 0 to 255
// "Illegal parameter in function call."; other failures are those of CCardCache.
class CAuthCache {
public:
    enum ShareOption : int {
        NotCached = 0, // in answers only
        OnlyHere = 1,
        Shared = 2, // with all processes of the user
    };
    struct AuthData {
        ShareOption shareOption = NotCached;
        std::string text; // the caller's own
        VC::ByteVector pin;
        VC::ByteVector sessionPin{};
    };

    explicit CAuthCache(ICard& card);
    ~CAuthCache();
    CAuthCache(const CAuthCache&) = delete;
    CAuthCache& operator=(const CAuthCache&) = delete;

    // An entry is that of a way to authenticate (its authId) in an application. This process sees
    // the shared ones that it has saved itself, as the last process left them: changed, or gone.
    void save(int cia, const VC::ByteVector& authId, const AuthData& data);
    AuthData restore(int cia, const VC::ByteVector& authId) const;
    // Also sees those that only others have saved.
    AuthData readShared(int cia, const VC::ByteVector& authId) const;

    // For all processes, also when only others have saved it: they would lose a try with a PIN that
    // this one changes. Throws "A required object was not found on the card." when disconnected.
    void purge(int cia, const VC::ByteVector& authId);
    void purgeLocal(int cia); // only this process forgets them
    void purgeLocal(int cia, const VC::ByteVector& authId);

    // ---- For callers to come: nothing here needs these ----

    bool isConnected() const;
    enum Parts : int { PinPart = 1, SessionPinPart = 2 };
    // Whether those parts are what is cached. An equal entry that others have shared is this
    // process's, too, from then on. No part, or an empty one, throws "Illegal parameter in function
    // call.".
    bool compare(int cia, const VC::ByteVector& authId, const AuthData& data, int parts);
    // Everything of this process, and with Shared what all have shared.
    void purge(ShareOption option);

    // See CCardCache; false when disconnected.
    void setOffCardSessionPin(bool on);
    bool getOffCardSessionPin() const;

private:
    class Private;
    std::unique_ptr<Private> m_private;
};

} // namespace IAS
