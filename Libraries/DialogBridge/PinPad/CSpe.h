// A reader with keys of its own, as the functions of Spe.h use it; they tell what the operations
// do.
#pragma once

#include "DialogBridge/PinPad/Spe.h"

#include <memory>

// Throws std::exception when an operation can't be done. A PIN entry without a status word gives
// -1.
class CSpe {
public:
    explicit CSpe(long card);
    virtual ~CSpe();

    static bool isSpe(long card);
    static void setLocale(unsigned short language);

    long getSCardStatus() const;
    SpeCapabilities getCapabilities() const;
    bool loadString(int index, const char* text);

    int directVerifyPin(const SpeVerifyPinTemplate& command);
    int directChangePin(const SpeChangePinTemplate& command);
    int directReplacePin(const SpeReplacePinTemplate& command);

    void startVerifyPin(const SpeVerifyPinTemplate& command);
    void startChangePin(const SpeChangePinTemplate& command);
    void startReplacePin(const SpeReplacePinTemplate& command);
    int getKeyPressed();
    int finish();
    int abort();

private:
    class Private;
    std::unique_ptr<Private> m_private;
};
