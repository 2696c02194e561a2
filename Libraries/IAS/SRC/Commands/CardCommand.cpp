#include "IAS/SRC/Commands/CardCommand.h"

#include "CoreLib/CardFrameworkException.h"

#include <algorithm>
#include <iterator>

namespace IAS {

namespace {

constexpr int kHeader = 4;

// The data of command bytes; what follows the header without being data leaves `old`.
VC::ByteVector DataOf(const VC::ByteVector& apdu, const VC::ByteVector& old) {
    const int size = apdu.size();
    if (size == kHeader)
        return VC::ByteVector();
    if (kHeader + 1 + apdu[4] == size)
        return VC::ByteVector(VC::ByteVectorBase(apdu.begin() + 5, size - 5));
    if (size <= kHeader + 2)
        return old;
    if ((apdu[4] << 16 | apdu[5] << 8 | apdu[6]) != size - 7)
        throw VC::CardFrameworkException(VC::ExcIllegalParameter);
    return VC::ByteVector(VC::ByteVectorBase(apdu.begin() + 7, size - 7));
}

} // namespace

bool CCardCommand::isSentOnce(unsigned char ins) {
    constexpr unsigned char kSentOnce[] = {
        0x20, 0x21, // VERIFY
        0x24, 0x25, // CHANGE REFERENCE DATA
        0x2C, 0x2D, // RESET RETRY COUNTER
        0x32,       // VERIFY of the data that opens the contactless interface
        0x82,       // EXTERNAL or MUTUAL AUTHENTICATE
        0x86, 0x87, // GENERAL AUTHENTICATE
        0xE4,       // DELETE FILE of what is selected
    };
    return std::find(std::begin(kSentOnce), std::end(kSentOnce), ins) != std::end(kSentOnce);
}

CCardCommand::CCardCommand(unsigned char cla_, unsigned char ins_, unsigned char p1_,
                           unsigned char p2_)
    : cla(cla_), ins(ins_), p1(p1_), p2(p2_) {}

CCardCommand::CCardCommand(unsigned char cla_, unsigned char ins_, unsigned char p1_,
                           unsigned char p2_, const VC::ByteVector& data_)
    : cla(cla_), ins(ins_), p1(p1_), p2(p2_), data(data_) {}

void CCardCommand::set(unsigned char cla_, unsigned char ins_, unsigned char p1_,
                       unsigned char p2_) {
    *this = CCardCommand(cla_, ins_, p1_, p2_);
}

void CCardCommand::set(unsigned char cla_, unsigned char ins_, unsigned char p1_, unsigned char p2_,
                       const VC::ByteVector& data_) {
    *this = CCardCommand(cla_, ins_, p1_, p2_, data_);
}

CCardCommand& CCardCommand::operator=(const VC::ByteVector& apdu) {
    if (apdu.size() < kHeader)
        throw VC::CardFrameworkException(VC::ExcIllegalParameter);
    data = DataOf(apdu, data);
    cla = apdu[0];
    ins = apdu[1];
    p1 = apdu[2];
    p2 = apdu[3];
    return *this;
}

CCardCommand::operator VC::ByteVector() const {
    if (data.size() > 0xFFFF)
        throw VC::CardFrameworkException(VC::ExcIllegalParameter);
    VC::ByteVector apdu = VC::ByteVector::WithRoom(kHeader + 3 + data.size());
    for (const unsigned char byte : {cla, ins, p1, p2})
        apdu.Append(byte);
    if (data.empty())
        return apdu;
    if (data.size() > 0xFF) {
        apdu.Append(static_cast<unsigned char>(0));
        apdu.Append(static_cast<unsigned short>(data.size()));
    } else {
        apdu.Append(static_cast<unsigned char>(data.size()));
    }
    apdu += data;
    return apdu;
}

CCardResponse::CCardResponse(unsigned short sw_) : sw(sw_) {}

CCardResponse::CCardResponse(unsigned short sw_, const VC::ByteVector& data_)
    : sw(sw_), data(data_) {}

void CCardResponse::set(unsigned short sw_, const VC::ByteVector& data_) {
    *this = CCardResponse(sw_, data_);
}

CCardResponse& CCardResponse::operator=(const VC::ByteVector& bytes) {
    const int length = bytes.size() - 2;
    if (length < 0)
        throw VC::CardFrameworkException(VC::ExcFormatDecodingError);
    sw = static_cast<unsigned short>(bytes[length] << 8 | bytes[length + 1]);
    data = VC::ByteVector(VC::ByteVectorBase(bytes.begin(), length));
    return *this;
}

CCardResponse::operator VC::ByteVector() const {
    VC::ByteVector bytes = VC::ByteVector::WithRoom(data.size() + 2);
    bytes += data;
    bytes.Append(sw);
    return bytes;
}

} // namespace IAS
