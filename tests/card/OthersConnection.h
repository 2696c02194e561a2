// Another program's connection to a card, for the lifetime of the object.
#pragma once

#include "PcscService.h"

#include <gtest/gtest.h>
#include <winscard.h>

namespace test {

struct OthersConnection {
    // A failed call is reported but doesn't end the constructor, since gtest's ASSERT_EQ can't be
    // used in one.
    explicit OthersConnection(DWORD shareMode, const char* reader = PcscService::kReader) {
        DWORD protocol;
        EXPECT_EQ(SCardEstablishContext(SCARD_SCOPE_USER, nullptr, nullptr, &context), 0);
        EXPECT_EQ(SCardConnect(context, reader, shareMode, SCARD_PROTOCOL_ANY, &card, &protocol),
                  0);
    }
    // Leaves the card without a reset, so closing this connection doesn't disturb others.
    ~OthersConnection() {
        SCardDisconnect(card, SCARD_LEAVE_CARD);
        SCardReleaseContext(context);
    }
    // Goes on in shared mode, even if the constructor took the card exclusively.
    void ResetCard() const {
        DWORD protocol;
        EXPECT_EQ(SCardReconnect(card, SCARD_SHARE_SHARED, SCARD_PROTOCOL_ANY, SCARD_RESET_CARD,
                                 &protocol),
                  0);
    }
    // A copy would release the same handles twice.
    OthersConnection(const OthersConnection&) = delete;
    OthersConnection& operator=(const OthersConnection&) = delete;

    SCARDCONTEXT context = 0;
    SCARDHANDLE card = 0;
};

} // namespace test
