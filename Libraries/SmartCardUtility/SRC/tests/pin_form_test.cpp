/*
 * Runs a table of PIN records and PINs through PinForm::CanBe, twice per row. With false it asks
 * whether the PIN could be the one on the card, with true whether it could be chosen as a new one.
 * That is why "12" with a minimum of 4 passes the first question and fails the second.
 */
#include "SmartCardUtility/SRC/Values/PinForm.h"

#include <gtest/gtest.h>

#include <string>

using SCU::PinForm;

// A PIN that is right must never be refused, whatever its record says.
TEST(PinForm, ExcludesOnlyWhatTheCardCannotHave) {
    // The order matters, because the values are the type numbers in the records. The last row's 7
    // is none of them, and then even letters pass.
    enum { Bcd, Digits, Utf8, HalfBcd, Iso9564 };
    // The stored length counts bytes and the longest counts characters: "Grün1234" has 8
    // characters in 9 bytes, so it fits 16 stored bytes but not 8. Bcd packs two digits into a
    // byte, so 4 bytes hold 8 digits. Where the lengths contradict each other, the more generous
    // reading wins: with 6, 8, 4 a PIN of 5 digits may be chosen, and only 9 are too many.
    const struct {
        PinForm form; // type, shortest, stored, longest
        std::string pin;
        bool canBe;
        bool canBeChosen;
    } cases[] = {
        {{Digits, 4, 8, 8}, "1234", true, true},
        {{Digits, 4, 8, 8}, "12345678", true, true},
        {{Digits, 4, 8, 8}, "123456789", false, false},
        {{Digits, 4, 8, 8}, "12", true, false},
        {{Digits, 4, 8, 8}, "abcd", false, false},
        {{Digits, 4, 8, 8}, "1234\n", false, false},
        {{Digits, 4, 8, 8}, "1234\xff\xff\xff\xff", true, true}, // filled up by the program
        {{Digits, 4, 8, 8, '0'}, "1000", true, true},
        {{Bcd, 4, 4, 8}, "12345678", true, true},
        {{Bcd, 4, 4, 0}, "123456789", false, false},
        {{Bcd, 4, 4, 8}, "12ab", false, false},
        {{HalfBcd, 4, 8, 8}, "abcd", false, false},
        {{Iso9564, 4, 8, 12}, "123456789012", true, true},
        {{Iso9564, 4, 8, 12}, "abcd", false, false},
        {{Utf8, 4, 16, 8}, "Gr\xc3\xbcn1234", true, true}, // 8 characters
        {{Utf8, 4, 16, 8}, "Gr\xc3\xbcn12345", false, false},
        {{Utf8, 4, 8, 8}, "Gr\xc3\xbcn1234", false, false},
        {{Utf8, 4, 8, 8}, "Gr\xfcn1", true, true}, // as other programs encode it
        // Not all records have all lengths, and some contradict themselves.
        {{Digits, 4, 0, 0}, "123456789012", true, true},
        {{Digits, 4, 0, 8}, "123456789", false, false},
        {{Digits, 4, 8, -1}, "123456789", false, false},
        {{Digits, 6, 8, 4}, "12345", true, true},
        {{Digits, 6, 8, 4}, "123456789", false, false},
        {{Digits, 6, 4, 8}, "12345", true, true},
        {{Digits, 6, 4, 8}, "12345678", true, true},
        {{Digits, 4, 0x7fffffff, 0x7fffffff}, "1234", true, true},
        {{7, 4, 8, 8}, "abcd", true, true},
    };
    for (const auto& each : cases) {
        const VC::ByteVectorBase pin(reinterpret_cast<const unsigned char*>(each.pin.data()),
                                     static_cast<int>(each.pin.size()));
        const auto name = testing::Message()
                          << each.pin << " of " << each.form.type << " " << each.form.minLength
                          << " " << each.form.storedLength << " " << each.form.maxLength;
        EXPECT_EQ(each.form.CanBe(pin, false), each.canBe) << name;
        EXPECT_EQ(each.form.CanBe(pin, true), each.canBeChosen) << name;
    }
}
