#include "IAS/SRC/CardFiles/CiaInfoRewriting.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/BerTlv.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <vector>

namespace IAS {

using VC::ByteVector;

namespace {

constexpr unsigned char kSequence = 0x30;
constexpr unsigned char kAlgorithms = 0xA2;
// The tags of the members in their order.
constexpr unsigned char kMembers[] = {0x02,        0x04, 0x0C, 0x80, 0x03, kSequence, 0xA1,
                                      kAlgorithms, 0x83, 0x84, 0xA5, 0x13, 0xA6};

bool IsFill(unsigned char byte) {
    return byte == 0x00 || byte == 0xFF;
}

bool IsFillFrom(const ByteVector& bytes, int start) {
    return std::all_of(bytes.begin() + std::min(start, bytes.size()), bytes.end(), IsFill);
}

bool CanBeRead(const ByteVector& info) {
    try {
        CCiaInfoFile().load(info);
        return true;
    } catch (const VC::CardFrameworkException&) {
        return false;
    }
}

ByteVector WithHeader(unsigned char tag, const ByteVector& content) {
    return CBerTlv(tag, content).octet();
}

int HeaderSize(const ByteVector& bytes, int start) {
    const bool isLong = start + 1 < bytes.size() && bytes[start + 1] > 0x80;
    return 2 + (isLong ? bytes[start + 1] & 0x7F : 0);
}

// A member, or one of the algorithms.
struct Part {
    int start;
    int size;
    std::size_t member; // its place in the order
    bool isAlgorithm;
};

// Reads parts from some place on, whatever the lengths say of all that they are in.
class Parts {
public:
    // `member` is the first one that can follow.
    Parts(const ByteVector& bytes, int start, std::size_t member, bool areAlgorithms)
        : m_bytes(bytes), m_end(start), m_member(member), m_areAlgorithms(areAlgorithms) {
        while (m_end < bytes.size() && ReadOne()) {
        }
    }

    std::vector<Part> All() const { return m_parts; }
    // Those that can follow, from another place on.
    Parts From(int start) const { return {m_bytes, start, m_member, m_areAlgorithms}; }
    bool AreAll() const { return !m_parts.empty() && IsFillFrom(m_bytes, m_end); }
    int End() const { return m_end; }

private:
    bool ReadOne();
    bool IsAlgorithm(int size) const;

    const ByteVector& m_bytes;
    std::vector<Part> m_parts;
    int m_end;
    std::size_t m_member;
    bool m_areAlgorithms;
};

bool Parts::ReadOne() {
    const unsigned char tag = m_bytes[m_end];
    const int size = CBerTlv::getBerTlvSize(m_bytes, static_cast<unsigned long>(m_end));
    if (tag == kAlgorithms && size > 0) {
        m_areAlgorithms = true;
        m_member = static_cast<std::size_t>(
            std::find(std::begin(kMembers), std::end(kMembers), tag) - std::begin(kMembers));
        m_end += HeaderSize(m_bytes, m_end);
        return true;
    }
    if (size <= 0 || size > m_bytes.size() - m_end)
        return false;
    if (m_areAlgorithms && tag == kSequence) {
        if (!IsAlgorithm(size))
            return false;
        m_parts.push_back({m_end, size, m_member, true});
    } else {
        const auto* const member =
            std::find(std::begin(kMembers) + m_member, std::end(kMembers), tag);
        if (member == std::end(kMembers))
            return false;
        m_areAlgorithms = false;
        m_member = static_cast<std::size_t>(member - std::begin(kMembers)) + 1;
        m_parts.push_back({m_end, size, m_member - 1, false});
    }
    m_end += size;
    return true;
}

// With a reference, a number, parameters, operations and an identifier.
bool Parts::IsAlgorithm(int size) const {
    try {
        CCiaInfoFile::AlgorithmInfo algorithm;
        IASSCU::ReadMembers(algorithm, VC::CDerOctet(m_bytes.substr(m_end, size)));
        return algorithm.unread.empty();
    } catch (const VC::CardFrameworkException&) {
        return false;
    }
}

Parts PartsOf(const ByteVector& info) {
    return Parts(info, HeaderSize(info, 0), 0, false);
}

// ---- Repair ----
//
// RewriteInfo moves bytes to the end first. When it is cut off, they stand there twice: right one
// behind the other, as in "ABCCD" for "ABCD", or with something between them, behind content that
// can be read as it is.
//
// Other programs write from the start on. They leave the beginning of the new content, the end of
// the old one, and damage where they meet: what is whole before and behind that is kept.

// Whether it can be read, and nothing stands behind it.
bool IsWhole(const ByteVector& window) {
    const int size = CBerTlv::getBerTlvSize(window, 0);
    return size > 0 && size <= window.size() && IsFillFrom(window, size) && CanBeRead(window);
}

// Whether all lengths in it fit. It may still have members that this program can't read, which are
// nothing to repair.
bool IsWellFormed(const ByteVector& window) {
    const int size = CBerTlv::getBerTlvSize(window, 0);
    if (size <= 0 || size > window.size() || !IsFillFrom(window, size))
        return false;
    try {
        ByteVector headers;
        ByteVector values;
        CBerTlv(window.substr(0, size)).split(headers, values);
        return true;
    } catch (const VC::CardFrameworkException&) {
        return false;
    }
}

int EndOfContent(const ByteVector& window) {
    int end = window.size();
    while (end > 0 && IsFill(window[end - 1]))
        --end;
    return end;
}

// Without the bytes from there on that stand there twice; no bytes when there are none, or the rest
// isn't whole. They are as many as there are more than the length says.
ByteVector WithoutRepetition(const ByteVector& window, int start) {
    constexpr int kMostFill = 2; // that the content itself ends with
    const int surplus = EndOfContent(window) - CBerTlv::getBerTlvSize(window, 0);
    const int most = std::min(surplus + kMostFill, (window.size() - start) / 2);
    for (int length = std::max(surplus, 1); length <= most; ++length) {
        const auto* const first = window.begin() + start;
        if (!std::equal(first, first + length, first + length))
            continue;
        ByteVector info = window.substr(0, start);
        info += window.substr(start + length, window.size());
        if (IsWhole(info))
            return info;
    }
    return ByteVector();
}

ByteVector WithoutRepetition(const ByteVector& window) {
    const Parts parts = PartsOf(window);
    std::vector<int> starts = {parts.End()};
    for (const Part& part : parts.All())
        starts.insert(starts.end(), {part.start, part.start + part.size});
    for (const int start : starts) {
        const ByteVector info = WithoutRepetition(window, start);
        if (!info.empty())
            return info;
    }
    // Others don't stop where a part ends, and then it isn't always clear what stands there twice.
    std::set<ByteVector> found;
    for (int start = 0; start < window.size(); ++start)
        found.insert(WithoutRepetition(window, start));
    found.erase(ByteVector());
    return found.size() == 1 ? *found.begin() : ByteVector();
}

ByteVector Joined(const ByteVector& window, const std::vector<Part>& parts) {
    ByteVector content;
    ByteVector algorithms;
    const auto end = [&] {
        if (!algorithms.empty())
            content += WithHeader(kAlgorithms, algorithms);
        algorithms.clear();
    };
    for (const Part& part : parts) {
        if (!part.isAlgorithm)
            end();
        (part.isAlgorithm ? algorithms : content) += window.substr(part.start, part.size);
    }
    end();
    return WithHeader(kSequence, content);
}

// The parts behind the damage: the first ones that go on up to the end.
std::vector<Part> PartsBehind(const ByteVector& window, const Parts& before) {
    if (before.AreAll() || before.All().empty())
        return {};
    for (int start = before.All().back().start + 1; start < window.size(); ++start) {
        if (IsFill(window[start]))
            continue;
        const Parts behind = before.From(start);
        if (behind.AreAll())
            return behind.All();
    }
    return {};
}

ByteVector WithoutDamage(const ByteVector& window) {
    const Parts start = PartsOf(window);
    std::vector<Part> before = start.All();
    std::vector<Part> behind = PartsBehind(window, start);
    // The damage may have begun within the last one.
    if (!start.AreAll() && !before.empty() && before.back().isAlgorithm)
        before.pop_back();
    while (!before.empty()) {
        std::vector<Part> all = before;
        all.insert(all.end(), behind.begin(), behind.end());
        const ByteVector info = Joined(window, all);
        if (CanBeRead(info))
            return info;
        (behind.empty() ? before : behind).pop_back();
    }
    return ByteVector();
}

ByteVector Repaired(const ByteVector& window) {
    constexpr int kMost = 0x1000; // no card tells more of itself
    if (EndOfContent(window) > kMost)
        return window;
    const ByteVector info = WithoutRepetition(window);
    if (!info.empty())
        return info;
    return CanBeRead(window) ? window : WithoutDamage(window);
}

// ---- Writing ----

void WriteAt(CCiaFile& file, int index, const ByteVector& bytes) {
    file.setCursor(index, bytes.size());
    file.write(bytes);
}

// From where on both have the same parts up to their ends.
int StartOfRest(const ByteVector& before, const ByteVector& after) {
    const auto same = std::mismatch(
        std::make_reverse_iterator(before.end()), std::make_reverse_iterator(before.begin()),
        std::make_reverse_iterator(after.end()), std::make_reverse_iterator(after.begin()));
    const auto rest = static_cast<int>(same.first.base() - before.begin());
    for (const Part& part : PartsOf(before).All()) {
        if (part.start >= rest)
            return part.start;
    }
    return before.size();
}

} // namespace

void LoadInfo(CCiaInfoFile& file) {
    const ByteVector content = file.readTLV();
    const bool isBroken =
        !content.empty() && content[0] == kSequence && !IsWhole(content) && !IsWellFormed(content);
    file.load(isBroken ? Repaired(file.read()) : content);
}

void RewriteInfo(CCiaInfoFile file, const ByteVector& before, const ByteVector& after) {
    const CCiaPath window = file.path();
    const int growth = after.size() - before.size();
    const ByteVector content = file.read();
    const int rest = StartOfRest(before, after);
    const bool canMove =
        growth > 0 && rest + growth <= kOneCommand && after.size() <= window.length() &&
        content.substr(0, before.size()) == before && IsFillFrom(content, before.size());
    if (canMove) {
        const std::vector<Part> parts = PartsOf(before).All();
        int end = before.size();
        for (auto part = parts.rbegin(); part != parts.rend() && part->start >= rest; ++part) {
            const auto next = part + 1;
            const bool isLast = next == parts.rend() || next->start < rest;
            if (!isLast && end - next->start <= kOneCommand)
                continue;
            WriteAt(file, window.index() + part->start + growth,
                    before.substr(part->start, end - part->start));
            end = part->start;
        }
    }
    file.setCursor(window.index(), window.length());
    file.write(after, 0x00);
}

} // namespace IAS
