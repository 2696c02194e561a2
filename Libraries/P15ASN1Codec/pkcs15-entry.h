// What the directory entries of all kinds share: their common attributes, and how one is read and
// written.
//
// A kind is a class `Entry`, which binds the entry's templates to an object and its information
// record, for reading and for writing:
//     using Info = ...;                  // the information record
//     static constexpr int kTypes[];     // the ObjectTypes that it writes
//     static void Free(Info*);
//     Entry(cc_pkcs15_object&, Info&);   // both outlive it
//     AsnTemplateEntry* Entries();
//     void Finish(const P15CardRecord*); // sets what the templates can't, after reading
#pragma once

#include <algorithm>
#include <iterator>
#include <memory>

#include "P15ASN1Codec/asn1-internal.h"
#include "P15ASN1Codec/dir.h"
#include "P15ASN1Codec/owners.h"

inline CodecContext* ContextOf(const P15CardRecord* card) {
    return card && card->card ? card->card->context : nullptr;
}

template <class Entry>
int DecodeEntry(const P15CardRecord* card, cc_pkcs15_object* object, const std::uint8_t** data,
                std::size_t* left) {
    const std::uint8_t* next = *data;
    std::size_t nextLeft = *left;
    for (;;) {
        using Info = typename Entry::Info;
        std::unique_ptr<Info, CodecDeleter<Entry::Free>> info(NewRecord<Info>());
        if (!info)
            return CC_ERROR_OUT_OF_MEMORY;
        cc_pkcs15_object decoded;
        Entry entry(decoded, *info);
        const std::uint8_t* const start = next;
        const int result =
            cc_asn1_decode(ContextOf(card), entry.Entries(), next, nextLeft, &next, &nextLeft);
        // One unknown entry must not hide those after it.
        const bool isUnknown =
            result == CC_ERROR_ASN1_OBJECT_NOT_FOUND || result == CC_ERROR_NOT_SUPPORTED;
        if (isUnknown && SkipElement(next, nextLeft))
            continue;
        if (result < 0 && result != CC_ERROR_ASN1_END_OF_CONTENTS)
            return result;
        *data = next;
        *left = nextLeft;
        if (result < 0)
            return result;
        entry.Finish(card);

        decoded.encodedLength = static_cast<std::size_t>(next - start);
        decoded.data = info.release();
        decoded.df = object->df;
        decoded.next = object->next;
        decoded.previous = object->previous;
        decoded.der = object->der;
        *object = decoded;
        return 0;
    }
}

template <class Entry>
int EncodeEntry(CodecContext* context, const cc_pkcs15_object* object, std::uint8_t** out,
                std::size_t* outLength) {
    *out = nullptr;
    *outLength = 0;
    const auto& types = Entry::kTypes;
    if (std::find(std::begin(types), std::end(types), object->type) == std::end(types))
        return CC_ERROR_INTERNAL;
    if (!object->data)
        return CC_ERROR_INVALID_ARGUMENTS;
    cc_pkcs15_object written = *object;
    auto info = *static_cast<const typename Entry::Info*>(object->data);
    Entry entry(written, info);
    return cc_asn1_encode(context, entry.Entries(), out, outLength);
}

// --- Parts of templates --------------------------------------------------------------------------

// What entries of private and public keys have in common: all but the value of a DSA key.
class KeyTemplates {
public:
    // The types are those of RSA and DSA keys.
    KeyTemplates(cc_pkcs15_object& object, KeyInfoRecord& info, const int (&types)[2],
                 const AsnTemplateEntry& dsaValue);
    AsnTemplateEntry* Entries() { return m_entry.Entries(); }
    void Finish();

private:
    cc_pkcs15_object& m_object;
    KeyInfoRecord& m_info;
    const int (&m_types)[2];
    int m_modulusLength;
    BoundTemplate<7> m_class;
    BoundTemplate<4> m_rsaContent;
    BoundTemplate<2> m_rsa;
    BoundTemplate<3> m_dsaContent;
    BoundTemplate<2> m_dsa;
    P15ObjectBinding m_rsaKey;
    P15ObjectBinding m_dsaKey;
    BoundTemplate<3> m_keys;
    BoundTemplate<2> m_entry;
};

void FreeKeptElements(KeptElements& kept);
