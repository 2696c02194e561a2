// Values that records of keys, certificates and data objects hold.
#pragma once

#include "IAS/SRC/CardInformation/Members.h"

#include <string>
#include <vector>

namespace IAS {

// All classes here are plain values, made from the bytes of an element and written by encode().
// They throw "Error encountered while decoding format." and the texts of CDerOctet and CStructure
// for what can't be read or written. Object identifiers are texts with blanks between their
// numbers.

// What a certificate or a public key is trusted for.
class CCioUsage {
public:
    CCioUsage() = default;
    explicit CCioUsage(const VC::ByteVector& der);
    VC::ByteVector encode() const;

    bool isNull() const { return keyUsage() == -1 && extKeyUsage().empty(); }

    int keyUsage() const { return m_fields.keyUsage; } // bits as in X.509, -1 when absent
    void setKeyUsage(int usage) { m_fields.keyUsage = usage; }
    std::vector<std::string> extKeyUsage() const { return m_fields.extKeyUsage; }
    void setExtKeyUsage(const std::vector<std::string>& usage) { m_fields.extKeyUsage = usage; }

private:
    struct Fields {
        static constexpr int type = IASSCU::IsoUsage;
        IASSCU::Member<IASSCU::As::OptionalFlags> keyUsage;
        IASSCU::Member<IASSCU::As::ListOf<IASSCU::As::RequiredObjectId>> extKeyUsage;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("keyUsage", self.keyUsage);
            visit("extKeyUsage", self.extKeyUsage);
        }
    };

    Fields m_fields;
};

// The parameters of a key, such as the name of its curve, and what it can do.
class CCioKeyInfo {
public:
    CCioKeyInfo() = default;
    explicit CCioKeyInfo(const VC::ByteVector& der);
    VC::ByteVector encode() const;

    bool isNull() const { return m_fields.parameters->empty(); }

    VC::ByteVector parameters() const { return m_fields.parameters; } // a whole element
    void setParameters(const VC::ByteVector& der) { m_fields.parameters = der; }
    void setNULLParameters();
    int operations() const { return m_fields.operations; } // bits, -1 when absent
    void setOperations(int operations) { m_fields.operations = operations; }

private:
    struct Fields {
        static constexpr int type = IASSCU::IsoKeyInfo;
        IASSCU::Member<IASSCU::As::Element> parameters;
        IASSCU::Member<IASSCU::As::OptionalFlags> operations;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("parameters", self.parameters);
            visit("operations", self.operations);
        }
    };

    Fields m_fields;
};

// The contents of an object, or where they are.
class CCioObjectValue {
public:
    // What value() holds then.
    enum ObjectValueType : int {
        None = 0,     // nothing; also for a form that this program doesn't know
        Direct = 1,   // the contents, an element
        Indirect = 2, // the element of a CCiaPath
        PrintableUrl = 3,
        Ia5Url = 4,
        UrlWithDigest = 5, // a SEQUENCE
    };

    CCioObjectValue() = default;
    explicit CCioObjectValue(const VC::ByteVector& der);
    VC::ByteVector encode() const; // no bytes for None

    ObjectValueType type() const { return m_type; }
    void setType(ObjectValueType type) { m_type = type; }
    VC::ByteVector value() const { return m_value; }
    void setValue(const VC::ByteVector& value) { m_value = value; }

private:
    ObjectValueType m_type = None;
    VC::ByteVector m_value;
};

// An identifier of a key or a certificate, such as a hash of its public key.
class CCioCredentialIdentifier {
public:
    using IdType = int; // 1 to 10, 0 for none

    CCioCredentialIdentifier() = default;
    explicit CCioCredentialIdentifier(const VC::ByteVector& der);
    VC::ByteVector encode() const; // no bytes without a type

    IdType idType() const { return m_idType; }
    void setIdType(IdType type); // throws "Illegal parameter in function call." for others
    VC::ByteVector idValue() const { return m_idValue; } // a whole element
    void setIdValue(const VC::ByteVector& der) { m_idValue = der; }
    // The same for the contents of an OCTET STRING.
    VC::ByteVector octetStringIdValue() const;
    void setOctetStringIdValue(const VC::ByteVector& contents);

private:
    IdType m_idType = 0;
    VC::ByteVector m_idValue;
};

} // namespace IAS
