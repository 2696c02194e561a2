#include "TokenPKCS15/Classes/DirectoryEntry.h"

#include "CoreLib/CardFrameworkException.h"
#include "TokenPKCS15/Classes/CardFiles.h"

#include <algorithm>
#include <new>

using VC::ByteVector;
using VC::ByteVectorBase;

namespace {

// As the codec frees them.
template <typename Record>
void* NewRecord() {
    void* const memory = std::malloc(sizeof(Record));
    if (memory == nullptr)
        throw std::bad_alloc();
    return new (memory) Record();
}

template <typename Value>
ByteVector Bytes(const Value& value) {
    return {value.value, static_cast<long>(value.length)};
}

template <typename Value>
void SetBytes(Value& value, const ByteVectorBase& bytes) {
    value.length = std::min(sizeof value.value, static_cast<std::size_t>(bytes.size()));
    std::copy_n(bytes.begin(), value.length, value.value);
}

} // namespace

struct DirectoryEntry::Kind {
    CK_OBJECT_CLASS objectClass;
    int type;
    void* (*create)();
    int (*decode)(P15CardRecord*, cc_pkcs15_object*, const std::uint8_t**, std::size_t*);
    int (*encode)(CodecContext*, const cc_pkcs15_object*, std::uint8_t**, std::size_t*);
};

const DirectoryEntry::Kind& DirectoryEntry::KindOf(CK_OBJECT_CLASS objectClass) {
    static constexpr Kind kKinds[] = {
        {CKO_DATA, OBJECT_DATA, NewRecord<DataObjectInfoRecord>, cc_pkcs15_decode_dodf_entry,
         cc_pkcs15_encode_dodf_entry},
        {CKO_CERTIFICATE, OBJECT_X509_CERTIFICATE, NewRecord<CertInfoRecord>,
         cc_pkcs15_decode_cdf_entry, cc_pkcs15_encode_cdf_entry},
        {CKO_PUBLIC_KEY, OBJECT_PUBLIC_RSA_KEY, NewRecord<KeyInfoRecord>,
         cc_pkcs15_decode_pukdf_entry, cc_pkcs15_encode_pukdf_entry},
        {CKO_PRIVATE_KEY, OBJECT_PRIVATE_RSA_KEY, NewRecord<KeyInfoRecord>,
         cc_pkcs15_decode_prkdf_entry, cc_pkcs15_encode_prkdf_entry},
    };
    const auto* const kind =
        std::find_if(std::begin(kKinds), std::end(kKinds),
                     [&](const Kind& each) { return each.objectClass == objectClass; });
    VC::Require(kind != std::end(kKinds));
    return *kind;
}

DirectoryEntry::DirectoryEntry(CK_OBJECT_CLASS objectClass) : m_kind(KindOf(objectClass)) {
    m_object.type = m_kind.type;
    m_object.data = m_kind.create();
}

std::unique_ptr<DirectoryEntry> DirectoryEntry::Decode(CK_OBJECT_CLASS objectClass,
                                                       const ByteVectorBase& encoding) {
    std::unique_ptr<DirectoryEntry> entry(new DirectoryEntry(KindOf(objectClass)));
    const std::uint8_t* next = encoding.begin();
    auto left = static_cast<std::size_t>(encoding.size());
    const int result = entry->m_kind.decode(nullptr, &entry->m_object, &next, &left);
    return result == 0 && entry->m_object.type == entry->m_kind.type ? std::move(entry) : nullptr;
}

ByteVector DirectoryEntry::Encode() const {
    OwnedOctets encoded;
    VC::Require(m_kind.encode(nullptr, &m_object, encoded.Out(), encoded.OutLength()) == 0);
    return {encoded.data(), static_cast<long>(encoded.size())};
}

P15Path* DirectoryEntry::ValuePath() const {
    switch (m_kind.objectClass) {
    case CKO_CERTIFICATE:
        return &Certificate().path;
    case CKO_DATA:
        return &Data().path;
    default:
        return nullptr;
    }
}

SFileReference DirectoryEntry::ValuePlace() const {
    const P15Path* const path = ValuePath();
    if (path == nullptr || path->length == 0)
        return {};
    return {CEFInfo(BytesOf(*path)).getPath(), path->index, path->count};
}

void DirectoryEntry::SetValuePlace(const SFileReference& place) {
    P15Path& path = *ValuePath();
    path = PathOf(place.path);
    path.index = place.offset;
    path.count = place.length;
}

ByteVector BytesOf(const P15Id& id) {
    return Bytes(id);
}
ByteVector BytesOf(const P15Path& path) {
    return Bytes(path);
}
P15Id IdOf(const ByteVectorBase& bytes) {
    P15Id id;
    SetBytes(id, bytes);
    return id;
}
P15Path PathOf(const ByteVectorBase& bytes) {
    P15Path path;
    SetBytes(path, bytes);
    return path;
}
