// What the processes that have the module loaded tell each other about their sessions and readers.
#pragma once

#include "SmartCardUtility/SRC/Values/StringList.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/SharedTable.h"

#include <string>

// For one thread at a time. Without memory to share nothing is told.
class SessionTable {
public:
    SessionTable();

    // Lets every other process read its cards anew, with its next call.
    void LockOtherSessions();
    // Whether this one has to; it is told once.
    bool TakeSessionLock();

    // The readers that this process has; 16 at most are kept.
    void UpdateSharedReaderList(const SCU::StringList& readers);

    // For a card whose connection turned out to be broken: false when another process has found
    // that out before, and done what has to be done for all.
    bool IsFirstToReportBreak(const std::string& reader);

private:
    ProcessTable m_table;
};
