// One entry of a card's directory files: what the card tells of a key, a certificate or data.
#pragma once

#include "CoreLib/ByteVector.h"
#include "P15ASN1Codec/owners.h"
#include "TokenPKCS15/TokenGeneric/Classes/tokobject.h"

#include <p11-kit/pkcs11.h>

#include <memory>
#include <string>

// What a change doesn't touch is written as it was read.
class DirectoryEntry {
public:
    explicit DirectoryEntry(CK_OBJECT_CLASS objectClass); // a new one, to be filled in
    // Null for what isn't such an object, or has a key that isn't one for RSA.
    static std::unique_ptr<DirectoryEntry> Decode(CK_OBJECT_CLASS objectClass,
                                                  const VC::ByteVectorBase& encoding);
    VC::ByteVector Encode() const;

    // Where the value of a certificate or of data lies; without a path it isn't in a file, and
    // without a length (-1) it has the rest of the file.
    SFileReference ValuePlace() const;
    void SetValuePlace(const SFileReference& place);

    cc_pkcs15_object& Common() { return m_object; }
    const cc_pkcs15_object& Common() const { return m_object; }
    // The one that goes with the class.
    KeyInfoRecord& Key() const { return *static_cast<KeyInfoRecord*>(m_object.data); }
    CertInfoRecord& Certificate() const { return *static_cast<CertInfoRecord*>(m_object.data); }
    DataObjectInfoRecord& Data() const {
        return *static_cast<DataObjectInfoRecord*>(m_object.data);
    }

private:
    struct Kind;
    P15Path* ValuePath() const; // null for keys

    explicit DirectoryEntry(const Kind& kind) : m_kind(kind) {}
    static const Kind& KindOf(CK_OBJECT_CLASS objectClass);

    const Kind& m_kind;
    OwnedObject m_object;
};

// Values between the codec's records and the others. What is too long for a record is cut off.
VC::ByteVector BytesOf(const P15Id& id);
VC::ByteVector BytesOf(const P15Path& path);
P15Id IdOf(const VC::ByteVectorBase& bytes);
P15Path PathOf(const VC::ByteVectorBase& bytes);
template <std::size_t size>
void SetText(char (&field)[size], const std::string& text) {
    field[text.copy(field, size - 1)] = 0;
}
