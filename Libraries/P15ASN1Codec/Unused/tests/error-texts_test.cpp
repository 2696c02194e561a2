/*
 * Checks the texts for error codes at the edges of the known ranges and just beyond them. A code
 * gives the same kind of answer with either sign, as 1401 shows, and a code without a text gives
 * "Unknown error".
 */
#include "P15ASN1Codec/Unused/error-texts.h"

#include <gtest/gtest.h>

#include <climits>
#include <utility>

namespace {

TEST(Errors, HaveTexts) {
    // Only the first row names std::pair, because the element type is deduced from it. INT_MIN is
    // listed because its negation does not fit an int.
    for (const auto& [code, text] : {std::pair(0, "Unknown error"),
                                     {-5, "Unknown error"},
                                     {-1100, "Generic reader error"},
                                     {-1115, "Reader reattached (hotplug device?)"},
                                     {-1116, "Unknown error"},
                                     {-1216, "Data object not found"},
                                     {-1305, "Invalid data"},
                                     {1401, "Invalid ASN.1 object"},
                                     {-1403, "Premature end of ASN.1 stream"},
                                     {-1414, "Unable to load external module"},
                                     {-1510, "File too small"},
                                     {-1511, "Unknown error"},
                                     {-1901, "PKCS#15 compatible smart card not found"},
                                     {-1902, "Unknown error"},
                                     {INT_MIN, "Unknown error"}})
        EXPECT_STREQ(cc_strerror(code), text) << code;
}

} // namespace
