#include "TokenPKCS15/TokenGeneric/Classes/PinCache.h"

#include "CryptoTools/SecretBytes.h"

#include <algorithm>
#include <cstddef>
#include <utility>

namespace {

using Hold = SharedTable::Hold;
using PinBlock = crypto::SecretBytes<512>;

// The layout that all processes rely on.
struct SPinCacheEntry {
    unsigned char pinBlock[512];
    std::uint64_t pinBlockLen; // 512, or 0 without a PIN
    unsigned char pinRef;      // 0 in a free entry
    unsigned char owner[7];
    std::int64_t triesLeft;
    unsigned char lastVerifyOk;
    unsigned char pinInitialized; // kIsInitialized to kIsUnmarked, or 0 when nobody knows
    unsigned char triesValid;
    unsigned char reserved;
    std::uint32_t insertion;
    std::uint64_t freshness;
};
static_assert(sizeof(SPinCacheEntry) == 552 && offsetof(SPinCacheEntry, pinRef) == 520 &&
              offsetof(SPinCacheEntry, triesLeft) == 528 &&
              offsetof(SPinCacheEntry, insertion) == 540);

constexpr unsigned char kIsInitialized = 1;
constexpr unsigned char kIsFirst = 2;
constexpr unsigned char kIsUnmarked = 3; // initialized, too

constexpr int kEntries = 16;
constexpr int kEntryLength = sizeof(SPinCacheEntry);
constexpr int kBlockLength = kEntries * kEntryLength;
constexpr int kTableLength = CardBlocks::kCount * kBlockLength;
static_assert(kTableLength == 0x22800);

// The first two entries have the card's identity between their fields.
constexpr CardBlocks kBlocks = {kBlockLength, 0, offsetof(SPinCacheEntry, owner),
                                kEntryLength + offsetof(SPinCacheEntry, owner),
                                offsetof(SPinCacheEntry, insertion)};

void Forget(SPinCacheEntry& entry) {
    std::fill(std::begin(entry.pinBlock), std::end(entry.pinBlock), 0);
    entry.pinBlockLen = 0;
    entry.triesLeft = -1;
    entry.lastVerifyOk = entry.triesValid = 0;
}

void ClearTries(Hold& table, int block) {
    for (int i = 0; i < kEntries; ++i)
        table.Write(block + i * kEntryLength + offsetof(SPinCacheEntry, triesLeft),
                    std::int64_t{-1});
}

// Whoever dies meanwhile must not leave half a PIN, which others would present to the card.
void Write(Hold& table, int offset, SPinCacheEntry entry) {
    constexpr int kLength = offsetof(SPinCacheEntry, pinBlockLen);
    const std::uint64_t length = std::exchange(entry.pinBlockLen, 0);
    table.Write(offset + kLength, entry.pinBlockLen);
    table.Write(offset, entry);
    table.Write(offset + kLength, length);
}

int FindEntry(const Hold& table, int block, unsigned char pinRef) {
    for (int i = 0; i < kEntries; ++i) {
        const int entry = block + i * kEntryLength;
        if (table.Read<unsigned char>(entry + offsetof(SPinCacheEntry, pinRef)) == pinRef)
            return entry;
    }
    return -1;
}

bool Encipher(const Hold& table, const VC::ByteVectorBase& pin, PinBlock& block) {
    constexpr unsigned char kMark = 0x80;
    std::copy_n(pin.begin(), pin.size(), block.bytes);
    block.bytes[pin.size()] = kMark;
    return SYS_shm_encrypt(table.Memory(), block.bytes, sizeof block.bytes) == 0;
}

// PINs without the highest bit in their reference are the same for all applications of a card.
constexpr unsigned char kOfApplication = 0x80;
CardIdentity OwnerOf(unsigned char pinRef, CardIdentity card) {
    if ((pinRef & kOfApplication) == 0)
        card.application = card.card;
    return card;
}

std::optional<SPinCacheEntry> ReadEntry(const Hold& table, const CardIdentity& card,
                                        unsigned char pinRef) {
    const int block = table && pinRef != 0 ? kBlocks.Find(table, OwnerOf(pinRef, card)) : -1;
    const int offset = block >= 0 ? FindEntry(table, block, pinRef) : -1;
    return offset >= 0 ? std::optional(table.Read<SPinCacheEntry>(offset)) : std::nullopt;
}

// The mark is the last byte that isn't zero.
VC::ByteVector Decipher(const Hold& table, PinBlock& block) {
    if (SYS_shm_decrypt(table.Memory(), block.bytes, sizeof block.bytes) != 0)
        return VC::ByteVector();
    int length = sizeof block.bytes;
    while (length > 0 && block.bytes[length - 1] == 0)
        --length;
    if (length == 0 || block.bytes[length - 1] != 0x80)
        return VC::ByteVector();
    return VC::ByteVector(block.bytes, length - 1, 0);
}

} // namespace

PinCache::PinCache() : m_table("Gjhl7IyvogUlhcuzw", kTableLength) {}

template <typename Work>
CK_RV PinCache::OnEntry(const CardIdentity& card, unsigned char pinRef, bool mayTake, Work work) {
    Hold table = m_table.Take();
    if (!table || card.IsEmpty() || pinRef == 0)
        return CKR_GENERAL_ERROR;
    bool isNew = false;
    const CardIdentity owner = OwnerOf(pinRef, card);
    const int block =
        mayTake ? kBlocks.FindOrTake(table, owner, &isNew) : kBlocks.Find(table, owner);
    if (block < 0)
        return mayTake ? CKR_HOST_MEMORY : CKR_GENERAL_ERROR;
    if (isNew)
        ClearTries(table, block);
    int offset = FindEntry(table, block, pinRef);
    if (offset < 0 && mayTake)
        offset = FindEntry(table, block, 0);
    if (offset < 0)
        return mayTake ? CKR_HOST_MEMORY : CKR_GENERAL_ERROR;
    SPinCacheEntry entry = table.Read<SPinCacheEntry>(offset);
    entry.pinRef = pinRef;
    const CK_RV rv = work(table, entry);
    if (rv == CKR_OK)
        Write(table, offset, entry);
    return rv;
}

// ---- What is known ----

std::optional<PinState> PinCache::Get(const CardIdentity& card, unsigned char pinRef) {
    const auto entry = ReadEntry(m_table.Take(), card, pinRef);
    if (!entry)
        return std::nullopt;
    PinState state;
    if (entry->triesValid == 1)
        state.triesLeft = static_cast<CK_ULONG>(entry->triesLeft);
    state.lastVerifyOk = entry->lastVerifyOk == 1;
    if (entry->pinInitialized >= kIsInitialized && entry->pinInitialized <= kIsUnmarked)
        state.isInitialized = entry->pinInitialized != kIsFirst;
    state.isMarkMissing = entry->pinInitialized == kIsUnmarked;
    state.freshness = entry->freshness;
    return state;
}

VC::ByteVector PinCache::GetPin(const CardIdentity& card, unsigned char pinRef) {
    const Hold table = m_table.Take();
    const auto entry = ReadEntry(table, card, pinRef);
    PinBlock block;
    if (!entry || entry->pinBlockLen != sizeof block.bytes)
        return VC::ByteVector();
    std::copy_n(entry->pinBlock, sizeof block.bytes, block.bytes);
    return Decipher(table, block);
}

CK_RV PinCache::StorePin(const CardIdentity& card, unsigned char pinRef,
                         const VC::ByteVectorBase& pin) {
    if (pin.size() > kLongestPin)
        return CKR_HOST_MEMORY;
    return OnEntry(card, pinRef, true, [&](const Hold& table, SPinCacheEntry& entry) -> CK_RV {
        PinBlock block;
        entry.pinBlockLen = pin.empty() ? 0 : sizeof block.bytes;
        if (!pin.empty() && !Encipher(table, pin, block))
            return CKR_GENERAL_ERROR;
        std::copy_n(block.bytes, sizeof block.bytes, entry.pinBlock);
        return CKR_OK;
    });
}

CK_RV PinCache::StoreTries(const CardIdentity& card, unsigned char pinRef, bool verified,
                           CK_ULONG tries) {
    return OnEntry(card, pinRef, true, [&](const Hold&, SPinCacheEntry& entry) {
        entry.lastVerifyOk = verified;
        entry.triesLeft = static_cast<std::int64_t>(tries);
        entry.triesValid = 1;
        return CKR_OK;
    });
}

CK_RV PinCache::StoreInitialized(const CardIdentity& card, unsigned char pinRef,
                                 bool isInitialized) {
    return OnEntry(card, pinRef, true, [&](const Hold&, SPinCacheEntry& entry) {
        entry.pinInitialized = isInitialized ? kIsInitialized : kIsFirst;
        return CKR_OK;
    });
}

CK_RV PinCache::StoreMarkMissing(const CardIdentity& card, unsigned char pinRef) {
    return OnEntry(card, pinRef, true, [](const Hold&, SPinCacheEntry& entry) {
        entry.pinInitialized = kIsUnmarked;
        return CKR_OK;
    });
}

CK_RV PinCache::IncrementFreshness(const CardIdentity& card, unsigned char pinRef) {
    return OnEntry(card, pinRef, false, [&](const Hold&, SPinCacheEntry& entry) {
        ++entry.freshness;
        return CKR_OK;
    });
}

// ---- Forgetting ----

void PinCache::DeletePin(const CardIdentity& card, unsigned char pinRef) {
    OnEntry(card, pinRef, false, [](const Hold&, SPinCacheEntry& entry) {
        Forget(entry);
        return CKR_OK;
    });
}

void PinCache::DeleteAllPins(const CardIdentity& card) {
    Hold table = m_table.TakeIfThere();
    for (const int kind : {0, int{kOfApplication}}) {
        const int block =
            table ? kBlocks.Find(table, OwnerOf(static_cast<unsigned char>(kind), card)) : -1;
        for (int i = 0; block >= 0 && i < kEntries; ++i) {
            const int offset = block + i * kEntryLength;
            SPinCacheEntry entry = table.Read<SPinCacheEntry>(offset);
            Forget(entry);
            Write(table, offset, entry);
        }
    }
}

void PinCache::ForgetCards(const std::string& reader, std::uint32_t insertion) {
    if (Hold table = m_table.TakeIfThere())
        kBlocks.Forget(table, CardIdentity::HashOf(reader), insertion);
}

// ---- Secrets elsewhere ----

VC::ByteVector PinCache::Seal(const VC::ByteVectorBase& secret) {
    const Hold table = m_table.Take();
    PinBlock block;
    if (!table || secret.size() > kLongestSealed || !Encipher(table, secret, block))
        return VC::ByteVector();
    return VC::ByteVector(block.bytes, sizeof block.bytes, 0);
}

VC::ByteVector PinCache::Open(const VC::ByteVector& sealed) {
    const Hold table = m_table.Take();
    PinBlock block;
    if (!table || sealed.size() != sizeof block.bytes)
        return VC::ByteVector();
    std::copy_n(sealed.begin(), sealed.size(), block.bytes);
    VC::ByteVector secret = Decipher(table, block);
    return secret.size() <= kLongestSealed ? secret : VC::ByteVector();
}
