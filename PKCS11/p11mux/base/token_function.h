// Calls the functions of a loaded token module.
#pragma once

#include "Platform/dyn.h"
#include "TokenModule/token_module.h"
#include "p11mux/base/internal_error.h"
#include "p11mux/base/step_log.h"

// Buffers for the names of TOK_GetSlotInfo and TOK_GetTokenInfo. The second has room for a module
// that writes more than it may.
constexpr std::size_t kApplicationNameSize = 20;
constexpr std::size_t kExtraNameSize = 512;

// Results of a slot that works, but without a usable card.
inline bool IsAboutToken(CK_RV rv) {
    return rv == CKR_DEVICE_REMOVED || rv == CKR_TOKEN_NOT_PRESENT ||
           rv == CKR_TOKEN_NOT_RECOGNIZED;
}

// One function of a module, for use at once: the module may be unloaded after the current PKCS#11
// call. False when the module lacks it, which is logged; a call then answers CKR_FUNCTION_FAILED.
//
//     rv = TOKEN_FUNCTION(module, TOK_DestroyObject)(slot, handle);
#define TOKEN_FUNCTION(module, name) TokenFunction<decltype(name)>(module, #name)

template <typename Signature>
class TokenFunction;

template <typename... Arguments>
class TokenFunction<CK_RV(Arguments...)> {
public:
    TokenFunction(void* module, const char* name) {
        void* address = nullptr;
        if (SYS_dyn_GetAddress(&module, &address, name) != 0) {
            g_ulInternalError = kModuleFunctionMissing;
            LogStep(__FILE_NAME__, __LINE__, name, CKR_FUNCTION_FAILED);
        }
        m_function = reinterpret_cast<CK_RV (*)(Arguments...)>(address);
    }

    explicit operator bool() const { return m_function != nullptr; }

    CK_RV operator()(Arguments... arguments) const {
        return m_function == nullptr ? CKR_FUNCTION_FAILED : m_function(arguments...);
    }

private:
    CK_RV (*m_function)(Arguments...);
};
