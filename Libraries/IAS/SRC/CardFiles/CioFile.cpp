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
