/*
 * Parses, changes and writes tag-length-value elements that form a tree. An element keeps a
 * pointer into shared, constant memory and splits its contents into children only when they are
 * needed. Each change marks the element and those around it as modified; unmodified elements are
 * written by copying their stored bytes, modified ones are built anew from their children or
 * contents. Writing runs from back to front and happens twice, once to count and once to fill
 * memory. Changes prepare what can fail first and alter the element last.
 */
#include "CoreLib/DerOctet.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <utility>

#include "CoreLib/CardFrameworkException.h"

namespace VC {

namespace {

// Counts constructed elements including the outermost: the 64th may hold primitive elements only.
constexpr int kDeepestNesting = 64;
constexpr unsigned char kNull[] = {0, 0};
constexpr unsigned char kConstructed = 0x20;
constexpr unsigned char kLongTag = 0x1F;
constexpr unsigned char kLongLength = 0x80;

const DerConstant<CDerOctet> kNullElement(kNull);

// A view of what follows the first `count` bytes, used to step from one element to its neighbour.
ByteVectorBase Behind(int count, const ByteVectorBase& bytes) {
    return {bytes.begin() + count, bytes.size() - count};
}

} // namespace

const CDerOctet& CDerOctet::null = kNullElement.element;

// Writes from the end to the front, so that every length is known when its turn comes. Without
// memory it only counts.
class CDerOctet::Writer {
public:
    explicit Writer(unsigned char* end = nullptr) : m_end(end) {}

    std::size_t Count() const { return m_count; }

    // The count grows first, so the first byte lands at m_end - 1 and later ones in front of it.
    void Put(unsigned char byte) {
        ++m_count;
        if (m_end != nullptr)
            *(m_end - m_count) = byte;
    }

    void Put(const ByteVectorBase& bytes) {
        m_count += static_cast<std::size_t>(bytes.size());
        if (m_end != nullptr && !bytes.empty())
            std::memcpy(m_end - m_count, bytes.begin(), static_cast<std::size_t>(bytes.size()));
    }

    // The low byte is put first because writing goes backwards. A length of 300 (0x12C) puts 2C,
    // 01 and then 82, which reads 82 01 2C from the front.
    void PutLength(unsigned long length) {
        if (length < kLongLength)
            return Put(static_cast<unsigned char>(length));
        unsigned char count = 0;
        for (; length != 0; length >>= 8, ++count)
            Put(static_cast<unsigned char>(length));
        Put(kLongLength | count);
    }

    void PutTag(TagClass c, bool constructed, unsigned long number) {
        // TagClass::Any serves matching only and has no encoding; its value of -1 must not reach
        // the shift below.
        if (c < TagClass::Universal || c > TagClass::Private)
            throw CardFrameworkException(ExcBERIllegalClass);
        const int first = static_cast<int>(c) << 6 | (constructed ? kConstructed : 0);
        if (number < kLongTag)
            return Put(static_cast<unsigned char>(first | static_cast<int>(number)));
        // The last group, without the continuation bit, comes first as writing goes backwards.
        // Context tag 201 puts 49, 81 and then 9F, which reads 9F 81 49.
        Put(number & 0x7F);
        while ((number >>= 7) != 0)
            Put(0x80 | (number & 0x7F));
        Put(static_cast<unsigned char>(first | kLongTag));
    }

    // What the function writes, in memory of just its size.
    template <typename Function>
    static ByteVector Written(Function write) {
        // The function runs twice and must write the same bytes both times, as the first run
        // decides how much memory the second one has. Exceptions for a bad tag class come up in
        // the first run, before anything is allocated.
        Writer counter;
        write(counter);
        // Sizes are int throughout, so a longer encoding couldn't be described.
        if (counter.Count() > INT_MAX)
            throw CardFrameworkException(ExcBERDataOverflow);
        auto bytes = ByteVector::Zeros(static_cast<int>(counter.Count()));
        Writer writer(bytes.end());
        write(writer);
        return bytes;
    }

private:
    unsigned char* m_end;
    std::size_t m_count = 0;
};

// Returns the text of the exception to throw, or null. The memory stays as it is.
const char* CDerOctet::Element::Read(const ByteVectorBase& bytes) {
    // After a failure the tag fields may already be overwritten while size and contents are not,
    // so callers give up the element. The memory pointer is left for the caller to set, which lets
    // one Element be reused for a row of siblings.
    if (bytes.empty())
        return ExcBEREmptyOctet;
    const unsigned char* next = bytes.begin();
    const unsigned char* const end = next + bytes.size();

    const unsigned char first = *next++;
    tagClass = static_cast<TagClass>(first >> 6);
    constructed = (first & kConstructed) != 0;
    number = first & kLongTag;
    if (number == kLongTag) {
        number = 0;
        unsigned char group;
        do {
            if (next == end)
                return ExcBERUnexpectedEndOfOctet;
            // Checked before the shift: 0x1FFFFFF is the largest value that still fits 32 bits
            // after taking seven more.
            if (number > 0x1FFFFFF)
                return ExcBERTagValueOverflow;
            group = *next++;
            number = number << 7 | (group & 0x7F);
        } while ((group & 0x80) != 0);
    }

    if (next == end)
        return ExcBERUnexpectedEndOfOctet;
    long length = *next++;
    // A lone 0x80 announces contents that end with a marker instead of having a length; this form
    // isn't supported.
    if (length == kLongLength)
        return ExcBERUnexpectedIndefiniteLength;
    if (length > kLongLength) {
        int count = static_cast<int>(length) - kLongLength;
        for (length = 0; count > 0; --count) {
            if (next == end)
                return ExcBERUnexpectedEndOfOctet;
            // 0x7FFFFF followed by FF gives 0x7FFFFFFF, the largest int, so the casts below can't
            // lose anything. Leading zero bytes are accepted: 82 00 05 is a length of 5.
            if (length > 0x7FFFFF)
                return ExcBERDataOverflow;
            length = length << 8 | *next++;
        }
    }
    // Compares with what is left instead of adding to the pointer, which could go past the end of
    // the memory.
    if (length > end - next)
        return ExcBERInconsistentDataLength;
    headerSize = static_cast<int>(next - bytes.begin());
    size = static_cast<int>(length);
    contents = next;
    return nullptr;
}

// Starts as modified because there are no stored bytes yet: Octet() has to build the header from
// these fields.
CDerOctet::CDerOctet(TagClass c, bool constructed, unsigned long number)
    : m_element{c, constructed, number, 0, 0, nullptr, nullptr}, m_modified(true) {}

CDerOctet& CDerOctet::operator=(const CDerOctet& other) {
    // The copy is finished before Replace() drops the children, so an element can be assigned from
    // one inside itself. The parent stays as it is, so an element in a tree keeps its place.
    Replace(other.Copy());
    return *this;
}

void CDerOctet::Decode(const ByteVectorBase& bytes) {
    Element element;
    if (const char* const error = element.Read(bytes))
        throw CardFrameworkException(error);
    // Checked before Replace(), so a refusal leaves the old value in place. Primitive contents are
    // opaque bytes and aren't looked into.
    if (element.constructed && !IsNestedWithin(kDeepestNesting, {element.contents, element.size}))
        throw CardFrameworkException(ExcFormatDecodingError);
    // Only the bytes of this element are kept, without what follows. The memory then has exactly
    // the element's size, which is what lets Copy() share it.
    Replace(Decoded(ByteVectorBase(bytes.begin(), element.TotalSize())));
}

ByteVector CDerOctet::Octet() const {
    if (!m_modified)
        return Encoding();
    return Writer::Written([this](Writer& writer) { Write(writer); });
}

ByteVector CDerOctet::Data() const {
    if (!m_modified)
        return Contents();
    return Writer::Written([this](Writer& writer) { WriteContents(writer); });
}

std::vector<CDerOctet*> CDerOctet::SubOctetList() const {
    if (!Constructed())
        throw CardFrameworkException(ExcBERInconsistentOperation);
    Expand();
    std::vector<CDerOctet*> list;
    list.reserve(m_children->size());
    for (const auto& child : *m_children)
        list.push_back(child.get());
    return list;
}

void CDerOctet::Expand() const {
    if (!Constructed() || m_children != nullptr)
        return;
    // The list is built aside and stored only when complete, so an unreadable element leaves this
    // one unexpanded. Empty contents give an empty list rather than null, which keeps the work
    // from being repeated.
    auto children = std::make_unique<Children>();
    Element element;
    // Read() doesn't touch this field, so every child gets a share of the same memory and keeps it
    // alive.
    element.memory = m_element.memory;
    for (ByteVectorBase rest = Contents(); !rest.empty();
         rest = Behind(element.TotalSize(), rest)) {
        if (const char* const error = element.Read(rest))
            throw CardFrameworkException(error);
        children->emplace_back(new CDerOctet(element, this));
    }
    m_children = std::move(children);
}

void CDerOctet::Tag(TagClass c, unsigned long number) {
    m_element.tagClass = c;
    m_element.number = number;
    // headerSize still describes the old header; the modified mark keeps Encoding() from being
    // used with it.
    Touch();
}

void CDerOctet::Data(const ByteVectorBase& contents) {
    if (Constructed())
        throw CardFrameworkException(ExcBERInconsistentOperation);
    // The new bytes are copied before the old memory is let go, so they may come from this
    // element's own contents.
    m_element.memory = std::make_shared<const ByteVector>(contents);
    m_element.contents = m_element.memory->begin();
    m_element.size = m_element.memory->size();
    Touch();
}

void CDerOctet::Clear() {
    m_children.reset();
    m_element.contents = nullptr;
    m_element.size = 0;
    m_element.memory.reset();
    Touch();
}

void CDerOctet::InsertLast(const CDerOctet& o) {
    Insert(o, [](const Children& children, const CDerOctet&) { return children.end(); });
}

// Relies on the children being in order already. Since it looks for a strictly greater child, an
// equal one is placed after those present.
void CDerOctet::InsertAscending(const CDerOctet& o) {
    InsertBefore(o, [](const CDerOctet& added, const CDerOctet& child) { return added < child; });
}

void CDerOctet::InsertByTag(const CDerOctet& o) {
    InsertBefore(o, [](const CDerOctet& added, const CDerOctet& child) {
        // The class decides first, in the order of the enumeration, then the number. Elements with
        // equal tags keep the order in which they were put in.
        return std::make_pair(added.Class(), added.TagNumber()) <
               std::make_pair(child.Class(), child.TagNumber());
    });
}

ByteVector CDerOctet::IdentOctets(TagClass c, bool constructed, unsigned long number) {
    return Writer::Written([=](Writer& writer) { writer.PutTag(c, constructed, number); });
}

ByteVector CDerOctet::LengthOctets(unsigned long length) {
    return Writer::Written([=](Writer& writer) { writer.PutLength(length); });
}

ByteVector CDerOctet::HeaderFor(unsigned char tag, int size) {
    ByteVector header(tag, 1);
    // `size` includes the header itself. A size of 129 gives the length 7F; 130 would leave 128,
    // too much for one byte, so two length bytes are used and 127 remain: 81 7F.
    if (size - 2 < 0x80) {
        header.Append(static_cast<unsigned char>(size - 2));
    } else if (size - 3 < 0x100) {
        header.Append(static_cast<unsigned char>(0x81));
        header.Append(static_cast<unsigned char>(size - 3));
    } else {
        header.Append(static_cast<unsigned char>(0x82));
        header.Append(static_cast<unsigned short>(size - 4));
    }
    return header;
}

int CDerOctet::Compare(const CDerOctet& other) const {
    // Holds the bytes made for modified elements while a and b refer to them; unmodified elements
    // are compared where they lie.
    ByteVector made[2];
    const auto encoding = [](const CDerOctet& o, ByteVector& memory) {
        return o.m_modified ? memory = o.Octet() : o.Encoding();
    };
    const ByteVectorBase a = encoding(*this, made[0]);
    const ByteVectorBase b = encoding(other, made[1]);
    const int common = std::min(a.size(), b.size());
    // What counts is the encoding, not the meaning: the same tag and contents with a length
    // written as 05 and as 81 05 are unequal.
    const int order = std::memcmp(a.begin(), b.begin(), static_cast<std::size_t>(common));
    return order != 0 ? order : a.size() - b.size();
}

void CDerOctet::Require(bool constructed, unsigned long number, unsigned long alternative) const {
    // An implicit tag replaces the universal one and hides the type, so for other classes the
    // number says nothing and is accepted.
    const bool ofType =
        Class() != TagClass::Universal || TagNumber() == number || TagNumber() == alternative;
    if (Constructed() != constructed || !ofType)
        throw CardFrameworkException(ExcFormatDecodingError);
}

CDerOctet::Element CDerOctet::Decoded(ByteVector bytes) {
    const auto memory = std::make_shared<const ByteVector>(std::move(bytes));
    Element element;
    // Read again from the vector's new place, so that `contents` points into the memory the
    // element holds.
    if (const char* const error = element.Read(*memory))
        throw CardFrameworkException(error);
    element.memory = memory;
    return element;
}

// Stops where the contents can't be read: nobody gets to the elements there.
bool CDerOctet::IsNestedWithin(int levels, ByteVectorBase contents) {
    Element element;
    for (; element.Read(contents) == nullptr; contents = Behind(element.TotalSize(), contents)) {
        // At level 1 a constructed child would be one too many. Otherwise its contents are
        // followed with one level less, which also bounds this recursion.
        if (element.constructed &&
            (levels == 1 || !IsNestedWithin(levels - 1, {element.contents, element.size})))
            return false;
    }
    return true;
}

// Shares the memory unless it holds more than this element: that could be a secret, which a copy of
// something else must not keep.
CDerOctet::Element CDerOctet::Copy() const {
    // A child's memory is usually that of the whole structure, so its size differs and the bytes
    // are copied out. No memory means a constant, whose bytes stay.
    const bool sharable =
        m_element.memory == nullptr || m_element.memory->size() == m_element.TotalSize();
    return !m_modified && sharable ? m_element : Decoded(Octet());
}

void CDerOctet::Replace(Element element) {
    m_children.reset();
    m_element = std::move(element);
    // Touch() marks this element along with those around it. The mark is then taken off here
    // alone, since its new bytes are complete; the order of the two lines matters.
    Touch();
    m_modified = false;
}

void CDerOctet::Touch() const noexcept {
    // Goes all the way up, because the stored bytes of each surrounding element contain this one
    // and no longer fit.
    for (const CDerOctet* element = this; element != nullptr; element = element->m_parent)
        element->m_modified = true;
}

template <typename Precedes>
void CDerOctet::InsertBefore(const CDerOctet& o, Precedes precedes) {
    Insert(o, [&](const Children& children, const CDerOctet& added) {
        return std::find_if(children.begin(), children.end(),
                            [&](const auto& child) { return precedes(added, *child); });
    });
}

template <typename Find>
void CDerOctet::Insert(const CDerOctet& o, Find findPosition) {
    if (!Constructed())
        throw CardFrameworkException(ExcBERInconsistentOperation);
    // Copied before anything changes, so an element can be put into itself or beside its own
    // source. Touch() comes last, when the child is in its place.
    std::unique_ptr<CDerOctet> added(new CDerOctet(o.Copy(), this));
    Expand();
    const auto position = findPosition(*m_children, *added);
    m_children->insert(position, std::move(added));
    Touch();
}

// Only for an element that isn't modified.
ByteVectorBase CDerOctet::Encoding() const noexcept {
    // The header lies directly before the contents in memory, so stepping back by its size finds
    // the start of the element.
    return {m_element.contents - m_element.headerSize, m_element.TotalSize()};
}

void CDerOctet::Write(Writer& writer) const {
    if (!m_modified)
        return writer.Put(Encoding());
    // Contents go first, then length, then tag, as writing runs backwards. The length is how far
    // the count has moved: from 10 to 13 means 3.
    const std::size_t before = writer.Count();
    WriteContents(writer);
    writer.PutLength(writer.Count() - before);
    writer.PutTag(Class(), Constructed(), TagNumber());
}

void CDerOctet::WriteContents(Writer& writer) const {
    // Also the way for a constructed element whose children were never asked for: its contents are
    // still intact as bytes.
    if (m_children == nullptr)
        return writer.Put(Contents());
    // Last child first, so that they end up in their proper order.
    for (auto child = m_children->rbegin(); child != m_children->rend(); ++child)
        (*child)->Write(writer);
}

} // namespace VC
