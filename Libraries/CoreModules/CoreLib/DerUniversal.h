// The ASN.1 types that card structures are declared with, each a CDerOctet of the type's tag.
//
// Every type is also made from an element that was read. It throws ExcFormatDecodingError when that
// can't be of the type; an element under another class, as IMPLICIT tagging leaves it, is accepted.
#pragma once

#include <deque>
#include <string>
#include <string_view>

#include "CoreLib/DerOctet.h"

namespace VC {

// The words of member declarations, for a using directive where a structure is declared.
namespace Asn1 {

struct MemberTag {
    TagClass tagClass;
    unsigned long number;
};

inline constexpr MemberTag Any{TagClass::Any, 0};
inline constexpr MemberTag Boolean{TagClass::Universal, 1};
inline constexpr MemberTag Integer{TagClass::Universal, 2};
inline constexpr MemberTag BitString{TagClass::Universal, 3};
inline constexpr MemberTag OctetString{TagClass::Universal, 4};
inline constexpr MemberTag Null{TagClass::Universal, 5};
inline constexpr MemberTag ObjectIdentifier{TagClass::Universal, 6};
inline constexpr MemberTag Enumerated{TagClass::Universal, 10};
inline constexpr MemberTag Utf8String{TagClass::Universal, 12};
inline constexpr MemberTag Sequence{TagClass::Universal, 16};
inline constexpr MemberTag Set{TagClass::Universal, 17};
inline constexpr MemberTag PrintableString{TagClass::Universal, 19};
inline constexpr MemberTag Ia5String{TagClass::Universal, 22};
inline constexpr MemberTag UtcTime{TagClass::Universal, 23};
inline constexpr MemberTag GeneralizedTime{TagClass::Universal, 24};

constexpr MemberTag Application(unsigned long number) {
    return {TagClass::Application, number};
}
constexpr MemberTag Context(unsigned long number) {
    return {TagClass::Context, number};
}

inline constexpr unsigned long Implicit = 1;
inline constexpr unsigned long Explicit = 2;
inline constexpr unsigned long Optional = 4;

} // namespace Asn1

class CBoolean : public CDerOctet {
public:
    static const CBoolean& IsTrue;
    static const CBoolean& IsFalse;

    explicit CBoolean(bool b = false);
    explicit CBoolean(const CDerOctet& o); // keeps the tag
    CBoolean& operator=(bool b);
    operator bool() const;

private:
    friend union DerConstant<CBoolean>;
    constexpr explicit CBoolean(const unsigned char* encoding) noexcept : CDerOctet(encoding) {}
};

class CInteger : public CDerOctet {
public:
    static const CInteger& IsZero;

    explicit CInteger(int v = 0);
    explicit CInteger(const CDerOctet& o); // accepts an ENUMERATED and leaves it one
    CInteger& operator=(int v);
    // Throws ExcBERDataOverflow when the contents are longer than an int.
    operator int() const;

    // The contents: a signed big-endian number. It is stored in its shortest form.
    void Value(const ByteVectorBase& number);
    ByteVector Value() const;
    // The same for a number without a sign.
    void UnsignedValue(const ByteVectorBase& magnitude);
    ByteVector UnsignedValue() const;

private:
    friend union DerConstant<CInteger>;
    constexpr explicit CInteger(const unsigned char* encoding) noexcept : CDerOctet(encoding) {}
};

class CEnum : public CInteger {
public:
    explicit CEnum(int v = 0);
    explicit CEnum(const CDerOctet& o);
    using CInteger::operator=;
};

// A string of named bits. Bit 0 is the most significant one of the first byte; a negative bit
// throws ExcIllegalParameter.
class CBitString : public CDerOctet {
public:
    CBitString();
    explicit CBitString(const CDerOctet& o);

    int UnusedBits() const; // at the end of the last byte
    ByteVector Value() const;
    void Value(const ByteVectorBase& bits); // drops the zero bits at the end
    bool IsSet(int n) const;                // false behind the end
    void Set(int n, bool on);
};

// Its text form is decimal numbers with blanks between them: "1 2 840 113549".
class CObjectIdentifier : public CDerOctet {
public:
    CObjectIdentifier();
    // Takes the numbers before the first word that isn't one; there must be two.
    explicit CObjectIdentifier(const std::string& text);
    explicit CObjectIdentifier(const CDerOctet& o);
    CObjectIdentifier& operator=(const std::string& text);
    operator std::string() const;
};

// A UTCTime or a GeneralizedTime, read and set as the 14 digits YYYYMMDDhhmmss. Time zones and
// fractions of a second are left out of what is read.
class CTime : public CDerOctet {
public:
    // The first value makes it a UTCTime for the years 1950 to 2049 and a GeneralizedTime for later
    // ones.
    CTime() = default;
    // The number is that of Asn1::UtcTime or Asn1::GeneralizedTime.
    CTime(unsigned long tagNumber, const std::string& text);
    explicit CTime(const CDerOctet& o); // keeps the tag

    void Value(const std::string& text);
    std::string Value() const;
};

// A GeneralizedTime whose text is taken as it is, such as "20240229120000.500Z".
class CGeneralizedTime : public CDerOctet {
public:
    CGeneralizedTime();
    explicit CGeneralizedTime(const std::string& text);
    explicit CGeneralizedTime(const CDerOctet& o);

    void Value(const std::string& text); // at least 15 characters, the last one a Z
    std::string Value() const;
    CGeneralizedTime& Now(bool withMilliseconds);
};

// A type without operations of its own: OCTET STRING is CUniversalOctet<false, 4>.
template <bool IsConstructed, unsigned long Number>
class CUniversalOctet : public CDerOctet {
public:
    CUniversalOctet() : CDerOctet(TagClass::Universal, IsConstructed, Number) {}
    // Keeps the tag.
    explicit CUniversalOctet(const CDerOctet& o) : CDerOctet(o) { Require(IsConstructed, Number); }
};

// One element under an EXPLICIT tag.
class CExplicitTag : public CDerOctet {
public:
    CExplicitTag(TagClass c, unsigned long number, const CDerOctet& inner);
    explicit CExplicitTag(const CDerOctet& o);
    CDerOctet& Value() const; // belongs to this element
};

// Lists; SubOctetList gives their elements.
class CSequenceOf : public CDerOctet {
public:
    CSequenceOf();
    explicit CSequenceOf(const CDerOctet& o);
    void Insert(const CDerOctet& e) { InsertLast(e); }
};

class CSetOf : public CDerOctet {
public:
    CSetOf();
    explicit CSetOf(const CDerOctet& o);
    void Insert(const CDerOctet& e) { InsertAscending(e); }
};

// What SEQUENCE and SET have in common: members with names. A structure is a subclass that declares
// them in the order of its ASN.1 definition:
//
//     Define("label", Utf8String, Optional);
//     Define("reference", Context(0), Implicit, &CInteger::IsZero);
//
// To read one, make it from an element, declare, Decode, and give the members to the constructors
// of their types. To write one, declare, set the members and Encode.
class CStructure : public CDerOctet {
public:
    // The flags are those of Asn1. The default value isn't copied and must stay; a member equal to
    // it isn't written.
    void Define(std::string name, TagClass c, unsigned long number, unsigned long flags = 0,
                const CDerOctet* defaultValue = nullptr);
    void Define(std::string name, Asn1::MemberTag tag, unsigned long flags = 0,
                const CDerOctet* defaultValue = nullptr) {
        Define(std::move(name), tag.tagClass, tag.number, flags, defaultValue);
    }

    // A member, equal to CDerOctet::null when it is absent. Throws ExcIllegalParameter for a name
    // that wasn't declared.
    const CDerOctet& Member(std::string_view name) const;
    // Sets a member to a copy of the value.
    CDerOctet& Member(std::string_view name, const CDerOctet& value);

protected:
    struct Template {
        std::string name;
        TagClass tagClass;
        unsigned long number;
        unsigned long flags;
        const CDerOctet* defaultValue;
        CDerOctet value;

        bool Matches(const CDerOctet& element) const;
        void Take(const CDerOctet* element);
        bool IsWritten() const;
        CDerOctet Tagged() const;
    };

    explicit CStructure(unsigned long number);
    CStructure(unsigned long number, const CDerOctet& o);
    void EncodeWith(void (CDerOctet::*insert)(const CDerOctet&));

    std::deque<Template> m_members;
};

// Encode and Decode throw ExcBERMandatoryDataMissing when a member is absent that is neither
// OPTIONAL nor has a default value.
class CSequence : public CStructure {
public:
    CSequence();
    explicit CSequence(const CDerOctet& o);
    void Encode(); // replaces the contents by the members
    void Decode(); // sets the members from the contents, ignoring elements after the last of them
    // Those elements, as SubOctetList gives them.
    std::vector<CDerOctet*> Unread() const;

private:
    std::size_t m_readCount = 0;
};

// Elements may come in any order and are written in that of their tags. Unknown ones are ignored.
// No element is taken for a member with the tag Any.
class CSet : public CStructure {
public:
    CSet();
    explicit CSet(const CDerOctet& o);
    void Encode();
    void Decode();
};

} // namespace VC
