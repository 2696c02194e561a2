// The commands of ISO/IEC 7816-4, as callers of an IAS card send them.
#pragma once

#include "IAS/SRC/Commands/CardCommand.h"

#include <functional>

namespace IAS {

class CSecureMessaging;
class CTerminal;

// Used by one thread at a time, within a card transaction of its caller: an operation may take
// several commands. Terminal and channel belong to others and must outlive the object.
//
// A status word other than 9000 is thrown as SCU::IsoException. Other failures are the terminal's
// and the channel's, or VC::CardFrameworkExceptions: "Illegal parameter in function call." before
// anything is sent, "An unknown error occurred." without a terminal, and "Error encountered while
// decoding format." for an answer that doesn't end.
class CCard {
public:
    static inline const VC::ByteVector& nodata = VC::ByteVector::EmptyByteVector;

    CCard() = default;
    explicit CCard(CTerminal& terminal) { m_setup.terminal = &terminal; }
    // A copy shares the terminal and the channel, and starts with logical channel 0; an assignment
    // leaves the class of the commands and the scheme below as they were.
    CCard(const CCard& other) : m_setup(other.m_setup) {}
    CCard& operator=(const CCard& other);
    virtual ~CCard() = default;

    CTerminal& terminal() const;
    virtual void reset(); // the card and the channel

    // The channel that protects the commands while protection is on. It is opened by the first
    // command that needs it, and once more when the card has dropped it and the channel allows
    // that. When that fails the command isn't sent, and protection is off: callers that go on
    // switch it on again for what must not be seen. No channel switches protection off, too.
    void setSecureMessageHandler(CSecureMessaging* handler);
    CSecureMessaging* secureMessageHandler() const { return m_setup.handler; }
    void smon(); // throws "Illegal parameter in function call." without a channel
    void smoff() { m_setup.isProtecting = false; }
    bool sm() const { return m_setup.isProtecting; }
    // Opens the channel now, if there is one; protection is then on if it is open.
    void establishSecureMessaging();

    // The size of the keys that symmetric device authentication agrees on.
    void useScheme2_16Bytes() { m_has32ByteKeys = false; }
    void useScheme2_32Bytes() { m_has32ByteKeys = true; }
    bool isUseScheme2_32Bytes() const { return m_has32ByteKeys; }

    // The most that one READ BINARY asks for, 1 to 256; with 256 it asks for more where card and
    // reader take long commands.
    void setReadBufferSize(int n);
    int readBufferSize() const { return m_setup.readBufferSize; }

    // The class of the commands below.
    void setLogicalChannel(int n); // 0 to 3
    int logicalChannel() const { return m_class & kLogicalChannel; }
    void setProprietaryClass(bool on);
    bool proprietaryClass() const { return (m_class & kProprietary) != 0; }

    // Send any command, with data of any length; all others below go through these. `le` is how
    // long the answer may be; 0, or none, as long as the terminal can take. Answers to `send` have
    // no data.
    virtual CCardResponse send(const CCardCommand& command) const;
    virtual CCardResponse sendReceive(const CCardCommand& command) const;
    virtual CCardResponse sendReceive(const CCardCommand& command, int le) const;

    // Files.
    VC::ByteVector select(unsigned char p1, unsigned char p2, const VC::ByteVector& data) const;
    void createFile(unsigned char p1, unsigned char p2, const VC::ByteVector& data);
    void deleteFile(unsigned char p1, unsigned char p2, const VC::ByteVector& data = nodata);

    // The content of the current file. Offsets go up to 65535; beyond them "An unknown error
    // occurred.". A read gives fewer bytes than `length` when the file ends before. Through a
    // channel it may throw 6B00 instead.
    VC::ByteVector readBinary(int offset, int length) const;
    // Reads part after part until that says that the content is enough.
    using IsEnough = std::function<bool(const VC::ByteVector& content)>;
    VC::ByteVector readBinary(int offset, int length, const IsEnough& isEnough) const;
    void updateBinary(int offset, const VC::ByteVector& data);
    // The BER-TLV objects at the start of the current file, up to the first byte 00 in the place of
    // one, or maxLength bytes. Throws "An unknown error occurred." when they don't end before
    // offset 32768. `usualLength` is about how many bytes there mostly are, if somebody knows.
    VC::ByteVector readTLV(int maxLength, int usualLength = 0) const;

    // Data objects. `odd` is the odd form of the instruction.
    VC::ByteVector getData(unsigned char p1, unsigned char p2, const VC::ByteVector& data,
                           bool odd);
    VC::ByteVector getData(unsigned char p1, unsigned char p2, unsigned char le, bool odd);
    void putData(unsigned char p1, unsigned char p2, const VC::ByteVector& data, bool odd);

    // PINs.
    void verify(unsigned char p2, const VC::ByteVector& data);
    void verify(unsigned char p1, unsigned char p2, const VC::ByteVector& data, bool odd);
    void changeReferenceData(unsigned char p1, unsigned char p2, const VC::ByteVector& data,
                             bool odd);
    void resetRetryCounter(unsigned char p1, unsigned char p2, const VC::ByteVector& data,
                           bool odd);

    // Keys and authentication.
    void manageSecurityEnvironment(unsigned char p1, unsigned char p2, const VC::ByteVector& data);
    void performSecurityOperation(unsigned char p1, unsigned char p2, const VC::ByteVector& data);
    VC::ByteVector performSecurityOperation(unsigned char p1, unsigned char p2,
                                            const VC::ByteVector& data, unsigned char le);
    VC::ByteVector generateAsymmetricKeyPair(unsigned char p1, unsigned char p2,
                                             const VC::ByteVector& data, bool odd);
    VC::ByteVector getChallenge(unsigned char p1, unsigned char le);
    VC::ByteVector getChallenge(unsigned char p1, unsigned char p2, unsigned char le);
    void externalAuthenticate(unsigned char p1, unsigned char p2, const VC::ByteVector& data);
    VC::ByteVector internalAuthenticate(unsigned char p1, unsigned char p2,
                                        const VC::ByteVector& data, unsigned char le);
    VC::ByteVector mutualAuthenticate(unsigned char p1, unsigned char p2,
                                      const VC::ByteVector& data, unsigned char le);
    VC::ByteVector generalAuthenticate(unsigned char p1, unsigned char p2,
                                       const VC::ByteVector& data, unsigned char le, bool odd);

    // ---- For callers to come: nothing here sends these ----

    void activateFile(unsigned char p1, unsigned char p2, const VC::ByteVector& data = nodata);
    void deactivateFile(unsigned char p1, unsigned char p2, const VC::ByteVector& data = nodata);
    void terminateDF(unsigned char p1, unsigned char p2, const VC::ByteVector& data = nodata);
    void terminateEF(unsigned char p1, unsigned char p2, const VC::ByteVector& data = nodata);

    // The content of the file with an identifier above 31, or with a short one of 1 to 30.
    VC::ByteVector readBinary(unsigned short fid, int offset, int length) const;
    VC::ByteVector readBinary(unsigned char sfi, int offset, int length) const;
    void updateBinary(unsigned short fid, int offset, const VC::ByteVector& data);
    void updateBinary(unsigned char sfi, int offset, const VC::ByteVector& data);
    void eraseBinary(unsigned short fid, int offset, int end);
    void eraseBinary(unsigned char sfi, int offset, int end);
    void eraseBinary(int offset, int end); // of the current one; -1: to the end of the file

    VC::ByteVector getData(bool odd, unsigned char p1, unsigned char p2,
                           const VC::ByteVector& data) {
        return getData(p1, p2, data, odd);
    }
    VC::ByteVector getData(bool odd, unsigned char p1, unsigned char p2, unsigned char le) {
        return getData(p1, p2, le, odd);
    }
    void putData(bool odd, unsigned char p1, unsigned char p2, const VC::ByteVector& data) {
        putData(p1, p2, data, odd);
    }
    // Always in the proprietary class of channel 0.
    VC::ByteVector getStatus(unsigned char p1, unsigned char p2, const VC::ByteVector& data, bool);

    // Gives the number of the logical channel that 0, 0 opens; nothing otherwise.
    VC::ByteVector manageChannel(unsigned char p1, unsigned char p2);

private:
    static constexpr unsigned char kLogicalChannel = 0x03;
    static constexpr unsigned char kProprietary = 0x80;

    // What copies share.
    struct Setup {
        CTerminal* terminal = nullptr;
        CSecureMessaging* handler = nullptr;
        bool isProtecting = false;
        int readBufferSize = 256;
    };

    // Sending is const for callers, though the object may have to open its channel for it.
    CCard& Self() const { return const_cast<CCard&>(*this); }
    CCardResponse SendAPDU(const CCardCommand& command, unsigned long le);
    CSecureMessaging& Channel() const;
    void OpenChannel();

    CCardCommand Command(int ins, unsigned char p1, unsigned char p2,
                         const VC::ByteVector& data = nodata) const;
    CCardCommand FileCommand(int ins, int file, int offset) const;
    int ReadSize() const;
    int LongestRead() const;
    VC::ByteVector Read(int file, int offset, int size, bool goesOn) const;
    VC::ByteVector ReadFile(int file, int offset, int length,
                            const IsEnough& isEnough = nullptr) const;
    void UpdateFile(int file, int offset, const VC::ByteVector& data);
    void EraseFile(int file, int offset, int end);

    Setup m_setup;
    unsigned char m_class = 0;
    bool m_has32ByteKeys = false;
    int m_depth = 0; // of commands that opening a channel takes, within the one that needs it
};

} // namespace IAS
