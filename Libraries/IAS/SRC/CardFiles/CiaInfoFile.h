// EF.CIAInfo: what an application of the card says of itself as a whole.
#pragma once

#include "IAS/SRC/CardFiles/CiaFile.h"
#include "IAS/SRC/CardInformation/AccessControlRule.h"
#include "IAS/SRC/CardInformation/Members.h"

#include <string>
#include <utility>
#include <vector>

namespace IAS {

// When the application was changed last, or where that stands. A plain value.
class CCiaLastUpdate {
public:
    enum Type : int {
        None = 0,
        GeneralizedTime = 1,
        Path = 2,
        PrintableUrl = 3,
        Ia5Url = 4,
        UrlWithDigest = 5,
    };

    CCiaLastUpdate() = default;
    // Throws "Illegal parameter in function call." for an element of another type.
    explicit CCiaLastUpdate(const VC::ByteVector& der);
    VC::ByteVector encode() const { return m_der; } // no bytes for None

    int type() const { return m_type; }
    // Throw "An unknown error occurred." for another type.
    std::string generalizedTime() const;
    CCiaPath path() const;
    // Throws "Illegal parameter in function call." unless it has at least 15 characters, the last
    // one a Z.
    void setGeneralizedTime(const std::string& text);
    void setPath(const CCiaPath& path);

private:
    int m_type = None;
    VC::ByteVector m_der;
};

// What isn't set is written as it was read, and so is what this program doesn't know. Load the file
// before it is changed.
//
// Failures are those of CCiaFile, and the texts of CDerOctet and CStructure; "The data format is
// not supported." for another version than 0 and 1, and "Illegal parameter in function call." for a
// value that can't be written. What was loaded before stays when loading fails.
class CCiaInfoFile : public CCiaFile {
public:
    // Kinds of records, from 0 on: OD, PrKD, PuKD, SKD, CD, DCOD, AOD; and their length.
    using RecordLengths = std::vector<std::pair<int, int>>;
    // 0 and an object identifier, or 1 and a name.
    using Profiles = std::vector<std::pair<int, std::string>>;

private:
    // Kinds of members, as in IASSCU::As.
    struct AnyInteger : IASSCU::As::Integer {
        static VC::CDerOctet Write(Value value) { return VC::CInteger(value); }
    };
    struct Version : AnyInteger {
        static Value Read(const VC::CDerOctet& element);
    };
    struct Parameters : IASSCU::As::Element {
        static VC::CDerOctet Write(const Value& value) { return VC::CDerOctet(value); }
    };
    struct RecordInfo {
        using Value = RecordLengths;
        static Value absent() { return {}; }
        static Value Read(const VC::CDerOctet& element);
        static VC::CDerOctet Write(const Value& lengths);
    };
    struct Profile {
        using Value = Profiles::value_type;
        static Value Read(const VC::CDerOctet& element);
        static VC::CDerOctet Write(const Value& profile);
    };

public:
    // The members of these read like values, and are assigned like them.
    struct SecurityEnvironmentInfo : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoSecurityEnvironmentInfo;
        IASSCU::KeptMember<AnyInteger> se;
        IASSCU::KeptMember<IASSCU::As::ObjectId> owner;
        IASSCU::KeptMember<IASSCU::As::Octets> aid;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("se", self.se);
            visit("owner", self.owner);
            visit("aid", self.aid);
        }
    };
    struct AlgorithmInfo : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoAlgorithmInfo;
        IASSCU::KeptMember<IASSCU::As::RequiredObject<CCioReference>> reference;
        IASSCU::KeptMember<AnyInteger> algorithm;
        IASSCU::KeptMember<Parameters> parameters; // a whole element
        IASSCU::KeptMember<IASSCU::As::Flags> supportedOperations;
        IASSCU::KeptMember<IASSCU::As::RequiredObjectId> objId;
        IASSCU::KeptMember<IASSCU::As::Object<CCioReference>> algRef;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("reference", self.reference);
            visit("algorithm", self.algorithm);
            visit("parameters", self.parameters);
            visit("supportedOperations", self.supportedOperations);
            visit("objId", self.objId);
            visit("algRef", self.algRef);
        }
    };

    using CCiaFile::CCiaFile;

    void load() { load(read()); }
    void load(const VC::ByteVector& bytes);
    operator VC::ByteVector() const;
    void update() { write(VC::ByteVector(*this), 0x00); }

    // -1, 0 or empty when absent. Texts are UTF-8.
    int version() const { return m_fields.version; }
    void setVersion(int version) { m_fields.version = version; }
    VC::ByteVector serialNumber() const { return m_fields.serialNumber; }
    void setSerialNumber(const VC::ByteVector& number) { m_fields.serialNumber = number; }
    VC::ByteVector manufacturerID() const { return m_fields.manufacturerID; }
    void setManufacturerID(const VC::ByteVector& name) { m_fields.manufacturerID = name; }
    VC::ByteVector label() const { return m_fields.label; }
    void setLabel(const VC::ByteVector& label) { m_fields.label = label; }
    int cardflags() const { return m_fields.cardflags; } // bits
    void setCardflags(int flags) { m_fields.cardflags = flags; }
    std::vector<SecurityEnvironmentInfo> seInfo() const { return m_fields.seInfo; }
    void setSeInfo(const std::vector<SecurityEnvironmentInfo>& list) { m_fields.seInfo = list; }
    RecordLengths recordInfo() const { return m_fields.recordInfo; }
    void setRecordInfo(const RecordLengths& lengths) { m_fields.recordInfo = lengths; }
    std::vector<AlgorithmInfo> supportedAlgorithms() const { return m_fields.supportedAlgorithms; }
    void setSupportedAlgorithms(const std::vector<AlgorithmInfo>& list) {
        m_fields.supportedAlgorithms = list;
    }
    VC::ByteVector issuerId() const { return m_fields.issuerId; }
    void setIssuerId(const VC::ByteVector& id) { m_fields.issuerId = id; }
    VC::ByteVector holderId() const { return m_fields.holderId; }
    void setHolderId(const VC::ByteVector& id) { m_fields.holderId = id; }
    CCiaLastUpdate lastUpdate() const { return m_fields.lastUpdate; }
    void setLastUpdate(const CCiaLastUpdate& update) { m_fields.lastUpdate = update; }
    VC::ByteVector preferredLanguage() const { return m_fields.preferredLanguage; }
    void setPreferredLanguage(const VC::ByteVector& language) {
        m_fields.preferredLanguage = language;
    }
    Profiles profileIndication() const { return m_fields.profileIndication; }
    void setProfileIndication(const Profiles& profiles) { m_fields.profileIndication = profiles; }

private:
    struct Fields : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoCiaInfo;
        IASSCU::KeptMember<Version> version;
        IASSCU::KeptMember<IASSCU::As::Octets> serialNumber;
        IASSCU::KeptMember<IASSCU::As::Utf8> manufacturerID;
        IASSCU::KeptMember<IASSCU::As::Utf8> label;
        IASSCU::KeptMember<IASSCU::As::Flags> cardflags;
        IASSCU::KeptMember<IASSCU::As::ListOf<IASSCU::As::Structure<SecurityEnvironmentInfo>>>
            seInfo;
        IASSCU::KeptMember<RecordInfo> recordInfo;
        IASSCU::KeptMember<IASSCU::As::ListOf<IASSCU::As::Structure<AlgorithmInfo>>>
            supportedAlgorithms;
        IASSCU::KeptMember<IASSCU::As::Octets> issuerId;
        IASSCU::KeptMember<IASSCU::As::Octets> holderId;
        IASSCU::KeptMember<IASSCU::As::Object<CCiaLastUpdate>> lastUpdate;
        IASSCU::KeptMember<IASSCU::As::Printable> preferredLanguage;
        IASSCU::KeptMember<IASSCU::As::ListOf<Profile>> profileIndication;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("version", self.version);
            visit("serialNumber", self.serialNumber);
            visit("manufacturerID", self.manufacturerID);
            visit("label", self.label);
            visit("cardflags", self.cardflags);
            visit("seInfo", self.seInfo);
            visit("recordInfo", self.recordInfo);
            visit("supportedAlgorithms", self.supportedAlgorithms);
            visit("issuerId", self.issuerId);
            visit("holderId", self.holderId);
            visit("lastUpdate", self.lastUpdate);
            visit("preferredLanguage", self.preferredLanguage);
            visit("profileIndication", self.profileIndication);
        }
    };

    Fields m_fields;
};

} // namespace IAS
