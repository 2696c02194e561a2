#include "TokenPKCS15/TokenGeneric/TokenModule.h"

#include "DialogBridge/Biometry/BioDialog.h"
#include "DialogBridge/Dialogs/DialogFunctions.h"
#include "DialogBridge/Dialogs/LoggingConsent.h"
#include "Platform/VexLoggerFactory.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"
#include "TokenPKCS15/TokenGeneric/Classes/P15CardTracker.h"

#include <unistd.h>

#include <exception>
#include <memory>
#include <new>
#include <utility>

namespace {

CTokCriticalSection csTokenThreadLocker;
pid_t g_process = 0; // for which the rest was made

// A forked child has neither its parent's threads nor what they hold.
void LeaveToParent() {
    if (std::exchange(g_process, getpid()) == getpid())
        return;
    new (&csTokenThreadLocker) CTokCriticalSection;
    g_pLoggerTokenPKCS15 = nullptr;
    g_cardTracker = nullptr;
}

void StartLog() {
    CVexLoggerFactory::DestroyVexLogger(std::exchange(g_pLoggerTokenPKCS15, nullptr));
    g_pLoggerTokenPKCS15 = CVexLoggerFactory::CreateVexLogger("LOG", "TokenPKCS15");
}

void StartTracker() {
    if (g_cardTracker != nullptr)
        return;
    auto tracker = std::make_unique<CP15CardTracker>();
    tracker->start();
    g_cardTracker = tracker.release();
}

// The windows that are still open, and what the process shares with others. All is made again when
// it is needed.
void EndOtherLibraries() {
    CancelDialogUnix();
    BioDlgClose(1, 0);
    deleteLogMemory();
    SCU::ContextStore::ReleaseAll();
}

__attribute__((destructor)) void EndAtUnload() {
    SCU::SCUFactory::releaseIt();
}

} // namespace

TokenModule::Turn::Turn() {
    LeaveToParent();
    m_lock = std::unique_lock(csTokenThreadLocker);
}

bool TokenModule::DecideLogging() {
    bIsLogEnabled = g_pLoggerTokenPKCS15 != nullptr && g_pLoggerTokenPKCS15->IsActivated();
    return bIsLogEnabled;
}

CK_RV TokenModule::Start(CK_VERSION* version) {
    const Turn turn;
    return Call([&](CTokFactory& factory) {
        StartLog();
        DecideLogging();
        StartTracker();
        return factory.Initialize(version);
    });
}

CK_RV TokenModule::End(const std::function<void()>& before) {
    LeaveToParent();
    // Not in a turn: whoever waits for another thread must not hold what that one may want.
    if (g_cardTracker != nullptr)
        g_cardTracker->stop();
    const Turn turn;
    before();
    const CK_RV rv = Call([](CTokFactory& factory) { return factory.Finalize(); });
    CTokFactory::Release();
    delete std::exchange(g_cardTracker, nullptr);
    EndOtherLibraries();
    CVexLoggerFactory::DestroyVexLogger(std::exchange(g_pLoggerTokenPKCS15, nullptr));
    return rv;
}

CK_RV TokenModule::Failure() noexcept {
    try {
        throw;
    } catch (const SCU::SCardCommException& e) {
        TOK_ERROR((std::string("*** SCARD EXCEPTION: ") + e.GetDebugMessage()).c_str(),
                  static_cast<unsigned long>(e.GetReturnCode()));
    } catch (...) {
        TOK_ERROR("******** UNHANDLED EXCEPTION ********", 0);
    }
    return CKR_GENERAL_ERROR;
}
