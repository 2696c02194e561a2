#include "IAS/SRC/SharedState/RecordStore.h"

#include "CoreLib/CardFrameworkException.h"

namespace IAS {

namespace {

using VC::ByteVector;
using VC::Require;
using View = VC::ByteVectorBase;

// The records of a type stand in a container, whose tag is the type.
constexpr unsigned char kRecord = 0x30;
constexpr unsigned char kKey = 0x80;

const unsigned char* End(const View& bytes) {
    return bytes.begin() + bytes.size();
}

View Between(const unsigned char* begin, const unsigned char* end) {
    return {begin, static_cast<int>(end - begin)};
}

// Takes the first object off the bytes.
View TakeObject(View& bytes) {
    const int size = CBerTlv::getBerTlvSize(bytes, 0);
    Require(size > 0 && size <= bytes.size(), VC::ExcFormatDecodingError);
    const View object(bytes.begin(), size);
    bytes = Between(End(object), End(bytes));
    return object;
}

// Of an object whose tag is one byte.
View ValueOf(const View& object) {
    const unsigned char length = object[1];
    const int header = 2 + (length >= 0x80 ? length & 0x7F : 0);
    Require(header <= object.size(), VC::ExcFormatDecodingError);
    return Between(object.begin() + header, End(object));
}

// The only container of a type; empty at the end of the data when there is none.
View FindContainer(View data, int type) {
    View container;
    while (!data.empty()) {
        const View object = TakeObject(data);
        if (object[0] != type)
            continue;
        Require(container.empty(), VC::ExcFormatDecodingError);
        container = object;
    }
    return container.empty() ? data : container;
}

// Where a record is, or would come: `record` is empty then, and so may be the container.
struct Place {
    View container;
    View records; // all of the container
    View record;
    View value; // what follows the record's key
};

Place Find(const View& data, int type, const View& key) {
    const View container = FindContainer(data, type);
    const View records = container.empty() ? container : ValueOf(container);
    View rest = records;
    while (!rest.empty()) {
        const View record = TakeObject(rest);
        if (record[0] != kRecord)
            continue;
        View value = ValueOf(record);
        const View recordKey = TakeObject(value);
        Require(recordKey[0] == kKey, VC::ExcFormatDecodingError);
        if (ValueOf(recordKey) == key)
            return {container, records, record, value};
    }
    return {container, records, rest, rest};
}

// The bytes with a part of them replaced.
ByteVector Replaced(const View& bytes, const View& part, const View& by) {
    ByteVector result = ByteVector::WithRoom(bytes.size() - part.size() + by.size());
    result += Between(bytes.begin(), part.begin());
    result += by;
    result += Between(End(part), End(bytes));
    return result;
}

// With another record, or with none, in the place of the old one.
ByteVector Changed(const View& store, int type, const Place& place, const View& record) {
    const CBerTlv container(static_cast<unsigned long>(type),
                            Replaced(place.records, place.record, record));
    return Replaced(store, place.container, container.octet());
}

} // namespace

CBerTlv FindRecord(const View& store, int type, const View& key) {
    View rest = Find(store, type, key).value;
    if (rest.empty())
        return CBerTlv();
    const View value = TakeObject(rest);
    return rest.empty() ? CBerTlv(ByteVector(value)) : CBerTlv();
}

ByteVector WithRecord(const View& store, int type, const View& key, const CBerTlv& value) {
    CBerTlv record(kRecord, ByteVector());
    record << CBerTlv(kKey, key) << value;
    return Changed(store, type, Find(store, type, key), record.octet());
}

std::optional<ByteVector> WithoutRecord(const View& store, int type, const View& key) {
    const Place place = Find(store, type, key);
    if (place.record.empty())
        return std::nullopt;
    return Changed(store, type, place, View());
}

std::optional<ByteVector> WithoutRecords(const View& store, int type) {
    const View container = FindContainer(store, type);
    if (container.empty())
        return std::nullopt;
    return Replaced(store, container, View());
}

} // namespace IAS
