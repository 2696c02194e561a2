/*
 * Checks that numeric_cast returns a value that fits in the target type unchanged, and otherwise
 * throws overflow_error above the range and underflow_error below it.
 */
#include "CoreLib/numeric_cast.h"

#include <gtest/gtest.h>

#include <climits>

namespace {

enum class Tag { Small = 0x7F, Large = 0x7F49 };

// From is deduced from the argument. An exception of another type isn't caught, so it fails the
// test as well.
template <typename Error, typename To, typename From>
void ExpectRefused(From value) {
    try {
        numeric_cast<To>(value);
        ADD_FAILURE() << "not refused";
    } catch (const Error& error) {
        EXPECT_STREQ(error.what(), "scu::numeric_cast failed");
    }
}

} // namespace

TEST(NumericCast, KeepsTheValueOrThrows) {
    EXPECT_EQ((SCU::numeric_cast<unsigned char, int>(255)), 255);
    EXPECT_EQ((numeric_cast<int, unsigned long>(INT_MAX)), INT_MAX);
    EXPECT_EQ(numeric_cast<int>(static_cast<long>(INT_MIN)), INT_MIN);
    EXPECT_EQ(numeric_cast<signed char>(-128L), -128);
    EXPECT_EQ(numeric_cast<unsigned long>(ULONG_MAX), ULONG_MAX);
    EXPECT_EQ(numeric_cast<unsigned char>(Tag::Small), 0x7F);

    ExpectRefused<std::overflow_error, unsigned char>(256);
    ExpectRefused<std::overflow_error, unsigned char>(Tag::Large);
    ExpectRefused<std::overflow_error, int>(1UL << 31);
    // Cutting this down to 32 bits would give a harmless 5, so a check made after the conversion
    // would miss it.
    ExpectRefused<std::overflow_error, int>((1UL << 32) + 5);
    ExpectRefused<std::overflow_error, long>(ULONG_MAX);
    ExpectRefused<std::underflow_error, unsigned char>(-1);
    // Converted to unsigned first, -5 would be a huge positive number; it has to count as too
    // small, not too large.
    ExpectRefused<std::underflow_error, unsigned long>(-5);
    ExpectRefused<std::underflow_error, int>(LONG_MIN);
}
