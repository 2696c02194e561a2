// The functions that applications call, and what happens when the library comes and goes.
#include "CryptoTools/crypto_openssl.h"
#include "TokenModule/extensions.h"
#include "p11mux/calls/call_trace.h"
#include "p11mux/calls/other_threads.h"
#include "p11mux/slots/cryptoki.h"

#include <cxxabi.h>
#include <pthread.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <new>
#include <stdexcept>
#include <thread>
#include <type_traits>
#include <utility>

#define EXPORTED __attribute__((visibility("default")))

EXPORTED CK_RV C_VEX_LockUnlock(CK_ULONG) {
    return CKR_OK;
}

namespace {

struct FunctionList {
    CK_FUNCTION_LIST standard;
    decltype(C_VEX_GetSpecificParam)* getSpecificParam;
    decltype(C_VEX_SetSpecificParam)* setSpecificParam;
    decltype(C_VEX_LockUnlock)* lockUnlock;
};

#define EXPORT(name, ...) name,
FunctionList g_functionList = {
    2,
    1,
#include "p11mux/calls/exported_functions.inc"
    C_VEX_LockUnlock,
};
#undef EXPORT

// ---- The state of the library ----

struct Library {
    Cryptoki cryptoki;
    const Library* parents; // see LeaveToParent
};

Library* g_library = nullptr; // until the first call
const Library* g_parentsLibrary = nullptr;
CLogger* g_tracer = nullptr;
std::atomic<bool> g_isUnloaded{false};
std::atomic<bool> g_isExiting{false};
thread_local bool t_exits = false; // the only thread whose calls are taken then

// Calls from their first to their last step, those that may wait for an event apart.
std::atomic<int> g_calls{0};
std::atomic<int> g_waits{0};
std::atomic<bool> g_hasWaited{false};
thread_local int t_calls = 0; // of both kinds; a signal handler may call amid a call

struct RunningCall {
    explicit RunningCall(CallLock::Kind kind)
        : count(kind == CallLock::kWaiting ? g_waits : g_calls) {
        ++count;
        ++t_calls;
        if (kind == CallLock::kWaiting)
            g_hasWaited = true;
    }
    ~RunningCall() {
        --t_calls;
        --count; // from here on without a system call, for LetOtherThreadsRunOn
    }
    RunningCall(const RunningCall&) = delete;
    RunningCall& operator=(const RunningCall&) = delete;

    std::atomic<int>& count;
};

Cryptoki& GetCryptoki() {
    if (g_library == nullptr)
        g_library = new Library{{}, g_parentsLibrary};
    return g_library->cryptoki;
}

// In the child of a fork the library is as if just loaded. What the parent's threads were working
// on can't even be destroyed; it stays where leak checkers find it.
void LeaveToParent() {
    RenewCallLocks();
    g_calls = g_waits = 0;
    if (g_library != nullptr)
        g_parentsLibrary = std::exchange(g_library, nullptr);
}

__attribute__((constructor)) void my_init() try {
    pthread_atfork(nullptr, nullptr, LeaveToParent);
    g_tracer = new CLogger;
} catch (const std::exception&) { // then without a log
}

// Ends the calls that may wait for an event, and returns when their threads have left the library's
// code, which may be gone right after. Only a call whose look at the readers hangs for longer than
// the limit, or needs what another running call has, is left behind: that does no harm to a program
// that exits, but crashes one that goes on without the library.
void EndWaits() {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::seconds limit(10);
    const auto deadline = Clock::now() + limit;
    bool isAbandoned = g_library == nullptr;
    for (;;) {
        isAbandoned = isAbandoned || g_library->cryptoki.Abandon();
        if (g_waits <= 0 || g_calls > 0 || Clock::now() > deadline)
            break;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    // Out of the count, a call still has to return, which no lock or count can tell of.
    if (g_hasWaited)
        LetOtherThreadsRunOn(Clock::now() + limit);
}

// What an exit ends next are the static objects of the modules and of OpenSSL, which other threads'
// calls still use.
void LetCallsEnd() {
    using Clock = std::chrono::steady_clock;
    const auto deadline = Clock::now() + std::chrono::seconds(2); // the user may be asked
    if (g_isUnloaded || t_calls > 0)
        return;
    t_exits = g_isExiting = true;
    while (g_calls > 0 && Clock::now() < deadline)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

__attribute__((destructor)) void my_fini() {
    g_isUnloaded = true;
    // A program may end in the midst of a call, even out of a signal handler there. To wait for
    // that call could take for ever, and it still needs everything. While it sleeps in a wait, what
    // other processes see can be given back.
    if (t_calls == 0)
        EndWaits();
    else if (IsWaiting() && g_library != nullptr)
        g_library->cryptoki.Abandon();
    if (g_calls > 0 || g_waits > 0)
        return;
    delete std::exchange(g_library, nullptr);
    delete std::exchange(g_tracer, nullptr);
}

// ---- Calls ----

CK_RV AnswerException(CK_RV rv) try {
    if (g_tracer != nullptr)
        g_tracer->add_track(nullptr, rv, "Unexpected Exception Caught !!!");
    return rv;
} catch (const std::exception&) {
    return rv;
}

CK_RV Perform(const CallText& text, const CK_ULONG* values, CallLock::Kind kind,
              const std::function<CK_RV(CallLock&)>& operation) {
    const auto isTooLate = [] { return g_isExiting && !t_exits; };
    if (isTooLate())
        return CKR_CRYPTOKI_NOT_INITIALIZED;
    const RunningCall running(kind);
    if (g_isUnloaded)
        return CKR_CRYPTOKI_NOT_INITIALIZED;
    CallLock call(text.function, kind);
    if (isTooLate())
        return CKR_CRYPTOKI_NOT_INITIALIZED;
    try {
        if (g_tracer == nullptr || !g_tracer->IsLoggerEnabled())
            return operation(call);
        CallTrace trace(*g_tracer, text, values);
        const CK_RV rv = operation(call);
        trace.End(rv);
        return rv;
    } catch (const std::bad_alloc&) {
        return AnswerException(CKR_HOST_MEMORY);
    } catch (const std::length_error&) {
        return AnswerException(CKR_HOST_MEMORY);
    } catch (const abi::__forced_unwind&) { // the thread is being cancelled
        throw;
    } catch (...) {
        return AnswerException(CKR_GENERAL_ERROR);
    }
}

template <typename Operation, typename First, typename... Others>
CK_RV Run(CallLock& call, Operation operation, First first, Others... others) {
    if constexpr (std::is_same_v<Operation, CK_RV>)
        return operation;
    else if constexpr (std::is_invocable_v<Operation, CallLock&, First, Others...>)
        return operation(call, first, others...);
    else if constexpr (std::is_invocable_v<Operation, Cryptoki&, First, Others...>)
        return (GetCryptoki().*operation)(first, others...);
    else if constexpr (std::is_invocable_v<Operation, Cryptoki&, CallLock&, First, Others...>)
        return (GetCryptoki().*operation)(call, first, others...);
    else if constexpr (std::is_invocable_v<Operation, Cryptoki&, First>)
        return (GetCryptoki().*operation)(first);
    else
        return GetCryptoki().CallSession(operation, first, others...);
}

template <typename Operation, typename... Arguments>
CK_RV Call(const CallText& text, Operation operation, Arguments... arguments) {
    const CK_ULONG values[] = {(CK_ULONG)arguments...};
    const auto run = [&](CallLock& call) { return Run(call, operation, arguments...); };
    const bool mayWait = std::is_same_v<Operation, decltype(&Cryptoki::WaitForSlotEvent)> &&
                         (values[0] & CKF_DONT_BLOCK) == 0;
    return Perform(text, values, mayWait ? CallLock::kWaiting : CallLock::kOrdinary, std::ref(run));
}

CK_RV GetFunctionList(CallLock&, CK_FUNCTION_LIST** list) {
    if (list == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    *list = &g_functionList.standard;
    return LOGGED(CKR_OK);
}

CK_RV Initialize(CallLock&, void* arguments) {
    const CK_RV rv = GetCryptoki().Initialize(arguments);
    if (rv != CKR_OK)
        return rv;
    unsigned char used = 0;
    SYS_RAND(&used, sizeof used); // OpenSSL's own exit handler is to come after this one
    std::atexit(LetCallsEnd);
    return rv;
}

// Programs that pass something here finalise the library all the same.
CK_RV Finalize(CallLock& call, void*) {
    return GetCryptoki().Finalize(call, nullptr);
}

} // namespace

using namespace trace_form;

#define EXPORT(name, operation, labelWidth, ...)                                                   \
    EXPORTED CK_RV name(PARAMETERS(name, __VA_ARGS__)) {                                           \
        static constexpr CallText text{#name, labelWidth, {__VA_ARGS__}};                          \
        return Call(text, operation, ARGUMENTS(__VA_ARGS__));                                      \
    }
#include "p11mux/calls/exported_functions.inc"
