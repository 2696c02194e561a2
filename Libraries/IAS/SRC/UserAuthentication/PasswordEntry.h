// Asks the user for the passwords that a card wants before it lets its applet be selected.
#pragma once

#include "IAS/SRC/Applet/IPasswordVerifier.h"

#include <mutex>
#include <set>

namespace IAS {

// Used by any number of threads. Other programs get the card while the user is asked. A card that
// is pulled closes the window: "Card removed.", as after the message that a password is blocked.
//
// The programs of one user ask one after the other. Who has waited too long for another's turn gets
// "Access conditions not met.".
class PasswordEntry : public IPasswordEntry {
public:
    void takeTurn(IPasswordVerifier& verifier, const Use& use) override;

    // Ends the calls that wait for the user or for their turn, and all later ones: "Session has
    // ended.".
    void cancel();

private:
    class Call;

    std::mutex m_mutex; // for what follows
    std::set<Call*> m_calls;
    bool m_isCancelled = false;
};

} // namespace IAS
