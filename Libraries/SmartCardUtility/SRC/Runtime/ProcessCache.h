// What the process remembers by name until the library is unloaded.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

namespace SCU {

// Made for statics: any thread may use it at any time, also one that still runs while the process
// ends. A static FreeAtUnload next to it gives the memory back.
//
// While another thread uses it, nothing is found and nothing stored: a forked process may have
// inherited the lock of a thread that it doesn't have.
template <typename Value>
class ProcessCache {
public:
    std::optional<Value> Find(const std::string& name) {
        const std::unique_lock hold(m_mutex, std::try_to_lock);
        if (!hold || m_values == nullptr)
            return std::nullopt;
        const auto found = m_values->find(name);
        return found != m_values->end() ? std::optional(found->second) : std::nullopt;
    }

    void Store(const std::string& name, Value value) {
        const std::unique_lock hold(m_mutex, std::try_to_lock);
        if (!hold)
            return;
        if (m_values == nullptr)
            m_values = new std::map<std::string, Value>;
        m_values->insert_or_assign(name, std::move(value));
    }

    void Free() {
        const std::unique_lock hold(m_mutex, std::try_to_lock);
        if (hold)
            delete std::exchange(m_values, nullptr);
    }

private:
    std::mutex m_mutex;
    std::map<std::string, Value>* m_values = nullptr; // an object would be destroyed too early
};

template <typename Value>
class FreeAtUnload {
public:
    explicit FreeAtUnload(ProcessCache<Value>& cache) : m_cache(cache) {}
    ~FreeAtUnload() { m_cache.Free(); }
    FreeAtUnload(const FreeAtUnload&) = delete;
    FreeAtUnload& operator=(const FreeAtUnload&) = delete;

private:
    ProcessCache<Value>& m_cache;
};

} // namespace SCU
