// The records of a card's directory files (ISO/IEC 7816-15): its keys, certificates, data objects
// and ways to authenticate.
#pragma once

#include "IAS/SRC/CardInformation/AccessControlRule.h"
#include "IAS/SRC/CardInformation/Members.h"

#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

namespace IAS {

// What all records have in common, and how one is read and written.
//
// A record is a plain value, used by one thread at a time. Made from the bytes of a record it keeps
// everything that stands in them: what isn't set is written as it was read, and so is what this
// program doesn't know. Setters take any value; encode() throws for one that can't be written. All
// failures are VC::CardFrameworkExceptions with the texts of CDerOctet and CStructure, and "Illegal
// parameter in function call." for values; a record that can't be read isn't made.
class CCioObject {
public:
    enum Flags : int { Private = 1, Modifiable = 2 };
    enum Options : int { WriteEmptyClass = 1, WriteEmptySubClass = 2 };
    // Times as 14 digits, YYYYMMDDhhmmss.
    struct Validity {
        std::string notBefore;
        std::string notAfter;
    };

    virtual ~CCioObject() = default;

    // Whether groups of attributes are written that have no contents.
    int options() const { return m_options; }
    void setOptions(int options) { m_options = options; }

    VC::ByteVector label() const { return m_common.label; } // UTF-8
    void setLabel(const VC::ByteVector& label) { m_common.label = label; }
    int flags() const { return m_common.flags; }
    void setFlags(int flags) { m_common.flags = flags; }
    // The object that protects this one, if any.
    VC::ByteVector authIdReference() const { return m_common.authId; }
    void setAuthIdReference(const VC::ByteVector& authId) { m_common.authId = authId; }
    int userConsent() const { return m_common.userConsent; } // -1 when absent
    void setUserConsent(int n) { m_common.userConsent = n; }
    std::vector<CCioAccessControlRule> accessControlRules() const { return m_common.rules; }
    void setAccessControlRules(const std::vector<CCioAccessControlRule>& rules) {
        m_common.rules = rules;
    }

    // The record as a SEQUENCE, whatever its tag in the file.
    VC::ByteVector encode() const;

    // Its other groups of attributes, each a whole element; no bytes for one it never has.
    virtual VC::ByteVector classAttributes() const = 0;
    virtual VC::ByteVector subClassAttributes() const = 0;
    virtual VC::ByteVector typeAttributes() const = 0;

protected:
    CCioObject() = default;
    explicit CCioObject(const VC::ByteVector& record);
    CCioObject(const CCioObject&) = default;
    CCioObject& operator=(const CCioObject&) = default;

    // The groups in the bytes of a record; no bytes for an absent one.
    static VC::ByteVector classAttributes(const VC::ByteVector& record);
    static VC::ByteVector subClassAttributes(const VC::ByteVector& record);
    static VC::ByteVector typeAttributes(const VC::ByteVector& record);
    // An absent group leaves the attributes as they are.
    template <typename Attributes>
    static void ReadGroup(Attributes& attributes, const VC::ByteVector& group) {
        if (!group.empty())
            IASSCU::ReadMembers(attributes, VC::CDerOctet(group));
    }

private:
    struct CommonAttributes : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoCommonObjectAttributes;
        IASSCU::KeptMember<IASSCU::As::Utf8> label;
        IASSCU::KeptMember<IASSCU::As::Flags> flags;
        IASSCU::KeptMember<IASSCU::As::Octets> authId;
        IASSCU::KeptMember<IASSCU::As::Integer> userConsent;
        IASSCU::KeptMember<IASSCU::As::ListOf<IASSCU::As::RequiredObject<CCioAccessControlRule>>>
            rules;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit);
    };

    CommonAttributes m_common;
    int m_options = 0;
    // What it has of a record beside the groups that its type knows.
    VC::CDerOctet m_otherSubClass;
    std::vector<VC::CDerOctet> m_otherGroups;
};

// How the records of one type are made, and the types of each kind by the tag that a record has in
// its file: its number under a context-specific tag, or -1 for a plain SEQUENCE.
template <typename Kind>
struct CCioObjectFactory {
    int choiceTag;
    std::unique_ptr<Kind> (*create)();
    std::unique_ptr<Kind> (*createFrom)(const VC::ByteVector& record);

    // Every kind has its own.
    static std::initializer_list<CCioObjectFactory> objFactories();
};

template <typename Type, typename Kind>
constexpr CCioObjectFactory<Kind> CActualCioObjectFactory = {
    Type::choiceTag(), []() -> std::unique_ptr<Kind> { return std::make_unique<Type>(); },
    [](const VC::ByteVector& record) -> std::unique_ptr<Kind> {
        return std::make_unique<Type>(record);
    }};

// Base of a kind of records, those that a directory file holds: CCioCertificate and its like.
template <typename Kind, typename Base = CCioObject>
class CCioKind : public Base {
public:
    virtual int choice() const = 0; // the tag of its type
    virtual std::unique_ptr<Kind> clone() const = 0;

    // A new record of a type, or one from its bytes; null for a type that this program doesn't
    // know.
    static std::unique_ptr<Kind> create(int choice) {
        const auto* factory = Find(choice);
        return factory != nullptr ? factory->create() : nullptr;
    }
    static std::unique_ptr<Kind> create(int choice, const VC::ByteVector& record) {
        const auto* factory = Find(choice);
        return factory != nullptr ? factory->createFrom(record) : nullptr;
    }

protected:
    using Base::Base;

private:
    static const CCioObjectFactory<Kind>* Find(int choice) {
        for (const auto& factory : CCioObjectFactory<Kind>::objFactories()) {
            if (factory.choiceTag == choice)
                return &factory;
        }
        return nullptr;
    }
};

// Base of a type of records.
template <typename Type, typename Kind, int Choice>
class CCioType : public Kind {
public:
    static constexpr int choiceTag() { return Choice; }
    int choice() const override { return Choice; }
    std::unique_ptr<Kind> clone() const override {
        return std::make_unique<Type>(static_cast<const Type&>(*this));
    }

protected:
    using Kind::Kind;
};

} // namespace IAS
