#include "SmartCardUtility/SRC/Values/BerTLV.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/DerOctet.h"
#include "Platform/format_text.h"

#include <utility>

namespace SCU {

namespace {

constexpr unsigned char kLongForm = 0x80;

[[noreturn]] void FailDecoding() {
    throw VC::CardFrameworkException(VC::ExcFormatDecodingError);
}

int& SkipFiller(const VC::ByteVectorBase& bytes, int& pos) {
    while (pos >= 0 && pos < bytes.size() && bytes[pos] == 0)
        ++pos;
    return pos;
}

int LengthSize(int length) {
    return VC::CDerOctet::LengthOctets(static_cast<unsigned long>(length)).size();
}

} // namespace

int BerTLV::ReadLength(const VC::ByteVectorBase& bytes, int& pos) {
    const auto next = [&] {
        if (pos >= bytes.size())
            FailDecoding();
        return bytes[pos++];
    };
    const int first = next();
    long length = first;
    if (first >= kLongForm) {
        length = 0;
        for (int count = first - kLongForm; count > 0; --count) {
            length = length << 8 | next();
            if (length > bytes.size())
                FailDecoding();
        }
    }
    if (length > bytes.size() - pos)
        FailDecoding();
    return static_cast<int>(length);
}

BerTLV::BerTLV(const VC::ByteVectorBase& bytes) {
    int pos = 0;
    *this = BerTLV(bytes, pos);
}

BerTLV::BerTLV(const VC::ByteVectorBase& bytes, int& pos, int depth)
    : m_tag(bytes, SkipFiller(bytes, pos)) {
    if (m_tag.getSize() == 0)
        return;
    const int length = ReadLength(bytes, pos);
    ReadContent(VC::ByteVectorBase(bytes.begin() + pos, length), depth);
    pos += length;
}

BerTLV::BerTLV(const Tag& tag, const VC::ByteVectorBase& value) : m_tag(tag) {
    ReadContent(value, 0);
}

BerTLV::BerTLV(const Tag& tag, const BerTLV& child) : m_tag(tag), m_children{child} {
    m_tag.setConstructed(true);
}

void BerTLV::ReadContent(const VC::ByteVectorBase& content, int depth) {
    if (!m_tag.isConstructed()) {
        m_value = content;
        return;
    }
    if (depth == kMaxDepth)
        FailDecoding();
    for (int pos = 0; SkipFiller(content, pos) < content.size();)
        m_children.push_back(BerTLV(content, pos, depth + 1));
}

int BerTLV::getLength() const {
    int length = m_value.size();
    for (const BerTLV& child : m_children)
        length += child.EncodedSize();
    return length;
}

int BerTLV::EncodedSize() const {
    if (m_tag.getSize() == 0)
        return 0;
    const int length = getLength();
    return m_tag.getSize() + LengthSize(length) + length;
}

void BerTLV::SetValue(const VC::ByteVectorBase& value) {
    m_value = value;
    m_children.clear();
}

const BerTLV* BerTLV::findTag(const Tag& tag, const BerTLV* after) const {
    const bool any = tag == Tag(0);
    bool reached = after == nullptr;
    for (const BerTLV& child : m_children) {
        if (reached && (any || child.m_tag == tag))
            return &child;
        reached = reached || &child == after;
    }
    return nullptr;
}

BerTLV* BerTLV::findTag(const Tag& tag, const BerTLV* after) {
    return const_cast<BerTLV*>(std::as_const(*this).findTag(tag, after));
}

bool BerTLV::add(const BerTLV& child) {
    if (!m_tag.isConstructed())
        return false;
    m_children.push_back(child);
    return true;
}

VC::ByteVector BerTLV::ToByteVector() const {
    VC::ByteVector out = VC::ByteVector::WithRoom(EncodedSize());
    AppendTo(out);
    return out;
}

VC::ByteVector BerTLV::toBinaryContent() const {
    VC::ByteVector out = VC::ByteVector::WithRoom(getLength());
    AppendContentTo(out);
    return out;
}

void BerTLV::AppendTo(VC::ByteVector& out) const {
    if (m_tag.getSize() == 0)
        return;
    out += m_tag.getBytes();
    out += VC::CDerOctet::LengthOctets(static_cast<unsigned long>(getLength()));
    AppendContentTo(out);
}

void BerTLV::AppendContentTo(VC::ByteVector& out) const {
    out += m_value;
    for (const BerTLV& child : m_children)
        child.AppendTo(out);
}

std::string BerTLV::ToXmlString(int indent) const {
    const std::string outer(2 * static_cast<std::size_t>(indent), ' ');
    const std::string inner = outer + "  ";
    std::string text = outer + "<BerTLV>\n";
    text += inner + "<Tag id  = \"0x" + m_tag.getBytes().ToString() + "\" />\n";
    text += inner + VC::FormatText("<Len val = \"0x%02x \" />\n", getLength());
    if (!m_tag.isConstructed())
        text += inner + m_value.ToString() + "\n";
    for (const BerTLV& child : m_children)
        text += child.ToXmlString(indent + 1);
    return text + outer + "</BerTLV>\n";
}

} // namespace SCU
