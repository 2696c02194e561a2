// Lets the user authenticate to a card when a condition asks for it: by a PIN in a window, on a pad
// that is drawn there, on the reader's own keys, or by a finger.
#pragma once

#include "CoreLib/ByteVector.h"
#include "IAS/SRC/Card/Authentications.h"

#include <memory>
#include <string>
#include <vector>

class BioUnit;

namespace IAS {

// One for each card that is inserted; the card object must outlive it. Used by one thread at a
// time, within card transactions. Only `cancel` may come from another thread, at any time. Others
// can use the card while the user is asked (see ICard::leaveDuring), unless he enters a PIN on the
// reader's own keys.
//
// Failures are those of the card and of the ways to authenticate, and VC::CardFrameworkExceptions:
// "The operation was cancelled by the user.", "Card removed." and "Session has ended." after a
// cancel, "The authentication mechanism has been blocked." before the user is asked for something
// that can't succeed. A wrong PIN isn't asked for again.
class CUserAuthentication {
public:
    enum CancelReason : int { CardRemoved = 0, SessionEnded = 1 };
    enum AuthDataType : int {
        PresentedData = 0,  // the PIN or the finger's template
        SessionPinData = 1, // what the card gave for it
    };

    explicit CUserAuthentication(ICard& card);
    virtual ~CUserAuthentication();
    CUserAuthentication(const CUserAuthentication&) = delete;
    CUserAuthentication& operator=(const CUserAuthentication&) = delete;

    // Asks for what the condition needs, and returns when it holds. With `report`, onAuthentication
    // hears of what was verified.
    void authenticate(int cia, const CCioSecurityCondition& condition, bool report);
    // Closes what the user sees, and ends the call that waits for him. All later ones end with the
    // same reason.
    void cancel(CancelReason reason);

    // What the card gave for the last PIN that was entered at the reader; empty without one.
    VC::ByteVector getSessionPin() const;

    // The fingerprint sensors of the machine, as all objects of this process know them. They are
    // looked for at the first call and with `refresh`.
    std::vector<std::shared_ptr<BioUnit>> bioUnits(bool refresh) const;

    // Whether windows may be shown beside those in which something is entered; on at first.
    void setDisplayDialog(bool on);
    bool displayDialog() const;
    // Whether the texts speak of the signature PIN; off at first.
    void setUseSignPin(bool on);
    bool isUsingSignPin() const;
    // Nothing depends on these.
    void setParentWindow(void*) {}
    void setTimeOut(bool) {}

    // Let the user change or unblock a PIN, on the reader's keys or on the pad in a window. An
    // empty old PIN or unblocking PIN is asked for, too.
    static void changePinSpe(const std::shared_ptr<IPin>& pin, const VC::ByteVector& oldPin,
                             const std::string& tokenLabel, const std::string& reader);
    static void unblockPinSpe(const std::shared_ptr<IPin>& pin, const VC::ByteVector& unblockingPin,
                              const std::string& tokenLabel, const std::string& reader);
    void changePinSoftSpe(const std::shared_ptr<IPin>& pin, const VC::ByteVector& oldPin);
    void unblockPinSoftSpe(const std::shared_ptr<IPin>& pin,
                           const std::shared_ptr<IPin>& unblockingPin,
                           const VC::ByteVector& unblockingValue);
    // The ground of the token's label in windows, 0xRRGGBB, from the settings; white without one.
    static long getSlotColor(const std::string& tokenLabel);

protected:
    // For those who keep what was verified. What it throws is dropped.
    virtual void onAuthentication(int /*cia*/, const VC::ByteVector& /*authId*/, AuthDataType,
                                  const VC::ByteVector& /*data*/) {}
    // Whether a condition for the terminal or the channel is met.
    virtual bool onAuthReference(int /*cia*/, const CCioAuthReference&) { return true; }

private:
    class Private;
    std::unique_ptr<Private> m_private;
};

} // namespace IAS
