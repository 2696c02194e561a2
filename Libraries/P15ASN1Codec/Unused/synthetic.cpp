// Objects of cards whose directory doesn't list them.

#include <memory>

#include "P15ASN1Codec/Unused/binding.h"
#include "P15ASN1Codec/Unused/directory-kind.h"
#include "P15ASN1Codec/Unused/path-text.h"
#include "P15ASN1Codec/asn1-internal.h"
#include "P15ASN1Codec/owners.h"

namespace {

// Used where the caller gives no access flags. The binding test reads these back from a card as
// 0x1D.
constexpr unsigned kPrivateKeyAccess =
    KEY_SENSITIVE | KEY_ALWAYS_SENSITIVE | KEY_NEVER_EXTRACTABLE | KEY_LOCAL;
constexpr unsigned kPublicKeyAccess = KEY_EXTRACTABLE;

// What each kind of record owns beside its kept elements.
DerRecord* OwnBuffer(KeyInfoRecord& info) {
    // AddCopy passes this buffer to CopyBuffers with the others. A record with a new buffer needs
    // it named here, or the copy and its source would share it.
    return &info.extra;
}
DerRecord* OwnBuffer(CertInfoRecord& info) {
    return &info.value;
}
DerRecord* OwnBuffer(DataObjectInfoRecord&) {
    // CopyBuffers skips a null pointer.
    return nullptr;
}
DerRecord* OwnBuffer(PinInfoRecord& info) {
    return &info.lastChange;
}

// Gives a copied record buffers of its own.
bool CopyBuffers(std::initializer_list<DerRecord*> buffers) {
    // The loop goes on after a failure. Buffers not yet replaced would still be those of the
    // caller's record, and freeing the incomplete copy would free them there.
    bool isComplete = true;
    for (DerRecord* buffer : buffers) {
        if (!buffer)
            continue;
        // cc_der_copy overwrites buffer, so the pointer to the source's octets is kept here.
        const DerRecord source = *buffer;
        cc_der_copy(buffer, &source);
        // A failed copy shows by its length. An empty buffer has 0 on both sides and counts as
        // copied.
        isComplete = isComplete && buffer->length == source.length;
    }
    return isComplete;
}

// The first file of the kind; a card without one gets one that is never read.
DfRecord* DirectoryFor(P15CardRecord& card, const DirectoryKind& kind) {
    for (DfRecord* df = card.dfList; df; df = df->next)
        if (df->type == kind.firstDf)
            return df;
    P15Path path;
    // The path only fills the entry; no such file is expected on the card.
    cc_format_path("11001101", &path);
    if (cc_pkcs15_add_df(&card, kind.firstDf, &path, nullptr) < 0)
        return nullptr;
    // The list's head points back to its last element, which is the one just added.
    DfRecord* const added = card.dfList->previous;
    // Marked as read, so that a search for objects doesn't go to the card for the path above.
    added->enumerated = 1;
    return added;
}

template <class Info>
int AddCopy(P15CardRecord& card, int type, const cc_pkcs15_object& object, const void* information,
            DfRecord& df) {
    std::unique_ptr<cc_pkcs15_object, CodecDeleter<cc_pkcs15_free_object>> copy(
        NewRecord<cc_pkcs15_object>());
    // One test covers both allocations: if only the second fails, copy frees the first.
    auto* const info = copy ? NewRecord<Info>() : nullptr;
    if (!info)
        return CC_ERROR_OUT_OF_MEMORY;
    *copy = object;
    *info = *static_cast<const Info*>(information);
    // The assignments above took over the caller's pointers as well. Type, data and directory are
    // replaced here, the buffers below.
    copy->type = type;
    copy->data = info;
    copy->df = &df;
    KeptElements& kept = info->kept;
    // If this fails, copy frees the object, which is sound only because CopyBuffers has replaced
    // each pointer by then.
    if (!CopyBuffers({&copy->der, OwnBuffer(*info), &kept.commonAttributes, &kept.classAttributes,
                      &kept.subClassAttributes, &kept.typeAttributes}))
        return CC_ERROR_OUT_OF_MEMORY;
    // From here on the card owns the object and its information.
    cc_pkcs15_add_object(&card, copy.release());
    return 0;
}

int AddKey(P15CardRecord* card, int type, const cc_pkcs15_object* object, KeyInfoRecord information,
           unsigned usualAccess) {
    // The information came by value, so the caller's record keeps its 0. Flags that are set are
    // left alone, without adding the usual ones.
    if (information.accessFlags == 0)
        information.accessFlags = usualAccess;
    return cc_pkcs15syn_object_add(card, type, object, &information);
}

} // namespace

int cc_pkcs15syn_object_add(P15CardRecord* card, int type, const cc_pkcs15_object* object,
                            const void* information) {
    for (const DirectoryKind& kind : kDirectoryKinds) {
        // The class is part of the type. A type whose class isn't in the table ends in
        // CC_ERROR_INVALID_ARGUMENTS, with nothing added.
        if (kind.objectClass != (type & OBJECT_CLASS_MASK))
            continue;
        DfRecord* const df = DirectoryFor(*card, kind);
        if (!df)
            return CC_ERROR_OUT_OF_MEMORY;
        // The information is an untyped pointer that AddCopy casts, so the caller must pass the
        // record that belongs to the class; keys of each kind share KeyInfoRecord. Calling this
        // directly for a key leaves out the usual access flags.
        switch (kind.objectClass) {
        case OBJECT_CLASS_CERTIFICATE:
            return AddCopy<CertInfoRecord>(*card, type, *object, information, *df);
        case OBJECT_CLASS_DATA:
            return AddCopy<DataObjectInfoRecord>(*card, type, *object, information, *df);
        case OBJECT_CLASS_AUTH:
            return AddCopy<PinInfoRecord>(*card, type, *object, information, *df);
        default:
            return AddCopy<KeyInfoRecord>(*card, type, *object, information, *df);
        }
    }
    return CC_ERROR_INVALID_ARGUMENTS;
}

int cc_pkcs15syn_add_pin_obj(P15CardRecord* card, const cc_pkcs15_object* object,
                             const PinInfoRecord* information) {
    // The magic number is set in a copy, so callers needn't know it and their record stays
    // unchanged.
    PinInfoRecord pin = *information;
    pin.magic = kPinMagic;
    return cc_pkcs15syn_object_add(card, OBJECT_PIN, object, &pin);
}

int cc_pkcs15syn_add_rsa_prkey(P15CardRecord* card, const cc_pkcs15_object* object,
                               const KeyInfoRecord* information) {
    return AddKey(card, OBJECT_PRIVATE_RSA_KEY, object, *information, kPrivateKeyAccess);
}

int cc_pkcs15syn_add_rsa_pubkey(P15CardRecord* card, const cc_pkcs15_object* object,
                                const KeyInfoRecord* information) {
    return AddKey(card, OBJECT_PUBLIC_RSA_KEY, object, *information, kPublicKeyAccess);
}

int cc_pkcs15syn_add_x509_cert(P15CardRecord* card, const cc_pkcs15_object* object,
                               const CertInfoRecord* information) {
    return cc_pkcs15syn_object_add(card, OBJECT_X509_CERTIFICATE, object, information);
}

int cc_pkcs15syn_add_data_object(P15CardRecord* card, const cc_pkcs15_object* object,
                                 const DataObjectInfoRecord* information) {
    return cc_pkcs15syn_object_add(card, OBJECT_DATA, object, information);
}
