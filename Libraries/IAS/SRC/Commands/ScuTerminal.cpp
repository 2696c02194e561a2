#include "IAS/SRC/Commands/ScuTerminal.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/CardCommand.h"
#include "IAS/SRC/Commands/Sleep.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

#include <winscard.h>

namespace IAS {

namespace {

constexpr int kLongestShortData = 255;
constexpr int kLongestShortAnswer = 256;
constexpr int kLongestData = 65535;
constexpr int kLongestAnswer = 65536;
constexpr int kStatusWord = 2;

using VC::Require;

// 0, or the code with which the service failed the call.
template <typename Call>
long CodeOf(Call call) {
    try {
        call();
    } catch (const SCU::PCSCException& failure) {
        return failure.GetReturnCode();
    }
    return SCARD_S_SUCCESS;
}

class ReconnectAllowed {
public:
    explicit ReconnectAllowed(SCU::PCSCWrapper& pcsc)
        : m_pcsc(pcsc), m_wasForbidden(pcsc.IsForbidReconnect()) {
        m_pcsc.SetForbidReconnect(false);
    }
    ~ReconnectAllowed() { m_pcsc.SetForbidReconnect(m_wasForbidden); }
    ReconnectAllowed(const ReconnectAllowed&) = delete;
    ReconnectAllowed& operator=(const ReconnectAllowed&) = delete;

private:
    SCU::PCSCWrapper& m_pcsc;
    const bool m_wasForbidden;
};

std::shared_ptr<SCU::PCSCWrapper> Connect(const std::string& readerName, SCU::PCSCWrapper* asked) {
    auto pcsc = std::make_shared<SCU::PCSCWrapperMicrosoft>();
    try {
        pcsc->AttachAfter(asked != nullptr ? *asked : *pcsc, readerName, SCARD_SHARE_SHARED,
                          SCARD_PROTOCOL_T1);
    } catch (const SCU::PCSCException& failure) {
        if (failure.GetReturnCode() == SCARD_E_TIMEOUT)
            throw;
        pcsc->Detach(true);
        pcsc->AttachByReader(readerName, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T0);
    }
    return pcsc;
}

void AppendLength(VC::ByteVector& command, unsigned long length, bool isExtended) {
    if (isExtended)
        command.Append(static_cast<unsigned short>(length));
    else
        command.Append(static_cast<unsigned char>(length));
}

// What follows the header. The length of the longest answer, 256 or 65536 bytes, is written as 0.
void AppendBody(VC::ByteVector& command, const VC::ByteVector& data, unsigned long le,
                bool isExtended, bool isT0) {
    if (data.empty() && le == 0) {
        if (isT0)
            command.Append(static_cast<unsigned char>(0));
        return;
    }
    if (isExtended)
        command.Append(static_cast<unsigned char>(0));
    if (!data.empty()) {
        AppendLength(command, static_cast<unsigned long>(data.size()), isExtended);
        command += data;
    }
    // Over T=0 a card that was given data announces its answer instead.
    if (le > 0 && (data.empty() || !isT0))
        AppendLength(command, le, isExtended);
}

} // namespace

CScuTerminal::CScuTerminal(SCU::PCSCWrapper& pcsc) : m_pcsc(&pcsc, [](SCU::PCSCWrapper*) {}) {
    RefreshStatus();
}

CScuTerminal::CScuTerminal(const std::string& readerName, SCU::PCSCWrapper* asked)
    : m_pcsc(Connect(readerName, asked)) {
    RefreshStatus();
}

CScuTerminal::CScuTerminal(const CScuTerminal& other) : CTerminal(other) {
    *this = other;
}

CScuTerminal& CScuTerminal::operator=(const CScuTerminal& other) {
    m_pcsc = other.m_pcsc;
    m_transmitCount = other.m_transmitCount;
    m_supportsTransmitCount.reset();
    RefreshStatus();
    return *this;
}

SCU::PCSCWrapper& CScuTerminal::pcsc() const {
    Require(m_pcsc != nullptr, VC::ExcFail);
    return *m_pcsc;
}

// True when the card had been reset. The connection answers nothing then until it is renewed.
bool CScuTerminal::RefreshStatus() {
    if (m_pcsc == nullptr) {
        m_status = {};
        return false;
    }
    const long code = CodeOf([&] { m_pcsc->Status(m_status); });
    if (code != SCARD_W_RESET_CARD) {
        SCU::ThrowIfFailed(code);
        return false;
    }
    m_pcsc->Reconnect();
    FinishRenewal();
    return true;
}

void CScuTerminal::FinishRenewal() {
    try {
        onReset();
    } catch (...) {
    }
    m_pcsc->Status(m_status);
    // The service tells of a reset before the card can be spoken to again.
    for (int triesLeft = 10; m_status.dwState != SCARD_SPECIFIC && triesLeft > 0; --triesLeft) {
        Sleep(10);
        m_pcsc->Reconnect();
        m_pcsc->Status(m_status);
    }
    Require(m_status.dwState == SCARD_SPECIFIC, VC::ExcFail);
}

void CScuTerminal::reset() {
    // Afterwards nothing tells any more that the card was pulled, or reset by others, before.
    const bool wasCutOff = CodeOf([&] { pcsc().Status(m_status); }) != SCARD_S_SUCCESS;
    pcsc().WarmReset();
    if (wasCutOff)
        FinishRenewal();
}

void CScuTerminal::beginTransaction() {
    const auto begin = [&] { pcsc().BeginTransaction(); };
    long code = CodeOf(begin);
    if (code == SCARD_S_SUCCESS)
        return;
    if (code == SCARD_E_TIMEOUT)
        SCU::ThrowIfFailed(code);
    // Whoever has the card while this one waits may reset it again.
    int triesLeft = 10;
    do {
        code = CodeOf([&] { RefreshStatus(); });
        if (code != SCARD_W_RESET_CARD)
            SCU::ThrowIfFailed(code);
        code = CodeOf(begin);
    } while (code == SCARD_W_RESET_CARD && --triesLeft > 0);
    SCU::ThrowIfFailed(code);
}

void CScuTerminal::endTransaction() {
    const auto end = [&] {
        const long code = CodeOf([&] { pcsc().EndTransaction(); });
        return code != SCARD_E_NOT_TRANSACTED ? code : SCARD_S_SUCCESS;
    };
    if (end() == SCARD_S_SUCCESS)
        return;
    RefreshStatus();
    SCU::ThrowIfFailed(end());
}

void CScuTerminal::sendAPDU(unsigned char cla, unsigned char ins, unsigned char p1,
                            unsigned char p2, const VC::ByteVector& data, unsigned long le,
                            VC::ByteVector& response, unsigned short& sw) {
    pcsc();
    const auto longestAnswer = static_cast<unsigned long>(m_maxReceiveSize);
    Require(data.size() <= m_maxSendSize && le <= longestAnswer, VC::ExcIllegalParameter);
    const bool isExtended = m_hasExtendedLength && m_commandFilter.count({cla, ins}) == 0;
    const bool wantsAll = le == longestAnswer;
    Require(isExtended ||
                (data.size() <= kLongestShortData && (wantsAll || le <= kLongestShortAnswer)),
            VC::ExcIllegalParameter);

    constexpr int kHeaderAndLengths = 9;
    VC::ByteVector command = VC::ByteVector::WithRoom(kHeaderAndLengths + data.size());
    for (const unsigned char byte : {cla, ins, p1, p2})
        command.Append(byte);
    AppendBody(command, data, wantsAll ? kLongestAnswer : le, isExtended,
               m_status.dwActiveProtocol == SCARD_PROTOCOL_T0);

    response.clear();
    // The card may have got it although its answer was lost.
    const bool isRepeatable = !CCardCommand::isSentOnce(ins);
    const CCardResponse answer(Transmit(command, isRepeatable));
    response = answer.data;
    sw = answer.sw;
}

VC::ByteVector CScuTerminal::Transmit(const VC::ByteVector& command, bool isRepeatable) {
    VC::ByteVector answer;
    // Asked for the longest answer, the card doesn't know of a lower limit.
    const int longest = m_hasExtendedLength ? kLongestAnswer : kLongestShortAnswer;
    const auto transmit = [&] {
        ++m_transmitCount;
        m_pcsc->Transmit(command, answer, longest + kStatusWord);
    };
    const long code = CodeOf(transmit);
    if (code == SCARD_S_SUCCESS)
        return answer;

    const ReconnectAllowed allowed(*m_pcsc);
    // When the service resets the card of a program that died, connections made in that moment
    // aren't told. The card has no protocol then, and got no command.
    if (code == SCARD_E_PROTO_MISMATCH) {
        m_pcsc->Reconnect();
        FinishRenewal();
        SCU::ThrowIfFailed(SCARD_W_RESET_CARD);
    }
    const bool wasReset = RefreshStatus();
    // Callers send a command again when they learn of a reset. That does no harm where the service
    // reported it right away, as it then held the command back.
    if (!isRepeatable)
        SCU::ThrowIfFailed(code);
    if (wasReset)
        SCU::ThrowIfFailed(SCARD_W_RESET_CARD);
    SCU::ThrowIfFailed(CodeOf(transmit));
    return answer;
}

bool CScuTerminal::supportsTransmitCount() const {
    if (!m_supportsTransmitCount) {
        unsigned long count = 0;
        m_supportsTransmitCount = pcsc().GetTransmitCount(count) != 0;
    }
    return *m_supportsTransmitCount;
}

unsigned long CScuTerminal::transmitCount() const {
    unsigned long count = 0;
    Require(pcsc().GetTransmitCount(count) != 0, VC::ExcFail);
    return count;
}

void CScuTerminal::setExtendedLengthSupport(bool on) {
    m_hasExtendedLength = on;
    setMaxReceiveSize(on ? kLongestAnswer : kLongestShortAnswer);
    setMaxSendSize(on ? kLongestData : kLongestShortData);
}

void CScuTerminal::setMaxReceiveSize(int n) {
    Require(n >= 1 && n <= (m_hasExtendedLength ? kLongestAnswer : kLongestShortAnswer),
            VC::ExcIllegalParameter);
    m_maxReceiveSize = n;
}

void CScuTerminal::setMaxSendSize(int n) {
    Require(n >= 1 && n <= (m_hasExtendedLength ? kLongestData : kLongestShortData),
            VC::ExcIllegalParameter);
    m_maxSendSize = n;
}

bool CScuTerminal::addCommandFilter(unsigned char cla, unsigned char ins) {
    m_commandFilter.emplace(cla, ins);
    return true;
}

bool CScuTerminal::removeCommandFilter(unsigned char cla, unsigned char ins) {
    m_commandFilter.erase({cla, ins});
    return true;
}

} // namespace IAS
