// Asks for a PIN or a confirmation through the external program "pinentry-vexaro".
//
// The functions return when the user has answered, and may be called from any thread. Line breaks
// in texts are shown as blanks. The first argument of each isn't used.
#pragma once

#pragma GCC visibility push(default)
extern "C" {

// What the functions answer; -1 also when they can't ask.
enum PinEntryResult {
    PinEntryConfirmed = 1,
    PinEntryCancelled = 3, // also when the program is missing
    PinEntryCardRemoved = 4,
    PinEntryFailed = -1,
    PinEntryTooLong = -2,
    PinEntryBadArguments = -3,
};

// `pin` has room for 33 bytes, a terminating zero included. A longer PIN is refused as a failure.
// The flags must be 0.
int PopUpPINDialog(void* unused, int flags, char* pin);

// Shows two buttons if the flags have a bit of 5, else one.
int MessageBox(void* unused, const char* description, const char* title, int flags);

// With the name of a reader it also ends when there is no card in that reader. The prompt and the
// path of the image may be null; the settings may name an image then.
int PopUpSecureUserEntry(void* unused, const char* readerName, const char* description, char* title,
                         const char* prompt, const char* image, char* pin, int pinSize);

// Cancels what these functions show now. They return soon afterwards. Always 0.
int CancelDialog();

} // extern "C"
#pragma GCC visibility pop
