// The card unit: one connection to a card, with all that its users ask of the card.
//
// All processes of a user see one session with the card in a reader: what is selected, the secure
// channel and who the card is stand in the reader's shared context. When the card was reset, or
// another user's programs have used it, the unit brings it back to where the session was. When
// another card is in the reader, the connection ends, and everything fails until Open_.
#pragma once

#include "Platform/refused_keys.h"
#include "SmartCardUtility/SRC/CardUnit/BCS_Iso7816.h"
#include "SmartCardUtility/SRC/CardUnit/ISCU.h"
#include "SmartCardUtility/SRC/SharedState/SharedContext.h"
#include "SmartCardUtility/SRC/Values/StringList.h"

#include <cstdint>
#include <functional>
#include <list>
#include <optional>
#include <string>
#include <utility>

namespace SCU {

// A unit for a kind of cards derives from it, installs the chain of BCS_Base and overrides what is
// particular to the card. Each object is used by one thread at a time.
//
// Failures of the reader are SCardCommExceptions, a missing element of the chain and a refusal of
// the card within a longer operation VC::CardServiceExceptions.
class SCUBase : public BCS_Iso7816, public ISCU {
public:
    using PCSCStatus = PCSCWrapper::PCSCStatus;

    ~SCUBase() override;

    // ---- Connection ----

    // Connects to the card in the reader; with a card handle it takes over that one instead. Gives
    // the number of connections of all processes to the card, and 0 when the unit was open already.
    // When it throws, the unit isn't open.
    unsigned short Open_(const std::string& readerName, long cardHandle, unsigned long shareMode,
                         unsigned long protocol, bool owned, bool forbidReconnect) override;
    // Connects for a personalisation, without a part in the shared session. Units that have one
    // notice that somebody else uses the card.
    virtual void PERSO_Open_(const std::string& readerName);
    void Close_() override;
    // Whether there is a connection; unless `handleOnly`, whether it still works, too. Only then
    // the reader is asked.
    bool IsOpen_(bool handleOnly) override;
    // Renews the connection and brings the card back to its session, or opens the same reader, but
    // not for another card than the one that was opened. Tells nothing: see IsOpen_.
    virtual void Reconnect_();
    // Goes on with a connection of the caller to the same card. Another one is refused, at the
    // latest with the next command.
    virtual void ResetCardHandle_(long cardHandle, unsigned long shareMode, unsigned long protocol,
                                  bool owned, bool forbidReconnect);

    // Brings a card that was reset back to where its session was. Renews the connection before
    // unless `noReattach`, and selects the applet again if that is needed or with `force`. 0, or
    // the PC/SC code or -1 when it fails; 0x80100069 for another card.
    long ResetCardConnection_(bool force, bool noReattach) override;
    // What follows the start of each transaction: brings the card back to its session when another
    // user's programs had it. Throws when the card can't be brought there.
    void TakeCard_() override;
    // Whether TakeCard_ would have nothing to do, and the card's files are known to be those in the
    // cache, as far as that can be told without a transaction.
    bool IsAsLeft_() override;
    // See PCSCSmartCardComm.h.
    bool BeginLook();
    void RequireCard() const;
    // Selects the applet again if the card tells that it is in another one. To be called before a
    // PIN is sent: other applets may have one of the same number, and take it. Throws when the card
    // can't be brought there.
    void LeaveOtherApplet();

    // The connections of all processes.
    virtual unsigned short GetConnectionCount_();
    // False, because nobody counts the commands.
    virtual bool GetTransmitCount_(unsigned long& count);
    long GetCardHandle_() override; // 0 when there is none
    long GetCardContext_() override;
    std::string GetReaderName_() override;

    // ---- The shared session ----

    SharedContext& GetContext() const;
    SCUState GetState_() override;
    // 0 clears all bits. State_Selected also drops State_Authenticated; any other value adds bits.
    void SetState_(SCUState state);
    // Whether one of the bits is set. Logs an error when not.
    virtual bool IsStateActive_(SCUState state);
    AID GetAID_() override;
    virtual void SetAID_(const AID& aid);
    // The path of the selected file, see SharedContext.h.
    VC::ByteVector GetSharedPath_() const;
    void SetSharedPath_(const VC::ByteVectorBase& path);
    // Whether the unit has selected that file since it has the card. Before, any program may have
    // selected its own, and told nobody.
    bool IsFileSelected_(const VC::ByteVectorBase& path) const;
    VC::ByteVector GetSessionKeyMac_() override;
    VC::ByteVector GetSessionKeyEnc_() override;
    VC::ByteVector GetSSC_() override;

    // End the session for all processes; the second one forgets the card's files, too. Units that
    // still have the card begin a new session with their next command. Nothing happens when others
    // have begun one since, as with the next card.
    void ClearContext();
    void ClearContextAndCache();

    // Brings the card back to what the session says of it, if an applet is selected there or with
    // `force`. With `clearCache` the card's files are read anew when it has lost the applet. False
    // when there is nothing to bring back, and when the card refuses.
    virtual bool RestoreContext(bool force, bool clearCache);

    // ---- Applets ----

    // A success stands in the shared session. An applet that the settings don't name is for one
    // transaction: before its end bring the session back with SetState_, SetAID_ and
    // RestoreContext(true, false). The card has forgotten its PINs then.
    void SelectApplet_(AID aid, ResponseApdu& response) override;
    // The first one that the card accepts. Always true: throws VC::CardServiceException when there
    // is none.
    bool SelectSupportedApplet_(AID& aid) override;
    bool IsAIDSupported_(const AID& aid) override;
    // From the settings.
    void GetSupportedAIDList_(std::list<AID>& list) override;
    virtual void SelectCardManager_(ResponseApdu& response); // not implemented

    // ---- What reader and card say of themselves ----

    // The state of a reader, now. The second one also tells whether its card has one of the names.
    static void GetReaderStatusChange_(const std::string& readerName, PCSCStatus& status);
    static void LocateCards_(const std::string& readerName, const StringList& cardNames,
                             PCSCStatus& status);
    // The connected card, and whether it was reset since and is back in its session.
    void GetCardStatus_(PCSCStatus& status) override;
    void GetCardStatus_(PCSCStatus& status, bool& hasBeenReset) override;
    VC::ByteVector GetATR_() override;        // as of the last card status
    std::string GetSmartCardName_() override; // empty when the settings have none
    std::string GetSCUName_() override { return "SCUBase"; }
    SCUType GetSCUType_() override { return 0; }

    // Read from the card once in a session. 8 bytes each, all zeros when the card has none.
    VC::ByteVector GetCardSerialNumber_() override;
    VC::ByteVector GetChipSerialNumber_() override;
    virtual VC::ByteVector GetCardIdentifier_(); // by which the cache knows its files
    // See SharedContext.h; never 0 while the unit is in a session. To be called within a
    // transaction or a look.
    std::uint64_t GetEdition();
    // See SharedDataSCCFilter.h; the last one is for who has told all processes of the user what he
    // has changed since, in the same transaction.
    void CheckFilesAnew();
    void AnnounceChange();
    void EndChange();
    // Whether that is known to be this one, and the cache to have the card's last changes.
    bool IsCacheVerified(const VC::ByteVectorBase& identifier) const;
    // Whether that is one: not the blank that unfinished cards have.
    static bool IsIdentifier(const VC::ByteVectorBase& bytes);

    void GetAppletVersion_(VC::ByteVector& version) override; // not implemented
    std::string GetAppletVersion_() override;                 // as text with a NUL at the end

    // ---- Secure messaging ----

    // Opens the secure channel. Throws VC::CardFrameworkException when the card refuses, which it
    // may count, and when it has found the installed key to be wrong before. Unlike protected
    // commands, which open it themselves, this also tries after attempts that failed otherwise.
    void Authenticate_(bool trace) override;
    // Whether the session's last attempt failed, with the key that is still installed. Logs it.
    bool HasFailedToAuthenticate();
    bool IsAuthenticate_() override; // logs an error when not
    // Whether the card accepts protected commands. It may take a new channel to find out.
    bool TestAuthentication(bool trace);

    // See SecureMessagingSSCFilter.h.
    void SetSecurityLevel_(SecurityLevel level) override;
    SecurityLevel GetSecurityLevel_() override;
    void ComputeMACApdu_(CommandApdu& command) override;
    void ComputeEncryptedMacApdu_(CommandApdu& command) override;
    void ComputeEncryptedDataField_(CommandApdu& command) override;

    // ---- Commands ----

    void SendCommandAPDU_(CommandApdu& command, ResponseApdu& response) override;
    // Past all filters, as PCSCSmartCardComm::SendDirectly.
    void SendDirectPCSCAPDU_(CommandApdu& command, ResponseApdu& response) override;
    // To the reader itself.
    void SendReaderCommand_(unsigned long controlCode, const CommandApdu& command,
                            ResponseApdu& response) override;

    // See SmartCardComm.h.
    virtual void LockCardAccess_();
    virtual void UnlockCardAccess_();
    virtual void Disable6D00Check_();
    virtual void Enable6D00Check_();
    virtual bool Is6D00CheckEnabled_();
    virtual void Disable6E00Check_();
    virtual void Enable6E00Check_();
    virtual bool Is6E00CheckEnabled_();

    // See SharedDataSCCFilter.h.
    virtual void SetLastUpdateParam_(const VC::ByteVector& path, unsigned short offset,
                                     unsigned short length);

protected:
    // Forgets the card's files in the cache of all processes.
    virtual void ClearDataCache();

    // ---- For the kind of card ----

    virtual void InternalGetSerialNumbers(VC::ByteVector& cardSerialNumber,
                                          VC::ByteVector& chipSerialNumber,
                                          VC::ByteVector& cardIdentifier);
    // Without an effect on the session; `reselect` allows to select the applet for it.
    virtual void InternalReadCardIdentifier(VC::ByteVector& cardIdentifier, bool reselect);
    // The keys of 16 bytes by which terminal and card know each other.
    virtual void GetSecureMessageKeys_(VC::ByteVector& keyEnc, VC::ByteVector& keyMac);
    // By which the card knows those that the unit gave last.
    virtual unsigned char GetKeyReference_() const { return 0; }
    virtual void SetAuthenticationTemplate_() {}
    virtual bool TestAppletSelection_() { return false; }
    virtual bool TestAuthentication_(bool) { return false; }

    virtual VC::ByteVector GetTerminalSerialNumber();
    // 0 for success.
    virtual int GetTerminalRandom(int count, VC::ByteVector& random);

private:
    struct Identity {
        VC::ByteVector cardSerialNumber;
        VC::ByteVector chipSerialNumber;
        VC::ByteVector cardIdentifier;
        bool isKnown = false; // also of a card that has no numbers
    };

    // Sets a flag for its lifetime.
    class FlagHold {
    public:
        explicit FlagHold(bool& flag) : m_flag(flag), m_before(std::exchange(flag, true)) {}
        ~FlagHold() { m_flag = m_before; }
        FlagHold(const FlagHold&) = delete;
        FlagHold& operator=(const FlagHold&) = delete;

    private:
        bool& m_flag;
        const bool m_before;
    };

    using Attach = std::function<void(PCSCWrapper&)>;

    void ChooseReader(const std::string& readerName);
    unsigned short Connect(const Attach& attach, bool isOwn);
    unsigned short ConnectOnce(const Attach& attach, bool isOwn);
    void Disconnect(bool isOwn = true);
    long TestConnection();
    void AskCardStatus(PCSCStatus& status);

    unsigned short JoinSession(const PCSCStatus& before);
    unsigned short EnterContext();
    void LeaveContext() noexcept;
    bool IsInSession() const;
    bool HasCardChanged(std::uint16_t insertion);
    bool ContinueSession(unsigned long readerState);
    void CheckIfSameCard(const VC::ByteVector& identifier);

    bool IsInSessionAfter(const std::function<bool(SharedContext&)>& others);
    void JoinAgain();
    bool IsOurApplet(const AID& aid);
    void BringBack();
    long RepairConnection(bool force, bool noReattach);
    bool RestoreSession(bool force);
    VC::ByteVector TryToReadIdentifier();
    bool IsAppletSelected();
    bool RestoreChannel(bool clearCache);
    bool SelectAppletAgain(const AID& aid, bool wasAuthenticated, bool clearCache);
    void SelectFileAgain(const VC::ByteVector& path);

    VC::ByteVector Number(VC::ByteVector Identity::*number);
    void ShareIdentity();
    void ReadIdentity();

    struct InstalledKey {
        VC::ByteVector encryption;
        VC::ByteVector mac;
        VC::CardKeyId id;
    };

    VC::ByteVector Random(int count);
    InstalledKey GetInstalledKey();
    void ShakeHands();
    VC::ByteVector AuthenticateMutually(const VC::ByteVector& text, const InstalledKey& key);

    std::string m_ContextId;     // empty without a part in a session
    std::uint64_t m_session = 0; // that it has a part in
    std::optional<CardUse> m_personalisation;
    VC::ByteVector m_openedCard; // its identifier, kept for repairs when the connection ends
    Identity m_identity;         // of the card that is connected
    AID m_applet;                // that this unit has chosen, or knows from the settings
    std::string m_SmartCardName;
    PCSCStatus m_Status;
    bool m_bResetOnGoing = false;
    bool m_isDisturbed = false;     // until the card is known to be back in its session
    bool m_hasSelectedFile = false; // in this transaction
};

} // namespace SCU
