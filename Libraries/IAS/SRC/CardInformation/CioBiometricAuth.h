// Authentication to a card by a finger or an eye.
#pragma once

#include "IAS/SRC/CardInformation/CioAuthentication.h"

#include <string>
#include <utility>
#include <variant>
#include <vector>

namespace IAS {

// Values from a card may be others.
enum Side : int { Left = 0, Right };
enum Finger : int { Thumb = 0, PointerFinger, MiddleFinger, RingFinger, LittleFinger };

// What is to be presented: a finger, an eye, or several of them in their order. A plain value;
// getters throw "The attempted function is not allowed." for another choice. Bytes that nest such
// lists more than 16 deep aren't read.
class CCioBiometricType {
public:
    enum Choice : int { FingerPrint = 0, Iris, Chained, None };

    CCioBiometricType() = default;
    // None is what an INTEGER gives.
    explicit CCioBiometricType(const VC::ByteVector& element);
    VC::ByteVector encode() const; // no bytes for None

    int choice() const { return m_choice; }
    std::pair<Side, Finger> fingerPrint() const;
    Side iris() const;
    std::vector<CCioBiometricType> chained() const;

    void setFingerPrint(const std::pair<Side, Finger>& finger);
    void setIris(Side eye);
    // Two or more; fewer throw "Illegal parameter in function call.".
    void setChained(const std::vector<CCioBiometricType>& types);

private:
    CCioBiometricType(const VC::CDerOctet& element, int depth);

    Choice m_choice = FingerPrint;
    int m_side = Left;
    int m_finger = Thumb;
    std::vector<CCioBiometricType> m_chained;
};

// It describes itself by attributes, by a biometric information template (BIT) or by a group of
// these. What belongs to another form throws "The attempted function is not allowed.". A record
// that was given a template never gets attributes again.
class CCioBiometricAuth : public CCioType<CCioBiometricAuth, CCioAuthentication, 0> {
public:
    enum Form : int { ByAttributes = 0, ByTemplate, ByTemplateGroup };
    enum IdentifierForm : int { ByOid = 0, ByIssuerId };

    CCioBiometricAuth() = default;
    explicit CCioBiometricAuth(const VC::ByteVector& record);

    int biometricAttributesChoice() const { return m_form; }

    VC::ByteVector bit() const { return Template(ByTemplate).contents; }
    int maxBITLength() const { return Template(ByTemplate).maxLength; } // -1 when absent
    VC::ByteVector bitGroup() const { return Template(ByTemplateGroup).contents; }
    // These make it of their form, except for the length.
    void setBit(const VC::ByteVector& contents);
    void setBitGroup(const VC::ByteVector& contents);
    void setMaxBITLength(int length) { m_template.maxLength = length; }

    // The attributes.
    int bioFlags() const { return Attributes().flags; } // AuthFlags
    void setBioFlags(int flags) { Set(&BiometricAttributes::flags, flags); }
    // The template's identifier: an object identifier, as text with blanks between its numbers, or
    // bytes of the card's issuer.
    int templateIdentifierChoice() const;
    std::string templateIdentifierOid() const { return Identifier<ByOid>(); }
    void setTemplateIdentifierOid(const std::string& oid) { SetIdentifier(oid); }
    VC::ByteVector templateIdentifierIssuerId() const { return Identifier<ByIssuerId>(); }
    void setTemplateIdentifierIssuerId(const VC::ByteVector& id) { SetIdentifier(id); }
    CCioBiometricType biometricType() const { return Attributes().bioType; }
    void setBiometricType(const CCioBiometricType& t) { Set(&BiometricAttributes::bioType, t); }
    int bioReference() const { return Attributes().reference->getValue(); } // how commands name it
    void setBioReference(int number);
    // The text of a GeneralizedTime; empty when absent.
    std::string lastChange() const { return Attributes().lastChange; }
    void setLastChange(const std::string& time) { Set(&BiometricAttributes::lastChange, time); }
    CCiaPath path() const { return Attributes().path; }
    void setPath(const CCiaPath& path) { Set(&BiometricAttributes::path, path); }

    VC::ByteVector typeAttributes() const override;

private:
    struct TemplateId {
        using Value = std::variant<std::string, VC::ByteVector>; // as IdentifierForm numbers them
        static Value absent() { return VC::ByteVector(); }
        static Value Read(const VC::CDerOctet& element);
        static VC::CDerOctet Write(const Value& value);
    };
    struct Reference : IASSCU::As::Object<CCioReference> {
        static VC::CDerOctet Write(const CCioReference& value);
    };
    struct BiometricAttributes : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoBiometricAttributes;
        IASSCU::KeptMember<IASSCU::As::Flags> flags;
        IASSCU::KeptMember<TemplateId> templateId;
        IASSCU::KeptMember<IASSCU::As::Object<CCioBiometricType>> bioType;
        IASSCU::KeptMember<Reference> reference;
        IASSCU::KeptMember<IASSCU::As::Time> lastChange;
        IASSCU::KeptMember<IASSCU::As::Object<CCiaPath>> path;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit);
    };
    struct TemplateEntry : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoBiometricTemplateEntry;
        IASSCU::KeptMember<IASSCU::As::Integer> maxLength;
        IASSCU::KeptMember<IASSCU::As::RequiredOctets> contents;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit);
    };

    void ReadAttributes(const VC::CDerOctet& element);
    void ReadTemplate(const VC::CDerOctet& element);
    void RequireForm(Form form) const { VC::Require(m_form == form, VC::ExcFunctionNotAllowed); }
    const TemplateEntry& Template(Form form) const;
    const BiometricAttributes& Attributes() const;
    template <typename Field, typename Value>
    void Set(Field field, const Value& value) {
        RequireForm(ByAttributes);
        IASSCU::SetIn(m_attributes, field, value);
    }
    template <IdentifierForm Choice>
    std::variant_alternative_t<Choice, TemplateId::Value> Identifier() const {
        const auto* identifier = std::get_if<Choice>(&*Attributes().templateId);
        VC::Require(identifier != nullptr, VC::ExcFunctionNotAllowed);
        return *identifier;
    }
    void SetIdentifier(const TemplateId::Value& id) { Set(&BiometricAttributes::templateId, id); }

    Form m_form = ByAttributes;
    IASSCU::KeptMember<IASSCU::As::Structure<BiometricAttributes>> m_attributes;
    TemplateEntry m_template;
};

} // namespace IAS
