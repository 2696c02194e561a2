#include "SmartCardUtility/SRC/Values/PinForm.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace SCU {

using VC::ByteVectorBase;

namespace {

struct Type {
    bool hasDigitsOnly;
    int charactersInByte;
};
constexpr Type kTypes[] = {
    {true, 2},  // BCD
    {true, 1},  // digits in ASCII
    {false, 1}, // UTF-8
    {true, 1},  // BCD with one digit in a byte
    {true, 2},  // a block of ISO 9564-1
};

Type TypeOf(const PinForm& form) {
    const bool isKnown = form.type >= 0 && form.type < static_cast<int>(std::size(kTypes));
    return isKnown ? kTypes[form.type] : Type{false, 1};
}

bool IsDigit(unsigned char byte) {
    return byte >= '0' && byte <= '9';
}

bool BeginsCharacter(unsigned char byte) {
    return (byte & 0xC0) != 0x80;
}

// Programs may fill up PINs themselves.
ByteVectorBase WithoutPadding(const ByteVectorBase& pin, unsigned char padding) {
    int length = pin.size();
    while (length > 0 && pin[length - 1] == padding)
        --length;
    return {pin.begin(), length};
}

} // namespace

bool PinForm::TakesCharactersOf(const ByteVectorBase& pin) const {
    return !TypeOf(*this).hasDigitsOnly ||
           std::all_of(pin.begin(), pin.begin() + pin.size(), IsDigit);
}

bool PinForm::CanBe(const ByteVectorBase& pin, bool isChosen) const {
    const ByteVectorBase value = WithoutPadding(pin, padding);
    if (!TakesCharactersOf(value))
        return false;
    const std::int64_t room = std::int64_t{storedLength} * TypeOf(*this).charactersInByte;
    const bool hasRoom = room > 0 && room >= std::max(minLength, maxLength);
    const bool hasMax = maxLength > 0 && maxLength >= minLength;
    const bool hasMin = (hasMax || maxLength <= 0) && (room <= 0 || room >= minLength);
    const auto characters =
        std::count_if(value.begin(), value.begin() + value.size(), BeginsCharacter);
    return (!hasRoom || value.size() <= room) && (!hasMax || characters <= maxLength) &&
           (!isChosen || !hasMin || pin.size() >= minLength);
}

} // namespace SCU
