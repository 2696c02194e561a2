#include "Platform/LogConfigurator.h"

#include "Platform/shared_memory.h"
#include "Platform/text_signature.h"
#include "logger_signature_key.h"

#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <mutex>
#include <new>
#include <string>
#include <string_view>
#include <utility>

namespace {

constexpr char kConsentObject[] = "user_consent_status";

// Byte for byte what lies in the shared object.
struct st_loggerState {
    unsigned char logEnabled = 0;
    unsigned char userConsent = 0;
    unsigned char userPrompted = 0;
};
static_assert(sizeof(st_loggerState) == 3);

// For whose logs the user is asked for his consent. Not all are part of this system.
constexpr const char* kComponents[] = {"SCU",
                                       "TokenPKCS15",
                                       "p11mux",
                                       "KestrelPkcs11Multiplexer",
                                       "TokenIASVL",
                                       "v4TokenSmartCardEx",
                                       "v4TokenSmartCardApdu"};

// The digits of the last signature in the text. Empty when there is none, or one of a wrong length.
std::string_view FindSignature(std::string_view text) {
    constexpr std::string_view blanks = " \t\n\v\f\r";
    constexpr std::size_t digits = 2 * sizeof VC::SignatureKey::modulus;
    std::string_view found;
    while (!text.empty()) {
        const std::string_view word = text.substr(0, text.find_first_of(blanks));
        text.remove_prefix(std::min(word.size() + 1, text.size()));
        const std::size_t equals = word.find('=');
        if (equals == word.npos || word.find("Signature") == word.npos)
            continue;
        found = word.substr(equals + 1);
        if (found.size() != digits)
            return {};
    }
    return found;
}

bool IsSigned(const std::string& text) {
    return VC::CheckTextSignature(text, FindSignature(text), VC::logger_signature_key) == 0;
}

// The state lives as long as a process has a handle on it. A plain pointer, so that nothing has to
// run when the library is unloaded.
std::mutex g_keptMutex;
SYS_ShmHandle* g_kept = nullptr;
uid_t g_keptFor = 0; // a program may become another user

// A forked process may have inherited the lock of a thread that it doesn't have.
[[maybe_unused]] const int g_forkHandler =
    pthread_atfork(nullptr, nullptr, [] { new (&g_keptMutex) std::mutex; });

// Another thread may fork at any moment: the child must not find a handle that is gone.
void Keep(SYS_ShmHandle* state) {
    SYS_shm_delete(std::exchange(g_kept, state));
    g_keptFor = geteuid();
}

st_loggerState ReadState() {
    const std::lock_guard<std::mutex> kept(g_keptMutex);
    st_loggerState state;
    // What the process has may have been removed or shortened, or have come with a fork.
    if (g_keptFor == geteuid() && SYS_shm_is_current(g_kept) != 0 &&
        SYS_shm_read(g_kept, 0, &state, sizeof state) == 0)
        return state;
    Keep(SYS_shm_get(kConsentObject));
    return SYS_shm_read(g_kept, 0, &state, sizeof state) == 0 ? state : st_loggerState();
}

} // namespace

VC::ConfigHandle LogConfigurator::OpenSignedConfig(const char* directory) {
    return VC::OpenCheckedConfig(directory, IsSigned);
}

bool LogConfigurator::CheckLogEnableInFile(const char* directory) {
    const VC::ConfigHandle config = OpenSignedConfig(directory);
    return std::any_of(std::begin(kComponents), std::end(kComponents), [&](const char* component) {
        return VC::ConfigInt(config.get(), component) == 1;
    });
}

bool LogConfigurator::IsLogEnabled() {
    return ReadState().logEnabled != 0;
}

bool LogConfigurator::GetUserConsent() {
    return ReadState().userConsent != 0;
}

bool LogConfigurator::IsUserPrompted() {
    return ReadState().userPrompted != 0;
}

bool LogConfigurator::SetUserConsent(bool logEnabled, bool consent, bool prompted) {
    const st_loggerState state{logEnabled, consent, prompted};
    const std::lock_guard<std::mutex> kept(g_keptMutex);
    Keep(SYS_shm_create(kConsentObject, sizeof state));
    return SYS_shm_write(g_kept, 0, &state, sizeof state) == 0;
}

int LogConfigurator::FreeTriggerSharedMem() {
    const std::lock_guard<std::mutex> kept(g_keptMutex);
    return SYS_shm_delete(std::exchange(g_kept, nullptr)) == 0 ? 0 : 11;
}
