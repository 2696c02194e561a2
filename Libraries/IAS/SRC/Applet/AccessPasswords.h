// The passwords that a card wants before it lets its applet be selected: from the user, or
// from another process that has them already.
#pragma once

#include "IAS/SRC/Applet/IPasswordVerifier.h"
#include "IAS/SRC/Channels/SmPaceAuth.h"
#include "IAS/SRC/Commands/CiaCard.h"
#include "IAS/SRC/Scu/SecureContainer.h"

namespace IAS {

class CCardCache;

// Keeps what the card has accepted, and forgets what it refuses. Used by one thread at a time
// within a card transaction; card and entry must outlive it. What is selected on the card
// afterwards is unknown. Failures are those of the card and of the entry.
class AccessPasswords : private IPasswordVerifier {
public:
    AccessPasswords(CCiaCard& card, IPasswordEntry& entry) : m_card(card), m_entry(entry) {}
    ~AccessPasswords() override;
    AccessPasswords(const AccessPasswords&) = delete;
    AccessPasswords& operator=(const AccessPasswords&) = delete;

    bool hasPace() const { return m_hasPacePassword && !m_pace.isPinRefused(); }
    bool hasPacePin() const;
    bool hasCsd() const { return !m_csd.empty(); }

    // Protect the card's commands by a new channel, or end protection and present the secret. They
    // ask the user for what neither this process nor another one has, and for another one when that
    // is refused. Nothing happens when the card doesn't know PACE.
    void OpenPaceChannel();
    void PresentCsd();
    // Asks for the transport PIN if the card still wants one.
    void PresentTransportPin();

    // Gives other processes what is there, and takes theirs. What can't be shared isn't. The answer
    // is the applet that the owners of the passwords have selected, or empty.
    VC::ByteVector Share();

private:
    bool verifyPassword(Type type, const VC::ByteVector& password) override;
    std::string reader() const override;
    void startTransaction() override;
    void stopTransaction() override;
    bool connectionExists() override;
    bool checkTransportPinStatus() override;

    using Ask = IPasswordEntry::Ask;
    void TakeTurn(const IPasswordEntry::Use& use);
    void AskForPace(const Ask& ask);
    int PaceSupport();
    bool OpensWithKnownPassword();
    bool VerifyPace(Type type, const VC::ByteVector& password);
    void RunPace(Type type, const VC::ByteVector& password, const VC::ByteVector& can);
    void SetPacePassword(CSmPaceAuth::PasswordType type, const VC::ByteVector& password);
    VC::ByteVector PacePassword() const;
    void ForgetPace();
    bool IsKnownCsdAccepted();
    void SendCsd(const VC::ByteVector& csd);
    bool WantsTransportPin();

    template <typename Use>
    void WithCache(Use use) const;
    void Give();
    VC::ByteVector Take();
    void ForgetRefused(const VC::ByteVector& secret);
    void Withdraw(const VC::ByteVector& refused) const;

    CCiaCard& m_card;
    IPasswordEntry& m_entry;
    bool m_isStopped = false; // the transaction, while a dialog is open

    // One object for good: the card may have it as its channel when the password is forgotten.
    CSmPaceAuth m_pace;
    bool m_hasPacePassword = false;
    IASSCU::CSecureContainer m_csd;
};

} // namespace IAS
