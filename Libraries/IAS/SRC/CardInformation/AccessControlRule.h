// Who may do what with an object of a card: for some ways of access, what must hold before the card
// allows them.
#pragma once

#include "IAS/SRC/CardInformation/Members.h"

#include <string>
#include <vector>

namespace IAS {

// All classes here are plain values. Failures are VC::CardFrameworkExceptions and leave them as
// they were; bytes that can't be read throw "Error encountered while decoding format." and the
// texts of CDerOctet and CStructure.

// A number that names something else on the card, or none.
class CCioReference {
public:
    CCioReference() = default;
    explicit CCioReference(int value) { setValue(value); }
    explicit CCioReference(const VC::ByteVector& der);
    // 00 00 when it is empty.
    VC::ByteVector encode() const;

    bool isEmpty() const { return !m_isSet; }
    // -1 when it is empty. Card numbers have no sign: -1 reads as 255 when it was set. Throws "Data
    // overflow in BER octet." for more than an int.
    int getValue() const;
    void setValue(int value);
    CCioReference& operator=(int value) {
        setValue(value);
        return *this;
    }

    bool operator==(const CCioReference& other) const {
        return isEmpty() == other.isEmpty() && getValue() == other.getValue();
    }

private:
    bool m_isSet = false;
    VC::ByteVector m_value;
};

// Ways to authenticate, as bits, and the security environment for them.
class CCioAuthReference {
public:
    CCioAuthReference() = default;
    explicit CCioAuthReference(const VC::ByteVector& der);
    VC::ByteVector encode() const;

    int authMethod() const { return m_fields.authMethod; }
    void setAuthMethod(int methods) { m_fields.authMethod = methods; }
    int seIdentifier() const { return m_fields.seIdentifier->getValue(); } // -1 when absent
    void setSeIdentifier(int number) { m_fields.seIdentifier = CCioReference(number); }

private:
    struct Fields {
        static constexpr int type = IASSCU::IsoAuthReference;
        IASSCU::Member<IASSCU::As::Flags> authMethod;
        IASSCU::Member<IASSCU::As::Object<CCioReference>> seIdentifier;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("authMethod", self.authMethod);
            visit("seIdentifier", self.seIdentifier);
        }
    };

    Fields m_fields;
};

// What must hold, as a tree: an authentication object by its identifier, an authentication, or
// others negated and combined. A condition without a kind never holds. One that is nested more than
// 16 deep isn't read.
class CCioSecurityCondition {
public:
    enum Kind : int { None = 0, Always, AuthId, AuthReference, Not, And, Or };

    CCioSecurityCondition() = default;
    explicit CCioSecurityCondition(const VC::ByteVector& der);
    // No bytes without a kind.
    VC::ByteVector encode() const;

    int type() const { return m_kind; }

    // For the kind of that name only; others throw "An unknown error occurred.".
    VC::ByteVector authId() const;
    CCioAuthReference authReference() const;
    CCioSecurityCondition notSc() const;
    std::vector<CCioSecurityCondition> andSc() const;
    std::vector<CCioSecurityCondition> orSc() const;

    void setAlways() { m_kind = Always; }
    void setAuthId(const VC::ByteVector& authId);
    void setAuthReference(const CCioAuthReference& reference);
    void setNot(const CCioSecurityCondition& condition);
    // Two or more; fewer throw "Illegal parameter in function call.". They are put in order, so
    // that the same conditions give the same bytes; those that were read keep theirs.
    void setAnd(const std::vector<CCioSecurityCondition>& conditions);
    void setOr(const std::vector<CCioSecurityCondition>& conditions);

    // Compares the encodings: shorter ones first, then by their bytes.
    bool operator<(const CCioSecurityCondition& other) const;

private:
    CCioSecurityCondition(const VC::CDerOctet& element, int depth);
    const std::vector<CCioSecurityCondition>& Operands(Kind kind) const;
    void Combine(Kind kind, std::vector<CCioSecurityCondition> conditions);

    Kind m_kind = None;
    VC::ByteVector m_authId;
    CCioAuthReference m_authReference;
    std::vector<CCioSecurityCondition> m_operands;
};

using LifeCycleStatus = int;

class CCioAccessControlRule {
public:
    enum AccessMode : int { Read = 1, Update = 2, Execute = 4, Delete = 8 };

    CCioAccessControlRule() = default;
    CCioAccessControlRule(int accessMode, const CCioSecurityCondition& condition);
    explicit CCioAccessControlRule(const VC::ByteVector& der);
    // Throws "BER octet is empty." for a condition without a kind.
    VC::ByteVector encode() const;

    bool isNull() const { return m_fields.condition->type() == CCioSecurityCondition::None; }

    int accessMode() const { return m_fields.accessMode; } // bits
    void setAccessMode(int modes) { m_fields.accessMode = modes; }
    CCioSecurityCondition securityCondition() const { return m_fields.condition; }
    void setSecurityCondition(const CCioSecurityCondition& condition) {
        m_fields.condition = condition;
    }

    // What follows is -1 or empty when absent. Dates are the texts of GeneralizedTimes.
    int communicationMode() const { return m_fields.communicationMode; } // bits
    void setCommunicationMode(int modes) { m_fields.communicationMode = modes; }
    LifeCycleStatus lifeCycleStatus() const { return m_fields.lifeCycleStatus; }
    void setLifeCycleStatus(LifeCycleStatus status) { m_fields.lifeCycleStatus = status; }
    std::string startDate() const { return m_fields.dates->start; }
    void setStartDate(const std::string& date);
    std::string endDate() const { return m_fields.dates->end; }
    void setEndDate(const std::string& date);

private:
    struct Dates {
        static constexpr int type = IASSCU::IsoVerifLimitDates;
        // Cards may hold forms of times that can't be set.
        IASSCU::KeptMember<IASSCU::As::Time> start;
        IASSCU::KeptMember<IASSCU::As::Time> end;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("startDate", self.start);
            visit("endDate", self.end);
        }
    };
    struct Fields {
        static constexpr int type = IASSCU::IsoAccessControlRule;
        IASSCU::Member<IASSCU::As::Flags> accessMode;
        IASSCU::Member<IASSCU::As::RequiredObject<CCioSecurityCondition>> condition;
        IASSCU::Member<IASSCU::As::OptionalFlags> communicationMode;
        IASSCU::Member<IASSCU::As::Enumeration> lifeCycleStatus;
        IASSCU::Member<IASSCU::As::Structure<Dates>> dates;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("accessMode", self.accessMode);
            visit("securityCondition", self.condition);
            visit("communicationMode", self.communicationMode);
            visit("lifeCycleStatus", self.lifeCycleStatus);
            visit("verifLimitDates", self.dates);
        }
    };

    Fields m_fields;
};

} // namespace IAS
