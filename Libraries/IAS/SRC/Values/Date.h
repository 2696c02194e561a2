// The dates of keys, certificates and PINs.
#pragma once

#include <string>

namespace IAS {

// Any numbers; all zero is no date.
struct Date {
    unsigned char second = 0;
    unsigned char minute = 0;
    unsigned char hour = 0;
    unsigned char day = 0;
    unsigned char month = 0;
    int year = 0;

    // Reads a GeneralizedTime, "20240305080706Z", or only the day it begins with. Fractions and
    // time zones are left out. A text that doesn't begin with a day, or has something else than
    // digits where the time stands, leaves the date as it was.
    Date& fromBER(const std::string& text);
    // 14 digits and a Z. Numbers that don't fit are written as the greatest one that does.
    std::string toBER() const;

    bool isSet() const {
        return second != 0 || minute != 0 || hour != 0 || day != 0 || month != 0 || year != 0;
    }
};

} // namespace IAS
