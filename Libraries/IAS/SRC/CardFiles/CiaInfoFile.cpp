#include "IAS/SRC/CardFiles/CiaInfoFile.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"

#include <iterator>

namespace IAS {

using VC::ByteVector;
using VC::CDerOctet;
using VC::Require;
using VC::TagClass;
namespace As = IASSCU::As;

namespace {

constexpr const char* kRecordKinds[] = {"oDRecordLength",  "prKDRecordLength", "puKDRecordLength",
                                        "sKDRecordLength", "cDRecordLength",   "dCODRecordLength",
                                        "aODRecordLength"};

constexpr struct {
    CCiaLastUpdate::Type type;
    TagClass tagClass;
    unsigned long number;
    bool isConstructed;
} kLastUpdates[] = {
    {CCiaLastUpdate::GeneralizedTime, TagClass::Universal, VC::Asn1::GeneralizedTime.number, false},
    {CCiaLastUpdate::Path, TagClass::Universal, VC::Asn1::Sequence.number, true},
    {CCiaLastUpdate::PrintableUrl, TagClass::Universal, VC::Asn1::PrintableString.number, false},
    {CCiaLastUpdate::Ia5Url, TagClass::Universal, VC::Asn1::Ia5String.number, false},
    {CCiaLastUpdate::UrlWithDigest, TagClass::Context, 3, true},
};

enum ProfileKind : int { ByObjectId = 0, ByName = 1 };

} // namespace

CCiaLastUpdate::CCiaLastUpdate(const ByteVector& der) : m_der(der) {
    const CDerOctet element(der);
    for (const auto& known : kLastUpdates) {
        if (element.Class() == known.tagClass && element.TagNumber() == known.number &&
            element.Constructed() == known.isConstructed)
            m_type = known.type;
    }
    Require(m_type != None, VC::ExcIllegalParameter);
}

std::string CCiaLastUpdate::generalizedTime() const {
    Require(m_type == GeneralizedTime);
    return VC::CGeneralizedTime(CDerOctet(m_der)).Value();
}

CCiaPath CCiaLastUpdate::path() const {
    Require(m_type == Path);
    return CCiaPath(m_der);
}

void CCiaLastUpdate::setGeneralizedTime(const std::string& text) {
    m_der = VC::CGeneralizedTime(text).Octet();
    m_type = GeneralizedTime;
}

void CCiaLastUpdate::setPath(const CCiaPath& path) {
    m_der = path.encode();
    m_type = Path;
}

int CCiaInfoFile::Version::Read(const CDerOctet& element) {
    const int version = AnyInteger::Read(element);
    Require(version == 0 || version == 1, VC::ExcFormatNotSupported);
    return version;
}

CCiaInfoFile::RecordLengths CCiaInfoFile::RecordInfo::Read(const CDerOctet& element) {
    IASSCU::CISOSequence<IASSCU::IsoRecordInfo> info(element);
    info.Setup();
    info.Decode();
    RecordLengths lengths;
    int kind = 0;
    for (const char* const name : kRecordKinds) {
        if (info.Member(name) != CDerOctet::null)
            lengths.emplace_back(kind, As::Integer::Read(info.Member(name)));
        ++kind;
    }
    return lengths;
}

CDerOctet CCiaInfoFile::RecordInfo::Write(const RecordLengths& lengths) {
    if (lengths.empty())
        return CDerOctet::null;
    IASSCU::CISOSequence<IASSCU::IsoRecordInfo> info;
    info.Setup();
    for (const auto& [kind, length] : lengths) {
        Require(kind >= 0 && kind < static_cast<int>(std::size(kRecordKinds)),
                VC::ExcIllegalParameter);
        info.Member(kRecordKinds[kind], VC::CInteger(length));
    }
    info.Encode();
    return info;
}

CCiaInfoFile::Profile::Value CCiaInfoFile::Profile::Read(const CDerOctet& element) {
    Require(element.Class() == TagClass::Universal, VC::ExcFormatDecodingError);
    if (element.TagNumber() == VC::Asn1::ObjectIdentifier.number)
        return {ByObjectId, As::ObjectId::Read(element)};
    return {ByName, VC::AsString(As::Utf8::Read(element))};
}

CDerOctet CCiaInfoFile::Profile::Write(const Value& profile) {
    const auto& [kind, text] = profile;
    Require(kind == ByObjectId || kind == ByName, VC::ExcIllegalParameter);
    return kind == ByObjectId ? As::RequiredObjectId::Write(text)
                              : As::Utf8::WriteAlways(VC::AsByteVector(text));
}

void CCiaInfoFile::load(const ByteVector& bytes) {
    Fields fields;
    IASSCU::ReadMembers(fields, CDerOctet(bytes));
    m_fields = std::move(fields);
}

CCiaInfoFile::operator ByteVector() const {
    return IASSCU::WriteMembers(m_fields).Octet();
}

} // namespace IAS
