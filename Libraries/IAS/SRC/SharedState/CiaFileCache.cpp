/*
 * Keeps the control parameters of card files, and their content once it was read, as records in
 * the card cache's store. create begins a record, putData adds the content to an existing one, and
 * the getters take the parts out again.
 */
#include "IAS/SRC/SharedState/CiaFileCache.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/SharedState/CardCache.h"

namespace IAS {

namespace {

using VC::ByteVector;

constexpr unsigned long kRecord = 0x30;
constexpr unsigned long kFcp = 0x80;
constexpr unsigned long kContent = 0x81;

// Holds the parameters alone. create stores it like this, so creating a file again drops the
// content kept under its key.
CBerTlv RecordOf(const ByteVector& fcp) {
    CBerTlv record(kRecord, ByteVector());
    record << CBerTlv(kFcp, fcp);
    return record;
}

// Null when there is none.
CBerTlv Find(const CCardCache& cache, const ByteVector& key) {
    CBerTlv record = cache.dataObject(CCardCache::FileData, key);
    VC::Require(record.isNull() || record.tag() == kRecord);
    return record;
}

ByteVector FcpOf(const CBerTlv& record) {
    const CBerTlv fcp = record.getSubTlv(kFcp);
    VC::Require(!fcp.isNull());
    return fcp.data();
}

} // namespace

void CCiaFileCache::create(const ByteVector& key, const CFileControlParameters& fcp) {
    m_cache.setDataObject(CCardCache::FileData, key, RecordOf(fcp));
}

bool CCiaFileCache::putData(const ByteVector& key, const ByteVector& data) {
    const CBerTlv old = Find(m_cache, key);
    if (old.isNull())
        return false;
    // Built anew from the old parameters, so that new content replaces the old and doesn't stand
    // beside it.
    CBerTlv record = RecordOf(FcpOf(old));
    record << CBerTlv(kContent, data);
    m_cache.setDataObject(CCardCache::FileData, key, record);
    // Says that the file was known, not that the data can be read back: a record that doesn't fit
    // clears the cache.
    return true;
}

bool CCiaFileCache::getFcp(const ByteVector& key, CFileControlParameters& fcp) const {
    const CBerTlv record = Find(m_cache, key);
    if (record.isNull())
        return false;
    fcp = FcpOf(record);
    return true;
}

bool CCiaFileCache::getData(const ByteVector& key, ByteVector& data) const {
    const CBerTlv record = Find(m_cache, key);
    if (record.isNull())
        return false;
    const CBerTlv content = record.getSubTlv(kContent);
    // The file was created but its content not yet put; `data` stays as it was.
    if (content.isNull())
        return false;
    data = content.data();
    return true;
}

void CCiaFileCache::purge(const ByteVector& key) {
    m_cache.removeDataObject(CCardCache::FileData, key);
}

} // namespace IAS
