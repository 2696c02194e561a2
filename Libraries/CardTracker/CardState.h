// What the state of a reader, as SCardGetStatusChange gives it, says about the card.
#pragma once

#include <winscard.h>

// The card answered the reader.
constexpr bool HasUsableCard(DWORD state) {
    constexpr DWORD kDecisive = SCARD_STATE_IGNORE | SCARD_STATE_UNKNOWN | SCARD_STATE_UNAVAILABLE |
                                SCARD_STATE_EMPTY | SCARD_STATE_PRESENT | SCARD_STATE_MUTE;
    return (state & kDecisive) == SCARD_STATE_PRESENT;
}

// Whether a card was put in or pulled out between the two states: the service counts that in the
// upper half. Two states that look the same may belong to different cards. After 0, with which it
// begins, SCardGetStatusChange doesn't report another number by itself.
constexpr bool CardMoved(DWORD before, DWORD after) {
    return before >> 16 != after >> 16;
}
