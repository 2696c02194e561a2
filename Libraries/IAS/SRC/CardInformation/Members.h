// The structures of card files as C++ structs: a table of a struct's members is all that it takes
// to read and write it.
//
//     struct Dates {
//         static constexpr int type = IASSCU::IsoVerifLimitDates;
//         IASSCU::Member<IASSCU::As::Time> start;
//         IASSCU::Member<IASSCU::As::Time> end;
//
//         template <typename Self, typename Visit>
//         static void Members(Self& self, Visit visit) {
//             visit("startDate", self.start);
//             visit("endDate", self.end);
//         }
//     };
//
// The names are those that CISOSequence gives the members of the type.
#pragma once

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/CardInformation/IsoSequence.h"

#include <string>
#include <type_traits>
#include <vector>

namespace IASSCU {

// Kinds of members. Read throws what the types of CoreLib do for an element that isn't one; Write
// gives CDerOctet::null for a value that stands for an absent member, which only an OPTIONAL one
// can be. `absent` is the value of a member that wasn't there, and of a new one.
namespace As {

// Bytes in a primitive element; none when it is absent.
template <unsigned long Number>
struct Text {
    using Value = VC::ByteVector;
    static Value absent() { return VC::ByteVector(); }
    static Value Read(const VC::CDerOctet& element) {
        return VC::CUniversalOctet<false, Number>(element).Data();
    }
    static VC::CDerOctet Write(const Value& value) {
        return value.empty() ? VC::CDerOctet::null : WriteAlways(value);
    }
    static VC::CDerOctet WriteAlways(const Value& value) {
        VC::CUniversalOctet<false, Number> element;
        element.Data(value);
        return element;
    }
};
using Octets = Text<4>;
using Utf8 = Text<12>;
using Printable = Text<19>;

// Written even without bytes.
struct RequiredOctets : Octets {
    static VC::CDerOctet Write(const Value& value) { return WriteAlways(value); }
};

// An element of any type, with its tag and length; no bytes when it is absent.
struct Element {
    using Value = VC::ByteVector;
    static Value absent() { return VC::ByteVector(); }
    static Value Read(const VC::CDerOctet& element) { return element.Octet(); }
    static VC::CDerOctet Write(const Value& value) {
        return value.empty() ? VC::CDerOctet::null : VC::CDerOctet(value);
    }
};

// Numbers; -1 when it is absent.
template <typename Type>
struct Number {
    using Value = int;
    static Value absent() { return -1; }
    static Value Read(const VC::CDerOctet& element) { return Type(element); }
    static VC::CDerOctet Write(Value value) {
        return value == -1 ? VC::CDerOctet::null : Type(value);
    }
};
using Integer = Number<VC::CInteger>;
using Enumeration = Number<VC::CEnum>;

// Named bits as those of a number; 0 when it is absent, and always written.
struct Flags {
    using Value = int;
    static Value absent() { return 0; }
    static Value Read(const VC::CDerOctet& element) {
        return bitstringToFlags(VC::CBitString(element));
    }
    static VC::CDerOctet Write(Value value) { return flagsToBitstring(value); }
};

// -1 when it is absent.
struct OptionalFlags : Flags {
    static Value absent() { return -1; }
    static VC::CDerOctet Write(Value value) {
        return value == -1 ? VC::CDerOctet::null : Flags::Write(value);
    }
};

template <bool Default>
struct Boolean {
    using Value = bool;
    static Value absent() { return Default; }
    static Value Read(const VC::CDerOctet& element) { return VC::CBoolean(element); }
    static VC::CDerOctet Write(Value value) { return VC::CBoolean(value); }
};

// Texts in the form of their types; empty when it is absent.
struct ObjectId {
    using Value = std::string;
    static Value absent() { return {}; }
    static Value Read(const VC::CDerOctet& element) { return VC::CObjectIdentifier(element); }
    static VC::CDerOctet Write(const Value& value) {
        return value.empty() ? VC::CDerOctet::null : VC::CObjectIdentifier(value);
    }
};

struct RequiredObjectId : ObjectId {
    static VC::CDerOctet Write(const Value& value) { return VC::CObjectIdentifier(value); }
};

struct Time { // GeneralizedTime
    using Value = std::string;
    static Value absent() { return {}; }
    static Value Read(const VC::CDerOctet& element) {
        return VC::CGeneralizedTime(element).Value();
    }
    static VC::CDerOctet Write(const Value& value) {
        return value.empty() ? VC::CDerOctet::null : VC::CGeneralizedTime(value);
    }
};

// A class that is made from the bytes of its element and gives them by encode(). No bytes, or a
// null object where the class knows one, are an absent member.
template <typename Class>
struct Object {
    using Value = Class;
    static Value absent() { return Class(); }
    static Value Read(const VC::CDerOctet& element) { return Class(element.Octet()); }
    static VC::CDerOctet Write(const Value& value) {
        if (IsNull(value, 0))
            return VC::CDerOctet::null;
        const VC::ByteVector bytes = value.encode();
        return bytes.empty() ? VC::CDerOctet::null : VC::CDerOctet(bytes);
    }

private:
    template <typename T>
    static auto IsNull(const T& value, int) -> decltype(value.isNull()) {
        return value.isNull();
    }
    static bool IsNull(const Class&, long) { return false; }
};

// Written even when it is null; "BER octet is empty." when it gives no bytes.
template <typename Class>
struct RequiredObject : Object<Class> {
    static VC::CDerOctet Write(const Class& value) { return VC::CDerOctet(value.encode()); }
};

// A SEQUENCE OF members of a kind, in their order; absent when it is empty.
template <typename Kind>
struct ListOf {
    using Value = std::vector<typename Kind::Value>;
    static Value absent() { return {}; }
    static Value Read(const VC::CDerOctet& element) {
        Value list;
        const VC::CSequenceOf sequence(element);
        for (const VC::CDerOctet* item : sequence.SubOctetList())
            list.push_back(Kind::Read(*item));
        return list;
    }
    static VC::CDerOctet Write(const Value& list) {
        if (list.empty())
            return VC::CDerOctet::null;
        VC::CSequenceOf element;
        for (const auto& item : list)
            element.Insert(Kind::Write(item));
        return element;
    }
};

} // namespace As

// A member's value; reads like one and is assigned like one.
template <typename Kind>
class Member {
public:
    using Value = typename Kind::Value;

    operator const Value&() const { return m_value; }
    const Value& operator*() const { return m_value; }
    const Value* operator->() const { return &m_value; }
    Member& operator=(const Value& value) {
        m_value = value;
        return *this;
    }

    void Read(const VC::CDerOctet& element) {
        m_value = element == VC::CDerOctet::null ? Kind::absent() : Kind::Read(element);
    }
    VC::CDerOctet Write() const { return Kind::Write(m_value); }

private:
    Value m_value = Kind::absent();
};

// The same for what other programs have written: until it is assigned to, the element is written as
// it was read, with whatever this program doesn't know in it.
template <typename Kind>
class KeptMember : public Member<Kind> {
public:
    KeptMember& operator=(const typename Kind::Value& value) {
        Member<Kind>::operator=(value);
        m_source = VC::CDerOctet::null;
        return *this;
    }

    // Whether its value comes from a card.
    bool IsAsRead() const { return m_source != VC::CDerOctet::null; }
    void Read(const VC::CDerOctet& element) {
        Member<Kind>::Read(element);
        m_source = element;
    }
    VC::CDerOctet Write() const { return IsAsRead() ? m_source : Member<Kind>::Write(); }

private:
    VC::CDerOctet m_source;
};

// Sets a member of a structure that is a member itself.
template <typename Structure, typename Field, typename Value>
void SetIn(Structure& structure, Field field, const Value& value) {
    auto members = *structure;
    members.*field = value;
    structure = members;
}

// A struct that derives from this keeps the elements behind the last member that it knows.
struct Extended {
    std::vector<VC::CDerOctet> unread;
};

// Give the struct the members of an element. What was in it is lost when that fails.
template <typename Struct>
void ReadMembers(Struct& members, const VC::CDerOctet& element) {
    CISOSequence<Struct::type> sequence(element);
    sequence.Setup();
    sequence.Decode();
    Struct::Members(members,
                    [&](const char* name, auto& member) { member.Read(sequence.Member(name)); });
    if constexpr (std::is_base_of_v<Extended, Struct>) {
        members.unread.clear();
        for (const VC::CDerOctet* unread : sequence.Unread())
            members.unread.push_back(*unread);
    }
}

// The element, a SEQUENCE.
template <typename Struct>
VC::CDerOctet WriteMembers(const Struct& members) {
    CISOSequence<Struct::type> sequence;
    sequence.Setup();
    Struct::Members(members, [&](const char* name, const auto& member) {
        sequence.Member(name, member.Write());
    });
    sequence.Encode();
    if constexpr (std::is_base_of_v<Extended, Struct>) {
        for (const VC::CDerOctet& unread : members.unread)
            sequence.InsertLast(unread);
    }
    return sequence;
}

namespace As {

// Another such struct; absent when nothing in it is written.
template <typename Struct>
struct Structure {
    using Value = Struct;
    static Value absent() { return {}; }
    static Value Read(const VC::CDerOctet& element) {
        Value members;
        ReadMembers(members, element);
        return members;
    }
    static VC::CDerOctet Write(const Value& members) {
        const VC::CDerOctet element = WriteMembers(members);
        return element.Data().empty() ? VC::CDerOctet::null : element;
    }
};

} // namespace As

} // namespace IASSCU
