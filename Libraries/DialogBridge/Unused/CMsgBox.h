// A message box as an object. The process shows one at a time, whichever object it belongs to.
#pragma once

#include "DialogBridge/Dialogs/DialogFunctions.h"

namespace PINPrompter {

class CMsgBox {
public:
    // With a label ShowMessageBoxWithLabel, else ShowMessageBox with the object's time-out.
    int Show(const wchar_t* title, const wchar_t* text, const wchar_t* /*yes*/, bool, long,
             const char* label, int style, long colour) {
        return label != nullptr
                   ? ShowMessageBoxWithLabel(title, text, label, static_cast<unsigned long>(colour))
                   : ShowMessageBox(title, text, style, m_timeoutMs);
    }
    void SetTimer(int ms) { m_timeoutMs = ms; } // 0: none
    void Close() { CancelDialogUnix(); }

    bool IsActive() const { return false; }
    void SetParentWindow(void* /*window*/) {}
    void Destroy() {}

private:
    int m_timeoutMs = 0;
};

} // namespace PINPrompter
