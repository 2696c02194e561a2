// The objects of a PKCS#15 card as programs see them: keys, certificates and data, each described
// by its entry in one of the card's directory files.
#pragma once

#include "CoreLib/Certificate.h"
#include "TokenPKCS15/Classes/DirectoryEntry.h"
#include "TokenPKCS15/Classes/ObjectTemplate.h"

#include <memory>
#include <optional>
#include <vector>

using RsaPublicKey = VC::Certificate::RsaKey;
using PublicNumber = VC::ByteVector RsaPublicKey::*;

// What an object asks the rest of its card for. Answers nothing when the card can't tell, and
// throws what the card unit throws.
class CardValues {
public:
    virtual ~CardValues() = default;
    virtual std::optional<VC::ByteVector> ReadValue(const SFileReference& place) = 0;
    // The same for a value that says itself where it ends. There may be other bytes behind it.
    virtual std::optional<VC::ByteVector> ReadElement(const SFileReference& place) = 0;
    // As the card itself knows it now, of the pair with that reference; empty when it doesn't tell.
    virtual VC::ByteVector AskModulus(unsigned char reference) = 0;
    // Of the public half of the pair with that reference, whose certificate has that identifier.
    virtual std::optional<VC::ByteVector> ReadPublicNumber(PublicNumber number,
                                                           unsigned char reference,
                                                           const VC::ByteVectorBase& id) = 0;
    // The subject of that certificate; an empty one when there is none.
    virtual std::optional<VC::ByteVector> FindSubject(const VC::ByteVectorBase& id) = 0;
};

// Its current file reference is the place of the entry, and its checksum that of the entry's bytes.
class CTokObject_PKCS15 : public CTokObject {
public:
    // Null for an entry that isn't of such an object. The card's values outlive it.
    static std::unique_ptr<CTokObject_PKCS15> Read(CK_OBJECT_CLASS objectClass, CardValues& card,
                                                   const VC::ByteVectorBase& encoding);
    // Puts into the entry what a program may change there. Other attributes throw RefusedTemplate.
    static void Change(DirectoryEntry& entry, CK_OBJECT_CLASS objectClass,
                       const ObjectTemplate& changes);

    bool IsDescribedBy(const VC::ByteVectorBase& encoding) const;
    // Takes over the entry as the card has it now. False for one that isn't of such an object.
    bool TakeEntry(const VC::ByteVectorBase& encoding);

    // Whether another entry, as the card has it now, is of this object: of the same certificate or
    // pair of keys, or of data with the same names. False when this one's value isn't known.
    virtual bool IsSame(CTokObject_PKCS15& other) = 0;
    // Whether the card has another certificate or pair of keys now where this one's entry says.
    virtual bool IsReplaced() { return false; }

    CK_RV GetAttributeValue(CK_ATTRIBUTE_TYPE type, VC::ByteVector& value) override;
    // What a list of its attributes has. There are others that take the card's time: programs get
    // them when they ask, also by a search.
    std::vector<CK_ATTRIBUTE_TYPE> Types() const;

    const DirectoryEntry& Entry() const { return *m_entry; }
    SFileReference getValueFileRef() const { return m_entry->ValuePlace(); }

protected:
    using Value = std::optional<VC::ByteVector>;

    CTokObject_PKCS15(CardValues& card, std::unique_ptr<DirectoryEntry> entry)
        : m_card(card), m_entry(std::move(entry)) {}

    // The attributes that aren't common to all kinds; nothing for those that the object doesn't
    // have or that can't be read now.
    virtual Value ReadOwn(CK_ATTRIBUTE_TYPE type) = 0;
    // Whether the object has it, but not in its entry.
    virtual bool IsOnCard(CK_ATTRIBUTE_TYPE type) const = 0;
    virtual void AddOwnTypes(std::vector<CK_ATTRIBUTE_TYPE>& types) const = 0;
    virtual void ForgetValue() {}

    CardValues& m_card;

private:
    Value ReadAny(CK_ATTRIBUTE_TYPE type);

    void Adopt(const VC::ByteVectorBase& encoding);

    std::unique_ptr<DirectoryEntry> m_entry;
};

class CObjKeys_PKCS15 : public CTokObject_PKCS15 {
public:
    CObjKeys_PKCS15(CardValues& card, std::unique_ptr<DirectoryEntry> entry)
        : CTokObject_PKCS15(card, std::move(entry)) {}

    unsigned char getReference() const; // 0 for one that the card doesn't name
    // Whether the user must consent to each use.
    bool getUserConsent() const { return Entry().Common().userConsent != 0; }
    // From now on the pair can be told from others, also from one that has taken its place.
    void LearnPair() {
        if (m_modulus.empty())
            m_modulus = m_card.AskModulus(getReference());
    }
    // Whether that pair has made the signature. False also when nobody can tell.
    bool HasMade(const VC::ByteVectorBase& signature) const;
    bool IsSame(CTokObject_PKCS15& other) override;
    bool IsReplaced() override;

protected:
    Value ReadOwn(CK_ATTRIBUTE_TYPE type) override;
    bool IsOnCard(CK_ATTRIBUTE_TYPE type) const override;
    void AddOwnTypes(std::vector<CK_ATTRIBUTE_TYPE>& types) const override;

private:
    VC::ByteVector m_modulus; // when the pair was learnt; empty before
};

class CObjCertificates_PKCS15 : public CTokObject_PKCS15 {
public:
    CObjCertificates_PKCS15(CardValues& card, std::unique_ptr<DirectoryEntry> entry)
        : CTokObject_PKCS15(card, std::move(entry)) {}

    // For one that was just written: from now on it can be told from others, without reading it.
    void LearnValue(const VC::ByteVectorBase& value) { m_value = value; }
    // Nothing when it can't be read, or has a key of another kind.
    std::optional<RsaPublicKey> ReadPublicKey();
    bool IsSame(CTokObject_PKCS15& other) override;
    bool IsReplaced() override;

protected:
    Value ReadOwn(CK_ATTRIBUTE_TYPE type) override;
    bool IsOnCard(CK_ATTRIBUTE_TYPE type) const override;
    void AddOwnTypes(std::vector<CK_ATTRIBUTE_TYPE>& types) const override;

private:
    const VC::Certificate* CacheValue(); // null when it can't be read
    void ForgetValue() override { m_certificate.reset(); }

    VC::ByteVector m_value;
    std::optional<VC::Certificate> m_certificate;
};

class CObjDatas_PKCS15 : public CTokObject_PKCS15 {
public:
    CObjDatas_PKCS15(CardValues& card, std::unique_ptr<DirectoryEntry> entry)
        : CTokObject_PKCS15(card, std::move(entry)) {}

    bool IsSame(CTokObject_PKCS15& other) override;

protected:
    Value ReadOwn(CK_ATTRIBUTE_TYPE type) override;
    bool IsOnCard(CK_ATTRIBUTE_TYPE type) const override;
    void AddOwnTypes(std::vector<CK_ATTRIBUTE_TYPE>& types) const override;
};
