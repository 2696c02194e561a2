#include "SmartCardUtility/SRC/SharedState/SharedCache.h"

#include "CoreLib/CardFrameworkException.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Values/BerTLV.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <string>
#include <vector>

namespace SCU {

namespace {

// A file in the cache is one element with what the card said about the file, the flags of its
// blocks and its bytes.
constexpr unsigned char kFileTag = 0x20;
constexpr unsigned char kFlagsTag = 0x51;
constexpr unsigned char kDataTag = 0x52;

struct Element {
    int start = 0;
    int value = 0;
    int end = 0;
};

// Only finds the element: BerTLV would copy the whole file.
Element ElementAt(const VC::ByteVectorBase& bytes, int start) {
    int pos = start;
    const Tag tag(bytes, pos);
    const int length = BerTLV::ReadLength(bytes, pos);
    return {start, pos, pos + length};
}

// An empty file has one block too.
int BlockCount(int length) {
    return (length - 1) / s_BlockSize + 1;
}

std::string BlockList(int first, int end) {
    std::string text;
    for (int block = first; block < end; ++block)
        text += "block" + std::to_string(block) + ", ";
    return text;
}

} // namespace

VC::ByteVector SharedCache::MakeBlock(const FCI& fci) {
    const unsigned char zero = 0;
    const int length = fci.GetFileSize();
    BerTLV file(Tag(kFileTag), fci);
    file.add(BerTLV(Tag(kFlagsTag), VC::ByteVector(zero, BlockCount(length))));
    file.add(BerTLV(Tag(kDataTag), VC::ByteVector(zero, length)));
    return file.ToByteVector();
}

SharedCache::SharedCache(unsigned char* block, int size) {
    const VC::ByteVectorBase bytes(block, size);
    const Element file = ElementAt(bytes, 0);
    // The card may have used the same tags, but ours are the last ones.
    Element flags, data;
    for (int pos = file.value; pos < file.end; pos = data.end) {
        flags = data;
        data = ElementAt(bytes, pos);
    }
    m_length = data.end - data.value;
    if (block[0] != kFileTag || block[flags.start] != kFlagsTag || block[data.start] != kDataTag ||
        data.end != size || m_length > UINT16_MAX ||
        flags.end - flags.value != BlockCount(m_length))
        throw VC::CardFrameworkException("Invalid Cached data in shared memory.");
    m_controlInformation.SetView(block + file.value, flags.start - file.value);
    m_flags = block + flags.value;
    m_data = block + data.value;
}

VC::ByteVector SharedCache::GetFileCtrlInfo() const {
    SCU_TRACE(DEBUG,
              "\t\tCache                        <- GetFileCtrlInfo() = " << m_controlInformation);
    return m_controlInformation;
}

bool SharedCache::IsCacheInit(std::uint16_t offset, std::uint16_t length) const {
    const int first = offset / s_BlockSize;
    const int end = std::max(first + 1, BlockCount(offset + length));
    const bool isKnown = offset < m_length && end <= BlockCount(m_length) &&
                         std::find(m_flags + first, m_flags + end, 0) == m_flags + end;
    SCU_TRACE(DEBUG, "\t\tCache                        <- IsCacheInit(offset=0x"
                         << std::hex << offset << ", length=0x" << length
                         << ") = " << (isKnown ? "true" : "false"));
    return isKnown;
}

VC::ByteVector SharedCache::GetCache(std::uint16_t offset, std::uint16_t length) const {
    const int available = std::max(m_length - offset, 0);
    const VC::ByteVectorBase bytes(m_data + std::min<int>(offset, m_length),
                                   std::min<int>(length == 0 ? s_BlockSize : length, available));
    SCU_TRACE(DEBUG, "\t\tCache                        <- GetCache(offset=0x"
                         << std::hex << offset << ", length=0x" << bytes.size() << ")");
    return bytes;
}

void SharedCache::AddToCache(std::uint16_t offset, const VC::ByteVectorBase& data) {
    const int length = std::min(data.size(), m_length - offset);
    if (length <= 0)
        return;
    const int end = offset + length;
    const int firstTouched = offset / s_BlockSize;
    const int firstWhole = (offset + s_BlockSize - 1) / s_BlockSize;
    const int endWhole = end == m_length ? BlockCount(m_length) : end / s_BlockSize;
    std::vector<unsigned char> flags(m_flags + firstTouched, m_flags + BlockCount(end));
    for (int block = firstWhole; block < endWhole; ++block)
        flags[static_cast<std::size_t>(block - firstTouched)] = 1;

    // Should the process be killed half-way, nobody may take these blocks for known.
    std::memset(m_flags + firstTouched, 0, flags.size());
    std::atomic_signal_fence(std::memory_order_seq_cst);
    std::memcpy(m_data + offset, data.begin(), static_cast<std::size_t>(length));
    std::atomic_signal_fence(std::memory_order_seq_cst);
    std::copy(flags.begin(), flags.end(), m_flags + firstTouched);
    SCU_TRACE(DEBUG, "\t\tCache                        -> AddToCache("
                         << BlockList(firstWhole, endWhole) << "offset=0x" << std::hex << offset
                         << ", length=0x" << data.size() << ")");
}

VC::ByteVector SharedCache::TakeBlocks(std::uint16_t offset, std::uint16_t length) {
    const int first = offset / s_BlockSize;
    const int end = std::min(BlockCount(offset + std::max<int>(length, 1)), BlockCount(m_length));
    if (first >= end)
        return VC::ByteVector();
    const int start = first * s_BlockSize;
    const auto size = static_cast<std::uint16_t>(std::min(end * s_BlockSize, m_length) - start);
    const bool isKnown = std::find(m_flags + first, m_flags + end, 0) == m_flags + end;
    const VC::ByteVector bytes =
        isKnown && size > 0 ? GetCache(static_cast<std::uint16_t>(start), size) : VC::ByteVector();
    std::fill(m_flags + first, m_flags + end, 0);
    return bytes;
}

} // namespace SCU
