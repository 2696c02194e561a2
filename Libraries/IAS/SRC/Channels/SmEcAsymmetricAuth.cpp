/*
 * Agrees on session keys with a key pair made for the channel on either side, then has terminal
 * and card sign what they exchanged. establish runs the steps in a fixed order: DeriveKeys,
 * PresentCertificate, ProveTerminal, CheckCard. A Handshake passes between them and collects the x
 * coordinates, curve numbers and challenges that go into the signatures, so a step can't move
 * ahead of the one that fills its fields. Setters that check their arguments do so before they
 * store anything.
 */
#include "IAS/SRC/Channels/SmEcAsymmetricAuth.h"

#include "CoreLib/CardFrameworkException.h"
#include "CryptLib/EcCrypto.h"
#include "IAS/SRC/Channels/ChannelOpening.h"
#include "IAS/SRC/Channels/HandshakeParts.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Scu/Random.h"

#include <algorithm>
#include <iterator>

namespace IAS {

namespace {

using VC::CDigest;
using VC::Require;

// Rows go from the shortest field to the longest because the search takes the first that fits; in
// reverse order a 256-bit key would get SHA-512. The last limit is the largest 32-bit int, so
// longer fields find a digest too.
constexpr struct {
    CDigest::Algorithm digest;
    unsigned char reference;   // in a security environment
    unsigned char lastOidByte; // in a certificate
    int longestField;          // in bits, of the card's keys that sign with it
} kAlgorithms[] = {
    {CDigest::SHA224, 0x34, 3, 224},
    {CDigest::SHA256, 0x44, 4, 256},
    {CDigest::SHA384, 0x54, 5, 384},
    {CDigest::SHA512, 0x64, 6, 0x7FFFFFFF},
};

// Gives a reference into the constant table, so it stays valid. A search without a match throws,
// which is how setIfdParameters turns down SHA-1.
template <typename Condition>
const auto& AlgorithmWith(const Condition& condition) {
    const auto* entry = std::find_if(std::begin(kAlgorithms), std::end(kAlgorithms), condition);
    Require(entry != std::end(kAlgorithms), VC::ExcIllegalParameter);
    return *entry;
}

// Everything but the last byte has to equal the prefix, and the last byte picks the digest:
// 2B8122F42A020404 followed by 04 gives SHA-256.
CDigest::Algorithm DigestOfCertificate(const VC::ByteVector& oid) {
    const VC::ByteVector ecdsaAuthentication("2B8122F42A020404");
    const int last = oid.size() - 1;
    Require(oid.substr(0, last) == ecdsaAuthentication, VC::ExcIllegalParameter);
    return AlgorithmWith([&](const auto& a) { return a.lastOidByte == oid[last]; }).digest;
}

// The smallest digest that covers the field: 256 bits give SHA-256, 320 bits SHA-384 and 521 bits
// SHA-512.
CDigest::Algorithm DigestOfField(int bits) {
    return AlgorithmWith([&](const auto& a) { return bits <= a.longestField; }).digest;
}

// Two numbers of equal length, from an offset on.
VC::CEcCrypto::Point Halves(const VC::ByteVector& bytes, int start) {
    // For a point of 65 bytes and start 1 the size is 32: x is bytes 1 to 32, y is bytes 33 to 64.
    const int size = (bytes.size() - start) / 2;
    return {bytes.substr(start, size), bytes.substr(start + size, size)};
}

// Both signatures cover these bytes, so their order is part of the protocol. The cofactor is
// fetched because GetParameters hands it out, but isn't signed.
VC::ByteVector CurveNumbers(const VC::CEcCrypto& key) {
    VC::ByteVector p;
    VC::ByteVector a;
    VC::ByteVector b;
    VC::ByteVector x;
    VC::ByteVector y;
    VC::ByteVector order;
    unsigned long cofactor = 0;
    key.GetParameters(p, a, b, x, y, order, cofactor);
    return Joined(p, a, b, PointBytes(x, y), order);
}

} // namespace

// What both sides know as it goes on.
struct CSmEcAsymmetricAuth::Handshake {
    // Lives for one run of establish. DeriveKeys fills the curve and both x coordinates,
    // ProveTerminal the card's challenge and CheckCard the terminal's.
    CCard& card;
    VC::ByteVector curve{};     // as it is signed
    VC::ByteVector terminalX{}; // of the public keys for the channel
    VC::ByteVector cardX{};
    VC::ByteVector cardChallenge{};
    VC::ByteVector terminalChallenge{};
};

CSmEcAsymmetricAuth::CSmEcAsymmetricAuth() {
    setSessKeyAlgo(Aes, 16);
    setMacLength(8);
}

void CSmEcAsymmetricAuth::setEcParameters(unsigned char keyRef, const std::string& curve) {
    // Tried on a temporary first: if the curve is refused with an exception, the old parameters
    // and an open channel stay as they were.
    VC::CEcCrypto().SetParameters(curve);
    m_agreementKeyRef = keyRef;
    m_curve = curve;
    setActive(false);
}

void CSmEcAsymmetricAuth::setIfdParameters(unsigned char keyRef, CDigest::Algorithm digest,
                                           const std::vector<VC::ByteVector>& certificates,
                                           const VC::CEcCrypto* key) {
    Require(key != nullptr && !certificates.empty(), VC::ExcIllegalParameter);
    for (const VC::ByteVector& certificate : certificates)
        Require(!certificate.empty(), VC::ExcIllegalParameter);
    m_ifdAlgorithmRef = AlgorithmWith([&](const auto& a) { return a.digest == digest; }).reference;
    m_ifdKeyRef = keyRef;
    m_certificates = certificates;
    // The certificates are copied, but of the key just the pointer is kept.
    m_ifdKey = key;
    setActive(false);
}

void CSmEcAsymmetricAuth::setIccParameters(unsigned char keyRef, const std::string& curve,
                                           const VC::ByteVector& x, const VC::ByteVector& y) {
    Require(!x.empty() && !y.empty(), VC::ExcIllegalParameter);
    m_iccKeyRef = keyRef;
    m_iccCurve = curve;
    m_iccX = x;
    m_iccY = y;
    setActive(false);
}

void CSmEcAsymmetricAuth::setIccParameters(unsigned char keyRef) {
    // Without a stored public key the default getIccEcPublicKey throws, so this overload suits a
    // subclass that overrides it.
    m_iccKeyRef = keyRef;
    m_iccCurve.clear();
    m_iccX.clear();
    m_iccY.clear();
    setActive(false);
}

void CSmEcAsymmetricAuth::getIccEcPublicKey(CCard&, std::string& curve, VC::ByteVector& x,
                                            VC::ByteVector& y) {
    Require(!m_iccCurve.empty() && !m_iccX.empty() && !m_iccY.empty(), VC::ExcIllegalParameter);
    curve = m_iccCurve;
    x = m_iccX;
    y = m_iccY;
}

void CSmEcAsymmetricAuth::establish(CCard& card) {
    setActive(false);
    // The card's public key isn't checked here, since an override may supply it later; if it is
    // missing, CheckCard fails.
    Require(!m_curve.empty() && m_ifdKey != nullptr && snIfd().size() == kSerialNumberSize,
            VC::ExcIllegalParameter);
    CChannelOpening opening(card, *this, CChannelOpening::EndProtection);

    Handshake handshake{card};
    DeriveKeys(handshake);
    opening.Serve();
    const VC::ByteVector algorithm = PresentCertificate(card);
    ProveTerminal(handshake, algorithm);
    CheckCard(handshake);
    // Replaces the counter that DeriveKeys started for the handshake. Both challenges exist only
    // after CheckCard, and the card's goes first.
    setSsc(Joined(handshake.cardChallenge, handshake.terminalChallenge));
    opening.Finish();
}

void CSmEcAsymmetricAuth::DeriveKeys(Handshake& handshake) {
    // Repeats what the constructor set, so that a run doesn't depend on what was changed on the
    // object since.
    setSessKeyAlgo(Aes, 16);
    setIasVersion(chosenVersion());
    setMacLength(8);

    CCard& card = handshake.card;
    card.manageSecurityEnvironment(
        0x41, kAuthentication, Joined(ByteObject(0x80, 0x4F), ByteObject(0x83, m_agreementKeyRef)));
    VC::CEcCrypto ownKey;
    ownKey.SetParameters(m_curve);
    ownKey.GenerateKey();
    VC::ByteVector ownY;
    ownKey.GetPublicKey(handshake.terminalX, ownY);
    const CBerTlv request(0x7C, CBerTlv(0x85, PointBytes(handshake.terminalX, ownY)).octet());
    const VC::ByteVector answer = card.generalAuthenticate(0x00, 0x00, request, 0, false);

    const VC::ByteVector point = ChildValue(CBerTlv::getSubTlv(0x7C, answer), 0x85);
    // The test for emptiness has to come first, as point[0] needs a byte. Other point formats are
    // refused, because Halves expects two full coordinates after the first byte.
    Require(!point.empty() && point[0] == kUncompressed);
    const auto [cardX, cardY] = Halves(point, 1);
    VC::CEcCrypto cardKey;
    cardKey.SetParameters(m_curve);
    cardKey.SetPublicKey(cardX, cardY);
    handshake.cardX = cardX;
    handshake.curve = CurveNumbers(ownKey);

    // More bytes than a coordinate of the curves has (66 for 521 bits), so the length sets no
    // limit on the secret.
    constexpr int kWhole = 1000;
    deriveSessionKeys(ownKey.ComputeKey(cardKey, kWhole), CDigest::SHA256);
    // Fifteen zero bytes and 01, as long as an AES block.
    VC::ByteVector counter = VC::ByteVector::Zeros(16);
    counter[15] = 1;
    setSsc(counter);
}

// Gives the algorithm that the certificate names for the terminal's signatures.
VC::ByteVector CSmEcAsymmetricAuth::PresentCertificate(CCard& card) const {
    const VC::ByteVector& certificate = m_certificates.front();
    const CBerTlv outer(certificate);
    // A certificate may come wrapped in 7F21 or as the bare body. The body is needed for the
    // algorithm; the card gets the bytes as they were set.
    const CBerTlv body = outer.tag() == 0x7F21 ? outer.getSubTlv(0x7F4E) : outer;
    card.manageSecurityEnvironment(0x81, kSignature,
                                   Joined(ByteObject(0x83, m_ifdKeyRef), ByteObject(0x95, 0x80),
                                          ByteObject(0x80, m_ifdAlgorithmRef)));
    card.performSecurityOperation(0x00, 0xBE, certificate);
    Require(m_certificates.size() == 1, VC::ExcNotImplemented);
    return ChildValue(body, 0x06);
}

void CSmEcAsymmetricAuth::ProveTerminal(Handshake& handshake,
                                        const VC::ByteVector& algorithm) const {
    CCard& card = handshake.card;
    // The key is now named by the terminal's serial number, no longer by m_ifdKeyRef, which stood
    // for the key that verifies the certificate.
    card.manageSecurityEnvironment(0x81, kAuthentication,
                                   Joined(CBerTlv(0x83, snIfd()), ByteObject(0x95, 0x80)));
    card.setProprietaryClass(true);
    handshake.cardChallenge = GetChallenge(card);
    card.setProprietaryClass(false);

    // The digest follows the certificate, not m_ifdAlgorithmRef. Signing both x coordinates ties
    // the proof to this key agreement, and the card's challenge to this run.
    const CDigest hash(DigestOfCertificate(algorithm),
                       Joined(handshake.terminalX, snIfd(), handshake.cardChallenge,
                              handshake.cardX, handshake.curve));
    VC::ByteVector r;
    VC::ByteVector s;
    m_ifdKey->Sign(hash, r, s);
    card.externalAuthenticate(0x00, 0x00, Joined(snIfd(), r, s));
}

void CSmEcAsymmetricAuth::CheckCard(Handshake& handshake) {
    CCard& card = handshake.card;
    std::string curve;
    VC::ByteVector x;
    VC::ByteVector y;
    getIccEcPublicKey(card, curve, x, y);
    VC::CEcCrypto key;
    key.SetParameters(curve);
    key.SetPublicKey(x, y);

    card.manageSecurityEnvironment(0x41, kAuthentication,
                                   Joined(ByteObject(0x84, m_iccKeyRef), ByteObject(0x95, 0x80)));
    // Drawn anew in each run, so a signature recorded earlier doesn't fit.
    handshake.terminalChallenge = IASSCU::GenerateRandom(kChallengeSize);
    const VC::ByteVector answer =
        card.internalAuthenticate(0x00, 0x00, handshake.terminalChallenge, 0);

    const VC::ByteVector serialNumber = snIcc();
    // The answer is the serial number followed by r and s: with a 256-bit key 8 + 32 + 32 = 72
    // bytes. Another card is turned down before its signature is looked at.
    Require(answer.substr(0, kSerialNumberSize) == serialNumber, VC::ExcMessageIntegrityError);
    const auto [r, s] = Halves(answer, kSerialNumberSize);
    // Mirrors the hash in ProveTerminal with the roles swapped: the card's x, serial number and
    // the terminal's challenge come first. No certificate names a digest here, so the size of the
    // card's key decides.
    const CDigest hash(DigestOfField(key.GetFieldSize()),
                       Joined(handshake.cardX, serialNumber, handshake.terminalChallenge,
                              handshake.terminalX, handshake.curve));
    Require(key.Verify(hash, r, s), VC::ExcMessageIntegrityError);
}

} // namespace IAS
