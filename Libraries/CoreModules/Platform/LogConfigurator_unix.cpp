#include "Platform/LogConfigurator.h"

#include "CryptoTools/openssl_support.h"
#include "Platform/semaphore.h"
#include "Platform/shared_memory.h"
#include "Platform/text_signature.h"
#include "logger_signature_key.h"

#include <pthread.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <memory>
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

st_loggerState ReadState() {
    st_loggerState state;
    if (SYS_shm_read(kConsentObject, &state, sizeof state, SYS_SHM_ALL_USERS) != sizeof state)
        return {};
    return state;
}

using SharedObject = std::unique_ptr<SYS_ShmHandle, crypto::ReleaseWith<SYS_shm_delete>>;

// The state's life ends with the handle on it. A plain pointer, so that nothing has to run when the
// library is unloaded.
std::mutex g_keptMutex;
SYS_ShmHandle* g_kept = nullptr;

// A forked process may have inherited the lock of a thread that it doesn't have.
[[maybe_unused]] const int g_forkHandler =
    pthread_atfork(nullptr, nullptr, [] { new (&g_keptMutex) std::mutex; });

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
    const VC::SemaphoreHold lock(SYS_SemaphoreInit("LOGCONFIG_SHAREMEM_SEM_VEX_"));
    if (!lock)
        return false;
    SharedObject object(SYS_shm_get(kConsentObject, SYS_SHM_ALL_USERS));
    const bool isNew = !object;
    if (isNew)
        object.reset(SYS_shm_create(kConsentObject, sizeof state, SYS_SHM_ALL_USERS));
    if (SYS_shm_length(object.get()) < static_cast<int>(sizeof state))
        return false;
    std::memcpy(SYS_shm_open(object.get()), &state, sizeof state);
    if (isNew) {
        SYS_shm_delete(g_kept);
        g_kept = object.release();
    }
    return true;
}

int LogConfigurator::FreeTriggerSharedMem() {
    const std::lock_guard<std::mutex> kept(g_keptMutex);
    return SYS_shm_delete(std::exchange(g_kept, nullptr)) == 0 ? 0 : 11;
}
