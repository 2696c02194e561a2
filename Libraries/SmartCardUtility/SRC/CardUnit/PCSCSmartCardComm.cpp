#include "SmartCardUtility/SRC/CardUnit/PCSCSmartCardComm.h"

#include "SmartCardUtility/SRC/CardUnit/Iso7816.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Values/CardServiceException.h"

#include <winscard.h>

#include <utility>

namespace SCU {

namespace {

constexpr int kMaxResponseLength = 300;
constexpr int kStatusLength = 2;

bool IsConnectionLoss(long code) {
    return code == SCARD_W_RESET_CARD || code == SCARD_W_UNPOWERED_CARD ||
           code == SCARD_E_SERVICE_STOPPED || code == SCARD_E_READER_UNAVAILABLE;
}

bool HasMore(const ResponseApdu& response) {
    return response.GetSw1() == 0x61 || response.GetSw1() == 0x9F;
}

// Whoever wrapped a command must do it again, and a security operation needs what the commands
// before it have set: of a digest in pieces the card would take the last one for the whole.
bool MayRepeat(const CommandApdu& command) {
    return (command.GetCla() & kSecureMessaging) == 0 &&
           command.GetIns() != Ins::PerformSecurityOperation;
}

// The protocol T=0 has no room for an Le behind data, and T=1 wants one in every short command.
VC::ByteVector BytesFor(unsigned long protocol, const CommandApdu& command) {
    VC::ByteVector bytes = command.GetBytes();
    const int isoCase = command.GetIsoCase();
    if (protocol == SCARD_PROTOCOL_T0 && isoCase == 4)
        bytes.resize(bytes.size() - 1, 0);
    if (protocol == SCARD_PROTOCOL_T1 && isoCase % 2 == 1 && !command.IsExtendedLength())
        bytes.Append(static_cast<unsigned char>(0));
    return bytes;
}

} // namespace

PCSCSmartCardComm::PCSCSmartCardComm(std::unique_ptr<PCSCWrapper> wrapper, ISCU& scu)
    : m_pPCSCWrapper(std::move(wrapper)), m_rSCU(scu) {}

PCSCSmartCardComm::~PCSCSmartCardComm() {
    ReleaseLock();
}

PCSCWrapper& PCSCSmartCardComm::GetPCSCWrapper() const {
    if (m_pPCSCWrapper == nullptr)
        throw VC::CardServiceException("PCSCWrapper not defined.");
    return *m_pPCSCWrapper;
}

void PCSCSmartCardComm::SetPCSCWrapper(std::unique_ptr<PCSCWrapper> wrapper) {
    ReleaseLock();
    m_pPCSCWrapper = std::move(wrapper);
}

// Whether the card is back where it was.
bool PCSCSmartCardComm::Repair() {
    const long result = m_rSCU.ResetCardConnection_(false, false);
    if (result == SCARD_W_REMOVED_CARD)
        throw PCSCException(result);
    return result == 0;
}

template <typename Operation>
void PCSCSmartCardComm::WithRecovery(bool mayRepeat, Operation operation) {
    try {
        operation();
    } catch (const SCardCommException& failure) {
        long code = failure.GetReturnCode();
        if (code == SCARD_W_RESET_CARD) {
            const bool isRepaired = Repair();
            if (!mayRepeat)
                throw;
            try {
                if (isRepaired)
                    return operation();
            } catch (const SCardCommException& second) {
                code = second.GetReturnCode();
            }
        }
        if (IsConnectionLoss(code))
            Repair();
        throw;
    }
}

void PCSCSmartCardComm::SendCommandAPDU(CommandApdu& command, ResponseApdu& response) {
    WithRecovery(MayRepeat(command), [&] { SendCommandAPDU_(command, response); });
}

void PCSCSmartCardComm::SendCommandAPDU_(CommandApdu& command, ResponseApdu& response) {
    // Without the lock nobody knows which applet gets the command.
    const PCSCTransaction transaction(*this);
    transaction.Require();
    SendDirectly(command, response);
    if (response.GetSw1() == 0x6C) {
        command.SetLe(response.GetSw2());
        response = ResponseApdu(Transmit(command.GetBytes()));
    } else if (command.GetIns() != Ins::GetResponse) {
        FetchRest(command, response);
    }
    CheckStatus(command, response);
}

void PCSCSmartCardComm::SendDirectly(const CommandApdu& command, ResponseApdu& response) {
    response = ResponseApdu(Transmit(BytesFor(GetPCSCWrapper().GetActiveProtocol(), command)));
}

VC::ByteVector PCSCSmartCardComm::Transmit(const VC::ByteVector& command) {
    RequireCard();
    VC::ByteVector answer;
    try {
        GetPCSCWrapper().Transmit(command, answer, kMaxResponseLength);
    } catch (const PCSCException& failure) {
        // A connection from the moment of a reset isn't told of it, but has no protocol.
        if (failure.GetReturnCode() == SCARD_E_PROTO_MISMATCH)
            throw PCSCResetException(SCARD_W_RESET_CARD);
        throw;
    }
    return answer;
}

void PCSCSmartCardComm::FetchRest(const CommandApdu& command, ResponseApdu& response) {
    constexpr int kMaxRounds = 2;
    for (int round = 0; round < kMaxRounds && HasMore(response); ++round) {
        const CommandApdu getResponse(command.GetCla(), Ins::GetResponse, 0, 0, {},
                                      response.GetSw2());
        response = ResponseApdu(response.GetData() += Transmit(getResponse.GetBytes()));
    }
}

void PCSCSmartCardComm::CheckStatus(const CommandApdu& command,
                                    const ResponseApdu& response) const {
    if (response.GetLength() != kStatusLength)
        return;
    const unsigned short status = response.GetSw();
    const bool isLost = !m_bDisable6D00Check && (status == 0x6D00 || status == 0x6B00 ||
                                                 (status == 0x6E00 && !m_bDisable6E00Check));
    if (isLost || (command.GetIns() == Ins::Select && status == 0x6A86))
        throw PCSCResetException(SCARD_W_RESET_CARD);
}

void PCSCSmartCardComm::GetAtr(Atr& atr) {
    WithRecovery(true, [&] {
        PCSCWrapper::PCSCStatus status;
        GetPCSCWrapper().Status(status);
        atr = Atr(status.bufAtr);
    });
}

// What others know of the card's state doesn't hold after a reset.
void PCSCSmartCardComm::WarmReset() {
    RequireCard();
    WithRecovery(true, [this] { GetPCSCWrapper().WarmReset(); });
    m_rSCU.ResetCardConnection_(false, true);
}

void PCSCSmartCardComm::ColdReset() {
    RequireCard();
    WithRecovery(true, [this] { GetPCSCWrapper().ColdReset(); });
    m_rSCU.ResetCardConnection_(false, true);
}

void PCSCSmartCardComm::LockCardAccess() {
    if (m_lTransactionCount > 0) {
        ++m_lTransactionCount;
        return;
    }
    const bool wasReset = BeginTransaction() || m_isCardUnknown;
    m_isCardUnknown = false;
    m_lTransactionCount = 1;
    try {
        m_rSCU.TakeCard_();
        if (!wasReset)
            return;
        if (m_rSCU.ResetCardConnection_(false, true) == SCARD_W_REMOVED_CARD)
            throw PCSCException(SCARD_W_REMOVED_CARD);
        m_rSCU.TakeCard_(); // refuses a card that isn't back
    } catch (...) {
        try {
            UnlockCardAccess();
        } catch (const SCardCommException&) {
            // The first failure tells more.
        }
        throw;
    }
}

bool PCSCSmartCardComm::BeginLook() {
    if (m_lTransactionCount > 0 || m_isCardUnknown || !m_rSCU.IsAsLeft_())
        return false;
    m_isLook = true;
    m_lTransactionCount = 1;
    return true;
}

void PCSCSmartCardComm::RequireCard() const {
    if (m_isLook)
        throw LookInVain();
}

// Whether the card was reset before and isn't back yet.
bool PCSCSmartCardComm::BeginTransaction() {
    PCSCWrapper& card = GetPCSCWrapper();
    try {
        card.BeginTransaction();
        return false;
    } catch (const SCardCommException& failure) {
        long code = failure.GetReturnCode();
        try {
            if (code == SCARD_W_RESET_CARD) {
                card.Reconnect();
                card.BeginTransaction();
                return true;
            }
        } catch (const SCardCommException& second) {
            code = second.GetReturnCode();
        }
        if (!IsConnectionLoss(code) || !Repair())
            throw;
    }
    card.BeginTransaction();
    return false;
}

void PCSCSmartCardComm::UnlockCardAccess() {
    if (m_lTransactionCount == 0 || --m_lTransactionCount > 0 || std::exchange(m_isLook, false))
        return;
    PCSCWrapper& card = GetPCSCWrapper();
    try {
        WithRecovery(true, [&] { card.EndTransaction(); });
    } catch (const SCardCommException&) {
        // Nobody would end it later, and other programs wait.
        try {
            card.Reconnect();
            m_isCardUnknown = true;
            card.EndTransaction();
        } catch (const SCardCommException&) {
            // There is no connection, and so no transaction.
        }
        throw;
    }
}

// For a connection that is given up.
void PCSCSmartCardComm::ReleaseLock() {
    m_isCardUnknown = false;
    const bool isLook = std::exchange(m_isLook, false);
    if (std::exchange(m_lTransactionCount, 0) == 0 || isLook)
        return;
    SCU_TRACE(DEBUG, "..and transaction counter is not equal to 0");
    SCU_TRACE(DEBUG, "...calling end transaction...");
    try {
        GetPCSCWrapper().EndTransaction();
        SCU_TRACE(DEBUG, "...end transaction succeeded");
    } catch (const SCardCommException&) {
        SCU_TRACE(DEBUG, "...end transaction failed");
    }
}

void PCSCSmartCardComm::ReleaseLockAndDetach(bool releaseContext) {
    SCU_TRACE(DEBUG, "ReleaseLockAndDetach called");
    if (releaseContext)
        SCU_TRACE(DEBUG, ".with bRealeaseContext set to true");
    ReleaseLock();
    SCU_TRACE(DEBUG, ".Detaching...");
    GetPCSCWrapper().Detach(releaseContext);
}

} // namespace SCU
