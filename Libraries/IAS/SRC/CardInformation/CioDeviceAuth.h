// Authentication with keys: of the outside world to a card, and of a card to it.
#pragma once

#include "IAS/SRC/CardInformation/CioAuthentication.h"

namespace IAS {

// The secret key for it.
struct CCioAuthKeyAttributes : IASSCU::Extended {
    static constexpr int type = IASSCU::IsoAuthKeyAttributes;
    IASSCU::KeptMember<IASSCU::As::Boolean<true>> derivedKey;
    IASSCU::KeptMember<IASSCU::As::RequiredOctets> authKeyId; // the iD of its record

    template <typename Self, typename Visit>
    static void Members(Self& self, Visit visit) {
        visit("derivedKey", self.derivedKey);
        visit("authKeyId", self.authKeyId);
    }
};

// How the card authenticates others: by a key, or by what their certificate authorizes them to.
// Getters throw "The attempted function is not allowed." for the other form.
class CCioExternalAuth : public CCioType<CCioExternalAuth, CCioAuthentication, 2> {
public:
    enum Form : int { ByKey = 0, ByCertificate = 1 };

    CCioExternalAuth() = default;
    explicit CCioExternalAuth(const VC::ByteVector& record);

    int externalAuthChoice() const { return m_form; }

    bool derivedKey() const { return Of(ByKey, m_key)->derivedKey; }
    VC::ByteVector authKeyId() const { return Of(ByKey, m_key)->authKeyId; }
    VC::ByteVector cha() const { return Of(ByCertificate, m_certificate)->cha; }
    int cioSecurityId() const { return Of(ByCertificate, m_certificate)->securityId; } // or -1

    // These make it of their form, except for the last one.
    void setDerivedKey(bool isDerived);
    void setAuthKeyId(const VC::ByteVector& id);
    void setCha(const VC::ByteVector& authorization);
    void setCioSecurityId(int id);

    VC::ByteVector typeAttributes() const override;

private:
    struct CertificateAttributes : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoCertBasedAuthenticationAttributes;
        IASSCU::KeptMember<IASSCU::As::RequiredOctets> cha;
        IASSCU::KeptMember<IASSCU::As::Integer> securityId;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit);
    };

    template <typename Attributes>
    const Attributes& Of(Form form, const Attributes& attributes) const {
        VC::Require(m_form == form, VC::ExcFunctionNotAllowed);
        return attributes;
    }

    Form m_form = ByKey;
    IASSCU::KeptMember<IASSCU::As::Structure<CCioAuthKeyAttributes>> m_key;
    IASSCU::KeptMember<IASSCU::As::Structure<CertificateAttributes>> m_certificate;
};

// A key with which the card proves itself.
class CCioInternalAuth : public CCioType<CCioInternalAuth, CCioAuthentication, 3> {
public:
    CCioInternalAuth() = default;
    explicit CCioInternalAuth(const VC::ByteVector& record);

    int cioSecurityId() const { return m_type.securityId; } // -1 when absent
    bool derivedKey() const { return m_type.key->derivedKey; }
    void setDerivedKey(bool isDerived);
    VC::ByteVector authKeyId() const { return m_type.key->authKeyId; }
    void setAuthKeyId(const VC::ByteVector& id);

    VC::ByteVector typeAttributes() const override;

private:
    struct TypeAttributes : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoInternalAuthenticationAttributes;
        IASSCU::KeptMember<IASSCU::As::Integer> securityId;
        IASSCU::KeptMember<IASSCU::As::Structure<CCioAuthKeyAttributes>> key;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit);
    };

    TypeAttributes m_type;
};

} // namespace IAS
