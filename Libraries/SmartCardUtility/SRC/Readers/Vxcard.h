// Names a card by its answer to reset, in the calling pattern of PC/SC's SCardListCards.
#pragma once

#include <winscard.h>

#pragma GCC visibility push(default)
extern "C" {

// Gives the first card type of "atr.cnf" that fits the ATR, as a multi-string with its length:
// empty when none fits. `*cards` must be null or a result of an earlier call, which is reused; the
// caller ends it with VxCardFreeMemory. 0, or 0x80100001 when the file can't be read. The outputs
// stay as they are then, and also when the file names no card at all. The context and the
// interfaces aren't used.
long VxCardListCards(SCARDCONTEXT context, const unsigned char* atr, const void* interfaces,
                     unsigned long interfaceCount, char** cards, unsigned long* length);
long VxCardFreeMemory(SCARDCONTEXT context, void* memory);

// Turns pairs of hexadecimal digits into bytes in place, up to a NUL, `size` characters or anything
// else than a digit.
void ConvHex(unsigned char* text, int size);

} // extern "C"
#pragma GCC visibility pop
