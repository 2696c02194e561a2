#include "DialogBridge/PinPad/Spe.h"

#include "CoreLib/CardFrameworkException.h"
#include "DialogBridge/PinPad/CSpe.h"

#include <pthread.h>

#include <atomic>
#include <exception>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

namespace {

// Numbers the objects that callers have. It holds memory only while there are any, because nothing
// of it is destroyed when the process ends or the library is unloaded.
template <typename Object>
class ObjectRegister {
public:
    int Add(std::shared_ptr<Object> object) {
        const std::lock_guard hold(m_mutex);
        if (m_objects == nullptr)
            m_objects = new Objects;
        do
            ++m_counter;
        while (m_counter == 0 || m_objects->count(Handle()) != 0);
        m_objects->emplace(Handle(), std::move(object));
        return Handle();
    }

    std::shared_ptr<Object> Find(int handle) {
        const std::lock_guard hold(m_mutex);
        if (m_objects == nullptr)
            return nullptr;
        const auto found = m_objects->find(handle);
        return found == m_objects->end() ? nullptr : found->second;
    }

    bool Remove(int handle) {
        const std::lock_guard hold(m_mutex);
        if (m_objects == nullptr || m_objects->erase(handle) == 0)
            return false;
        if (m_objects->empty())
            delete std::exchange(m_objects, nullptr);
        return true;
    }

    void Clear() {
        const std::lock_guard hold(m_mutex);
        delete std::exchange(m_objects, nullptr);
    }

    void Lock() { m_mutex.lock(); }
    void Unlock() { m_mutex.unlock(); }

private:
    using Objects = std::map<int, std::shared_ptr<Object>>;

    int Handle() const { return static_cast<int>(m_counter); }

    std::mutex m_mutex;
    unsigned m_counter = 0;
    Objects* m_objects = nullptr;
};

ObjectRegister<CSpe> _speObjects;
std::atomic<int> fLoaded = 1;

// A process forked while another thread has the lock would wait for it for ever.
[[maybe_unused]] const int g_forkHandlers = pthread_atfork(
    [] { _speObjects.Lock(); }, [] { _speObjects.Unlock(); }, [] { _speObjects.Unlock(); });

template <typename Action>
int Guarded(Action action) {
    try {
        return fLoaded != 0 && action() ? 1 : 0;
    } catch (const std::exception&) {
        return 0;
    } catch (const VC::CardFrameworkException&) {
        return 0;
    }
}

// The reader is spoken to without the lock: a PIN entry takes as long as its user.
template <typename Action>
int With(int handle, Action action) {
    return Guarded([&] {
        const std::shared_ptr<CSpe> spe = _speObjects.Find(handle);
        return spe != nullptr && action(*spe);
    });
}

template <typename Value, typename Getter>
int Get(int handle, Value* value, Getter getter) {
    return With(handle, [&](CSpe& spe) {
        if (value == nullptr)
            return false;
        *value = getter(spe);
        return true;
    });
}

template <typename Template>
int Enter(int handle, const Template* command, int* statusWord,
          int (CSpe::*enter)(const Template&)) {
    if (command == nullptr)
        return 0;
    return Get(handle, statusWord, [&](CSpe& spe) { return (spe.*enter)(*command) & 0xFFFF; });
}

template <typename Template>
int Start(int handle, const Template* command, void (CSpe::*start)(const Template&)) {
    return With(handle, [&](CSpe& spe) {
        if (command == nullptr)
            return false;
        (spe.*start)(*command);
        return true;
    });
}

} // namespace

int SpeAttach(long card, int* handle) {
    return Guarded([&] {
        if (handle == nullptr)
            return false;
        *handle = 0;
        *handle = _speObjects.Add(std::make_shared<CSpe>(card));
        return true;
    });
}

int SpeDetach(int handle) {
    return Guarded([&] { return _speObjects.Remove(handle); });
}

int SpeIsSpe(long card) {
    return Guarded([&] { return CSpe::isSpe(card); });
}

int SpeGetSCardStatus(int handle, long* status) {
    return Get(handle, status, [](CSpe& spe) { return spe.getSCardStatus(); });
}

int SpeGetCapabilities(int handle, SpeCapabilities* capabilities) {
    return Get(handle, capabilities, [](CSpe& spe) { return spe.getCapabilities(); });
}

int SpeSetLocale(int handle, unsigned short language) {
    return With(handle, [&](CSpe&) {
        CSpe::setLocale(language);
        return true;
    });
}

int SpeLoadString(int handle, int index, const char* text) {
    return With(handle, [&](CSpe& spe) { return text != nullptr && spe.loadString(index, text); });
}

int SpeDirectVerifyPin(int handle, const SpeVerifyPinTemplate* command, int* statusWord) {
    return Enter(handle, command, statusWord, &CSpe::directVerifyPin);
}

int SpeDirectChangePin(int handle, const SpeChangePinTemplate* command, int* statusWord) {
    return Enter(handle, command, statusWord, &CSpe::directChangePin);
}

int SpeDirectReplacePin(int handle, const SpeReplacePinTemplate* command, int* statusWord) {
    return Enter(handle, command, statusWord, &CSpe::directReplacePin);
}

int SpeStartVerifyPin(int handle, const SpeVerifyPinTemplate* command) {
    return Start(handle, command, &CSpe::startVerifyPin);
}

int SpeStartChangePin(int handle, const SpeChangePinTemplate* command) {
    return Start(handle, command, &CSpe::startChangePin);
}

int SpeStartReplacePin(int handle, const SpeReplacePinTemplate* command) {
    return Start(handle, command, &CSpe::startReplacePin);
}

int SpeGetKeyPressed(int handle, int* key) {
    return Get(handle, key, [](CSpe& spe) { return spe.getKeyPressed(); });
}

int SpeFinish(int handle, int* statusWord) {
    return Get(handle, statusWord, [](CSpe& spe) { return spe.finish(); });
}

int SpeAbort(int handle, int* statusWord) {
    return Get(handle, statusWord, [](CSpe& spe) { return spe.abort(); });
}

void _init() {}

void _fini() {
    fLoaded = 0;
    _speObjects.Clear();
}
