#include "IAS/SRC/Card/ListRewriting.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/BerTlv.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <vector>

namespace IAS {

using VC::ByteVector;

namespace {

// What any card takes in one command, also through a channel: it writes all of it or nothing.
constexpr int kOneCommand = 200;
constexpr unsigned char kFiller = 0x04; // the tag of an OCTET STRING
constexpr int kDetour = 4;

// The objects up to the first byte that begins none.
std::vector<ByteVector> Elements(const ByteVector& list) {
    std::vector<ByteVector> elements;
    int start = 0;
    while (start < list.size() && list[start] != 0x00 && list[start] != 0xFF) {
        const int size = CBerTlv::getBerTlvSize(list, static_cast<unsigned long>(start));
        if (size <= 0 || size > list.size() - start)
            break;
        elements.push_back(list.substr(start, size));
        start += size;
    }
    return elements;
}

int SizeOf(const std::vector<ByteVector>& elements) {
    int size = 0;
    for (const ByteVector& element : elements)
        size += element.size();
    return size;
}

// Puts small objects together, up to that size.
std::vector<ByteVector> Joined(const std::vector<ByteVector>& elements, int most) {
    std::vector<ByteVector> groups;
    for (const ByteVector& element : elements) {
        if (groups.empty() || groups.back().size() + element.size() > most)
            groups.push_back(element);
        else
            groups.back() += element;
    }
    return groups;
}

// The start of an element of that size, at least 2, that no reader takes for a record, whatever
// follows.
ByteVector FillerHeader(int size) {
    ByteVector header(kFiller, 1);
    if (size < 0x80 + 2) {
        header.Append(static_cast<unsigned char>(size - 2));
    } else if (size < 0x100 + 3) {
        header.Append(static_cast<unsigned char>(0x81));
        header.Append(static_cast<unsigned char>(size - 3));
    } else {
        header.Append(static_cast<unsigned char>(0x82));
        header.Append(static_cast<unsigned short>(size - 4));
    }
    return header;
}

class Writer {
public:
    explicit Writer(const CCiaFile& file)
        : m_file(file), m_start(file.path().index()), m_image(m_file.read()) {}

    ByteVector List() const { return m_image.substr(0, SizeOf(Elements(m_image))); }
    void Write(const ByteVector& list);

private:
    struct Range {
        int index;
        int length;
    };

    void CloseGap(int start, const ByteVector& changed, const std::vector<ByteVector>& moved,
                  int gap);
    void OpenGap(int end, const std::vector<ByteVector>& moved, int gap);
    ByteVector Filler(int start, int size) const;
    void Put(int start, const ByteVector& elements);
    Range Changes(int start, const ByteVector& bytes) const;
    void Send(int start, const ByteVector& bytes);

    CCiaFile m_file;
    const int m_start;
    ByteVector m_image;
};

void Writer::Write(const ByteVector& list) {
    const std::vector<ByteVector> before = Elements(m_image);
    const std::vector<ByteVector> after = Elements(list);
    const int oldSize = SizeOf(before);
    // What lies behind the list would become part of it.
    Send(oldSize, ByteVector(static_cast<unsigned char>(0x00), m_image.size() - oldSize));

    const auto [oldFirst, newFirst] =
        std::mismatch(before.begin(), before.end(), after.begin(), after.end());
    const auto [oldLast, newLast] =
        std::mismatch(before.rbegin(), std::make_reverse_iterator(oldFirst), after.rbegin(),
                      std::make_reverse_iterator(newFirst));
    const int start = SizeOf({before.begin(), oldFirst});
    const int growth = list.size() - oldSize;
    // What moves with one command: behind it goes the start of a filler, before it a whole one.
    constexpr int kFillerHeader = 4;
    const std::vector<ByteVector> unchanged =
        Joined({newLast.base(), after.end()}, kOneCommand - std::max(growth, kFillerHeader));
    if (unchanged.empty() || std::abs(growth) == 1) {
        ByteVector rest = list.substr(start, list.size());
        rest.resize(std::max(oldSize, list.size()) - start, 0x00);
        const bool isOneCommand = Changes(start, rest).length <= kOneCommand;
        if (unchanged.empty() || isOneCommand || oldSize + kDetour > m_image.size())
            return Put(start, rest);
        // No filler is as small as that gap: a larger one comes first, and goes with the change.
        ByteVector widened = m_image.substr(0, start);
        widened += Filler(start, kDetour);
        widened += m_image.substr(start, oldSize - start);
        Write(widened);
        return Write(list);
    }
    const ByteVector changed = list.substr(start, list.size() - SizeOf(unchanged) - start);
    if (growth < 0)
        return CloseGap(start, changed, unchanged, -growth);
    if (growth > 0)
        OpenGap(list.size(), unchanged, growth);
    Put(start, changed);
}

// Moves objects towards the start, group by group, over a filler that takes the place of each.
void Writer::CloseGap(int start, const ByteVector& changed, const std::vector<ByteVector>& moved,
                      int gap) {
    const auto put = [&](ByteVector element) {
        const int end = start + element.size();
        element += Filler(end, gap);
        Put(start, element);
        start = end;
    };
    if (!changed.empty())
        put(changed);
    for (const ByteVector& element : moved)
        put(element);
    Put(start, ByteVector(static_cast<unsigned char>(0x00), gap));
}

// The other way round, the last one first.
void Writer::OpenGap(int end, const std::vector<ByteVector>& moved, int gap) {
    for (auto element = moved.rbegin(); element != moved.rend(); ++element) {
        const int start = end - element->size() - gap;
        ByteVector pair = Filler(start, gap);
        pair += *element;
        Put(start, pair);
        end -= element->size();
    }
}

// Keeps the bytes that are there, so that they needn't be sent.
ByteVector Writer::Filler(int start, int size) const {
    ByteVector filler = m_image.substr(start, size);
    filler.ReplacetAtByteVector(0, FillerHeader(size));
    return filler;
}

// Writes whole objects in the place of whole objects.
void Writer::Put(int start, const ByteVector& elements) {
    if (Changes(start, elements).length > kOneCommand) {
        // Until the start is written one filler hides the rest, unless no object begins here.
        if (m_image[start] != 0x00)
            Send(start, FillerHeader(elements.size()));
        Send(start + kOneCommand, elements.substr(kOneCommand, elements.size()));
        Send(start, elements.substr(0, kOneCommand));
    } else {
        Send(start, elements);
    }
}

// From the first byte that differs to the last one.
Writer::Range Writer::Changes(int start, const ByteVector& bytes) const {
    int first = 0;
    int end = bytes.size();
    while (first < end && bytes[first] == m_image[start + first])
        ++first;
    while (end > first && bytes[end - 1] == m_image[start + end - 1])
        --end;
    return {first, end - first};
}

void Writer::Send(int start, const ByteVector& bytes) {
    const Range changes = Changes(start, bytes);
    if (changes.length == 0)
        return;
    const int index = start + changes.index;
    const ByteVector changed = bytes.substr(changes.index, changes.length);
    m_file.setCursor(m_start + index, changes.length);
    m_file.write(changed);
    m_image.ReplacetAtByteVector(index, changed);
}

} // namespace

void RewriteList(const CCiaFile& file, const ByteVector& list) {
    VC::Require(list.size() <= file.path().length(), VC::ExcFileFull);
    Writer writer(file);
    const ByteVector before = writer.List();
    try {
        writer.Write(list);
    } catch (...) {
        try {
            // The cache has no content of the file now, and the card is asked what it has taken.
            Writer(file).Write(before);
        } catch (...) { // the first failure tells more
        }
        throw;
    }
}

int FindRemains(const ByteVector& list) {
    const std::vector<ByteVector> elements = Elements(list);
    const auto found = std::find_if(elements.begin(), elements.end(),
                                    [](const ByteVector& each) { return each[0] == kFiller; });
    return found != elements.end() ? static_cast<int>(found - elements.begin()) : -1;
}

} // namespace IAS
