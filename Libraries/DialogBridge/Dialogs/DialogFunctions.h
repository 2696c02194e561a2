// The dialogs as functions that the token modules export. New code uses PinDialog.h and
// MessageDialog.h, which they call.
//
// Texts end in a zero, and null stands for an empty one. A buffer for a secret has 74 bytes, which
// hold the longest one and the zero behind it. It is written only when the user has entered
// something, and may be null.
#pragma once

#include <map>
#include <string>

#pragma GCC visibility push(default)
extern "C" {

// Asks on the PIN pad, whose keys the layout puts in order. 1 when a PIN was entered; 2 when the
// user cancelled or the program can't be reached; -1 for other failures.
int SoftPinEntryForUnix(const wchar_t* text1, const wchar_t* text2, const wchar_t* text3,
                        const wchar_t* text4, char* pin, int minLength, int maxLength,
                        const char* layout);

// The entry is a VC::Secret. 0 when something was entered, 2 as above, 1 when there is no socket,
// -1 for other failures and unknown kinds of entries. Only an MRZ has more than the first output.
int PopUpSecureUserEntryForUnix(int entryId, const wchar_t* text1, const wchar_t* text2,
                                const wchar_t* text3, const wchar_t* text4, char* out1, char* out2,
                                char* out3, bool keyboard);

// 0 for OK and boxes that ask nothing, 3 for Retry; 2, 1 and -1 as above.
int ShowMessageBox(const wchar_t* title, const wchar_t* text, int style, int timeoutMs);

// 0, or -1 when the box can't be shown.
int ShowMessageBoxWithLabel(const wchar_t* title, const wchar_t* text, const char* label,
                            unsigned long colour);

void CancelDialogUnix();

// Adds the translations of the texts to the table, by their numbers.
void LoadTranslations(std::map<int, std::wstring>& table);

// Shows nothing, answers 1.
int PopUpBioScanForUnix(int kind);

} // extern "C"
#pragma GCC visibility pop
