#include "IAS/SRC/Commands/CardExchange.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/SecureMessaging.h"
#include "IAS/SRC/Commands/Terminal.h"

#include <algorithm>

namespace IAS {

namespace {

using Channel = CSecureMessaging;

constexpr unsigned char kLogicalChannel = 0x03;
constexpr unsigned char kProprietary = 0x80;
constexpr unsigned char kChained = 0x10;
constexpr int kAnswer = Channel::ResponseMac | Channel::ResponseEncryption;

bool HasMore(int sw) {
    return sw >> 8 == 0x61;
}

bool IsRefused(int sw) {
    return sw != StatusWord::Success && !HasMore(sw);
}

bool IsSelectByName(const CCardCommand& command) {
    return command.ins == 0xA4 && command.p1 == 0x04;
}

// The class byte that tells the card how the command is protected.
unsigned char ProtectedClass(unsigned char cla, int flags) {
    if (cla >= kProprietary && (flags & Channel::InterindustryClass) == 0)
        return cla | 0x04;
    const int protection = (flags & Channel::HeaderInMac) != 0 ? 0x0C : 0x08;
    return static_cast<unsigned char>((cla & ~0x0C) | protection);
}

} // namespace

CCardExchange::CCardExchange(CTerminal& terminal, CSecureMessaging* channel,
                             const CCardCommand& command, unsigned long le)
    : m_terminal(terminal), m_channel(channel), m_command(command), m_le(le) {
    if (m_channel == nullptr)
        return;
    m_flags = m_channel->flags();
    const bool isPlain = (m_flags & Channel::PlainSelectByName) != 0 && IsSelectByName(command);
    m_isProtected = (m_flags & Channel::kProtection) != 0 && !isPlain;
}

CCardResponse CCardExchange::Send() {
    if (m_isProtected)
        Protect();
    const int size = m_command.data.size();
    const int partSize = PartSize();
    int offset = 0;
    for (; size - offset > partSize; offset += partSize) {
        const CCardResponse response = SendPart(offset, partSize);
        if (IsRefused(response.sw))
            return response;
        // Its data don't matter, but the channel counts every answer.
        if (HasProtectedParts())
            Finish(response);
    }
    return SendPart(offset, size - offset);
}

void CCardExchange::Protect() {
    m_command.cla = ProtectedClass(m_command.cla, m_flags);
    if (!HasProtectedParts())
        m_command = m_channel->encode(m_command, m_le);
}

bool CCardExchange::HasProtectedParts() const {
    return m_isProtected && (m_flags & Channel::ProtectParts) != 0;
}

int CCardExchange::PartSize() const {
    const int overhead = HasProtectedParts() ? m_channel->commandOverhead() : 0;
    return std::max(m_terminal.maxSendSize() - overhead, 1);
}

CCardResponse CCardExchange::SendPart(int offset, int size) {
    const bool isLast = offset + size == m_command.data.size();
    CCardCommand part(m_command.cla, m_command.ins, m_command.p1, m_command.p2,
                      VC::ByteVectorBase(m_command.data.begin() + offset, size));
    if (!isLast)
        part.cla |= kChained;
    if (HasProtectedParts())
        part = m_channel->encode(part, m_le);
    if ((m_flags & kAnswer) != 0 && (isLast || HasProtectedParts()))
        return Transmit(part, static_cast<unsigned long>(m_terminal.maxReceiveSize()));
    return Transmit(part, isLast ? m_le : 0);
}

CCardResponse CCardExchange::Transmit(const CCardCommand& command, unsigned long le) {
    CCardResponse response;
    m_terminal.sendAPDU(command.cla, command.ins, command.p1, command.p2, command.data, le,
                        response.data, response.sw);
    return response;
}

bool CCardExchange::HasLostChannel(const CCardResponse& response) const {
    constexpr int kSigns[] = {0x6982, 0x6985, 0x6988, 0x6999, 0x6D00, 0x6E00};
    return (m_flags & kAnswer) != 0 && (m_flags & Channel::Reestablish) != 0 &&
           response.data.empty() &&
           std::find(std::begin(kSigns), std::end(kSigns), response.sw) != std::end(kSigns);
}

CCardResponse CCardExchange::Finish(const CCardResponse& response) {
    const CCardResponse answer = Unprotect(Collect(response));
    if (answer.sw != StatusWord::Success)
        throw SCU::IsoException(answer.sw, "IsoException");
    return answer;
}

CCardResponse CCardExchange::Collect(CCardResponse response) {
    constexpr int kMostData = 0x10000;
    const int longest = m_terminal.maxReceiveSize();
    const CCardCommand getResponse(m_command.cla & kLogicalChannel, 0xC0, 0, 0);
    while (HasMore(response.sw)) {
        const int announced = response.sw & 0xFF;
        const int le = announced != 0 ? std::min(announced, longest) : longest;
        const CCardResponse more = Transmit(getResponse, static_cast<unsigned long>(le));
        response.sw = more.sw;
        response.data += more.data;
        if ((more.data.empty() && !IsRefused(more.sw)) || response.data.size() > kMostData)
            throw VC::CardFrameworkException(VC::ExcFormatDecodingError);
    }
    return response;
}

CCardResponse CCardExchange::Unprotect(const CCardResponse& response) {
    // Cards of older generations answer a success without data unprotected.
    constexpr int kWithStatus =
        Channel::ProtectedStatus | Channel::CommandMac | Channel::ResponseMac;
    const bool mayBeBare =
        response.sw != StatusWord::Success || (m_flags & kWithStatus) != kWithStatus;
    if (!m_isProtected || (m_flags & kAnswer) == 0 || (response.data.empty() && mayBeBare))
        return response;
    return m_channel->decode(response);
}

} // namespace IAS
