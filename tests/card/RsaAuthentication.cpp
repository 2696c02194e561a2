/*
 * Plays the card in a mutual authentication with RSA keys and a Diffie-Hellman agreement. Execute
 * sorts the commands, and m_run carries what one step leaves for the next. ChooseAgreement begins
 * a run and Agree makes the secret; then certificates are verified, each with a key that
 * ChooseIssuer has picked, until ChooseTerminal finds the terminal's own. GiveChallenge and
 * VerifyTerminal let the terminal prove itself, and ProveCard answers with the card's signature,
 * opens the final channel and ends the run. Before that, version 2 opens a channel once the
 * terminal is proven, the other version right after the agreement.
 */
#include "RsaAuthentication.h"

#include "IasCard.h"
#include "OpenSsl.h"
#include "Tlv.h"

#include <openssl/core_names.h>
#include <openssl/param_build.h>

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace test {

namespace {

using Answer = FileCard::Answer;

constexpr std::size_t kNumberLength = 8;
constexpr std::uint32_t kCertificate = 0x7f21;

// Also of a group alone, with which keys are made.
Key NewKey(const std::string& group) {
    // OpenSSL knows some groups under only one of these kinds, so the second is tried when the
    // first doesn't take the name.
    for (const char* kind : {"DH", "DHX"}) {
        const Handle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new_from_name(nullptr, kind, nullptr),
                                           EVP_PKEY_CTX_free);
        EVP_PKEY* key = nullptr;
        EVP_PKEY_keygen_init(context.get());
        if (EVP_PKEY_CTX_set_group_name(context.get(), group.c_str()) == 1 &&
            EVP_PKEY_keygen(context.get(), &key) == 1)
            return Key(key, EVP_PKEY_free);
    }
    throw std::invalid_argument("no group " + group);
}

// ---- Signatures as in ISO/IEC 9796-2 that hold the start of their message ----

constexpr std::uint8_t kHeader = 0x6a;
constexpr std::uint8_t kTrailer = 0xbc;

// How many bytes of a message fit into the signature beside the digest, the header and the
// trailer. A 2048-bit key with SHA-256 has room for 256 - 32 - 2 = 222.
std::size_t CapacityOf(const Key& key, const EVP_MD* digest) {
    return EVP_PKEY_get_size(key.get()) - EVP_MD_get_size(digest) - 2;
}

// What the key makes of the data with its public or its private exponent.
Bytes Apply(const Key& key, const char* exponentName, const Bytes& data) {
    const Number n = NumberFrom(Parameter(key, OSSL_PKEY_PARAM_RSA_N));
    const Number exponent = NumberFrom(Parameter(key, exponentName));
    const Number number = NumberFrom(data);
    const Handle<BN_CTX> context(BN_CTX_new(), BN_CTX_free);
    BN_mod_exp(number.get(), number.get(), exponent.get(), n.get(), context.get());
    // The result can be a smaller number, but a signature has the full length of its key, which
    // Recover insists on.
    return BytesOf(number.get(), EVP_PKEY_get_size(key.get()));
}

Bytes Sign(const Key& key, const EVP_MD* digest, const Bytes& message) {
    const std::size_t capacity = CapacityOf(key, digest);
    // Something has to be left over, as Recover takes no signature without a rest.
    Require(message.size() > capacity, "the key is too long for the message");
    // Exactly as long as the key: 1 + 222 + 32 + 1 = 256 bytes in the example above. The header's
    // top bit is clear, which keeps the number below a modulus whose top bit is set.
    const Bytes representative = Joined({{kHeader},
                                         {message.begin(), message.begin() + capacity},
                                         Digest(digest, message),
                                         {kTrailer}});
    return Apply(key, OSSL_PKEY_PARAM_RSA_D, representative);
}

// The whole message; nothing when somebody else signed it, or another one.
std::optional<Bytes> Recover(const Key& key, const EVP_MD* digest, const Bytes& signature,
                             const Bytes& rest) {
    if (signature.size() != static_cast<std::size_t>(EVP_PKEY_get_size(key.get())))
        return std::nullopt;
    const Bytes opened = Apply(key, OSSL_PKEY_PARAM_RSA_E, signature);
    const auto start = opened.begin() + 1;
    const Bytes message = Joined({{start, start + CapacityOf(key, digest)}, rest});
    // The digest stands between the recovered start of the message and the trailer.
    const Bytes hash(start + CapacityOf(key, digest), opened.end() - 1);
    // The digest covers the recovered start together with the rest, so a change in either of them
    // is noticed.
    if (opened.front() != kHeader || opened.back() != kTrailer || rest.empty() ||
        hash != Digest(digest, message))
        return std::nullopt;
    return message;
}

// ---- Certificates ----

constexpr std::size_t kNameLength = 12;
constexpr std::size_t kRoleLength = 7;
constexpr std::size_t kExponentLength = 4;
// Of what stands in front of the algorithm's identifier: a profile, the issuer, name and role.
constexpr std::size_t kStartLength = 1 + kNumberLength + kNameLength + kRoleLength;

// Commands name an algorithm by its reference, certificates by its identifier.
struct Algorithm {
    std::uint8_t reference;
    Bytes identifier;
    const EVP_MD* digest;
};

const std::vector<Algorithm>& Algorithms() {
    static const std::vector<Algorithm> algorithms = {
        {0x11, FromHex("2b2407020102"), EVP_sha1()},
        {0x41, FromHex("2b8122f42a02040104"), EVP_sha256()},
    };
    return algorithms;
}

// The result refers into the static list and stays valid.
template <typename Predicate>
const Algorithm& AlgorithmWith(Predicate isWanted) {
    const auto found = std::find_if(Algorithms().begin(), Algorithms().end(), isWanted);
    Require(found != Algorithms().end(), "no such algorithm");
    return *found;
}

const EVP_MD* DigestNamedIn(const Bytes& environment) {
    // Has to be exactly one byte; an absent or longer reference matches no algorithm.
    const Bytes reference = ValueOf(0x80, environment);
    return AlgorithmWith([&](const Algorithm& one) { return reference == Bytes{one.reference}; })
        .digest;
}

Bytes NameOf(const Bytes& number) {
    // Four zero bytes go in front of the number's eight.
    return Joined({Bytes(kNameLength - kNumberLength), number});
}

Key RsaKeyFrom(const Bytes& modulus, const Bytes& exponent) {
    const Number n = NumberFrom(modulus);
    const Number e = NumberFrom(exponent);
    const Handle<OSSL_PARAM_BLD> builder(OSSL_PARAM_BLD_new(), OSSL_PARAM_BLD_free);
    // The builder only points to the numbers until it makes the parameters, so n and e have to
    // live that long.
    OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_RSA_N, n.get());
    OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_RSA_E, e.get());
    const Handle<OSSL_PARAM> parameters(OSSL_PARAM_BLD_to_param(builder.get()), OSSL_PARAM_free);
    const Handle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new_from_name(nullptr, "RSA", nullptr),
                                       EVP_PKEY_CTX_free);
    EVP_PKEY* key = nullptr;
    EVP_PKEY_fromdata_init(context.get());
    // Modulus and exponent alone give a public key, which is enough for Recover.
    Require(EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_PUBLIC_KEY, parameters.get()) == 1,
            "not an RSA key");
    return Key(key, EVP_PKEY_free);
}

} // namespace

RsaCertificate MakeRsaCertificate(const RsaHolder& holder, const RsaHolder& issuer) {
    // The certificate names the digest of the holder's later signatures. It is itself signed with
    // the issuer's, which may be another.
    const Algorithm& algorithm =
        AlgorithmWith([&](const Algorithm& one) { return one.digest == holder.digest; });
    const Bytes name = NameOf(holder.number);
    const Bytes role(kRoleLength, 1);
    const Bytes exponent = Parameter(holder.key, OSSL_PKEY_PARAM_RSA_E);
    // VerifyCertificate cuts this apart by position. The exponent therefore gets a fixed length,
    // and the modulus is what remains between it and the identifier.
    const Bytes message = Joined({{1},
                                  issuer.number,
                                  name,
                                  role,
                                  algorithm.identifier,
                                  Parameter(holder.key, OSSL_PKEY_PARAM_RSA_N),
                                  BigEndian(NumberIn(exponent), kExponentLength)});
    const Bytes signature = Sign(issuer.key, issuer.digest, message);
    // What didn't fit into the signature. With SHA-256 and moduli of 256 bytes the message has 28
    // + 9 + 256 + 4 = 297 bytes, of which 222 are in the signature and 75 follow here.
    const Bytes rest(message.begin() + CapacityOf(issuer.key, issuer.digest), message.end());
    return {Encode(kCertificate, Joined({Encode(0x5f20, name), Encode(0x5f4c, role),
                                         Encode(0x06, algorithm.identifier)})),
            Encode(kCertificate, Joined({Encode(0x5f37, signature), Encode(0x5f38, rest),
                                         Encode(0x42, issuer.number)}))};
}

RsaAuthentication::RsaAuthentication(const Profile& profile) : m_profile(profile) {
    // Made only to read the numbers of its group; Agree makes a new key for each run.
    const Key key = NewKey(profile.group);
    m_group = {Parameter(key, OSSL_PKEY_PARAM_FFC_P), Parameter(key, OSSL_PKEY_PARAM_FFC_Q),
               Parameter(key, OSSL_PKEY_PARAM_FFC_G)};
}

void RsaAuthentication::Publish(IasCard& card) const {
    card.SetPublicKey(
        0xa6, m_profile.agreementReference,
        Joined({Encode(0x86, m_group.p), Encode(0x87, m_group.q), Encode(0x88, m_group.g)}));
    card.SetPublicKey(0xa4, m_profile.cardReference, PublicKeyObjects(m_profile.cardKey));
}

// ---- The protocol ----

std::optional<Answer> RsaAuthentication::Execute(const FileCard::Command& command) {
    // A command from outside the channel ends the run before anything else is looked at, and with
    // it the secret, the certificates and the terminal's proof.
    if (m_run.hasOpenedChannel && !command.cameByChannel)
        m_run = {};
    const unsigned place = command.p1 << 8 | command.p2;
    if (command.ins == 0x22)
        return Choose(command);
    if (command.ins == 0xca || command.ins == 0xcb) {
        // Needs a run that ChooseAgreement has begun, and exactly this request. Without an answer
        // the command counts as none of this protocol's.
        const bool isAsked = !m_run.terminalPublic.empty() && command.data == FromHex("a6029100");
        return isAsked ? std::optional(Agree(command.ins, place)) : std::nullopt;
    }
    if (command.ins == 0x2a && m_run.issuer.key)
        return place == (IsVersion2() ? 0x00be : 0x00ae) ? VerifyCertificate(command.data)
                                                         : Answer{0x6a86};

    const bool isForTerminal = command.ins == 0x84 || command.ins == 0x82;
    // 0x84 and 0x82 belong to the protocol only from the choice of the terminal to its proof, 0x88
    // only after the choice of the card's key. Class and parameters are checked after that, so
    // that commands meant for others aren't refused here.
    if (!(isForTerminal && m_run.terminal.key && !m_run.isTerminalProven) &&
        !(command.ins == 0x88 && m_run.hasChosenCardKey))
        return std::nullopt;
    if (command.cla != (IsVersion2() ? 0x80 : 0x00))
        return Answer{0x6e00};
    // Only 0x82 and 0x88 of the version other than 2 want 0x1b00.
    if (place != (command.ins == 0x84 || IsVersion2() ? 0x0000 : 0x1b00))
        return Answer{0x6a86};
    if (command.ins == 0x84)
        return GiveChallenge(command.expected);
    return command.ins == 0x82 ? VerifyTerminal(command.data) : ProveCard(command.data);
}

std::optional<Answer> RsaAuthentication::Choose(const FileCard::Command& command) {
    constexpr std::uint8_t kSet = 0x41; // for all that isn't given otherwise
    // P1 is judged only when the choice was one for this protocol. No answer stays no answer,
    // whatever P1 is.
    const auto checked = [&](std::uint8_t p1, auto choose) -> std::optional<Answer> {
        const std::optional<Answer> answer = (this->*choose)(command.data);
        return answer && command.p1 != p1 ? Answer{0x6a86} : answer;
    };
    if (command.p2 == 0xa6)
        return checked(IsVersion2() ? kSet : 0xc1, &RsaAuthentication::ChooseAgreement);
    // The other choices need the secret, so Agree has to come before them.
    if (m_run.secret.empty())
        return std::nullopt;
    // The terminal's key and the card's are chosen with the same P2, and the object 0x84 tells
    // them apart.
    const bool isForCardKey = !ValueOf(0x84, command.data).empty();
    if (command.p2 == 0xa4 && isForCardKey)
        return checked(kSet, &RsaAuthentication::ChooseCardKey);
    if (command.p2 == 0xa4)
        return checked(IsVersion2() ? kSet : 0x81, &RsaAuthentication::ChooseTerminal);
    if (command.p2 == 0xb6)
        return checked(IsVersion2() ? kSet : 0x81, &RsaAuthentication::ChooseIssuer);
    // Accepted without doing anything, since this version's channel has been open since Agree.
    if (!IsVersion2() && m_run.isTerminalProven && SecureChannel::IsAnnounced(command))
        return Answer{};
    return std::nullopt;
}

std::optional<Answer> RsaAuthentication::ChooseAgreement(const Bytes& data) {
    // Even a choice of some other key ends the earlier run.
    m_run = {};
    if (ValueOf(0x83, data) != Bytes{m_profile.agreementReference})
        return std::nullopt;
    // Version 2 has to name the algorithm that fits the group: for a p of 256 bytes the channel
    // uses AES, and 0x8b is expected.
    const std::uint8_t algorithm = !IsVersion2()                      ? 0x00
                                   : CipherOfChannel() == Cipher::Aes ? 0x8b
                                                                      : 0x1b;
    Require(ValueOf(0x95, data) == Bytes{0xc0} && ValueOf(0x80, data) == Bytes{algorithm},
            "not how this key is used");
    // Execute recognizes by this value that an agreement is due. Its range is checked in Agree.
    m_run.terminalPublic = ValueOf(0x91, data);
    return Answer{};
}

std::optional<Answer> RsaAuthentication::ChooseIssuer(const Bytes& data) {
    // Cleared first, so that a failed choice leaves no issuer behind and no certificate is taken.
    m_run.issuer = {};
    if (ValueOf(0x95, data) != Bytes{0x80})
        return std::nullopt;
    const Bytes reference = ValueOf(0x83, data);
    const EVP_MD* const digest = DigestNamedIn(data);
    // The chain begins with the profile's issuer, whose digest the command decides. For the key of
    // a certificate the digest is fixed, and the command has to name the same.
    if (reference == Bytes{m_profile.issuerReference}) {
        m_run.issuer = {m_profile.issuer, digest};
        return Answer{};
    }
    // A key certified earlier in the run can certify the next one.
    const auto found = m_run.verified.find(reference);
    if (found == m_run.verified.end())
        return Answer{0x6a88};
    Require(found->second.digest == digest, "not what the certificate says");
    m_run.issuer = found->second;
    return Answer{};
}

std::optional<Answer> RsaAuthentication::ChooseTerminal(const Bytes& data) {
    m_run.terminal = {};
    if (ValueOf(0x95, data) != Bytes{0x80})
        return std::nullopt;
    const Bytes reference = ValueOf(0x83, data);
    // The map goes by the names in the certificates. Version 2 sends only the number, which is
    // padded to such a name first.
    const auto found = m_run.verified.find(IsVersion2() ? NameOf(reference) : reference);
    if (found == m_run.verified.end())
        return Answer{0x6a88};
    Require(IsVersion2() || found->second.digest == DigestNamedIn(data),
            "not what the certificate says");
    m_run.terminal = found->second;
    // The last eight bytes of the name, without its padding. VerifyTerminal expects them in front
    // of the signature.
    m_run.terminalNumber = {found->first.end() - kNumberLength, found->first.end()};
    return Answer{};
}

std::optional<Answer> RsaAuthentication::ChooseCardKey(const Bytes& data) {
    m_run.hasChosenCardKey = false;
    // The card's key can be chosen only after the terminal has proven itself, so ProveCard finds a
    // challenge and the terminal's digest in the run.
    if (ValueOf(0x84, data) != Bytes{m_profile.cardReference} || !m_run.isTerminalProven)
        return std::nullopt;
    // Version 2 must not name an algorithm here: an absent object gives the empty value that is
    // expected.
    Require(ValueOf(0x95, data) == Bytes{0x40} &&
                ValueOf(0x80, data) == (IsVersion2() ? Bytes() : Bytes{0x1b}),
            "not how this key is used");
    m_run.hasChosenCardKey = true;
    return Answer{};
}

Answer RsaAuthentication::Agree(std::uint8_t ins, unsigned place) {
    if (ins != (IsVersion2() ? 0xcb : 0xca) || place != (IsVersion2() ? 0x00ff : 0x024d))
        return {0x6a86};
    const Number p = NumberFrom(m_group.p);
    const Number g = NumberFrom(m_group.g);
    const Number peer = NumberFrom(m_run.terminalPublic);
    // With 0 or 1 the secret would be the same for any exponent, and the loop below would never
    // end.
    Require(BN_cmp(peer.get(), BN_value_one()) > 0 && BN_cmp(peer.get(), p.get()) < 0,
            "not an element of the group");
    const Key own = NewKey(m_profile.group);
    const Number exponent = NumberFrom(Parameter(own, OSSL_PKEY_PARAM_PRIV_KEY));
    const Number cardPublic = NumberFrom(Parameter(own, OSSL_PKEY_PARAM_PUB_KEY));
    const Number secret(BN_new(), BN_free);
    const Handle<BN_CTX> context(BN_CTX_new(), BN_CTX_free);
    BN_mod_exp(secret.get(), peer.get(), exponent.get(), p.get(), context.get());

    // Chance decides nothing: the next exponents follow until the secret is as it has to be.
    const bool isShort = m_fault == Fault::ShortSecret;
    const int length = static_cast<int>(m_group.p.size());
    // Each round adds one to the card's exponent: the secret is multiplied by the terminal's value
    // and the public value by g, so they still belong together. With p = 23, g = 5 and exponent 3
    // the public value is 10; the next is 10 * 5 mod 23 = 4, which is 5 to the 4th.
    while ((BN_num_bytes(secret.get()) < length) != isShort) {
        BN_mod_mul(secret.get(), secret.get(), peer.get(), p.get(), context.get());
        BN_mod_mul(cardPublic.get(), cardPublic.get(), g.get(), p.get(), context.get());
    }
    m_run.cardPublic = BytesOf(cardPublic.get(), length);
    const Bytes answer =
        IsVersion2() ? Encode(0xa6, Encode(0x91, m_run.cardPublic)) : m_run.cardPublic;
    // The terminal gets a proper public value, but the card forgets the run. The fault happens
    // once, and the next agreement has a secret of full length.
    if (isShort) {
        m_fault = Fault::None;
        m_run = {};
        return {0x9000, answer};
    }
    m_run.secret = BytesOf(secret.get(), length);
    // This version's terminal sends its certificates in the channel already, though it hasn't
    // proven anything yet. The counter starts at 1.
    if (!IsVersion2())
        OpenChannel(BigEndian(1, BlockLength(CipherOfChannel())));
    return {0x9000, answer};
}

Answer RsaAuthentication::VerifyCertificate(const Bytes& data) {
    // An issuer serves for one certificate, also for one that fails; the next needs another
    // ChooseIssuer.
    const Verifier issuer = std::exchange(m_run.issuer, {});
    const Bytes certificate = ValueOf(kCertificate, data);
    const std::optional<Bytes> message = Recover(
        issuer.key, issuer.digest, ValueOf(0x5f37, certificate), ValueOf(0x5f38, certificate));
    if (!message)
        return {0x6300};
    // The name takes bytes 9 to 20, the role follows, and the identifier begins at byte 28.
    const auto name = message->begin() + 1 + kNumberLength;
    const auto identifier = message->begin() + kStartLength;
    const auto exponent = message->end() - kExponentLength;
    const Algorithm& algorithm = AlgorithmWith([&](const Algorithm& one) {
        // Compares only as many bytes as the identifier has, since the modulus follows without a
        // mark between them.
        return std::equal(one.identifier.begin(), one.identifier.end(), identifier);
    });
    // Filed under the full name; a later certificate with the same name replaces this one.
    m_run.verified[{name, name + kNameLength}] = {
        RsaKeyFrom({identifier + algorithm.identifier.size(), exponent},
                   {exponent, message->end()}),
        algorithm.digest};
    return {};
}

Answer RsaAuthentication::GiveChallenge(std::size_t length) {
    if (length != kNumberLength)
        return {0x6700};
    m_run.challenge = Random(length);
    return {0x9000, m_run.challenge};
}

Answer RsaAuthentication::VerifyTerminal(const Bytes& data) {
    // GiveChallenge has to come first, and again after each failed attempt.
    if (m_run.challenge.empty())
        return {0x6985};
    const Bytes& number = m_run.terminalNumber;
    // Data shorter than the number gives a shorter piece, which fails the comparison below instead
    // of being read past its end.
    const Bytes signedNumber(data.begin(), data.begin() + std::min(number.size(), data.size()));
    const Bytes signature(data.begin() + signedNumber.size(), data.end());
    // The terminal doesn't send this part: the card puts it together from its own run. A signature
    // for another challenge, agreement or group therefore doesn't fit.
    const Bytes known = Joined({m_run.terminalPublic, number, m_run.challenge, m_run.cardPublic,
                                m_group.g, m_group.p, m_group.q});
    if (signedNumber != number ||
        !Recover(m_run.terminal.key, m_run.terminal.digest, signature, known)) {
        // A failed attempt uses up the challenge. After a success it stays, because ProveCard
        // needs it for the counter.
        m_run.challenge.clear();
        return {0x6300};
    }
    // Before OpenChannel, which passes it on with the new channel.
    m_run.isTerminalProven = true;
    if (IsVersion2())
        OpenChannel(BigEndian(1, BlockLength(CipherOfChannel())));
    return {};
}

Answer RsaAuthentication::ProveCard(const Bytes& terminalChallenge) {
    if (terminalChallenge.size() != kNumberLength)
        return {0x6700};
    // The card signs with the digest from the terminal's certificate.
    const EVP_MD* const digest = m_run.terminal.digest;
    const Bytes challenge =
        m_fault == Fault::StaleChallenge ? Random(kNumberLength) : terminalChallenge;
    // The random start fills just what the signature holds, so the rest begins with the card's
    // public value and consists of things that the terminal knows. The two public values stand the
    // other way round than in VerifyTerminal.
    const Bytes message = Joined({Random(CapacityOf(m_profile.cardKey, digest)), m_run.cardPublic,
                                  m_profile.serialNumber, challenge, m_run.terminalPublic,
                                  m_group.g, m_group.p, m_group.q});
    Bytes answer = m_fault == Fault::ShortAnswer ? Bytes() : m_profile.serialNumber;
    Append(answer, Sign(m_profile.cardKey, digest, message));
    if (m_fault == Fault::WrongSignature)
        answer.back() ^= 1;

    // Each side gives half of the first counter: the whole eight bytes of its challenge for AES
    // with its blocks of 16, the last four for Triple-DES.
    const std::size_t half = BlockLength(CipherOfChannel()) / 2;
    OpenChannel(Joined({{m_run.challenge.end() - half, m_run.challenge.end()},
                        {terminalChallenge.end() - half, terminalChallenge.end()}}));
    // Only after OpenChannel, which still needs the secret and the terminal's proof. A new
    // authentication starts from ChooseAgreement.
    m_run = {};
    return {0x9000, answer};
}

Cipher RsaAuthentication::CipherOfChannel() const {
    constexpr std::size_t kLongestForTripleDes = 128;
    if (!IsVersion2())
        return m_profile.cipher;
    // In version 2 the size of p decides: 128 bytes still mean Triple-DES, 256 mean AES.
    return m_group.p.size() > kLongestForTripleDes ? Cipher::Aes : Cipher::TripleDes;
}

void RsaAuthentication::OpenChannel(const Bytes& counter) {
    const Cipher cipher = CipherOfChannel();
    // Version 2 with AES derives its keys with SHA-256; the other cases use SHA-1, also AES in the
    // other version.
    const bool hasSha256 = IsVersion2() && cipher == Cipher::Aes;
    Open(SecureChannel::FromSecret(SecureChannel::DialectOf(m_profile.version, cipher),
                                   m_run.secret, hasSha256 ? EVP_sha256() : EVP_sha1(), 16,
                                   counter),
         m_run.isTerminalProven);
    // From now on Execute drops the run when a command comes outside the channel.
    m_run.hasOpenedChannel = true;
}

} // namespace test
