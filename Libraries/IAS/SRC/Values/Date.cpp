/*
 * Converts dates to and from GeneralizedTime text by the position of the digits. Whether a month
 * or an hour exists isn't checked.
 */
#include "IAS/SRC/Values/Date.h"

#include <algorithm>
#include <string_view>

namespace IAS {

namespace {

constexpr std::size_t kDayDigits = 8;
constexpr std::size_t kAllDigits = 14;
constexpr int kMaxYear = 9999;

std::string Digits(int number, std::size_t count) {
    // Digits(7, 2) gives "07". A number with more digits than count would make the subtraction
    // wrap around, so toBER limits its numbers first.
    const std::string digits = std::to_string(number);
    return std::string(count - digits.size(), '0') + digits;
}

} // namespace

Date& Date::fromBER(const std::string& text) {
    if (text.size() < kDayDigits)
        return *this;
    // A text between the two lengths counts as a day: of "202403050807" the first eight digits are
    // taken.
    const auto digits =
        std::string_view(text).substr(0, text.size() < kAllDigits ? kDayDigits : kAllDigits);
    if (digits.find_first_not_of("0123456789") != digits.npos)
        return *this;
    // Positions behind the digits give 0, so a mere day clears an earlier time.
    const auto pair = [&](std::size_t position) {
        return position < digits.size() ? static_cast<unsigned char>((digits[position] - '0') * 10 +
                                                                     (digits[position + 1] - '0'))
                                        : static_cast<unsigned char>(0);
    };
    year = pair(0) * 100 + pair(2);
    month = pair(4);
    day = pair(6);
    hour = pair(8);
    minute = pair(10);
    second = pair(12);
    return *this;
}

std::string Date::toBER() const {
    // A negative year becomes 9999 too.
    std::string text = Digits(year < 0 || year > kMaxYear ? kMaxYear : year, 4);
    for (const int number : {month, day, hour, minute, second})
        text += Digits(std::min(number, 99), 2);
    return text + 'Z';
}

} // namespace IAS
