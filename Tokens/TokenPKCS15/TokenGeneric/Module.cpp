#include "TokenPKCS15/TokenGeneric/Module.h"

#include "DialogBridge/Biometry/BioDialog.h"
#include "DialogBridge/Dialogs/DialogFunctions.h"
#include "DialogBridge/Dialogs/LoggingConsent.h"
#include "Platform/VexLoggerFactory.h"
#include "Platform/thread.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"
#include "SmartCardUtility/SRC/SharedState/SharingException.h"
#include "TokenPKCS15/TokenGeneric/Classes/P15CardTracker.h"

#include <pthread.h>

#include <memory>
#include <new>
#include <utility>

namespace {

CTokCriticalSection csTokenThreadLocker;
std::mutex g_lifeLocker; // for Start and End, taken before the other one

// A forked child has neither its parent's threads nor what they hold: what these were working on
// can't even be destroyed, and stays where leak checkers find it.
struct {
    IVexLogger* log;
    CP15CardTracker* tracker;
} g_ofParent;

void LeaveToParent() {
    new (&csTokenThreadLocker) CTokCriticalSection;
    new (&g_lifeLocker) std::mutex;
    g_ofParent = {g_pLoggerTokenPKCS15.exchange(nullptr), std::exchange(g_cardTracker, nullptr)};
}

[[maybe_unused]] const int g_forkHandler = pthread_atfork(nullptr, nullptr, LeaveToParent);

// The windows that are still open, and what the process shares with others. All is made again when
// it is needed.
void EndOtherLibraries() {
    CancelDialogUnix();
    BioDlgClose(1, 0);
    deleteLogMemory();
    SCU::ContextStore::ReleaseAll();
}

// Programs may unload the module without TOK_Finalize.
__attribute__((destructor)) void EndAtUnload() {
    if (VC::BeginUnload() && g_cardTracker != nullptr)
        Module::End([] {});
    SCU::SCUFactory::releaseIt();
}

} // namespace

Module::Turn::Turn() : m_lock(csTokenThreadLocker) {}

void Module::DecideLogging() {
    IVexLogger* const log = g_pLoggerTokenPKCS15;
    bIsLogEnabled = log != nullptr && log->IsActivated();
}

void Module::StartTracker() {
    if (g_cardTracker != nullptr)
        return;
    auto tracker = std::make_unique<CP15CardTracker>();
    tracker->start();
    g_cardTracker = tracker.release();
}

CK_RV Module::Start(const std::function<CK_RV(CTokFactory&)>& work) noexcept {
    const std::lock_guard life(g_lifeLocker);
    const CK_RV rv = [&] {
        const Turn turn;
        // One that is there stays: the tracker's thread may be writing to it.
        if (g_pLoggerTokenPKCS15 == nullptr)
            g_pLoggerTokenPKCS15 = CVexLoggerFactory::CreateVexLogger("LOG", "TokenPKCS15");
        DecideLogging();
        return Call(work);
    }();
    if (rv != CKR_OK) // whoever gets that unloads the module at once
        EndAll([] {});
    return rv;
}

CK_RV Module::End(const std::function<void()>& before) noexcept {
    const std::lock_guard life(g_lifeLocker);
    return EndAll(before);
}

CK_RV Module::EndAll(const std::function<void()>& before) noexcept {
    // Not in a turn: whoever waits for another thread must not hold what that one may want.
    if (g_cardTracker != nullptr)
        g_cardTracker->stop();
    const Turn turn;
    DecideLogging();
    before();
    const CK_RV rv = Call([](CTokFactory& factory) { return factory.Finalize(); });
    CTokFactory::Release();
    delete std::exchange(g_cardTracker, nullptr);
    EndOtherLibraries();
    CVexLoggerFactory::DestroyVexLogger(g_pLoggerTokenPKCS15.exchange(nullptr));
    return rv;
}

CK_RV Module::Failure() noexcept {
    try {
        throw;
    } catch (const SCU::SharingException& e) {
        LogText(TOK_HERE, VEX_LOG_ERROR, "%s", e.GetDebugMessage());
        return CKR_HOST_MEMORY;
    } catch (const SCU::SCardCommException& e) {
        LogText(TOK_HERE, VEX_LOG_ERROR, "*** SCARD EXCEPTION: %s", e.GetDebugMessage());
        if (e.GetReturnCode() == SCARD_E_TIMEOUT) // another program has the card for itself
            return CKR_DEVICE_ERROR;
    } catch (...) {
        LogText(TOK_HERE, VEX_LOG_ERROR, "******** UNHANDLED EXCEPTION ********");
    }
    return CKR_GENERAL_ERROR;
}
