// How a card unit opens the secure channel: terminal and card prove that they know the same keys,
// and each gives a half of the secret for the channel's own ones.
#include "CoreLib/CardFrameworkException.h"
#include "CryptoTools/crypto_openssl.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCSmartCardComm.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"
#include "SmartCardUtility/SRC/CardUnit/SCUBase.h"
#include "SmartCardUtility/SRC/CardUnit/SecureMessaging.h"
#include "SmartCardUtility/SRC/CardUnit/SecureMessagingSSCFilter.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"

#include <initializer_list>

namespace SCU {

namespace {

constexpr int kNumberLength = 8;
constexpr int kSecretLength = 32;
constexpr int kMacLength = 8;

constexpr char kRefused[] =
    "Secure Messaging ERROR: Authentication aborted: MutualAuthenticate() failed.";
constexpr char kFailedBefore[] = "A Previous Mutual Authentication failed: do not perform this one "
                                 "to avoid possible card block !";
constexpr char kCipherFailed[] = "Authentication aborted: SYS_DES3_cbc() failed.";

VC::ByteVector Joined(std::initializer_list<VC::ByteVectorBase> parts) {
    VC::ByteVector joined;
    for (const VC::ByteVectorBase& part : parts)
        joined += part;
    return joined;
}

VC::ByteVector Mac(const VC::ByteVector& cryptogram, const VC::ByteVector& key) {
    VC::ByteVector noCounter = VC::ByteVector::Zeros(kMacLength);
    return SecureMessaging::retail_MAC(cryptogram, noCounter, key);
}

// What a session keeps of a key: enough to tell another one.
VC::ByteVector ShortId(const VC::CardKeyId& id) {
    return VC::ByteVector(id.data(), kNumberLength);
}

void RememberFailure(SharedContext& context, const VC::CardKeyId& key, std::uint8_t triesLeft) {
    context.SetRefusedKey(ShortId(key));
    context.SetMutualAuthTryLeft(triesLeft);
}

// What the card may count of failures; at least one.
std::uint8_t TriesLeft(unsigned short status) {
    const bool isCounted = (status & 0xFFF0) == 0x63C0 && status != 0x63C0;
    return isCounted ? static_cast<std::uint8_t>(status & 0x0F) : 1;
}

} // namespace

int SCUBase::GetTerminalRandom(int count, VC::ByteVector& random) {
    random.resize(count, 0);
    return SYS_RAND(random.begin(), count);
}

VC::ByteVector SCUBase::Random(int count) {
    VC::ByteVector random;
    VC::Require(GetTerminalRandom(count, random) == 0,
                "Authentication aborted: GetTerminalRandom() failed.");
    return random;
}

VC::ByteVector SCUBase::GetTerminalSerialNumber() {
    return Random(kNumberLength);
}

void SCUBase::GetSecureMessageKeys_(VC::ByteVector&, VC::ByteVector&) {}

bool SCUBase::IsAuthenticate_() {
    return IsStateActive_(State_Authenticated);
}

SCUBase::InstalledKey SCUBase::GetInstalledKey() {
    InstalledKey key;
    GetSecureMessageKeys_(key.encryption, key.mac);
    const VC::ByteVector both = Joined({key.encryption, key.mac});
    key.id =
        VC::MakeCardKeyId(GetKeyReference_(), both.begin(), static_cast<std::size_t>(both.size()));
    return key;
}

bool SCUBase::HasFailedToAuthenticate() {
    const SharedContext& context = GetContext();
    if (context.GetMutualAuthTryLeft() == 0 ||
        context.GetRefusedKey() != ShortId(GetInstalledKey().id))
        return false;
    SCU_TRACE(DEBUG, kFailedBefore);
    SCU_TRACE(ERROR, VC::kRefusedKeyAdvice);
    return true;
}

void SCUBase::Authenticate_(bool trace) {
    // With another program's command in between the card would refuse, and count that.
    const PCSCTransaction transaction(GetPCSCSmartCardComm());
    transaction.Require();
    const PerfCounter time(trace);
    if (trace)
        SCU_TRACE(DEBUG, "\t\t\tAuthentication [begin[ ");
    GetContext().ChangeState(~State_Authenticated, 0);
    const SecurityLevelSwitch plain(GetSecureMessagingSSCFilter(), 0);
    try {
        ShakeHands();
    } catch (const PCSCResetException&) {
        if (ResetCardConnection_(false, false) != 0)
            throw;
        ShakeHands();
    }
    SetState_(State_Authenticated);
    if (trace)
        SCU_TRACE(DEBUG, "\t\t\tAuthentication ]end] (" << time << " ms)");
}

void SCUBase::ShakeHands() {
    // After a reset the card has forgotten the first steps. It must not get the next one.
    const FlagHold noRepairs(m_bResetOnGoing);
    const InstalledKey key = GetInstalledKey();
    if (VC::WasKeyRefused(key.id)) {
        RememberFailure(GetContext(), key.id, 1);
        throw VC::CardFrameworkException(VC::kRefusedKeyAdvice); // which logs it
    }
    const VC::ByteVector challenge = Random(kNumberLength);
    const VC::ByteVector terminal = GetTerminalSerialNumber();
    const VC::ByteVector secret = Random(kSecretLength);
    const VC::ByteVector card = GetChipSerialNumber_();

    SetAuthenticationTemplate_();
    ResponseApdu response;
    GetChallenge_(kNumberLength, response);
    VC::Require(response.IsSuccess() && response.GetDataLength() == kNumberLength,
                "Authentication aborted: GetChallenge() failed.");
    const VC::ByteVector text =
        AuthenticateMutually(Joined({challenge, terminal, response.GetData(), card, secret}), key);

    // Who the card has spoken to, behind its own challenge and number.
    const VC::ByteVector echo = text.substr(2 * kNumberLength, 2 * kNumberLength);
    VC::Require(echo == Joined({challenge, terminal}), kRefused);
    constexpr int kHalf = kNumberLength / 2;
    GetSecureMessagingSSCFilter().SetInitializeMode(
        secret, text.substr(4 * kNumberLength, kSecretLength),
        text.substr(kHalf, kHalf) += echo.substr(kHalf, kHalf));
}

// Gives what the card answers.
VC::ByteVector SCUBase::AuthenticateMutually(const VC::ByteVector& text, const InstalledKey& key) {
    const VC::ByteVector cryptogram = SecureMessaging::Encrypt(text, key.encryption, kCipherFailed);
    ResponseApdu response;
    MutualAuthenticate_(Joined({cryptogram, Mac(cryptogram, key.mac)}), response);
    SharedContext& context = GetContext();
    if (!response.IsSuccess()) {
        VC::RememberRefusal(key.id, response.GetSw());
        RememberFailure(context, key.id, TriesLeft(response.GetSw()));
        throw VC::CardFrameworkException(kRefused);
    }
    context.ResetMutualAuthTryLeft();

    const VC::ByteVector answer = response.GetData().substr(0, text.size());
    VC::Require(response.GetDataLength() == text.size() + kMacLength &&
                    response.GetData() == Joined({answer, Mac(answer, key.mac)}),
                kRefused);
    return SecureMessaging::Decrypt(answer, key.encryption, kCipherFailed);
}

bool SCUBase::TestAuthentication(bool trace) {
    if (trace)
        SCU_TRACE(DEBUG, "---> TestAuthentication: Testing Authentication state: BEGIN\n");
    const SecurityLevelSwitch withMac(GetSecureMessagingSSCFilter(), 1);
    const bool isValid = TestAuthentication_(trace);
    if (trace)
        SCU_TRACE(DEBUG, "<--- TestAuthentication: Testing Authentication state: END\n");
    return isValid;
}

} // namespace SCU
