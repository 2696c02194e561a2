// Asks the user whether the middleware may write its logs, once for all his programs and until a
// card is removed. The answer is kept in the state of Platform/LogConfigurator.h. Programs that run
// with more rights than their caller ask nobody: he would answer for another user.
//
// The functions are exported by the token modules and may be called from any thread.
#pragma once

#pragma GCC visibility push(default)
extern "C" {

// For a card that was inserted: askPermissionToLog if the signed list switches on any log, else 0.
int doLogging();

// Waits for the user's answer, also when it's another process that asks. Everything but OK means
// no. An answer that comes after the card was removed doesn't count. 0, or -1 when the lock between
// the processes fails.
int askPermissionToLog();

// For a card that was removed, with 0: the user is asked again at the next one.
void setGDPRComplianceState(int prompted);

// LogConfigurator::FreeTriggerSharedMem: before the library is unloaded.
int deleteLogMemory();

} // extern "C"
#pragma GCC visibility pop
