// Lets all processes that use a card read each of its files only once.
#pragma once

#include "IAS/SRC/CardFiles/CiaFile.h"

namespace IAS {

class CCardCache;

// What it knows is in the card cache, which must outlive it; any thread may use it. An empty key,
// and a record that another kind of program has written, throw VC::CardFrameworkException "An
// unknown error occurred.".
class CCiaFileCache : public CCiaFile::ICache {
public:
    explicit CCiaFileCache(CCardCache& cache) : m_cache(cache) {}

    void create(const VC::ByteVector& key, const CFileControlParameters& fcp) override;
    bool putData(const VC::ByteVector& key, const VC::ByteVector& data) override;
    bool getFcp(const VC::ByteVector& key, CFileControlParameters& fcp) const override;
    bool getData(const VC::ByteVector& key, VC::ByteVector& data) const override;
    void purge(const VC::ByteVector& key) override;

private:
    CCardCache& m_cache;
};

} // namespace IAS
