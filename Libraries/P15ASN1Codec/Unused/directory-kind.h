// The kinds of objects, with the directory files that list them.
#pragma once

#include "P15ASN1Codec/pkcs15.h"

// One class of objects, the range of DF types that list it, and the pair of functions that read
// and write one entry of such a file.
struct DirectoryKind {
    int objectClass;
    int firstDf;
    int lastDf;
    int (*decode)(P15CardRecord*, cc_pkcs15_object*, const std::uint8_t**, std::size_t*);
    int (*encode)(CodecContext*, const cc_pkcs15_object*, std::uint8_t**, std::size_t*);
};

// The ranges don't overlap, so the order of the rows doesn't matter.
constexpr DirectoryKind kDirectoryKinds[] = {
    {OBJECT_CLASS_PRIVATE_KEY, DF_PRIVATE_KEYS, DF_PRIVATE_KEYS, cc_pkcs15_decode_prkdf_entry,
     cc_pkcs15_encode_prkdf_entry},
    {OBJECT_CLASS_PUBLIC_KEY, DF_PUBLIC_KEYS, DF_TRUSTED_PUBLIC_KEYS, cc_pkcs15_decode_pukdf_entry,
     cc_pkcs15_encode_pukdf_entry},
    {OBJECT_CLASS_CERTIFICATE, DF_CERTIFICATES, DF_USEFUL_CERTIFICATES, cc_pkcs15_decode_cdf_entry,
     cc_pkcs15_encode_cdf_entry},
    {OBJECT_CLASS_DATA, DF_DATA_OBJECTS, DF_DATA_OBJECTS, cc_pkcs15_decode_dodf_entry,
     cc_pkcs15_encode_dodf_entry},
    {OBJECT_CLASS_AUTH, DF_AUTH_OBJECTS, DF_AUTH_OBJECTS, cc_pkcs15_decode_aodf_entry,
     cc_pkcs15_encode_aodf_entry},
};

// Null when there is none.
inline const DirectoryKind* KindOfDf(const DfRecord& df) {
    // Both ends belong to the range. The types between DF_PUBLIC_KEYS and DF_TRUSTED_PUBLIC_KEYS
    // therefore all share the public key functions. The result points into the constant table and
    // is never freed.
    for (const DirectoryKind& kind : kDirectoryKinds)
        if (kind.firstDf <= df.type && df.type <= kind.lastDf)
            return &kind;
    return nullptr;
}
