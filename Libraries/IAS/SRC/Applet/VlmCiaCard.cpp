#include "IAS/SRC/Applet/VlmCiaCard.h"

#include "IAS/SRC/Applet/VlmAppletSelector.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/IasSecureMessaging.h"
#include "IAS/SRC/Commands/Terminal.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

#include <winscard.h>

namespace IAS {

namespace {

constexpr unsigned char kSelect = 0xA4;

// Cards of version 2 want a data object with COMPUTE DIGITAL SIGNATURE even when it has no data.
class SignatureFlags {
public:
    SignatureFlags(const CCard& card, const CCardCommand& command) {
        const bool isSignature = command.ins == 0x2A && command.p1 == 0x9E;
        if (!isSignature || !card.sm())
            return;
        auto* const channel = dynamic_cast<CIasSecureMessaging*>(card.secureMessageHandler());
        if (channel == nullptr || channel->iasVersion() != CIasSecureMessaging::Version2)
            return;
        m_channel = channel;
        m_flags = channel->flags();
        channel->setFlags(m_flags | CSecureMessaging::WrapEmptyData);
    }
    ~SignatureFlags() {
        if (m_channel != nullptr)
            m_channel->setFlags(m_flags);
    }
    SignatureFlags(const SignatureFlags&) = delete;
    SignatureFlags& operator=(const SignatureFlags&) = delete;

private:
    CIasSecureMessaging* m_channel = nullptr;
    int m_flags = 0;
};

// A security operation needs what the commands before it have set: without that the card could use
// another program's key.
bool IsRepeatable(const CCardCommand& command) {
    constexpr unsigned char kPerformSecurityOperation = 0x2A;
    return command.ins != kPerformSecurityOperation && !CCardCommand::isSentOnce(command.ins);
}

// Whether the card has counted a wrong PIN or has none left to try.
bool IsAboutTries(int sw) {
    return sw >> 8 == 0x63 || StatusWord::IsBlocked(sw);
}

} // namespace

void VlmCiaCard::setAppletSelector(const std::shared_ptr<VlmAppletSelector>& selector) {
    m_selector = selector;
}

void VlmCiaCard::onBeginTransaction() {
    CCiaCard::onBeginTransaction();
    m_startCount = terminal().transmitCountLocal();
}

CCardResponse VlmCiaCard::send(const CCardCommand& command) const {
    return SendAgain(command, [&] { return CCiaCard::send(command); });
}

CCardResponse VlmCiaCard::sendReceive(const CCardCommand& command) const {
    return SendAgain(command, [&] { return CCiaCard::sendReceive(command); });
}

CCardResponse VlmCiaCard::sendReceive(const CCardCommand& command, int le) const {
    return SendAgain(command, [&] { return CCiaCard::sendReceive(command, le); });
}

template <typename Send>
CCardResponse VlmCiaCard::SendAgain(const CCardCommand& command, Send send) const {
    // Protection may be off after a failure: what was to be protected must not go out without it.
    const bool isMendable = m_selector != nullptr && !m_selector->isSelecting() && !sm();
    for (bool wasReset = false;;) {
        const bool isFirst = terminal().transmitCountLocal() == m_startCount;
        try {
            const SignatureFlags flags(*this, command);
            const CCardResponse response = send();
            // Other applets may have folders of the same names.
            if (isFirst && command.ins == kSelect)
                m_startCount = terminal().transmitCountLocal();
            return response;
        } catch (const SCU::IsoException& e) {
            if (!isMendable || !isFirst || IsAboutTries(e.sw12()) || !m_selector->selectAid(true))
                throw;
        } catch (const SCU::SCardCommException& e) {
            const bool isReset = e.GetReturnCode() == SCARD_W_RESET_CARD;
            if (!isMendable || !isReset) {
                ForgetSelection();
                throw;
            }
            m_selector->reselectAid();
            // There may be another card in the reader.
            if (wasReset || !IsRepeatable(command))
                throw;
            wasReset = true;
        }
    }
}

// The card may have lost it, too.
void VlmCiaCard::ForgetSelection() const {
    const_cast<VlmCiaCard*>(this)->CCiaCard::onBeginTransaction();
}

} // namespace IAS
