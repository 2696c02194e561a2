/*
 * Defines the functions of PC/SC under their own names and passes each call to the std::function
 * of the same name in g_scard, so that a program linked with it never reaches a real reader
 * through them. Arguments and results go through unchanged. What a test sets in g_scard stays
 * until it is replaced, since nothing here puts the first state back.
 */
#include "FakeSCard.h"

test::FakeSCard test::g_scard;

namespace {

// Calling an empty std::function would throw, so it is checked first. Without a function nothing
// is written to the caller's variables. Pointers are copied as they are, so what a test's function
// writes through them reaches the caller.
template <typename Function, typename... Arguments>
LONG Call(const std::function<Function>& function, Arguments... arguments) {
    return function ? function(arguments...) : SCARD_E_NO_SERVICE;
}

} // namespace

// These three have defaults so that a test can get a context without setting anything up. Each
// context is 1, and it still counts as valid after its release, since nothing keeps track of it.
test::FakeSCard::FakeSCard()
    : EstablishContext([](DWORD, LPCVOID, LPCVOID, SCARDCONTEXT* context) -> LONG {
          *context = 1;
          return SCARD_S_SUCCESS;
      }),
      ReleaseContext([](SCARDCONTEXT) -> LONG { return SCARD_S_SUCCESS; }),
      IsValidContext([](SCARDCONTEXT) -> LONG { return SCARD_S_SUCCESS; }) {}

extern "C" {

// C linkage gives these definitions the symbols that callers of the PC/SC library are linked
// against.
LONG SCardEstablishContext(DWORD scope, LPCVOID a, LPCVOID b, SCARDCONTEXT* context) {
    return Call(test::g_scard.EstablishContext, scope, a, b, context);
}
LONG SCardReleaseContext(SCARDCONTEXT context) {
    return Call(test::g_scard.ReleaseContext, context);
}
LONG SCardIsValidContext(SCARDCONTEXT context) {
    return Call(test::g_scard.IsValidContext, context);
}
LONG SCardConnect(SCARDCONTEXT context, LPCSTR reader, DWORD share, DWORD protocols,
                  SCARDHANDLE* card, DWORD* protocol) {
    return Call(test::g_scard.Connect, context, reader, share, protocols, card, protocol);
}
LONG SCardReconnect(SCARDHANDLE card, DWORD share, DWORD protocols, DWORD how, DWORD* protocol) {
    return Call(test::g_scard.Reconnect, card, share, protocols, how, protocol);
}
LONG SCardDisconnect(SCARDHANDLE card, DWORD how) {
    return Call(test::g_scard.Disconnect, card, how);
}
// Beginnings and ends aren't matched here; a test that cares about pairs has to count them in its
// own functions.
LONG SCardBeginTransaction(SCARDHANDLE card) {
    return Call(test::g_scard.BeginTransaction, card);
}
LONG SCardEndTransaction(SCARDHANDLE card, DWORD how) {
    return Call(test::g_scard.EndTransaction, card, how);
}
LONG SCardStatus(SCARDHANDLE card, LPSTR reader, DWORD* readerLength, DWORD* state, DWORD* protocol,
                 BYTE* atr, DWORD* atrLength) {
    return Call(test::g_scard.Status, card, reader, readerLength, state, protocol, atr, atrLength);
}
// Doesn't wait by itself: the timeout is just handed on, and the test's function decides when to
// return.
LONG SCardGetStatusChange(SCARDCONTEXT context, DWORD timeout, SCARD_READERSTATE* states,
                          DWORD count) {
    return Call(test::g_scard.GetStatusChange, context, timeout, states, count);
}
LONG SCardControl(SCARDHANDLE card, DWORD code, LPCVOID in, DWORD inLength, LPVOID out,
                  DWORD outLength, DWORD* returned) {
    return Call(test::g_scard.Control, card, code, in, inLength, out, outLength, returned);
}
LONG SCardTransmit(SCARDHANDLE card, const SCARD_IO_REQUEST* sendPci, const BYTE* in,
                   DWORD inLength, SCARD_IO_REQUEST* receivePci, BYTE* out, DWORD* outLength) {
    return Call(test::g_scard.Transmit, card, sendPci, in, inLength, receivePci, out, outLength);
}
LONG SCardListReaders(SCARDCONTEXT context, LPCSTR groups, LPSTR readers, DWORD* length) {
    return Call(test::g_scard.ListReaders, context, groups, readers, length);
}
// Ends no waiting call by itself. If the test's GetStatusChange blocks, its Cancel has to wake it.
LONG SCardCancel(SCARDCONTEXT context) {
    return Call(test::g_scard.Cancel, context);
}
LONG SCardGetAttrib(SCARDHANDLE card, DWORD id, BYTE* value, DWORD* length) {
    return Call(test::g_scard.GetAttrib, card, id, value, length);
}

} // extern "C"
