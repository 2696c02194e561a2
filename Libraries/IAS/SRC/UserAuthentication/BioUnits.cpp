#include "IAS/SRC/UserAuthentication/BioUnits.h"

#include "DialogBridge/Biometry/BioLib.h"

#include <pthread.h>

#include <mutex>
#include <new>
#include <optional>

namespace IAS {

namespace {

struct Units {
    std::mutex mutex;
    std::optional<std::vector<std::shared_ptr<BioUnit>>> list;
};

// Threads may use it while the process ends, so it is never destroyed.
union Undestroyed {
    constexpr Undestroyed() : units() {}
    ~Undestroyed() {}
    Units units;
} g_undestroyed;

// The lock of a forked process may belong to a thread that it doesn't have.
[[maybe_unused]] const int g_forkHandler =
    pthread_atfork(nullptr, nullptr, [] { new (&g_undestroyed) Undestroyed; });

} // namespace

std::vector<std::shared_ptr<BioUnit>> BioUnits(bool refresh) {
    Units& units = g_undestroyed.units;
    const std::lock_guard hold(units.mutex);
    if (refresh || !units.list)
        units.list = BioLib::enumBioUnits();
    return *units.list;
}

} // namespace IAS
