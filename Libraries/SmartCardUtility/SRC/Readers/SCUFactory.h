// Answers what a process asks about the machine's readers; it makes no objects.
//
// A reader's shared context belongs to the card in it. So every status that passes through here and
// shows no card ends the reader's context, for all processes.
#pragma once

#include "SmartCardUtility/SRC/Readers/PCSCWrapper.h"

#include <list>
#include <string>

namespace SCU {

// Any thread may call at any time, unless said otherwise. Failures arrive as
// VC::CardFrameworkException, those of the PC/SC service as SCardCommException.
class SCUFactory {
public:
    using PCSCStatus = PCSCWrapper::PCSCStatus;

    SCUFactory() = delete;

    // The names of the readers; none is no failure.
    static void GetReaderList(StringList& list);
    // The state of a reader, now.
    static void GetReaderStatusChange(const std::string& readerName, PCSCStatus& status);
    // The same through an access object, which keeps its context.
    static void GetReaderStatusChange(PCSCWrapper& access, const std::string& readerName,
                                      PCSCStatus& status);
    // The same, with SCARD_STATE_ATRMATCH when the card is one of the named types. The answer may
    // be a moment old.
    static void LocateCards(const std::string& readerName, const StringList& cardNames,
                            PCSCStatus& status);
    // Waits until a reader differs from its state in `in`; `out` gets the states of all of them, in
    // the same order. False when the time is over: then nothing has changed. Other calls go on
    // meanwhile.
    static bool GetReaderStatusChange(const std::list<PCSCStatus>& in, std::list<PCSCStatus>& out,
                                      int timeoutMs);

    // See PCSCWrapper.
    static PCSCStatus GetPCSCStatus(const std::list<PCSCStatus>& list, const std::string& reader) {
        return PCSCWrapper::GetPCSCStatus(list, reader);
    }
    static bool SetPCSCStatus(const PCSCStatus& status, std::list<PCSCStatus>& list) {
        return PCSCWrapper::SetPCSCStatus(status, list);
    }

    // Ends the session of all processes with the reader's card, unless the status shows a card.
    static void CheckDeleteContext(const PCSCStatus& status);
    // The same, and traces the status as an event.
    static void RaisePCSCStatusEvent(const PCSCStatus& status);

    // Forgets all card files that any process has read.
    static void FlushAllCaches();

    // Readers start enabled. Disabling them raises an event for each card as if it had been pulled,
    // and silences the polling; enabling them raises one as if it had been inserted. The queries
    // work all the same. Neither fails.
    static void DisableAllReaders();
    static void EnableAllReaders();
    static bool AreReadersEnabled();

    // Unused/PoolingThread.h has these two, with which a process notices cards that go.
    static void Start();
    static void Stop();

    // Leaves the shared contexts and ends the log. For the unloading of the library, which also
    // does it by itself; at the end of the program other threads may still run. So the log stays
    // then, and always the memory of the contexts: ContextStore::ReleaseAll frees it.
    static void releaseIt() noexcept;
};

} // namespace SCU
