// The contents of card files, kept for all processes so that each file is read only once.
//
// A file goes under its card's 8-byte identifier and its path. Paths of more than four bytes are
// never cached: no two files may share a place.
#pragma once

#include "SmartCardUtility/SRC/SharedState/SharedCache.h"
#include "SmartCardUtility/SRC/SharedState/SharedMemory.h"
#include "SmartCardUtility/SRC/SharedState/Synchronize.h"
#include "SmartCardUtility/SRC/Values/FCI.h"

#include <optional>

namespace SCU {

// Each operation holds the cache's lock, and so does the view of a file that GetCache gives: while
// a thread has one, it must not call the cache again, nor talk to the card. They throw
// SharingException when the system refuses the lock.
class CacheManager {
public:
    // Without shared memory nothing is cached.
    CacheManager();
    ~CacheManager();

    bool IsCacheExist(const VC::ByteVectorBase& path, const VC::ByteVectorBase& identifier);
    // Nothing when there is none; another process may have needed the room.
    std::optional<SharedCache> GetCache(const VC::ByteVectorBase& path,
                                        const VC::ByteVectorBase& identifier);
    // Makes room for a file, at the cost of the oldest ones; a file that is there stays as it is.
    // False when it isn't one to be cached: its path is too long, what the card says about it can't
    // be read, or the file is larger than the whole cache.
    bool AddCache(const VC::ByteVectorBase& path, const VC::ByteVectorBase& identifier,
                  const FCI& fci);
    // Forget one card's files, or everything. They may have other lengths now.
    void FlushCache(const VC::ByteVectorBase& identifier);
    void FlushAllCaches();

private:
    Synchronize m_synchronize;
    SharedMemory m_memory;
};

} // namespace SCU
