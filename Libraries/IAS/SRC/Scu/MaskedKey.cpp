#include "IAS/SRC/Scu/MaskedKey.h"

#include "IAS/SRC/Scu/Random.h"

namespace IASSCU {

namespace {

// Random bytes in two halves. The first byte of each says where in it the masked key and its mask
// start.
constexpr int kHalf = 64;
constexpr int kLongestKey = 32;

int StartIn(const VC::ByteVectorBase& buffer, int half) {
    return half + 1 + buffer[half] % (kHalf - kLongestKey);
}

} // namespace

void CMaskedKey::Set(const VC::ByteVector& key) {
    VC::ByteVector buffer = GenerateRandom(2 * kHalf);
    const int masked = StartIn(buffer, 0);
    const int mask = StartIn(buffer, kHalf);
    for (int i = 0; i < key.size(); ++i)
        buffer[masked + i] = buffer[mask + i] ^ key[i];
    m_buffer = std::move(buffer);
    m_size = key.size();
}

VC::ByteVector CMaskedKey::Get() const {
    VC::ByteVector key = VC::ByteVector::WithRoom(m_size);
    for (int i = 0; i < m_size; ++i)
        key.Append(static_cast<unsigned char>(m_buffer[StartIn(m_buffer, 0) + i] ^
                                              m_buffer[StartIn(m_buffer, kHalf) + i]));
    return key;
}

} // namespace IASSCU
