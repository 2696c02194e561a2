/*
 * Reads and changes the record of a card session in a named shared memory segment, so that what
 * one process stores about the card is there for the others. Public operations go through Access,
 * which takes a Step, lets Follow catch up with a replaced segment or an ended session, and then
 * hands the record to a lambda. Steps nest within a thread, so several operations can share one
 * hold of the semaphore. Attach joins the segment and Leave gives it up; these and the helpers
 * that touch the record directly rely on a caller that already holds the lock.
 */
#include "SmartCardUtility/SRC/SharedState/SharedContext.h"

#include "Platform/shared_memory.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/SharedState/CacheManager.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"
#include "SmartCardUtility/SRC/SharedState/SharingException.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <string>
#include <utility>

namespace SCU {

// Packed, as the data of a segment don't start at an aligned address.
#pragma pack(push, 1)
struct SharedContextRecord {
    std::uint16_t connectionCount;
    // Keeps state at offset 4, behind the two bytes of the count.
    unsigned char reserved[2];
    SCUState state;
    unsigned char cardSerialNumber[8];
    unsigned char chipSerialNumber[8];
    unsigned char cardIdentifier[8];
    unsigned char appletId[32];
    std::uint8_t appletIdLength;
    unsigned char path[4];
    std::uint8_t pathLength;
    unsigned char sessionKeyEnc[16];
    unsigned char sessionKeyMac[16];
    unsigned char ssc[8];
    std::uint8_t mutualAuthTryLeft;
    std::uint8_t hasExtendedLength;
    std::uint64_t cardUse; // what CardUse said when the record was last good
    std::uint64_t session; // 0 before the first connection
    std::uint16_t insertion;
    SharedContext::Proof proof;
    unsigned char refusedKey[8];
    std::uint64_t edition;
    std::uint64_t writing; // counts as the edition; 0 when all know of what was written
    unsigned char marker[32];
    std::uint8_t markerLength;
};
#pragma pack(pop)
// Processes that share the segment must agree on where each field lies, so a field put in or
// resized before cardUse stops the build here. For instance, appletId is at 32 = 4 + 4 bytes of
// state + 3 * 8 bytes of serial numbers and identifier.
static_assert(offsetof(SharedContextRecord, state) == 4);
static_assert(offsetof(SharedContextRecord, appletId) == 32);
static_assert(offsetof(SharedContextRecord, path) == 65);
static_assert(offsetof(SharedContextRecord, sessionKeyEnc) == 70);
static_assert(offsetof(SharedContextRecord, ssc) == 102);
static_assert(offsetof(SharedContextRecord, mutualAuthTryLeft) == 110);
static_assert(offsetof(SharedContextRecord, cardUse) == 112);

namespace {

// The store's lock keeps two from beginning at the same time.
std::uint64_t NewNumber() {
    return static_cast<std::uint64_t>(std::chrono::steady_clock::now().time_since_epoch().count());
}

} // namespace

// The constexpr constructor lets this be initialized before any code runs, so the start of other
// static objects can already refer to it.
SharedContext SharedContext::DefaultContext("default context");

// Only lets go of the segment. The count in the record stays as it is; lowering it is what Leave
// does.
SharedContext::~SharedContext() {
    Detach();
}

int SharedContext::Semaphore() {
    static std::atomic<int> semaphore = -1;
    // A refusal isn't kept: while the value is -1, the next call asks the system again.
    if (semaphore == -1)
        semaphore = SYS_SemaphoreInit("Sem_PTX50_SCU_ContextStore");
    return semaphore;
}

thread_local int SharedContext::Step::t_depth = 0;
std::uint64_t SharedContext::Step::s_last = 0;

SharedContext::Step::Step() {
    // The semaphore isn't recursive, so only the outermost Step of a thread takes it; a second
    // hold by the same thread would block on itself.
    if (t_depth == 0)
        m_hold.emplace(Semaphore());
    // An inner Step has no m_hold of its own and counts as held, as the depth is above 0 only
    // while an outer one holds the lock.
    m_isHeld = !m_hold || *m_hold;
    // After a refusal the depth stays 0, so a Step inside the refused one tries for the semaphore
    // itself. s_last is shared by the threads of the process and changes only under the lock.
    if (m_isHeld && t_depth++ == 0)
        ++s_last;
}

// The depth goes down before m_hold, as a member, is destroyed and releases the semaphore.
SharedContext::Step::~Step() {
    if (m_isHeld)
        --t_depth;
}

template <typename Use>
bool SharedContext::Access(char operation, Use use, int value) const {
    // Held until the return, so the lambda sees and leaves the record whole. Follow has to come
    // before IsValid, since it may replace the segment or lose it.
    const Step lock;
    if (lock)
        Follow();
    const bool possible = lock && IsValid();
    if (possible)
        use(*m_pCxtAdrs);
    else
        TraceInvalid(operation, value);
    return possible;
}

// Gives the whole field whatever was stored: 8 or 16 zeros if nothing was, and an empty vector
// only when the context is invalid.
template <std::size_t Size>
VC::ByteVector SharedContext::Get(char operation,
                                  unsigned char (SharedContextRecord::*field)[Size]) const {
    VC::ByteVector value;
    Access(operation,
           [&](SharedContextRecord& record) { value.SetByteBuffer(record.*field, Size); });
    return value;
}

// Size is deduced from the field, so a key gets 16 bytes and a serial number 8. Zeroing first
// keeps the tail of an older value from surviving: 5 bytes stored in a field of 8 are followed by
// three zeros.
template <std::size_t Size>
void SharedContext::Set(char operation, unsigned char (SharedContextRecord::*field)[Size],
                        const VC::ByteVectorBase& value) {
    Access(operation, [&](SharedContextRecord& record) {
        std::memset(record.*field, 0, Size);
        int length = Size;
        value.GetByteBuffer(record.*field, &length);
    });
}

// Also runs when the lock was refused, so the trace can show a context that is valid in itself.
void SharedContext::TraceInvalid(char operation, int value) const {
    const auto segment = reinterpret_cast<std::uintptr_t>(m_hCxtShm);
    const auto record = reinterpret_cast<std::uintptr_t>(m_pCxtAdrs);
    if (operation < 'W') {
        SCU_TRACE(DEBUG, "SharedContext \"" << m_name << "\" : trying to use an invalid context "
                                            << operation << "!!! (m_bIsValide:" << std::boolalpha
                                            << IsValid() << std::hex << " m_pCxtAdrs:0x" << record
                                            << " m_hCxtShm:0x" << segment);
        return;
    }
    // Indexed by the letter: 'Y' - 'W' = 2 picks the last text. A letter behind 'Y' would need an
    // entry of its own here.
    const std::string attempts[] = {"set MutualAuthTryLeft (=" + std::to_string(value) + ")",
                                    "Reset MutualAuthTryLeft", "Get MutualAuthTryLeft"};
    SCU_TRACE(DEBUG, "\t\tTry to " << attempts[operation - 'W']
                                   << " on an invalid context: " << operation << " ( m_hCxtShm = 0x"
                                   << std::hex << segment << " m_pCxtAdrs = 0x" << record
                                   << " m_bIsValide= " << IsValid());
}

std::uint16_t SharedContext::GetRefCount() const {
    std::uint16_t count = 0;
    Access('A', [&](const SharedContextRecord& record) { count = record.connectionCount; });
    return count;
}

std::uint64_t SharedContext::GetSession() const {
    std::uint64_t session = 0;
    Access('A', [&](const SharedContextRecord& record) { session = record.session; });
    return session;
}

// The first connection finds session 0, gives the session its number and returns 1. An invalid
// context returns 0.
std::uint16_t SharedContext::AddRefCount() {
    std::uint16_t count = 0;
    const bool added = Access('B', [&](SharedContextRecord& record) {
        count = record.connectionCount;
        // A full count stays at 65535 rather than wrapping to 0, which would look like no
        // connection at all; nothing is added to m_ownCount either.
        if (count == UINT16_MAX)
            return;
        if (record.session == 0)
            record.session = NewNumber();
        // Set along with the count, or the next Follow could take m_ownCount for that of an
        // earlier session and drop it.
        m_session = record.session;
        record.connectionCount = ++count;
        ++m_ownCount;
    });
    if (added)
        SCU_TRACE(DEBUG, "\t\tSharedContext                      -> AddRefCount(\""
                             << m_name << "\") new ref count=" << count);
    return count;
}

bool SharedContext::TakeCard() {
    bool isUnchanged = false;
    Access('E', [&](SharedContextRecord& record) {
        const std::uint64_t use = m_cardUse->Take();
        // Compares with the number from the last TakeCard of any process that shares this record.
        // If it is the same, the selection and the channel still hold.
        isUnchanged = record.cardUse == use;
        if (isUnchanged)
            return;
        record.cardUse = use;
        // appletId isn't touched, but the path, keys and counter go together with the state bits,
        // so that no process goes on with half of a lost channel.
        record.state &= State_Connected;
        record.pathLength = 0;
        std::memset(record.path, 0xFF, sizeof record.path);
        for (unsigned char* key : {record.sessionKeyEnc, record.sessionKeyMac})
            std::memset(key, 0, sizeof record.sessionKeyEnc);
        std::memset(record.ssc, 0, sizeof record.ssc);
    });
    return isUnchanged;
}

bool SharedContext::IsCardAsLeft() const {
    bool isAsLeft = false;
    Access('A', [&](const SharedContextRecord& record) {
        // A wiped record has 0 in cardUse, so a 0 from Look would match it without proving
        // anything.
        const std::uint64_t use = m_cardUse->Look();
        isAsLeft = use != 0 && record.cardUse == use;
    });
    return isAsLeft;
}

std::shared_ptr<CacheManager> SharedContext::GetFiles() const {
    std::shared_ptr<CacheManager> files;
    // The caller gets a share of its own, so the cache outlives a Detach that happens meanwhile.
    Access('A', [&](const SharedContextRecord&) { files = m_files; });
    return files;
}

SCUState SharedContext::GetState() const {
    SCUState state = State_Disconnected;
    Access('F', [&](const SharedContextRecord& record) { state = record.state; });
    return state;
}

// For example, state 0111 with keep 0001 and add 1000 becomes 1001. Reading and writing in one
// Access keeps a change by another process from getting lost between them.
void SharedContext::ChangeState(SCUState keep, SCUState add) {
    SCUState state = State_Disconnected;
    const bool changed = Access('E', [&](SharedContextRecord& record) {
        state = (record.state & keep) | add;
        record.state = state;
    });
    if (changed)
        SCU_TRACE(DEBUG, "\t\tSharedContext                      -> SCUState = "
                             << SCUStateToString(state));
}

std::uint64_t SharedContext::GetEdition() const {
    std::uint64_t edition = 0;
    Access('D', [&](const SharedContextRecord& record) {
        // A noted writing outranks the edition until EndChange or RenewEdition clears it.
        if ((record.state & State_LastUpdateVerified) != 0)
            edition = record.writing != 0 ? record.writing : record.edition;
    });
    return edition;
}

void SharedContext::RenewEdition() {
    Access('D', [](SharedContextRecord& record) {
        record.edition = NewNumber();
        record.writing = 0;
    });
}

void SharedContext::NoteWriting() {
    Access('D', [](SharedContextRecord& record) { record.writing = NewNumber(); });
}

// Nobody will tell of what was written before.
void SharedContext::BeginChange() {
    Access('D', [](SharedContextRecord& record) {
        if (record.writing != 0)
            record.edition = record.writing;
        record.writing = 0;
    });
}

void SharedContext::EndChange() {
    Access('D', [](SharedContextRecord& record) { record.writing = 0; });
}

void SharedContext::FollowMarker(const VC::ByteVector& marker) {
    // Joins the calls below, so no other process sees the new edition with the old marker or comes
    // between the comparison and the storing.
    const Step together;
    const VC::ByteVector last = GetMarker();
    // Only 32 bytes are stored, so a marker of 40 is compared by its first 32; compared whole, it
    // would differ each time. An empty marker renews the edition now and, once stored, at the next
    // call too.
    if (last.empty() || last != marker.substr(0, sizeof SharedContextRecord::marker))
        RenewEdition();
    SetMarker(marker);
}

VC::ByteVector SharedContext::GetMarker() const {
    VC::ByteVector marker;
    Access('D', [&](const SharedContextRecord& record) {
        // The length comes from shared memory, so it is capped at the size of the field before it
        // is used for reading.
        marker.SetByteBuffer(record.marker,
                             std::min<long>(record.markerLength, sizeof record.marker));
    });
    return marker;
}

void SharedContext::SetMarker(const VC::ByteVectorBase& marker) {
    Access('D', [&](SharedContextRecord& record) {
        int length = sizeof record.marker;
        marker.GetByteBuffer(record.marker, &length);
        // GetByteBuffer has set length to the number of bytes copied, at most 32, so it fits in
        // one byte.
        record.markerLength = static_cast<std::uint8_t>(length);
    });
}

AID SharedContext::GetAppletID() const {
    AID aid;
    Access('H', [&](const SharedContextRecord& record) {
        aid.SetByteBuffer(record.appletId,
                          std::min<long>(record.appletIdLength, sizeof record.appletId));
    });
    return aid;
}

void SharedContext::SetAppletID(const AID& aid) {
    Access('G', [&](SharedContextRecord& record) {
        // An identifier cut short would name another applet, so 33 bytes are stored as length 0.
        // GetAppletID goes by the length, whatever bytes remain in the field.
        int length = aid.size() <= static_cast<int>(sizeof record.appletId) ? aid.size() : 0;
        aid.GetByteBuffer(record.appletId, &length);
        record.appletIdLength = static_cast<std::uint8_t>(length);
    });
}

VC::ByteVector SharedContext::GetSharedPath() const {
    VC::ByteVector path;
    Access('V', [&](const SharedContextRecord& record) {
        // The end is found by the filler, not by pathLength: 3F 00 is stored as 3F 00 FF FF and
        // read back as 2 bytes, and four FF give an empty path.
        const auto* end = std::find(std::begin(record.path), std::end(record.path), 0xFF);
        path.SetByteBuffer(record.path, end - record.path);
    });
    return path;
}

void SharedContext::SetSharedPath(const VC::ByteVectorBase& path) {
    int length =
        path.size() <= static_cast<int>(sizeof SharedContextRecord::path) ? path.size() : 0;
    const bool stored = Access('U', [&](SharedContextRecord& record) {
        // Must come before the copy, as the bytes behind a shorter path mark its end. A path of 5
        // bytes copies nothing and leaves only FF.
        std::memset(record.path, 0xFF, sizeof record.path);
        path.GetByteBuffer(record.path, &length);
        record.pathLength = static_cast<std::uint8_t>(length);
    });
    if (stored)
        SCU_TRACE(DEBUG, "\t\tSharedContext                      -> GlobalPath = "
                             << (length > 0 ? path.ToString() : "undefined"));
}

// Each setter and getter from here to GetSSC has a letter of its own for the traces; the letter
// has no effect on what is stored.
void SharedContext::SetCardSerialNumber(const VC::ByteVectorBase& value) {
    Set('I', &SharedContextRecord::cardSerialNumber, value);
}
VC::ByteVector SharedContext::GetCardSerialNumber() const {
    return Get('J', &SharedContextRecord::cardSerialNumber);
}
void SharedContext::SetChipSerialNumber(const VC::ByteVectorBase& value) {
    Set('K', &SharedContextRecord::chipSerialNumber, value);
}
VC::ByteVector SharedContext::GetChipSerialNumber() const {
    return Get('L', &SharedContextRecord::chipSerialNumber);
}
void SharedContext::SetCardIdentifier(const VC::ByteVectorBase& value) {
    Set('M', &SharedContextRecord::cardIdentifier, value);
}
VC::ByteVector SharedContext::GetCardIdentifier() const {
    return Get('N', &SharedContextRecord::cardIdentifier);
}
void SharedContext::SetSessionKeyEnc(const VC::ByteVectorBase& value) {
    Set('O', &SharedContextRecord::sessionKeyEnc, value);
}
VC::ByteVector SharedContext::GetSessionKeyEnc() const {
    return Get('P', &SharedContextRecord::sessionKeyEnc);
}
void SharedContext::SetSessionKeyMac(const VC::ByteVectorBase& value) {
    Set('Q', &SharedContextRecord::sessionKeyMac, value);
}
VC::ByteVector SharedContext::GetSessionKeyMac() const {
    return Get('R', &SharedContextRecord::sessionKeyMac);
}
void SharedContext::SetSSC(const VC::ByteVectorBase& value) {
    Set('S', &SharedContextRecord::ssc, value);
}
VC::ByteVector SharedContext::GetSSC() const {
    return Get('T', &SharedContextRecord::ssc);
}

void SharedContext::SetRefusedKey(const VC::ByteVectorBase& value) {
    Set('D', &SharedContextRecord::refusedKey, value);
}
VC::ByteVector SharedContext::GetRefusedKey() const {
    return Get('D', &SharedContextRecord::refusedKey);
}

bool SharedContext::HasExtendedLength() const {
    bool isExtended = false;
    Access('D',
           [&](const SharedContextRecord& record) { isExtended = record.hasExtendedLength != 0; });
    return isExtended;
}

void SharedContext::SetExtendedLength(bool isExtended) {
    Access('D', [&](SharedContextRecord& record) { record.hasExtendedLength = isExtended; });
}

std::uint16_t SharedContext::GetInsertion() const {
    std::uint16_t insertion = 0;
    Access('D', [&](const SharedContextRecord& record) { insertion = record.insertion; });
    return insertion;
}

void SharedContext::SetInsertion(std::uint16_t insertion) {
    Access('D', [&](SharedContextRecord& record) { record.insertion = insertion; });
}

SharedContext::Proof SharedContext::GetProof() const {
    // What a wiped record gives as well, since Complete is the enumerator with value 0.
    Proof proof = Proof::Complete;
    Access('D', [&](const SharedContextRecord& record) { proof = record.proof; });
    return proof;
}

void SharedContext::SetProof(Proof proof) {
    Access('D', [&](SharedContextRecord& record) { record.proof = proof; });
}

void SharedContext::SetMutualAuthTryLeft(std::uint8_t tries) {
    // The number of tries is also passed to Access, as the trace of a failed attempt names it. The
    // plus sign in the other trace makes the stream print a number, not a character.
    const auto store = [&](SharedContextRecord& record) { record.mutualAuthTryLeft = tries; };
    if (Access('W', store, tries))
        SCU_TRACE(DEBUG,
                  "\t\tSharedContext                      -> MutualAuthTryLeft = " << +tries);
}

void SharedContext::ResetMutualAuthTryLeft() {
    if (Access('X', [](SharedContextRecord& record) { record.mutualAuthTryLeft = 0; }))
        SCU_TRACE(DEBUG, "\t\tSharedContext                      -> MutualAuthTryLeft is reset");
}

std::uint8_t SharedContext::GetMutualAuthTryLeft() const {
    std::uint8_t tries = 0;
    Access('Y', [&](const SharedContextRecord& record) { tries = record.mutualAuthTryLeft; });
    return tries;
}

// A forked child inherits the handle but has another process id, so the context turns invalid
// there without any action at the fork.
bool SharedContext::IsValid() const {
    return m_hCxtShm != nullptr && m_process == getpid();
}

void SharedContext::Follow() const {
    // The first Access in an outermost Step does the checks for this context, and the nested ones
    // skip them. s_last is at least 1 inside a Step, so a new context with m_followed 0 isn't
    // skipped.
    if (!IsValid() || std::exchange(m_followed, Step::s_last) == Step::s_last)
        return;
    // The old segment is no longer the one under this name, so the context moves to the current
    // one. If that has another session, or 0 for none, the counts below are dropped.
    if (SYS_shm_is_current(m_hCxtShm) == 0) {
        SYS_shm_delete(std::exchange(m_hCxtShm, nullptr)); // another thread may fork now
        m_hCxtShm = SYS_shm_create(m_name, sizeof(SharedContextRecord));
        m_pCxtAdrs = static_cast<SharedContextRecord*>(SYS_shm_open(m_hCxtShm));
        if (m_pCxtAdrs == nullptr)
            return;
        m_cardUse =
            std::make_unique<CardUse>(ContextStore::ReaderOf(m_name)); // the user may differ
    }
    // What was counted for a session that has ended doesn't count for the next one.
    if (m_session != 0 && m_session != m_pCxtAdrs->session)
        m_localConnections = m_ownCount = 0;
    // 0 after a wipe, until a connection begins the next session.
    m_session = m_pCxtAdrs->session;
}

void SharedContext::Attach() {
    const bool exists = SYS_shm_exist(m_name) != 0;
    SCU_TRACE(DEBUG, "\t\tContextMnger                 <- SYS_shm_exist(\""
                         << m_name << "\") = " << std::boolalpha << exists);
    auto files = std::make_shared<CacheManager>();
    // Also joins a segment that exists, and makes sure that it is long enough.
    SYS_ShmHandle* const segment = SYS_shm_create(m_name, sizeof(SharedContextRecord));
    SCU_TRACE(DEBUG, "\t\tContextMnger                 <- "
                         << (exists ? "SYS_shm_get" : "SYS_shm_create") << "(\"" << m_name
                         << "\")");
    // Only locals have been set so far, so the exception leaves the context as it was.
    if (segment == nullptr)
        throw SharingException("Unable to get shared memory. SYS_shm_get() failed.");
    Detach(); // what came with a fork
    m_cardUse = std::make_unique<CardUse>(ContextStore::ReaderOf(m_name));
    m_files = std::move(files);
    m_hCxtShm = segment;
    m_pCxtAdrs = static_cast<SharedContextRecord*>(SYS_shm_open(segment));
    m_process = getpid();
    // Joins a session that may be running already, while m_ownCount stays 0 until this process
    // adds a connection.
    m_session = m_pCxtAdrs->session;
    if (exists && m_pCxtAdrs->connectionCount == 0)
        SCU_TRACE(WARNING, "Context \"" << m_name << "\" is invalid! (refCount=0, exist=1)");
}

std::uint16_t SharedContext::ConnectionCount() const {
    return m_pCxtAdrs->connectionCount;
}

// Other processes write the record, too.
std::uint16_t SharedContext::OwnCount() const {
    // With 3 counted here but only 2 in the record, this gives 2, so taking the own share away
    // can't bring the common count below 0.
    return std::min(m_ownCount, ConnectionCount());
}

void SharedContext::ReleaseRefCount() {
    // Adjusted first, so that a process without connections of its own doesn't take away those of
    // others. The record isn't wiped here even when the count reaches 0; Leave does that.
    m_ownCount = OwnCount();
    if (m_ownCount == 0) {
        SCU_TRACE(WARNING,
                  "SharedContext \"" << m_name << "\" has a ref count already equals to 0.");
    } else {
        --m_ownCount;
        --m_pCxtAdrs->connectionCount;
    }
    SCU_TRACE(DEBUG, "\t\tSharedContext                      -> ReleaseRefCount(\""
                         << m_name << "\") new ref count=" << ConnectionCount());
}

void SharedContext::Leave() {
    // With 3 connections, 2 of them from this process, 1 remains and the record is kept for the
    // others. The last to leave wipes it, keys included, before detaching, while the memory is
    // still mapped.
    m_pCxtAdrs->connectionCount =
        static_cast<std::uint16_t>(m_pCxtAdrs->connectionCount - OwnCount());
    if (m_pCxtAdrs->connectionCount == 0)
        ResetRefCount();
    Detach();
}

void SharedContext::ResetRefCount() {
    // Session 0 makes the next AddRefCount begin a new session, and other processes that still
    // have the segment drop their counts in Follow.
    std::memset(m_pCxtAdrs, 0, sizeof *m_pCxtAdrs);
    SCU_TRACE(DEBUG, "\t\tSharedContext                      -> ResetRefCount(\""
                         << m_name << "\") discarded all context infos.");
}

void SharedContext::Detach() {
    m_localConnections = 0;
    m_ownCount = 0;
    m_pCxtAdrs = nullptr;
    m_cardUse.reset();
    m_files.reset();
    if (m_hCxtShm == nullptr)
        return;
    // The member is null before the call, so a child forked by another thread meanwhile doesn't
    // inherit a handle that is being deleted.
    SYS_shm_delete(std::exchange(m_hCxtShm, nullptr));
    SCU_TRACE(DEBUG, "SYS_shm_delete(\"" << m_name << "\")");
}

} // namespace SCU
