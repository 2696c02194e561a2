#include "IAS/SRC/Channels/SmSymmetricAuth.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Channels/ChannelOpening.h"
#include "IAS/SRC/Channels/HandshakeParts.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Scu/CMac.h"
#include "IAS/SRC/Scu/Random.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"

#include <algorithm>
#include <functional>

namespace IAS {

namespace {

using IASSCU::CSymmetricKey;
using VC::ByteVector;
using VC::Require;

constexpr int kKeyHalf = 32;
constexpr int kLongChallenge = 16;

// What MANAGE SECURITY ENVIRONMENT sets.
constexpr unsigned char kSet = 0x41;
constexpr unsigned char kSetForBoth = 0xC1;

// What cards call the algorithms that a key of theirs derives session keys with.
constexpr unsigned char kWithSha1 = 0x0C;
constexpr unsigned char kWithSha256 = 0x8C;
constexpr unsigned char kWithSha256ForLongKeys = 0xAC;

ByteVector Last(const ByteVector& bytes, int n) {
    return bytes.substr(bytes.size() - n, n);
}

bool IsRefusedKey(int sw) {
    return sw >> 8 == 0x63 || (sw >= 0x6980 && sw <= 0x698F);
}

// Cards that don't know the first form take the second.
void SetUse(CCard& card, unsigned char p1, EnvironmentTemplate tag, unsigned char use) {
    const ByteVector environment = ProtectionTemplate(use);
    try {
        card.manageSecurityEnvironment(p1, tag, environment);
    } catch (const VC::CardFrameworkException&) {
        card.manageSecurityEnvironment(kSet, tag, environment);
    }
}

ByteVector ReadCapabilities(CCard& card) {
    const auto read = [&](unsigned char le) {
        constexpr unsigned char kTag[] = {0xDF, 0xA5};
        return card.getData(kTag[0], kTag[1], le, false);
    };
    try {
        return read(0);
    } catch (const SCU::IsoException& e) {
        const auto length = StatusWord::RightLength(e.sw12());
        if (!length)
            throw;
        return read(*length);
    }
}

bool HasLongChallenges(const ByteVector& capabilities) {
    try {
        const CBerTlv flag = CBerTlv(capabilities).getSubTlv(0xDF39);
        return !flag.isNull() && flag.asByte() != 0;
    } catch (const VC::CardFrameworkException&) {
        return false;
    }
}

bool Contains(const ByteVector& bytes, const ByteVector& part) {
    return std::search(bytes.begin(), bytes.end(), part.begin(), part.end()) != bytes.end();
}

// The card's message mirrors the terminal's: its half of the key stands behind both challenges and
// serial numbers. Some cards with long challenges put it where short ones leave it. Without the
// terminal's challenge this is an old answer, and with that at its start the terminal's own
// message.
ByteVector CardsKeyHalf(const ByteVector& message, const ByteVector& challenge) {
    const int middle = challenge.size() + kSerialNumberSize;
    if (message.substr(middle, challenge.size()) == challenge)
        return message.substr(2 * middle, kKeyHalf);
    constexpr int kUsualPlace = 2 * (kChallengeSize + kSerialNumberSize);
    Require(challenge.size() == kLongChallenge &&
                (Contains(message.substr(1, kUsualPlace - 1), challenge) ||
                 Contains(message.substr(kUsualPlace + kKeyHalf, kLongChallenge), challenge)),
            VC::ExcMessageIntegrityError);
    return message.substr(kUsualPlace, kKeyHalf);
}

ByteVector Xor(ByteVector a, const ByteVector& b) {
    std::transform(a.begin(), a.end(), b.begin(), a.begin(), std::bit_xor<>());
    return a;
}

// ---- One card's keys ----

struct KeyPair {
    ByteVector mac;
    ByteVector encryption;
};

KeyPair DiversifyWithDes(const ByteVector& master, const ByteVector& data,
                         const ByteVector& reversed) {
    Require(master.size() == 16 && data.size() == 8, VC::ExcIllegalParameter);
    ByteVector swapped = master.substr(8, 8);
    swapped += master.substr(0, 8);
    IASSCU::CDESKey first;
    IASSCU::CDESKey second;
    first.SetKey(master);
    second.SetKey(swapped);
    const auto derive = [&](const ByteVector& block) {
        ByteVector key = first.Encrypt(block, CSymmetricKey::Ecb, CSymmetricKey::NoPadding);
        key += second.Encrypt(block, CSymmetricKey::Ecb, CSymmetricKey::NoPadding);
        return key;
    };
    return {derive(reversed), derive(data)};
}

KeyPair DiversifyWithAes(const ByteVector& master, const ByteVector& data,
                         const ByteVector& reversed) {
    constexpr int kBlock = 16;
    const int size = master.size();
    Require((size == 16 || size == 24 || size == 32) && data.size() >= 8, VC::ExcIllegalParameter);
    IASSCU::CAESKey key;
    key.SetKey(master);
    ByteVector blocks = ByteVector::Zeros(2 * kBlock);
    const auto derive = [&] {
        ByteVector derived = IASSCU::CMac(key, blocks.substr(0, kBlock));
        derived += IASSCU::CMac(key, blocks.substr(kBlock, kBlock));
        return derived.substr(0, size);
    };
    KeyPair keys;
    // Data of more than 8 bytes reach into the next place, and what is written later wins.
    blocks.ReplacetAtByteVector(0, data);
    blocks.ReplacetAtByteVector(8, data);
    blocks.ReplacetAtByteVector(16, reversed);
    blocks.ReplacetAtByteVector(24, reversed);
    keys.encryption = derive();
    blocks.ReplacetAtByteVector(0, reversed);
    blocks.ReplacetAtByteVector(24, data);
    keys.mac = derive();
    return keys;
}

} // namespace

void CSmSymmetricAuth::diverifyKeys(DiversifyMethod method, const ByteVector& master,
                                    const ByteVector& data, ByteVector& macKey,
                                    ByteVector& encKey) {
    Require(method == DiversifyTripleDes || method == DiversifyAes, VC::ExcIllegalParameter);
    ByteVector reversed = data;
    reversed.reverse();
    KeyPair keys = method == DiversifyAes ? DiversifyWithAes(master, data, reversed)
                                          : DiversifyWithDes(master, data, reversed);
    macKey = std::move(keys.mac);
    encKey = std::move(keys.encryption);
}

CSmSymmetricAuth::CSmSymmetricAuth() {
    setSessKeyAlgo(TripleDes, 16);
}

void CSmSymmetricAuth::setSymmetricKey(unsigned char keyRef, const ByteVector& macKey,
                                       const ByteVector& encKey, SymmetricAlgorithm algorithm) {
    Require(algorithm == TripleDes || algorithm == Aes, VC::ExcIllegalParameter);
    std::unique_ptr<CSymmetricKey> encryption;
    std::unique_ptr<CSymmetricKey> mac;
    std::unique_ptr<IASSCU::CMac9797> retailMac;
    if (algorithm == Aes) {
        encryption = std::make_unique<IASSCU::CAESKey>();
        mac = std::make_unique<IASSCU::CAESKey>();
        mac->SetKey(macKey);
    } else {
        encryption = std::make_unique<IASSCU::CDESKey>();
        retailMac = std::make_unique<IASSCU::CMac9797>();
        retailMac->setKey(macKey);
    }
    encryption->SetKey(encKey);

    setSessKeyAlgo(algorithm, 16);
    m_encryptionKey = std::move(encryption);
    m_macKey = std::move(mac);
    m_retailMac = std::move(retailMac);
    m_deviceAlgorithm = algorithm;
    m_keyReference = keyRef;
    m_installedKey.reset();
    m_isActive = false;
}

void CSmSymmetricAuth::setInstalledKey(unsigned char keyRef, const ByteVector& macKey,
                                       const ByteVector& encKey, SymmetricAlgorithm algorithm) {
    const ByteVector both = Joined(encKey, macKey);
    const VC::CardKeyId id =
        VC::MakeCardKeyId(keyRef, both.begin(), static_cast<std::size_t>(both.size()));
    setSymmetricKey(keyRef, macKey, encKey, algorithm);
    m_installedKey = id;
}

// ---- The handshake ----

// What the card's generation and its security environment settle.
struct CSmSymmetricAuth::Terms {
    VC::CDigest::Algorithm digest; // makes the session keys
    ByteVector icv;                // of the handshake's MACs
    unsigned char p1 = 0;          // of MUTUAL AUTHENTICATE
    int challengeSize = kChallengeSize;
};

void CSmSymmetricAuth::establish(CCard& card) {
    setActive(false);
    m_isBlocked = m_isBlocked || (m_installedKey && VC::WasKeyRefused(*m_installedKey));
    if (m_isBlocked) {
        SCU_TRACE(ERROR, VC::kRefusedKeyAdvice);
        card.smoff();
        throw VC::CardFrameworkException(VC::ExcNoAccess);
    }
    Require(m_encryptionKey != nullptr, VC::ExcFail);
    Require(snIfd().size() >= kSerialNumberSize && snIcc().size() >= kSerialNumberSize,
            VC::ExcIllegalParameter);

    CChannelOpening opening(card, *this, CChannelOpening::KeepProtection);
    // A restored channel may have left another kind's.
    setSessKeyAlgo(m_deviceAlgorithm, 16);
    setIasVersion(chosenVersion());
    const Terms terms = SetEnvironment(card, opening.flags());
    try {
        Authenticate(card, terms);
    } catch (const SCU::IsoException& e) {
        if (IsRefusedKey(e.sw12())) {
            m_isBlocked = true;
            card.smoff();
        }
        throw;
    }
    opening.Finish();
}

CSmSymmetricAuth::Terms CSmSymmetricAuth::SetEnvironment(CCard& card, int flags) {
    Terms terms{keyDerivationAlg(), ByteVector::Zeros(m_encryptionKey->BlockLength())};
    switch (chosenVersion()) {
    case Version0:
        SetEnvironment0(card, flags);
        terms.p1 = 0x1C;
        break;
    case Version1:
        SetEnvironment1(card, terms);
        break;
    case Version2:
        SetEnvironment2(card, terms);
        break;
    default:
        break;
    }
    return terms;
}

// These cards are told beforehand what the channel will protect.
void CSmSymmetricAuth::SetEnvironment0(CCard& card, int flags) const {
    const auto use = [flags](int ofCommands, int ofAnswers) {
        return ProtectionUsage((flags & ofCommands) != 0, (flags & ofAnswers) != 0);
    };
    const unsigned char encryption = use(CommandEncryption, ResponseEncryption);
    const unsigned char mac = use(CommandMac, ResponseMac);
    const auto p1 = static_cast<unsigned char>(0x01 | encryption | mac);
    if (encryption != 0)
        SetUse(card, p1, kConfidentiality, encryption);
    if (mac != 0)
        SetUse(card, p1, kChecksum, mac);
    card.manageSecurityEnvironment(
        kSetForBoth, kAuthentication,
        Joined(ByteObject(0x95, 0xC0), ByteObject(0x83, m_keyReference), ByteObject(0x80, 0x1C)));
}

void CSmSymmetricAuth::SetEnvironment1(CCard& card, Terms& terms) const {
    unsigned char algorithm = KeyAlgorithm(card);
    if (algorithm == 0)
        algorithm = terms.digest == VC::CDigest::SHA1 ? kWithSha1 : kWithSha256;
    Require(algorithm == kWithSha1 || algorithm == kWithSha256, VC::ExcFail);
    terms.digest = algorithm == kWithSha1 ? VC::CDigest::SHA1 : VC::CDigest::SHA256;
    card.manageSecurityEnvironment(
        kSetForBoth, kAuthentication,
        Joined(ByteObject(0x80, algorithm), ByteObject(0x83, m_keyReference)));
}

// 0 where the card doesn't tell.
unsigned char CSmSymmetricAuth::KeyAlgorithm(CCard& card) const {
    const auto key = static_cast<unsigned char>(m_keyReference & 0x7F);
    ByteVector request("4D087006BF8A00 02A280");
    request[6] = key;
    try {
        const CBerTlv answer(card.getData(0x3F, 0xFF, request, true));
        if (answer.tag() != 0x70)
            return 0;
        return answer.getSubTlv(0xBF8A00UL + key).getSubTlv(0xA2).getSubTlv(0x80).asByte();
    } catch (const VC::CardFrameworkException&) {
        return 0;
    }
}

void CSmSymmetricAuth::SetEnvironment2(CCard& card, Terms& terms) {
    ByteVector environment = Joined(ByteObject(0x83, m_keyReference), ByteObject(0x95, 0x80));
    if (m_deviceAlgorithm == TripleDes) {
        terms.icv = m_retailMac->des(terms.icv, true);
    } else {
        const bool isLong = card.isUseScheme2_32Bytes() && m_encryptionKey->KeySize() == 32 &&
                            m_macKey->KeySize() == 32;
        setSessionKeySize(isLong ? 32 : 16);
        environment += ByteObject(0x80, isLong ? kWithSha256ForLongKeys : kWithSha256);
        try {
            if (HasLongChallenges(ReadCapabilities(card)))
                terms.challengeSize = kLongChallenge;
        } catch (const SCU::IsoException&) {
            card.smoff();
            throw;
        }
    }
    card.manageSecurityEnvironment(kSet, kAuthentication, environment);
    card.setProprietaryClass(true);
}

void CSmSymmetricAuth::Authenticate(CCard& card, const Terms& terms) {
    setMacLength(terms.challengeSize);
    const ByteVector own = IASSCU::GenerateRandom(terms.challengeSize);
    const ByteVector keyHalf = IASSCU::GenerateRandom(kKeyHalf);
    const ByteVector cards = GetChallenge(card, terms.challengeSize);
    const ByteVector message = Joined(own, Last(snIfd(), kSerialNumberSize), cards,
                                      Last(snIcc(), kSerialNumberSize), keyHalf);
    const ByteVector answer = Exchange(card, terms, message);
    deriveSessionKeys(Xor(keyHalf, CardsKeyHalf(answer, own)), terms.digest);

    const int half = m_encryptionKey->BlockLength() / 2;
    setSsc(Joined(Last(cards, half), Last(own, half)));
}

// The card's message for the terminal's.
ByteVector CSmSymmetricAuth::Exchange(CCard& card, const Terms& terms,
                                      const ByteVector& message) const {
    ByteVector command =
        m_encryptionKey->Encrypt(message, CSymmetricKey::Cbc, CSymmetricKey::NoPadding);
    command += Mac(terms.icv, command);
    const ByteVector answer = Send(card, terms.p1, command);
    Require(answer.size() == command.size(), VC::ExcMessageIntegrityError);
    const ByteVector cryptogram = answer.substr(0, message.size());
    Require(
        IASSCU::IsSameMac(Last(answer, answer.size() - message.size()), Mac(terms.icv, cryptogram)),
        VC::ExcMessageIntegrityError);
    return m_encryptionKey->Decrypt(cryptogram, CSymmetricKey::Cbc, CSymmetricKey::NoPadding);
}

ByteVector CSmSymmetricAuth::Send(CCard& card, unsigned char p1, const ByteVector& command) const
    try {
    return card.mutualAuthenticate(p1, 0, command, static_cast<unsigned char>(command.size()));
} catch (const SCU::IsoException& e) {
    if (m_installedKey)
        VC::RememberRefusal(*m_installedKey, e.sw12());
    throw;
}

ByteVector CSmSymmetricAuth::Mac(const ByteVector& icv, const ByteVector& data) const {
    if (m_retailMac)
        return m_retailMac->mac(icv, data);
    return IASSCU::CMac(*m_macKey, Joined(icv, data));
}

} // namespace IAS
