// One card file in the cache of card files.
#pragma once

#include "SmartCardUtility/SRC/SharedState/Synchronize.h"
#include "SmartCardUtility/SRC/Values/FCI.h"

#include <cstdint>
#include <memory>
#include <utility>

namespace SCU {

// The cache knows for each block of that many bytes whether it has it.
constexpr std::uint16_t s_BlockSize = 238;

// A view of the file in shared memory, to be had from CacheManager::GetCache. It holds the cache's
// lock for its whole life: the thread that got it ends it soon, and before the manager goes.
//
// Ranges may reach past the end of the file, which keeps its length.
class SharedCache {
public:
    int GetLength() const { return m_length; }
    // What the card said about the file.
    VC::ByteVector GetFileCtrlInfo() const;

    // Whether the cache has every block that the range touches; for length 0 the block at offset.
    // False when the range starts behind the file.
    bool IsCacheInit(std::uint16_t offset, std::uint16_t length) const;
    // The bytes of the range, or of s_BlockSize bytes for length 0. Where IsCacheInit doesn't know
    // them they are zeros, or what was stored there last.
    VC::ByteVector GetCache(std::uint16_t offset, std::uint16_t length) const;

    // Stores what the card has there. Blocks of which the cache gets only a part stay unknown.
    void AddToCache(std::uint16_t offset, const VC::ByteVectorBase& data);
    // Forgets the blocks that the range touches, before the card changes them. Gives their bytes,
    // from the start of the first one, if the cache had them all.
    VC::ByteVector TakeBlocks(std::uint16_t offset, std::uint16_t length);

    // For the manager: how a file of which only the control information is known lies in memory,
    // the view of such memory, and the lock that the view is to hold. The first two throw
    // VC::CardFrameworkException for bytes that can't be read.
    static VC::ByteVector MakeBlock(const FCI& fci);
    SharedCache(unsigned char* block, int size);
    void Keep(std::unique_ptr<Lock> lock) { m_lock = std::move(lock); }

private:
    VC::ByteVectorBase m_controlInformation;
    unsigned char* m_flags; // one for each block
    unsigned char* m_data;
    int m_length;
    std::unique_ptr<Lock> m_lock;
};

} // namespace SCU
