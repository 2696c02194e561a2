// The terminal over a connection to a card of SmartCardUtility.
#pragma once

#include "IAS/SRC/Commands/Terminal.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapper.h"

#include <memory>
#include <optional>
#include <set>
#include <utility>

namespace IAS {

// Used by one thread at a time. What the PC/SC service fails throws SCU::PCSCException with its
// code, after one attempt to mend the connection; what needs a card throws
// VC::CardFrameworkException "An unknown error occurred." on a terminal without one.
class CScuTerminal : public CTerminal {
public:
    CScuTerminal() = default; // without a card
    // Takes over a connection that the caller keeps open for as long as the terminal is used.
    explicit CScuTerminal(SCU::PCSCWrapper& pcsc);
    // Connects to the card in that reader, beside other programs, and waits as beginTransaction
    // does while one of them has it for itself.
    // An object that has asked about readers gives its context to the connection.
    explicit CScuTerminal(const std::string& readerName, SCU::PCSCWrapper* asked = nullptr);
    // The two share the connection. Limits, the command filter and the contactless note aren't
    // taken over.
    CScuTerminal(const CScuTerminal& other);
    CScuTerminal& operator=(const CScuTerminal& other);

    SCU::PCSCWrapper& pcsc() const;

    // As the service last told them.
    VC::ByteVector atr() const override { return m_status.bufAtr; }
    std::string name() const override { return m_status.strReader; }

    // Also connects to a card that was pulled and is back, or to another one in its place. Without
    // that, such a terminal fails with SCARD_W_REMOVED_CARD, or as after a reset when another
    // program has reset the card.
    void reset() override;

    // Waits while another program has the card, but not longer than SCU::Patience allows: that
    // throws SCU::PCSCException SCARD_E_TIMEOUT. Each beginning needs an end of its own.
    void beginTransaction() override;
    void endTransaction() override;

    // After a failure of the reader the command is sent once more, unless that can cost a try of a
    // PIN or a key, or the card was reset meanwhile. A reset throws SCU::PCSCResetException with
    // SCARD_W_RESET_CARD: the next command reaches the card, which has forgotten what was selected
    // and verified. Lengths that don't fit a command of the filter throw like those beyond the
    // limits. An answer without a status word throws "Error encountered while decoding format.".
    void sendAPDU(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
                  const VC::ByteVector& data, unsigned long le, VC::ByteVector& response,
                  unsigned short& sw) override;

    bool supportsTransmitCount() const override;
    unsigned long transmitCount() const override;
    unsigned long transmitCountLocal() const override { return m_transmitCount; }

    bool extendedLengthSupport() const override { return m_hasExtendedLength; }
    void setExtendedLengthSupport(bool on) override;
    // Sizes beyond what the length fields can tell throw "Illegal parameter in function call.".
    // Asked for as much as the limit allows, a card may send more, and all of it is given.
    void setMaxReceiveSize(int n) override;
    int maxReceiveSize() const override { return m_maxReceiveSize; }
    void setMaxSendSize(int n) override;
    int maxSendSize() const override { return m_maxSendSize; }

    // All answer true.
    bool addCommandFilter(unsigned char cla, unsigned char ins) override;
    bool removeCommandFilter(unsigned char cla, unsigned char ins) override;
    void clearCommandFilter() override { m_commandFilter.clear(); }

    bool isContactless() override { return m_isContactless; }
    void setContactless(bool contactless) override { m_isContactless = contactless; }

    // Called when the card was found reset or exchanged and the connection has been renewed. Sends
    // no commands; what it throws is ignored. An override calls the one of its base.
    virtual void onReset() {}

private:
    bool RefreshStatus();
    void FinishRenewal();
    VC::ByteVector Transmit(const VC::ByteVector& command, bool isRepeatable);

    std::shared_ptr<SCU::PCSCWrapper> m_pcsc;
    SCU::PCSCWrapper::PCSCStatus m_status;
    unsigned long m_transmitCount = 0;
    mutable std::optional<bool> m_supportsTransmitCount;
    bool m_hasExtendedLength = false;
    int m_maxReceiveSize = 256;
    int m_maxSendSize = 255;
    std::set<std::pair<unsigned char, unsigned char>> m_commandFilter; // CLA and INS
    bool m_isContactless = false;
};

} // namespace IAS
