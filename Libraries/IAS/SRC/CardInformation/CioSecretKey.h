// The records of a card's secret keys.
#pragma once

#include "IAS/SRC/CardInformation/CioKey.h"

#include <initializer_list>

namespace IAS {

// A record as CCioObject tells.
class CCioSecretKey : public CCioKind<CCioSecretKey, CCioKey> {
public:
    int keyLen() const { return m_secret.keyLen; } // -1 when absent
    void setKeyLen(int length) { m_secret.keyLen = length; }

    VC::ByteVector subClassAttributes() const override;

protected:
    CCioSecretKey() = default;
    explicit CCioSecretKey(const VC::ByteVector& record);

private:
    struct SecretKeyAttributes : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoCommonSecretKeyAttributes;
        IASSCU::KeptMember<IASSCU::As::Integer> keyLen;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("keyLen", self.keyLen);
        }
    };

    SecretKeyAttributes m_secret;
};

template <>
std::initializer_list<CCioObjectFactory<CCioSecretKey>>
CCioObjectFactory<CCioSecretKey>::objFactories();

// A key for any algorithm.
class CCioAlgIndependentKey : public CCioType<CCioAlgIndependentKey, CCioSecretKey, -1> {
public:
    CCioAlgIndependentKey() = default;
    explicit CCioAlgIndependentKey(const VC::ByteVector& record);

    // The key, or where it is on the card. A new record can't be written without.
    CCioObjectValue value() const { return m_type.value; }
    void setValue(const CCioObjectValue& value) { m_type.value = value; }

    VC::ByteVector typeAttributes() const override;

private:
    struct TypeAttributes : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoGenericSecretKeyAttributes;
        IASSCU::KeptMember<IASSCU::As::RequiredObject<CCioObjectValue>> value;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("value", self.value);
        }
    };

    TypeAttributes m_type;
};

} // namespace IAS
