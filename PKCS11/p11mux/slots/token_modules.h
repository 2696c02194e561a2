// The token modules that the configuration names, loaded and initialised.
#pragma once

#include "p11mux/base/token_function.h"

#include <p11-kit/pkcs11.h>

#include <cstddef>
#include <string>
#include <vector>

class TokenModules {
public:
    static constexpr std::size_t kMaxCount = 15;

    TokenModules() = default;
    TokenModules(const TokenModules&) = delete;
    TokenModules& operator=(const TokenModules&) = delete;

    // Loads every module that is switched on, and passes over those that fail. CKR_FUNCTION_FAILED
    // without a configuration, CKR_GENERAL_ERROR when no module could be loaded.
    CK_RV InitializeTokenDlls();

    // Finalises and unloads all modules, also when some fail; the first failure is the answer.
    CK_RV FinalizeTokenDlls();

    // Library handles. An earlier module's slots come first.
    const std::vector<void*>& Handles() const { return m_handles; }

private:
    bool LoadAndInitializeToken(const std::string& path);
    bool Unload(void* module);

    std::vector<void*> m_handles;
    TokenFunctionCache m_functions;
};
