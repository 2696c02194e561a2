// The ways to authenticate to a card that its files list, and its passwords.
#pragma once

#include "IAS/SRC/CardInformation/CiaPath.h"
#include "IAS/SRC/CardInformation/CioObject.h"

#include <optional>
#include <string>

namespace IAS {

class CCioAuthentication;

template <>
std::initializer_list<CCioObjectFactory<CCioAuthentication>>
CCioObjectFactory<CCioAuthentication>::objFactories();

// Numbers are -1 when they are absent.
class CCioAuthentication : public CCioKind<CCioAuthentication> {
public:
    // Bits of the flags that passwords and biometric templates have.
    enum AuthFlags : int {
        Local = 1 << 1,
        ChangeDisabled = 1 << 2,
        UnblockDisabled = 1 << 3,
        Initialized = 1 << 4,
        NeedsPadding = 1 << 5,
        UnblockingPassword = 1 << 6,
        SoPassword = 1 << 7, // the administrator's
        ForAdministration = UnblockingPassword | SoPassword,
        IntegrityProtected = 1 << 9,
        ConfidentialityProtected = 1 << 10,
        ExchangeRefData = 1 << 11,
    };

    // What other records name it by; authIdReference() is that of the object that protects it.
    VC::ByteVector authId() const { return m_class.authId; }
    void setAuthId(const VC::ByteVector& authId) { m_class.authId = authId; }
    int authReference() const { return m_class.authReference->getValue(); }
    void setAuthReference(int number) { m_class.authReference = CCioReference(number); }
    int seIdentifier() const { return m_class.seIdentifier->getValue(); }
    void setSeIdentifier(int number) { m_class.seIdentifier = CCioReference(number); }

    VC::ByteVector classAttributes() const override;
    VC::ByteVector subClassAttributes() const override { return VC::ByteVector(); }

protected:
    CCioAuthentication() = default;
    explicit CCioAuthentication(const VC::ByteVector& record);

private:
    struct ClassAttributes : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoCommonAuthenticationObjectAttributes;
        IASSCU::KeptMember<IASSCU::As::Octets> authId;
        IASSCU::KeptMember<IASSCU::As::Object<CCioReference>> authReference;
        IASSCU::KeptMember<IASSCU::As::Object<CCioReference>> seIdentifier;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit);
    };

    ClassAttributes m_class;
};

// A record of a type that this program knows nothing of but its tag.
template <int Choice, typename Kind>
class CCioDummy : public CCioType<CCioDummy<Choice, Kind>, Kind, Choice> {
    using Base = CCioType<CCioDummy<Choice, Kind>, Kind, Choice>;

public:
    CCioDummy() = default;
    explicit CCioDummy(const VC::ByteVector& record)
        : Base(record), m_typeAttributes(CCioObject::typeAttributes(record)) {}

    VC::ByteVector typeAttributes() const override { return m_typeAttributes; }

private:
    VC::ByteVector m_typeAttributes;
};

// A PIN. encode() throws for one without a type, minLength and storedLength, and for lengths that
// contradict each other, unless all of them are those of the card.
class CCioPasswordAuth : public CCioType<CCioPasswordAuth, CCioAuthentication, -1> {
public:
    enum PasswordType : int { Bcd = 0, AsciiNumeric, Utf8, HalfNibbleBcd, Iso9564 };

    CCioPasswordAuth() = default;
    explicit CCioPasswordAuth(const VC::ByteVector& record);

    int pwdFlags() const { return m_type.flags; } // AuthFlags
    void setPwdFlags(int flags) { m_type.flags = flags; }
    PasswordType pwdType() const { return static_cast<PasswordType>(*m_type.format); }
    void setPwdType(PasswordType type) { m_type.format = type; }
    int minLength() const { return m_type.minLength; }
    void setMinLength(int length) { m_type.minLength = length; }
    int storedLength() const { return m_type.storedLength; }
    void setStoredLength(int length) { m_type.storedLength = length; }
    int maxLength() const { return m_type.maxLength; }
    void setMaxLength(int length) { m_type.maxLength = length; }
    int pwdReference() const { return m_type.reference->getValue(); } // how commands name it
    void setPwdReference(int number) { m_type.reference = CCioReference(number); }
    unsigned char padChar() const { return m_type.padChar->value_or(0xFF); }
    bool padCharDefined() const { return m_type.padChar->has_value(); }
    void setPadChar(unsigned char byte) { m_type.padChar = byte; }
    // The text of a GeneralizedTime; empty when absent.
    std::string lastPasswordChange() const { return m_type.lastChange; }
    void setLastPasswordChange(const std::string& time) { m_type.lastChange = time; }
    CCiaPath path() const { return m_type.path; }
    void setPath(const CCiaPath& path) { m_type.path = path; }
    int verifDataHistoryLength() const { return m_type.historyLength; }
    void setVerifDataHistoryLength(int length) { m_type.historyLength = length; }
    int cioSecurityId() const { return m_type.securityId; }
    void setCioSecurityId(int id) { m_type.securityId = id; }

    VC::ByteVector typeAttributes() const override;

private:
    struct PadChar {
        using Value = std::optional<unsigned char>;
        static Value absent() { return {}; }
        static Value Read(const VC::CDerOctet& element);
        static VC::CDerOctet Write(Value value);
    };
    struct TypeAttributes : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoPasswordAttributes;
        IASSCU::KeptMember<IASSCU::As::Flags> flags;
        IASSCU::KeptMember<IASSCU::As::Enumeration> format;
        IASSCU::KeptMember<IASSCU::As::Integer> minLength;
        IASSCU::KeptMember<IASSCU::As::Integer> storedLength;
        IASSCU::KeptMember<IASSCU::As::Integer> maxLength;
        IASSCU::KeptMember<IASSCU::As::Object<CCioReference>> reference;
        IASSCU::KeptMember<PadChar> padChar;
        IASSCU::KeptMember<IASSCU::As::Time> lastChange;
        IASSCU::KeptMember<IASSCU::As::Object<CCiaPath>> path;
        IASSCU::KeptMember<IASSCU::As::Integer> historyLength;
        IASSCU::KeptMember<IASSCU::As::Integer> securityId;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit);
    };

    bool AreLengthsOfCard() const;
    bool AreLengthsValid() const;

    TypeAttributes m_type;
};

} // namespace IAS
