// The objects of a token as the module's managers see them: keys, certificates and data.
#pragma once

#include "CoreLib/ByteVector.h"

#include <p11-kit/pkcs11.h>

#include <array>
#include <cstdint>
#include <list>

// An attribute on its way between a program and a token. The length is a number of its own, for
// values that aren't there.
class CObjAttribute {
public:
    explicit CObjAttribute(CK_ATTRIBUTE_TYPE type = 0) : m_type(type) {}
    // With the value's length.
    CObjAttribute(CK_ATTRIBUTE_TYPE type, const VC::ByteVectorBase& value)
        : m_type(type), m_value(value), m_length(static_cast<CK_ULONG>(value.size())) {}

    CK_ATTRIBUTE_TYPE getType() const { return m_type; }
    const VC::ByteVector& getValue() const { return m_value; }
    CK_ULONG getLength() const { return m_length; }
    void setLength(CK_ULONG length) { m_length = length; }

    // Replace the value and leave the length alone. A number is stored with its lowest byte first;
    // `length` is at most 8.
    void copyValue(const VC::ByteVectorBase& value) { m_value.SetByteVector(value); }
    void copyIntegerValue(CK_ULONG value, int length);

private:
    CK_ATTRIBUTE_TYPE m_type;
    VC::ByteVector m_value;
    CK_ULONG m_length = 0;
};
using AttributeList = std::list<CObjAttribute>;

// Where bytes lie on the card: in a file that is named by its path from the master file on.
struct SFileReference {
    VC::ByteVector path;
    std::int32_t offset = 0;
    std::int32_t length = 0;
};

using ObjectChecksum = std::array<unsigned char, 20>; // SHA-1

// An object in the table that all processes share.
struct SObjRefEntry {
    std::uint64_t handle; // 0 in a free entry
    unsigned char path[32];
    std::uint64_t pathLength;
    std::uint64_t objectClass;
    unsigned char isModifiable; // only 1 is yes, also below
    unsigned char isPrivate;
    unsigned char isWriteProtected;
    unsigned char reserved[5];
    std::int64_t offset;
    std::int64_t length;
    ObjectChecksum checksum;
    unsigned char reserved2[4];
};
static_assert(sizeof(SObjRefEntry) == 104);

// The current file reference tells where the object is described: for a PKCS#15 card that is its
// entry in a directory file. Belongs to its token.
class CTokObject {
public:
    virtual ~CTokObject() = default;

    // CKR_ATTRIBUTE_TYPE_INVALID for what such an object doesn't have.
    virtual CK_RV GetAttributeValue(CK_ATTRIBUTE_TYPE type, VC::ByteVector& value) = 0;

    CK_OBJECT_HANDLE getObjectHandle() const { return m_handle; }
    void setObjectHandle(CK_OBJECT_HANDLE handle) { m_handle = handle; }
    CK_OBJECT_CLASS getObjectClass() const { return m_class; }
    void setObjectClass(CK_OBJECT_CLASS objectClass) { m_class = objectClass; }
    bool getIsPrivate() const { return m_isPrivate; }
    void setIsPrivate(bool isPrivate) { m_isPrivate = isPrivate; }
    bool getIsModifiable() const { return m_isModifiable; }
    void setIsModifiable(bool isModifiable) { m_isModifiable = isModifiable; }
    bool getIsWriteProtected() const { return m_isWriteProtected; }
    void setIsWriteProtected(bool isProtected) { m_isWriteProtected = isProtected; }
    // Whether a search has given it to the program since the card was read.
    bool getHasBeenReturned() const { return m_hasBeenReturned; }
    void setHasBeenReturned(bool hasBeen) { m_hasBeenReturned = hasBeen; }

    const SFileReference& getCurrentFileRef() const { return m_fileRef; }
    void setCurrentFileRef(const SFileReference& reference) { m_fileRef = reference; }
    // Of what the card has at that place.
    const ObjectChecksum& getObjectChecksum() const { return m_checksum; }
    void setObjectChecksum(const ObjectChecksum& checksum) { m_checksum = checksum; }
    void computeObjectChecksum(const VC::ByteVectorBase& encoding);

    // Whether the entry describes an object with the same content, wherever that lies in its file.
    bool operator==(const SObjRefEntry& entry) const;

private:
    CK_OBJECT_HANDLE m_handle = 0;
    CK_OBJECT_CLASS m_class = 0;
    bool m_isPrivate = false;
    bool m_isModifiable = true;
    bool m_isWriteProtected = false;
    bool m_hasBeenReturned = false;
    SFileReference m_fileRef;
    ObjectChecksum m_checksum{};
};
