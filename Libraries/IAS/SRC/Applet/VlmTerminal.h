// The terminal of one opened IAS card.
#pragma once

#include "IAS/SRC/Commands/IasTerminal.h"

#include <atomic>

namespace IAS {

// Without `usesTransactions` beginTransaction and endTransaction do nothing, and other programs may
// use the card at any time.
class VlmTerminal : public CIasTerminal {
public:
    VlmTerminal(const std::string& readerName, bool usesTransactions)
        : CIasTerminal(readerName, false), m_usesTransactions(usesTransactions) {}
    VlmTerminal(SCU::PCSCWrapper& pcsc, bool usesTransactions)
        : CIasTerminal(pcsc, false), m_usesTransactions(usesTransactions) {}

    // Within a CTransaction the card may be left to others for a while: by endTransaction, and then
    // beginTransaction. To begin one that there is does nothing.
    void beginTransaction() override;
    void endTransaction() override;

    void onReset() override;
    // How often the card was found reset or exchanged. After another number nothing is selected and
    // verified any more, and it may not even be the same card.
    unsigned resetCount() const { return m_resetCount; }

private:
    const bool m_usesTransactions;
    std::atomic<bool> m_hasTransaction{false};
    std::atomic<unsigned> m_resetCount{0};
};

} // namespace IAS
