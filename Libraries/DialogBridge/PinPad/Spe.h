// Lets a reader with keys of its own ask for PINs and send them to the card itself.
//
// A handle stands for the reader of a connected card; the connection (a PC/SC handle) stays the
// caller's. The caller keeps other programs away from the card during an entry, and makes the calls
// of one handle one after the other; those of several handles don't wait for each other. A handle
// may be detached while it is in use: the running call ends as usual.
//
// A connection whose card was reset may be renewed by SpeAttach, SpeIsSpe and SpeLoadString, and
// the caller doesn't learn of the reset: use them before selecting the application. An entry is
// never repeated.
//
// All functions answer 1, or 0 and leave their outputs alone when they did nothing or failed: for a
// null pointer, an unknown handle, a feature that the reader lacks, a refused template.
// SpeGetSCardStatus then has the cause if it lies in the connection.
#pragma once

#include <cstdint>

struct SpeCapabilities {
    std::uint32_t minPinLength;
    std::uint32_t maxPinLength;
    std::uint8_t hasDirectEntry; // always 1
    std::uint8_t hasStartFinishEntry;
    std::uint8_t hasAbort;
};

// A command to the card: CLA INS P1 P2 Lc and Lc bytes of data, at most 250, in which the reader
// overwrites the places of the PINs. Offsets count from the start of the data and must lie in it,
// lengths are those of a PIN in bytes.
struct SpeVerifyPinTemplate {
    std::uint8_t apdu[256];
    std::uint32_t pinOffset; // 0 to 15; the longest PIN must fit the data
    std::uint8_t minLength;
    std::uint8_t maxLength;
};
// The user enters only the new PIN, twice.
struct SpeChangePinTemplate {
    std::uint8_t apdu[256];
    std::uint32_t newPinOffset;
    std::uint8_t minLength;
    std::uint8_t maxLength;
};
// The user also enters the old PIN when the places of both PINs begin with the same byte. Otherwise
// the template has the old PIN already.
struct SpeReplacePinTemplate {
    std::uint8_t apdu[256];
    std::uint32_t oldPinOffset;
    std::uint32_t newPinOffset;
    std::uint8_t minLength;
    std::uint8_t maxLength;
};

#pragma GCC visibility push(default)
extern "C" {

// The caller ends the handle with SpeDetach. It is 0 when the reader has no PIN pad.
int SpeAttach(long card, int* handle);
int SpeDetach(int handle);
int SpeIsSpe(long card); // whether SpeAttach would succeed

// The PC/SC code of the connection after the last exchange with the reader if that failed, else 0.
int SpeGetSCardStatus(int handle, long* status);
int SpeGetCapabilities(int handle, SpeCapabilities* capabilities);

// The Windows language id of the reader's texts, for all handles; at first 0x0409, US English.
int SpeSetLocale(int handle, unsigned short language);
// Gives the reader a text, cut to its display. PIN entries show the texts from 0 on, one for each
// PIN that the user enters; a change without the old PIN starts with 1.
int SpeLoadString(int handle, int index, const char* text);

// Wait for the user and give the card's status word or the reader's: 6400 time-out, 6401 cancelled,
// 6402 new PINs differ, 6403 wrong length. FFFF when there is none; the card may have counted a
// wrong PIN then.
int SpeDirectVerifyPin(int handle, const SpeVerifyPinTemplate* command, int* statusWord);
int SpeDirectChangePin(int handle, const SpeChangePinTemplate* command, int* statusWord);
int SpeDirectReplacePin(int handle, const SpeReplacePinTemplate* command, int* statusWord);

// The same in steps: start, ask for keys until the user is done, finish. Without a status word,
// SpeFinish and SpeAbort give -1. An aborted entry is to be finished too.
int SpeStartVerifyPin(int handle, const SpeVerifyPinTemplate* command);
int SpeStartChangePin(int handle, const SpeChangePinTemplate* command);
int SpeStartReplacePin(int handle, const SpeReplacePinTemplate* command);
int SpeGetKeyPressed(int handle, int* key); // 0 when no entry was started
int SpeFinish(int handle, int* statusWord);
int SpeAbort(int handle, int* statusWord);

} // extern "C"

// Not the linker's functions of these names, so they have C++ linkage. _init does nothing. After
// _fini all functions answer 0, and the handles that are left are released.
void _init();
void _fini();

#pragma GCC visibility pop
