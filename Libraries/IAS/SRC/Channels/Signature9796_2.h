// The signatures by which a terminal and a card prove themselves in RSA device authentication.
#pragma once

#include "CoreLib/ByteVector.h"
#include "CoreLib/Digest.h"

namespace IAS {

// ISO/IEC 9796-2, scheme 1: the representative, which is as long as the modulus and which RSA
// signs, holds the message or its first part, and its hash.
//
// To sign: setHashAlgorithm, setMessage, signature. To verify: setHashAlgorithm, setToBeSigned with
// the signature as the public key opens it, setNonRecoverableMessage, message. Failures are
// VC::CardFrameworkExceptions; without a hash algorithm they are "Illegal parameter in function
// call.".
class CSignature9796_2 {
public:
    enum DigitalSignatureScheme : int { Scheme1 = 0 };

    // The key size is the length of the modulus in bytes. Throws "The attempted function is not
    // implemented." for another scheme.
    CSignature9796_2(DigitalSignatureScheme scheme, int keySize);
    virtual ~CSignature9796_2() = default;

    // Forgets the message and its parts. Throws "Illegal parameter in function call." for an
    // unknown algorithm and for one whose hash leaves no room for a message.
    void setHashAlgorithm(VC::CDigest::Algorithm algorithm);
    VC::CDigest::Algorithm hashAlgorithm() const { return m_algorithm; }
    // How many bytes of a message the representative can hold.
    int capacity() const;

    // Makes the representative, and the non-recoverable part: what is left of the message.
    void setMessage(const VC::ByteVector& message);
    const VC::ByteVector& toBeSigned() const { return m_toBeSigned; }
    const VC::ByteVector& nonRecoverableMessage() const { return m_nonRecoverable; }

    // Anything may be given: message checks it.
    void setToBeSigned(const VC::ByteVector& representative) { m_toBeSigned = representative; }
    void setNonRecoverableMessage(const VC::ByteVector& part) { m_nonRecoverable = part; }
    // The whole message. Throws "Message integrity check failed." when representative and
    // non-recoverable part aren't those of one message.
    VC::ByteVector message() const;

    // The private key's operation on toBeSigned: signers implement it. Here it throws "The
    // attempted function is not implemented.".
    virtual VC::ByteVector signature();

private:
    VC::ByteVector RecoveredMessage() const;

    VC::CDigest::Algorithm m_algorithm{};
    int m_keySize;
    VC::ByteVector m_toBeSigned;
    VC::ByteVector m_nonRecoverable;
};

} // namespace IAS
