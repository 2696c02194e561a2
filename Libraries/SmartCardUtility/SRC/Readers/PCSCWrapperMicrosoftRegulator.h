// An access object that asks the service less often which cards are there.
#pragma once

#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"

namespace SCU {

class PCSCWrapperMicrosoftRegulator : public PCSCWrapperMicrosoft {
public:
    // Answers from what any object of the process learned for the same names in the last 400
    // milliseconds, if there was a card. Only one process of the machine asks the service at a
    // time.
    void LocateCards(const StringList& cardNames, PCSCStatus& status) override;

    // Does nothing but log that the settings switch the check off: always true, because the service
    // needs no waiting for here.
    static bool CheckPCSCStartedEvent(int wait, bool recheck);
};

} // namespace SCU
