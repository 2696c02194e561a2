// What the records of a card's private, public and secret keys have in common.
#pragma once

#include "IAS/SRC/CardInformation/CioObject.h"
#include "IAS/SRC/CardInformation/KeyValues.h"

#include <optional>
#include <string>
#include <vector>

namespace IAS {

// A record as CCioObject tells.
class CCioKey : public CCioObject {
public:
    enum UsageFlags : int {
        Encrypt = 1,
        Decrypt = 2,
        Sign = 4,
        SignRecover = 8,
        Wrap = 0x10,
        Unwrap = 0x20,
        Verify = 0x40,
        VerifyRecover = 0x80,
        Derive = 0x100,
        NonRepudiation = 0x200,
    };
    enum AccessFlags : int {
        Sensitive = 1,
        Extractable = 2,
        AlwaysSensitive = 4,
        NeverExtractable = 8,
        Local = 0x10,
    };

    VC::ByteVector iD() const { return m_key.iD; }
    void setID(const VC::ByteVector& iD) { m_key.iD = iD; }
    int usage() const { return m_key.usage; }
    void setUsage(int usage) { m_key.usage = usage; }
    bool onlySigns() const { return (usage() & ~(Sign | SignRecover | NonRepudiation)) == 0; }
    // Whether the card itself computes with the key.
    bool native() const { return m_key.native; }
    void setNative(bool native) { m_key.native = native; }
    // 0 also when the record says nothing about access.
    int accessFlags() const { return m_key.accessFlags->value_or(0); }
    bool accessFlagsDefined() const { return m_key.accessFlags->has_value(); }
    void setAccessFlags(int flags) { m_key.accessFlags = flags; }
    int keyReference() const { return m_key.keyReference; } // -1 when absent
    void setKeyReference(int reference) { m_key.keyReference = reference; }
    // Texts of GeneralizedTimes, such as "20261225120000Z"; empty when absent.
    std::string startDate() const { return m_key.startDate; }
    void setStartDate(const std::string& date) { m_key.startDate = date; }
    std::string endDate() const { return m_key.endDate; }
    void setEndDate(const std::string& date) { m_key.endDate = date; }
    // The algorithms in EF.CIAInfo that the key is for.
    std::vector<CCioReference> algReference() const { return m_key.algReference; }
    void setAlgReference(const std::vector<CCioReference>& list) { m_key.algReference = list; }
    void setAlgReference(const std::vector<int>& numbers);

    VC::ByteVector classAttributes() const override;

protected:
    CCioKey() = default;
    explicit CCioKey(const VC::ByteVector& record);

private:
    // Any number can be set, so none can stand for an absent member.
    struct DefinedFlags {
        using Value = std::optional<int>;
        static Value absent() { return {}; }
        static Value Read(const VC::CDerOctet& element) { return IASSCU::As::Flags::Read(element); }
        static VC::CDerOctet Write(const Value& value) {
            return value ? IASSCU::As::Flags::Write(*value) : VC::CDerOctet::null;
        }
    };
    struct KeyAttributes : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoCommonKeyAttributes;
        IASSCU::KeptMember<IASSCU::As::RequiredOctets> iD;
        IASSCU::KeptMember<IASSCU::As::Flags> usage;
        IASSCU::KeptMember<IASSCU::As::Boolean<true>> native;
        IASSCU::KeptMember<DefinedFlags> accessFlags;
        IASSCU::KeptMember<IASSCU::As::Integer> keyReference;
        IASSCU::KeptMember<IASSCU::As::Time> startDate;
        IASSCU::KeptMember<IASSCU::As::Time> endDate;
        IASSCU::KeptMember<IASSCU::As::ListOf<IASSCU::As::RequiredObject<CCioReference>>>
            algReference;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("iD", self.iD);
            visit("usage", self.usage);
            visit("native", self.native);
            visit("accessFlags", self.accessFlags);
            visit("keyReference", self.keyReference);
            visit("startDate", self.startDate);
            visit("endDate", self.endDate);
            visit("algReference", self.algReference);
        }
    };

    KeyAttributes m_key;
};

// The attributes of an EC key's type, whose value is of that class.
template <int Type, typename ValueClass>
struct CCioEcKeyAttributes : IASSCU::Extended {
    static constexpr int type = Type;
    using Value = ValueClass;
    IASSCU::KeptMember<IASSCU::As::RequiredObject<Value>> value;
    IASSCU::KeptMember<IASSCU::As::Object<CCioKeyInfo>> keyInfo;

    template <typename Self, typename Visit>
    static void Members(Self& self, Visit visit) {
        visit("value", self.value);
        visit("keyInfo", self.keyInfo);
    }
};

// The same for an RSA key.
template <int Type, typename ValueClass>
struct CCioRsaKeyAttributes : CCioEcKeyAttributes<Type, ValueClass> {
    IASSCU::KeptMember<IASSCU::As::Integer> modulusLength;

    template <typename Self, typename Visit>
    static void Members(Self& self, Visit visit) {
        visit("value", self.value);
        visit("modulusLength", self.modulusLength);
        visit("keyInfo", self.keyInfo);
    }
};

// Base of the types of private and public keys.
template <typename Type, typename Kind, int Choice, typename Attributes>
class CCioKeyType : public CCioType<Type, Kind, Choice> {
public:
    // The key, or where it is on the card.
    typename Attributes::Value value() const { return m_type.value; }
    void setValue(const typename Attributes::Value& value) { m_type.value = value; }
    CCioKeyInfo keyInfo() const { return m_type.keyInfo; }
    void setKeyInfo(const CCioKeyInfo& info) { m_type.keyInfo = info; }

    VC::ByteVector typeAttributes() const override { return IASSCU::WriteMembers(m_type).Octet(); }

protected:
    CCioKeyType() = default;
    explicit CCioKeyType(const VC::ByteVector& record) : CCioType<Type, Kind, Choice>(record) {
        IASSCU::ReadMembers(m_type, VC::CDerOctet(CCioObject::typeAttributes(record)));
    }

    Attributes m_type;
};

} // namespace IAS
