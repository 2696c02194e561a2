// The objects of a PKCS #15 card: keys, certificates and data, as their entries in the card's
// directory files describe them.
#pragma once

#include "TokenPKCS15/Classes/CardFiles.h"
#include "TokenPKCS15/TokenGeneric/Classes/tokobject.h"

#include <memory>
#include <optional>

// What an object asks the rest of its card for. Used within a transaction of the token.
class CardObjects {
public:
    virtual ~CardObjects() = default;
    // The value at that place; nothing when it can't be read.
    virtual std::optional<VC::ByteVector> ReadValue(const SFileReference& place) = 0;
    struct PublicKey {
        VC::ByteVector modulus{0};
        VC::ByteVector exponent{0};
    };
    // Of the key pair with that reference and identifier: from the card's key, or its certificate.
    virtual std::optional<PublicKey> FindPublicKey(unsigned char reference,
                                                   const VC::ByteVectorBase& id) = 0;
};

// The current file reference is the place of the entry, whose checksum the object has.
class CTokObject_PKCS15 : public CTokObject {
public:
    // Takes the next entry of a directory file for that class from the position on, as the codec's
    // decoders do. Null at the end of the entries. Throws VC::CardFrameworkException when it's
    // damaged.
    static std::unique_ptr<CTokObject_PKCS15> Read(CK_OBJECT_CLASS objectClass, CardObjects& card,
                                                   const VC::ByteVectorBase& content, int& position);

    // The types in the order in which programs see them.
    virtual std::vector<CK_ATTRIBUTE_TYPE> Types() const = 0;

    const SFileReference& getValueFileRef() const;
};
