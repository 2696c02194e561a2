#include "IAS/SRC/Commands/Card.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/CardExchange.h"
#include "IAS/SRC/Commands/SecureMessaging.h"
#include "IAS/SRC/Commands/Terminal.h"

namespace IAS {

namespace {

using VC::Require;

// Counts the commands that are sent within each other.
class Nesting {
public:
    explicit Nesting(int& depth) : m_depth(depth) { ++m_depth; }
    ~Nesting() { --m_depth; }
    Nesting(const Nesting&) = delete;
    Nesting& operator=(const Nesting&) = delete;

private:
    int& m_depth;
};

} // namespace

CCard& CCard::operator=(const CCard& other) {
    m_setup = other.m_setup;
    return *this;
}

CTerminal& CCard::terminal() const {
    Require(m_setup.terminal != nullptr, VC::ExcFail);
    return *m_setup.terminal;
}

void CCard::reset() {
    terminal().reset();
    if (m_setup.handler != nullptr)
        m_setup.handler->reset();
}

void CCard::setReadBufferSize(int n) {
    Require(n >= 1 && n <= 256, VC::ExcIllegalParameter);
    m_setup.readBufferSize = n;
}

void CCard::setLogicalChannel(int n) {
    Require(n >= 0 && n <= kLogicalChannel, VC::ExcIllegalParameter);
    m_class = static_cast<unsigned char>((m_class & ~kLogicalChannel) | n);
}

void CCard::setProprietaryClass(bool on) {
    m_class = static_cast<unsigned char>((m_class & ~kProprietary) | (on ? kProprietary : 0));
}

// ---- The channel ----

void CCard::setSecureMessageHandler(CSecureMessaging* handler) {
    m_setup.handler = handler;
    if (handler == nullptr)
        smoff();
}

void CCard::smon() {
    Require(m_setup.handler != nullptr, VC::ExcIllegalParameter);
    m_setup.isProtecting = true;
}

void CCard::establishSecureMessaging() {
    if (m_setup.handler != nullptr)
        OpenChannel();
}

CSecureMessaging& CCard::Channel() const {
    Require(m_setup.handler != nullptr, VC::ExcFail);
    return *m_setup.handler;
}

// The commands that it takes go out unprotected, until the channel says otherwise. Protection stays
// off after a failure: to try again with every command could cost the tries of the terminal's key.
void CCard::OpenChannel() {
    smoff();
    const Nesting nesting(m_depth);
    Channel().establish(*this);
    m_setup.isProtecting = m_setup.handler != nullptr && m_setup.handler->active();
}

// ---- Commands ----

CCardResponse CCard::send(const CCardCommand& command) const {
    return Self().SendAPDU(command, 0);
}

CCardResponse CCard::sendReceive(const CCardCommand& command) const {
    return CCard::sendReceive(command, 0);
}

CCardResponse CCard::sendReceive(const CCardCommand& command, int le) const {
    const int longest = terminal().maxReceiveSize();
    return Self().SendAPDU(command, static_cast<unsigned long>(le != 0 ? le : longest));
}

CCardResponse CCard::SendAPDU(const CCardCommand& command, unsigned long le) {
    CTerminal& terminal = this->terminal();
    const Nesting nesting(m_depth);
    const bool isOutermost = m_depth == 1;
    const bool isProtected = sm();
    if (isProtected && !Channel().active()) {
        Require(isOutermost, VC::ExcFail);
        OpenChannel();
        // It may have failed without a word. Its keys could be those of somebody who didn't prove
        // to be the card.
        Require(sm(), VC::ExcFail);
    }
    CCardExchange exchange(terminal, isProtected ? &Channel() : nullptr, command, le);
    const CCardResponse response = exchange.Send();
    if (!isOutermost || !exchange.HasLostChannel(response))
        return exchange.Finish(response);
    OpenChannel();
    smon();
    return SendAPDU(command, le); // not as the outermost one: it is repeated once only
}

CCardCommand CCard::Command(int ins, unsigned char p1, unsigned char p2,
                            const VC::ByteVector& data) const {
    return {m_class, static_cast<unsigned char>(ins), p1, p2, data};
}

VC::ByteVector CCard::select(unsigned char p1, unsigned char p2, const VC::ByteVector& data) const {
    return sendReceive(Command(0xA4, p1, p2, data)).data;
}

void CCard::createFile(unsigned char p1, unsigned char p2, const VC::ByteVector& data) {
    send(Command(0xE0, p1, p2, data));
}

void CCard::deleteFile(unsigned char p1, unsigned char p2, const VC::ByteVector& data) {
    send(Command(0xE4, p1, p2, data));
}

VC::ByteVector CCard::getData(unsigned char p1, unsigned char p2, const VC::ByteVector& data,
                              bool odd) {
    return sendReceive(Command(0xCA | odd, p1, p2, data)).data;
}

VC::ByteVector CCard::getData(unsigned char p1, unsigned char p2, unsigned char le, bool odd) {
    return sendReceive(Command(0xCA | odd, p1, p2), le).data;
}

void CCard::putData(unsigned char p1, unsigned char p2, const VC::ByteVector& data, bool odd) {
    send(Command(0xDA | odd, p1, p2, data));
}

void CCard::verify(unsigned char p2, const VC::ByteVector& data) {
    verify(0, p2, data, false);
}

void CCard::verify(unsigned char p1, unsigned char p2, const VC::ByteVector& data, bool odd) {
    send(Command(0x20 | odd, p1, p2, data));
}

void CCard::changeReferenceData(unsigned char p1, unsigned char p2, const VC::ByteVector& data,
                                bool odd) {
    send(Command(0x24 | odd, p1, p2, data));
}

void CCard::resetRetryCounter(unsigned char p1, unsigned char p2, const VC::ByteVector& data,
                              bool odd) {
    send(Command(0x2C | odd, p1, p2, data));
}

void CCard::manageSecurityEnvironment(unsigned char p1, unsigned char p2,
                                      const VC::ByteVector& data) {
    send(Command(0x22, p1, p2, data));
}

void CCard::performSecurityOperation(unsigned char p1, unsigned char p2,
                                     const VC::ByteVector& data) {
    send(Command(0x2A, p1, p2, data));
}

VC::ByteVector CCard::performSecurityOperation(unsigned char p1, unsigned char p2,
                                               const VC::ByteVector& data, unsigned char le) {
    return sendReceive(Command(0x2A, p1, p2, data), le).data;
}

VC::ByteVector CCard::generateAsymmetricKeyPair(unsigned char p1, unsigned char p2,
                                                const VC::ByteVector& data, bool odd) {
    return sendReceive(Command(0x46 | odd, p1, p2, data)).data;
}

VC::ByteVector CCard::getChallenge(unsigned char p1, unsigned char le) {
    return getChallenge(p1, 0, le);
}

VC::ByteVector CCard::getChallenge(unsigned char p1, unsigned char p2, unsigned char le) {
    return sendReceive(Command(0x84, p1, p2), le).data;
}

void CCard::externalAuthenticate(unsigned char p1, unsigned char p2, const VC::ByteVector& data) {
    send(Command(0x82, p1, p2, data));
}

VC::ByteVector CCard::internalAuthenticate(unsigned char p1, unsigned char p2,
                                           const VC::ByteVector& data, unsigned char le) {
    return sendReceive(Command(0x88, p1, p2, data), le).data;
}

VC::ByteVector CCard::mutualAuthenticate(unsigned char p1, unsigned char p2,
                                         const VC::ByteVector& data, unsigned char le) {
    return sendReceive(Command(0x82, p1, p2, data), le).data;
}

VC::ByteVector CCard::generalAuthenticate(unsigned char p1, unsigned char p2,
                                          const VC::ByteVector& data, unsigned char le, bool odd) {
    return sendReceive(Command(0x86 | odd, p1, p2, data), le).data;
}

// ---- For callers to come ----

void CCard::activateFile(unsigned char p1, unsigned char p2, const VC::ByteVector& data) {
    send(Command(0x44, p1, p2, data));
}

void CCard::deactivateFile(unsigned char p1, unsigned char p2, const VC::ByteVector& data) {
    send(Command(0x04, p1, p2, data));
}

void CCard::terminateDF(unsigned char p1, unsigned char p2, const VC::ByteVector& data) {
    send(Command(0xE6, p1, p2, data));
}

void CCard::terminateEF(unsigned char p1, unsigned char p2, const VC::ByteVector& data) {
    send(Command(0xE8, p1, p2, data));
}

VC::ByteVector CCard::getStatus(unsigned char p1, unsigned char p2, const VC::ByteVector& data,
                                bool) {
    return sendReceive(CCardCommand(kProprietary, 0xF2, p1, p2, data)).data;
}

VC::ByteVector CCard::manageChannel(unsigned char p1, unsigned char p2) {
    const CCardCommand command = Command(0x70, p1, p2);
    const bool opens = p1 == 0 && p2 == 0;
    return opens ? sendReceive(command, 1).data : (send(command), nodata);
}

} // namespace IAS
