// Numbers that a card has told, for all processes until a marker says that they may have changed.
#pragma once

#include "IAS/SRC/SharedState/CardCache.h"

#include <optional>
#include <utility>

namespace IAS {

class MarkedNumber {
public:
    // One of the cache's store, which must outlive the object.
    MarkedNumber(CCardCache& cache, CCardCache::DataTypeTag type, VC::ByteVector key)
        : m_cache(cache), m_type(type), m_key(std::move(key)) {}

    // Nothing when it was told under another value of the marker, or never.
    std::optional<int> Get(unsigned marker) const;
    // The marker is that from before the card was asked.
    void Set(unsigned marker, int number);
    void Forget();

private:
    CCardCache& m_cache;
    const CCardCache::DataTypeTag m_type;
    const VC::ByteVector m_key;
};

} // namespace IAS
