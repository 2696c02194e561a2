/*
 * Makes, copies and frees file records, each with one access list per operation and three
 * attribute buffers that it owns. A list is either null, one of three constants shared by all
 * records, or a chain of allocated entries. Which of these it is can be told from the method of
 * its first entry, and both adding and clearing rely on that. Copying goes through the same
 * functions as filling by hand, so copies follow the same rules.
 */
#include "P15ASN1Codec/Unused/file.h"

#include <memory>

#include "P15ASN1Codec/asn1-internal.h"
#include "P15ASN1Codec/owners.h"

namespace {

// These stand for a whole list by themselves. They have no key and no successor, and must never be
// freed or changed.
constexpr AclEntry kNone{ACL_NONE, -1, nullptr};
constexpr AclEntry kNever{ACL_NEVER, -1, nullptr};
constexpr AclEntry kUnknown{ACL_UNKNOWN, -1, nullptr};

// The constant list of a method that has no key, else null.
const AclEntry* ConstantList(int method) {
    for (const AclEntry* entry : {&kNone, &kNever, &kUnknown})
        if (entry->method == method)
            return entry;
    return nullptr;
}

// The old value is freed first, so data must not point into it. Null or no bytes leave the
// attribute empty, which is a success.
int SetAttribute(DerRecord& attribute, const std::uint8_t* data, std::size_t length) {
    cc_der_clear(&attribute);
    if (!data || length == 0)
        return 0;
    const DerRecord source{const_cast<std::uint8_t*>(data), length};
    cc_der_copy(&attribute, &source);
    // Copying reports no error by itself; a missing buffer shows that memory ran out.
    return attribute.value ? 0 : CC_ERROR_OUT_OF_MEMORY;
}

// Adding each entry anew gives the copy its own chain in the same order, while constant lists stay
// shared.
int CopyLists(FileRecord& file, const FileRecord& from) {
    for (unsigned operation = 0; operation < kFileOperations; ++operation)
        for (const AclEntry* entry = from.acl[operation]; entry; entry = entry->next) {
            const int result =
                cc_file_add_acl_entry(&file, operation, entry->method, entry->keyReference);
            if (result < 0)
                return result;
        }
    return 0;
}

int CopyAttributes(FileRecord& file, const FileRecord& from) {
    for (DerRecord FileRecord::*attribute :
         {&FileRecord::securityAttributes, &FileRecord::proprietaryAttributes,
          &FileRecord::typeAttributes}) {
        const DerRecord& source = from.*attribute;
        const int result = SetAttribute(file.*attribute, source.value, source.length);
        if (result < 0)
            return result;
    }
    return 0;
}

} // namespace

FileRecord* cc_file_new(void) {
    return NewRecord<FileRecord>();
}

// Null is allowed. The magic is erased before the memory is given back, as cc_file_valid goes by
// it.
void cc_file_free(FileRecord* file) {
    if (!file)
        return;
    for (unsigned operation = 0; operation < kFileOperations; ++operation)
        cc_file_clear_acl_entries(file, operation);
    for (DerRecord* attribute :
         {&file->securityAttributes, &file->proprietaryAttributes, &file->typeAttributes})
        cc_der_clear(attribute);
    file->magic = 0;
    std::free(file);
}

int cc_file_dup(FileRecord** out, const FileRecord* file) {
    *out = nullptr;
    if (!cc_file_valid(file))
        return CC_ERROR_INVALID_ARGUMENTS;
    std::unique_ptr<FileRecord, CodecDeleter<cc_file_free>> copy(cc_file_new());
    if (!copy)
        return CC_ERROR_OUT_OF_MEMORY;
    *copy = *file;
    // The assignment above has copied the original's pointers too. They must be dropped before
    // anything can fail, or freeing the copy would free the original's lists and buffers.
    for (const AclEntry*& list : copy->acl)
        list = nullptr;
    copy->securityAttributes = copy->proprietaryAttributes = copy->typeAttributes = {};

    int result = CopyLists(*copy, *file);
    if (result == 0)
        result = CopyAttributes(*copy, *file);
    if (result == 0)
        *out = copy.release();
    return result;
}

int cc_file_valid(const FileRecord* file) {
    return file && file->magic == kFileMagic;
}

// A method without a key replaces the whole list. One with a key is added to the chain, replaces
// "none" and "unknown", and changes nothing where the list is "never". So "never" followed by a
// method with key 1 stays "never", but a later "none" does replace it.
int cc_file_add_acl_entry(FileRecord* file, unsigned operation, int method, int keyReference) {
    if (!file || operation >= kFileOperations)
        return CC_ERROR_INVALID_ARGUMENTS;
    if (const AclEntry* constant = ConstantList(method)) {
        cc_file_clear_acl_entries(file, operation);
        file->acl[operation] = constant;
        return 0;
    }
    const AclEntry*& list = file->acl[operation];
    if (list == &kNever)
        return 0;
    // A constant list is just let go; there is nothing to free.
    if (list && ConstantList(list->method))
        list = nullptr;
    const AclEntry** end = &list;
    // One walk does two things: it finds an equal entry, which makes adding a success without
    // effect, and otherwise leaves end at the link where the new entry belongs.
    for (; *end; end = const_cast<const AclEntry**>(&(*end)->next))
        if ((*end)->method == method && (*end)->keyReference == keyReference)
            return 0;
    auto* const entry = NewRecord<AclEntry>();
    if (!entry)
        return CC_ERROR_OUT_OF_MEMORY;
    entry->method = method;
    entry->keyReference = keyReference;
    *end = entry;
    return 0;
}

// The list stays the file's and is valid until it is changed. Null means an empty list as well as
// an unknown operation or no file.
const AclEntry* cc_file_get_acl_entry(const FileRecord* file, unsigned operation) {
    return file && operation < kFileOperations ? file->acl[operation] : nullptr;
}

void cc_file_clear_acl_entries(FileRecord* file, unsigned operation) {
    if (!file || operation >= kFileOperations)
        return;
    const AclEntry* entry = file->acl[operation];
    file->acl[operation] = nullptr;
    // Stops at a constant entry, which isn't allocated memory. The list was already set to null,
    // so it never points to freed entries.
    while (entry && !ConstantList(entry->method)) {
        const AclEntry* const next = entry->next;
        std::free(const_cast<AclEntry*>(entry));
        entry = next;
    }
}

// The file takes a copy of the data, as in the two functions below; the caller keeps its own.
int cc_file_set_sec_attr(FileRecord* file, const std::uint8_t* data, std::size_t length) {
    return SetAttribute(file->securityAttributes, data, length);
}

int cc_file_set_prop_attr(FileRecord* file, const std::uint8_t* data, std::size_t length) {
    return SetAttribute(file->proprietaryAttributes, data, length);
}

int cc_file_set_type_attr(FileRecord* file, const std::uint8_t* data, std::size_t length) {
    return SetAttribute(file->typeAttributes, data, length);
}
