// The status word with which a card refuses a call.
#pragma once

#include "IAS/SRC/Commands/CardException.h"

#include <gtest/gtest.h>

namespace test {

// 9000 when it doesn't.
template <typename Call>
int StatusOf(const Call& call) {
    try {
        call();
    } catch (const SCU::IsoException& e) {
        EXPECT_STREQ(e.GetDebugMessage(), "IsoException");
        return e.sw12();
    }
    return 0x9000;
}

} // namespace test
