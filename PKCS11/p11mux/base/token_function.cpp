#include "p11mux/base/token_function.h"

#include <utility>

namespace {

TokenFunctionCache* g_cache = nullptr;

void* Find(void* module, const char* name) {
    void* address = nullptr;
    SYS_dyn_GetAddress(&module, &address, name);
    return address;
}

} // namespace

TokenFunctionCache::TokenFunctionCache() {
    g_cache = this;
}

TokenFunctionCache::~TokenFunctionCache() {
    if (g_cache == this)
        g_cache = nullptr;
}

void* FindTokenFunction(void* module, const char* name) {
    if (g_cache == nullptr)
        return Find(module, name);
    const auto [place, isNew] = g_cache->m_addresses.try_emplace({module, name});
    if (isNew)
        place->second = Find(module, name);
    return place->second;
}
