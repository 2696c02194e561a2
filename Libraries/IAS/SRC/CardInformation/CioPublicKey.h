// The records of a card's public keys.
#pragma once

#include "IAS/SRC/CardInformation/CioKey.h"

#include <initializer_list>
#include <vector>

namespace IAS {

// A record as CCioObject tells.
class CCioPublicKey : public CCioKind<CCioPublicKey, CCioKey> {
public:
    // Whole elements, empty when absent: the owner's distinguished name, and another name.
    VC::ByteVector name() const { return m_public.name; }
    void setName(const VC::ByteVector& der) { m_public.name = der; }
    VC::ByteVector generalName() const { return m_public.generalName; }
    void setGeneralName(const VC::ByteVector& der) { m_public.generalName = der; }
    CCioUsage trustedUsage() const { return m_public.trustedUsage; }
    void setTrustedUsage(const CCioUsage& usage) { m_public.trustedUsage = usage; }
    std::vector<CCioCredentialIdentifier> keyIdentifiers() const { return m_public.keyIdentifiers; }
    void setKeyIdentifiers(const std::vector<CCioCredentialIdentifier>& list) {
        m_public.keyIdentifiers = list;
    }

    VC::ByteVector subClassAttributes() const override;

protected:
    CCioPublicKey() = default;
    explicit CCioPublicKey(const VC::ByteVector& record);

private:
    struct PublicKeyAttributes : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoCommonPublicKeyAttributes;
        IASSCU::KeptMember<IASSCU::As::Element> name;
        IASSCU::KeptMember<IASSCU::As::Object<CCioUsage>> trustedUsage;
        IASSCU::KeptMember<IASSCU::As::Element> generalName;
        IASSCU::KeptMember<IASSCU::As::ListOf<IASSCU::As::RequiredObject<CCioCredentialIdentifier>>>
            keyIdentifiers;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("name", self.name);
            visit("trustedUsage", self.trustedUsage);
            visit("generalName", self.generalName);
            visit("keyIdentifiers", self.keyIdentifiers);
        }
    };

    PublicKeyAttributes m_public;
};

template <>
std::initializer_list<CCioObjectFactory<CCioPublicKey>>
CCioObjectFactory<CCioPublicKey>::objFactories();

// A new public key can't be written without a value.
class CCioPublicRSAKey
    : public CCioKeyType<CCioPublicRSAKey, CCioPublicKey, -1,
                         CCioRsaKeyAttributes<IASSCU::IsoPublicRsaKeyAttributes, CCioObjectValue>> {
public:
    CCioPublicRSAKey() = default;
    explicit CCioPublicRSAKey(const VC::ByteVector& record) : CCioKeyType(record) {}

    // In bits. A new record has none, -1, and can't be written without.
    int modulusLength() const { return m_type.modulusLength; }
    void setModulusLength(int bits) { m_type.modulusLength = bits; }
};

class CCioPublicECKey
    : public CCioKeyType<CCioPublicECKey, CCioPublicKey, 0,
                         CCioEcKeyAttributes<IASSCU::IsoPublicEcKeyAttributes, CCioObjectValue>> {
public:
    CCioPublicECKey() = default;
    explicit CCioPublicECKey(const VC::ByteVector& record) : CCioKeyType(record) {}
};

// An RSA key as the value of its record holds it (the RSAPublicKey of PKCS #1): a plain value,
// with numbers as big-endian bytes without a sign. Throws what CCioObject does.
class CCioRSAPublicKey {
public:
    CCioRSAPublicKey() = default;
    explicit CCioRSAPublicKey(const VC::ByteVector& der);
    VC::ByteVector encode() const; // needs both numbers

    VC::ByteVector modulus() const { return m_fields.modulus; }
    void setModulus(const VC::ByteVector& number) { m_fields.modulus = number; }
    VC::ByteVector publicExponent() const { return m_fields.publicExponent; }
    void setPublicExponent(const VC::ByteVector& number) { m_fields.publicExponent = number; }

private:
    struct Magnitude {
        using Value = VC::ByteVector;
        static Value absent() { return VC::ByteVector(); }
        static Value Read(const VC::CDerOctet& element) {
            return VC::CInteger(element).UnsignedValue();
        }
        static VC::CDerOctet Write(const Value& value) {
            VC::CInteger number;
            number.UnsignedValue(value);
            return number;
        }
    };
    struct Fields {
        static constexpr int type = IASSCU::IsoRsaPublicKey;
        IASSCU::Member<Magnitude> modulus;
        IASSCU::Member<Magnitude> publicExponent;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("modulus", self.modulus);
            visit("publicExponent", self.publicExponent);
        }
    };

    Fields m_fields;
};

} // namespace IAS
