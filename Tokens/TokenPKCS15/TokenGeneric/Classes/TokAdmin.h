// Sessions, users and PINs of the tokens, their cards' coming and going, and the settings that
// programs ask the module for by number.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/PinCache.h"
#include "TokenPKCS15/TokenGeneric/Classes/SlotMap.h"
#include "TokenPKCS15/TokenGeneric/Classes/tokinterface.h"

#include <cstdint>
#include <string>

// All calls come under the module's lock, and answer as the TOK_ functions of the same names do.
// They may throw what the card unit throws.
class CTokAdmin {
public:
    // The slots outlive it.
    explicit CTokAdmin(SlotMap& slots) : m_slots(slots) {}
    CTokAdmin(const CTokAdmin&) = delete;
    CTokAdmin& operator=(const CTokAdmin&) = delete;

    CK_RV Open(CTokInterface& token);
    CK_RV Close(CTokInterface& token);
    // Of what the token has taken in.
    CK_RV GetDeviceStatus(CTokInterface& token, DEVICE_STATUS& status);

    // ---- PINs ----

    // For an empty PIN the token asks on the reader or in a dialog, or the user shows a finger.
    CK_RV Login(CTokInterface& token, CK_USER_TYPE user, const VC::ByteVectorBase& pin);
    // The PINs that are remembered for later stay.
    CK_RV Logout(CTokInterface& token);
    // The user gets the PIN of the settings, which he has to change, and all objects go. The
    // security officer's can't be entered on the reader: the card needs it twice.
    CK_RV InitToken(CTokInterface& token, const VC::ByteVectorBase& soPin,
                    const unsigned char (&label)[32]);
    // With the PIN that the security officer has logged in with, in this process. Who did that on
    // the reader enters the new one there, too.
    CK_RV InitPIN(CTokInterface& token, const VC::ByteVectorBase& pin);
    CK_RV SetPIN(CTokInterface& token, CK_USER_TYPE user, const VC::ByteVectorBase& oldPin,
                 const VC::ByteVectorBase& newPin);
    // Presents the user's PIN again, when the card has forgotten that it saw it.
    CK_RV relog(CTokInterface& token);

    // From the cache or from the card; kUnknownTries when it doesn't tell.
    CK_RV GetPinTryLeft(CTokInterface& token, unsigned char pinRef, CK_ULONG& tries);
    // What the tokens store there goes by their identity().
    PinCache& pinCache() { return m_pinCache; }

    // ---- Settings by number ----

    CK_RV GetParam(CTokInterface& token, CK_ULONG id, CK_ULONG& length, CK_BYTE* value);
    CK_RV SetParam(CTokInterface& token, CK_ULONG id, CK_ULONG length, const CK_BYTE* data);

    // ---- Cards that come and go ----

    // Lets the tokens of a reader take in what has happened there since the last time.
    void processCardEvents(const std::string& reader) { TakeEvents(reader, false); }
    // The same when the connection to the card doesn't work any more: whatever the reader says, it
    // counts as another card.
    void processBrokenCard(const std::string& reader) { TakeEvents(reader, true); }

private:
    struct Event;

    void TakeEvents(const std::string& reader, bool isBroken);
    void ProcessRemoval(Event& event);
    void ProcessInsertion(const Event& event);
    CTokInterface* OwnerOfCard(const CTokInterface& token);
    CK_RV Verify(CTokInterface& token, CK_USER_TYPE user, const VC::ByteVectorBase& pin);
    CK_RV Empty(CTokInterface& token, const VC::ByteVectorBase& soPin,
                const unsigned char (&label)[32]);
    CK_RV Unblock(CTokInterface& token, const VC::ByteVectorBase& pin);
    CK_RV Change(CTokInterface& token, CK_USER_TYPE user, const VC::ByteVectorBase& oldPin,
                 const VC::ByteVectorBase& newPin);
    VC::ByteVector RememberedPin(CTokInterface& token, unsigned char pinRef);
    void NoteFailure(CTokInterface& token, const VC::ByteVectorBase& pin, unsigned char pinRef,
                     CK_RV rv, CK_ULONG tries);
    VC::ByteVector SoPin(CTokInterface& token, unsigned char pinRef);
    VC::ByteVector TakePin(CTokInterface& token, CK_USER_TYPE user, unsigned char pinRef);
    void Remember(CTokInterface& token, CK_USER_TYPE user, const VC::ByteVectorBase& pin,
                  unsigned char pinRef);
    CK_RV CheckFirstPin(CTokInterface& token);
    void SetMissingMark(CTokInterface& token, unsigned char pinRef);
    CK_RV BioIdentify(CTokInterface& token, unsigned char pinRef);
    CK_RV VerifyAndNote(CTokInterface& token, const VC::ByteVectorBase& pin, unsigned char pinRef);
    CK_RV GiveUserPin(CTokInterface& token, const VC::ByteVectorBase& soPin,
                      const VC::ByteVectorBase& userPin, unsigned char userRef);

    CK_RV GetFirstPin(CTokInterface& token, CK_ULONG& length, CK_BYTE* value);
    CK_RV GetSecureEntry(CTokInterface& token, CK_ULONG& length, CK_BYTE* value);
    CK_RV GetContainers(CTokInterface& token, CK_ULONG& length, CK_BYTE* value);
    CK_RV GetTries(CTokInterface& token, CK_USER_TYPE user, CK_ULONG& length, CK_BYTE* value);
    CK_RV GetFingers(CTokInterface& token, std::uint32_t status, CK_ULONG& length, CK_BYTE* value);
    CK_RV SetFirstPin(CTokInterface& token, const VC::ByteVectorBase& value);
    CK_RV Select(CTokInterface& token, const VC::ByteVectorBase& what);
    CK_RV ReadFile(CTokInterface& token, const VC::ByteVectorBase& path);

    SlotMap& m_slots;
    PinCache m_pinCache;
};
