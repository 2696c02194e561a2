#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoftRegulator.h"

#include "SmartCardUtility/SRC/Runtime/Config.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"
#include "SmartCardUtility/SRC/Runtime/ProcessCache.h"
#include "SmartCardUtility/SRC/SharedState/Synchronize.h"

#include <atomic>

namespace SCU {

namespace {

constexpr double kValidMilliseconds = 400;

struct CReaderStateInfo {
    StringList cardNames; // what the reader's card was compared with
    PCSCWrapper::PCSCStatus status;
    PerfCounter timer{true};
};

// Has a lock of its own, because a process can lose the named one during a long query.
ProcessCache<CReaderStateInfo> s_PCSCStatusMap;
const FreeAtUnload s_free(s_PCSCStatusMap);

std::atomic<bool> s_PCSCStarted = false;

} // namespace

void PCSCWrapperMicrosoftRegulator::LocateCards(const StringList& cardNames, PCSCStatus& status) {
    // Not static: a process forked during the construction would wait for its end.
    const Synchronize synchronize("Sem_PTX50_SCU_LocateCards");
    const Lock lock(synchronize);

    SCU_TRACE(DEBUG,
              "Trying to Locate cards in reader:'" << VC::VisibleText(status.strReader) << "'");
    const auto known = s_PCSCStatusMap.Find(status.strReader);
    // An old "no card" would end the session of a card that has come since.
    if (known && (known->status.dwState & SCARD_STATE_PRESENT) != 0 &&
        known->cardNames == cardNames && known->timer.Query() <= kValidMilliseconds) {
        SCU_TRACE(DEBUG, "\t--> NO call to LocateCards: return previous Cached status");
        status = known->status;
        status.dwActiveProtocol = GetActiveProtocol(); // another object may have asked
        return;
    }
    SCU_TRACE(DEBUG, "\t--> Real call to LocateCards");
    CheckPCSCStartedEvent(-1, false);
    PCSCWrapperMicrosoft::LocateCards(cardNames, status);
    s_PCSCStatusMap.Store(status.strReader, {cardNames, status});
}

bool PCSCWrapperMicrosoftRegulator::CheckPCSCStartedEvent(int, bool recheck) {
    if (s_PCSCStarted.exchange(true) && !recheck)
        return true;
    if (IsLogActivated() && !Config::PCSCCheckIfStarted())
        SCU_TRACE(INFO, "CheckPCSCStartedEvent disable by configuration.");
    return true;
}

} // namespace SCU
