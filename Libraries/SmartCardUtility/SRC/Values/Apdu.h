// The commands for cards and their answers, as ISO/IEC 7816-4 lays them out.
//
// Both may hold PINs and keys: the bytes are overwritten when an object releases them.
#pragma once

#include "CoreLib/ByteVector.h"
#include "SmartCardUtility/SRC/Values/BerTLV.h"

#include <string>

namespace SCU {

class Apdu {
public:
    const VC::ByteVector& GetBytes() const { return m_bytes; }
    int GetLength() const { return m_bytes.size(); }
    // 0 outside of the bytes.
    unsigned char GetByte(int i) const { return i >= 0 && i < GetLength() ? m_bytes[i] : 0; }
    std::string ToString() const { return m_bytes.ToString(); }

protected:
    Apdu() = default;
    explicit Apdu(const VC::ByteVectorBase& bytes) : m_bytes(bytes) {}

    VC::ByteVector m_bytes;
};

// A header CLA INS P1 P2, then data with their length, then Le, the number of bytes wanted.
//
// The lengths are written in short form, for up to 255 bytes of data and an Le of up to 256, or in
// extended form, for up to 65535 and 65536. SetData and SetLe throw VC::CardServiceException for
// more, or for an Le below kNoLe, and leave the command as it was.
class CommandApdu : public Apdu {
public:
    static constexpr int kNoLe = -1;

    CommandApdu() = default; // no bytes at all
    // Keeps any bytes as they are, also what is no command but a structure for a reader. The form
    // follows from them.
    explicit CommandApdu(const VC::ByteVectorBase& bytes);
    CommandApdu(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
                const VC::ByteVectorBase& data = {}, int le = kNoLe);

    unsigned char GetCla() const { return GetByte(0); }
    unsigned char GetIns() const { return GetByte(1); }
    unsigned char GetP1() const { return GetByte(2); }
    unsigned char GetP2() const { return GetByte(3); }
    void SetCla(unsigned char cla) { m_bytes[0] = cla; }
    void SetIns(unsigned char ins) { m_bytes[1] = ins; }
    void SetP1(unsigned char p1) { m_bytes[2] = p1; }
    void SetP2(unsigned char p2) { m_bytes[3] = p2; }

    // 1: neither data nor Le, 2: Le, 3: data, 4: both.
    int GetIsoCase() const { return (GetLc() > 0 ? 3 : 1) + (GetLe() != kNoLe ? 1 : 0); }

    int GetLc() const { return m_dataLength; } // the number of data bytes
    VC::ByteVector GetData() const;
    void SetData(const VC::ByteVectorBase& data); // none when empty; keeps the Le

    // 0 stands for the most that the form allows.
    int GetLe() const;
    // A command without data that ends with a zero Lc, such as a VERIFY that only asks, is the same
    // as one with Le 0.
    void SetLe(int le);

    bool IsExtendedLength() const { return m_form == Form::Extended; }
    // Rewrites the lengths that the command has.
    void SetExtendedLength(bool extended);

protected:
    enum class Form { Short, Extended, Ber };

    void Write(Form form, const VC::ByteVectorBase& data, int le);

private:
    static void CheckLengths(Form form, int dataLength, int le);

    Form m_form = Form::Short;
    int m_dataStart = 0;
    int m_dataLength = 0;
};

// A command whose data length is written as in BER-TLV, for data that are to be wrapped and then
// sent in pieces. An Le is one byte. Data above 16777215 bytes throw NotImplementedException.
class CommandApduExt : public CommandApdu {
public:
    CommandApduExt(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
                   const VC::ByteVectorBase& data = {}, int le = kNoLe);
};

// Data, then the status word SW1 SW2. Of fewer than two bytes, as before any answer, there are
// neither data nor a status, which then reads 0.
class ResponseApdu : public Apdu {
public:
    ResponseApdu() = default;
    // What a card or reader sent.
    explicit ResponseApdu(const VC::ByteVectorBase& bytes) : Apdu(bytes) {}
    ResponseApdu(const VC::ByteVectorBase& data, unsigned short sw);

    unsigned char GetSw1() const { return static_cast<unsigned char>(GetSw() >> 8); }
    unsigned char GetSw2() const { return static_cast<unsigned char>(GetSw()); }
    unsigned short GetSw() const;
    bool IsSuccess() const { return GetSw1() == 0x90 || GetSw1() == 0x61; }

    int GetDataLength() const { return GetLength() < 2 ? 0 : GetLength() - 2; }
    VC::ByteVector GetData() const;
};

// Whether the card may have done all the same what it refuses with that status word: its memory has
// failed, or it can't tell what has happened.
constexpr bool MayBeDone(int status) {
    return status >> 8 == 0x65 || status >> 8 == 0x6F;
}

// A response whose data are a BER-TLV element.
class ResponseApduTLV : public ResponseApdu {
public:
    using ResponseApdu::ResponseApdu;

    // Throws as BerTLV does.
    BerTLV GetBerTLVData() const { return BerTLV(GetData()); }
};

} // namespace SCU
