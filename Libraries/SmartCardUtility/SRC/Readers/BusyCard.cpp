/*
 * Tells whether a card is free by asking for its ATR, which the service refuses at once while
 * another program holds the card, so that AwaitCard can poll up to the patience of its thread.
 * Connecting can't be polled like that, so ConnectToCard lets an Attempt do it in a thread of its
 * own and waits for the result. After a timeout the attempt stays in s_attempts under reader,
 * share mode and protocols, where the next call with the same three finds it. The stage of an
 * attempt, guarded by its mutex, decides who closes the connection: the caller who took it or the
 * attempt's thread.
 */
#include "SmartCardUtility/SRC/Readers/BusyCard.h"

#include "Platform/semaphore.h"
#include "Platform/thread.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/Runtime/ProcessCache.h"

#include <reader.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

namespace SCU {

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr milliseconds kNone(0);
constexpr milliseconds kMoment(100);

thread_local Patience::Length t_patience = Patience::Usual;

milliseconds PatienceOfThread() {
    return t_patience == Patience::Moment ? kMoment : VC::SemaphoreTimeOut();
}

// A connection that is made by a thread of its own, as that may take for ever.
class Attempt {
public:
    Attempt(SCARDCONTEXT context, std::string reader, DWORD shareMode, DWORD protocols)
        : m_reader(std::move(reader)), m_shareMode(shareMode),
          m_protocols(protocols), m_connection{context} {}

    void Run();
    // Its code, and the connection goes to the caller; SCARD_E_TIMEOUT when there is none yet.
    long Take(CardConnection& connection, milliseconds patience);
    // Whether it has come to nothing, or was taken: then another one is to be made.
    bool IsOver();

private:
    enum class Stage { Connecting, Done, Taken, Over };

    const pid_t m_process = getpid(); // a forked child doesn't have the thread
    const std::string m_reader;
    const DWORD m_shareMode;
    const DWORD m_protocols;
    std::mutex m_mutex;
    std::condition_variable m_changed;
    Stage m_stage = Stage::Connecting;
    CardConnection m_connection;
    long m_code = SCARD_E_TIMEOUT;
};

void Attempt::Run() {
    // How long a finished connection waits for somebody to take it before the thread closes it.
    constexpr std::chrono::seconds kWorthKeeping(3);
    // Connects with a copy, as holding the mutex during SCardConnect would make Take and IsOver
    // wait just as long.
    CardConnection made = m_connection;
    const long code = SCardConnect(made.context, m_reader.c_str(), m_shareMode, m_protocols,
                                   &made.card, &made.protocol);
    {
        std::unique_lock lock(m_mutex);
        m_connection = made;
        m_code = code;
        m_stage = Stage::Done;
        m_changed.notify_all();
        if (m_changed.wait_for(lock, kWorthKeeping, [this] { return m_stage == Stage::Taken; }))
            return;
        // Set under the lock that the wait has taken again, so Take can't hand out a connection
        // that is closed below.
        m_stage = Stage::Over;
    }
    if (code == SCARD_S_SUCCESS)
        SCardDisconnect(made.card, SCARD_LEAVE_CARD);
    SCardReleaseContext(made.context);
}

// Hands out a result once: Taken and Over give SCARD_E_TIMEOUT like an attempt that still
// connects, and then `connection` stays as it was. A patience of 0 only looks.
long Attempt::Take(CardConnection& connection, milliseconds patience) {
    std::unique_lock lock(m_mutex);
    m_changed.wait_for(lock, patience, [this] { return m_stage != Stage::Connecting; });
    if (m_stage != Stage::Done)
        return SCARD_E_TIMEOUT;
    m_stage = Stage::Taken;
    m_changed.notify_all();
    connection = m_connection;
    return m_code;
}

bool Attempt::IsOver() {
    // Asked before locking: a fork may have copied the mutex while the parent's thread held it,
    // and nobody in the child would unlock it.
    if (m_process != getpid())
        return true;
    const std::lock_guard lock(m_mutex);
    const bool hasFailed = m_stage == Stage::Done && m_code != SCARD_S_SUCCESS;
    return hasFailed || m_stage == Stage::Taken || m_stage == Stage::Over;
}

using SharedAttempt = std::shared_ptr<Attempt>;

// Those that somebody has waited for in vain.
ProcessCache<SharedAttempt> s_attempts;
const FreeAtUnload s_free(s_attempts);

void* RunAttempt(void* argument) {
    // Takes over the reference that ConnectToCard let go, so the attempt lives as long as its
    // thread even when the cache drops it.
    const std::unique_ptr<SharedAttempt> attempt(static_cast<SharedAttempt*>(argument));
    (*attempt)->Run();
    return nullptr;
}

// The question that the service refuses at once when another program has the card.
long Ask(SCARDHANDLE card) {
    BYTE atr[MAX_ATR_SIZE];
    DWORD length = sizeof atr;
    return SCardGetAttrib(card, SCARD_ATTR_ATR_STRING, atr, &length);
}

// The card may have been pulled, or reset, since the connection was made.
bool IsStale(const CardConnection& connection) {
    const long code = Ask(connection.card);
    return code == SCARD_W_REMOVED_CARD || code == SCARD_W_RESET_CARD ||
           code == SCARD_E_INVALID_HANDLE || code == SCARD_E_READER_UNAVAILABLE;
}

// How long it may take to connect: where nobody else has the card, it gets its power first.
milliseconds TimeToConnect(SCARDCONTEXT context, const std::string& reader) {
    constexpr milliseconds kPowerUp(5000);
    SCARD_READERSTATE state = {};
    state.szReader = reader.c_str();
    const long code = SCardGetStatusChange(context, 0, &state, 1);
    // When the question fails, the reader counts as not in use, which gives the longer wait. With
    // a patience of 100 ms a card in use gets 100 ms, any other one 5000 ms.
    const bool isInUse = code == SCARD_S_SUCCESS && (state.dwEventState & SCARD_STATE_INUSE) != 0;
    return isInUse ? PatienceOfThread() : std::max(PatienceOfThread(), kPowerUp);
}

} // namespace

CardCondition ConditionOf(SCARDHANDLE card) {
    switch (card != 0 ? Ask(card) : SCARD_E_INVALID_HANDLE) {
    case SCARD_S_SUCCESS:
    // A reader that doesn't know this attribute has answered all the same, so nobody locks the
    // card.
    case SCARD_E_UNSUPPORTED_FEATURE:
        return CardCondition::Ready;
    case SCARD_E_SHARING_VIOLATION:
        return CardCondition::Busy;
    default:
        return CardCondition::Disturbed;
    }
}

void AwaitCard(SCARDHANDLE card) {
    constexpr milliseconds kPause(20);
    // The card is asked at least once, whatever the patience. Disturbed ends the loop, too, so the
    // caller's next call gets the service's own code for it.
    const auto deadline = Clock::now() + PatienceOfThread();
    while (ConditionOf(card) == CardCondition::Busy) {
        if (Clock::now() >= deadline)
            throw PCSCException(SCARD_E_TIMEOUT);
        std::this_thread::sleep_for(kPause);
    }
}

// Objects may be nested: each keeps the length it found and puts it back, so they must end in
// reverse order and in the thread that made them.
Patience::Patience(Length length) : m_before(std::exchange(t_patience, length)) {}

Patience::~Patience() {
    t_patience = m_before;
}

long ConnectToCard(CardConnection& connection, const std::string& reader, DWORD shareMode,
                   DWORD protocols) {
    const std::string name =
        reader + "/" + std::to_string(shareMode) + "/" + std::to_string(protocols);
    const SharedAttempt before = s_attempts.Find(name).value_or(nullptr);
    if (before != nullptr && !before->IsOver()) {
        CardConnection made;
        // Somebody has waited a moment already.
        const bool isUsual = t_patience == Patience::Usual;
        if (before->Take(made, isUsual ? PatienceOfThread() : kNone) == SCARD_E_TIMEOUT)
            return SCARD_E_TIMEOUT;
        // The card handle belongs to the attempt's context, so that one replaces the caller's,
        // which is released here.
        SCardReleaseContext(std::exchange(connection, made).context);
        if (!IsStale(made))
            return SCARD_S_SUCCESS;
        // Only the card handle is useless; the new attempt below goes on with the context of the
        // old one.
        SCardDisconnect(std::exchange(connection.card, 0), SCARD_LEAVE_CARD);
    }

    // Has to be asked before the thread starts, as SCardConnect then occupies the context.
    const milliseconds patience = TimeToConnect(connection.context, reader);
    const auto attempt =
        std::make_shared<Attempt>(connection.context, reader, shareMode, protocols);
    auto forThread = std::make_unique<SharedAttempt>(attempt);
    pthread_t thread;
    if (VC::CreateThreadWithoutSignals(thread, RunAttempt, forThread.get()) != 0)
        return SCardConnect(connection.context, reader.c_str(), shareMode, protocols,
                            &connection.card, &connection.protocol);
    // From here on RunAttempt frees this reference. When no thread could be made, forThread frees
    // it.
    forThread.release();
    const long code = attempt->Take(connection, patience);
    if (code != SCARD_E_TIMEOUT) {
        pthread_join(thread, nullptr);
        return code;
    }
    // The detached thread still runs code of this library after the return.
    VC::KeepLibrary();
    pthread_detach(thread);
    s_attempts.Store(name, attempt);
    // The context now belongs to the attempt. A caller who kept it could release it in the middle
    // of SCardConnect.
    connection = {};
    return code;
}

} // namespace SCU
