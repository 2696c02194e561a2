// Where an application of a card keeps its card information, as EF.DIR tells.
#pragma once

#include "IAS/SRC/CardInformation/CiaPath.h"
#include "IAS/SRC/CardInformation/Members.h"

#include <string>
#include <vector>

namespace IAS {

// The CIODDO of ISO/IEC 7816-15: a plain value, made from the bytes of an element under any tag and
// written by encode(). Both throw VC::CardFrameworkExceptions with the texts of CDerOctet and
// CStructure for what can't be read or written; setters take any value. Object identifiers are
// texts with blanks between their numbers. What is absent is empty, a null path or -1.
class CCioDiscretionaryDO {
private:
    struct RequiredElement : IASSCU::As::Element {
        static VC::CDerOctet Write(const Value& value) { return VC::CDerOctet(value); }
    };

public:
    struct SecurityFileOrObject {
        static constexpr int type = IASSCU::IsoSecurityFileOrObject;
        IASSCU::Member<IASSCU::As::Utf8> label;
        IASSCU::Member<RequiredElement> fileOrObjectPath; // the element of a CCiaPath
        IASSCU::Member<IASSCU::As::ObjectId> protocol;
        IASSCU::Member<IASSCU::As::OptionalFlags> communicationMode;
        IASSCU::Member<IASSCU::As::Integer> cioSecurityId;
        IASSCU::Member<IASSCU::As::Integer> index;
        IASSCU::Member<IASSCU::As::Integer> precondition;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("label", self.label);
            visit("communicationMode", self.communicationMode);
            visit("fileOrObjectPath", self.fileOrObjectPath);
            visit("cioSecurityId", self.cioSecurityId);
            visit("protocol", self.protocol);
            visit("index", self.index);
            visit("precondition", self.precondition);
        }
    };

    CCioDiscretionaryDO() = default;
    explicit CCioDiscretionaryDO(const VC::ByteVector& der);
    VC::ByteVector encode() const;

    std::string providerId() const { return m_fields.providerId; }
    void setProviderId(const std::string& oid) { m_fields.providerId = oid; }
    CCiaPath odfPath() const { return m_fields.odfPath; } // of EF.OD
    void setOdfPath(const CCiaPath& path) { m_fields.odfPath = path; }
    CCiaPath ciaInfoPath() const { return m_fields.ciaInfoPath; } // of EF.CIAInfo
    void setCiaInfoPath(const CCiaPath& path) { m_fields.ciaInfoPath = path; }
    VC::ByteVector aid() const { return m_fields.aid; }
    void setAid(const VC::ByteVector& aid) { m_fields.aid = aid; }
    // They are written in the order of their encodings.
    void setSecurityFileOrObject(const std::vector<SecurityFileOrObject>& list) {
        m_fields.securityFileOrObject = list;
    }

private:
    struct SecurityFiles : IASSCU::As::ListOf<IASSCU::As::Structure<SecurityFileOrObject>> {
        static VC::CDerOctet Write(const Value& list);
    };
    struct Fields {
        static constexpr int type = IASSCU::IsoCioDdo;
        IASSCU::Member<IASSCU::As::ObjectId> providerId;
        IASSCU::Member<IASSCU::As::Object<CCiaPath>> odfPath;
        IASSCU::Member<IASSCU::As::Object<CCiaPath>> ciaInfoPath;
        IASSCU::Member<IASSCU::As::Octets> aid;
        IASSCU::Member<SecurityFiles> securityFileOrObject;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("providerId", self.providerId);
            visit("odfPath", self.odfPath);
            visit("ciaInfoPath", self.ciaInfoPath);
            visit("aid", self.aid);
            visit("securityFileOrObject", self.securityFileOrObject);
        }
    };

    Fields m_fields;
};

} // namespace IAS
