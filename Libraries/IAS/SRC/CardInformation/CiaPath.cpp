#include "IAS/SRC/CardInformation/CiaPath.h"

#include "IAS/SRC/CardInformation/Members.h"

#include <iterator>

namespace IAS {

using VC::ByteVector;
using VC::CDerOctet;
using VC::Require;
using VC::TagClass;
namespace As = IASSCU::As;
using IASSCU::Member;

namespace {

constexpr unsigned char kMasterFile[] = {0x3F, 0x00};

// How a card is to select the path, as P1 of SELECT says it.
enum Qualifier : unsigned char { FromMasterFile = 0x08, FromFolder = 0x09 };

bool StartsWith(const VC::ByteVectorBase& bytes, const VC::ByteVectorBase& start) {
    return bytes.size() >= start.size() && VC::ByteVectorBase(bytes.begin(), start.size()) == start;
}

bool IsFromMasterFile(const ByteVector& path) {
    return StartsWith(path, {kMasterFile, 2});
}

// The references that are structures, by their tags in a path.
constexpr struct Form {
    int layout;
    bool hasAid;
    bool hasTag;
} kForms[] = {{IASSCU::IsoPathTagRef, false, true},
              {IASSCU::IsoPathAppFileRef, true, false},
              {IASSCU::IsoPathAppTagRef, true, true}};

const Form& FormOf(int type) {
    return kForms[type - CCiaPath::TagRef];
}

struct Path {
    static constexpr int type = IASSCU::IsoPath;
    Member<As::Element> objectRef;
    Member<As::Element> index;
    Member<As::Element> length;

    template <typename Self, typename Visit>
    static void Members(Self& self, Visit visit) {
        visit("objectRef", self.objectRef);
        visit("index", self.index);
        visit("length", self.length);
    }
};

CDerOctet ReferenceTo(const CCiaPath& path) {
    const int type = path.type();
    if (type == CCiaPath::Efid)
        return As::RequiredOctets::Write(path.efidOrPath());
    Require(type > CCiaPath::Efid && type <= CCiaPath::AppTagRef);
    const Form& form = FormOf(type);
    VC::CSequence reference;
    IASSCU::DefineMembers(reference, form.layout);
    if (form.hasAid)
        reference.Member("aid", As::RequiredOctets::Write(path.aid()));
    if (form.hasTag)
        reference.Member("tag", As::RequiredOctets::Write(path.tag()));
    if (!form.hasTag || !path.efidOrPath().empty())
        reference.Member("efidOrPath", As::RequiredOctets::Write(path.efidOrPath()));
    reference.Encode();
    reference.Tag(TagClass::Context, static_cast<unsigned long>(type - CCiaPath::TagRef));
    return reference;
}

// After the left path; what ends it is taken once when it begins the other.
void Append(ByteVector& left, const ByteVector& right) {
    const int shared =
        left.size() >= 2 && StartsWith(right, left.substr(left.size() - 2, 2)) ? 2 : 0;
    left += right.substr(shared, right.size());
}

} // namespace

CCiaPath::CCiaPath(const ByteVector& aid, const ByteVector& efidOrPath, const ByteVector& tag)
    : m_aid(aid), m_efidOrPath(efidOrPath), m_tag(tag) {
    Require(!tag.empty(), VC::ExcIllegalParameter);
}

CCiaPath::CCiaPath(const ByteVector& der) {
    Path path;
    IASSCU::ReadMembers(path, CDerOctet(der));
    const CDerOctet reference(*path.objectRef);
    if (reference.Class() == TagClass::Universal) {
        m_efidOrPath = As::Octets::Read(reference);
        m_type = Efid;
    } else {
        Require(reference.Class() == TagClass::Context && reference.Constructed() &&
                    reference.TagNumber() < std::size(kForms),
                VC::ExcFormatDecodingError);
        m_type = TagRef + static_cast<int>(reference.TagNumber());
        const Form& form = FormOf(m_type);
        VC::CSequence members(reference);
        IASSCU::DefineMembers(members, form.layout);
        members.Decode();
        if (form.hasAid)
            m_aid = As::Octets::Read(members.Member("aid"));
        if (form.hasTag)
            m_tag = As::Octets::Read(members.Member("tag"));
        if (members.Member("efidOrPath") != CDerOctet::null)
            m_efidOrPath = As::Octets::Read(members.Member("efidOrPath"));
    }
    if (path.index->empty())
        return;
    Require(!path.length->empty(), VC::ExcFormatDecodingError);
    m_index = As::Integer::Read(CDerOctet(*path.index));
    m_length = As::Integer::Read(CDerOctet(*path.length));
}

ByteVector CCiaPath::encode() const {
    Path path;
    path.objectRef = ReferenceTo(*this).Octet();
    if (m_index != -1 && m_length != -1) {
        path.index = VC::CInteger(m_index).Octet();
        path.length = VC::CInteger(m_length).Octet();
    }
    return IASSCU::WriteMembers(path).Octet();
}

bool CCiaPath::isNull() const {
    return m_type == ByContents && m_aid.empty() && m_efidOrPath.empty() && m_tag.empty();
}

int CCiaPath::type() const {
    if (m_type != ByContents)
        return m_type;
    if (m_tag.empty())
        return m_aid.empty() ? Efid : AppFileRef;
    return m_aid.empty() ? TagRef : AppTagRef;
}

void CCiaPath::setAid(const ByteVector& aid) {
    Require(aid.empty() || m_type == ByContents || m_type == AppFileRef || m_type == AppTagRef,
            VC::ExcIllegalParameter);
    m_aid = aid;
}

void CCiaPath::setTag(const ByteVector& tag) {
    Require(tag.empty() || m_type == ByContents || m_type == TagRef || m_type == AppTagRef,
            VC::ExcIllegalParameter);
    m_tag = tag;
}

bool CCiaPath::isAbsolute() const {
    return !m_aid.empty() || IsFromMasterFile(m_efidOrPath);
}

// The same path without a qualifier.
CCiaPath CCiaPath::Regularized() const {
    CCiaPath path(*this);
    if (m_efidOrPath.size() % 2 != 0) {
        const int last = m_efidOrPath.size() - 1;
        const unsigned char qualifier = m_efidOrPath[last];
        Require(qualifier <= 0x02 || qualifier == FromMasterFile || qualifier == FromFolder,
                VC::ExcIllegalParameter);
        path.m_efidOrPath = m_efidOrPath.substr(0, last);
        if (qualifier == FromMasterFile && last > 0 && !IsFromMasterFile(m_efidOrPath))
            path.m_efidOrPath.InsertAtByteBuffer(0, kMasterFile, 2);
    }
    Require(m_aid.empty() || !IsFromMasterFile(path.m_efidOrPath), VC::ExcIllegalParameter);
    return path;
}

CCiaPath CCiaPath::parent() const {
    Require(IsFile() && !m_efidOrPath.empty());
    const CCiaPath path = Regularized();
    const int length = path.m_efidOrPath.size();
    return length > 1 ? CCiaPath(m_aid, path.m_efidOrPath.substr(0, length - 2)) : CCiaPath();
}

ByteVector CCiaPath::fid() const {
    Require(IsFile() && m_efidOrPath.size() >= 2);
    const int length = m_efidOrPath.size() / 2 * 2;
    return m_efidOrPath.substr(length - 2, 2);
}

CCiaPath& CCiaPath::operator+=(const CCiaPath& right) {
    Require(IsFile() || right.IsFile());
    const CCiaPath next = right.Regularized();
    if (next.isAbsolute())
        return *this = next;
    CCiaPath path = Regularized();
    Append(path.m_efidOrPath, next.m_efidOrPath);
    path.m_index = next.m_index;
    path.m_length = next.m_length;
    return *this = path;
}

CCiaPath& CCiaPath::operator-=(const CCiaPath& prefix) {
    Require(IsFile() || prefix.IsFile());
    const CCiaPath start = prefix.Regularized();
    CCiaPath path = Regularized();
    Require(path.isAbsolute() && prefix.isAbsolute());
    if (path.m_aid == start.m_aid && StartsWith(path.m_efidOrPath, start.m_efidOrPath)) {
        path.m_type = Efid;
        path.m_aid.clear();
        path.m_efidOrPath =
            path.m_efidOrPath.substr(start.m_efidOrPath.size(), path.m_efidOrPath.size());
    }
    return *this = path;
}

bool CCiaPath::operator==(const CCiaPath& other) const {
    return type() == other.type() && m_aid == other.m_aid && m_efidOrPath == other.m_efidOrPath &&
           m_tag == other.m_tag && m_index == other.m_index && m_length == other.m_length;
}

} // namespace IAS
