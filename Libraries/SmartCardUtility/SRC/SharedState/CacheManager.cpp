#include "SmartCardUtility/SRC/SharedState/CacheManager.h"

#include "CoreLib/CardFrameworkException.h"
#include "SmartCardUtility/SRC/Runtime/Config.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <utility>
#include <vector>

namespace SCU {

namespace {

// The segment: its size, the offset of the area that is used next, then areas without gaps. An area
// starts with its length and its key; a free one has an identifier of zeros.
constexpr int kSizeOffset = 0;
constexpr int kNextOffset = 4;
constexpr int kFirstArea = 8;
constexpr int kIdentifierOffset = 4;
constexpr int kPathOffset = 12;
constexpr int kHeadLength = 16;

struct Key {
    std::uint64_t identifier = 0; // 0 for what can't be in the cache
    std::uint32_t path = 0;

    bool operator==(const Key& other) const {
        return identifier == other.identifier && path == other.path;
    }
};

std::uint64_t ToIdentifier(const VC::ByteVectorBase& bytes) {
    std::uint64_t identifier = 0;
    if (bytes.size() == sizeof identifier)
        std::memcpy(&identifier, bytes.begin(), sizeof identifier);
    return identifier;
}

Key ToKey(const VC::ByteVectorBase& path, const VC::ByteVectorBase& identifier) {
    Key key;
    if (path.size() > 4 || (path.size() == 4 && path[2] == 0 && path[3] == 0))
        return key; // it would share the key of another path
    std::copy_n(path.begin(), path.size(), reinterpret_cast<unsigned char*>(&key.path));
    key.identifier = ToIdentifier(identifier);
    return key;
}

struct Area {
    int start;
    int length;
    Key key;
    bool isNext;

    int End() const { return start + length; }
};

class Segment {
public:
    explicit Segment(const SharedMemory& memory)
        : m_data(memory.IsOpen() ? memory.GetBuffer(0) : nullptr), m_length(memory.GetLength()) {}

    // All areas, or none when the segment isn't in order.
    std::vector<Area> Areas() const {
        const int size = Size();
        std::vector<Area> areas;
        bool hasNext = false;
        int start = kFirstArea;
        while (start <= size - kHeadLength) {
            const auto length = Read<std::int32_t>(start);
            if (length < kHeadLength || length > size - start)
                return {};
            const Key key{Read<std::uint64_t>(start + kIdentifierOffset),
                          Read<std::uint32_t>(start + kPathOffset)};
            const bool isNext = start == Read<std::int32_t>(kNextOffset);
            hasNext = hasNext || isNext;
            areas.push_back({start, length, key, isNext});
            start += length;
        }
        return start == size && hasNext ? areas : std::vector<Area>();
    }

    std::optional<SharedCache> Open(const Area& area) const {
        try {
            return SharedCache(m_data + area.start + kHeadLength, area.length - kHeadLength);
        } catch (const VC::CardFrameworkException&) {
            return std::nullopt;
        }
    }

    void Clear() const {
        Write<std::int32_t>(kNextOffset, kFirstArea);
        WriteFreeArea(kFirstArea, m_length - kFirstArea);
        Write<std::int32_t>(kSizeOffset, m_length);
    }

    void Free(const Area& area) const { Write<std::uint64_t>(area.start + kIdentifierOffset, 0); }

    // False for a block that is larger than the whole segment.
    bool Add(const Key& key, const VC::ByteVectorBase& block) const;

private:
    // 0 when the segment can't have the size that it says.
    int Size() const {
        const int size = m_data != nullptr ? Read<std::int32_t>(kSizeOffset) : 0;
        return size >= kFirstArea + kHeadLength && size <= m_length ? size : 0;
    }

    template <typename T>
    T Read(int offset) const {
        T value;
        std::memcpy(&value, m_data + offset, sizeof value);
        return value;
    }
    // The process may be killed between any two writes, so they keep their order.
    template <typename T>
    void Write(int offset, T value) const {
        std::atomic_signal_fence(std::memory_order_seq_cst);
        std::memcpy(m_data + offset, &value, sizeof value);
        std::atomic_signal_fence(std::memory_order_seq_cst);
    }
    void WriteFreeArea(int start, int length) const {
        Write<std::uint64_t>(start + kIdentifierOffset, 0);
        Write<std::uint32_t>(start + kPathOffset, 0);
        Write<std::int32_t>(start, length);
    }

    unsigned char* m_data;
    int m_length;
};

bool Segment::Add(const Key& key, const VC::ByteVectorBase& block) const {
    std::vector<Area> areas = Areas();
    if (areas.empty()) {
        SCU_TRACE(ERROR, "!!!!!!\t\tCacheMnger                   "
                         "-> AddCache: ERROR: GetBuffer( *cursor) is NULL");
        Clear();
        areas = {{kFirstArea, m_length - kFirstArea, {}, true}};
    }
    const int size = areas.back().End();
    const int length = block.size() + kHeadLength;
    const int needed = length + kHeadLength; // a free area follows
    if (needed > size - kFirstArea)
        return false;

    auto area = std::find_if(areas.begin(), areas.end(), [](const Area& a) { return a.isNext; });
    if (needed > size - area->start)
        area = areas.begin();
    const int start = area->start;
    while (area->End() - start < needed)
        ++area;
    const int end = area->End();

    // At every moment the areas have no gaps, and the file is found only when it is complete.
    Write<std::int32_t>(kNextOffset, start);
    WriteFreeArea(start, end - start);
    WriteFreeArea(start + length, end - start - length);
    std::memcpy(m_data + start + kHeadLength, block.begin(),
                static_cast<std::size_t>(block.size()));
    Write(start + kPathOffset, key.path);
    Write<std::int32_t>(start, length);
    Write<std::int32_t>(kNextOffset, start + length);
    Write(start + kIdentifierOffset, key.identifier);
    return true;
}

std::optional<SharedCache> Find(const Segment& segment, const Key& key) {
    if (key.identifier == 0)
        return std::nullopt;
    for (const Area& area : segment.Areas()) {
        if (!(area.key == key))
            continue;
        if (std::optional<SharedCache> file = segment.Open(area))
            return file;
    }
    return std::nullopt;
}

// Brings a segment that was just joined in order.
void Prepare(SharedMemory& memory) {
    if (memory.GetLength() < kFirstArea + kHeadLength)
        return memory.Disconnect();
    const Segment segment(memory);
    if (segment.Areas().empty())
        segment.Clear();
}

// Under the lock.
Segment Current(SharedMemory& memory) {
    if (memory.Renew())
        Prepare(memory);
    return Segment(memory);
}

} // namespace

CacheManager::CacheManager() : m_synchronize("Sem_PTX50_SCU_CacheManager") {
    constexpr int kKilobyte = 1024;
    const int size = std::min(Config::CacheSize(), 2048) * kKilobyte;
    const Lock lock(m_synchronize);
    try {
        m_memory.Connect("Shm_PTX50_SCU_Cache", size);
    } catch (const VC::CardFrameworkException&) {
        SCU_TRACE(DEBUG, "\t\tCacheMnger                   -> Failed to connect to shared mmemory");
        return;
    }
    Prepare(m_memory);
    SCU_TRACE(DEBUG, "\t\tCacheMnger                   -> Max cache size = 0x" << std::hex << size);
}

CacheManager::~CacheManager() {
    try {
        const Lock lock(m_synchronize);
        m_memory.Disconnect();
    } catch (const VC::CardFrameworkException&) {
        // Disconnects without the lock.
    }
}

bool CacheManager::IsCacheExist(const VC::ByteVectorBase& path,
                                const VC::ByteVectorBase& identifier) {
    const Lock lock(m_synchronize);
    const bool exists = Find(Current(m_memory), ToKey(path, identifier)).has_value();
    SCU_TRACE(DEBUG, "\t\tCacheMnger                   <- IsCacheExist(csn="
                         << identifier << ", path=" << path
                         << ") = " << (exists ? "true" : "false"));
    return exists;
}

std::optional<SharedCache> CacheManager::GetCache(const VC::ByteVectorBase& path,
                                                  const VC::ByteVectorBase& identifier) {
    auto lock = std::make_unique<Lock>(m_synchronize);
    std::optional<SharedCache> file = Find(Current(m_memory), ToKey(path, identifier));
    if (file)
        file->Keep(std::move(lock));
    return file;
}

bool CacheManager::AddCache(const VC::ByteVectorBase& path, const VC::ByteVectorBase& identifier,
                            const FCI& fci) {
    const Key key = ToKey(path, identifier);
    if (key.identifier == 0)
        return false;
    VC::ByteVector block;
    try {
        block = SharedCache::MakeBlock(fci);
    } catch (const VC::CardFrameworkException&) {
        return false;
    }
    const Lock lock(m_synchronize);
    const Segment segment = Current(m_memory);
    if (!m_memory.IsOpen())
        return false;
    // Another process may have been quicker. A second copy would come to light, out of date, when
    // the first one goes.
    if (Find(segment, key))
        return true;
    const bool isAdded = segment.Add(key, block);
    SCU_TRACE(DEBUG, "\t\tCacheMnger                   -> AddCache(csn="
                         << identifier << ", path=" << path << ", size=0x" << std::hex
                         << fci.GetFileSize() << ")" << (isAdded ? "" : ": too large"));
    return isAdded;
}

void CacheManager::FlushCache(const VC::ByteVectorBase& identifier) {
    const std::uint64_t wanted = ToIdentifier(identifier);
    if (wanted == 0)
        return;
    const Lock lock(m_synchronize);
    const Segment segment = Current(m_memory);
    for (const Area& area : segment.Areas()) {
        if (area.key.identifier != wanted)
            continue;
        SCU_TRACE(DEBUG,
                  "\t\tCacheMnger                   -> FlushCache(\"" << identifier << "\")");
        segment.Free(area);
    }
}

void CacheManager::FlushAllCaches() {
    const Lock lock(m_synchronize);
    SCU_TRACE(DEBUG, "\t\tCacheMnger                   -> FlushAllCaches()");
    const Segment segment = Current(m_memory);
    if (m_memory.IsOpen())
        segment.Clear();
}

} // namespace SCU
