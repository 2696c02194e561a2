/*
 * Compares the retail MAC with published values and checks the counter that goes into it. The MAC
 * function changes the caller's counter, so consecutive messages can share one.
 */
#include "SmartCardUtility/SRC/CardUnit/SecureMessaging.h"

#include <gtest/gtest.h>

using SCU::SecureMessaging;
using VC::ByteVector;

TEST(SecureMessagingTest, MacsAreAsPublished) {
    // The counter is raised first and then used as the first block. The rows therefore start one
    // below the published text: 4E6F772069732073 becomes 4E6F772069732074, "Now is t". The second
    // row has 14 bytes of data, so its last block needs padding.
    const char* const isoKey = "0123456789ABCDEF FEDCBA9876543210";
    const char* const passportKey = "F1CB1F1FB5ADF208 806B89DC579DC1F8";
    const struct {
        const char* source;
        const char* counter;
        const char* counted;
        const char* data;
        const char* key;
        const char* mac;
    } cases[] = {
        // The counter is the text's first block.
        {"ISO/IEC 9797-1, \"Now is the time for all \"", "4E6F772069732073", "4E6F772069732074",
         "68652074696D6520 666F7220616C6C20", isoKey, "E9086230CA3BE796"},
        {"ISO/IEC 9797-1, \"Now is the time for it\"", "4E6F772069732073", "4E6F772069732074",
         "68652074696D6520 666F72206974", isoKey, "5A692CE64F404145"},
        {"ICAO Doc 9303-11, D.4, SELECT", "887022120C06C226", "887022120C06C227",
         "0CA4020C80000000 8709016375432908C044F6", passportKey, "BF8B92D635FF24F8"},
        {"ICAO Doc 9303-11, D.4, answer", "887022120C06C227", "887022120C06C228", "99029000",
         passportKey, "FA855A5D4C50A8ED"},
        {"the openssl command", "0000000000000000", "0000000000000000", "", passportKey,
         "3E840D45D5209A00"},
    };
    for (const auto& [source, counter, counted, data, key, mac] : cases) {
        ByteVector ssc(counter);
        EXPECT_EQ(SecureMessaging::retail_MAC(ByteVector(data), ssc, ByteVector(key)),
                  ByteVector(mac))
            << source;
        // The answer's row starts with the counter that the SELECT row ended with,
        // 887022120C06C227.
        EXPECT_EQ(ssc, ByteVector(counted)) << source;
    }
}

TEST(SecureMessagingTest, CountsOverBytes) {
    // The last byte is the lowest. A carry runs through all bytes up to the first, and a full
    // counter wraps to zero without an error.
    for (const auto& [before, after] : {std::pair("00FFFFFFFFFFFFFF", "0100000000000000"),
                                        {"FFFFFFFFFFFFFFFF", "0000000000000000"}}) {
        ByteVector counter(before);
        SecureMessaging::add_One(counter);
        EXPECT_EQ(counter, ByteVector(after));
    }
}
