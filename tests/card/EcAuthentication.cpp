/*
 * Answers, as the card, the commands by which a terminal and a card agree on a channel and then
 * prove who they are to each other. Execute routes each command, and m_run carries the state from
 * one to the next: Choose notes which keys are named, Agree makes the secret and opens the
 * channel, VerifyCertificate gets the terminal's key, and SendChallenge and VerifyTerminal let it
 * prove itself. ProveCard comes last, since it needs the proven terminal and the secret, opens the
 * channel again and empties m_run. MakeTerminalCertificate builds what VerifyCertificate takes
 * apart.
 */
#include "EcAuthentication.h"

#include "Ciphers.h"
#include "EcCurve.h"
#include "IasCard.h"
#include "Tlv.h"

#include <openssl/x509.h>

#include <algorithm>
#include <stdexcept>

namespace test {

namespace {

constexpr std::size_t kSerialNumberLength = 8;
constexpr std::size_t kChallengeLength = 8;

// What a certificate says about its key's signatures: this, and a byte for the digest.
const Bytes kAuthenticationId = FromHex("2b8122f42a020404");

// References of ECDSA with the digests from SHA-224 to SHA-512.
constexpr std::uint8_t kAlgorithms[] = {0x34, 0x44, 0x54, 0x64};

bool IsAlgorithm(std::uint8_t reference) {
    return std::find(std::begin(kAlgorithms), std::end(kAlgorithms), reference) !=
           std::end(kAlgorithms);
}

// The size of the key picks the digest: 256 bits give 0x44, 384 give 0x54, and whatever is longer,
// such as 521, gives 0x64.
std::uint8_t AlgorithmFor(const Key& key) {
    const int bits = EVP_PKEY_get_bits(key.get());
    return bits <= 224 ? 0x34 : bits <= 256 ? 0x44 : bits <= 384 ? 0x54 : 0x64;
}

// The last byte of the identifier becomes the upper half of the reference: 04 gives 0x44. Throws
// for another identifier or a digest outside kAlgorithms, so no caller goes on with a made-up
// algorithm.
std::uint8_t AlgorithmOf(const Bytes& id) {
    if (id.size() == kAuthenticationId.size() + 1 &&
        std::equal(kAuthenticationId.begin(), kAuthenticationId.end(), id.begin())) {
        const auto algorithm = static_cast<std::uint8_t>(id.back() << 4 | 0x04);
        if (IsAlgorithm(algorithm))
            return algorithm;
    }
    throw std::invalid_argument("not a certificate for authentication");
}

// From the objects that PublicKeyObjects makes.
Key PublicKeyIn(const Bytes& objects) {
    const Bytes algorithm =
        Joined({FromHex("06072a8648ce3d0201"), Encode(0x06, ValueOf(0x06, objects))});
    // DER wants a count of unused bits at the start of a bit string, hence the zero before the
    // point.
    const Bytes info = Encode(0x30, Joined({Encode(0x30, algorithm),
                                            Encode(0x03, Joined({{0}, ValueOf(0x86, objects)}))}));
    // d2i_PUBKEY moves the pointer it is given, so it gets one of its own.
    const unsigned char* start = info.data();
    Key key(d2i_PUBKEY(nullptr, &start, static_cast<long>(info.size())), EVP_PKEY_free);
    if (!key)
        throw std::invalid_argument("not a public key");
    return key;
}

} // namespace

void EcAuthentication::Publish(IasCard& card) const {
    card.SetPublicKey(0xa6, m_profile.agreementReference,
                      EcCurve(m_profile.agreementCurve).Der(false));
    card.SetPublicKey(0xa4, m_profile.cardReference, PublicKeyObjects(m_profile.cardKey));
}

std::optional<FileCard::Answer> EcAuthentication::Execute(const FileCard::Command& command) {
    // Class and instruction in one number: class 0x80 with instruction 0x84 is 0x8084. The same
    // instruction in another class is thus another command.
    const unsigned kind = command.cla << 8 | command.ins;
    if (kind == 0x0022)
        return Choose(command);
    const bool hasParameters = command.p1 != 0 || command.p2 != 0;
    // Besides the choice of keys, handled above, only 0x2a may have parameters; VerifyCertificate
    // checks which.
    if (hasParameters && command.ins != 0x2a)
        return std::nullopt;
    // Must come before the check of IsRunning, as there is no secret until Agree has made one.
    if (kind == 0x0086 && m_run.hasChosenAgreement)
        return Agree(command.data);
    if (!IsRunning(command))
        return std::nullopt;
    switch (kind) {
    case 0x002a:
        return VerifyCertificate(command);
    case 0x8084:
        return SendChallenge();
    case 0x0082:
        return VerifyTerminal(command.data);
    case 0x0088:
        return ProveCard(command.data);
    default:
        return std::nullopt;
    }
}

// The secret alone isn't enough: a command sent in plain after the agreement doesn't belong to the
// run.
bool EcAuthentication::IsRunning(const FileCard::Command& command) const {
    return !m_run.secret.empty() && command.cameByChannel;
}

// A security environment that isn't one of the protocol's ends it.
std::optional<FileCard::Answer> EcAuthentication::Choose(const FileCard::Command& command) {
    const Bytes algorithm = ValueOf(0x80, command.data);
    const Bytes publicKey = ValueOf(0x83, command.data);
    const Bytes privateKey = ValueOf(0x84, command.data);
    const unsigned place = command.p1 << 8 | command.p2;
    const auto answer = [](bool isFound) {
        return isFound ? FileCard::Answer{0x9000} : FileCard::Answer{0x6a88};
    };

    // Choosing the agreement starts over at any time. An unknown reference also drops the old run,
    // and Execute then won't agree until a known one is chosen.
    if (place == 0x41a4 && algorithm == Bytes{0x4f}) {
        m_run = {};
        m_run.hasChosenAgreement = publicKey == Bytes{m_profile.agreementReference};
        return answer(m_run.hasChosenAgreement);
    }
    if (IsRunning(command) && ValueOf(0x95, command.data) == Bytes{0x80}) {
        if (place == 0x81b6 && algorithm.size() == 1 && IsAlgorithm(algorithm.front())) {
            // An unknown reference takes back an earlier choice, so VerifyCertificate can't go on
            // with the key chosen before.
            const bool isKnown = publicKey == Bytes{m_profile.issuerReference};
            m_run.issuerAlgorithm = isKnown ? std::optional(algorithm.front()) : std::nullopt;
            return answer(isKnown);
        }
        if (place == 0x81a4) {
            // The terminal's key is named by the serial number from its certificate, so this fails
            // until VerifyCertificate has accepted one.
            m_run.hasChosenTerminal = m_run.terminalKey && publicKey == m_run.terminalSerialNumber;
            return answer(m_run.hasChosenTerminal);
        }
        // The place is that of the agreement above; the absence of an algorithm tells the card's
        // own key from it.
        if (place == 0x41a4 && algorithm.empty()) {
            m_run.hasChosenCardKey = privateKey == Bytes{m_profile.cardReference};
            return answer(m_run.hasChosenCardKey);
        }
    }
    m_run = {};
    return std::nullopt;
}

FileCard::Answer EcAuthentication::Agree(const Bytes& data) {
    // Uses up the choice of the agreement, so a second one needs a new choice. As it comes before
    // the work on the point, a point that Multiply refuses leaves no old secret behind.
    m_run = {};
    const EcCurve curve(m_profile.agreementCurve);
    const Bytes terminalPoint = ValueOf(0x85, ValueOf(0x7c, data));
    const Bytes factor = curve.RandomFactor();
    // The card multiplies the terminal's point by its factor, the terminal the card's point by its
    // own; both reach the same point, whose first coordinate is the secret.
    const Bytes secret = XOf(curve.Multiply(terminalPoint, factor));
    Bytes point = curve.Multiply(curve.Generator(), factor);

    // Both first coordinates are kept for the digests in VerifyTerminal and ProveCard, which tie
    // the signatures to this agreement.
    m_run.terminalX = XOf(terminalPoint);
    m_run.cardX = XOf(point);
    m_run.secret = secret;
    OpenChannel(BigEndian(1, 16));
    // Only the answer is damaged, and only in its second coordinate; the channel and cardX keep
    // the values of the true point.
    if (m_fault == Fault::KeyOffCurve)
        point.back() ^= 1;
    return {0x9000, Encode(0x7c, Encode(0x85, point))};
}

// Takes the secret and the terminal's state from m_run, so it must be called before m_run is
// emptied. Agree calls it with an unproven terminal, ProveCard with a proven one.
void EcAuthentication::OpenChannel(const Bytes& counter) {
    Open(SecureChannel::FromSecret(m_profile.dialect, m_run.secret, EVP_sha256(), 16, counter),
         m_run.isTerminalProven);
}

FileCard::Answer EcAuthentication::VerifyCertificate(const FileCard::Command& command) {
    if (command.p1 != 0x00 || command.p2 != 0xbe)
        return {0x6a86};
    if (!m_run.issuerAlgorithm)
        return {0x6985};
    // A new certificate displaces the terminal before it, even if it turns out to be bad. If a
    // later step throws, the key stays null and Choose can't select it.
    m_run.terminalKey = nullptr;
    m_run.hasChosenTerminal = false;
    // The certificate may come inside the template 7f21 or without it.
    const Bytes wrapped = ValueOf(0x7f21, command.data);
    const Bytes& certificate = wrapped.empty() ? command.data : wrapped;
    const Bytes body = ValueOf(0x7f4e, certificate);
    // The signature covers the body with its tag and length, which ValueOf has taken off, so they
    // are put back for the digest.
    const CardAlgorithm algorithm(*m_run.issuerAlgorithm);
    if (!algorithm.Verify(m_profile.issuer, algorithm.Digest(Encode(0x7f4e, body)),
                          ValueOf(0x5f37, certificate)))
        return {0x6300};

    const Bytes holder = ValueOf(0x5f20, body);
    if (holder.size() < kSerialNumberLength)
        return {0x6a80};
    m_run.terminalAlgorithm = AlgorithmOf(ValueOf(0x06, body));
    m_run.terminalKey = PublicKeyIn(ValueOf(0x7f49, body));
    // The serial number is the end of the holder's name: of 12 bytes, the last 8.
    m_run.terminalSerialNumber = {holder.end() - kSerialNumberLength, holder.end()};
    return {};
}

FileCard::Answer EcAuthentication::SendChallenge() {
    // A new challenge takes back the proof, so the terminal has to sign again before ProveCard
    // answers.
    m_run.isTerminalProven = false;
    m_run.challenge = Random(kChallengeLength);
    return {0x9000, m_run.challenge};
}

FileCard::Answer EcAuthentication::VerifyTerminal(const Bytes& data) {
    // Needs a chosen terminal and an open challenge, and refuses a second proof for the same
    // challenge.
    if (!m_run.hasChosenTerminal || m_run.challenge.empty() || m_run.isTerminalProven)
        return {0x6985};
    if (data.size() <= kSerialNumberLength)
        return {0x6700};
    const Bytes serialNumber(data.begin(), data.begin() + kSerialNumberLength);
    const Bytes signature(data.begin() + kSerialNumberLength, data.end());
    const CardAlgorithm algorithm(m_run.terminalAlgorithm);
    // The order is part of the protocol: the signer's coordinate, serial number, the other side's
    // challenge, the other side's coordinate, the curve. ProveCard uses the same order with the
    // sides exchanged.
    const Bytes digest =
        algorithm.Digest(Joined({m_run.terminalX, serialNumber, m_run.challenge, m_run.cardX,
                                 EcCurve(m_profile.agreementCurve).Parameters()}));
    m_run.isTerminalProven = serialNumber == m_run.terminalSerialNumber &&
                             algorithm.Verify(m_run.terminalKey, digest, signature);
    if (m_run.isTerminalProven)
        return {};
    // A failed try costs the challenge: the terminal must fetch another before it can sign again.
    m_run.challenge.clear();
    return {0x6300};
}

FileCard::Answer EcAuthentication::ProveCard(const Bytes& terminalChallenge) {
    if (!m_run.isTerminalProven || !m_run.hasChosenCardKey)
        return {0x6985};
    if (terminalChallenge.size() != kChallengeLength)
        return {0x6700};
    Bytes serialNumber = m_profile.serialNumber;
    // Changed before the digest is made, so the signature fits the changed number and only a
    // comparison of serial numbers shows the fault.
    if (m_fault == Fault::OtherSerialNumber)
        serialNumber.back() ^= 1;
    const CardAlgorithm algorithm(AlgorithmFor(m_profile.cardKey));
    const Bytes digest =
        algorithm.Digest(Joined({m_run.cardX, serialNumber, terminalChallenge, m_run.terminalX,
                                 EcCurve(m_profile.agreementCurve).Parameters()}));
    Bytes signature = algorithm.Sign(m_profile.cardKey, digest);
    if (m_fault == Fault::WrongSignature)
        signature.back() ^= 1;
    // The two challenges of 8 bytes make the counter of 16. Needs the secret, so the run is
    // emptied only afterwards; from then on the terminal has to start with a new agreement.
    OpenChannel(Joined({m_run.challenge, terminalChallenge}));
    m_run = {};
    return {0x9000, Joined({serialNumber, signature})};
}

Bytes MakeTerminalCertificate(const Key& terminal, const Bytes& serialNumber, const Key& issuer) {
    // The terminal's key decides the digest, even when the issuer's is longer. The terminal must
    // name this algorithm when it chooses the issuer's key, or VerifyCertificate makes another
    // digest.
    const CardAlgorithm algorithm(AlgorithmFor(terminal));
    // The reverse of AlgorithmOf: 0x44 gives 04. The four zero bytes before the serial number in
    // 5f20 fill the holder's name up to 12 bytes.
    const auto digestId = static_cast<std::uint8_t>(AlgorithmFor(terminal) >> 4);
    const Bytes body =
        Encode(0x7f4e, Joined({Encode(0x5f29, {0}), Encode(0x42, FromHex("5445535443413031")),
                               Encode(0x5f20, Joined({Bytes(4), serialNumber})),
                               Encode(0x5f4c, FromHex("54455354494644")),
                               Encode(0x06, Joined({kAuthenticationId, {digestId}})),
                               Encode(0x7f49, PublicKeyObjects(terminal))}));
    const Bytes signature = algorithm.Sign(issuer, algorithm.Digest(body));
    return Encode(0x7f21, Joined({body, Encode(0x5f37, signature)}));
}

} // namespace test
