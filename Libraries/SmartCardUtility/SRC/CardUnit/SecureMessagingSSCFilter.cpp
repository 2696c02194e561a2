#include "SmartCardUtility/SRC/CardUnit/SecureMessagingSSCFilter.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/Digest.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"
#include "SmartCardUtility/SRC/CardUnit/SCUBase.h"
#include "SmartCardUtility/SRC/CardUnit/SecureMessaging.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"

#include <winscard.h>

#include <utility>

namespace SCU {

namespace {

using Proof = SharedContext::Proof;

constexpr const char* kForged = VC::ExcMessageIntegrityError;

constexpr unsigned short kSecurityNotSatisfied = 0x6982;

constexpr unsigned short kPlainData = 0x81;
constexpr unsigned short kCryptogram = 0x87;
constexpr unsigned short kExpectedLength = 0x97;
constexpr unsigned short kMac = 0x8E;
constexpr unsigned short kStatus = 0x99;

enum class Kind {
    Session, // never protected
    Secret,  // brings a PIN
    NewKey,  // always protected
    KeyData, // always encrypted
    Ordinary,
};

Kind KindOf(const CommandApdu& command) {
    switch (command.GetIns()) {
    case 0x82: // EXTERNAL and MUTUAL AUTHENTICATE
    case 0x84: // GET CHALLENGE
    case Ins::GetResponse:
    case Ins::Select:
        return Kind::Session;
    case Ins::Verify:
    case 0x24: // CHANGE REFERENCE DATA
    case 0x2C: // RESET RETRY COUNTER
        return Kind::Secret;
    case 0x46: // GENERATE ASYMMETRIC KEY PAIR
        return Kind::NewKey;
    case 0xDA: // PUT DATA
    case 0xDB:
        return Kind::KeyData;
    default:
        return Kind::Ordinary;
    }
}

// With some commands the card takes the Le for no part of what is protected.
bool HasUnprotectedLe(const CommandApdu& command) {
    return command.GetIns() == Ins::PerformSecurityOperation ||
           command.GetIns() == Ins::EraseBinary ||
           (command.GetIns() == Ins::Verify && command.GetIsoCase() <= 2);
}

// Whether the card may be another one afterwards. The steps of an operation with a key don't count:
// nothing may come between them, and the last one has a protected answer.
bool IsChange(const CommandApdu& command) {
    switch (command.GetIns()) {
    case Ins::Verify:
        return command.GetLc() > 0;
    case 0x22: // MANAGE SECURITY ENVIRONMENT
    case Ins::PerformSecurityOperation:
    case Ins::ReadBinary:
    case Ins::GetData:
    case Ins::GetDataObjects:
        return false;
    default:
        return true;
    }
}

// Its answer may come without a MAC when the command came in parts. Whoever can encipher for the
// key could send the same text anyway.
bool IsDecipherment(const CommandApdu& command) {
    return command.GetIns() == Ins::PerformSecurityOperation &&
           command.GetP1() == Iso7816_8::PlainValue;
}

bool HasPin(const CommandApdu& command) {
    return KindOf(command) == Kind::Secret && command.GetLc() > 0;
}

VC::ByteVector Header(const CommandApdu& command) {
    return command.GetBytes().substr(0, 4);
}

// The session may end for all processes at any time. It has zeros for keys then, which everybody
// knows.
VC::ByteVector Usable(const VC::ByteVector& key) {
    VC::Require(!key.empty() && key.Max() != 0, "There is no secure channel.");
    return key;
}

class Depth {
public:
    explicit Depth(int& depth) : m_depth(depth) { ++m_depth; }
    ~Depth() { --m_depth; }
    Depth(const Depth&) = delete;
    Depth& operator=(const Depth&) = delete;

private:
    int& m_depth;
};

} // namespace

SecureMessagingSSCFilter::SecureMessagingSSCFilter(SCUBase& scu,
                                                   std::unique_ptr<SmartCardComm> next)
    : SmartCardCommFilter(std::move(next)), m_rSCUBase(scu) {}

VC::ByteVector SecureMessagingSSCFilter::GetSSC() const {
    return m_rSCUBase.GetContext().GetSSC();
}

void SecureMessagingSSCFilter::SetSSC(const VC::ByteVector& ssc) {
    m_rSCUBase.GetContext().SetSSC(ssc);
}

VC::ByteVector SecureMessagingSSCFilter::GetSessionKeyMac() const {
    return m_rSCUBase.GetContext().GetSessionKeyMac();
}

VC::ByteVector SecureMessagingSSCFilter::GetSessionKeyEnc() const {
    return m_rSCUBase.GetContext().GetSessionKeyEnc();
}

void SecureMessagingSSCFilter::SetInitializeMode(const VC::ByteVector& seedA,
                                                 const VC::ByteVector& seedB,
                                                 const VC::ByteVector& ssc) {
    constexpr int kKeyLength = 16;
    const VC::ByteVector secret = SecureMessaging::f_Xor(seedA, seedB);
    const auto key = [&](unsigned long number) {
        VC::ByteVector numbered = secret;
        numbered.Append(number);
        const VC::ByteVector digest = VC::CDigest(VC::CDigest::SHA1, numbered);
        return digest.substr(0, kKeyLength);
    };
    SharedContext& context = m_rSCUBase.GetContext();
    context.SetSSC(ssc);
    context.SetSessionKeyEnc(key(1));
    context.SetSessionKeyMac(key(2));
    context.SetProof(Proof::Complete);
}

bool SecureMessagingSSCFilter::CheckAuthenticated() {
    if (m_rSCUBase.IsAuthenticate_())
        return true;
    if (m_rSCUBase.HasFailedToAuthenticate())
        return false;
    m_rSCUBase.Authenticate_(IsLogActivated());
    return true;
}

bool SecureMessagingSSCFilter::CheckAuthenticated(const CommandApdu& command) {
    if (!CheckAuthenticated())
        return false;
    const bool isInDoubt = m_rSCUBase.GetContext().GetProof() == Proof::Pending || HasPin(command);
    if (!isInDoubt || !IsChange(command) || HasLastCommand())
        return true;
    EndChannel();
    return CheckAuthenticated();
}

void SecureMessagingSSCFilter::EndChannel() {
    m_rSCUBase.GetContext().ChangeState(~State_Authenticated, 0);
}

VC::ByteVector SecureMessagingSSCFilter::NextMac(const VC::ByteVectorBase& data) {
    SharedContext& context = m_rSCUBase.GetContext();
    VC::ByteVector ssc = context.GetSSC();
    const VC::ByteVector mac =
        SecureMessaging::retail_MAC(data, ssc, Usable(context.GetSessionKeyMac()));
    context.SetSSC(ssc);
    return mac;
}

// The data object has the command's data and may be empty. With `hasLe` the Le becomes an object,
// too, which the MAC covers with another value when the card wants that.
void SecureMessagingSSCFilter::AddMac(CommandApdu& command, const VC::ByteVector& dataObject,
                                      bool hasLe, int leDifference) {
    const auto lengthObject = [&](int le) {
        const auto byte = static_cast<unsigned char>(le);
        return BerTLV(kExpectedLength, VC::ByteVector(byte, 1)).ToByteVector();
    };
    const int le = command.GetLe();
    VC::ByteVector body = dataObject;
    VC::ByteVector covered = Header(command);
    if (hasLe || !dataObject.empty())
        covered = SecureMessaging::Pad(covered) += dataObject;
    if (hasLe) {
        body += lengthObject(le);
        covered += lengthObject(le + leDifference);
        command.SetLe(CommandApdu::kNoLe);
    }
    body += BerTLV(kMac, NextMac(covered)).ToByteVector();
    command.SetData(body);
    // The process may end, or the answer get lost, before there is one.
    SharedContext& context = m_rSCUBase.GetContext();
    if (context.GetProof() == Proof::Complete)
        context.SetProof(Proof::Pending);
}

void SecureMessagingSSCFilter::ComputeMACApdu(CommandApdu& command) {
    command.SetCla(command.GetCla() | kSecureMessaging);
    const bool isLeApart = HasUnprotectedLe(command);
    const int isoCase = command.GetIsoCase();
    VC::ByteVector dataObject;
    if (isLeApart || isoCase >= 3)
        dataObject = BerTLV(kPlainData, command.GetData()).ToByteVector();
    AddMac(command, dataObject, !isLeApart && isoCase % 2 == 0, 0);
}

void SecureMessagingSSCFilter::ComputeEncryptedMacApdu(CommandApdu& command) {
    constexpr int kLeDifference = 12;
    const int isoCase = command.GetIsoCase();
    if (isoCase <= 2)
        return ComputeMACApdu(command);
    command.SetCla(command.GetCla() | kSecureMessaging);
    ComputeEncryptedDataField(command);
    AddMac(command, command.GetData(), isoCase == 4, kLeDifference);
}

void SecureMessagingSSCFilter::ComputeEncryptedDataField(CommandApdu& command) {
    if (command.GetIsoCase() <= 2)
        return;
    constexpr unsigned char kPadded = 1;
    VC::ByteVector value(kPadded, 1);
    value += SecureMessaging::Encrypt(SecureMessaging::Pad(command.GetData()),
                                      Usable(GetSessionKeyEnc()),
                                      "ComputeEncryptedDataField aborted: SYS_DES3_cbc failed.");
    command.SetData(BerTLV(kCryptogram, value).ToByteVector());
}

VC::ByteVector SecureMessagingSSCFilter::ReadAnswer(const CommandApdu& command,
                                                    const ResponseApdu& answer) try {
    const VC::ByteVector objects = answer.GetData();
    VC::ByteVector data;
    bool isProtected = false;
    for (int pos = 0; pos < objects.size();) {
        VC::Require(!isProtected, kForged); // no MAC covers what comes behind it
        const int start = pos;
        const BerTLV object(objects, pos);
        const VC::ByteVector& value = object.ValueAsByteVector();
        if (object.getTag() == Tag(kPlainData))
            data = value;
        if (object.getTag() == Tag(kStatus))
            VC::Require(value == ResponseApdu({}, answer.GetSw()).GetBytes(), kForged);
        if (object.getTag() == Tag(kMac)) {
            VC::Require(value == NextMac(VC::ByteVectorBase(objects.begin(), start)), kForged);
            isProtected = true;
        }
    }
    SharedContext& context = m_rSCUBase.GetContext();
    if (!isProtected)
        CheckUnprotected(command, answer);
    else if (data.empty())
        context.SetProof(Proof::Always);
    else if (context.GetProof() == Proof::Pending)
        context.SetProof(Proof::Complete);
    return data;
} catch (const SCardCommException&) {
    EndChannel();
    throw;
} catch (const VC::CardFrameworkException&) {
    EndChannel();
    throw VC::CardFrameworkException(kForged);
}

void SecureMessagingSSCFilter::CheckUnprotected(const CommandApdu& command,
                                                const ResponseApdu& answer) {
    if (answer.GetDataLength() > 0)
        return VC::Require(IsDecipherment(command), kForged);
    if (!answer.IsSuccess())
        return;
    VC::Require(m_rSCUBase.GetContext().GetProof() != Proof::Always, kForged);
    VC::Require(!IsChange(command) || HasLastCommand(), kForged);
}

// Asks the card something that changes nothing. Both sides count commands and protected answers,
// and the card refuses a command whose number isn't its next one. A protected answer that somebody
// has kept back would make up for a command that he keeps back later: so the last command must be
// the only one without a proof.
bool SecureMessagingSSCFilter::HasLastCommand() {
    CommandApdu question(static_cast<unsigned char>(m_rSCUBase.GetLogicalChannel()),
                         Ins::GetDataObjects, 0x00, 0xFF, VC::ByteVector(kQuestion));
    ComputeMACApdu(question);
    if (IsExtendedLength())
        question.SetExtendedLength(true);
    ResponseApdu answer;
    try {
        GetSmartCardComm().SendCommandAPDU(question, answer);
    } catch (const PCSCResetException&) {
        return false; // it has forgotten the channel
    }
    ReadAnswer(question, answer);
    return answer.GetDataLength() > 0;
}

SecureMessagingSSCFilter::Protection
SecureMessagingSSCFilter::ProtectionFor(const CommandApdu& command) const {
    const bool isMarked = (command.GetCla() & kSecureMessaging) != 0;
    const bool isWanted = isMarked || m_securityLevel == 1 || m_securityLevel == 2;
    switch (KindOf(command)) {
    case Kind::Session:
        return Protection::None;
    case Kind::Secret: // without data the MAC is all there is
        return isWanted ? Protection::Encryption : Protection::None;
    case Kind::NewKey:
        return Protection::Mac;
    case Kind::KeyData:
        return Protection::Encryption;
    case Kind::Ordinary:
        break;
    }
    if (!isWanted)
        return Protection::None;
    return m_securityLevel == 2 && !isMarked ? Protection::Encryption : Protection::Mac;
}

void SecureMessagingSSCFilter::SendCommandAPDUFilterMode(CommandApdu& command,
                                                         ResponseApdu& response) {
    const Depth depth(m_nDepth);
    if (!HasPin(command))
        return SendAsNeeded(command, response);
    const PCSCTransaction transaction(GetSmartCardComm());
    transaction.Require();
    m_rSCUBase.LeaveOtherApplet();
    SendAsNeeded(command, response);
}

void SecureMessagingSSCFilter::SendAsNeeded(CommandApdu& command, ResponseApdu& response) {
    const Protection protection = ProtectionFor(command);
    if (protection == Protection::None)
        SendPlain(command, response);
    else
        SendProtected(protection, command, response);
}

void SecureMessagingSSCFilter::SendPlain(CommandApdu command, ResponseApdu& response) {
    if (IsExtendedLength() && KindOf(command) == Kind::Ordinary && command.GetIsoCase() != 1)
        command.SetExtendedLength(true);
    GetSmartCardComm().SendCommandAPDU(command, response);
    // Whoever knows the path tells it. Cards that only warn have selected the file, too.
    if (command.GetIns() == Ins::Select)
        m_rSCUBase.SetSharedPath_({});
}

void SecureMessagingSSCFilter::SendProtected(Protection protection, CommandApdu& command,
                                             ResponseApdu& response) {
    // The next command of another process must not come between, as it has the next counter.
    const PCSCTransaction transaction(GetSmartCardComm());
    transaction.Require();
    response = ResponseApdu();
    if (!CheckAuthenticated(command))
        return;
    CommandApdu wrapped = command;
    if (protection == Protection::Mac)
        ComputeMACApdu(wrapped);
    else
        ComputeEncryptedMacApdu(wrapped);
    if (IsExtendedLength())
        wrapped.SetExtendedLength(true);

    ResponseApdu answer;
    try {
        GetSmartCardComm().SendCommandAPDU(wrapped, answer);
    } catch (const SCardCommException& failure) {
        // A security operation needs what earlier commands have set in the card.
        if (failure.GetReturnCode() != SCARD_W_RESET_CARD || m_nDepth > 1 ||
            command.GetIns() == Ins::PerformSecurityOperation)
            throw;
        SCU_TRACE(DEBUG, "Re-try command after recovery from a card-reset condition.");
        return SendCommandAPDUFilterMode(command, response);
    }
    // With a PIN the channel was there a moment ago, and the card may have compared or changed it.
    if (answer.GetSw() == kSecurityNotSatisfied && answer.GetDataLength() == 0 && m_nDepth <= 1 &&
        !HasPin(command)) {
        SCU_TRACE(DEBUG, "Recover from broken secure messaging and re-try command.");
        EndChannel();
        return SendCommandAPDUFilterMode(command, response);
    }
    response = ResponseApdu(ReadAnswer(command, answer), answer.GetSw());
}

} // namespace SCU
