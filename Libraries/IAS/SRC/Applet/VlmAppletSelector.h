// Brings an IAS card to its applet, with the passwords that this takes, and keeps it there.
#pragma once

#include "IAS/SRC/Applet/IPasswordVerifier.h"
#include "IAS/SRC/Commands/CiaCard.h"

#include <memory>
#include <utility>
#include <vector>

namespace IAS {

// Used by one thread at a time within a card transaction. The card object and the password entry
// must outlive it. Failures are those of the card and of the password entry, or
// VC::CardFrameworkExceptions as told below. After a failed selection the card object has the
// channel and the protection that it had before.
class VlmAppletSelector {
public:
    VlmAppletSelector(CCiaCard& card, bool isContactless, IPasswordEntry& passwords);
    ~VlmAppletSelector();
    VlmAppletSelector(const VlmAppletSelector&) = delete;
    VlmAppletSelector& operator=(const VlmAppletSelector&) = delete;

    VC::ByteVector aid() const; // of the selected applet; empty before there is one

    // Selects the first of the applets that the card has. Throws "The data format is not
    // supported." when there is none.
    void selectAid(const std::vector<VC::ByteVector>& aids);
    // Whether the card has one of them selected already, which is the selected one from now on.
    bool findSelectedAid(const std::vector<VC::ByteVector>& aids);
    // Takes that one for selected, as other processes left it, without a question to the card. Who
    // finds a command refused calls selectAid(true).
    void joinAid(const VC::ByteVector& aid);

    // Select the applet again, and what was selected in it. With `check` only if the card has
    // left it, and false then if it hasn't. Throw "The attempted function is not allowed." before
    // there is one. Secure messaging is as before, with its channel open again; that may be another
    // one: see secureMessageHandler.
    bool selectAid(bool check);
    bool reselectAid() { return selectAid(false); }
    // Selects it again if the card tells that it is in another one. To be called before a PIN is
    // sent: other applets may have one of the same number, and take it.
    void leaveOtherAid();
    // Whether it is at that now: the commands that fail then are its own.
    bool isSelecting() const;

    // Asks for the transport PIN if the card still wants one.
    void checkTransportPIN();
    // Whether the user's PIN opened the channel.
    bool isPaceWithGlobalPinAuthentication() const;
    // As the card tells its version, such as "3.1"; empty when it doesn't.
    VC::ByteVector firmware() const;
    // Major and minor of that, or -1, -1 without one. Also sets what the card object has to know
    // for this version.
    std::pair<int, int> useFirmware(const VC::ByteVector& firmware) const;

    // Gives the other processes of this user the passwords that the card accepted, and takes
    // theirs.
    void cache();

private:
    class Private;
    std::unique_ptr<Private> m_private;
};

} // namespace IAS
