// The channel that PACE opens: terminal and card prove to each other that they know the same
// password, which nobody who listens can find out.
#pragma once

#include "IAS/SRC/Channels/CardAccess.h"
#include "IAS/SRC/Commands/IasSecureMessaging.h"

#include <optional>

namespace IAS {

// Set the flags and the password, then establish. What the card refuses is thrown as
// SCU::IsoException: of `establish` that may be a wrong password. Everything else that goes wrong
// throws VC::CardFrameworkException: "Message integrity check failed." when the card doesn't know
// the password.
class CSmPaceAuth : public CIasSecureMessaging {
public:
    enum PasswordType : int { NoPassword, Mrz, Can, Pin };

    CSmPaceAuth();

    // It stays until the next one. Of the MRZ it is the SHA-1 digest. Throws "Illegal parameter in
    // function call." for no bytes, or another type. A PIN that the card has refused is never sent
    // again, as channels are also opened without anybody's asking: `establish` then throws "Access
    // conditions not met." until a password is set, be it the same.
    void setPacePassword(PasswordType type, const VC::ByteVector& password);
    void getPacePassword(PasswordType& type, VC::ByteVector& password) const;
    bool isPinRefused() const { return m_isPinRefused; }

    // Reads what the card can do, and keeps it for later runs. The operations below call it when
    // they need to. It leaves protection off, the class interindustry, and the flags of this
    // channel with all that protects; only when this channel is open and protects the card's
    // commands it reads through it, and protection stays on.
    void getPaceInfo(CCard& card);
    // Tells the card which password will be used.
    void setupPace(CCard& card, PasswordType type);
    // Which passwords the card would take: 1 for the MRZ, 2 for the CAN, 4 for the PIN, and 8 when
    // the PIN has one try left, which needs a channel opened with the CAN.
    void getPaceSupport(CCard& card, int& support);

    // Opens the channel, in the open with `fresh`. Without it the run goes through the channel that
    // the card has; when it fails that one stays, and so does protection.
    void establish(CCard& card, bool fresh);
    void establish(CCard& card) override { establish(card, true); }

    bool active() const override { return m_isActive; }
    void reset() override { m_isActive = false; }
    void setActive(bool active) override { m_isActive = active; }

private:
    struct Keys;

    void ReadPaceInfo(CCard& card, bool isProtected);
    void AnnouncePassword(CCard& card, PasswordType type) const;
    void SetUp(CCard& card, PasswordType type, bool isProtected);
    bool Protects(const CCard& card) const;
    Keys AgreeOnKeys(CCard& card);
    VC::ByteVector ExchangeTokens(CCard& card, const VC::ByteVector& token);
    void Install(const Keys& keys);

    bool m_isActive = false;
    PasswordType m_passwordType = NoPassword;
    IASSCU::CSecureContainer m_password;
    bool m_isPinRefused = false;
    std::optional<PACEInfo> m_paceInfo;
};

} // namespace IAS
