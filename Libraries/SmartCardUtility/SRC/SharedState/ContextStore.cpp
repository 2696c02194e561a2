#include "SmartCardUtility/SRC/SharedState/ContextStore.h"

#include "CoreLib/CardFrameworkException.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/SharedState/SharingException.h"

#include <algorithm>
#include <memory>
#include <string_view>
#include <utility>

namespace SCU {

struct ContextStore::Entry {
    explicit Entry(const std::string& uniqueId) : key(uniqueId) {}

    const std::string key;
    SharedContext context{key.c_str()};
    Entry* next = nullptr;
};

namespace {

constexpr std::string_view kKeyPrefix = "Shm_PTX50_SCU_Cxt_";
constexpr char kPrefix[] = "\t\tContextMnger                 ";

void Require(const SharedContext::Step& lock) {
    if (!lock)
        throw SharingException("Semaphore locking error.");
}

} // namespace

// A plain pointer, as programs still close their cards in exit handlers.
ContextStore::Entry* ContextStore::s_first = nullptr;

SharedContext* ContextStore::Find(const std::string& key) {
    for (Entry* entry = s_first; entry != nullptr; entry = entry->next)
        if (entry->key == key) {
            entry->context.Follow();
            return &entry->context;
        }
    return nullptr;
}

SharedContext& ContextStore::Open(const std::string& key) {
    SharedContext* context = Find(key);
    const bool known = context != nullptr;
    if (!known) {
        auto entry = std::make_unique<Entry>(key);
        entry->context.Attach();
        entry->next = s_first;
        s_first = entry.release();
        context = &s_first->context;
    } else if (!context->IsValid()) {
        context->Attach();
    }
    SCU_TRACE(DEBUG, kPrefix << "<- CreateContext(\"" << key
                             << "\") current ref count=" << context->ConnectionCount()
                             << " isContextAlreadyExist: " << std::boolalpha << known);
    return *context;
}

std::string ContextStore::MakeUniqueId(const std::string& name) {
    return std::string(kKeyPrefix) + name;
}

std::string ContextStore::ReaderOf(const std::string& key) {
    return key.substr(std::min(key.size(), kKeyPrefix.size()));
}

std::string ContextStore::CreateContext(const std::string& name) {
    const SharedContext::Step lock;
    Require(lock);
    std::string key = MakeUniqueId(name);
    ++Open(key).m_localConnections;
    return key;
}

SharedContext& ContextStore::GetContext(const std::string& key) {
    if (key.empty())
        return SharedContext::DefaultContext;
    const SharedContext::Step lock;
    Require(lock);
    SharedContext* const context = Find(key);
    if (context != nullptr)
        return context->IsValid() ? *context : Open(key);
    try {
        return Open(key);
    } catch (const VC::CardFrameworkException&) {
        return SharedContext::DefaultContext;
    }
}

void ContextStore::ReleaseContext(const std::string& key, std::uint64_t session) {
    const SharedContext::Step lock;
    Require(lock);
    if (s_first == nullptr)
        return;
    SharedContext* const context = Find(key);
    if (context == nullptr) {
        SCU_TRACE(ERROR, "Context not found: " << key);
        return;
    }
    if (!context->IsValid()) {
        context->TraceInvalid('C', 0);
        return;
    }
    if (session != 0 && session != context->m_session)
        return;
    context->ReleaseRefCount();
    if (context->m_localConnections > 1) {
        --context->m_localConnections;
        SCU_TRACE(DEBUG, kPrefix << "-> ReleaseContext(\"" << key
                                 << "\") at least one remaining local connection exists: ("
                                 << context->m_localConnections << ")");
        return;
    }
    SCU_TRACE(DEBUG, kPrefix << "-> ReleaseContext(\"" << key
                             << "\") Last local Connection just closed (0)");
    context->Leave();
}

void ContextStore::InvalidateContext(const std::string& key) {
    const SharedContext::Step lock;
    Require(lock);
    SharedContext* const context = Find(key);
    if (context == nullptr || !context->IsValid())
        return;
    context->ResetRefCount();
    context->Detach();
    SCU_TRACE(DEBUG, kPrefix << "-> InvalidateContext(\"" << key
                             << "\") remove context from the contextStore.");
}

void ContextStore::LeaveAll() {
    const SharedContext::Step lock;
    for (Entry* entry = lock ? s_first : nullptr; entry != nullptr; entry = entry->next) {
        entry->context.Follow();
        if (entry->context.IsValid())
            entry->context.Leave();
        else
            entry->context.Detach();
    }
}

void ContextStore::ReleaseAll() {
    LeaveAll();
    while (s_first != nullptr)
        delete std::exchange(s_first, s_first->next);
}

} // namespace SCU
