#include "IAS/SRC/CardFiles/ApplicationDirectoryFile.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/CardInformation/IsoSequence.h"
#include "IAS/SRC/Commands/BerTlv.h"

namespace IAS {

using VC::ByteVector;

namespace {

enum Tag : unsigned long {
    kAid = 0x4F,
    kLabel = 0x50,
    kPath = 0x51,
    kDiscretionaryData = 0x53,
    kTemplate = 0x61,
    kDiscretionaryObjects = 0x73,
};

bool IsKnown(unsigned long tag) {
    return tag == kAid || tag == kLabel || tag == kPath || tag == kDiscretionaryData ||
           tag == kDiscretionaryObjects;
}

ByteVector ValueOf(const CBerTlv& parent, Tag tag) {
    const CBerTlv child = parent.getSubTlv(tag);
    return child.isNull() ? ByteVector() : child.data();
}

void Write(CBerTlv& parent, Tag tag, const ByteVector& value) {
    if (!value.empty())
        parent << CBerTlv(tag, value);
}

} // namespace

CApplicationTemplate::CApplicationTemplate(const ByteVector& bytes) {
    const CBerTlv object(bytes);
    VC::Require(object.tag() == kTemplate, VC::ExcFormatDecodingError);
    m_aid = ValueOf(object, kAid);
    m_label = ValueOf(object, kLabel);
    m_path = ValueOf(object, kPath);
    m_discretionaryData = ValueOf(object, kDiscretionaryData);
    m_discretionaryObjects = object.getSubTlv(kDiscretionaryObjects).octet();
    for (const CBerTlv& child : object.getSubTlvs()) {
        if (!IsKnown(child.tag()))
            m_others += child.octet();
    }
}

ByteVector CApplicationTemplate::encode() const {
    CBerTlv object(kTemplate, 0);
    Write(object, kAid, m_aid);
    Write(object, kLabel, m_label);
    Write(object, kPath, m_path);
    Write(object, kDiscretionaryData, m_discretionaryData);
    if (!m_discretionaryObjects.empty())
        object << CBerTlv(kDiscretionaryObjects, CBerTlv(m_discretionaryObjects).data());
    object << m_others;
    return object.octet();
}

void CApplicationDirectoryFile::load(const ByteVector& bytes) {
    std::vector<CApplicationTemplate> templates;
    CElementList read;
    for (const ByteVector& element : IASSCU::getConcatinatedOctets(bytes)) {
        if (element[0] != kTemplate) {
            read.Add(element);
            continue;
        }
        templates.emplace_back(element);
        read.Add(element, templates.back().encode());
    }
    m_templates = std::move(templates);
    m_read = std::move(read);
}

CApplicationDirectoryFile::operator ByteVector() const {
    std::vector<ByteVector> entries;
    for (const CApplicationTemplate& entry : m_templates)
        entries.push_back(entry.encode());
    return m_read.With(entries);
}

} // namespace IAS
