#include "IAS/SRC/Commands/FileControlParameters.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/BerTlv.h"

#include <algorithm>

namespace IAS {

namespace {

constexpr unsigned char kTransparentEF = 0x01;
constexpr unsigned char kDF = 0x38;

enum Tag : unsigned long {
    kFci = 0x6F,
    kFcp = 0x62,
    kSizeExclStruct = 0x80,
    kSizeInclStruct = 0x81,
    kDescriptor = 0x82,
    kFileIdentifier = 0x83,
    kDfName = 0x84,
    kProprietaryNonBer = 0x85,
    kShortFileIdentifier = 0x88,
    kLifeCycle = 0x8A,
    kContact = 0x8C,
    kContactless = 0x9C,
    kAttributes = 0xA1,
    kProprietaryBer = 0xA5,
};

using VC::Require;

// ---- Reading ----

CBerTlv TemplateOf(const VC::ByteVector& bytes) {
    const CBerTlv answer(bytes);
    if (answer.tag() == kFci) {
        const CBerTlv inner = answer.getSubTlv(kFcp);
        return inner.isNull() ? answer : inner;
    }
    Require(answer.tag() == kFcp, VC::ExcFormatDecodingError);
    return answer;
}

void Read(const CBerTlv& parent, Tag tag, unsigned char& value) {
    if (const CBerTlv child = parent.getSubTlv(tag); !child.isNull())
        value = child.asByte();
}

void Read(const CBerTlv& parent, Tag tag, int& value) {
    if (const CBerTlv child = parent.getSubTlv(tag); !child.isNull())
        value = child.asShort();
}

void Read(const CBerTlv& parent, Tag tag, VC::ByteVector& value) {
    if (const CBerTlv child = parent.getSubTlv(tag); !child.isNull())
        value = child.data();
}

void ReadShortIdentifier(const CBerTlv& parent, VC::ByteVector& value) {
    const CBerTlv child = parent.getSubTlv(kShortFileIdentifier);
    if (child.isNull())
        return;
    value = child.data();
    if (value.empty())
        value.Append(CFileControlParameters::noShortFileID);
    Require(value.size() == 1, VC::ExcFormatDecodingError);
}

void Read(const CBerTlv& parent, Tag tag, CFileControlParameters::SecurityAttributes& attributes) {
    VC::ByteVector run;
    Read(parent, tag, run);
    for (int read = 0; read < run.size();) {
        attributes.emplace_back(VC::ByteVectorBase(read, run));
        read += VC::ByteVector(attributes.back()).size();
    }
}

// ---- Writing ----

void Write(CBerTlv& parent, Tag tag, int value) {
    if (value == 0)
        return;
    CBerTlv child(tag, 0);
    child.setShort(static_cast<unsigned short>(value));
    parent << child;
}

void Write(CBerTlv& parent, Tag tag, unsigned char value, unsigned char absent) {
    if (value != absent)
        parent << CBerTlv(tag, VC::ByteVectorBase(&value, 1));
}

void Write(CBerTlv& parent, Tag tag, const VC::ByteVector& value) {
    if (!value.empty())
        parent << CBerTlv(tag, value);
}

void WriteShortIdentifier(CBerTlv& parent, const VC::ByteVector& value) {
    if (value.empty())
        return;
    const bool isNone = value[0] == CFileControlParameters::noShortFileID;
    parent << CBerTlv(kShortFileIdentifier, isNone ? VC::ByteVector() : value);
}

void Write(CBerTlv& parent, Tag tag, const CFileControlParameters::SecurityAttributes& attributes) {
    VC::ByteVector run = VC::ByteVector::WithRoom(256);
    for (const CSecurityAttributeCompact& attribute : attributes)
        run += VC::ByteVector(attribute);
    Write(parent, tag, run);
}

} // namespace

CFileControlParameters::CFileControlParameters(FileType type)
    : m_descriptor(type == DF ? kDF : kTransparentEF) {
    Require(type == DF || type == TransparentEF, VC::ExcFail);
}

CFileControlParameters& CFileControlParameters::operator=(const VC::ByteVector& bytes) {
    const CBerTlv fcp = TemplateOf(bytes);
    CFileControlParameters read;
    Read(fcp, kDescriptor, read.m_descriptor);
    Read(fcp, kSizeExclStruct, read.m_sizeExclStruct);
    Read(fcp, kSizeInclStruct, read.m_sizeInclStruct);
    Read(fcp, kFileIdentifier, read.m_fileIdentifier);
    ReadShortIdentifier(fcp, read.m_shortFileIdentifier);
    Read(fcp, kProprietaryBer, read.m_proprietaryBerTlvData);
    Read(fcp, kProprietaryNonBer, read.m_proprietaryNonBerTlvData);
    Read(fcp, kLifeCycle, read.m_lifeCycle);
    Read(fcp, kDfName, read.m_dfName);

    const CBerTlv wrapped = fcp.getSubTlv(kAttributes);
    read.m_inA1 = !wrapped.isNull();
    const CBerTlv& attributes = read.m_inA1 ? wrapped : fcp;
    Read(attributes, kContact, read.m_contact);
    Read(attributes, kContactless, read.m_contactless);
    *this = std::move(read);
    return *this;
}

CFileControlParameters::operator VC::ByteVector() const {
    CBerTlv fcp(kFcp, 0);
    Write(fcp, kSizeExclStruct, m_sizeExclStruct);
    Write(fcp, kSizeInclStruct, m_sizeInclStruct);
    Write(fcp, kDescriptor, m_descriptor, kNoDescriptor);
    Write(fcp, kFileIdentifier, m_fileIdentifier);
    WriteShortIdentifier(fcp, m_shortFileIdentifier);
    Write(fcp, kProprietaryBer, m_proprietaryBerTlvData);
    Write(fcp, kProprietaryNonBer, m_proprietaryNonBerTlvData);
    Write(fcp, kLifeCycle, m_lifeCycle, 0);

    CBerTlv attributes(kAttributes, 0);
    Write(attributes, kContact, m_contact);
    Write(attributes, kContactless, m_contactless);
    if (m_inA1)
        Write(fcp, kAttributes, attributes.data());
    else
        fcp << attributes.data();

    Write(fcp, kDfName, m_dfName);
    return fcp.octet();
}

CFileControlParameters::FileType CFileControlParameters::type() const {
    switch (m_descriptor) {
    case kTransparentEF:
        return TransparentEF;
    case kDF:
        return DF;
    default:
        return OtherFile;
    }
}

CFileControlParameters::State CFileControlParameters::state() const {
    // The first row that fits counts.
    static constexpr struct {
        unsigned char mask;
        unsigned char value;
        State state;
    } kStates[] = {{0xFF, 0x00, NoInformation},  {0xFF, 0x01, Creation},
                   {0xFF, 0x03, Initialisation}, {0x0C, 0x0C, Terminated},
                   {0x05, 0x05, Activated},      {0x05, 0x04, Deactivated}};
    for (const auto& row : kStates)
        if ((m_lifeCycle & row.mask) == row.value)
            return row.state;
    return OtherState;
}

void CFileControlParameters::setSizeExclStruct(int size) {
    Require(size >= 0 && size <= 0xFFFF, VC::ExcIllegalParameter);
    m_sizeExclStruct = size;
}

void CFileControlParameters::setSizeInclStruct(int size) {
    Require(size >= 0 && size <= 0xFFFF, VC::ExcIllegalParameter);
    m_sizeInclStruct = size;
}

void CFileControlParameters::setFileIdentifier(const VC::ByteVector& bytes) {
    Require(bytes.empty() || bytes.size() == 2, VC::ExcIllegalParameter);
    m_fileIdentifier = bytes;
}

void CFileControlParameters::setShortFileIdentifier(const VC::ByteVector& bytes) {
    Require(bytes.size() <= 1, VC::ExcIllegalParameter);
    m_shortFileIdentifier = bytes;
}

void CFileControlParameters::setDfName(const VC::ByteVector& bytes) {
    Require(bytes.empty() || (bytes.size() >= 5 && bytes.size() <= 16), VC::ExcIllegalParameter);
    m_dfName = bytes;
}

CFileControlParameters::SecurityAttributes
CFileControlParameters::securityAttributesCompact(CommunicationMode mode) const {
    Require(mode == Contact || mode == Contactless, VC::ExcIllegalParameter);
    return mode == Contact ? m_contact : m_contactless;
}

void CFileControlParameters::setSecurityAttributesCompact(const SecurityAttributes& contact,
                                                          const SecurityAttributes& contactless,
                                                          bool inA1) {
    m_contact = contact;
    m_contactless = contactless;
    m_inA1 = inA1;
}

void CFileControlParameters::setSecurityAttributesCompact(const SecurityAttributes& contact,
                                                          bool inA1) {
    setSecurityAttributesCompact(contact, {}, inA1);
}

void CFileControlParameters::setSecurityAttributeCompact(const CSecurityAttributeCompact& contact,
                                                         bool inA1) {
    setSecurityAttributesCompact({contact}, {}, inA1);
}

bool CFileControlParameters::isPrivate() const {
    const auto letsOthersRead = [](const CSecurityAttributeCompact& attribute) {
        constexpr int kRead = 0x01;
        constexpr int kUser = 0x10; // also stands in the condition that never holds
        const auto [isSet, condition] = attribute.securityConditionByte(kRead);
        return isSet && (condition & kUser) == 0;
    };
    return std::none_of(m_contact.begin(), m_contact.end(), letsOthersRead) &&
           std::none_of(m_contactless.begin(), m_contactless.end(), letsOthersRead);
}

} // namespace IAS
