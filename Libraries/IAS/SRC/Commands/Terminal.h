// The way of commands to a card in a reader.
#pragma once

#include "CoreLib/ByteVector.h"

#include <string>

namespace IAS {

// Failures are VC::CardFrameworkExceptions; those of the PC/SC service SCU::PCSCExceptions.
class CTerminal {
public:
    virtual ~CTerminal() = default;

    virtual VC::ByteVector atr() const = 0;
    virtual std::string name() const = 0; // of the reader
    virtual void reset() = 0;             // the card, which keeps its power

    // Keep other programs away from the card.
    virtual void beginTransaction() {}
    virtual void endTransaction() {}

    // Sends one command and gives its answer. `le` is how long that may be; 0 when the card is to
    // send no data. Data and answers beyond the limits below throw
    // "Illegal parameter in function call." before anything is sent.
    virtual void sendAPDU(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
                          const VC::ByteVector& data, unsigned long le, VC::ByteVector& response,
                          unsigned short& sw) = 0;

    // How many commands the card got from all programs, where the access to the reader counts them,
    // and from this terminal.
    virtual bool supportsTransmitCount() const = 0;
    virtual unsigned long transmitCount() const = 0;
    virtual unsigned long transmitCountLocal() const = 0;

    // Whether lengths may take more than one byte. A change sets both limits to the largest that
    // it allows: 65536 and 65535 bytes with it, 256 and 255 without.
    virtual bool extendedLengthSupport() const = 0;
    virtual void setExtendedLengthSupport(bool on) = 0;
    // The longest answer and the most data that go in one command.
    virtual void setMaxReceiveSize(int n) = 0;
    virtual int maxReceiveSize() const = 0;
    virtual void setMaxSendSize(int n) = 0;
    virtual int maxSendSize() const = 0;

    // Commands that have lengths of one byte whatever the card supports.
    virtual bool addCommandFilter(unsigned char cla, unsigned char ins) = 0;
    virtual bool removeCommandFilter(unsigned char cla, unsigned char ins) = 0;
    virtual void clearCommandFilter() = 0;

    // A note of the owner's; false until it is set.
    virtual bool isContactless() = 0;
    virtual void setContactless(bool contactless) = 0;
};

} // namespace IAS
