// The algorithm and the hash in what an RSA key signs (the DigestInfo of PKCS #1).
#pragma once

#include "IAS/SRC/CardInformation/Members.h"

#include <string>

namespace IAS {

// Plain values, made from the bytes of an element and written by encode(). Both throw
// VC::CardFrameworkExceptions with the texts of CDerOctet and CStructure for what can't be read or
// written; setters take any value.

// Its algorithm is an object identifier with blanks between the numbers, such as "1 3 14 3 2 26".
class CAlgId {
public:
    CAlgId() = default;
    CAlgId(const std::string& algorithm, const VC::ByteVector& parameters);
    explicit CAlgId(const VC::ByteVector& der);
    VC::ByteVector encode() const;

    std::string algorithm() const { return m_fields.algorithm; }
    void setAlgorithm(const std::string& algorithm) { m_fields.algorithm = algorithm; }
    VC::ByteVector parameters() const { return m_fields.parameters; } // a whole element, or empty
    void setParameters(const VC::ByteVector& der) { m_fields.parameters = der; }

private:
    struct Fields {
        static constexpr int type = IASSCU::IsoAlgorithmIdentifier;
        IASSCU::Member<IASSCU::As::RequiredObjectId> algorithm;
        IASSCU::Member<IASSCU::As::Element> parameters;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("algorithm", self.algorithm);
            visit("parameters", self.parameters);
        }
    };

    Fields m_fields;
};

class DigestInfo {
public:
    DigestInfo() = default;
    explicit DigestInfo(const VC::ByteVector& der);
    VC::ByteVector encode() const;

    CAlgId digestAlgorithm() const { return m_fields.digestAlgorithm; }
    void setDigestAlgorithm(const CAlgId& algorithm) { m_fields.digestAlgorithm = algorithm; }
    VC::ByteVector digest() const { return m_fields.digest; }
    void setDigest(const VC::ByteVector& digest) { m_fields.digest = digest; }

private:
    struct Fields {
        static constexpr int type = IASSCU::IsoDigestInfo;
        IASSCU::Member<IASSCU::As::RequiredObject<CAlgId>> digestAlgorithm;
        IASSCU::Member<IASSCU::As::RequiredOctets> digest;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("digestAlgorithm", self.digestAlgorithm);
            visit("digest", self.digest);
        }
    };

    Fields m_fields;
};

} // namespace IAS
