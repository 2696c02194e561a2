/*
 * Loads the token modules that the configuration lists, initialises them and keeps their handles
 * in the order in which their slots will count. Each section below p11mux gives a library path,
 * which is loaded, checked for its version and added to m_handles; a module that fails on the way
 * is unloaded, and the next section has its turn. FinalizeTokenDlls takes the modules down again
 * one by one. Both ways close libraries through Unload, which also empties the function cache.
 */
#include "p11mux/slots/token_modules.h"

#include "Platform/config_file.h"
#include "p11mux/base/call_lock.h"

#include <algorithm>
#include <cstdint>
#include <utility>

namespace {

// ReadLibraryPath and LoadAndInitializeToken drop the answer and call this just to record the
// reason.
CK_RV Fail(InternalError reason) {
    g_ulInternalError = reason;
    return LOGGED(CKR_FUNCTION_FAILED);
}

// The library that the section names; empty when it is switched off or lacks a setting.
std::string ReadLibraryPath(const std::string& sectionName) {
    const VC::ConfigHandle section(SYS_ConfigOpen(sectionName.c_str()));
    if (section == nullptr) {
        Fail(kConfigurationMissing);
        return {};
    }
    std::string path = VC::ConfigText(section.get(), "Name");
    char type[1];
    int typeSize = sizeof type;
    std::int32_t state = 0;
    // Type only has to be found; its value isn't used.
    if (path.empty() || SYS_ConfigSearchString(section.get(), "Type", type, &typeSize) != 0 ||
        SYS_ConfigSearchInt(section.get(), "State", &state) != 0) {
        Fail(kConfigurationIncomplete);
        return {};
    }
    // A State of 0 gives an empty path without recording an error.
    return state != 0 ? path : std::string();
}

// Unloading after a failure is left to the caller. A module whose own initialisation fails isn't
// finalised, but one with the wrong version is, as it has already started.
CK_RV InitializeToken(void* module) {
    CK_VERSION version = {};
    const auto initialize = TOKEN_FUNCTION(module, TOK_Initialize);
    if (!initialize)
        return CKR_FUNCTION_FAILED;
    const CK_RV rv = initialize(&version);
    if (rv != CKR_OK) {
        g_ulInternalError = 0; // the library itself hasn't failed
        return LOGGED(rv);
    }
    // Both numbers must be equal, so a module with a newer minor version is refused as well.
    if (version.major == TOKEN_API_VERSION.major && version.minor == TOKEN_API_VERSION.minor)
        return CKR_OK;
    // It may have started threads, which must be gone before it is.
    TOKEN_FUNCTION(module, TOK_Finalize)(nullptr);
    return Fail(kModuleVersionUnknown);
}

// Modules that never ask the user lack the function.
void SetUserWaitListener(void* module, void (*listener)()) {
    void* const function = FindTokenFunction(module, "TOK_SetUserWaitListener");
    if (function != nullptr)
        reinterpret_cast<decltype(&TOK_SetUserWaitListener)>(function)(listener);
}

// For the cache: what waiting calls use, which may be the first to do so.
void FindFunctionsOfWaits(void* module) {
    // The results are dropped, as the lookup itself is the purpose.
    for (const char* name : {"TOK_GetSlotList", "TOK_GetSlotInfo", "TOK_GetTokenInfo", "TOK_Open",
                             "TOK_GetDeviceStatus", "TOK_Logout"})
        FindTokenFunction(module, name);
}

} // namespace

CK_RV TokenModules::InitializeTokenDlls() {
    const VC::ConfigHandle section(SYS_ConfigOpen("p11mux"));
    if (section == nullptr)
        return Fail(kConfigurationMissing);
    const std::vector<std::string> names = VC::ConfigChildren(section.get());
    if (names.empty())
        return Fail(kConfigurationIncomplete);

    // With room for all modules set aside, push_back can't run out of memory after a module has
    // been initialised.
    m_handles.reserve(kMaxCount);
    // Decides about the swap below: with the generic module G in front, G, A, B becomes A, G, B.
    bool isGenericFirst = false;
    for (const std::string& name : names) {
        // Only loaded modules count, so sections that are switched off or fail use up no place.
        if (m_handles.size() == kMaxCount)
            break;
        const std::string path = ReadLibraryPath("p11mux/" + name);
        // After a successful load the size is 1 only for the first module, so the flag describes
        // m_handles[0].
        if (!path.empty() && LoadAndInitializeToken(path) && m_handles.size() == 1)
            isGenericFirst = path.find("libp15token") != std::string::npos;
    }
    // This has to follow the loop, because a module that fails there empties the cache when it is
    // unloaded.
    for (void* module : m_handles)
        FindFunctionsOfWaits(module);
    // The generic module claims readers for cards that another module knows better.
    if (isGenericFirst && m_handles.size() > 1)
        std::swap(m_handles[0], m_handles[1]);
    return LOGGED(m_handles.empty() ? CKR_GENERAL_ERROR : CKR_OK);
}

bool TokenModules::LoadAndInitializeToken(const std::string& path) {
    void* module = nullptr;
    if (SYS_dyn_LoadLibrary(&module, path.c_str()) != 0) {
        if (g_pLoggerDefaultLogger != nullptr)
            g_pLoggerDefaultLogger->vex_log_msg(VEX_LOG_CRITICAL,
                                                VEX_LOG_PLACE "Can't load lib: %s", __FILE_NAME__,
                                                __LINE__, __func__, path.c_str());
        g_ulInternalError = kModuleNotLoaded;
        return false;
    }
    // Two sections may name one library, which is one module all the same.
    const bool isNew = std::find(m_handles.begin(), m_handles.end(), module) == m_handles.end();
    // A library that is already listed isn't initialised again; the handle from this load is
    // closed below, and the listed module keeps its place.
    if (isNew && InitializeToken(module) == CKR_OK) {
        SetUserWaitListener(module, LetOtherProcessesCall);
        m_handles.push_back(module);
        return true;
    }
    if (!Unload(module))
        Fail(kModuleNotUnloaded);
    return false;
}

bool TokenModules::Unload(void* module) {
    // Addresses in a library are worthless once it is closed, so the cache is emptied first.
    m_functions.Clear();
    return SYS_dyn_CloseLibrary(&module) == 0;
}

CK_RV TokenModules::FinalizeTokenDlls() {
    CK_RV result = CKR_OK;
    for (void* module : m_handles) {
        // Taken away first, so that the module doesn't call the listener while it shuts down.
        SetUserWaitListener(module, nullptr);
        const CK_RV rv = LOGGED(TOKEN_FUNCTION(module, TOK_Finalize)(nullptr));
        // A failure doesn't end the loop, and the module is unloaded all the same. A failure to
        // unload doesn't show in the result.
        if (result == CKR_OK)
            result = rv;
        Unload(module);
    }
    m_handles.clear();
    return result;
}
