#include "SmartCardUtility/SRC/Readers/SCUFactory.h"

#include "CoreLib/CardFrameworkException.h"
#include "Platform/thread.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoftRegulator.h"
#include "SmartCardUtility/SRC/Runtime/CallTrace.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"
#include "SmartCardUtility/SRC/SharedState/CacheManager.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"

#include <atomic>
#include <exception>

namespace SCU {

namespace {

std::atomic<bool> s_areReadersEnabled = true;

std::string StatesToString(const std::list<SCUFactory::PCSCStatus>& statuses, const char* arrow) {
    std::ostringstream text;
    int number = 0;
    for (const SCUFactory::PCSCStatus& status : statuses)
        text << "#" << number++ << arrow << status.StateToString() << "\n";
    return text.str();
}

// Asks about one reader.
template <typename Query>
void GetStatus(const char* operation, const std::string& readerName, SCUFactory::PCSCStatus& status,
               const Query& query) {
    const PerfCounter time(IsLogActivated());
    SCU_TRACE(DEBUG, CallStart(operation)
                         << "\n\treaderName [in]\t= " << VC::VisibleText(readerName));
    status.strReader = readerName;
    query();
    SCUFactory::CheckDeleteContext(status);
    SCU_TRACE(DEBUG, "\treaderStatus [out]:\n" << status.StateToString() << "\n" << CallEnd(time));
}

// Raises an event for each reader with a card, with the given state or else the real one. False
// when that fails on the way.
bool RaiseForEachCard(unsigned long simulatedState) {
    try {
        StringList readers;
        SCUFactory::GetReaderList(readers);
        for (const std::string& reader : readers) {
            SCUFactory::PCSCStatus status;
            SCUFactory::GetReaderStatusChange(reader, status);
            if ((status.dwState & SCARD_STATE_PRESENT) == 0)
                continue;
            if (simulatedState != 0)
                status.dwState = simulatedState;
            SCUFactory::RaisePCSCStatusEvent(status);
        }
        return true;
    } catch (const VC::CardFrameworkException&) {
    } catch (const std::exception&) {
    }
    return false;
}

const struct ReleaseAtUnload {
    ~ReleaseAtUnload() { SCUFactory::releaseIt(); }
} s_releaseAtUnload;

} // namespace

void SCUFactory::GetReaderList(StringList& list) {
    const PerfCounter time(IsLogActivated());
    SCU_TRACE(DEBUG, CallStart("GetReaderList"));
    PCSCWrapperMicrosoft().GetReaderList(list);
    SCU_TRACE(DEBUG, "\tReader(s) count = " << list.GetCount() << "\n" << CallEnd(time));
}

// Every call without an access object has one of its own: one that is kept would have to be given
// back when the program exits, while other threads use it or the service hangs.
void SCUFactory::GetReaderStatusChange(const std::string& readerName, PCSCStatus& status) {
    PCSCWrapperMicrosoftRegulator access;
    GetReaderStatusChange(access, readerName, status);
}

void SCUFactory::GetReaderStatusChange(PCSCWrapper& access, const std::string& readerName,
                                       PCSCStatus& status) {
    GetStatus("GetReaderStatusChange", readerName, status,
              [&] { access.GetReaderStatusChange(status); });
}

void SCUFactory::LocateCards(const std::string& readerName, const StringList& cardNames,
                             PCSCStatus& status) {
    PCSCWrapperMicrosoftRegulator access;
    GetStatus("LocateCards", readerName, status, [&] { access.LocateCards(cardNames, status); });
}

bool SCUFactory::GetReaderStatusChange(const std::list<PCSCStatus>& in, std::list<PCSCStatus>& out,
                                       int timeoutMs) {
    const PerfCounter time(IsLogActivated());
    SCU_TRACE(DEBUG, CallStart("GetReaderStatusChange"));
    SCU_TRACE(DEBUG, StatesToString(in, ":-->\n"));
    const bool hasChanged = PCSCWrapperMicrosoft().GetReaderStatusChange(in, out, timeoutMs);
    if (hasChanged) {
        for (const PCSCStatus& status : out)
            CheckDeleteContext(status);
    }
    SCU_TRACE(DEBUG, StatesToString(out, ":<--\n"));
    SCU_TRACE(DEBUG, "\treturn: " << (hasChanged ? "true" : "false") << "\n" << CallEnd(time));
    return hasChanged;
}

void SCUFactory::CheckDeleteContext(const PCSCStatus& status) {
    if ((status.dwState & SCARD_STATE_PRESENT) == 0)
        ContextStore::InvalidateContext(ContextStore::MakeUniqueId(status.strReader));
}

void SCUFactory::RaisePCSCStatusEvent(const PCSCStatus& status) {
    SCU_TRACE(INFO, "!! Raising Event:\n" << status.StateToString());
    CheckDeleteContext(status);
}

void SCUFactory::FlushAllCaches() {
    CacheManager().FlushAllCaches();
}

void SCUFactory::DisableAllReaders() {
    if (s_areReadersEnabled.exchange(false) &&
        !RaiseForEachCard(SCARD_STATE_CHANGED | SCARD_STATE_EMPTY))
        SCU_TRACE(ERROR, "A exception occurs while simulating card removed event.");
}

void SCUFactory::EnableAllReaders() {
    if (!s_areReadersEnabled.exchange(true) && !RaiseForEachCard(0))
        SCU_TRACE(ERROR, "A exception occurs while simulating card inserted event.");
}

bool SCUFactory::AreReadersEnabled() {
    return s_areReadersEnabled;
}

void SCUFactory::releaseIt() noexcept {
    try {
        ContextStore::LeaveAll();
    } catch (...) {
        // The rest is to be given back all the same.
    }
    if (!VC::CanKeepLibrary()) // else other threads may write to it until the program has ended
        Logger::Finalize();
}

} // namespace SCU
