#include "IAS/SRC/Commands/IasTerminal.h"

#include "IAS/SRC/Commands/Transaction.h"

namespace IAS {

namespace {

std::unique_ptr<const SCU::Synchronize> LockOf(const std::string& readerName, bool crossProcess) {
    return crossProcess ? std::make_unique<const SCU::Synchronize>("IASTERM_SEM_" + readerName)
                        : nullptr;
}

} // namespace

CIasTerminal::CIasTerminal(SCU::PCSCWrapper& pcsc, bool crossProcess)
    : CScuTerminal(pcsc), m_sync(LockOf(name(), crossProcess)) {}

CIasTerminal::CIasTerminal(const std::string& readerName, bool crossProcess,
                           SCU::PCSCWrapper* asked)
    : CScuTerminal(readerName, asked), m_sync(LockOf(name(), crossProcess)) {}

void CIasTerminal::sendAPDU(unsigned char cla, unsigned char ins, unsigned char p1,
                            unsigned char p2, const VC::ByteVector& data, unsigned long le,
                            VC::ByteVector& response, unsigned short& sw) {
    const CTransaction transaction(*this, false);
    CScuTerminal::sendAPDU(cla, ins, p1, p2, data, le, response, sw);
}

// The next command begins a new transaction. A card that was pulled has ended the old one, but not
// a card that the service has reset because a program died: it would never be free again.
void CIasTerminal::onReset() {
    const bool wasActive = transactionActive();
    transactionActive(false);
    if (wasActive)
        pcsc().EndTransaction();
}

} // namespace IAS
