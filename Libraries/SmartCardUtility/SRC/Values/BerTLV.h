// A tree of BER-TLV elements: card answers are read with it and command data built.
#pragma once

#include "SmartCardUtility/SRC/Values/Tag.h"

#include <string>
#include <vector>

namespace SCU {

// An element has a value or, when its tag is constructed, children. Lengths are always written in
// their shortest form. Without a tag it is no element and is written as no bytes.
//
// Bytes 00 before, between and after the elements are filler and are left out.
//
// Bytes from a card may hold anything: whatever doesn't fit (a length that runs past the end, more
// levels than kMaxDepth) throws VC::CardFrameworkException "Error encountered while decoding
// format.".
//
// An element is copied with everything below it. Pointers to children hold until the parent is
// changed or goes.
class BerTLV {
public:
    static constexpr int kMaxDepth = 32;

    // Reads the length at `pos` and moves `pos` to the value, which lies within the bytes.
    static int ReadLength(const VC::ByteVectorBase& bytes, int& pos);

    BerTLV() = default;
    // Reads the first element of the bytes; there is none in no bytes.
    explicit BerTLV(const VC::ByteVectorBase& bytes);
    // Reads the element at `pos` and moves `pos` behind it, for several elements in a row.
    BerTLV(const VC::ByteVectorBase& bytes, int& pos) : BerTLV(bytes, pos, 0) {}
    explicit BerTLV(const Tag& tag) : m_tag(tag) {}
    // For a constructed tag the value is read as children.
    BerTLV(const Tag& tag, const VC::ByteVectorBase& value);
    // The tag becomes a constructed one.
    BerTLV(const Tag& tag, const BerTLV& child);

    const Tag& getTag() const { return m_tag; }
    void SetTag(const Tag& tag) { m_tag = tag; }
    // Bytes of the value, or of all children with their tags and lengths.
    int getLength() const;

    // Empty for an element with children.
    const VC::ByteVector& ValueAsByteVector() const { return m_value; }
    // Takes the bytes as they are, whatever the tag, in place of any children.
    void SetValue(const VC::ByteVectorBase& value);

    // The first child with that tag, behind the child `after` when that is given; Tag(0) stands for
    // any tag. Null when there is none. Looks at direct children only.
    const BerTLV* findTag(const Tag& tag, const BerTLV* after = nullptr) const;
    BerTLV* findTag(const Tag& tag, const BerTLV* after = nullptr);
    const std::vector<BerTLV>& children() const { return m_children; }

    // Appends a copy as the last child; false when this element's tag isn't constructed.
    bool add(const BerTLV& child);
    void deleteChildren() { m_children.clear(); }

    VC::ByteVector ToByteVector() const;    // the whole element
    VC::ByteVector toBinaryContent() const; // without its tag and length

    // Tags, lengths and values over several lines, indented by two blanks a level. The text holds
    // the secrets that the element has.
    std::string ToXmlString(int indent = 0) const;

private:
    BerTLV(const VC::ByteVectorBase& bytes, int& pos, int depth);
    void ReadContent(const VC::ByteVectorBase& content, int depth);
    int EncodedSize() const;
    void AppendTo(VC::ByteVector& out) const;
    void AppendContentTo(VC::ByteVector& out) const;

    Tag m_tag;
    VC::ByteVector m_value;
    std::vector<BerTLV> m_children;
};

} // namespace SCU
