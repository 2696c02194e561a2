// The records of a card's data objects: what applications keep on it.
#pragma once

#include "IAS/SRC/CardInformation/CioObject.h"
#include "IAS/SRC/CardInformation/KeyValues.h"

#include <initializer_list>
#include <string>

namespace IAS {

// A record as CCioObject tells. Its fields are empty when absent.
class CCioDataContainer : public CCioKind<CCioDataContainer> {
public:
    VC::ByteVector applicationName() const { return m_container.applicationName; } // UTF-8
    void setApplicationName(const VC::ByteVector& name) { m_container.applicationName = name; }
    // Numbers with blanks between them.
    std::string applicationOID() const { return m_container.applicationOID; }
    void setApplicationOID(const std::string& oid) { m_container.applicationOID = oid; }
    VC::ByteVector iD() const { return m_container.iD; }
    void setID(const VC::ByteVector& iD) { m_container.iD = iD; }

    VC::ByteVector classAttributes() const override;
    VC::ByteVector subClassAttributes() const override { return VC::ByteVector(); }

protected:
    CCioDataContainer() = default;
    explicit CCioDataContainer(const VC::ByteVector& record);

private:
    struct ContainerAttributes : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoCommonDataContainerObjectAttributes;
        IASSCU::KeptMember<IASSCU::As::Utf8> applicationName;
        IASSCU::KeptMember<IASSCU::As::ObjectId> applicationOID;
        IASSCU::KeptMember<IASSCU::As::Octets> iD;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("applicationName", self.applicationName);
            visit("applicationOID", self.applicationOID);
            visit("iD", self.iD);
        }
    };

    ContainerAttributes m_container;
};

template <>
std::initializer_list<CCioObjectFactory<CCioDataContainer>>
CCioObjectFactory<CCioDataContainer>::objFactories();

// A data object of any contents. A new one can't be written without a value.
class CCioOpaqueDO : public CCioType<CCioOpaqueDO, CCioDataContainer, -1> {
public:
    CCioOpaqueDO() = default;
    explicit CCioOpaqueDO(const VC::ByteVector& record);

    // The data, or where they are on the card.
    CCioObjectValue value() const { return m_value; }
    void setValue(const CCioObjectValue& value) { m_value = value; }

    VC::ByteVector typeAttributes() const override;

private:
    IASSCU::KeptMember<IASSCU::As::Object<CCioObjectValue>> m_value;
};

} // namespace IAS
