// Access to the readers and cards of the machine through the PC/SC service.
#pragma once

#include "CoreLib/ByteVector.h"
#include "SmartCardUtility/SRC/Values/StringList.h"

#include <list>
#include <string>

namespace SCU {

// One context of the service and at most one connection to a card. The calls on one object must not
// overlap. Calls that the service fails throw PCSCException with its code, or PCSCResetException
// when the connection must be made anew. SCARD_E_TIMEOUT is a card that another program has had for
// itself all the time that one may wait for it, or with which one can't connect for now.
class PCSCWrapper {
public:
    // What is known of one reader.
    struct PCSCStatus {
        std::string strReader;
        // SCARD_STATE_... bits with an event counter above them; after Status() the state of the
        // card, SCARD_ABSENT to SCARD_SPECIFIC.
        unsigned long dwState = 0;
        unsigned long dwActiveProtocol = 0;
        VC::ByteVector bufAtr{};

        // Several lines for traces, with dwState read as the state of the card or of the reader.
        std::string StatusToString() const;
        std::string StateToString() const;
    };

    virtual ~PCSCWrapper() = default;

    // Connect to the card in a reader, or take over a connection. Throw PCSCException 0xE0100001
    // when there is one already: Detach first, also after a failed attempt.
    virtual long AttachByReader(const std::string& reader, unsigned long shareMode,
                                unsigned long preferredProtocols) = 0;
    // With a context that Detach will release.
    virtual long AttachByReader(long context, const std::string& reader, unsigned long shareMode,
                                unsigned long preferredProtocols) = 0;
    // With the context of an object that has only asked about readers so far, such as this one. It
    // has none afterwards.
    void AttachAfter(PCSCWrapper& asked, const std::string& reader, unsigned long shareMode,
                     unsigned long preferredProtocols);
    // A connection that isn't `owned` is left open by Detach.
    virtual void AttachByHandle(long cardHandle, bool owned, bool forbidReconnect) = 0;
    virtual void AttachByHandle(long cardHandle, long context, unsigned long shareMode,
                                unsigned long activeProtocol, bool owned, bool forbidReconnect) = 0;
    // Ends the connection and the context; without `release` it only forgets them, for an owner who
    // closes them. Never fails.
    virtual void Detach(bool release) = 0;
    virtual bool isOwned() const = 0;
    virtual long GetCardHandle() const = 0;  // 0 when there is none
    virtual long GetCardContext() const = 0; // 0 when there is none
    virtual unsigned long GetActiveProtocol() const = 0;

    // Sends a command and gives the answer, of at most that many bytes. After a command with a PIN
    // another one follows that overwrites the PIN in the card's buffer.
    virtual void Transmit(const VC::ByteVector& command, VC::ByteVector& response,
                          int maxResponseLength) = 0;
    virtual void Control(unsigned long controlCode, const VC::ByteVector& input,
                         VC::ByteVector& output, int maxOutputLength) = 0;

    // Keep other programs away from the card.
    virtual void BeginTransaction() = 0;
    virtual void EndTransaction() = 0;

    // Renew the connection: with a reset, with the power off and on, or, unless that is forbidden,
    // with the card as it is.
    virtual void WarmReset() = 0;
    virtual void ColdReset() = 0;
    virtual void Reconnect() = 0;
    virtual bool IsForbidReconnect() const = 0;
    virtual void SetForbidReconnect(bool forbid) = 0;

    // Name, state, protocol and ATR of the connected card.
    virtual void Status(PCSCStatus& status) = 0;
    // Its name in the configuration; empty when it has none.
    virtual std::string GetSmartCardName() = 0;

    // The names of the readers: 0, or SCARD_E_NO_READERS_AVAILABLE with an empty list.
    virtual long GetReaderList(StringList& list) = 0;
    // The state of the reader that `status` names, now.
    virtual void GetReaderStatusChange(PCSCStatus& status) = 0;
    // The same, with SCARD_STATE_ATRMATCH when the card is one of the named types.
    virtual void LocateCards(const StringList& cardNames, PCSCStatus& status) = 0;
    // Waits until a reader differs from its state in `in`; `out` gets the states of all of them.
    // False when the time is over: then nothing has changed. Has a context of its own, so that
    // another thread may use the object meanwhile.
    virtual bool GetReaderStatusChange(const std::list<PCSCStatus>& in, std::list<PCSCStatus>& out,
                                       int timeoutMs) = 0;

    // Does nothing, because there is no such count: answers 0 and leaves `count` alone.
    virtual long GetTransmitCount(unsigned long& count) = 0;

    // The entry of a reader in a list; one with only its name when the list has none.
    static PCSCStatus GetPCSCStatus(const std::list<PCSCStatus>& list, const std::string& reader);
    // Stores a reader's entry: true when it replaced one, false when it is new.
    static bool SetPCSCStatus(const PCSCStatus& status, std::list<PCSCStatus>& list);
};

} // namespace SCU
