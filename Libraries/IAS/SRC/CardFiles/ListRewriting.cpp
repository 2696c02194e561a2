// A list's file, from its start on:
//
//     A B gap C marker c 00 ...
//
// - A, B and C are records. Bytes FF in front of them come from other programs.
// - A gap has the tag 04 and a length like a record, and anything inside.
// - A marker has the tag 02. Behind it stand copies of what is just being written elsewhere.
// - A byte 00 ends the list. What follows is old.
//
// The card may be pulled after any command, so each leaves a list without losses. One that changes
// few bytes is all it takes to change a record in its place. Where records must move, a gap goes
// through the list, with a command for each record. On the left B is deleted, on the right it grows
// and becomes X:
//
//     A B C D 00           A B C D 00
//     A C gap D 00         A B C gap D 00
//     A C D gap 00         A B gap C D 00
//     A C D 00             A X C D 00
//
// What one command can't write is copied first. Here B grows, and C is long:
//
//     A B C 00
//     A B C marker X C 00         as long as nothing has changed before the marker, B counts
//     A gap marker X C 00         one header hides B and C: now the copies count
//     A X C marker X C 00         they are there: the copies don't count any more
//     A X C 00
//
// In a gap that is long enough a long record needs no copy. It stands on both sides of what is left
// of the gap, until the header of a new one hides the second: A C gap C, then A C gap.
//
// RemoveDoubles decides in each of these states what counts, for the repair and for readers.
#include "IAS/SRC/CardFiles/ListRewriting.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/DerOctet.h"
#include "IAS/SRC/Commands/BerTlv.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <iterator>
#include <optional>
#include <set>
#include <vector>

namespace IAS {

using VC::ByteVector;
using VC::ByteVectorBase;

namespace {

constexpr int kLeastGap = 2;
constexpr int kGapHeader = 4; // at most
constexpr int kDetour = 4;

// The tags of elements that no reader takes for a record, whatever is in them.
constexpr unsigned char kGap = 0x04;
// Tells where the copies behind it belong, and how many bytes they have. Its checksum shows whether
// all is still as it was when they were made.
constexpr unsigned char kCopies = 0x02;
constexpr int kCopiesSize = 10;

using Elements = std::vector<ByteVector>;

// Others may leave filler in front of an object.
int FillerOf(const ByteVector& element) {
    return CBerTlv::nextObject(element, 0);
}

ByteVector WithoutFiller(const ByteVector& element) {
    return element.substr(FillerOf(element), element.size());
}

bool IsRecord(const ByteVector& element) {
    const unsigned char tag = element[FillerOf(element)];
    return tag != kGap && tag != kCopies;
}

// The objects of the list, each with the filler in front of it.
Elements ElementsOf(const ByteVector& list) {
    Elements elements;
    const int end = CBerTlv::endOfObjects(list);
    for (int start = 0; start < end; start += elements.back().size()) {
        const int object = CBerTlv::nextObject(list, start);
        const int size = CBerTlv::getBerTlvSize(list, static_cast<unsigned long>(object));
        elements.push_back(list.substr(start, object + size - start));
    }
    return elements;
}

ByteVector MarkerOf(const ByteVector& copies, int start, const ByteVector& before) {
    std::uint32_t sum = 2166136261;
    for (const ByteVector* const bytes : {&before, &copies}) {
        for (const unsigned char byte : *bytes)
            sum = (sum ^ byte) * 16777619;
    }
    ByteVector marker(kCopies, 1);
    marker.Append(static_cast<unsigned char>(kCopiesSize - 2));
    marker.Append(static_cast<unsigned short>(start));
    marker.Append(static_cast<unsigned short>(copies.size()));
    marker.Append(static_cast<unsigned long>(sum));
    return marker;
}

template <typename Iterator>
ByteVector Joined(Iterator first, Iterator last) {
    ByteVector bytes;
    for (; first != last; ++first)
        bytes += *first;
    return bytes;
}

int SizeOf(const Elements& elements) {
    return Joined(elements.begin(), elements.end()).size();
}

ByteVector RecordsIn(const ByteVector& list) {
    ByteVector records;
    for (const ByteVector& element : ElementsOf(list)) {
        if (IsRecord(element))
            records += element;
    }
    return records;
}

// Puts small objects together, up to that size.
Elements Grouped(const Elements& elements, int most) {
    Elements groups;
    for (const ByteVector& element : elements) {
        if (groups.empty() || groups.back().size() + element.size() > most)
            groups.push_back(element);
        else
            groups.back() += element;
    }
    return groups;
}

bool Takes(int gap, int size) {
    return size == gap || size <= gap - kLeastGap;
}

ByteVector GapHeader(int size) {
    return VC::CDerOctet::HeaderFor(kGap, size);
}

class Writer {
public:
    explicit Writer(const CCiaFile& file)
        : m_file(file), m_start(file.path().index()), m_image(m_file->read()) {}
    // Only tells what it would do with the list.
    explicit Writer(const ByteVector& list) : m_start(0), m_image(list) {}

    ByteVector List() const { return m_image.substr(0, End()); }
    void Write(const ByteVector& list);
    void WriteRecords(const ByteVector& list);
    void RemoveDoubles();
    void Repair();

private:
    int End() const { return SizeOf(ElementsOf(m_image)); }
    void ClearBehind(int end);
    void FinishMove();
    template <typename IsThere>
    void KeepCopies(int place, const Elements& copies, IsThere isThere);
    void RemoveMoved();
    int CountGaps() const;
    void RemoveGap(int number);

    void WriteMoving(int start, const ByteVector& changed, const Elements& moved, int growth);
    void CloseGap(int start, const ByteVector& changed, const Elements& moved, int gap);
    bool CanOpenGap(const Elements& moved, int gap) const;
    void OpenGap(int end, const Elements& moved, int gap);
    void PutBehind(int start, int oldSize, const ByteVector& changed);
    ByteVector Gap(int start, int size) const;

    bool HasRoomForCopy(int start, const ByteVector& elements) const;
    int PlaceForCopy(int end) const;
    void AddCopy(int place, int start, const ByteVector& records);
    void Put(int start, const ByteVector& elements);
    void PutHidden(int start, const ByteVector& elements);
    ByteVectorBase Changes(int start, const ByteVector& bytes) const;
    void Send(int start, const ByteVector& bytes);

    std::optional<CCiaFile> m_file;
    const int m_start;
    ByteVector m_image;
};

void Writer::Write(const ByteVector& list) {
    const Elements before = ElementsOf(m_image);
    const Elements after = ElementsOf(list);
    const int oldSize = SizeOf(before);
    // What lies behind the list would become part of it.
    ClearBehind(oldSize);

    const auto [oldFirst, newFirst] =
        std::mismatch(before.begin(), before.end(), after.begin(), after.end());
    const auto [oldLast, newLast] =
        std::mismatch(before.rbegin(), std::make_reverse_iterator(oldFirst), after.rbegin(),
                      std::make_reverse_iterator(newFirst));
    const int start = Joined(before.begin(), oldFirst).size();
    const int growth = list.size() - oldSize;
    const Elements unchanged(newLast.base(), after.end());
    const ByteVector changed = Joined(newFirst, newLast.base());
    if (growth == 0)
        Put(start, changed);
    else
        WriteMoving(start, changed, unchanged, growth);
    ClearBehind(End());
}

void Writer::ClearBehind(int end) {
    Send(end, ByteVector(static_cast<unsigned char>(0x00), m_image.size() - end));
}

void Writer::WriteMoving(int start, const ByteVector& changed, const Elements& moved, int growth) {
    ByteVector rest = changed;
    rest += Joined(moved.begin(), moved.end());
    const int newSize = rest.size();
    rest.resize(std::max(newSize, newSize - growth), 0x00);
    // What moves with one command: behind it goes the header of a gap, before it a whole one.
    const int most = kOneCommand - std::max(growth, kGapHeader);
    const bool isEachOneCommand = std::all_of(
        moved.begin(), moved.end(), [&](const ByteVector& each) { return each.size() <= most; });
    const bool isSmallest = std::abs(growth) < kLeastGap;
    const bool isBehindAll = moved.empty() && growth > 0;
    if (isBehindAll || Changes(start, rest).size() <= kOneCommand ||
        ((isSmallest || !isEachOneCommand) && HasRoomForCopy(start, rest)))
        return Put(start, rest);
    const int oldSize = changed.size() - growth;
    if (isSmallest) {
        // No gap is as small as that: a larger one comes first, and goes with the change.
        const ByteVector before = List();
        if (!CanOpenGap(ElementsOf(before.substr(start, before.size())), kDetour))
            return PutBehind(start, oldSize, changed);
        ByteVector widened = before.substr(0, start);
        widened += Gap(start, kDetour);
        widened += before.substr(start, before.size());
        ByteVector list = before.substr(0, start);
        list += rest.substr(0, newSize);
        Write(widened);
        return Write(list);
    }
    const Elements groups = Grouped(moved, most);
    if (growth < 0)
        return CloseGap(start, changed, groups, -growth);
    Elements all = groups;
    all.push_back(changed);
    if (!CanOpenGap(all, growth))
        return PutBehind(start, oldSize, changed);
    OpenGap(start + newSize, groups, growth);
    Put(start, changed);
}

// Moves objects towards the start, group by group, over a gap that takes the place of each.
void Writer::CloseGap(int start, const ByteVector& changed, const Elements& moved, int gap) {
    if (!changed.empty()) {
        ByteVector smaller = changed;
        smaller += Gap(start + changed.size(), gap);
        if (Changes(start, smaller).size() > kOneCommand && !HasRoomForCopy(start, smaller)) {
            // What follows the change may be where it was.
            ByteVector aligned = Gap(start, gap);
            aligned += changed;
            VC::Require(Changes(start, aligned).size() <= kOneCommand, VC::ExcCardFull);
            return Put(start, aligned);
        }
        Put(start, smaller);
        start += changed.size();
    }
    for (const ByteVector& element : moved) {
        const int end = start + element.size();
        ByteVector swapped = element;
        swapped += Gap(end, gap);
        if (Changes(start, swapped).size() > kOneCommand) {
            Send(start, GapHeader(gap));
            if (element.size() <= gap - kLeastGap) {
                ByteVector filled = element;
                filled += Gap(end, gap - element.size());
                Put(start, filled);
                swapped = element;
                swapped += Gap(end, gap);
            } else if (!HasRoomForCopy(start, swapped)) {
                return;
            }
        }
        Put(start, swapped);
        start = end;
    }
    Put(start, ByteVector(static_cast<unsigned char>(0x00), gap));
}

bool Writer::CanOpenGap(const Elements& moved, int gap) const {
    int largest = 0;
    for (const ByteVector& element : moved)
        largest = std::max(largest, element.size());
    const int room = m_image.size() - End() - gap;
    return room >= 0 && (largest <= kOneCommand - gap || room >= kCopiesSize + largest);
}

// The other way round, the last one first.
void Writer::OpenGap(int end, const Elements& moved, int gap) {
    for (auto element = moved.rbegin(); element != moved.rend(); ++element) {
        const int start = end - element->size() - gap;
        ByteVector pair = Gap(start, gap);
        pair += *element;
        Put(start, pair);
        end -= element->size();
    }
}

// Leaves the others where they are.
void Writer::PutBehind(int start, int oldSize, const ByteVector& changed) {
    const int place = End();
    if (oldSize == 0)
        return PutHidden(place, changed);
    VC::Require(place + kCopiesSize + changed.size() <= m_image.size(), VC::ExcCardFull);
    AddCopy(place, start, changed);
    Send(start, GapHeader(oldSize));
    Repair();
}

// Keeps the bytes that are there, so that they needn't be sent.
ByteVector Writer::Gap(int start, int size) const {
    ByteVector gap = m_image.substr(start, size);
    gap.ReplacetAtByteVector(0, GapHeader(size));
    return gap;
}

// Where copies go while objects are written that end there: behind those, and behind the list.
int Writer::PlaceForCopy(int end) const {
    const int listEnd = End();
    return end <= listEnd ? listEnd : std::max(end, listEnd + kLeastGap);
}

bool Writer::HasRoomForCopy(int start, const ByteVector& elements) const {
    return PlaceForCopy(start + elements.size()) + kCopiesSize + RecordsIn(elements).size() <=
           m_image.size();
}

void Writer::AddCopy(int place, int start, const ByteVector& records) {
    const int end = End();
    ByteVector list = m_image.substr(0, place);
    if (place > end)
        list.ReplacetAtByteVector(end, GapHeader(place - end));
    ByteVector copies = MarkerOf(records, start, list);
    copies += records;
    // Ends the list where older copies were.
    if (place + copies.size() < m_image.size())
        copies.Append(static_cast<unsigned char>(0x00));
    if (place == end)
        return PutHidden(place, copies);
    Send(place, copies);
    Send(end, GapHeader(place - end));
}

// Writes whole objects in the place of whole objects.
void Writer::Put(int start, const ByteVector& elements) {
    if (elements.empty() || elements[0] == 0x00 || Changes(start, elements).size() <= kOneCommand)
        return Send(start, elements);
    if (RecordsIn(m_image.substr(start, elements.size())).empty()) {
        if (m_image[start] != 0x00)
            Send(start, GapHeader(elements.size()));
        return PutHidden(start, elements);
    }
    VC::Require(HasRoomForCopy(start, elements), VC::ExcCardFull);
    const int place = PlaceForCopy(start + elements.size());
    ByteVector padded = elements;
    padded.resize(std::max(elements.size(), place == End() ? 0 : place - start), 0x00);
    AddCopy(place, start, RecordsIn(elements));
    Send(start, GapHeader(padded.size()));
    PutHidden(start, padded);
    Send(place, ByteVector(static_cast<unsigned char>(0x00), kCopiesSize));
}

// Where no record is: until the start is written, what is there hides the rest.
void Writer::PutHidden(int start, const ByteVector& elements) {
    Send(start + kOneCommand, elements.substr(kOneCommand, elements.size()));
    Send(start, elements.substr(0, kOneCommand));
}

// What the card hasn't there yet.
ByteVectorBase Writer::Changes(int start, const ByteVector& bytes) const {
    return VC::ChangeOf(m_image.substr(start, bytes.size()), bytes);
}

void Writer::Send(int start, const ByteVector& bytes) {
    const ByteVectorBase changes = Changes(start, bytes);
    if (changes.empty())
        return;
    const int index = start + static_cast<int>(changes.begin() - bytes.begin());
    if (m_file) {
        m_file->setCursor(m_start + index, changes.size());
        m_file->write(changes);
    }
    m_image.ReplacetAtByteVector(index, changes);
}

// ---- After a change that was cut off ----

// Makes a gap of the copies, once what they are copies of is there.
void Writer::FinishMove() {
    const Elements elements = ElementsOf(m_image);
    const auto marker = std::find_if(elements.begin(), elements.end(), [](const ByteVector& each) {
        return each[0] == kCopies && each.size() == kCopiesSize;
    });
    if (marker == elements.end())
        return;
    const auto numberAt = [&](int index) { return (*marker)[index] << 8 | (*marker)[index + 1]; };
    const int place = Joined(elements.begin(), marker).size();
    int start = 0;
    auto moved = elements.begin();
    while (moved != marker && start != numberAt(2))
        start += (moved++)->size();
    const ByteVector copies = m_image.substr(place + kCopiesSize, numberAt(4));
    const Elements records = ElementsOf(copies);
    const auto isThere = [&](const ByteVector& copy) {
        return std::find(elements.begin(), marker, copy) != marker;
    };

    const bool areWhole = SizeOf(records) == copies.size();
    const bool areThere = areWhole && std::all_of(records.begin(), records.end(), isThere);
    if (!areThere && *marker != MarkerOf(copies, start, m_image.substr(0, place))) {
        const bool belongThere =
            areWhole && moved != marker && !IsRecord(*moved) && Takes(moved->size(), copies.size());
        if (!belongThere)
            return KeepCopies(place, records, isThere);
        ByteVector finished = copies;
        if (copies.size() < moved->size())
            finished += Gap(start + copies.size(), moved->size() - copies.size());
        PutHidden(start, finished);
    }
    Send(place, GapHeader(kCopiesSize + copies.size()));
}

// Others have changed the list meanwhile: only what is there twice goes.
template <typename IsThere>
void Writer::KeepCopies(int place, const Elements& copies, IsThere isThere) {
    int start = place + kCopiesSize;
    for (const ByteVector& copy : copies) {
        if (isThere(copy))
            Send(start, GapHeader(copy.size()));
        start += copy.size();
    }
    Send(place, GapHeader(kCopiesSize));
}

int Writer::CountGaps() const {
    const Elements elements = ElementsOf(m_image);
    return static_cast<int>(std::count_if(elements.begin(), elements.end(), std::not_fn(IsRecord)));
}

// With those that follow it.
void Writer::RemoveGap(int number) {
    Elements elements = ElementsOf(m_image);
    auto gap = elements.begin();
    while (IsRecord(*gap) || number-- > 0)
        ++gap;
    elements.erase(gap, std::find_if(gap, elements.end(), IsRecord));
    Write(Joined(elements.begin(), elements.end()));
}

// What takes more than one command to move over a gap stands on both sides of what is left of that
// in the end.
void Writer::RemoveMoved() {
    const Elements elements = ElementsOf(m_image);
    int start = 0;
    for (std::size_t i = 0; i + 2 < elements.size(); ++i) {
        start += elements[i].size();
        const ByteVector& gap = elements[i + 1];
        const ByteVector& behind = elements[i + 2];
        const bool isLarge = behind.size() > kOneCommand - kGapHeader;
        if (!IsRecord(gap) && IsRecord(behind) && isLarge && behind == elements[i])
            Send(start, GapHeader(gap.size() + behind.size()));
    }
}

// Gives each record that stays one place only, and so decides whether a changed one is the old or
// the new one.
void Writer::RemoveDoubles() {
    FinishMove();
    RemoveMoved();
}

void Writer::Repair() {
    RemoveDoubles();
    Elements elements = ElementsOf(m_image);
    while (!elements.empty() && !IsRecord(elements.back()))
        elements.pop_back();
    ClearBehind(SizeOf(elements));
    int kept = 0; // that there is no room for closing
    for (int count = CountGaps(); count > kept; count = CountGaps()) {
        RemoveGap(kept);
        if (CountGaps() >= count)
            ++kept;
    }
}

// Others may have left filler between the records, which stays where it is if there is room for it.
void Writer::WriteRecords(const ByteVector& list) {
    const Elements before = ElementsOf(m_image);
    Elements elements = ElementsOf(list);
    for (ByteVector& element : elements) {
        const auto same = std::find_if(before.begin(), before.end(), [&](const ByteVector& each) {
            return WithoutFiller(each) == element;
        });
        if (same != before.end())
            element = *same;
    }
    if (SizeOf(elements) <= m_image.size())
        return Write(Joined(elements.begin(), elements.end()));
    int start = 0;
    for (const ByteVector& element : before) {
        if (FillerOf(element) >= kLeastGap)
            Send(start, GapHeader(FillerOf(element)));
        start += element.size();
    }
    Repair();
    Write(list);
}

} // namespace

ByteVector RewriteList(const CCiaFile& file, const ByteVector& list) {
    VC::Require(list.size() <= file.path().length(), VC::ExcFileFull);
    Writer writer(file);
    const ByteVector before = writer.List();
    try {
        writer.WriteRecords(list);
    } catch (...) {
        try {
            // The cache has no content of the file now, and the card is asked what it has taken.
            Writer again(file);
            again.Repair();
            again.Write(before);
        } catch (...) { // the first failure tells more
        }
        throw;
    }
    return writer.List();
}

ByteVector RepairList(const CCiaFile& file) {
    Writer writer(file);
    writer.Repair();
    return writer.List();
}

bool HasRemains(const ByteVector& list) {
    const Elements elements = ElementsOf(list);
    return !std::all_of(elements.begin(), elements.end(), IsRecord);
}

std::set<int> FindRemains(const ByteVector& list) {
    if (!HasRemains(list))
        return {};
    Writer writer(list);
    writer.RemoveDoubles();
    const Elements left = ElementsOf(writer.List());
    std::multiset<ByteVector> staying(left.begin(), left.end());
    std::set<int> remains;
    int number = 0;
    for (const ByteVector& element : ElementsOf(list)) {
        const auto same = staying.find(element);
        if (!IsRecord(element) || same == staying.end())
            remains.insert(number);
        else
            staying.erase(same);
        ++number;
    }
    return remains;
}

int FindGap(const ByteVector& list, int size) {
    const Elements elements = ElementsOf(list);
    const auto found = std::find_if(elements.begin(), elements.end(), [&](const ByteVector& each) {
        return each[0] == kGap && Takes(each.size(), size);
    });
    return found != elements.end() ? static_cast<int>(found - elements.begin()) : -1;
}

} // namespace IAS
