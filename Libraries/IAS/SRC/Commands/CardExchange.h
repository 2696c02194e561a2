// The way of one command to an IAS card, and of its answer back.
#pragma once

#include "IAS/SRC/Commands/CardCommand.h"

namespace IAS {

class CSecureMessaging;
class CTerminal;

// For the card object: first Send, then HasLostChannel or Finish with what it gave. Failures are
// the terminal's and the channel's.
class CCardExchange {
public:
    // Terminal and channel must outlive the exchange; without a channel the command goes out as it
    // is. `le` is how long the answer's data may be, 0 for none.
    CCardExchange(CTerminal& terminal, CSecureMessaging* channel, const CCardCommand& command,
                  unsigned long le);

    // Sends the command in as many parts as it takes. Gives the answer to the last, or to the first
    // that the card refuses.
    CCardResponse Send();
    // Whether the card refused a command because it no longer knows the channel, and the channel
    // may be opened once more for it.
    bool HasLostChannel(const CCardResponse& response) const;
    // The whole answer, without its protection. Throws SCU::IsoException for a status word other
    // than 9000, and VC::CardFrameworkException "Error encountered while decoding format." when the
    // card announces more than 64 KiB, or brings nothing of it.
    CCardResponse Finish(const CCardResponse& response);

private:
    void Protect();
    int PartSize() const;
    bool HasProtectedParts() const;
    CCardResponse SendPart(int offset, int size);
    CCardResponse Transmit(const CCardCommand& command, unsigned long le);
    CCardResponse Collect(CCardResponse response);
    CCardResponse Unprotect(const CCardResponse& response);

    CTerminal& m_terminal;
    CSecureMessaging* m_channel;
    CCardCommand m_command;
    unsigned long m_le;
    int m_flags = 0; // of the channel
    bool m_isProtected = false;
};

} // namespace IAS
