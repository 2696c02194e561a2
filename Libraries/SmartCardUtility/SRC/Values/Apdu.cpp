#include "SmartCardUtility/SRC/Values/Apdu.h"

#include "CoreLib/DerOctet.h"
#include "SmartCardUtility/SRC/Values/CardServiceException.h"

#include <algorithm>
#include <utility>

namespace SCU {

namespace {

constexpr int kHeaderSize = 4;

void AppendNumber(VC::ByteVector& bytes, int number, bool twoBytes) {
    if (twoBytes)
        bytes.Append(static_cast<unsigned short>(number));
    else
        bytes.Append(static_cast<unsigned char>(number));
}

} // namespace

CommandApdu::CommandApdu(const VC::ByteVectorBase& bytes) : Apdu(bytes) {
    const int size = GetLength();
    const bool extended = size >= kHeaderSize + 3 && GetByte(kHeaderSize) == 0;
    m_form = extended ? Form::Extended : Form::Short;
    m_dataStart = std::min(size, kHeaderSize);
    const int lcEnd = kHeaderSize + (extended ? 3 : 1);
    const int lc = extended ? GetByte(lcEnd - 2) << 8 | GetByte(lcEnd - 1) : GetByte(lcEnd - 1);
    // At the end of the command that number is the Le.
    if (size > lcEnd && lc > 0) {
        m_dataStart = lcEnd;
        m_dataLength = std::min(lc, size - lcEnd);
    }
}

CommandApdu::CommandApdu(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
                         const VC::ByteVectorBase& data, int le) {
    const unsigned char header[kHeaderSize] = {cla, ins, p1, p2};
    m_bytes = VC::ByteVectorBase(header, kHeaderSize);
    Write(Form::Short, data, le);
}

VC::ByteVector CommandApdu::GetData() const {
    return m_bytes.substr(m_dataStart, m_dataLength);
}

void CommandApdu::SetData(const VC::ByteVectorBase& data) {
    Write(m_form, data, GetLe());
}

int CommandApdu::GetLe() const {
    const int size = GetLength();
    if (size <= std::max(kHeaderSize, m_dataStart + m_dataLength))
        return kNoLe;
    return IsExtendedLength() ? GetByte(size - 2) << 8 | GetByte(size - 1) : GetByte(size - 1);
}

void CommandApdu::SetLe(int le) {
    Write(m_form, GetData(), le);
}

void CommandApdu::SetExtendedLength(bool extended) {
    Write(extended ? Form::Extended : Form::Short, GetData(), GetLe());
}

void CommandApdu::CheckLengths(Form form, int dataLength, int le) {
    const bool extended = form == Form::Extended;
    if (form == Form::Ber && dataLength > 0xFFFFFF)
        throw NotImplementedException("Data of more than 256^3 can not be handled.");
    if (form != Form::Ber && dataLength > (extended ? 0xFFFF : 0xFF))
        throw VC::CardServiceException("The data are too long for a card command of this form.");
    if (le < kNoLe || le > (extended ? 0x10000 : 0x100))
        throw VC::CardServiceException("A card command of this form can't ask for that length.");
}

void CommandApdu::Write(Form form, const VC::ByteVectorBase& data, int le) {
    CheckLengths(form, data.size(), le);
    const bool extended = form == Form::Extended;
    constexpr int kMostForLengths = 6;
    VC::ByteVector bytes = VC::ByteVector::WithRoom(kHeaderSize + kMostForLengths + data.size());
    bytes.AppendAtByteBuffer(m_bytes.begin(), std::min(GetLength(), kHeaderSize));
    bytes.resize(kHeaderSize, 0);
    if (extended && (!data.empty() || le != kNoLe))
        bytes.Append(static_cast<unsigned char>(0));
    if (form == Form::Ber && !data.empty())
        bytes += VC::CDerOctet::LengthOctets(static_cast<unsigned long>(data.size()));
    else if (!data.empty())
        AppendNumber(bytes, data.size(), extended);
    const int dataStart = bytes.size();
    bytes += data;
    if (le != kNoLe)
        AppendNumber(bytes, le, extended);

    m_dataStart = dataStart;
    m_dataLength = data.size();
    m_bytes = std::move(bytes);
    m_form = form;
}

CommandApduExt::CommandApduExt(unsigned char cla, unsigned char ins, unsigned char p1,
                               unsigned char p2, const VC::ByteVectorBase& data, int le)
    : CommandApdu(cla, ins, p1, p2) {
    Write(Form::Ber, data, le);
}

ResponseApdu::ResponseApdu(const VC::ByteVectorBase& data, unsigned short sw) : Apdu(data) {
    m_bytes.Append(sw);
}

unsigned short ResponseApdu::GetSw() const {
    const int size = GetLength();
    return size < 2 ? 0 : static_cast<unsigned short>(m_bytes[size - 2] << 8 | m_bytes[size - 1]);
}

VC::ByteVector ResponseApdu::GetData() const {
    return m_bytes.substr(0, GetDataLength());
}

} // namespace SCU
