#include "IAS/SRC/CardFiles/CioFile.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/CardFiles/ListRewriting.h"
#include "IAS/SRC/CardInformation/CioAuthentication.h"
#include "IAS/SRC/CardInformation/CioCertificate.h"
#include "IAS/SRC/CardInformation/CioDataContainer.h"
#include "IAS/SRC/CardInformation/CioPrivateKey.h"
#include "IAS/SRC/CardInformation/CioPublicKey.h"
#include "IAS/SRC/CardInformation/CioSecretKey.h"
#include "IAS/SRC/CardInformation/IsoSequence.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"

#include <utility>

namespace IAS {

using VC::ByteVector;
using VC::CDerOctet;
using VC::TagClass;

int CCioFile::ChoiceOf(const ByteVector& element) {
    const CDerOctet record(element);
    if (record.Class() == TagClass::Universal)
        return -1;
    VC::Require(record.Class() == TagClass::Context, VC::ExcFormatDecodingError);
    return static_cast<int>(record.TagNumber());
}

ByteVector CCioFile::Tagged(const ByteVector& record, int choice) {
    if (choice == -1)
        return record;
    // Not by the element, which would write a length that it has read in another form.
    ByteVector tagged =
        CDerOctet::IdentOctets(TagClass::Context, true, static_cast<unsigned long>(choice));
    tagged += record.substr(1, record.size());
    return tagged;
}

template <typename Kind>
CCryptoInfoObjectFile<Kind>::~CCryptoInfoObjectFile() {
    try {
        clearCache();
    } catch (...) { // whatever it was, the cache is of no more use to this list
    }
}

template <typename Kind>
void CCryptoInfoObjectFile<Kind>::load(const ByteVector& bytes) {
    const std::set<int> remains = FindRemains(bytes);
    std::vector<Record> records;
    for (const ByteVector& element : IASSCU::getConcatinatedOctets(bytes)) {
        const bool isRecord = remains.count(static_cast<int>(records.size())) == 0;
        records.push_back(isRecord ? Read(element) : Record{element, nullptr, false});
    }
    m_records = std::move(records);
}

template <typename Kind>
typename CCryptoInfoObjectFile<Kind>::Record
CCryptoInfoObjectFile<Kind>::Read(const ByteVector& element) {
    const int choice = ChoiceOf(element);
    try {
        return {element, Kind::create(choice, element), true};
    } catch (const VC::CardFrameworkException&) {
        return {element, nullptr, true};
    }
}

template <typename Kind>
CCryptoInfoObjectFile<Kind>::operator ByteVector() const {
    ByteVector bytes;
    for (const Record& record : m_records)
        bytes += Write(record);
    return bytes;
}

template <typename Kind>
ByteVector CCryptoInfoObjectFile<Kind>::source() const {
    ByteVector bytes;
    for (const Record& record : m_records)
        bytes += record.source;
    return bytes;
}

template <typename Kind>
void CCryptoInfoObjectFile<Kind>::LoadFromCard(const ByteVector& bytes) {
    if (!std::exchange(m_isDamaged, true)) // else the log has it
        TraceUnreadable(bytes);
    load(bytes);
    m_isDamaged = false;
}

// Without the content, which may be private.
template <typename Kind>
void CCryptoInfoObjectFile<Kind>::TraceUnreadable(const ByteVector& bytes) const {
    if (!SCU::Logger::Traces(SCU::Logger::LEVEL_WARNING))
        return;
    const auto next = [&](int end) {
        return CBerTlv::nextObject(bytes, end, CBerTlv::Zeros::AreSkipped);
    };
    for (int start = next(0); start < bytes.size();) {
        const int size = CBerTlv::getBerTlvSize(bytes, static_cast<unsigned long>(start));
        const bool isWhole = size > 0 && size <= bytes.size() - start;
        const int end = isWhole ? start + size : bytes.size();
        if (!isWhole || !CanRead(bytes.substr(start, size)))
            SCU_TRACE(WARNING, "Can't decode " << end - start << " bytes at offset " << start
                                               << " of file " << path().efidOrPath().ToString());
        start = next(end);
    }
}

template <typename Kind>
bool CCryptoInfoObjectFile<Kind>::CanRead(const ByteVector& element) {
    constexpr unsigned char kConstructed = 0x20; // as all records are, but not what changes leave
    try {
        return (element[0] & kConstructed) == 0 || Read(element).object != nullptr;
    } catch (const VC::CardFrameworkException&) {
        return false;
    }
}

template <typename Kind>
ByteVector CCryptoInfoObjectFile<Kind>::Write(const Record& record) {
    if (!record.object)
        return record.source;
    const auto write = [](const Kind& object) { return Tagged(object.encode(), object.choice()); };
    const ByteVector bytes = write(*record.object);
    // What is unchanged keeps its form, whatever that was.
    if (!record.source.empty()) {
        const auto before = Read(record.source).object;
        if (before && write(*before) == bytes)
            return record.source;
    }
    return bytes;
}

template <typename Kind>
void CCryptoInfoObjectFile<Kind>::replace(int number, const Kind& object) {
    Record& record = At(number);
    record.object = object.clone();
    record.isRecord = true;
}

template <typename Kind>
void CCryptoInfoObjectFile<Kind>::remove(int number) {
    At(number);
    m_records.erase(m_records.begin() + number);
}

template class CCryptoInfoObjectFile<CCioPrivateKey>;
template class CCryptoInfoObjectFile<CCioPublicKey>;
template class CCryptoInfoObjectFile<CCioSecretKey>;
template class CCryptoInfoObjectFile<CCioCertificate>;
template class CCryptoInfoObjectFile<CCioDataContainer>;
template class CCryptoInfoObjectFile<CCioAuthentication>;

} // namespace IAS
