// Another program's connection to a card, for the lifetime of the object.
#pragma once

#include "PcscService.h"

#include <gtest/gtest.h>
#include <winscard.h>

namespace test {

struct OthersConnection {
    explicit OthersConnection(DWORD shareMode, const char* reader = PcscService::kReader) {
        DWORD protocol;
        EXPECT_EQ(SCardEstablishContext(SCARD_SCOPE_USER, nullptr, nullptr, &context), 0);
        EXPECT_EQ(SCardConnect(context, reader, shareMode, SCARD_PROTOCOL_ANY, &card, &protocol),
                  0);
    }
    ~OthersConnection() {
        SCardDisconnect(card, SCARD_LEAVE_CARD);
        SCardReleaseContext(context);
    }
    OthersConnection(const OthersConnection&) = delete;
    OthersConnection& operator=(const OthersConnection&) = delete;

    SCARDCONTEXT context = 0;
    SCARDHANDLE card = 0;
};

} // namespace test
