// A command to an IAS card, and its answer.
#pragma once

#include "CoreLib/ByteVector.h"

namespace IAS {

// How long the answer may be isn't part of a command: whoever sends it says so.
struct CCardCommand {
    CCardCommand() = default;
    CCardCommand(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2);
    CCardCommand(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
                 const VC::ByteVector& data);
    explicit CCardCommand(const VC::ByteVector& apdu) { *this = apdu; }

    void set(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2);
    void set(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
             const VC::ByteVector& data);

    // Reads command bytes without a length of the answer behind the data. Throws
    // VC::CardFrameworkException "Illegal parameter in function call." for others, and leaves the
    // command as it was.
    CCardCommand& operator=(const VC::ByteVector& apdu);
    // The command bytes, with a length of three bytes for more than 255 bytes of data. Throws as
    // above for more data than such a length can tell.
    operator VC::ByteVector() const;

    // Whether the command is never sent a second time of one's own accord: the card may count it as
    // a try of a PIN or a key, use up a challenge for it, or delete the folder after the file.
    static bool isSentOnce(unsigned char ins);

    unsigned char cla = 0;
    unsigned char ins = 0;
    unsigned char p1 = 0;
    unsigned char p2 = 0;
    VC::ByteVector data;
};

struct CCardResponse {
    CCardResponse() = default;
    explicit CCardResponse(unsigned short sw);
    CCardResponse(unsigned short sw, const VC::ByteVector& data);
    explicit CCardResponse(const VC::ByteVector& bytes) { *this = bytes; }

    void set(unsigned short sw, const VC::ByteVector& data);

    // The data and behind them the status word. Fewer than two bytes throw
    // VC::CardFrameworkException "Error encountered while decoding format.".
    CCardResponse& operator=(const VC::ByteVector& bytes);
    operator VC::ByteVector() const;

    unsigned short sw = 0;
    VC::ByteVector data;
};

} // namespace IAS
