#include "TokenPKCS15/Classes/CardLabel.h"

#include "CoreLib/ByteVectorUtils.h"
#include "SmartCardUtility/SRC/Values/BerTLV.h"
#include "TokenPKCS15/Classes/EntryFile.h"

#include <algorithm>
#include <iterator>

using VC::ByteVector;
using VC::ByteVectorBase;

namespace {

constexpr unsigned char kFlags = 0x03; // the last field that must be there

// The card's information with another label, and all else as it stands. A card may have none yet.
ByteVector WithLabel(const ByteVectorBase& info, std::string text) {
    constexpr int kLongestLabel = 32;
    constexpr unsigned char kSequence = 0x30;
    constexpr unsigned char kLabel = 0x80;
    constexpr unsigned char kBefore[] = {0x02, 0x04, 0x0C}; // version, serial number and maker
    int start = 1;
    SCU::BerTLV::ReadLength(info, start);
    const ByteVectorBase fields(start, info);
    int place = 0;
    while (std::count(std::begin(kBefore), std::end(kBefore), fields[place]) != 0)
        SCU::BerTLV(fields, place);
    int next = place;
    if (fields[place] == kLabel) {
        const int before = SCU::BerTLV(fields, next).getLength();
        text.resize(
            std::max(text.size(), static_cast<std::size_t>(std::min(before, kLongestLabel))), ' ');
    }
    ByteVector changed(ByteVectorBase(fields.begin(), place));
    changed += SCU::BerTLV(kLabel, VC::AsByteVector(text)).ToByteVector();
    changed += ByteVectorBase(next, fields);
    SCU::BerTLV whole(kSequence);
    whole.SetValue(changed);
    return whole.ToByteVector();
}

// Where the last field ends of those that are whole within the first bytes; 0 when there are too
// few of them.
int EndOfFields(const ByteVectorBase& info, int start, int length) {
    bool hasFlags = false;
    int end = start;
    for (;;) {
        const int size = SizeOfElement(ByteVectorBase(end, info));
        if (size == 0 || end + size > length)
            return hasFlags ? end : 0;
        hasFlags |= info[end] == kFlags;
        end += size;
    }
}

} // namespace

std::optional<std::vector<InfoStep>> StepsToLabel(const ByteVectorBase& file,
                                                  const std::string& label, int longestWrite) {
    const int size = SizeOfElement(file);
    const ByteVectorBase before(file.begin(), size); // what stands behind it isn't known
    ByteVector next = WithLabel(before, label);
    const int end = next.size();
    if (end > file.size())
        return std::nullopt;
    next.resize(std::max(end, size), 0);
    const ByteVectorBase change = VC::ChangeOf(before, next);
    const auto start = static_cast<int>(change.begin() - next.begin());
    if (change.empty())
        return std::vector<InfoStep>();
    if (change.size() <= longestWrite)
        return std::vector<InfoStep>{{start, ByteVector(change)}};

    // With fewer fields at first.
    int head = 1;
    SCU::BerTLV::ReadLength(next, head);
    const int shortEnd = EndOfFields(next, head, longestWrite);
    if (shortEnd == 0)
        return std::nullopt;
    ByteVector first(ByteVectorBase(next.begin(), longestWrite));
    for (int i = head - 1, left = shortEnd - head; i > 1; --i, left >>= 8)
        first.Replace(i, static_cast<unsigned char>(left));
    std::vector<InfoStep> steps = {{0, first}};
    for (int done = longestWrite; done < next.size(); done += longestWrite)
        steps.push_back({done, next.substr(done, std::min(longestWrite, next.size() - done))});
    steps.push_back({0, next.substr(0, head)});
    return steps;
}
