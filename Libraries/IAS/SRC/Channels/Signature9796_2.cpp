#include "IAS/SRC/Channels/Signature9796_2.h"

#include "CoreLib/CardFrameworkException.h"

namespace IAS {

namespace {

constexpr unsigned char kPartial = 0x6A; // the message goes on outside
constexpr unsigned char kFull = 0x4A;    // the message fits exactly
constexpr unsigned char kPadded = 0x4B;  // the message follows padding
constexpr unsigned char kPadding = 0xBB;
constexpr unsigned char kPaddingEnd = 0xBA;
constexpr unsigned char kTrailer = 0xBC;

using VC::Require;

// What stands before the message in the representative.
VC::ByteVector Head(int messageSize, int capacity) {
    if (messageSize >= capacity)
        return VC::ByteVector(messageSize > capacity ? kPartial : kFull, 1);
    VC::ByteVector head(kPadding, 1 + capacity - messageSize);
    head[0] = kPadded;
    head[head.size() - 1] = kPaddingEnd;
    return head;
}

} // namespace

CSignature9796_2::CSignature9796_2(DigitalSignatureScheme scheme, int keySize)
    : m_keySize(keySize) {
    Require(scheme == Scheme1, VC::ExcNotImplemented);
}

void CSignature9796_2::setHashAlgorithm(VC::CDigest::Algorithm algorithm) {
    Require(m_keySize >= VC::CDigest::length(algorithm) + 3, VC::ExcIllegalParameter);
    m_algorithm = algorithm;
    m_toBeSigned.clear();
    m_nonRecoverable.clear();
}

int CSignature9796_2::capacity() const {
    return m_keySize - VC::CDigest::length(m_algorithm) - 2;
}

void CSignature9796_2::setMessage(const VC::ByteVector& message) {
    const int room = capacity();
    const VC::ByteVector hash = VC::CDigest(m_algorithm, message);
    VC::ByteVector representative = Head(message.size(), room);
    representative += message.substr(0, room);
    representative += hash;
    representative.Append(kTrailer);
    m_nonRecoverable = VC::ByteVectorBase(room, message);
    m_toBeSigned = std::move(representative);
}

VC::ByteVector CSignature9796_2::RecoveredMessage() const {
    const int end = 1 + capacity();
    const unsigned char head = m_toBeSigned[0];
    Require(head == kPartial || head == kFull || head == kPadded, VC::ExcMessageIntegrityError);
    Require((head == kPartial) != m_nonRecoverable.empty(), VC::ExcMessageIntegrityError);
    int start = 1;
    if (head == kPadded) {
        while (start < end && m_toBeSigned[start] == kPadding)
            ++start;
        Require(start < end && m_toBeSigned[start] == kPaddingEnd, VC::ExcMessageIntegrityError);
        ++start;
    }
    return m_toBeSigned.substr(start, end - start);
}

VC::ByteVector CSignature9796_2::message() const {
    const int hashStart = 1 + capacity();
    Require(m_toBeSigned.size() == m_keySize, VC::ExcMessageIntegrityError);
    VC::ByteVector message = RecoveredMessage();
    message += m_nonRecoverable;
    const VC::ByteVector hash = VC::CDigest(m_algorithm, message);
    Require(m_toBeSigned.substr(hashStart, hash.size()) == hash, VC::ExcMessageIntegrityError);
    Require(m_toBeSigned[m_keySize - 1] == kTrailer, VC::ExcMessageIntegrityError);
    return message;
}

VC::ByteVector CSignature9796_2::signature() {
    throw VC::CardFrameworkException(VC::ExcNotImplemented);
}

} // namespace IAS
