// EF.DIR: the applications of a card.
#pragma once

#include "IAS/SRC/CardFiles/CiaFile.h"
#include "IAS/SRC/CardFiles/ElementList.h"

#include <vector>

namespace IAS {

// What a card tells of one application; a plain value. What is absent is empty.
class CApplicationTemplate {
public:
    CApplicationTemplate() = default;
    // Throws "Error encountered while decoding format." for what isn't a template, or has one of
    // the members twice.
    explicit CApplicationTemplate(const VC::ByteVector& bytes);
    // Writes members that this program doesn't know as they were read, behind the others.
    VC::ByteVector encode() const;

    VC::ByteVector aid() const { return m_aid; }
    void setAid(const VC::ByteVector& aid) { m_aid = aid; }
    VC::ByteVector label() const { return m_label; }
    void setLabel(const VC::ByteVector& label) { m_label = label; }
    VC::ByteVector path() const { return m_path; }
    void setPath(const VC::ByteVector& path) { m_path = path; }
    // Objects in a template, with its tag and length; it is written under the tag 73 in any case.
    VC::ByteVector discretionaryDOBerTlv() const { return m_discretionaryObjects; }
    void setDiscretionaryDOBerTlv(const VC::ByteVector& object) { m_discretionaryObjects = object; }
    VC::ByteVector discretionaryDONonBerTlv() const { return m_discretionaryData; }
    void setDiscretionaryDONonBerTlv(const VC::ByteVector& data) { m_discretionaryData = data; }

private:
    VC::ByteVector m_aid;
    VC::ByteVector m_label;
    VC::ByteVector m_path;
    VC::ByteVector m_discretionaryObjects;
    VC::ByteVector m_discretionaryData;
    VC::ByteVector m_others;
};

// Load the list before it is changed: what update() writes takes the place of the file's content.
// Elements that aren't templates aren't in the list, but stay in the file.
//
// Failures are those of CCiaFile and CApplicationTemplate, and the texts of CDerOctet for a file
// that isn't such a list; the list then stays as it was.
class CApplicationDirectoryFile : public CCiaFile {
public:
    CApplicationDirectoryFile() = default; // not open
    CApplicationDirectoryFile(CCiaCard& card, const CCiaPath& path) : CCiaFile(card, path) {}

    std::vector<CApplicationTemplate>& applicationTemplates() { return m_templates; }
    const std::vector<CApplicationTemplate>& applicationTemplates() const { return m_templates; }

    void load() { load(readDirectory()); }
    void load(const VC::ByteVector& bytes);
    operator VC::ByteVector() const;
    // Fills the rest of the window, so that no old template is left there.
    void update() { write(VC::ByteVector(*this), 0x00); }

private:
    std::vector<CApplicationTemplate> m_templates;
    CElementList m_read;
};

} // namespace IAS
