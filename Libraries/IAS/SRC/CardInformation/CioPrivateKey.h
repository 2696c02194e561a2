// The records of a card's private keys.
#pragma once

#include "IAS/SRC/CardInformation/CiaPath.h"
#include "IAS/SRC/CardInformation/CioKey.h"

#include <initializer_list>
#include <vector>

namespace IAS {

// A record as CCioObject tells.
class CCioPrivateKey : public CCioKind<CCioPrivateKey, CCioKey> {
public:
    struct KeyUsageConstraints {
        static constexpr int type = IASSCU::IsoKeyUsageConstraints;
        IASSCU::Member<IASSCU::As::OptionalFlags> keyUsageConstraintsFlag; // -1 for no constraints
        IASSCU::Member<IASSCU::As::ObjectId> refOID; // numbers with blanks between them, or empty

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("keyUsageConstraintsFlag", self.keyUsageConstraintsFlag);
            visit("refOID", self.refOID);
        }
    };

    // Whole elements, empty when absent: the owner's distinguished name, and another name.
    VC::ByteVector name() const { return m_private.name; }
    void setName(const VC::ByteVector& der) { m_private.name = der; }
    VC::ByteVector generalName() const { return m_private.generalName; }
    void setGeneralName(const VC::ByteVector& der) { m_private.generalName = der; }
    std::vector<CCioCredentialIdentifier> keyIdentifiers() const {
        return m_private.keyIdentifiers;
    }
    void setKeyIdentifiers(const std::vector<CCioCredentialIdentifier>& list) {
        m_private.keyIdentifiers = list;
    }
    KeyUsageConstraints keyUsageConstraints() const { return m_private.constraints; }
    void setKeyUsageConstraints(const KeyUsageConstraints& constraints) {
        m_private.constraints = constraints;
    }

    VC::ByteVector subClassAttributes() const override;

protected:
    CCioPrivateKey() = default;
    explicit CCioPrivateKey(const VC::ByteVector& record);

private:
    struct Constraints : IASSCU::As::Structure<KeyUsageConstraints> {
        static VC::CDerOctet Write(const KeyUsageConstraints& constraints) {
            return constraints.keyUsageConstraintsFlag == -1 ? VC::CDerOctet::null
                                                             : IASSCU::WriteMembers(constraints);
        }
    };
    struct PrivateKeyAttributes : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoCommonPrivateKeyAttributes;
        IASSCU::KeptMember<IASSCU::As::Element> name;
        IASSCU::KeptMember<IASSCU::As::ListOf<IASSCU::As::RequiredObject<CCioCredentialIdentifier>>>
            keyIdentifiers;
        IASSCU::KeptMember<IASSCU::As::Element> generalName;
        IASSCU::KeptMember<Constraints> constraints;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("name", self.name);
            visit("keyIdentifiers", self.keyIdentifiers);
            visit("generalName", self.generalName);
            visit("keyUsageConstraints", self.constraints);
        }
    };

    PrivateKeyAttributes m_private;
};

template <>
std::initializer_list<CCioObjectFactory<CCioPrivateKey>>
CCioObjectFactory<CCioPrivateKey>::objFactories();

class CCioPrivateRSAKey
    : public CCioKeyType<CCioPrivateRSAKey, CCioPrivateKey, -1,
                         CCioRsaKeyAttributes<IASSCU::IsoPrivateRsaKeyAttributes, CCiaPath>> {
public:
    CCioPrivateRSAKey() = default;
    explicit CCioPrivateRSAKey(const VC::ByteVector& record) : CCioKeyType(record) {}

    // In bits. A new record has none, -1, and can't be written without.
    int modulusLength() const { return m_type.modulusLength; }
    void setModulusLength(int bits) { m_type.modulusLength = bits; }
};

class CCioPrivateECKey
    : public CCioKeyType<CCioPrivateECKey, CCioPrivateKey, 0,
                         CCioEcKeyAttributes<IASSCU::IsoPrivateEcKeyAttributes, CCiaPath>> {
public:
    CCioPrivateECKey() = default;
    explicit CCioPrivateECKey(const VC::ByteVector& record) : CCioKeyType(record) {}
};

} // namespace IAS
