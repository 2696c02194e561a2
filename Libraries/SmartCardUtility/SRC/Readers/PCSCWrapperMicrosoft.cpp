/*
 * Carries out the calls of PCSCWrapper with one context and one card handle of the PC/SC service.
 * Attaching requires an object without either, then connects through ConnectToCard or takes over
 * handles that exist; Detach empties the object again. In between, failing codes become
 * exceptions, and BeginTransaction and Status first wait with AwaitCard, since the service itself
 * would block without limit. The members also remember the protocol, who owns the card handle, how
 * many transactions are open and which process made the connection, so that a forked child drops
 * its copies without telling the service.
 */
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"

#include "CardTracker/CardState.h"
#include "CardTracker/SCard.h"
#include "Platform/format_text.h"
#include "Platform/program.h"
#include "SmartCardUtility/SRC/Readers/BusyCard.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoftRegulator.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <thread>
#include <utility>
#include <vector>

namespace SCU {

namespace {

constexpr long kAlreadyAttached = 0xE0100001;

// The PC/SC library obeys this variable in set-uid programs, too: their caller could play the
// reader, and would be sent the PINs. It goes at the start, before anything looks for readers.
[[maybe_unused]] const int s_callersService =
    VC::HasMoreRightsThanCaller() ? unsetenv("PCSCLITE_CSOCK_NAME") : 0;

std::string Hex(long code) {
    // The cast keeps the lower 32 bits, so a code that is negative in a 64-bit long still has
    // eight digits.
    return VC::FormatText("0x%.8X", static_cast<unsigned>(code));
}

void Trace(const char* operation, const std::string& text) {
    if (Logger::Traces(Logger::LEVEL_DEBUG))
        Logger::Trace(Logger::LEVEL_DEBUG, __FILE_NAME__, __LINE__, operation, text);
}

std::string ExchangeTime() {
    return VC::FormatText("(%g ms, %g s)", PerfMonitor::Query(PerfMonitor::Apdus),
                          PerfMonitor::Total(PerfMonitor::Apdus));
}

// `names` becomes a multi-string.
long ListReaders(SCARDCONTEXT context, std::string& names) {
    // The buffer is never null, even when empty: with a null pointer the service would give only
    // the length and call it a success. So the first round fails with SCARD_E_INSUFFICIENT_BUFFER
    // and sets the length for the second.
    DWORD length = 0;
    long code;
    do { // once to learn the length, and again when readers came in between
        names.resize(length);
        code = SCardListReaders(context, nullptr, names.data(), &length);
    } while (code == SCARD_E_INSUFFICIENT_BUFFER);
    return code;
}

// SCardIsValidContext doesn't ask the service, so it misses a restart.
bool IsAlive(SCARDCONTEXT context) {
    std::string names;
    const long code = ListReaders(context, names);
    // Having no readers is an answer as well, so the service is there.
    return code == SCARD_S_SUCCESS || code == SCARD_E_NO_READERS_AVAILABLE;
}

// A context for a single wait, released however the wait ends. When the constructor throws there
// is none, and the destructor doesn't run.
class TemporaryContext {
public:
    TemporaryContext() { ThrowIfFailed(SCard::EstablishContext(SCARD_SCOPE_USER, m_context)); }
    ~TemporaryContext() { SCardReleaseContext(m_context); }
    TemporaryContext(const TemporaryContext&) = delete;
    TemporaryContext& operator=(const TemporaryContext&) = delete;
    SCARDCONTEXT Get() const { return m_context; }

private:
    SCARDCONTEXT m_context = 0;
};

// Holds as long as the status.
SCARD_READERSTATE ReaderState(const PCSCWrapper::PCSCStatus& status) {
    SCARD_READERSTATE state = {};
    state.szReader = status.strReader.c_str();
    state.dwCurrentState = status.dwState;
    return state;
}

void Store(const SCARD_READERSTATE& state, unsigned long protocol,
           PCSCWrapper::PCSCStatus& status) {
    // Keeps the event counter, too. ReaderState gives the whole value back as the known state at
    // the next wait, so the service can notice what happened between two waits.
    status.dwState = state.dwEventState;
    status.dwActiveProtocol = protocol;
    // The length comes from the service and is held to the size of the buffer.
    status.bufAtr.SetByteBuffer(state.rgbAtr,
                                static_cast<long>(std::min(state.cbAtr, sizeof state.rgbAtr)));
}

// The service gives several of these bits at once, below an event counter, and none for a protocol
// that is settled.
unsigned long CardState(unsigned long bits, unsigned long protocol) {
    if (protocol != SCARD_PROTOCOL_UNDEFINED)
        bits |= SCARD_SPECIFIC;
    // The order decides which of several bits counts. Present, powered and negotiable (0x34) give
    // SCARD_NEGOTIABLE; with a settled protocol SCARD_SPECIFIC is added and wins. SCARD_ABSENT
    // beats them all.
    for (const unsigned long state : {SCARD_ABSENT, SCARD_SPECIFIC, SCARD_NEGOTIABLE, SCARD_POWERED,
                                      SCARD_SWALLOWED, SCARD_PRESENT})
        if ((bits & state) != 0)
            return state;
    return SCARD_UNKNOWN;
}

// Whether the card now has a PIN in its buffer that the next command would overwrite. Not within a
// chain, which another command would break, and not for lengths of three bytes.
bool LeavesPin(const VC::ByteVector& command) {
    constexpr int kHeaderAndLength = 5;
    constexpr unsigned char kChainedOrSecureMessaging = 0x1C;
    if (command.size() <= kHeaderAndLength || (command[0] & kChainedOrSecureMessaging) != 0)
        return false;
    // What follows the data may be nothing or the one byte of the expected length. A VERIFY with 8
    // bytes of PIN has 13 bytes, 13 - 5 - 8 = 0, or 14 with that byte, which gives 1. A negative
    // result means that data are missing.
    const int behindData = command.size() - kHeaderAndLength - command[4];
    if (command[4] == 0 || behindData < 0 || behindData > 1)
        return false;
    return (command[1] == 0x20 && command[2] == 0) || command[1] == 0x24 || command[1] == 0x2C;
}

void OverwritePin(SCARDHANDLE card, const SCARD_IO_REQUEST* protocol, unsigned char length) {
    // A SELECT with as many zero bytes as the PIN command had data, so that they cover the whole
    // PIN: for 8 bytes it is 5 + 8 bytes long.
    VC::ByteVector command("00A40200");
    command.Append(length);
    command.resize(command.size() + length, 0);
    // T=0 can't carry data and an expected length in one command, so only T=1 gets this last byte.
    if (protocol == SCARD_PCI_T1)
        command.Append(static_cast<unsigned char>(0));
    BYTE answer[256];
    DWORD answerLength = sizeof answer;
    // Code and answer are dropped: the caller wants those of the command with the PIN.
    SCardTransmit(card, protocol, command.begin(), static_cast<DWORD>(command.size()), nullptr,
                  answer, &answerLength);
}

} // namespace

PCSCWrapperMicrosoft::~PCSCWrapperMicrosoft() {
    PCSCWrapperMicrosoft::Detach(true);
}

// The child shares the connection to the service with its parent: anything it sent would end or
// disturb what the parent has open.
void PCSCWrapperMicrosoft::LeaveToParent() {
    // Detach(false) makes no call to the service and records the child as the process of this
    // object, which can then attach for itself.
    if (IsInherited())
        PCSCWrapperMicrosoft::Detach(false);
}

void PCSCWrapperMicrosoft::CheckIfDetached() {
    // Must come first: handles that a child has only inherited don't count as attached. A context
    // from GetReaderList does, which is why AttachAfter exists.
    LeaveToParent();
    if (m_context != 0 || m_card != 0)
        throw PCSCException(kAlreadyAttached);
}

void PCSCWrapperMicrosoft::EstablishContext() {
    LeaveToParent();
    // Keeps a context that still answers. After a restart of the service the old one is dropped
    // and a new one made.
    if (m_context != 0 && IsAlive(m_context))
        return;
    if (m_context != 0)
        SCardReleaseContext(std::exchange(m_context, 0));
    PCSCWrapperMicrosoftRegulator::CheckPCSCStartedEvent(500, true);
    ThrowIfFailed(SCard::EstablishContext(SCARD_SCOPE_USER, m_context));
}

void PCSCWrapperMicrosoft::Connect(const std::string& reader, unsigned long shareMode,
                                   unsigned long preferredProtocols) {
    m_shareMode = shareMode;
    CardConnection connection{m_context};
    const long code = ConnectToCard(connection, reader, shareMode, preferredProtocols);
    // Taken over before the code is checked, because ConnectToCard may have exchanged or given
    // away the context even when it fails. With the old value Detach would release a context that
    // an attempt still uses.
    m_context = connection.context;
    m_card = connection.card;
    m_activeProtocol = connection.protocol;
    ThrowIfFailed(code);
    m_owned = true;
    m_forbidReconnect = false;
    m_transactions = 0;
}

long PCSCWrapperMicrosoft::AttachByReader(const std::string& reader, unsigned long shareMode,
                                          unsigned long preferredProtocols) {
    CheckIfDetached();
    EstablishContext();
    Connect(reader, shareMode, preferredProtocols);
    return SCARD_S_SUCCESS;
}

long PCSCWrapperMicrosoft::AttachByReader(long context, const std::string& reader,
                                          unsigned long shareMode,
                                          unsigned long preferredProtocols) {
    CheckIfDetached();
    // Stored before connecting, so that Detach also releases it after a failed attempt.
    m_context = context;
    Connect(reader, shareMode, preferredProtocols);
    return SCARD_S_SUCCESS;
}

void PCSCWrapperMicrosoft::AttachByHandle(long cardHandle, bool owned, bool forbidReconnect) {
    CheckIfDetached();
    m_card = cardHandle;
    m_transactions = 1; // its owner may have one
    m_owned = owned;
    m_forbidReconnect = forbidReconnect;
    // The handle alone doesn't tell the protocol, which Transmit and Renew need, so the card is
    // asked. The share mode can't be asked for and is taken to be shared.
    PCSCStatus status;
    Status(status);
    m_shareMode = SCARD_SHARE_SHARED;
    m_activeProtocol = status.dwActiveProtocol;
}

void PCSCWrapperMicrosoft::AttachByHandle(long cardHandle, long context, unsigned long shareMode,
                                          unsigned long activeProtocol, bool owned,
                                          bool forbidReconnect) {
    // Asks the service nothing, as the caller gives all values. The context is now this object's
    // to release, even when the card handle isn't owned.
    CheckIfDetached();
    m_card = cardHandle;
    m_transactions = 1; // its owner may have one
    m_context = context;
    m_shareMode = shareMode;
    m_activeProtocol = activeProtocol;
    m_owned = owned;
    m_forbidReconnect = forbidReconnect;
}

void PCSCWrapperMicrosoft::Detach(bool release) {
    // The members are emptied before any call, so the object is free for the next attachment
    // whatever the service answers.
    const SCARDHANDLE card = std::exchange(m_card, 0);
    const SCARDCONTEXT context = std::exchange(m_context, 0);
    // Asked before m_process becomes the current process, or the handles of a parent would pass
    // for the child's own and be closed.
    const bool isInherited = IsInherited();
    m_process = getpid();
    m_shareMode = 0;
    m_activeProtocol = 0;
    if (!release || isInherited)
        return;
    // The card goes before the context, whose release would make the card handle invalid. A handle
    // that isn't owned stays open.
    if (card != 0 && m_owned) {
        SCU_TRACE(DEBUG, "Disconnecting from card...");
        const long code = SCardDisconnect(card, SCARD_LEAVE_CARD);
        SCU_TRACE(DEBUG, "Card disconnected: PC/SC returned:" << Hex(code));
    }
    if (context != 0) {
        SCU_TRACE(DEBUG, "Releasing PC/SC Context...");
        const long code = SCardReleaseContext(context);
        SCU_TRACE(DEBUG, "PC/SC context released: PC/SC returned:" << Hex(code));
    }
}

// `operation` is the function that the traces name.
template <typename Call>
void PCSCWrapperMicrosoft::CallCard(const char* operation, const char* name, Call call) {
    // Runs one call on the card for the function that `operation` names. The code is traced before
    // it is checked, so that a failure shows up in the trace as well.
    const SCARDHANDLE card = GetCardHandle();
    Trace(operation, "m_scardhandle = " + Hex(card));
    const long code = call(card);
    Trace(operation, std::string(name) + " returned " + Hex(code));
    ThrowIfFailed(code);
}

// Asks for the share mode of the attachment and accepts only the protocol used so far; a card that
// comes back with another one fails with SCARD_E_PROTO_MISMATCH. When the call fails, CallCard
// throws and m_activeProtocol keeps its value.
void PCSCWrapperMicrosoft::Renew(const char* operation, unsigned long howToLeaveCard) {
    DWORD protocol = m_activeProtocol; // none after a failure, and no later call would succeed
    CallCard(operation, "SCardReconnect", [&](SCARDHANDLE card) {
        return SCardReconnect(card, m_shareMode, m_activeProtocol, howToLeaveCard, &protocol);
    });
    m_activeProtocol = protocol;
    Trace(operation, "Done");
}

void PCSCWrapperMicrosoft::WarmReset() {
    Renew(__func__, SCARD_RESET_CARD);
}

void PCSCWrapperMicrosoft::ColdReset() {
    Renew(__func__, SCARD_UNPOWER_CARD);
}

// The card has no protocol while the service resets it.
void PCSCWrapperMicrosoft::Reconnect() {
    constexpr auto kPause = std::chrono::milliseconds(10);
    // Up to 101 tries with 100 pauses of 10 ms, about a second in all. Only SCARD_E_PROTO_MISMATCH
    // is worth another try. When reconnecting is forbidden the loop doesn't start, and the
    // function returns without an error.
    for (int triesLeft = 100; !m_forbidReconnect; --triesLeft) {
        try {
            return Renew(__func__, SCARD_LEAVE_CARD);
        } catch (const PCSCException& failure) {
            if (failure.GetReturnCode() != SCARD_E_PROTO_MISMATCH || triesLeft == 0)
                throw;
        }
        std::this_thread::sleep_for(kPause);
    }
}

void PCSCWrapperMicrosoft::BeginTransaction() {
    // SCardBeginTransaction would wait as long as another program has the card. This wait ends
    // with SCARD_E_TIMEOUT instead.
    AwaitCard(GetCardHandle());
    CallCard(__func__, "SCardBeginTransaction", SCardBeginTransaction);
    // Counted only after a success, as CallCard throws otherwise.
    ++m_transactions;
    SCU_TRACE(DEBUG, "Done");
}

void PCSCWrapperMicrosoft::EndTransaction() {
    const auto end = [](SCARDHANDLE card) { return SCardEndTransaction(card, SCARD_LEAVE_CARD); };
    // On a connection made here the count goes 0, 1, 0, and the second end below follows. On one
    // taken over it goes 1, 2, 1, and no second end cuts short a transaction of its owner. The
    // code of that second end is dropped, as there is usually nothing left to end.
    CallCard(__func__, "SCardEndTransaction", end);
    // When the service takes the lock from a program that died, it may count that one for whoever
    // locks the card at this moment. Nobody else would get the card any more.
    if (--m_transactions == 0)
        end(GetCardHandle());
    SCU_TRACE(DEBUG, "Done");
}

void PCSCWrapperMicrosoft::Status(PCSCStatus& status) {
    // One character longer than the service is told and filled with zeros, so the name is
    // terminated in any case.
    char reader[MAX_READERNAME + 1] = {};
    DWORD readerLength = MAX_READERNAME;
    BYTE atr[MAX_ATR_SIZE];
    DWORD atrLength = sizeof atr;
    // SCardStatus, too, would wait for the end of another program's transaction.
    AwaitCard(GetCardHandle());
    CallCard(__func__, "SCardStatus", [&](SCARDHANDLE card) {
        return SCardStatus(card, reader, &readerLength, &status.dwState, &status.dwActiveProtocol,
                           atr, &atrLength);
    });
    status.strReader = reader;
    // The call has put its raw bits here and the protocol beside them; now they become a single
    // state.
    status.dwState = CardState(status.dwState, status.dwActiveProtocol);
    status.bufAtr.SetByteBuffer(atr, static_cast<long>(std::min(atrLength, sizeof atr)));
    SCU_TRACE(DEBUG, "Reader = " << VC::VisibleText(status.strReader));
    SCU_TRACE(DEBUG, "Done");
}

void PCSCWrapperMicrosoft::Transmit(const VC::ByteVector& command, VC::ByteVector& response,
                                    int maxResponseLength) {
    const SCARDHANDLE card = GetCardHandle();
    const SCARD_IO_REQUEST* protocol =
        m_activeProtocol == SCARD_PROTOCOL_T0 ? SCARD_PCI_T0 : SCARD_PCI_T1;
    // The buffer must have room for the two status bytes as well as for the data. It is cut to the
    // real length after the exchange.
    response.resize(maxResponseLength, 0);
    auto length = static_cast<DWORD>(response.size());
    m_apduTrace.Next(command);
    SCU_TRACE(INFO, "\t\tApdu                         -> " << ApduTrace::Command(command));

    const PerfCounter time(IsLogActivated());
    const long code =
        SCardTransmit(card, protocol, command.begin(), static_cast<DWORD>(command.size()), nullptr,
                      response.begin(), &length);
    // Taken before OverwritePin, so that the time covers only the caller's own command.
    PerfMonitor::Add(PerfMonitor::Apdus, time);
    // Comes before the code is checked: the PIN may be in the card's buffer even when the exchange
    // failed. LeavesPin has made sure that there is a fifth byte, the length of the data.
    if (LeavesPin(command))
        OverwritePin(card, protocol, command[4]);
    ThrowIfFailed(code);
    // The service may call it a success when the card is pulled meanwhile.
    constexpr DWORD kStatusWord = 2;
    // A complete answer has at least the two bytes of its status word, which callers may rely on.
    if (length < kStatusWord)
        throw PCSCException(SCARD_E_NOT_TRANSACTED);
    response.resize(static_cast<int>(length), 0);
    SCU_TRACE(INFO, "\t\tApdu " << ExchangeTime() << " <- " << m_apduTrace.Response(response));
}

void PCSCWrapperMicrosoft::Control(unsigned long controlCode, const VC::ByteVector& input,
                                   VC::ByteVector& output, int maxOutputLength) {
    output.resize(maxOutputLength, 0);
    DWORD length = 0;
    // Without the bytes: a reader with a keypad gets and gives secrets.
    SCU_TRACE(DEBUG, "\t\tReader            -> " << input.size() << " bytes");
    const PerfCounter time(IsLogActivated());
    ThrowIfFailed(SCardControl(GetCardHandle(), controlCode, input.begin(),
                               static_cast<DWORD>(input.size()), output.begin(),
                               static_cast<DWORD>(output.size()), &length));
    PerfMonitor::Add(PerfMonitor::Apdus, time);
    // Unlike an answer of the card, one of the reader may be empty: it needs no status word.
    output.resize(static_cast<int>(length), 0);
    SCU_TRACE(DEBUG, "\t\tReader " << ExchangeTime() << " <- " << output.size() << " bytes");
}

long PCSCWrapperMicrosoft::GetReaderList(StringList& list) {
    EstablishContext();
    list.Clear();
    std::string names;
    const long code = ListReaders(m_context, names);
    if (code != SCARD_S_SUCCESS && code != SCARD_E_NO_READERS_AVAILABLE)
        throw PCSCException(code);
    list.AddMultiString(names);
    // The result follows from the list and not from the code, so a success without any names
    // counts as no readers, too.
    return list.GetCount() > 0 ? SCARD_S_SUCCESS : SCARD_E_NO_READERS_AVAILABLE;
}

void PCSCWrapperMicrosoft::GetReaderStatusChange(PCSCStatus& status) {
    EstablishContext();
    SCARD_READERSTATE state = ReaderState(status);
    // Replaces the state that the caller knows: with it, an unchanged reader would end in
    // SCARD_E_TIMEOUT. Unaware, the service gives the present state at once, even with a waiting
    // time of 0.
    state.dwCurrentState = SCARD_STATE_UNAWARE;
    ThrowIfFailed(SCardGetStatusChange(m_context, 0, &state, 1));
    Store(state, m_activeProtocol, status);
}

bool PCSCWrapperMicrosoft::GetReaderStatusChange(const std::list<PCSCStatus>& in,
                                                 std::list<PCSCStatus>& out, int timeoutMs) {
    const TemporaryContext context;
    // The states below point to the names in `out`, whose list entries stay in place until the
    // end. When the time is over, `out` is already the unchanged copy.
    out = in;
    std::vector<SCARD_READERSTATE> states;
    std::transform(out.begin(), out.end(), std::back_inserter(states), ReaderState);
    // The cast to 32 bits turns -1 into 0xFFFFFFFF, which is INFINITE. Converted directly to a
    // 64-bit DWORD it would be another number.
    const long code = SCardGetStatusChange(context.Get(), static_cast<unsigned>(timeoutMs),
                                           states.data(), states.size());
    // The states are compared even after a timeout: when a card has moved according to them, that
    // counts as a change and not as the end of the time.
    const bool hasCardMoved = std::any_of(states.begin(), states.end(), [](const auto& state) {
        return CardMoved(state.dwCurrentState, state.dwEventState);
    });
    if (code == SCARD_E_TIMEOUT && !hasCardMoved)
        return false;
    if (code != SCARD_S_SUCCESS && code != SCARD_E_TIMEOUT)
        throw SCardCommException(SCardCommException::FrameworkPCSC, code,
                                 "PCSC error during SCardGetStatusChange");
    // The states were made from `out` in its order, one for each entry, so both can be walked side
    // by side. The protocol is 0, as this context has no connection to a card.
    auto state = states.begin();
    for (PCSCStatus& status : out)
        Store(*state++, 0, status);
    return true;
}

} // namespace SCU
