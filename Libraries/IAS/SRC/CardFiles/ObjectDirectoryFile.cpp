#include "IAS/SRC/CardFiles/ObjectDirectoryFile.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/CardInformation/IsoSequence.h"

namespace IAS {

using VC::ByteVector;
using VC::CDerOctet;
using VC::TagClass;

namespace {

ByteVector Encoded(const std::pair<int, CCiaPath>& file) {
    const auto number = static_cast<unsigned>(file.first);
    return VC::CExplicitTag(TagClass::Context, number, CDerOctet(file.second.encode())).Octet();
}

} // namespace

void CObjectDirectoryFile::load(const ByteVector& bytes) {
    std::vector<std::pair<int, CCiaPath>> files;
    CElementList read;
    for (const ByteVector& element : IASSCU::getConcatinatedOctets(bytes)) {
        const VC::CExplicitTag entry{CDerOctet(element)};
        const CDerOctet& content = entry.Value();
        VC::Require(entry.Class() == TagClass::Context, VC::ExcFormatDecodingError);
        if (content.Class() == TagClass::Context && content.TagNumber() == 0) {
            read.Add(element);
            continue;
        }
        VC::Require(content.Class() == TagClass::Universal &&
                        content.TagNumber() == VC::Asn1::Sequence.number,
                    VC::ExcFormatDecodingError);
        files.emplace_back(static_cast<int>(entry.TagNumber()), CCiaPath(content.Octet()));
        read.Add(element, Encoded(files.back()));
    }
    m_files = std::move(files);
    m_read = std::move(read);
}

CObjectDirectoryFile::operator ByteVector() const {
    std::vector<ByteVector> entries;
    for (const auto& file : m_files)
        entries.push_back(Encoded(file));
    return m_read.With(entries);
}

} // namespace IAS
