/*
 * Keeps what processes share about one card in a block of shared memory under a named lock. Access
 * takes the lock, and Follow then joins or repairs the block before its content is used. Edits go
 * through Write: it puts a mark in place of the length, edits, renews the checksum and has Finish
 * store the length last. The next holder of the lock therefore recognizes an interrupted write by
 * its mark and undoes it from a copy or clears the block. Secrets are enciphered before they go
 * in, and a store that can't be read is cleared.
 */
#include "IAS/SRC/SharedState/CardCache.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/Digest.h"
#include "IAS/SRC/Scu/Random.h"
#include "IAS/SRC/SharedState/RecordStore.h"
#include "IAS/SRC/SharedState/SharedBlock.h"
#include "SmartCardUtility/SRC/SharedState/Synchronize.h"

#include <algorithm>
#include <atomic>
#include <cstddef>

namespace IAS {

namespace {

using VC::ByteVector;
using VC::Require;
using View = VC::ByteVectorBase;

constexpr std::uint32_t kDataSize = 65536;
constexpr int kMarkers = 3;

// Processes map this memory at the same time, so they must agree on each offset; the asserts below
// pin the layout. The checksum covers what stands before the data and the used part of the data,
// but not the fields behind them.
struct Block {
    SharedNumber aidLength;
    SharedNumber lastUpdateLength;
    SharedNumber reserved;
    SharedNumber smStateLength;
    SharedNumber used; // bytes of the data
    SharedNumber paceLength;
    unsigned char aid[16];
    unsigned char lastUpdate[40];
    SharedNumber markers[kMarkers];
    unsigned char smState[100];
    unsigned char data[kDataSize];
    unsigned char checksum[4];
    unsigned char pace[100];
    SharedNumber paceType;
    SharedNumber paceActive;
    unsigned char offCardSessionPin;
    unsigned char unused[3];
};
static_assert(offsetof(Block, used) == 16);
static_assert(offsetof(Block, markers) == 80);
static_assert(offsetof(Block, data) == 192);
static_assert(offsetof(Block, checksum) == 65728);
static_assert(offsetof(Block, offCardSessionPin) == 65840);
static_assert(sizeof(Block) == 65844);

// Clear and Undo fill the block in two parts, bytes 0 to 15 and from 20 on, because `used` holds
// the mark meanwhile.
constexpr std::size_t kBehindUsed = offsetof(Block, used) + sizeof(SharedNumber);

// Stand in the place of `used` while a block is written. Whoever finds them knows that the writer
// was killed, without computing the checksum.
constexpr std::uint32_t kUnfinished = 0xFFFFFFFF;
constexpr std::uint32_t kUndoable = 0xFFFFFFFE; // the block as it was is at the end of the data

// What a block was like, behind a copy of its data.
struct Copy {
    unsigned char beforeData[offsetof(Block, data)];
    unsigned char behindData[sizeof(Block) - offsetof(Block, checksum)];
    SharedNumber used;
};

constexpr int kCipherBlock = 16;
// An enciphered secret is whole blocks with at least one byte of padding. A field of 100 bytes has
// room for 6 blocks, 96 bytes, which leaves 95 for the secret; a secret of 96 would need 112.
constexpr int kLongestSecret =
    static_cast<int>(sizeof Block::smState) / kCipherBlock * kCipherBlock - 1;
static_assert(sizeof Block::smState == sizeof Block::pace);

constexpr unsigned char kPadding = 0x80;

// The bytes of all that the checksum covers, with the length that the data are about to have.
ByteVector Checksum(const Block& block, std::uint32_t used) {
    const auto* bytes = reinterpret_cast<const unsigned char*>(&block);
    // Comes from the caller because block.used holds a mark during a write.
    const SharedNumber length = used;
    VC::CDigest digest(VC::CDigest::MD5);
    digest.update(bytes, offsetof(Block, used));
    digest.update(reinterpret_cast<const unsigned char*>(&length), sizeof length);
    digest.update(bytes + kBehindUsed, offsetof(Block, data) - kBehindUsed + used);
    return ByteVector(digest).substr(0, sizeof block.checksum);
}

} // namespace

// All but the constructor and Open is for those who hold the lock.
struct CCardCache::Private {
    // Holds the lock for as long as it lives.
    class Access {
    public:
        // The lock is the first member and so is taken before Follow runs. In a call such as
        // Open()->Check() the Access is a temporary that lives until the end of the full
        // expression, so the lock covers the whole call.
        explicit Access(Private& cache) : m_lock(cache.semaphore), m_cache(cache) {
            m_cache.Follow();
        }
        Private* operator->() const { return &m_cache; }

    private:
        const SCU::Lock m_lock;
        Private& m_cache;
    };

    explicit Private(const std::string& name)
        : semaphore("CARDCACHE_SEM_" + name), block("CARDCACHE_MAP_" + name) {}
    ~Private();
    Access Open() { return Access(*this); }

    void Follow();
    void Check();
    void Clear();

    bool KeepCopy(std::uint32_t used);
    void Undo();
    void Finish(std::uint32_t used);
    template <typename Edit>
    void Write(std::uint32_t mark, std::uint32_t used, Edit edit);
    template <typename Edit>
    void Change(std::uint32_t used, Edit edit) {
        Write(KeepCopy(used) ? kUndoable : kUnfinished, used, edit);
    }
    template <typename Edit>
    void Change(Edit edit) {
        Change(Data().size(), edit);
    }

    template <std::size_t Size>
    ByteVector Get(SharedNumber Block::*length, unsigned char (Block::*field)[Size]);
    template <std::size_t Size>
    void Set(SharedNumber Block::*length, unsigned char (Block::*field)[Size], const View& value);

    View Data() const;
    void SetData(const View& data);
    template <typename Use>
    void UseData(Use use);

    void Encrypt(ByteVector& value) const;
    void Decrypt(ByteVector& value) const;

    ByteVector SmState();
    CBerTlv DataObject(DataTypeTag type, const ByteVector& key);

    const SCU::Synchronize semaphore;
    SharedBlock<Block> block;
};

CCardCache::Private::~Private() {
    try {
        const SCU::Lock lock(semaphore);
        block.Leave();
    } catch (const VC::CardFrameworkException&) {
        // The memory is left without the lock.
    }
}

void CCardCache::Private::Follow() {
    const bool isJoined = block.Follow();
    const std::uint32_t used = block->used;
    if (used == kUndoable)
        Undo();
    // The local value is from before Undo, so a restored block is checked as well. If Undo gave
    // up, the mark is still in the block and Check clears it.
    if (isJoined || used > kDataSize)
        Check();
}

void CCardCache::Private::Check() {
    const std::uint32_t used = block->used;
    // The length is tested first because Checksum reads that many bytes. Both marks are greater
    // than kDataSize and lead to Clear too.
    if (used > kDataSize || Checksum(*block, used) != View(block->checksum, sizeof block->checksum))
        Clear();
}

void CCardCache::Private::Clear() {
    // Drawn before the mark is set, so that a failure here leaves the block as it was. Random
    // markers let a process that remembers an old one notice the loss; counting from 1 again could
    // soon meet the remembered value.
    const ByteVector markers = IASSCU::GenerateNonZeroRandom(sizeof Block::markers);
    Write(kUnfinished, 0, [&](Block& content) {
        auto* bytes = reinterpret_cast<unsigned char*>(&content);
        std::memset(bytes, 0, offsetof(Block, used));
        std::memset(bytes + kBehindUsed, 0, sizeof content - kBehindUsed);
        std::memcpy(bytes + offsetof(Block, markers), markers.begin(), sizeof content.markers);
    });
}

// False when there is no room behind all that a change to `used` bytes writes.
bool CCardCache::Private::KeepCopy(std::uint32_t used) {
    const std::uint32_t now = block->used;
    // Neither the old data nor the new may reach into the copy, which takes `now` + 312 bytes at
    // the end. From 30000 to 35000 bytes the sum is 65312 and fits; from 31000 to 35000 it is
    // 66312, and the write goes ahead without a copy.
    if (now > kDataSize || std::max(now, used) + now + sizeof(Copy) > kDataSize)
        return false;
    auto* const copy = reinterpret_cast<Copy*>(block->data + kDataSize) - 1;
    std::memcpy(copy->beforeData, &*block, sizeof copy->beforeData);
    std::memcpy(copy->behindData, block->checksum, sizeof copy->behindData);
    // The data end where the Copy begins, so Undo finds them by copy->used alone. All this lies
    // beyond the used bytes, so being killed here does no harm to the block.
    std::memcpy(copy->beforeData - now, block->data, now);
    copy->used = now;
    return true;
}

// Who is killed here leaves the copy to the next one.
void CCardCache::Private::Undo() {
    const auto* const copy = reinterpret_cast<const Copy*>(block->data + kDataSize) - 1;
    const std::uint32_t used = copy->used;
    // The old data count at least twice in KeepCopy's sum, so no copy holds more than (65536 -
    // 312) / 2 = 32612 bytes. A greater length is damage: the mark stays, and Follow has the block
    // cleared.
    if (used > (kDataSize - sizeof(Copy)) / 2)
        return;
    auto* const bytes = reinterpret_cast<unsigned char*>(&*block);
    std::memcpy(bytes, copy->beforeData, offsetof(Block, used));
    std::memcpy(bytes + kBehindUsed, copy->beforeData + kBehindUsed,
                sizeof copy->beforeData - kBehindUsed);
    // Within that limit the restored data can't overlap the copy. It stays whole until Finish
    // wipes it, so an undo that was cut short can start again.
    std::memcpy(block->data, copy->beforeData - used, used);
    std::memcpy(block->checksum, copy->behindData, sizeof copy->behindData);
    Finish(used);
}

// `used` is the last to be written: until then the block counts as damaged.
template <typename Edit>
void CCardCache::Private::Write(std::uint32_t mark, std::uint32_t used, Edit edit) {
    // The fences bind the compiler, which may otherwise move the mark behind the edit or the
    // length before it. A writer killed midway could then leave half-changed content under a
    // length that looks finished.
    std::atomic_signal_fence(std::memory_order_seq_cst);
    block->used = mark;
    std::atomic_signal_fence(std::memory_order_seq_cst);
    edit(*block);
    const ByteVector checksum = Checksum(*block, used);
    std::memcpy(block->checksum, checksum.begin(), sizeof block->checksum);
    Finish(used);
}

// The length goes first and the wiping second. Being killed between them leaves old bytes where
// the checksum doesn't reach; in the other order the copy would be wiped while the mark still
// promises it.
void CCardCache::Private::Finish(std::uint32_t used) {
    std::atomic_signal_fence(std::memory_order_seq_cst);
    block->used = used;
    std::atomic_signal_fence(std::memory_order_seq_cst);
    std::memset(block->data + used, 0, kDataSize - used);
}

template <std::size_t Size>
ByteVector CCardCache::Private::Get(SharedNumber Block::*length,
                                    unsigned char (Block::*field)[Size]) {
    const std::uint32_t size = (*block).*length;
    if (size <= Size)
        return View((*block).*field, static_cast<int>(size));
    Clear();
    return ByteVector();
}

template <std::size_t Size>
void CCardCache::Private::Set(SharedNumber Block::*length, unsigned char (Block::*field)[Size],
                              const View& value) {
    Change([&](Block& content) {
        // Goes in as the room in the field and comes out as the length to store. Zeroing the field
        // first removes the tail of a longer value from before.
        int size = Size;
        std::memset(content.*field, 0, Size);
        value.GetByteBuffer(content.*field, &size);
        content.*length = static_cast<std::uint32_t>(size);
    });
}

// Within bounds also when the lock was lost to another process that is writing.
View CCardCache::Private::Data() const {
    return {block->data, static_cast<int>(std::min<std::uint32_t>(block->used, kDataSize))};
}

void CCardCache::Private::SetData(const View& data) {
    const auto size = static_cast<std::uint32_t>(data.size());
    if (size > kDataSize)
        return Clear();
    Change(size, [&](Block& content) {
        int capacity = kDataSize;
        data.GetByteBuffer(content.data, &capacity);
    });
}

template <typename Use>
void CCardCache::Private::UseData(Use use) {
    // Exceptions of `use` end here, also those of a SetData within it: the caller finds an object
    // missing or the cache emptied, and gets no error for a damaged store.
    try {
        use(Data());
    } catch (const VC::CardFrameworkException&) {
        Clear();
    }
}

void CCardCache::Private::Encrypt(ByteVector& value) const {
    // Rounds up to the next multiple of 16 above the length, so that the padding byte has room: 5
    // bytes give 16, 16 give 32, and none give 16.
    const int size = (value.size() / kCipherBlock + 1) * kCipherBlock;
    ByteVector result = ByteVector::WithRoom(size);
    result += value;
    result.Append(kPadding);
    result.resize(size, 0);
    Require(SYS_shm_encrypt(block.Handle(), result.begin(), result.size()) == 0);
    value = std::move(result);
}

void CCardCache::Private::Decrypt(ByteVector& value) const {
    Require(value.size() % kCipherBlock == 0, VC::ExcEncryptedDataInvalid);
    // A field that was never set has no bytes, while an enciphered empty value has 16; both are
    // read as empty.
    if (value.empty())
        return;
    ByteVector result(value);
    Require(SYS_shm_decrypt(block.Handle(), result.begin(), result.size()) == 0);
    int end = result.size() - 1;
    // Searches the last block only. For a value of 5 bytes it goes from index 15 over ten zeros to
    // index 5, finds the padding byte and cuts there. A last block of zeros stops at its first
    // byte and is refused.
    while (end > result.size() - kCipherBlock && result[end] == 0)
        --end;
    Require(result[end] == kPadding, VC::ExcEncryptedDataInvalid);
    result.resize(end, 0);
    value = std::move(result);
}

ByteVector CCardCache::Private::SmState() {
    ByteVector state = Get(&Block::smStateLength, &Block::smState);
    Decrypt(state);
    return state;
}

CBerTlv CCardCache::Private::DataObject(DataTypeTag type, const ByteVector& key) {
    CBerTlv found;
    UseData([&](const View& data) { found = FindRecord(data, type, key); });
    return found;
}

CCardCache::CCardCache(const std::string& name) : m_private(std::make_unique<Private>(name)) {
    m_private->Open();
}

CCardCache::~CCardCache() = default;

void CCardCache::check() {
    m_private->Open()->Check();
}

CCardCache::Traces CCardCache::check(const ByteVector& cardUseKey) {
    const Private::Access cache = m_private->Open();
    cache->Check();
    Traces traces;
    traces.cardUse = cache->DataObject(CardUseData, cardUseKey);
    traces.lastUpdate = cache->Get(&Block::lastUpdateLength, &Block::lastUpdate);
    try {
        traces.smState = cache->SmState();
    } catch (const VC::CardFrameworkException&) {
    }
    // The markers are read last, because the reads above may clear the cache and thereby replace
    // them.
    traces.objectsMarker = cache->block->markers[ObjectsMarker];
    traces.authenticationsMarker = cache->block->markers[AuthenticationsMarker];
    return traces;
}

void CCardCache::clear() {
    m_private->Open()->Clear();
}

std::string CCardCache::uniqueName() const {
    return m_private->block.Name();
}

ByteVector CCardCache::aid() const {
    return m_private->Open()->Get(&Block::aidLength, &Block::aid);
}

void CCardCache::setAid(const ByteVector& aid) {
    Require(!aid.empty() && aid.size() <= static_cast<int>(sizeof Block::aid));
    m_private->Open()->Set(&Block::aidLength, &Block::aid, aid);
}

ByteVector CCardCache::lastUpdate() const {
    return m_private->Open()->Get(&Block::lastUpdateLength, &Block::lastUpdate);
}

void CCardCache::setLastUpdate(const ByteVector& value) {
    Require(!value.empty() && value.size() <= static_cast<int>(sizeof Block::lastUpdate));
    m_private->Open()->Set(&Block::lastUpdateLength, &Block::lastUpdate, value);
}

unsigned CCardCache::marker(MarkerCounter counter) const {
    Require(counter >= 0 && counter < kMarkers);
    return m_private->Open()->block->markers[counter];
}

unsigned CCardCache::updateMarker(MarkerCounter counter) {
    Require(counter >= 0 && counter < kMarkers);
    const Private::Access cache = m_private->Open();
    // 0xFFFFFFFF + 1 wraps to 0, which max turns into 1, so counting can't produce a 0.
    const unsigned next = std::max(cache->block->markers[counter] + 1U, 1U);
    cache->Change([&](Block& block) { block.markers[counter] = next; });
    return next;
}

ByteVector CCardCache::smState() const {
    return m_private->Open()->SmState();
}

void CCardCache::setSmState(const ByteVector& state) {
    Require(state.size() <= kLongestSecret);
    const Private::Access cache = m_private->Open();
    ByteVector encrypted(state);
    // Done before Set begins, so that a failing cipher leaves the stored state untouched.
    cache->Encrypt(encrypted);
    cache->Set(&Block::smStateLength, &Block::smState, encrypted);
}

ByteVector CCardCache::pace() const {
    const Private::Access cache = m_private->Open();
    ByteVector secret = cache->Get(&Block::paceLength, &Block::pace);
    cache->Decrypt(secret);
    return secret;
}

void CCardCache::setPace(const ByteVector& secret) {
    Require(!secret.empty() && secret.size() <= kLongestSecret);
    const Private::Access cache = m_private->Open();
    ByteVector encrypted(secret);
    cache->Encrypt(encrypted);
    cache->Set(&Block::paceLength, &Block::pace, encrypted);
}

int CCardCache::paceType() const {
    return static_cast<int>(m_private->Open()->block->paceType);
}

void CCardCache::setPaceType(const int& type) {
    Require(type >= 0);
    // The field is outside the checksum, but the mark that Change sets still reveals a writer who
    // was killed here.
    m_private->Open()->Change(
        [&](Block& block) { block.paceType = static_cast<std::uint32_t>(type); });
}

bool CCardCache::paceActive() const {
    return m_private->Open()->block->paceActive != 0;
}

void CCardCache::setPaceActive(bool active) {
    m_private->Open()->Change([&](Block& block) { block.paceActive = active ? 1 : 0; });
}

bool CCardCache::getOffCardSessionPin() const {
    return m_private->Open()->block->offCardSessionPin != 0;
}

void CCardCache::setOffCardSessionPin(bool on) {
    m_private->Open()->Change([&](Block& block) { block.offCardSessionPin = on ? 1 : 0; });
}

// That of the first application is the number alone.
ByteVector CCardCache::keyOf(int cia, unsigned char number) {
    ByteVector key;
    // The lengths keep applications apart: number 5 gives the byte 05 for application 0, and 01 05
    // for application 1. Only the low byte of `cia` enters the key, so applications must differ in
    // it.
    if (cia != 0)
        key.Append(static_cast<unsigned char>(cia));
    key.Append(number);
    return key;
}

CBerTlv CCardCache::dataObject(DataTypeTag type, const ByteVector& key) const {
    Require(!key.empty());
    return m_private->Open()->DataObject(type, key);
}

void CCardCache::setDataObject(DataTypeTag type, const ByteVector& key, const CBerTlv& value) {
    Require(!key.empty() && !value.isNull());
    const Private::Access cache = m_private->Open();
    // `data` looks into the block itself, so the new store must be complete in memory of its own
    // before SetData overwrites the block.
    cache->UseData([&](const View& data) { cache->SetData(WithRecord(data, type, key, value)); });
}

void CCardCache::removeDataObject(DataTypeTag type, const ByteVector& key) {
    Require(!key.empty());
    const Private::Access cache = m_private->Open();
    cache->UseData([&](const View& data) {
        // Without a match nothing is written, which spares the copy and the checksum.
        if (const auto rest = WithoutRecord(data, type, key))
            cache->SetData(*rest);
    });
}

void CCardCache::removeDataObjects(DataTypeTag type) {
    const Private::Access cache = m_private->Open();
    cache->UseData([&](const View& data) {
        if (const auto rest = WithoutRecords(data, type))
            cache->SetData(*rest);
    });
}

// The lock keeps other threads from replacing the memory, and with it the key, meanwhile.
void CCardCache::encrypt(ByteVector& value) const {
    m_private->Open()->Encrypt(value);
}

void CCardCache::decrypt(ByteVector& value) const {
    m_private->Open()->Decrypt(value);
}

} // namespace IAS
