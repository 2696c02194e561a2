#include "IAS/SRC/Channels/SmAsymmetricAuth.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Channels/ChannelOpening.h"
#include "IAS/SRC/Channels/HandshakeParts.h"
#include "IAS/SRC/Channels/Signature9796_2.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Scu/DhCrypto.h"
#include "IAS/SRC/Scu/Random.h"
#include "IAS/SRC/Scu/RsaCrypto.h"

#include <algorithm>
#include <iterator>

namespace IAS {

namespace {

using VC::CDigest;
using VC::Require;

constexpr int kHolderReferenceSize = 12;

constexpr unsigned char kRsaAuthentication = 0x1B;

constexpr struct {
    CDigest::Algorithm digest;
    unsigned char reference;
} kSignatureAlgorithms[] = {{CDigest::SHA1, 0x11}, {CDigest::SHA256, 0x41}};

constexpr struct {
    const char* oid;
    CDigest::Algorithm digest;
} kCertificateAlgorithms[] = {
    {"2B2407020102", CDigest::SHA1},
    {"2B8122F42A02040101", CDigest::SHA1},
    {"2B8122F42A02040104", CDigest::SHA256},
};

unsigned char AlgorithmReference(CDigest::Algorithm digest) {
    const auto* entry =
        std::find_if(std::begin(kSignatureAlgorithms), std::end(kSignatureAlgorithms),
                     [&](const auto& a) { return a.digest == digest; });
    Require(entry != std::end(kSignatureAlgorithms), VC::ExcIllegalParameter);
    return entry->reference;
}

CDigest::Algorithm DigestOf(const CBerTlv& certificate) {
    const VC::ByteVector oid = ChildValue(certificate, 0x06);
    const auto* entry =
        std::find_if(std::begin(kCertificateAlgorithms), std::end(kCertificateAlgorithms),
                     [&](const auto& a) { return VC::ByteVector(a.oid) == oid; });
    Require(entry != std::end(kCertificateAlgorithms), VC::ExcIllegalParameter);
    return entry->digest;
}

VC::ByteVector HolderReferenceOf(const CBerTlv& certificate) {
    VC::ByteVector reference = ChildValue(certificate, 0x5F20);
    Require(reference.size() == kHolderReferenceSize, VC::ExcIllegalParameter);
    return reference;
}

int SizeWithoutLeadingZeros(const VC::ByteVector& number) {
    const auto isZero = [](unsigned char byte) { return byte == 0; };
    return static_cast<int>(number.end() - std::find_if_not(number.begin(), number.end(), isZero));
}

// Tells the card how the channel protects commands and answers, for one kind of protection.
void AnnounceProtection(CCard& card, EnvironmentTemplate protection, bool ofCommands,
                        bool ofAnswers) {
    if (const unsigned char usage = ProtectionUsage(ofCommands, ofAnswers); usage != 0)
        card.manageSecurityEnvironment(0x41, protection, ProtectionTemplate(usage));
}

} // namespace

// How the cards of a version want it.
struct CSmAsymmetricAuth::Dialect {
    bool isVersion2;
    SymmetricAlgorithm cipher; // none: the owner's
    CDigest::Algorithm keyDerivation;
    unsigned char agreementAlgorithm;
    // Parameters of commands.
    unsigned char agreementP1;
    unsigned char certificateP1;
    unsigned char certificateP2;
    unsigned char authenticationP1;
};

const CSmAsymmetricAuth::Dialect CSmAsymmetricAuth::kVersion2TripleDes = {
    true, TripleDes, CDigest::SHA1, 0x1B, 0x41, 0x41, 0xBE, 0x00};
const CSmAsymmetricAuth::Dialect CSmAsymmetricAuth::kVersion2Aes = {
    true, Aes, CDigest::SHA256, 0x8B, 0x41, 0x41, 0xBE, 0x00};
const CSmAsymmetricAuth::Dialect CSmAsymmetricAuth::kOtherVersions = {
    false, NoAlgorithm, CDigest::SHA1, 0x00, 0xC1, 0x81, 0xAE, kRsaAuthentication};

// What both sides know as it goes on.
struct CSmAsymmetricAuth::Handshake {
    CCard& card;
    const Dialect& dialect;
    VC::ByteVector terminalKey{}; // public Diffie-Hellman values
    VC::ByteVector cardKey{};
    VC::ByteVector holderReference{}; // of the terminal's certificate
    CDigest::Algorithm digest = CDigest::SHA1;
    VC::ByteVector cardChallenge{};
    VC::ByteVector terminalChallenge{};
};

CSmAsymmetricAuth::CSmAsymmetricAuth() {
    setSessKeyAlgo(TripleDes, 16);
}

void CSmAsymmetricAuth::setDhParameters(unsigned char keyRef, const VC::ByteVector& p,
                                        const VC::ByteVector& g, const VC::ByteVector& q) {
    Require(p.size() >= g.size() && !g.empty() && !q.empty(), VC::ExcIllegalParameter);
    m_dhKeyRef = keyRef;
    m_p = p;
    m_g = g;
    m_q = q;
    setActive(false);
}

void CSmAsymmetricAuth::setIfdParameters(unsigned char keyRef, CDigest::Algorithm digest,
                                         const std::vector<Certificate>& certificates,
                                         CSignature9796_2* signer) {
    Require(signer != nullptr && !certificates.empty(), VC::ExcIllegalParameter);
    for (const auto& [content, certificate] : certificates)
        Require(!content.empty() && !certificate.empty(), VC::ExcIllegalParameter);
    m_ifdAlgorithmRef = AlgorithmReference(digest);
    m_ifdKeyRef = keyRef;
    m_certificates = certificates;
    m_signer = signer;
    setActive(false);
}

void CSmAsymmetricAuth::setIccParameters(unsigned char keyRef, const VC::ByteVector& modulus,
                                         const VC::ByteVector& exponent) {
    Require(!modulus.empty() && !exponent.empty(), VC::ExcIllegalParameter);
    m_iccKeyRef = keyRef;
    m_iccModulus = modulus;
    m_iccExponent = exponent;
    setActive(false);
}

void CSmAsymmetricAuth::setIccParameters(unsigned char keyRef) {
    m_iccKeyRef = keyRef;
    m_iccModulus.clear();
    m_iccExponent.clear();
    setActive(false);
}

void CSmAsymmetricAuth::getIccRsaPublicKey(CCard&, VC::ByteVector& modulus,
                                           VC::ByteVector& exponent) {
    Require(!m_iccModulus.empty() && !m_iccExponent.empty(), VC::ExcIllegalParameter);
    modulus = m_iccModulus;
    exponent = m_iccExponent;
}

void CSmAsymmetricAuth::establish(CCard& card) {
    setActive(false);
    Require(!m_p.empty() && m_signer != nullptr && snIfd().size() == kSerialNumberSize,
            VC::ExcIllegalParameter);
    CChannelOpening opening(card, *this, CChannelOpening::EndProtection);

    Handshake handshake{card, ChosenDialect()};
    const bool isVersion2 = handshake.dialect.isVersion2;
    DeriveKeys(handshake);
    if (!isVersion2)
        opening.Serve();
    PresentCertificates(handshake);
    ProveTerminal(handshake);
    if (isVersion2)
        opening.Serve();
    CheckCard(handshake, opening.flags());

    const int start = sessionKeyAlg() == Aes ? 0 : kChallengeSize / 2;
    setSsc(Joined(VC::ByteVectorBase(start, handshake.cardChallenge),
                  VC::ByteVectorBase(start, handshake.terminalChallenge)));
    opening.Finish();
}

const CSmAsymmetricAuth::Dialect& CSmAsymmetricAuth::ChosenDialect() const {
    constexpr int kLongestPrimeForTripleDes = 128;
    if (chosenVersion() != Version2)
        return kOtherVersions;
    return m_p.size() > kLongestPrimeForTripleDes ? kVersion2Aes : kVersion2TripleDes;
}

void CSmAsymmetricAuth::DeriveKeys(Handshake& handshake) {
    const Dialect& dialect = handshake.dialect;
    if (dialect.cipher != NoAlgorithm) {
        setSessKeyAlgo(dialect.cipher, 16);
        setMacLength(8);
    }
    setIasVersion(chosenVersion());
    deriveSessionKeys(AgreeOnSecret(handshake), dialect.keyDerivation);
    VC::ByteVector counter = VC::ByteVector::Zeros(sessionKeyAlg() == Aes ? 16 : 8);
    counter[counter.size() - 1] = 1;
    setSsc(counter);
}

// A secret with leading zeros is refused, and whether those of a public value are signed, cards may
// see in their own way. New keys avoid both. A short value of the card is never taken: the rest of
// a longer one that the card signed could pass for what the card tells beside its signature.
VC::ByteVector CSmAsymmetricAuth::AgreeOnSecret(Handshake& handshake) const {
    const int size = SizeWithoutLeadingZeros(m_p);
    IASSCU::CDhCrypto dh;
    dh.SetParameters(m_p, m_g);
    for (int triesLeft = 4;; --triesLeft) {
        dh.GenerateKey();
        handshake.terminalKey = dh.PublicKey();
        if (triesLeft > 0 && handshake.terminalKey.size() < size)
            continue;
        ExchangeKeys(handshake);
        try {
            Require(SizeWithoutLeadingZeros(handshake.cardKey) == size);
            return dh.ComputeKey(handshake.cardKey);
        } catch (const VC::CardFrameworkException&) {
            if (triesLeft == 0)
                throw;
        }
    }
}

void CSmAsymmetricAuth::ExchangeKeys(Handshake& handshake) const {
    const VC::ByteVector publicValue("A6029100");
    CCard& card = handshake.card;
    const Dialect& dialect = handshake.dialect;
    card.manageSecurityEnvironment(dialect.agreementP1, kKeyAgreement,
                                   Joined(ByteObject(0x83, m_dhKeyRef), ByteObject(0x95, 0xC0),
                                          ByteObject(0x80, dialect.agreementAlgorithm),
                                          CBerTlv(0x91, handshake.terminalKey)));
    handshake.cardKey = dialect.isVersion2
                            ? ChildValue(CBerTlv(card.getData(0x00, 0xFF, publicValue, true)), 0x91)
                            : card.getData(0x02, 0x4D, publicValue, false);
}

void CSmAsymmetricAuth::PresentCertificates(Handshake& handshake) const {
    VC::ByteVector issuer = ByteObject(0x83, m_ifdKeyRef);
    unsigned char algorithm = m_ifdAlgorithmRef;
    for (const auto& [content, certificate] : m_certificates) {
        const CBerTlv holder(content);
        handshake.digest = DigestOf(holder);
        handshake.card.manageSecurityEnvironment(
            handshake.dialect.certificateP1, kSignature,
            Joined(issuer, ByteObject(0x95, 0x80), ByteObject(0x80, algorithm)));
        handshake.card.performSecurityOperation(0x00, handshake.dialect.certificateP2, certificate);
        handshake.holderReference = HolderReferenceOf(holder);
        issuer = CBerTlv(0x83, handshake.holderReference);
        algorithm = AlgorithmReference(handshake.digest);
    }
}

void CSmAsymmetricAuth::ProveTerminal(Handshake& handshake) const {
    CCard& card = handshake.card;
    const Dialect& dialect = handshake.dialect;
    const VC::ByteVector forAuthentication = ByteObject(0x95, 0x80);
    card.manageSecurityEnvironment(
        dialect.certificateP1, kAuthentication,
        dialect.isVersion2 ? Joined(CBerTlv(0x83, snIfd()), forAuthentication)
                           : Joined(forAuthentication, CBerTlv(0x83, handshake.holderReference),
                                    ByteObject(0x80, AlgorithmReference(handshake.digest))));

    card.setProprietaryClass(dialect.isVersion2);
    handshake.cardChallenge = GetChallenge(card);
    m_signer->setHashAlgorithm(handshake.digest);
    m_signer->setMessage(Joined(IASSCU::GenerateRandom(m_signer->capacity()), handshake.terminalKey,
                                snIfd(), handshake.cardChallenge, handshake.cardKey, DhGroup()));
    card.externalAuthenticate(dialect.authenticationP1, 0x00,
                              Joined(snIfd(), m_signer->signature()));
    card.setProprietaryClass(false);
}

void CSmAsymmetricAuth::CheckCard(Handshake& handshake, int flags) {
    CCard& card = handshake.card;
    const Dialect& dialect = handshake.dialect;
    VC::ByteVector modulus;
    VC::ByteVector exponent;
    getIccRsaPublicKey(card, modulus, exponent);
    IASSCU::CRsaCrypto key;
    key.SetPublKey(modulus, exponent);

    VC::ByteVector environment = Joined(ByteObject(0x84, m_iccKeyRef), ByteObject(0x95, 0x40));
    if (!dialect.isVersion2)
        environment += ByteObject(0x80, kRsaAuthentication);
    card.manageSecurityEnvironment(0x41, kAuthentication, environment);
    if (!dialect.isVersion2) {
        AnnounceProtection(card, kConfidentiality, (flags & CommandEncryption) != 0,
                           (flags & ResponseEncryption) != 0);
        AnnounceProtection(card, kChecksum, (flags & CommandMac) != 0, (flags & ResponseMac) != 0);
    }

    handshake.terminalChallenge = IASSCU::GenerateRandom(kChallengeSize);
    card.setProprietaryClass(dialect.isVersion2);
    const VC::ByteVector answer =
        card.internalAuthenticate(dialect.authenticationP1, 0x00, handshake.terminalChallenge, 0);
    const int signatureStart = answer.size() - key.ModulusBytes();
    Require(signatureStart > 0, VC::ExcMessageIntegrityError);
    CSignature9796_2 signature(CSignature9796_2::Scheme1, key.ModulusBytes());
    signature.setHashAlgorithm(handshake.digest);
    signature.setToBeSigned(key.PublicDecryptRaw(VC::ByteVectorBase(signatureStart, answer)));
    signature.setNonRecoverableMessage(Joined(handshake.cardKey, answer.substr(0, signatureStart),
                                              handshake.terminalChallenge, handshake.terminalKey,
                                              DhGroup()));
    signature.message();
}

VC::ByteVector CSmAsymmetricAuth::DhGroup() const {
    return Joined(m_g, m_p, m_q);
}

} // namespace IAS
