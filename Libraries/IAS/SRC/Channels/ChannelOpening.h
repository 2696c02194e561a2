// What happens to a card object while a channel is opened through it.
#pragma once

#include "IAS/SRC/Commands/IasSecureMessaging.h"

#include <utility>
#include <vector>

namespace IAS {

class CCard;

// Stands in `establish` from the first command to the last. As long as it lives, the card's
// commands have the interindustry class, the new channel protects all of a command and its answer
// once it serves, and no channel is made again. When it ends, classes and flags are as before.
//
// Unless Finish was called, the card has its channel of before then, too, and the new one the
// version that it had: owners tell by that what kind of channel they have lost. Card and channels
// must outlive it, but for a channel of before that doesn't protect commands.
class CChannelOpening {
public:
    enum OnFailure {
        EndProtection,  // the card's commands go out unprotected, and the new channel isn't active
        KeepProtection, // both stay as they are
    };

    // A card that is to use the new channel while that isn't active stops to protect commands.
    CChannelOpening(CCard& card, CIasSecureMessaging& channel, OnFailure onFailure);
    ~CChannelOpening();
    CChannelOpening(const CChannelOpening&) = delete;
    CChannelOpening& operator=(const CChannelOpening&) = delete;

    // The new channel's flags, as its owner set them.
    int flags() const { return m_flags.front().second; }

    // The new channel is active and protects the card's commands from now on.
    void Serve();
    // The channel is open. Calls Serve if nobody has.
    void Finish();

private:
    CCard& m_card;
    CIasSecureMessaging& m_channel;
    CSecureMessaging* const m_before;
    const OnFailure m_onFailure;
    const bool m_isProprietary;
    const CIasSecureMessaging::IasVersion m_version;
    std::vector<std::pair<CSecureMessaging*, int>> m_flags;
    bool m_serves = false;
    bool m_isOpen = false;
};

} // namespace IAS
