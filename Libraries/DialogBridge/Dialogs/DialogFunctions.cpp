/*
 * Adapts C callers to the dialogs in VC: null texts become empty ones, results become numbers, and
 * secrets are copied into the caller's buffers. The work of a dialog that is shown runs inside
 * Guarded, so that an exception ends as -1. CodeOf gives the usual numbers, and functions whose
 * own numbers differ translate further. Secrets are written only after Done, so the buffers keep
 * their contents when the user cancels or something fails.
 */
#include "DialogBridge/Dialogs/DialogFunctions.h"

#include "DialogBridge/Dialogs/MessageDialog.h"
#include "DialogBridge/Dialogs/PinDialog.h"
#include "DialogBridge/Dialogs/ResourceTexts.h"
#include "DialogBridge/Protocol/PinProtocol.h"

#include <algorithm>

namespace {

using VC::DialogResult;

// A string view can't be made from a null pointer, so null is caught here. The view doesn't own
// the characters: they must stay in place until the dialog call has returned.
std::wstring_view Text(const wchar_t* text) {
    return text == nullptr ? std::wstring_view() : text;
}

std::string Text(const char* text) {
    return text == nullptr ? std::string() : text;
}

int CodeOf(DialogResult result) {
    switch (result) {
    case DialogResult::Done:
        return 0;
    case DialogResult::Cancelled:
    case DialogResult::Unreachable:
        return 2;
    case DialogResult::Retry:
        return 3;
    case DialogResult::NoSocket:
        return 1;
    // Ends as -1, together with any value outside the enumeration.
    case DialogResult::Failed:
        break;
    }
    return -1;
}

// The buffer needs room for one byte more than the secret has. An empty secret still writes the
// zero.
void Write(const crypto::SecretVector& secret, char* buffer) {
    if (buffer != nullptr)
        *std::copy(secret.begin(), secret.end(), buffer) = '\0';
}

// No exception may reach a caller in C.
template <typename Function>
int Guarded(Function function) {
    try {
        return function();
    } catch (...) {
        return -1;
    }
}

} // namespace

int SoftPinEntryForUnix(const wchar_t* text1, const wchar_t* text2, const wchar_t* text3,
                        const wchar_t* text4, char* pin, int minLength, int maxLength,
                        const char* layout) {
    return Guarded([&] {
        const VC::Entry entry =
            VC::AskOnPinPad({Text(text1), Text(text2), Text(text3), Text(text4)}, minLength,
                            maxLength, Text(layout), VC::OtherPrograms::DontMatter);
        // Here 1 means success, so NoSocket, which CodeOf turns into 1, must become -1. Only the 2
        // is passed on.
        if (entry.result != DialogResult::Done)
            return CodeOf(entry.result) == 2 ? 2 : -1;
        Write(entry.secrets[0], pin);
        return 1;
    });
}

int PopUpSecureUserEntryForUnix(int entryId, const wchar_t* text1, const wchar_t* text2,
                                const wchar_t* text3, const wchar_t* text4, char* out1, char* out2,
                                char* out3, bool keyboard) {
    // A number that is no Secret can be cast, too: AskForSecret finds no kind for it and returns
    // Failed, which becomes -1.
    const auto secret = static_cast<VC::Secret>(entryId);
    return Guarded([&] {
        const VC::Entry entry =
            VC::AskForSecret(secret, {Text(text1), Text(text2), Text(text3), Text(text4)}, keyboard,
                             VC::OtherPrograms::DontMatter);
        if (entry.result != DialogResult::Done)
            return CodeOf(entry.result);
        Write(entry.secrets[0], out1);
        // When an MRZ has two lines, the third secret is empty and out3 gets just a zero. For
        // other kinds out2 and out3 stay untouched.
        if (secret == VC::Secret::Mrz) {
            Write(entry.secrets[1], out2);
            Write(entry.secrets[2], out3);
        }
        return 0;
    });
}

int ShowMessageBox(const wchar_t* title, const wchar_t* text, int style, int timeoutMs) {
    return Guarded(
        [&] { return CodeOf(VC::ShowMessage(Text(title), Text(text), style, timeoutMs)); });
}

int ShowMessageBoxWithLabel(const wchar_t* title, const wchar_t* text, const char* label,
                            unsigned long colour) {
    return Guarded([&] {
        const DialogResult result =
            VC::ShowLabelledMessage(Text(title), Text(text), Text(label), colour);
        return result == DialogResult::Done ? 0 : -1;
    });
}

void CancelDialogUnix() {
    VC::CancelDialogs();
}

void LoadTranslations(std::map<int, std::wstring>& table) {
    Guarded([&] {
        // A text replaces one that the table already has under its number; other entries stay.
        for (auto& [id, text] : VC::ReadTranslation())
            table[static_cast<int>(id)] = std::move(text);
        return 0;
    });
}

int PopUpBioScanForUnix(int /*kind*/) {
    return 1;
}
