/*
 * Plays the card's side of PACE, which turns a short password into the keys of a secure channel.
 * Execute takes the commands: one chooses protocol and password, then four authentication steps
 * send the nonce, map the generator, agree on a secret and check tokens. The state between
 * commands is a Run, which is taken out at each step and put back only after success, so the steps
 * can't be repeated or swapped. The tries of the PIN and the password of the last channel outlive
 * a run. A set fault spoils one answer, to test how the terminal reacts.
 */
#include "PaceHandshake.h"

#include "Ciphers.h"
#include "EcCurve.h"
#include "IasCard.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace test {

namespace {

using PaceCipher = PaceHandshake::Cipher;
using Protocol = PaceHandshake::Protocol;

constexpr int kPinTries = 3;
constexpr std::uint8_t kChained = 0x10;

// An own curve takes precedence over the parameter identifier. Standardized ones count from 8: 13
// gives index 5, brainpoolP256r1. Without an identifier, 0 - 8 wraps round to a huge index, so the
// range check throws here, too.
const char* CurveOf(const Protocol& protocol) {
    static constexpr std::uint8_t kFirst = 8;
    static constexpr const char* kStandardized[] = {"P-192",
                                                    "brainpoolP192r1",
                                                    "P-224",
                                                    "brainpoolP224r1",
                                                    "P-256",
                                                    "brainpoolP256r1",
                                                    "brainpoolP320r1",
                                                    "P-384",
                                                    "brainpoolP384r1",
                                                    "brainpoolP512r1",
                                                    "P-521"};
    if (protocol.ownCurve != nullptr)
        return protocol.ownCurve;
    const std::size_t index = protocol.parameterId.value_or(0) - std::size_t(kFirst);
    if (index >= std::size(kStandardized))
        throw std::invalid_argument("no such standardized curve");
    return kStandardized[index];
}

// The object identifier of the mapping, which is also that of its domain parameters.
Bytes MappingId(const Protocol& protocol) {
    Bytes id = FromHex("04007f0007020204");
    id.push_back(static_cast<std::uint8_t>(protocol.mapping));
    return id;
}

// Adds the cipher's byte to the identifier of the mapping, so the enumerators' values are part of
// what is sent and compared.
Bytes ProtocolId(const Protocol& protocol) {
    Bytes id = MappingId(protocol);
    id.push_back(static_cast<std::uint8_t>(protocol.cipher));
    return id;
}

Bytes ParameterIdOf(const Protocol& protocol) {
    return protocol.parameterId ? Bytes{*protocol.parameterId} : Bytes();
}

Cipher BlockCipherOf(PaceCipher cipher) {
    return cipher == PaceCipher::TripleDes ? Cipher::TripleDes : Cipher::Aes;
}

std::size_t KeyLengthOf(PaceCipher cipher) {
    return cipher == PaceCipher::Aes256 ? 32 : cipher == PaceCipher::Aes192 ? 24 : 16;
}

// Whole blocks that are no shorter than a key.
std::size_t NonceLengthOf(PaceCipher cipher) {
    return KeyLengthOf(cipher) > 16 ? 32 : 16;
}

// The initial vector is one block of zeros. Data must be whole blocks.
Bytes Encipher(PaceCipher cipher, const Bytes& key, const Bytes& data) {
    const Cipher blockCipher = BlockCipherOf(cipher);
    return Encrypt(blockCipher, key, Bytes(BlockLength(blockCipher)), data);
}

// What proves to the owner of the public key that the other one has the MAC key.
Bytes TokenFor(const Bytes& publicKey, const Protocol& protocol, const Bytes& macKey) {
    Bytes objects = Encode(0x06, ProtocolId(protocol));
    Append(objects, Encode(0x86, publicKey));
    Bytes data = Encode(0x7f49, objects);
    const Cipher cipher = BlockCipherOf(protocol.cipher);
    // Only Triple DES needs the padding added here; for AES the data go to Mac as they are.
    if (cipher == Cipher::TripleDes)
        Pad(data, BlockLength(cipher));
    Bytes mac = Mac(cipher, macKey, data);
    // Both sides compare just the first 8 bytes, also with AES, whose MAC is longer.
    mac.resize(8);
    return mac;
}

Bytes SecurityInfo(const Bytes& protocol, const Bytes& required, const Protocol& parameters) {
    Bytes info = Encode(0x06, protocol);
    Append(info, required);
    if (parameters.parameterId)
        Append(info, Encode(0x02, {*parameters.parameterId}));
    return Encode(0x30, info);
}

} // namespace

// Builds each curve once and drops it, so that a protocol with an unknown curve fails here and not
// in the middle of a handshake.
PaceHandshake::PaceHandshake(std::vector<Protocol> protocols)
    : m_protocols(std::move(protocols)), m_pinTries(kPinTries) {
    for (const Protocol& protocol : m_protocols)
        EcCurve curve(CurveOf(protocol));
}

void PaceHandshake::SetPassword(std::uint8_t reference, const Bytes& password) {
    m_passwords[reference] = password;
}

// A protocol with a curve of its own gets a second entry, under the identifier of the mapping,
// with the domain parameters. Both entries carry the same parameter identifier, if there is one,
// so that the terminal can match them.
Bytes PaceHandshake::CardAccess() const {
    const Bytes version = FromHex("020102");
    const Bytes ecPublicKey = FromHex("06072a8648ce3d0201");
    Bytes infos;
    for (const Protocol& protocol : m_protocols) {
        Append(infos, SecurityInfo(ProtocolId(protocol), version, protocol));
        if (protocol.ownCurve == nullptr)
            continue;
        Bytes domain = ecPublicKey;
        Append(domain, EcCurve(protocol.ownCurve).Der(protocol.hasExplicitParameters));
        Append(infos, SecurityInfo(MappingId(protocol), Encode(0x30, domain), protocol));
    }
    return Encode(0x31, infos);
}

void PaceHandshake::Publish(IasCard& card) const {
    const Bytes readByAll = FromHex("0100");
    card.AddFile("011c", CardAccess());
    card.SetAttributes("011c", readByAll, readByAll);
}

// The card and the caller share the handshake, so a test can still change it after the card has
// it.
std::shared_ptr<PaceHandshake>
PaceHandshake::Guard(IasCard& card, const std::map<std::uint8_t, std::string>& passwords) {
    const auto pace = std::make_shared<PaceHandshake>(std::vector{Protocol()});
    for (const auto& [reference, password] : passwords)
        pace->SetPassword(reference, {password.begin(), password.end()});
    pace->Publish(card);
    card.AddHandshake(pace);
    card.DemandChannelForApplet();
    return pace;
}

// The tries of the PIN stay as they are: a reset doesn't give a blocked PIN new ones.
void PaceHandshake::Reset() {
    m_run.reset();
    m_channelPassword = 0;
}

// No value means that the command isn't for PACE, and the caller must deal with it. That includes
// an authentication command without a run.
std::optional<FileCard::Answer> PaceHandshake::Execute(const FileCard::Command& command) {
    constexpr std::uint8_t kManageEnvironment = 0x22;
    constexpr std::uint8_t kGeneralAuthenticate = 0x86;
    if ((command.cla & ~kChained) != 0)
        return std::nullopt;
    if (command.ins == kGeneralAuthenticate && m_run)
        return Authenticate(command);
    if (command.ins != kManageEnvironment)
        return std::nullopt;
    // Comes before the look at the parameters, so that every such command ends a run, even one
    // that sets something else.
    m_run.reset();
    if (command.p1 != 0xc1 || command.p2 != 0xa4)
        return std::nullopt;
    return Choose(command.data);
}

FileCard::Answer PaceHandshake::Choose(const Bytes& data) {
    const Bytes id = ValueOf(0x80, data);
    const Bytes password = ValueOf(0x83, data);
    const Bytes parameterId = ValueOf(0x84, data);
    if (id.empty() || password.size() != 1)
        return {0x6a80};
    const auto protocol =
        std::find_if(m_protocols.begin(), m_protocols.end(), [&](const Protocol& own) {
            // Both identifiers must agree, and an absent one equals only an absent one. A terminal
            // that leaves out the parameters doesn't get a protocol that has them numbered.
            return ProtocolId(own) == id && ParameterIdOf(own) == parameterId;
        });
    if (protocol == m_protocols.end() || m_passwords.count(password.front()) == 0)
        return {0x6a88};
    // The run is started before the warning: after one wrong PIN the status is 63c2, and the
    // terminal can go on regardless.
    m_run = Run{*protocol, password.front()};
    if (password.front() == kPin && m_pinTries < kPinTries)
        return {static_cast<std::uint16_t>(0x63c0 | m_pinTries)};
    return {};
}

// Whatever fails ends the run.
FileCard::Answer PaceHandshake::Authenticate(const FileCard::Command& command) {
    // Needs a run, which Execute has checked. As m_run is empty from here on, each early return
    // and each exception ends the handshake.
    Run run = *std::exchange(m_run, std::nullopt);
    const std::vector<Tlv> templates = ReadTlvs(command.data);
    if (command.p1 != 0 || command.p2 != 0)
        return {0x6a86};
    if (templates.size() != 1 || templates.front().tag != 0x7c)
        return {0x6a80};
    const std::vector<Tlv> objects = ReadTlvs(templates.front().value);
    if (!IsNext(run.step, command.cla, objects))
        return {0x6985};

    FileCard::Answer answer;
    switch (run.step) {
    case Step::Nonce:
        answer = SendNonce(run, command.cameByChannel);
        run.step = Step::Mapping;
        break;
    case Step::Mapping:
        answer.data = Map(run, objects.front().value);
        run.step = Step::Agreement;
        break;
    case Step::Agreement:
        answer.data = Agree(run, objects.front().value);
        run.step = Step::Token;
        break;
    case Step::Token:
        return CheckToken(run, objects.front().value);
    }
    // SendNonce can refuse, and then the run isn't put back. The token step never gets here: it
    // returns above with its own wrapping, and its run is over either way.
    if (answer.status == 0x9000) {
        answer.data = Encode(0x7c, answer.data);
        m_run = run;
    }
    return answer;
}

// Only the last command says that none follows, and only the first has no object.
bool PaceHandshake::IsNext(Step step, std::uint8_t cla, const std::vector<Tlv>& objects) {
    // The chaining bit must be set in the first three steps and clear in the token step.
    if (((cla & kChained) == 0) != (step == Step::Token))
        return false;
    if (step == Step::Nonce)
        return objects.empty();
    const std::uint32_t tag = step == Step::Mapping ? 0x81 : step == Step::Agreement ? 0x83 : 0x85;
    return objects.size() == 1 && objects.front().tag == tag;
}

// With no tries left the PIN is blocked. The last try is given only inside a channel opened with
// kCan, so a terminal without that password can't use it up.
FileCard::Answer PaceHandshake::SendNonce(Run& run, bool isInChannel) const {
    if (run.password == kPin && m_pinTries == 0)
        return {0x6983};
    const bool isResumed = isInChannel && m_channelPassword == kCan;
    if (run.password == kPin && m_pinTries == 1 && !isResumed)
        return {0x6985};
    const Cipher cipher = run.protocol.cipher;
    run.nonce = Random(NonceLengthOf(cipher));
    // Only who knows the password can decipher the nonce; a wrong one isn't noticed until the
    // tokens are compared.
    const Bytes key = DeriveKey(cipher, m_passwords.at(run.password), 3);
    return {0x9000, Encode(0x80, Encipher(cipher, key, run.nonce))};
}

Bytes PaceHandshake::Map(Run& run, const Bytes& data) const {
    const char* const name = CurveOf(run.protocol);
    if (run.protocol.mapping == Mapping::Integrated) {
        // Here the data are the terminal's nonce, not a point, and the card has nothing to send
        // back but an empty object.
        run.generator = IntegratedGenerator(name, run.protocol.cipher, run.nonce, data);
        return {};
    }
    const EcCurve curve(name);
    const Bytes factor = curve.RandomFactor();
    Bytes point = curve.Multiply(curve.Generator(), factor);
    // With nonce 5, card factor 3 and the terminal's point 2G this is 5G + 3 * 2G = 11G. The
    // terminal gets 3G and comes to 5G + 2 * 3G, the same.
    run.generator =
        curve.Add(curve.Multiply(curve.Generator(), run.nonce), curve.Multiply(data, factor));
    // Spoils only the point that is sent; the generator is already computed from the right one.
    if (m_fault == Fault::MappingPointOffCurve)
        point.back() ^= 1;
    return Encode(0x82, point);
}

Bytes PaceHandshake::Agree(Run& run, const Bytes& data) const {
    const EcCurve curve(CurveOf(run.protocol));
    const Bytes factor = curve.RandomFactor();
    run.terminalKey = data;
    // Multiplies the mapped generator, not the curve's own, so both sides get the same secret only
    // if their nonces agree.
    run.cardKey = curve.Multiply(run.generator, factor);
    run.secret = XOf(curve.Multiply(data, factor));
    // Equal keys would also make equal tokens, and the terminal's could be sent back to it as the
    // card's.
    if (run.cardKey == run.terminalKey)
        throw std::invalid_argument("the terminal has the card's key");
    // Under Echo the terminal gets its own key back, while the run keeps the real one.
    Bytes sent = m_fault == Fault::Echo ? run.terminalKey : run.cardKey;
    if (m_fault == Fault::KeyOffCurve)
        sent.back() ^= 1;
    return Encode(0x84, sent);
}

FileCard::Answer PaceHandshake::CheckToken(const Run& run, const Bytes& token) {
    const auto answer = [](const Bytes& cardToken) {
        return FileCard::Answer{0x9000, Encode(0x7c, Encode(0x86, cardToken))};
    };
    // Returns the terminal's own token before any check: no channel is opened and no try is
    // counted.
    if (m_fault == Fault::Echo)
        return answer(token);

    const Cipher cipher = run.protocol.cipher;
    const Bytes macKey = DeriveKey(cipher, run.secret, 2);
    const bool isPin = run.password == kPin;
    // The terminal's token covers the card's key and the card's token the terminal's, so neither
    // can stand for the other. A wrong PIN takes a try, from 3 to 2 with status 63c2; other
    // passwords have no counter and give 6300. The count can't fall below zero, as SendNonce has
    // refused a blocked PIN.
    if (token != TokenFor(run.cardKey, run.protocol, macKey))
        return {static_cast<std::uint16_t>(isPin ? 0x63c0 | --m_pinTries : 0x6300)};
    if (isPin)
        m_pinTries = kPinTries;
    // SendNonce looks at this when a later run comes through the channel, to see whether kCan
    // opened it.
    m_channelPassword = run.password;
    // Counter 1 gives the key for enciphering and 2 that for the MAC, from the same secret; the
    // last value is a block of zeros to start from.
    Open({cipher == Cipher::TripleDes ? SecureChannel::kVersion3TripleDes
                                      : SecureChannel::kVersion3Aes,
          DeriveKey(cipher, run.secret, 1), macKey, Bytes(BlockLength(BlockCipherOf(cipher)))},
         false);

    Bytes cardToken = TokenFor(run.terminalKey, run.protocol, macKey);
    if (m_fault == Fault::WrongToken)
        cardToken.back() ^= 1;
    return answer(cardToken);
}

// SHA-1 gives 20 bytes, enough for keys of 16; those of 24 and 32 need SHA-256. The counter
// separates the keys: 3 is for the nonce.
Bytes PaceHandshake::DeriveKey(Cipher cipher, const Bytes& secret, std::uint8_t counter) {
    const std::size_t length = KeyLengthOf(cipher);
    return test::DeriveKey(secret, counter, length > 16 ? EVP_sha256() : EVP_sha1(), length);
}

// Derives the generator from both nonces without a point from either side. The first key is the
// card's nonce enciphered under the terminal's; each round then yields a part of the number and
// the next key.
Bytes PaceHandshake::IntegratedGenerator(const char* curve, Cipher cipher, const Bytes& cardNonce,
                                         const Bytes& terminalNonce) {
    static const Bytes kConstants[2][2] = {
        {FromHex("a668892a7c41e3ca739f40b057d85904"), FromHex("a4e136ac725f738b01c1f60217c188ad")},
        {FromHex("d463d65234124ef7897054986dca0a174e28df758cbaa03f240616414d5a1676"),
         FromHex("54bd7255f0aaf831bec3423fcf39d69b6cbf066677d0faae5aadd99df8e53517")}};
    if (terminalNonce.size() != KeyLengthOf(cipher))
        throw std::invalid_argument("not a nonce for this cipher");
    // The row goes by the nonce's length, because the constants must have as many bytes as the
    // nonce: AES-192 takes the second row.
    const auto& [next, part] = kConstants[NonceLengthOf(cipher) > 16];

    const EcCurve group(curve);
    // 64 bits more than the field has make the number's distribution even.
    const std::size_t length = (group.FieldBits() + 64 + 7) / 8;
    Bytes number;
    Bytes key = Encipher(cipher, terminalNonce, cardNonce);
    // For a field of 256 bits the length is (256 + 64 + 7) / 8 = 40 bytes: three rounds of 16
    // bytes, or two of 32. The surplus stays in the number.
    while (number.size() < length) {
        // Cuts 32 bytes to 24 for AES-192; for the other ciphers the length is right already.
        key.resize(KeyLengthOf(cipher));
        Append(number, Encipher(cipher, key, part));
        key = Encipher(cipher, key, next);
    }
    return group.PointOf(number);
}

} // namespace test
