/*
 * Settles whether logs may be written and keeps the answer in LogConfigurator's state. doLogging
 * reads the switch and goes on to askPermissionToLog, which holds a semaphore between processes
 * while AskOnce puts the question. setGDPRComplianceState with 0 clears the prompted mark, which
 * lets the next call ask again and voids an answer that is still pending.
 */
#include "DialogBridge/Dialogs/LoggingConsent.h"

#include "DialogBridge/Dialogs/MessageDialog.h"
#include "DialogBridge/Dialogs/ResourceTexts.h"
#include "DialogBridge/Process/UserWait.h"
#include "DialogBridge/Protocol/PinProtocol.h"
#include "Platform/LogConfigurator.h"
#include "Platform/program.h"
#include "Platform/semaphore.h"

#include <atomic>

namespace {

std::atomic_bool g_bLogEnabled{false};

bool AskUser() {
    VC::LoadTranslation();
    return VC::ShowMessage(VC::TextOf(VC::TextId::ProductName), VC::TextOf(VC::TextId::MayLog),
                           VC::QuestionStyle) == VC::DialogResult::Done;
}

void AskOnce() {
    const bool isEnabled = g_bLogEnabled;
    // Read before the mark is set below. Afterwards it would be true for the first process as
    // well, and nobody would ask.
    const bool isPrompted = LogConfigurator::IsUserPrompted();
    // Before the question: a process that got the lock after a long wait must not ask, too.
    if (!isPrompted || !LogConfigurator::IsLogEnabled())
        LogConfigurator::SetUserConsent(isEnabled, LogConfigurator::GetUserConsent(), true);
    if (isPrompted)
        return;
    const bool consent = AskUser();
    if (LogConfigurator::IsUserPrompted()) // else the card has gone
        LogConfigurator::SetUserConsent(isEnabled, consent, true);
}

} // namespace

int doLogging() {
    try {
        g_bLogEnabled = LogConfigurator::CheckLogEnableInFile("LOG");
        return g_bLogEnabled ? askPermissionToLog() : 0;
    } catch (...) {
        return -1;
    }
}

int askPermissionToLog() {
    if (VC::HasMoreRightsThanCaller())
        return 0;
    if (LogConfigurator::IsUserPrompted())
        VC::AnnounceUserWait(); // another process may be asking him
    const int semaphore = SYS_SemaphoreInit("VEXLOG_PROMPT_SEM_VEX_");
    if (SYS_SemaphoreLock(semaphore) != 0)
        return -1;
    // An exception that left from here would skip the unlocking and keep the other processes
    // waiting.
    try {
        AskOnce();
    } catch (...) { // no answer, no consent
    }
    // Tells whether the unlocking worked, not what the user answered.
    return SYS_SemaphoreUnLock(semaphore);
}

void setGDPRComplianceState(int prompted) {
    if (LogConfigurator::IsLogEnabled())
        LogConfigurator::SetUserConsent(true, LogConfigurator::GetUserConsent(), prompted != 0);
}

int deleteLogMemory() {
    return LogConfigurator::FreeTriggerSharedMem();
}
