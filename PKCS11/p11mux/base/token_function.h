// Calls the functions of a loaded token module.
#pragma once

#include "Platform/dyn.h"
#include "TokenModule/token_module.h"
#include "p11mux/base/call_lock.h"
#include "p11mux/base/internal_error.h"
#include "p11mux/base/step_log.h"

#include <map>
#include <string_view>
#include <utility>

// Buffers for the names of TOK_GetSlotInfo and TOK_GetTokenInfo. The second has room for a module
// that writes more than it may.
constexpr std::size_t kApplicationNameSize = 20;
constexpr std::size_t kExtraNameSize = 512;

// Results of a slot that works, but without a usable card.
inline bool IsAboutToken(CK_RV rv) {
    return rv == CKR_DEVICE_REMOVED || rv == CKR_TOKEN_NOT_PRESENT ||
           rv == CKR_TOKEN_NOT_RECOGNIZED;
}

// Another object can't be read then, either.
inline bool IsDeviceFailure(CK_RV rv) {
    return rv == CKR_DEVICE_ERROR || IsAboutToken(rv);
}

// The address of a module's function, null when the module lacks it. The name outlives the cache.
void* FindTokenFunction(void* module, const char* name);

// Remembers what FindTokenFunction finds. While a library is being unloaded, the dynamic loader
// keeps all other threads waiting that ask it for something: a call that is to end first can go on
// with what is in here. The last one made is in use.
class TokenFunctionCache {
public:
    TokenFunctionCache();
    ~TokenFunctionCache();
    TokenFunctionCache(const TokenFunctionCache&) = delete;
    TokenFunctionCache& operator=(const TokenFunctionCache&) = delete;

    void Clear() { m_addresses.clear(); } // when a module is unloaded

private:
    friend void* FindTokenFunction(void* module, const char* name);

    std::map<std::pair<void*, std::string_view>, void*> m_addresses;
};

// One function of a module, for use at once: the module may be unloaded after the current PKCS#11
// call. False when the module lacks it, which is logged; a call then answers CKR_FUNCTION_FAILED.
// While another program has the card, other processes may call, and CKR_DEVICE_ERROR is the end.
//
//     rv = TOKEN_FUNCTION(module, TOK_DestroyObject)(slot, handle);
#define TOKEN_FUNCTION(module, name) TokenFunction<decltype(name)>(module, #name)

template <typename Signature>
class TokenFunction;

template <typename... Arguments>
class TokenFunction<CK_RV(Arguments...)> {
public:
    TokenFunction(void* module, const char* name)
        : m_function(reinterpret_cast<CK_RV (*)(Arguments...)>(FindTokenFunction(module, name))) {
        if (m_function == nullptr) {
            g_ulInternalError = kModuleFunctionMissing;
            LogStep(__FILE_NAME__, __LINE__, name, CKR_FUNCTION_FAILED);
        }
    }

    explicit operator bool() const { return m_function != nullptr; }

    CK_RV operator()(Arguments... arguments) const {
        if (m_function == nullptr)
            return CKR_FUNCTION_FAILED;
        CardWait wait(reinterpret_cast<const void*>(m_function));
        CK_RV rv = m_function(arguments...);
        for (; rv == CKR_CARD_BUSY; rv = m_function(arguments...)) {
            if (!wait.LetOthersCall())
                return CKR_DEVICE_ERROR;
        }
        wait.End();
        return rv;
    }

private:
    CK_RV (*m_function)(Arguments...);
};
