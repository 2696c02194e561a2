#include "SmartCardUtility/SRC/Values/FCI.h"

#include "CoreLib/CardFrameworkException.h"
#include "SmartCardUtility/SRC/Values/BerTLV.h"

namespace SCU {

namespace {

// The conditions are the last bytes of the answer: one for changes, and one for reading.
constexpr int kToReadFromEnd = 1;
constexpr int kToChangeFromEnd = 2;

// Without a tag when there is none.
BerTLV DataObject(const FCI& fci, const Tag& tag) {
    try {
        const BerTLV answer(fci);
        const BerTLV* const object = answer.findTag(tag);
        return object != nullptr ? *object : BerTLV();
    } catch (const VC::CardFrameworkException&) {
        return BerTLV();
    }
}

unsigned short Number(const FCI& fci, const Tag& tag) {
    const BerTLV object = DataObject(fci, tag);
    const VC::ByteVector& value = object.ValueAsByteVector();
    return value.size() < 2 ? 0 : static_cast<unsigned short>(value[0] << 8 | value[1]);
}

} // namespace

unsigned short FCI::GetFileSize() const {
    return Number(*this, 0x81);
}

unsigned short FCI::GetFileId() const {
    return Number(*this, 0x83);
}

VC::ByteVector FCI::GetFileName() const {
    return DataObject(*this, 0x84).ToByteVector();
}

int FCI::GetFDB() const {
    const BerTLV object = DataObject(*this, 0x82);
    const VC::ByteVector& value = object.ValueAsByteVector();
    return value.empty() ? -1 : value[0];
}

unsigned char FCI::ConditionToRead() const {
    return size() < kToReadFromEnd ? kNever : (*this)[size() - kToReadFromEnd];
}

unsigned char FCI::ConditionToChange() const {
    return size() < kToChangeFromEnd ? kNever : (*this)[size() - kToChangeFromEnd];
}

void FCI::ForbidChanges() {
    Replace(size() - kToChangeFromEnd, kNever);
}

int PinOf(unsigned char condition) {
    constexpr int kNumber = 0x1F;
    constexpr int kFirstPin = 0x11;
    const int number = condition & kNumber;
    return number >= kFirstPin ? number : 0;
}

} // namespace SCU
