/*
 * Stores a number together with the marker it was told under, as one value in the card cache, and
 * gives it back only for an equal marker. Stale numbers needn't be removed: after a marker changes
 * from 7 to 8, Get(8) ignores what Set(7, ...) stored.
 */
#include "IAS/SRC/SharedState/MarkedNumber.h"

#include <cstdint>
#include <cstring>

namespace IAS {

namespace {

struct Record {
    std::uint32_t marker;
    std::int32_t number;
};

} // namespace

std::optional<int> MarkedNumber::Get(unsigned marker) const {
    const CBerTlv stored = m_cache.dataObject(m_type, m_key);
    if (stored.isNull())
        return {};
    const VC::ByteVector value = stored.data();
    Record record{};
    // A value of another length can't be a Record and counts as not stored.
    if (value.size() != static_cast<int>(sizeof record))
        return {};
    std::memcpy(&record, value.begin(), sizeof record);
    return record.marker == marker ? std::optional<int>(record.number) : std::nullopt;
}

void MarkedNumber::Set(unsigned marker, int number) {
    const Record record{marker, number};
    const auto* const bytes = reinterpret_cast<const unsigned char*>(&record);
    m_cache.setDataObject(m_type, m_key, CBerTlv(0x04, VC::ByteVector(bytes, sizeof record)));
}

void MarkedNumber::Forget() {
    m_cache.removeDataObject(m_type, m_key);
}

} // namespace IAS
