// What a card object does with the content of files.
#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/SecureMessaging.h"
#include "IAS/SRC/Commands/Terminal.h"

#include <algorithm>
#include <optional>

namespace IAS {

namespace {

constexpr int kLastOffset = 0xFFFF;
constexpr int kLongestShortAnswer = 256;

using VC::Require;

// Files go as one number: 0 for the current one, 1 to 30 for a short identifier.
constexpr int kCurrent = 0;
constexpr int kLastShortId = 30;

int File(unsigned short fid) {
    Require(fid > kLastShortId + 1, VC::ExcIllegalParameter);
    return fid;
}

int File(unsigned char sfi) {
    Require(sfi != kCurrent && sfi <= kLastShortId, VC::ExcIllegalParameter);
    return sfi;
}

// Whether only the odd instruction can name the place in the file.
bool NeedsOddForm(int file, int offset) {
    return file > kLastShortId || offset > (file == kCurrent ? 0x7FFF : 0xFF);
}

// What cards say who are asked for more than they can give.
bool IsAboutLength(int sw) {
    constexpr int kEndOfFile = 0x6282;
    return sw == kEndOfFile || sw >> 8 == 0x67 || sw >> 8 == 0x6C;
}

VC::ByteVector OffsetObject(int offset) {
    Require(offset <= kLastOffset, VC::ExcFail);
    CBerTlv object(0x54, 0);
    object.setShort(static_cast<unsigned short>(offset));
    return object;
}

// How many bytes the object lacks that follows what ends there; all that follow where there is
// none, as in a file that is filled with bytes FF.
int MissingOfObject(const VC::ByteVector& content, int end) {
    constexpr int kLongestHeader = 8;
    const int start = CBerTlv::nextObject(content, end);
    if (start == content.size() && start > end)
        return kLastOffset;
    const int known = content.size() - start;
    const int size = CBerTlv::getBerTlvSize(content, static_cast<unsigned long>(start));
    if (size < 0)
        return known < kLongestHeader ? 0 : kLastOffset;
    return std::min(size - known, kLastOffset);
}

// What cards answer to the odd READ BINARY: standard ones an object that holds the file's bytes,
// others the bytes alone. The first answer tells.
class OddAnswers {
public:
    static constexpr int kLeast = 3; // of an object with a byte

    // How much to ask for to get `length` bytes of the file, or as many of them as fit.
    int SizeFor(int length, int most) const {
        constexpr int kEmptyObject = 2; // cards refuse to send less than that
        const int header = length < 0x80 ? 2 : 3;
        const int size = !m_areObjects   ? std::max(length, kEmptyObject)
                         : *m_areObjects ? std::min(length + header, std::max(most, kLeast))
                                         : length;
        // No object is that long: a shorter one would look like the end of the file.
        constexpr int kImpossible = 2 + 0x80;
        return size == kImpossible ? size - 1 : size;
    }

    VC::ByteVector Content(const VC::ByteVector& answer) {
        const bool isObject = !answer.empty() && answer[0] == 0x53 &&
                              CBerTlv::getBerTlvSize(answer, 0) == answer.size();
        if (!m_areObjects)
            m_areObjects = isObject;
        Require(isObject || !*m_areObjects, VC::ExcFormatDecodingError);
        return *m_areObjects ? CBerTlv(answer).data() : answer;
    }

    // Cards reserve up to 4 bytes for the header, also where it takes 2.
    int MostUnused() const { return m_areObjects.value_or(false) ? 2 : 0; }

private:
    std::optional<bool> m_areObjects;
};

} // namespace

VC::ByteVector CCard::readBinary(int offset, int length) const {
    return ReadFile(kCurrent, offset, length);
}

VC::ByteVector CCard::readBinary(int offset, int length, const IsEnough& isEnough) const {
    return ReadFile(kCurrent, offset, length, isEnough);
}

void CCard::updateBinary(int offset, const VC::ByteVector& data) {
    UpdateFile(kCurrent, offset, data);
}

// The command for a place in a file. In the odd form the place is the first object of the data.
CCardCommand CCard::FileCommand(int ins, int file, int offset) const {
    const auto low = static_cast<unsigned char>(offset);
    const auto high = static_cast<unsigned char>(offset >> 8);
    if (NeedsOddForm(file, offset))
        return Command(ins | 1, static_cast<unsigned char>(file >> 8),
                       static_cast<unsigned char>(file), OffsetObject(offset));
    return Command(ins, file == kCurrent ? high : static_cast<unsigned char>(0x80 | file), low);
}

// The most that one READ BINARY can bring with a short length.
int CCard::ReadSize() const {
    const int overhead = sm() ? Channel().responseOverhead() : 0;
    const int most = std::min(terminal().maxReceiveSize(), kLongestShortAnswer) - overhead;
    return std::clamp(most, 1, m_setup.readBufferSize);
}

// The most that one can bring at all.
int CCard::LongestRead() const {
    const bool isLimited = sm() || m_setup.readBufferSize < kLongestShortAnswer;
    return isLimited ? ReadSize() : std::max(terminal().maxReceiveSize(), 1);
}

VC::ByteVector CCard::Read(int file, int offset, int size, bool goesOn) const {
    // Some cards refuse to read on where the file ends; through a channel that could be forged.
    const bool mayEndHere = goesOn && !sm();
    const CCardCommand command = FileCommand(0xB0, file, offset);
    try {
        return sendReceive(command, size).data;
    } catch (const SCU::IsoException& e) {
        if (mayEndHere && e.sw12() == StatusWord::OffsetOutsideFile)
            return nodata;
        // The file may be shorter than it says, or the card's answers.
        const bool isLong = size >= kLongestShortAnswer && size < terminal().maxReceiveSize();
        if (!isLong || !IsAboutLength(e.sw12()))
            throw;
    }
    return sendReceive(command).data;
}

VC::ByteVector CCard::ReadFile(int file, int offset, int length, const IsEnough& isEnough) const {
    Require(offset >= 0 && length > 0, VC::ExcIllegalParameter);
    const int most = ReadSize();
    const int longest = isEnough ? most : LongestRead();
    OddAnswers oddAnswers;
    VC::ByteVector content = VC::ByteVector::WithRoom(std::min(length, kLastOffset + 1));
    while (content.size() < length && !(isEnough && isEnough(content))) {
        const int place = offset + content.size();
        const bool isOdd = NeedsOddForm(file, place);
        const int left = std::min(length - content.size(), isOdd ? most : longest);
        const int size = isOdd ? oddAnswers.SizeFor(left, most) : left;
        const VC::ByteVector answer = Read(file, place, size, !content.empty());
        if (answer.empty())
            break;
        const VC::ByteVector part = isOdd ? oddAnswers.Content(answer) : answer;
        content += part;
        // Of a long answer the card may send a part only.
        const bool hadRoom = size >= OddAnswers::kLeast;
        if (answer.size() < std::min(size, most) - oddAnswers.MostUnused() ||
            (part.empty() && hadRoom))
            break;
    }
    return content.substr(0, length);
}

void CCard::UpdateFile(int file, int offset, const VC::ByteVector& data) {
    constexpr int kMost = 255;
    constexpr int kAroundOddForm = 7; // the place, and the header of the data
    Require(offset >= 0 && !data.empty(), VC::ExcIllegalParameter);
    // Not every card takes this command in a chain.
    const int room =
        std::min(terminal().maxSendSize(), kMost) - (sm() ? Channel().commandOverhead() : 0);
    for (int done = 0; done < data.size();) {
        const bool isOdd = NeedsOddForm(file, offset + done);
        const int most = std::max(room - (isOdd ? kAroundOddForm : 0), 1);
        const VC::ByteVectorBase part(data.begin() + done, std::min(most, data.size() - done));
        CCardCommand command = FileCommand(0xD6, file, offset + done);
        command.data += isOdd ? CBerTlv(0x52, part).octet() : part;
        send(command);
        done += part.size();
    }
}

// Files have room for more objects than there are. So what is asked for first is a part of them,
// and then what the last object lacks, with the byte that may end them all.
VC::ByteVector CCard::readTLV(int maxLength, int usualLength) const {
    constexpr int kUsualPart = 4;
    Require(maxLength > 0, VC::ExcIllegalParameter);
    const int least = ReadSize();
    const int most = LongestRead();
    VC::ByteVector content;
    int end = 0;
    int wanted = usualLength > 0 ? usualLength : std::max(maxLength / kUsualPart, least);
    while (content.size() < maxLength) {
        Require(!NeedsOddForm(kCurrent, content.size()), VC::ExcFail);
        const int size = std::min({wanted, most, maxLength - content.size()});
        const VC::ByteVector answer = Read(kCurrent, content.size(), size, !content.empty());
        content += answer;
        end = CBerTlv::endOfObjects(content, end);
        const int next = CBerTlv::nextObject(content, end);
        if (next < content.size() && content.at(next) == 0)
            return content.substr(0, std::min(next, maxLength));
        if (answer.empty())
            break;
        wanted = std::max(MissingOfObject(content, end) + 1, least);
    }
    return content.substr(0, maxLength);
}

// ---- For callers to come ----

VC::ByteVector CCard::readBinary(unsigned short fid, int offset, int length) const {
    return ReadFile(File(fid), offset, length);
}

VC::ByteVector CCard::readBinary(unsigned char sfi, int offset, int length) const {
    return ReadFile(File(sfi), offset, length);
}

void CCard::updateBinary(unsigned short fid, int offset, const VC::ByteVector& data) {
    UpdateFile(File(fid), offset, data);
}

void CCard::updateBinary(unsigned char sfi, int offset, const VC::ByteVector& data) {
    UpdateFile(File(sfi), offset, data);
}

void CCard::eraseBinary(int offset, int end) {
    EraseFile(kCurrent, offset, end);
}

void CCard::eraseBinary(unsigned short fid, int offset, int end) {
    EraseFile(File(fid), offset, end);
}

void CCard::eraseBinary(unsigned char sfi, int offset, int end) {
    EraseFile(File(sfi), offset, end);
}

void CCard::EraseFile(int file, int offset, int end) {
    constexpr int kToEndOfFile = -1;
    Require(offset >= 0 && end >= kToEndOfFile, VC::ExcIllegalParameter);
    CCardCommand command = FileCommand(0x0E, file, offset);
    if (end != kToEndOfFile)
        command.data += OffsetObject(end);
    else if (offset == 0)
        command.data.clear();
    send(command);
}

} // namespace IAS
