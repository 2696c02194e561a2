// The files on a card that hold the values of its certificates and data objects.
#pragma once

#include "IAS/SRC/Card/VlmCard.h"
#include "IAS/SRC/Commands/FileControlParameters.h"

#include <optional>

namespace IAS {

// Names a file that may be there, or none with an empty path. The card must outlive the object.
// Nothing here asks for what the file demands of its users.
class ValueFile {
public:
    ValueFile(VlmCard& card, const CCiaPath& path) : m_card(card), m_path(path) {}
    // Where a record says that its value is; `folder` is that of the record's own file.
    ValueFile(VlmCard& card, const CCioObjectValue& value, const CCiaPath& folder);

    bool IsNone() const { return m_path.efidOrPath().empty(); }
    // Whether the record has only a part of it: the rest may be the values of others.
    bool IsPart() const { return m_path.index() >= 0; }
    // What a record in a file of that folder says of it.
    CCioObjectValue Reference(const CCiaPath& folder) const;

    // What the card tells of it; nothing when it isn't there.
    std::optional<CFileControlParameters> Parameters() const;
    // Of another file that the same people may use in the same way.
    static CFileControlParameters ParametersLike(const CFileControlParameters& parameters);

    // Throws "There is no more space on the card.", and then the file isn't there.
    void Create(const VC::ByteVector& content, const CFileControlParameters& parameters) const;
    // Replaces a content of the same length. After a failure it may be part of either.
    void Write(const VC::ByteVector& content) const;
    // Throws "The attempted operation is not allowed." for a part.
    void Delete() const;
    // For a file that nobody needs any more: a failure only costs its space on the card.
    void Discard() const noexcept;

private:
    VlmCard& m_card;
    CCiaPath m_path;
};

} // namespace IAS
