#include "TokenPKCS15/Classes/EntryFile.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/DerOctet.h"
#include "CoreLib/Digest.h"

#include <algorithm>
#include <utility>

namespace {

using VC::ByteVector;
using VC::ByteVectorBase;
using VC::CDerOctet;

constexpr unsigned char kElement = 0x30;
constexpr unsigned char kFilling = 0x80;
constexpr int kDigestLength = 8;
constexpr int kLongestMark = 32;

ByteVector DigestOf(const ByteVectorBase& element) {
    return ByteVector(VC::CDigest(VC::CDigest::SHA1, element)).substr(0, kDigestLength);
}

} // namespace

int SizeOfElement(const ByteVectorBase& data) {
    constexpr int kLongestLength = 2;
    if (data.size() < 2)
        return 0;
    const int count = data[1] < 0x80 ? 0 : data[1] - 0x80;
    if (count > kLongestLength || data.size() < 2 + count || data[1] == 0x80)
        return 0;
    int length = count == 0 ? data[1] : 0;
    for (int i = 0; i < count; ++i)
        length = length << 8 | data[2 + i];
    const int size = 2 + count + length;
    return size <= data.size() ? size : 0;
}

EntryFile::EntryFile(ByteVector content, int longestWrite, Write write, ByteVector headOfGap)
    : m_content(std::move(content)), m_longestWrite(longestWrite), m_write(std::move(write)),
      m_headOfGap(std::move(headOfGap)) {
    TakeEntries();
}

void EntryFile::TakeEntries() {
    m_entries.clear();
    while (TakeEntry(Used())) {
    }
}

bool EntryFile::TakeEntry(int offset) {
    if (offset == m_content.size() || IsPadding(m_content[offset]))
        return false;
    const int length = SizeOfElement(ByteVectorBase(offset, m_content));
    m_isDamaged = length == 0;
    if (!m_isDamaged)
        m_entries.push_back({offset, length, offset, IsGap(offset, length)});
    return !m_isDamaged;
}

bool EntryFile::IsGap(int offset, int length) const {
    const ByteVector head = HeadOfGap(length);
    return head.size() <= length &&
           std::equal(head.begin(), head.end(), m_content.begin() + offset);
}

ByteVectorBase EntryFile::At(const Entry& entry) const {
    return {m_content.begin() + entry.offset, entry.length};
}

int EntryFile::Used() const {
    return m_entries.empty() ? 0 : m_entries.back().offset + m_entries.back().length;
}

EntryFile::Position EntryFile::Find(int offset) {
    return std::find_if(m_entries.begin(), m_entries.end(),
                        [&](const Entry& entry) { return entry.offset == offset && !entry.isGap; });
}

// Whatever stands behind it belongs to the gap.
ByteVector EntryFile::HeadOfGap(int length) const {
    ByteVector head = CDerOctet::HeaderFor(kElement, length);
    head += m_headOfGap;
    head += CDerOctet::HeaderFor(kFilling, length - head.size());
    return head;
}

// A gap that tells which element the next one stands for, until that has gone.
ByteVector EntryFile::MarkFor(const Entry& replaced) const {
    constexpr int kHeads = 4;
    ByteVector mark = HeadOfGap(kHeads + m_headOfGap.size() + kDigestLength);
    mark += DigestOf(At(replaced));
    return mark;
}

// ---- Changes ----

CK_RV EntryFile::Append(const ByteVectorBase& element) {
    if (m_isDamaged)
        return CKR_DEVICE_ERROR;
    const CK_RV rv = CloseGaps();
    return rv == CKR_OK ? Add(element, -1) : rv;
}

CK_RV EntryFile::Replace(int offset, const ByteVectorBase& element) {
    const Position old = Find(offset);
    if (m_isDamaged || old == m_entries.end())
        return CKR_DEVICE_ERROR;
    const ByteVectorBase change = VC::ChangeOf(At(*old), element);
    const bool isInPlace = old->length == element.size() && change.size() <= m_longestWrite;
    CK_RV rv = RemoveDoubles(*old);
    if (rv == CKR_OK && isInPlace) {
        rv = Put(offset + static_cast<int>(change.begin() - element.begin()), change);
        return rv == CKR_OK ? CloseGaps() : rv;
    }
    if (rv != CKR_OK)
        return rv;
    const ByteVector mark = MarkFor(*old);
    const bool hasRoom = Used() + mark.size() + element.size() <= m_content.size();
    rv = Add(element, old->original, hasRoom ? mark : ByteVector());
    return rv == CKR_OK ? Remove(offset) : rv;
}

CK_RV EntryFile::Remove(int offset) {
    const Position entry = Find(offset);
    if (m_isDamaged || entry == m_entries.end())
        return CKR_DEVICE_ERROR;
    CK_RV rv = RemoveDoubles(*entry);
    const bool isOneCommand = entry + 1 == m_entries.end() && entry->length <= m_longestWrite;
    if (rv == CKR_OK)
        rv = isOneCommand ? Wipe(entry) : MakeGap(entry);
    return rv == CKR_OK ? CloseGaps() : rv;
}

CK_RV EntryFile::ReplaceAll(const ByteVectorBase& elements) {
    if (m_isDamaged)
        return CKR_DEVICE_ERROR;
    ByteVector next(elements);
    next.resize(std::max(next.size(), Used()), 0);
    if (next.size() > m_content.size())
        return CKR_DEVICE_MEMORY;
    if (next.size() < m_content.size()) // as for a single one
        next.Append(static_cast<unsigned char>(0));
    const ByteVectorBase change = VC::ChangeOf({m_content.begin(), next.size()}, next);
    if (change.size() > m_longestWrite)
        return CKR_DEVICE_MEMORY;
    const CK_RV rv = Put(static_cast<int>(change.begin() - next.begin()), change);
    if (rv == CKR_OK)
        TakeEntries();
    return rv;
}

// ---- Steps, after each of which the file is whole ----

CK_RV EntryFile::Put(int offset, const ByteVectorBase& bytes) {
    const CK_RV rv = bytes.empty() ? CKR_OK : m_write(offset, bytes);
    if (rv == CKR_OK)
        m_content.ReplacetAtByteVector(offset, bytes);
    return rv;
}

// The last command writes the first bytes, and so lets readers see the rest.
CK_RV EntryFile::PutLastFirst(int offset, const ByteVectorBase& bytes) {
    CK_RV rv = CKR_OK;
    for (int end = bytes.size(); end > 0 && rv == CKR_OK;) {
        const int start = (end - 1) / m_longestWrite * m_longestWrite;
        rv = Put(offset + start, {bytes.begin() + start, end - start});
        end = start;
    }
    return rv;
}

CK_RV EntryFile::Add(const ByteVectorBase& element, int original, const ByteVectorBase& gapBefore) {
    const int start = Used();
    const int offset = start + gapBefore.size();
    const int end = offset + element.size();
    if (end > m_content.size())
        return CKR_DEVICE_MEMORY;
    ByteVector added(gapBefore);
    added += element;
    // What a change that was broken off has left behind it must not come into sight.
    if (end < m_content.size())
        added.Append(static_cast<unsigned char>(0));
    const CK_RV rv = PutLastFirst(start, added);
    if (rv != CKR_OK)
        return rv;
    if (!gapBefore.empty())
        m_entries.push_back({start, gapBefore.size(), start, true});
    m_entries.push_back({offset, element.size(), original, false});
    return CKR_OK;
}

CK_RV EntryFile::MakeGap(Position entry) {
    const ByteVector head = HeadOfGap(entry->length);
    if (head.size() > entry->length)
        return CKR_DEVICE_ERROR;
    const CK_RV rv = Put(entry->offset, head);
    entry->isGap |= rv == CKR_OK;
    return rv;
}

// A move that was broken off leaves the element in both places.
bool EntryFile::IsSame(const Entry& a, const Entry& b) const {
    return a.offset != b.offset && At(a) == At(b);
}

bool EntryFile::IsReplaced(const Entry& entry) const {
    return std::any_of(m_entries.begin(), m_entries.end(), [&](const Entry& gap) {
        return gap.isGap && gap.offset > entry.offset && gap.length <= kLongestMark &&
               At(gap) == MarkFor(entry);
    });
}

bool EntryFile::IsCurrent(const Entry& entry) const {
    return !entry.isGap && !IsReplaced(entry) &&
           std::none_of(m_entries.begin(), m_entries.end(), [&](const Entry& other) {
               return other.offset > entry.offset && IsSame(other, entry);
           });
}

ByteVector EntryFile::CurrentContent() const {
    ByteVector content = m_content;
    for (const Entry& entry : m_entries) {
        ByteVector gap = HeadOfGap(entry.length);
        if (IsCurrent(entry) || gap.size() > entry.length)
            continue;
        gap.resize(entry.length, 0); // elements that were moved may stand in its filling
        content.ReplacetAtByteVector(entry.offset, gap);
    }
    return content;
}

// They would stay when the entry changes or goes.
CK_RV EntryFile::RemoveDoubles(const Entry& entry) {
    CK_RV rv = CKR_OK;
    for (Position each = m_entries.begin(); each != m_entries.end() && rv == CKR_OK; ++each) {
        if (!each->isGap && IsSame(*each, entry))
            rv = MakeGap(each);
    }
    return rv;
}

// The first gap wanders to the end, and takes up the others on its way. One of them may hold what
// tells that an entry was replaced: such entries go before anything moves.
CK_RV EntryFile::CloseGaps() {
    for (;;) {
        const Position old =
            std::find_if(m_entries.begin(), m_entries.end(),
                         [this](const Entry& entry) { return !entry.isGap && !IsCurrent(entry); });
        const Position gap = std::find_if(m_entries.begin(), m_entries.end(),
                                          [](const Entry& entry) { return entry.isGap; });
        if (old == m_entries.end() && gap == m_entries.end())
            return CKR_OK;
        const CK_RV rv = old != m_entries.end()       ? MakeGap(old)
                         : gap + 1 != m_entries.end() ? MoveBehind(gap)
                                                      : Wipe(gap);
        if (rv != CKR_OK) // without room the gap stays until there is some
            return rv == CKR_DEVICE_MEMORY ? CKR_OK : rv;
    }
}

CK_RV EntryFile::MoveBehind(Position gap) {
    const Position next = gap + 1;
    const int both = gap->length + next->length;
    if (next->isGap) {
        const CK_RV rv = Put(gap->offset, HeadOfGap(both));
        if (rv != CKR_OK)
            return rv;
        gap->length = both;
        m_entries.erase(next);
        return CKR_OK;
    }
    ByteVector moved(At(*next));
    moved += HeadOfGap(gap->length);
    if (moved.size() > m_longestWrite && moved.size() > gap->length)
        return MoveToEnd(next);
    const CK_RV rv = PutLastFirst(gap->offset, moved);
    if (rv != CKR_OK)
        return rv;
    std::swap(*gap, *next);
    gap->offset = next->offset;
    next->offset = gap->offset + gap->length;
    return CKR_OK;
}

// It is longer than the gap before it, and than a command.
CK_RV EntryFile::MoveToEnd(Position entry) {
    const auto index = entry - m_entries.begin();
    const CK_RV rv = Add(ByteVector(At(*entry)), entry->original);
    return rv == CKR_OK ? MakeGap(m_entries.begin() + index) : rv;
}

CK_RV EntryFile::Wipe(Position last) {
    const CK_RV rv = PutLastFirst(last->offset, ByteVector::Zeros(last->length));
    if (rv == CKR_OK)
        m_entries.pop_back();
    return rv;
}
