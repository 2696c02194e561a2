/*
 * Checks how values are converted from and to the bytes of a card: dates, big-endian numbers and
 * the password made from the lines of an MRZ. The tests compare with fixed results and also pin
 * down what unusable input does. A refused date text leaves the old value, a number that is too
 * large throws, and an MRZ line of the wrong length gives an empty result.
 */
#include "IAS/SRC/Values/BigEndian.h"
#include "IAS/SRC/Values/Date.h"
#include "IAS/SRC/Values/Hex.h"
#include "IAS/SRC/Values/Mrz.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/tests/FailureOf.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using test::FailureOf;
using VC::AsByteVector;
using VC::ByteVector;

TEST(Date, ReadsAndWritesGeneralizedTimes) {
    // Fractions and time zones are dropped, not applied: 08:07:06.5+0100 stays 08:07:06. With 13
    // digits the time is incomplete, so the date counts and the time becomes zero; with 7 digits
    // nothing is taken.
    const struct {
        const char* text;
        const char* written;
    } cases[] = {
        {"20240305080706Z", "20240305080706Z"},
        {"20240305080706", "20240305080706Z"},
        {"20240305080706.5+0100", "20240305080706Z"},
        {"20240305", "20240305000000Z"},
        {"2024030508070", "20240305000000Z"},
        {"99999999999999Z", "99999999999999Z"},
        {"2024030", "20011231235958Z"},
        {"", "20011231235958Z"},
        {"2024-03-05", "20011231235958Z"},
        {"202403050807 6Z", "20011231235958Z"},
    };
    for (const auto& [text, written] : cases) {
        // Starts from a full date, from second to year, so that a refused text shows as
        // 20011231235958Z and a leftover time would be seen.
        IAS::Date date{58, 59, 23, 31, 12, 2001};
        EXPECT_EQ(date.fromBER(text).toBER(), written) << text;
    }
    EXPECT_EQ(IAS::Date().toBER(), "00000000000000Z");
    // Each field is held to its width: 255 and 100 become 99, and a year of -1 or 10000 becomes
    // 9999.
    EXPECT_EQ((IAS::Date{255, 100, 99, 9, 1, -1}.toBER()), "99990109999999Z");
    EXPECT_EQ((IAS::Date{0, 0, 0, 0, 0, 10000}.toBER()), "99990000000000Z");
    EXPECT_FALSE(IAS::Date().isSet());
    EXPECT_TRUE(IAS::Date{1}.isSet());
}

TEST(BigEndian, RefusesWhatDoesNotFit) {
    const auto number = [](const char* hex) {
        return VC::BigEndianToInt<unsigned long>(ByteVector(hex));
    };
    EXPECT_EQ(number(""), 0U);
    EXPECT_EQ(number("010001"), 65537U);
    // Nine bytes fit as long as the first is zero; with a leading 1 the number needs 65 bits.
    EXPECT_EQ(number("00FEDCBA9876543210"), 0xFEDCBA9876543210U);
    EXPECT_EQ(FailureOf([&] { number("010000000000000000"); }), VC::ExcFail);
}

// The examples of ICAO Doc 9303.
TEST(Mrz, GivesThePasswordOfBothFormats) {
    const std::string card1 = "I<UTOD23145890<7349<<<<<<<<<<<";
    const std::string card2 = "3407127M9507122UTO<<<<<<<<<<<2";
    const std::string card3 = "STEVENSON<<PETER<JOHN<<<<<<<<<";
    const std::string passport1 = "P<UTOERIKSSON<<ANNA<MARIA<<<<<<<<<<<<<<<<<<<";
    const std::string passport2 = "L898902C<3UTO6908061F9406236ZE184226B<<<<<14";
    const auto ofCard = [](const std::string& a, const std::string& b, const std::string& c) {
        return IAS::ByteVectorToHex(
            IAS::getDataFromId1MRZ(AsByteVector(a), AsByteVector(b), AsByteVector(c)));
    };
    const auto ofPassport = [](const std::string& a, const std::string& b) {
        return IAS::ByteVectorToHex(IAS::getDataFromId3MRZ(AsByteVector(a), AsByteVector(b)));
    };
    EXPECT_EQ(ofCard(card1, card2, card3), "AC7AD9A6BB76C6D1DFD3253916E2B841BD97C91F");
    EXPECT_EQ(ofPassport(passport1, passport2), "239AB9CB282DAF66231DC5A4DF6BFBAEDF477565");

    // The lines must have exactly 30 characters on a card and 44 in a passport; one more or less
    // gives nothing.
    EXPECT_EQ(ofCard(card1, card2, card3.substr(1)), "");
    EXPECT_EQ(ofCard(card1 + "<", card2, card3), "");
    EXPECT_EQ(ofPassport(passport1.substr(1), passport2), "");
    EXPECT_EQ(ofPassport(passport1, passport2 + "<"), "");
}

} // namespace
