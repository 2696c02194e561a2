// A PC/SC library that does what the test says, for what a real service won't do on demand.
#pragma once

#include <winscard.h>

#include <functional>

namespace test {

// Linked into a test program, it takes the place of the real library: every SCard... call lands in
// the function that the test set here, or else answers SCARD_E_NO_SERVICE.
struct FakeSCard {
    std::function<decltype(SCardEstablishContext)> EstablishContext;
    std::function<decltype(SCardReleaseContext)> ReleaseContext;
    std::function<decltype(SCardIsValidContext)> IsValidContext;
    std::function<decltype(SCardConnect)> Connect;
    std::function<decltype(SCardReconnect)> Reconnect;
    std::function<decltype(SCardDisconnect)> Disconnect;
    std::function<decltype(SCardBeginTransaction)> BeginTransaction;
    std::function<decltype(SCardEndTransaction)> EndTransaction;
    std::function<decltype(SCardStatus)> Status;
    std::function<decltype(SCardGetStatusChange)> GetStatusChange;
    std::function<decltype(SCardControl)> Control;
    std::function<decltype(SCardTransmit)> Transmit;
    std::function<decltype(SCardListReaders)> ListReaders;
    std::function<decltype(SCardCancel)> Cancel;
    std::function<decltype(SCardGetAttrib)> GetAttrib;

    // Contexts can be made and released.
    FakeSCard();
};

// Set it up before other threads call PC/SC.
extern FakeSCard g_scard;

} // namespace test
