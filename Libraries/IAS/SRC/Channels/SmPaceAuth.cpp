/*
 * Runs PACE in three stages: SetUp tells the card which protocol and password will be used,
 * AgreeOnKeys turns the password into session keys, and Install puts them into the channel. The
 * description of the card's abilities is kept in m_paceInfo between runs and read again when the
 * card's refusal suggests that it no longer fits. Within AgreeOnKeys the decrypted nonce changes
 * the curve, a second key exchange on that curve gives the secret, and tokens confirm that both
 * sides have the same keys. The channel's keys are replaced only after the tokens match.
 */
#include "IAS/SRC/Channels/SmPaceAuth.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/numeric_cast.h"
#include "CryptLib/EcCrypto.h"
#include "IAS/SRC/Channels/ChannelOpening.h"
#include "IAS/SRC/Channels/HandshakeParts.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Scu/CMac.h"
#include "IAS/SRC/Scu/CurveCheck.h"
#include "IAS/SRC/Scu/Pace.h"
#include "IAS/SRC/Scu/Random.h"

#include <memory>

namespace IAS {

namespace {

using SCU::CPace;
using VC::ByteVector;
using VC::CEcCrypto;
using VC::Require;

// What terminal and card send each other. The card's answer has the next tag.
enum Object : unsigned long {
    kNonce = 0x80,
    kMapping = 0x81,
    kPublicKey = 0x83,
    kToken = 0x85,
};

// Decides whether SetUp reads the card's abilities again. The mask accepts 6Dxx and also 6Fxx,
// since 6F has the bits of 6D; 6999 lacks one of them and is tested by itself.
bool MayHaveOtherProtocols(const SCU::IsoException& e) {
    return (e.sw12() & 0x6D00) == 0x6D00 || e.sw12() == 0x6999;
}

// Without protection a failed selection is followed by a reset and a second try, whose failure
// goes to the caller.
void SelectCardAccess(CCard& card, bool isProtected) {
    const auto select = [&] { card.select(0x00, 0x0C, ByteVector("011C")); };
    try {
        return select();
    } catch (...) {
        // A reset would end the channel, and what follows go out in the open.
        if (isProtected)
            throw;
    }
    card.reset();
    select();
}

constexpr unsigned long kDynamicData = 0x7C;

// One step of the protocol, and the card's answer.
ByteVector Authenticate(CCard& card, const CBerTlv& object) {
    // Marks the command as part of a chain. The token is the last step, so on logical channel 0
    // the class is 10 for the steps before it and 00 for the token.
    constexpr int kMoreSteps = 0x10;
    const bool isLast = !object.isNull() && object.tag() == kToken;
    // A null object leaves 7C empty, which is how ReceiveNonce asks for the nonce.
    CBerTlv data(kDynamicData, 0);
    if (!object.isNull())
        data << object;
    const auto cla = static_cast<unsigned char>(card.logicalChannel() | (isLast ? 0 : kMoreSteps));
    const CCardCommand command(cla, 0x86, 0, 0, data.octet());
    return card.sendReceive(command).data;
}

ByteVector ObjectIn(const ByteVector& answer, unsigned long tag) {
    return CBerTlv::getSubTlv(kDynamicData, answer).getSubTlv(tag).data();
}

std::unique_ptr<IASSCU::CSymmetricKey> makeSymKey(CPace::SymCipher cipher) {
    if (cipher == CPace::TripleDes)
        return std::make_unique<IASSCU::CDESKey>();
    // Relies on the AES ciphers being neighbours in the enumeration. The key length isn't chosen
    // here; it comes with the bytes given to SetKey.
    Require(cipher >= CPace::Aes128 && cipher <= CPace::Aes256, VC::ExcIllegalParameter);
    return std::make_unique<IASSCU::CAESKey>();
}

ByteVector ReceiveNonce(CCard& card, CPace::SymCipher cipher, const ByteVector& password) {
    // Keeps this key apart from the session keys, which are derived with 1 and 2. A wrong password
    // goes unnoticed here: without padding to check, decryption just yields another nonce, and the
    // mismatch shows at the tokens.
    constexpr int kUse = 3;
    const ByteVector cryptogram = ObjectIn(Authenticate(card, CBerTlv()), kNonce);
    const auto key = makeSymKey(cipher);
    key->SetKey(CPace::kdf(cipher, password, kUse));
    return key->Decrypt(cryptogram, IASSCU::CSymmetricKey::Cbc, IASSCU::CSymmetricKey::NoPadding);
}

void SelectCurve(const PACEInfo& info, CEcCrypto& curve) {
    // The name is preferred; the explicit numbers serve curves without one, among them those that
    // SelectSameCurve copies.
    if (!info.curveOid.empty())
        curve.SetParameters(info.curveOid);
    else
        curve.SetParameters(CEcCrypto::Prime, info.p, info.a, info.b, info.gx, info.gy, info.order,
                            info.cofactor);
    // Nothing protects what the card says of its own curves.
    Require(info.paramSource == Standardized || IASSCU::IsStrongCurve(curve));
}

// Copies by numbers, as a curve that has been mapped no longer matches its name, and the card's
// key must be set on the very same one.
void SelectSameCurve(const CEcCrypto& other, CEcCrypto& curve) {
    PACEInfo numbers;
    unsigned long cofactor = 0;
    other.GetParameters(numbers.p, numbers.a, numbers.b, numbers.gx, numbers.gy, numbers.order,
                        cofactor);
    numbers.cofactor = cofactor;
    SelectCurve(numbers, curve);
}

// Whole points with their leading format byte, since the tokens are computed over them in this
// form.
struct PublicKeys {
    ByteVector terminal;
    ByteVector card;
};

// Makes a key on the terminal's curve, and gets the card's for it.
PublicKeys ExchangeKeys(CCard& card, unsigned long tag, CEcCrypto& terminalKey,
                        CEcCrypto& cardKey) {
    terminalKey.GenerateKey();
    CEcCrypto::Point point;
    terminalKey.GetPublicKey(point.first, point.second);
    const int size = point.first.size();
    PublicKeys keys{PointBytes(point.first, point.second), ByteVector()};
    // The answer's tag is one higher: 81 is answered with 82, and 83 with 84.
    keys.card = ObjectIn(Authenticate(card, CBerTlv(tag, keys.terminal)), tag + 1);
    // Equal length also ensures that there is a first byte, and that both coordinates are
    // complete. With 32-byte coordinates a point has 65 bytes, x starts at 1 and y at 33.
    Require(keys.card.size() == keys.terminal.size() && keys.card[0] == kUncompressed);
    // Who sends the terminal's own key back could do the same with its token.
    Require(keys.card != keys.terminal);
    SelectSameCurve(terminalKey, cardKey);
    cardKey.SetPublicKey(keys.card.substr(1, size), keys.card.substr(1 + size, size));
    return keys;
}

// Changes the curve in place. The secret of this first exchange goes into the mapping together
// with the nonce, so sides with different passwords end up on different curves.
void MapGenerically(CCard& card, const ByteVector& nonce, CEcCrypto& curve) {
    CEcCrypto cardKey;
    ExchangeKeys(card, kMapping, curve, cardKey);
    CPace::doEcdhGenericMapping(curve, nonce, curve.ComputeKey(cardKey));
}

void MapIntegrated(CCard& card, CPace::SymCipher cipher, const ByteVector& nonce,
                   CEcCrypto& curve) {
    const ByteVector terminalNonce = IASSCU::GenerateRandom(CPace::keySize(cipher));
    // The card's answer carries nothing that is needed; a refusal arrives as an exception. The
    // curve then follows from the two nonces, without a first key exchange.
    Authenticate(card, CBerTlv(kMapping, terminalNonce));
    CPace::doEcdhIntegratedMapping(curve, cipher, nonce, terminalNonce);
}

// Whose MAC proves the knowledge of the keys to the owner of the public key.
ByteVector TokenInput(const std::string& protocol, const ByteVector& publicKey) {
    constexpr unsigned long kPublicKeyObject = 0x7F49;
    constexpr unsigned long kPoint = 0x86;
    CBerTlv object(kPublicKeyObject, 0);
    object << VC::CObjectIdentifier(protocol).Octet() << CBerTlv(kPoint, publicKey);
    return object.octet();
}

} // namespace

// Passed from AgreeOnKeys to Install; the cipher goes along because it decides the algorithm and
// the counter's length.
struct CSmPaceAuth::Keys {
    CPace::SymCipher cipher;
    ByteVector encryption;
    ByteVector mac;
};

CSmPaceAuth::CSmPaceAuth() {
    // Just a starting state: Install sets the algorithm again for the cipher that was agreed on.
    setSessKeyAlgo(TripleDes, 16);
    setIasVersion(Version3);
}

void CSmPaceAuth::setPacePassword(PasswordType type, const ByteVector& password) {
    // Relies on Mrz, Can and Pin being consecutive; NoPassword lies below the range.
    Require(type >= Mrz && type <= Pin && !password.empty(), VC::ExcIllegalParameter);
    m_password.put(password);
    m_passwordType = type;
    // Comes after the check and the storing, so a password that is turned down doesn't lift the
    // block on a refused PIN.
    m_isPinRefused = false;
}

void CSmPaceAuth::getPacePassword(PasswordType& type, ByteVector& password) const {
    password = m_password.empty() ? ByteVector() : m_password.get();
    type = m_passwordType;
}

// ---- What the card can do ----

bool CSmPaceAuth::Protects(const CCard& card) const {
    // Being active isn't enough: protection can be off, or another channel can be the card's
    // handler.
    return m_isActive && card.sm() && card.secureMessageHandler() == this;
}

void CSmPaceAuth::getPaceInfo(CCard& card) {
    ReadPaceInfo(card, Protects(card));
}

void CSmPaceAuth::ReadPaceInfo(CCard& card, bool isProtected) {
    const int flags = this->flags();
    const bool isProprietary = card.proprietaryClass();
    CSecureMessaging* const handler = card.secureMessageHandler();
    setFlags(flags | kProtection);
    card.setProprietaryClass(false);
    if (!isProtected)
        card.smoff();
    try {
        SelectCardAccess(card, isProtected);
        // Assigned after both reading and choosing have succeeded, so a failure keeps the earlier
        // description.
        m_paceInfo = ChoosePaceInfo(ReadCardAccess(card));
    } catch (...) {
        setFlags(flags);
        card.setProprietaryClass(isProprietary);
        card.setSecureMessageHandler(handler);
        // Repeated after the handler is put back, so that a failure leaves protection off too.
        if (!isProtected)
            card.smoff();
        throw;
    }
}

void CSmPaceAuth::AnnouncePassword(CCard& card, PasswordType type) const {
    ByteVector data = CBerTlv(0x80, VC::CObjectIdentifier(m_paceInfo->protocol).Data());
    data += ByteObject(0x83, numeric_cast<unsigned char>(static_cast<int>(type)));
    // -1 stands for no parameter number, and the object is then left out.
    if (m_paceInfo->parameterId != -1)
        data += ByteObject(0x84, numeric_cast<unsigned char>(m_paceInfo->parameterId));
    card.manageSecurityEnvironment(0xC1, kAuthentication, data);
}

void CSmPaceAuth::setupPace(CCard& card, PasswordType type) {
    SetUp(card, type, Protects(card));
}

void CSmPaceAuth::SetUp(CCard& card, PasswordType type, bool isProtected) {
    // A description kept from an earlier run saves reading it, but may not fit the card that is
    // there now. Hence the second attempt below, which is made once; its refusal goes to the
    // caller.
    if (!m_paceInfo)
        ReadPaceInfo(card, isProtected);
    try {
        return AnnouncePassword(card, type);
    } catch (const SCU::IsoException& e) {
        if (!MayHaveOtherProtocols(e))
            throw;
    }
    ReadPaceInfo(card, isProtected);
    AnnouncePassword(card, type);
}

void CSmPaceAuth::getPaceSupport(CCard& card, int& support) {
    constexpr int kCan = 2;
    constexpr int kPin = 4;
    constexpr int kSuspendedPin = 8;
    support = 0;
    int found = 0;
    // The CAN has to come before the PIN, because a PIN with one try left counts only if the CAN
    // was accepted. An accepted type sets bit type - 1: Mrz gives 1, Can 2 and Pin 4.
    for (const PasswordType type : {Mrz, Can, Pin}) {
        try {
            setupPace(card, type);
            found |= 1 << (type - 1);
        } catch (const SCU::IsoException& e) {
            // A refusal can still tell of a usable PIN: three tries left give 4, one gives 8, none
            // gives nothing. For the other types tries are ignored.
            const int tries = type == Pin ? StatusWord::TriesLeft(e.sw12()).value_or(0) : 0;
            if (tries == 1 && (found & kCan) != 0)
                found |= kSuspendedPin;
            else if (tries > 1)
                found |= kPin;
        }
    }
    support = found;
}

// ---- The channel ----

void CSmPaceAuth::establish(CCard& card, bool fresh) {
    Require(m_passwordType != NoPassword, VC::ExcFunctionNotAllowed);
    // Done before the test for a refused PIN, so a fresh run ends the old channel even when that
    // test then stops it. No command for the new run has gone out by then.
    if (fresh) {
        m_isActive = false;
        card.smoff();
    }
    Require(!m_isPinRefused, VC::ExcNoAccess);
    CChannelOpening opening(
        card, *this, fresh ? CChannelOpening::EndProtection : CChannelOpening::KeepProtection);
    try {
        // Any protection counts here, also that of another channel; after a fresh start it is off.
        SetUp(card, m_passwordType, card.sm());
    } catch (const SCU::IsoException& e) {
        // The tries that are left are a warning: there were wrong passwords before.
        if (!StatusWord::TriesLeft(e.sw12()) || !m_paceInfo)
            throw;
    }
    // AgreeOnKeys returns only with matching tokens, so until then the run can use the keys that
    // the channel has.
    Install(AgreeOnKeys(card));
    opening.Finish();
}

CSmPaceAuth::Keys CSmPaceAuth::AgreeOnKeys(CCard& card) {
    CPace::Mapping mapping{};
    CPace::AsymCipher asymCipher{};
    CPace::SymCipher cipher{};
    Require(CPace::getPaceParam(m_paceInfo->protocol, mapping, asymCipher, cipher));

    const ByteVector nonce = ReceiveNonce(card, cipher, m_password.get());
    CEcCrypto key;
    SelectCurve(*m_paceInfo, key);
    // Either way key comes back on the mapped curve, and the exchange below makes a new key pair
    // on it.
    if (mapping == CPace::GenericMapping)
        MapGenerically(card, nonce, key);
    else
        MapIntegrated(card, cipher, nonce, key);

    CEcCrypto cardKey;
    const PublicKeys publicKeys = ExchangeKeys(card, kPublicKey, key, cardKey);
    // The length of a whole point, 65 bytes for 32-byte coordinates, leaves room for the full
    // secret.
    const ByteVector secret = key.ComputeKey(cardKey, publicKeys.card.size());
    Keys keys{cipher, CPace::kdf(cipher, secret, 1), CPace::kdf(cipher, secret, 2)};

    CPace pace;
    pace.setMacKey(cipher, keys.mac);
    // Each side computes its token over the other's public key. The terminal therefore sends the
    // one over the card's key and expects the one over its own; as ExchangeKeys refuses equal
    // keys, the two inputs differ.
    const auto token = [&](const ByteVector& publicKey) {
        return pace.mac(TokenInput(m_paceInfo->protocol, publicKey));
    };
    Require(
        IASSCU::IsSameMac(ExchangeTokens(card, token(publicKeys.card)), token(publicKeys.terminal)),
        VC::ExcMessageIntegrityError);
    return keys;
}

// This is where a wrong PIN costs a try.
ByteVector CSmPaceAuth::ExchangeTokens(CCard& card, const ByteVector& token) {
    try {
        return ObjectIn(Authenticate(card, CBerTlv(kToken, token)), kToken + 1);
    } catch (const SCU::IsoException&) {
        // Set for a refusal by the card, not for other failures, and just for the PIN: an MRZ or
        // CAN may be sent again.
        m_isPinRefused = m_passwordType == Pin;
        throw;
    }
}

// The channel isn't active meanwhile: with half of the keys it must not go on after a failure.
void CSmPaceAuth::Install(const Keys& keys) {
    constexpr int kMacLength = 8;
    const bool isTripleDes = keys.cipher == CPace::TripleDes;
    m_isActive = false;
    setSessKeyAlgo(isTripleDes ? TripleDes : Aes, keys.encryption.size());
    setIasVersion(Version3);
    setMacLength(kMacLength);
    setSessionKeys(keys.encryption, keys.mac);
    // The counter starts at zero and is as long as the cipher's block: 8 bytes for Triple DES, 16
    // for AES.
    setSsc(ByteVector::Zeros(isTripleDes ? 8 : 16));
}

} // namespace IAS
