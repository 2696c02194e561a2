// What protects the commands to a card and checks its answers.
#pragma once

#include "IAS/SRC/Commands/CardCommand.h"

namespace IAS {

class CCard;

// One channel to one card, used within card transactions by one thread at a time. Every command and
// every answer moves it on: they must go through it in the order in which the card sees them.
class CSecureMessaging {
public:
    // What a channel does, as bits of its flags. The first six are the owner's choice.
    enum Flag : int {
        CommandMac = 0x1,        // commands carry a MAC, and answers must
        CommandEncryption = 0x2, // commands' data are enciphered
        ResponseMac = 0x4,       // the card protects its answers
        ResponseEncryption = 0x8,
        Reestablish = 0x10,    // the channel is made again, once, when the card has dropped it
        WrapEmptyData = 0x20,  // a data object is sent for a command without data, too
        NoLeWithData = 0x40,   // no object for the expected length beside one with data
        HeaderInMac = 0x1000,  // the MAC covers the command's header
        ProtectParts = 0x2000, // each part of a chained command is protected on its own
        OddInsPlainCryptogram = 0x4000, // an odd instruction's cryptogram has no padding indicator
        InterindustryClass = 0x8000,    // for proprietary commands, too
        CounterVector = 0x10000,        // ciphers start from the enciphered counter, not from zeros
        PlainSelectByName = 0x20000,
        ProtectedStatus =
            0x40000, // an answer without data carries a MAC, too: a bare 9000 is forged
        HeaderBlockAlways =
            static_cast<int>(0x80000000U), // also when it is all that the MAC covers
    };
    static constexpr int kProtection =
        CommandMac | CommandEncryption | ResponseMac | ResponseEncryption;

    virtual ~CSecureMessaging() = default;

    virtual void setFlags(int flags) = 0; // the owner's six bits
    virtual int flags() const = 0;

    virtual bool active() const = 0; // between establish and reset, or the loss of the channel
    virtual void reset() = 0;
    // Whether unprotected commands may come between, without an end of the channel.
    virtual bool interruptible() const = 0;
    // Opens the channel with commands through the card object. Failures are the card's, or
    // VC::CardFrameworkExceptions; the channel isn't active then.
    virtual void establish(CCard& card) = 0;

    // The command as the card is to get it: `le` is how long the answer's data may be, 0 for none.
    virtual CCardCommand encode(const CCardCommand& command, unsigned long le) = 0;
    // The answer without its protection. Throws VC::CardFrameworkException
    // "Message integrity check failed." when it isn't the card's.
    virtual CCardResponse decode(const CCardResponse& response) = 0;

    // How many bytes protection adds at most.
    virtual int commandOverhead() const = 0;
    virtual int responseOverhead() const = 0;

    // The channel as bytes, with which another process can go on; they hold its keys. Both throw
    // "The attempted function is not implemented." where a channel can't be handed over.
    virtual VC::ByteVector save() const;
    virtual void restore(const VC::ByteVector& record);
};

} // namespace IAS
