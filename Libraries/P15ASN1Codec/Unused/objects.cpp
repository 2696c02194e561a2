// The objects of a card: its directory files, and searches.

#include <memory>

#include "P15ASN1Codec/Unused/binding.h"
#include "P15ASN1Codec/Unused/directory-kind.h"
#include "P15ASN1Codec/Unused/path-text.h"
#include "P15ASN1Codec/list.h"
#include "P15ASN1Codec/pkcs15-entry.h"

namespace {

// --- Directory files -----------------------------------------------------------------------------

using ObjectPointer = std::unique_ptr<cc_pkcs15_object, CodecDeleter<cc_pkcs15_free_object>>;

int AddEntry(P15CardRecord& card, DfRecord& df, ObjectPointer object, const std::uint8_t* entry,
             std::size_t length) {
    const DerRecord source{const_cast<std::uint8_t*>(entry), length};
    cc_der_copy(&object->der, &source);
    if (object->der.length != length)
        return CC_ERROR_OUT_OF_MEMORY;
    object->df = &df;
    cc_pkcs15_add_object(&card, object.release());
    return 0;
}

// Entries that were passed over, so that they are there when the file is written again.
int AddUnknown(P15CardRecord& card, DfRecord& df, const std::uint8_t* start,
               const std::uint8_t* end) {
    if (start == end)
        return 0;
    ObjectPointer object(NewRecord<cc_pkcs15_object>());
    return object
               ? AddEntry(card, df, std::move(object), start, static_cast<std::size_t>(end - start))
               : CC_ERROR_OUT_OF_MEMORY;
}

int ReadEntries(P15CardRecord& card, DfRecord& df, const DirectoryKind& kind,
                const std::uint8_t* data, std::size_t left) {
    while (left != 0 && *data != 0x00 && *data != 0xFF) {
        ObjectPointer object(NewRecord<cc_pkcs15_object>());
        if (!object)
            return CC_ERROR_OUT_OF_MEMORY;
        const std::uint8_t* const start = data;
        int result = kind.decode(&card, object.get(), &data, &left);
        if (result == CC_ERROR_ASN1_END_OF_CONTENTS)
            return AddUnknown(card, df, start, data);
        if (result < 0)
            return result;
        const std::size_t length = object->encodedLength;
        result = AddUnknown(card, df, start, data - length);
        if (result == 0)
            result = AddEntry(card, df, std::move(object), data - length, length);
        if (result < 0)
            return result;
    }
    return 0;
}

int AppendObject(CodecContext* context, const DirectoryKind& kind, const cc_pkcs15_object& object,
                 Octets& out) {
    if (object.type == 0) {
        out.insert(out.end(), object.der.value, object.der.value + object.der.length);
        return 0;
    }
    OwnedOctets entry;
    const int result = kind.encode(context, &object, entry.Out(), entry.OutLength());
    if (result == 0)
        out.insert(out.end(), entry.data(), entry.data() + entry.size());
    return result;
}

// --- Searches ------------------------------------------------------------------------------------

constexpr unsigned kAllClasses = SEARCH_PRIVATE_KEYS | SEARCH_PUBLIC_KEYS | SEARCH_CERTIFICATES |
                                 SEARCH_DATA_OBJECTS | SEARCH_AUTH_OBJECTS;

unsigned SearchClassOf(int type) {
    return 1u << ((type & OBJECT_CLASS_MASK) >> 8);
}

int ParseFilesOf(P15CardRecord& card, unsigned classes) {
    for (DfRecord* df = card.dfList; df; df = df->next) {
        const DirectoryKind* const kind = KindOfDf(*df);
        if (!kind || (SearchClassOf(kind->objectClass) & classes) == 0)
            continue;
        const int result = cc_pkcs15_parse_df(&card, df);
        if (result < 0)
            return result;
    }
    return 0;
}

int CollectObjects(P15CardRecord& card, unsigned classes, int type,
                   int (*match)(cc_pkcs15_object*, void*), void* arg, cc_pkcs15_object** out,
                   std::size_t capacity) {
    if (classes == 0 || (classes & ~kAllClasses) != 0)
        return CC_ERROR_INVALID_ARGUMENTS;
    const int result = ParseFilesOf(card, classes);
    if (result < 0)
        return result;
    const bool isExact = (type & ~OBJECT_CLASS_MASK) != 0;
    std::size_t count = 0;
    for (cc_pkcs15_object* object = card.objects; object; object = object->next) {
        if ((SearchClassOf(object->type) & classes) == 0 || (isExact && object->type != type) ||
            (match && !match(object, arg)))
            continue;
        if (capacity != 0)
            out[count] = object;
        if (++count == capacity)
            break;
    }
    return static_cast<int>(count);
}

// The values that searches compare; null for those that the object's kind lacks.
struct SearchValues {
    const P15Id* id = nullptr;
    const P15Path* path = nullptr;
    const int* reference = nullptr;
    const unsigned* usage = nullptr;
    const unsigned* pinFlags = nullptr;
    const ObjectIdRecord* applicationId = nullptr;
};

SearchValues ValuesOf(const cc_pkcs15_object& object) {
    SearchValues values;
    switch (object.type & OBJECT_CLASS_MASK) {
    case OBJECT_CLASS_PRIVATE_KEY:
    case OBJECT_CLASS_PUBLIC_KEY: {
        const auto& key = *static_cast<const KeyInfoRecord*>(object.data);
        values.id = &key.id;
        values.path = &key.path;
        values.reference = &key.keyReference;
        values.usage = &key.usage;
        break;
    }
    case OBJECT_CLASS_CERTIFICATE: {
        const auto& certificate = *static_cast<const CertInfoRecord*>(object.data);
        values.id = &certificate.id;
        values.path = &certificate.path;
        break;
    }
    case OBJECT_CLASS_DATA: {
        const auto& data = *static_cast<const DataObjectInfoRecord*>(object.data);
        values.id = &data.id;
        values.path = &data.path;
        values.applicationId = &data.applicationId;
        break;
    }
    case OBJECT_CLASS_AUTH: {
        const auto& pin = *static_cast<const PinInfoRecord*>(object.data);
        values.id = &pin.authId;
        values.path = &pin.path;
        values.reference = &pin.reference;
        values.pinFlags = &pin.flags;
        break;
    }
    }
    return values;
}

int FindFirst(P15CardRecord* card, const SearchKey& key, cc_pkcs15_object** out) {
    const int count = cc_pkcs15_search_objects(card, &key, out, 1);
    if (count < 0)
        return count;
    return count == 0 ? CC_ERROR_REQUESTED_OBJECT_NOT_FOUND : 0;
}

int FindByReference(P15CardRecord* card, SearchClass objectClass, const P15Path* path,
                    int reference, cc_pkcs15_object** out) {
    SearchKey key;
    key.classes = objectClass;
    key.matchReference = 1;
    key.reference = reference;
    key.path = path;
    return FindFirst(card, key, out);
}

} // namespace

int cc_pkcs15_add_df(P15CardRecord* card, int type, const P15Path* path, const FileRecord* file) {
    DfRecord* const df = AppendDf(card, type, *path);
    if (!df)
        return CC_ERROR_OUT_OF_MEMORY;
    if (!file || cc_file_dup(&df->file, file) == 0)
        return 0;
    cc_pkcs15_remove_df(card, df);
    return CC_ERROR_OUT_OF_MEMORY;
}

void cc_pkcs15_remove_df(P15CardRecord* card, DfRecord* df) {
    TakeFromList(card->dfList, df);
    cc_file_free(df->file);
    std::free(df);
}

void cc_pkcs15_add_object(P15CardRecord* card, cc_pkcs15_object* object) {
    AppendToList(card->objects, object);
}

void cc_pkcs15_remove_object(P15CardRecord* card, cc_pkcs15_object* object) {
    TakeFromList(card->objects, object);
    cc_pkcs15_free_object(object);
}

void cc_pkcs15_free_object(cc_pkcs15_object* object) {
    if (!object)
        return;
    cc_pkcs15_clear_object(object);
    std::free(object);
}

int cc_pkcs15_parse_df(P15CardRecord* card, DfRecord* df) {
    const DirectoryKind* const kind = KindOfDf(*df);
    if (!kind)
        return CC_ERROR_INVALID_ARGUMENTS;
    if (df->enumerated)
        return 0;
    OwnedOctets content;
    int result = cc_pkcs15_read_file(card, &df->path, content.Out(), content.OutLength(), df);
    if (result < 0)
        return result;
    const BoundP15Card read(cc_pkcs15_card_new());
    if (!read)
        return CC_ERROR_OUT_OF_MEMORY;
    read->card = card->card;
    result = ReadEntries(*read, *df, *kind, content.data(), content.size());
    if (result < 0)
        return result;
    while (cc_pkcs15_object* const object = read->objects) {
        TakeFromList(read->objects, object);
        cc_pkcs15_add_object(card, object);
    }
    df->enumerated = 1;
    return 0;
}

int cc_pkcs15_encode_df(CodecContext* context, P15CardRecord* card, DfRecord* df,
                        std::uint8_t** out, std::size_t* outLength) {
    return HandOut(out, outLength, [&](Octets& octets) {
        const DirectoryKind* const kind = KindOfDf(*df);
        int result = 0;
        for (cc_pkcs15_object* object = card->objects; kind && object && result == 0;
             object = object->next)
            if (object->df == df)
                result = AppendObject(context, *kind, *object, octets);
        return result;
    });
}

int cc_pkcs15_get_objects_cond(P15CardRecord* card, int type,
                               int (*match)(cc_pkcs15_object* object, void* arg), void* arg,
                               cc_pkcs15_object** out, std::size_t capacity) {
    return CollectObjects(*card, SearchClassOf(type), type, match, arg, out, capacity);
}

int cc_pkcs15_get_objects(P15CardRecord* card, int type, cc_pkcs15_object** out,
                          std::size_t capacity) {
    return cc_pkcs15_get_objects_cond(card, type, nullptr, nullptr, out, capacity);
}

int cc_pkcs15_search_objects(P15CardRecord* card, const SearchKey* key, cc_pkcs15_object** out,
                             std::size_t capacity) {
    return CollectObjects(*card, key->classes, key->type, compare_obj_key,
                          const_cast<SearchKey*>(key), out, capacity);
}

int compare_obj_key(cc_pkcs15_object* object, void* key) {
    const auto& wanted = *static_cast<const SearchKey*>(key);
    const SearchValues values = ValuesOf(*object);
    if (wanted.id && !(values.id && cc_pkcs15_compare_id(wanted.id, values.id)))
        return 0;
    if (wanted.applicationId &&
        !(values.applicationId && cc_compare_oid(wanted.applicationId, values.applicationId)))
        return 0;
    if (wanted.usageMask != 0 &&
        !(values.usage && (wanted.usage & wanted.usageMask & *values.usage) != 0))
        return 0;
    if (wanted.flagsMask != 0 &&
        !(values.pinFlags && ((wanted.flags ^ *values.pinFlags) & wanted.flagsMask) == 0))
        return 0;
    if (wanted.matchReference && !(values.reference && *values.reference == wanted.reference))
        return 0;
    return !wanted.path || (values.path && cc_compare_path(wanted.path, values.path));
}

int cc_pkcs15_find_object_by_id(P15CardRecord* card, int type, const P15Id* id,
                                cc_pkcs15_object** out) {
    SearchKey key;
    key.classes = SearchClassOf(type);
    key.type = type;
    key.id = id;
    return FindFirst(card, key, out);
}

int cc_pkcs15_find_cert_by_id(P15CardRecord* card, const P15Id* id, cc_pkcs15_object** out) {
    return cc_pkcs15_find_object_by_id(card, OBJECT_CLASS_CERTIFICATE, id, out);
}

int cc_pkcs15_find_prkey_by_id(P15CardRecord* card, const P15Id* id, cc_pkcs15_object** out) {
    return cc_pkcs15_find_object_by_id(card, OBJECT_CLASS_PRIVATE_KEY, id, out);
}

int cc_pkcs15_find_pubkey_by_id(P15CardRecord* card, const P15Id* id, cc_pkcs15_object** out) {
    return cc_pkcs15_find_object_by_id(card, OBJECT_CLASS_PUBLIC_KEY, id, out);
}

int cc_pkcs15_find_pin_by_auth_id(P15CardRecord* card, const P15Id* id, cc_pkcs15_object** out) {
    return cc_pkcs15_find_object_by_id(card, OBJECT_CLASS_AUTH, id, out);
}

int cc_pkcs15_find_data_object_by_id(P15CardRecord* card, const P15Id* id, cc_pkcs15_object** out) {
    return cc_pkcs15_find_object_by_id(card, OBJECT_CLASS_DATA, id, out);
}

int cc_pkcs15_find_prkey_by_id_usage(P15CardRecord* card, const P15Id* id, unsigned usage,
                                     cc_pkcs15_object** out) {
    SearchKey key;
    key.classes = SEARCH_PRIVATE_KEYS;
    key.id = id;
    key.usageMask = ~0u;
    key.usage = usage;
    return FindFirst(card, key, out);
}

int cc_pkcs15_find_prkey_by_reference(P15CardRecord* card, const P15Path* path, int reference,
                                      cc_pkcs15_object** out) {
    return FindByReference(card, SEARCH_PRIVATE_KEYS, path, reference, out);
}

int cc_pkcs15_find_pin_by_reference(P15CardRecord* card, const P15Path* path, int reference,
                                    cc_pkcs15_object** out) {
    return FindByReference(card, SEARCH_AUTH_OBJECTS, path, reference, out);
}

int cc_pkcs15_find_so_pin(P15CardRecord* card, cc_pkcs15_object** out) {
    SearchKey key;
    key.classes = SEARCH_AUTH_OBJECTS;
    key.flagsMask = key.flags = PIN_SO;
    return FindFirst(card, key, out);
}

int cc_pkcs15_find_data_object_by_app_oid(P15CardRecord* card, const ObjectIdRecord* id,
                                          cc_pkcs15_object** out) {
    SearchKey key;
    key.classes = SEARCH_DATA_OBJECTS;
    key.applicationId = id;
    return FindFirst(card, key, out);
}
