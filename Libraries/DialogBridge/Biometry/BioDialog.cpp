#include "DialogBridge/Biometry/BioDialog.h"

#include "CryptoTools/SecretBytes.h"
#include "CryptoTools/crypto_openssl.h"
#include "DialogBridge/Process/ChildProgram.h"
#include "DialogBridge/Process/UserWait.h"
#include "DialogBridge/Protocol/SecureSocket.h"

#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <exception>
#include <memory>
#include <mutex>
#include <new>
#include <string>
#include <utility>
#include <vector>

namespace VC {

namespace {

using std::chrono::milliseconds;

constexpr int kHandle = 1;
constexpr milliseconds kTimeToStart(20000);
constexpr milliseconds kTimeToEnd(3000);

bool Start(ChildProgram& child, const char* program, const std::vector<std::string>& arguments) {
    const bool isStarted = child.Start(program, arguments) == 0;
    if (!isStarted)
        std::fprintf(stderr, "SYS_Spawn error in execvp starting %s\n", program);
    return isStarted;
}

// Others must not find the name by chance; it isn't secret.
std::string NewChannelName() {
    std::uint32_t number = 0;
    const std::time_t now = std::time(nullptr);
    std::tm local = {};
    char date[80];
    if (SYS_RAND(&number, sizeof number) == -1 || localtime_r(&now, &local) == nullptr)
        return {};
    std::strftime(date, sizeof date, "BioPrompter_%F_%T_", &local);
    return date + std::to_string(number % 1000 + 1);
}

class RecordWriter {
public:
    void Add(std::uint32_t number) {
        for (int shift = 24; shift >= 0; shift -= 8)
            m_bytes[m_size++] = static_cast<unsigned char>(number >> shift);
    }
    void AddFlag(bool flag) { m_bytes[m_size++] = flag; }
    void AddName(const char (&name)[kBioUnitNameSize]) {
        std::copy_n(name, strnlen(name, kBioUnitNameSize - 1), &m_bytes[m_size]);
        m_size += kBioUnitNameSize;
    }
    const std::array<unsigned char, kBioRecordSize>& Bytes() const { return m_bytes; }

private:
    std::array<unsigned char, kBioRecordSize> m_bytes{};
    std::size_t m_size = 0;
};

std::array<unsigned char, kBioRecordSize> ToRecord(const BIODLG_DATA& data, bool showUnitChoice,
                                                   bool showCancel) {
    RecordWriter record;
    record.Add(data.title);
    record.AddFlag(showUnitChoice);
    record.AddFlag(showCancel);
    for (const std::uint32_t number :
         {data.instruction, data.fingerName, data.warning, data.parameters[0], data.parameters[1],
          data.parameters[2], data.pinLabel, data.pinState, data.combination, data.unitCount,
          data.selectedUnit})
        record.Add(number);
    for (const auto& name : data.unitNames)
        record.AddName(name);
    record.Add(data.selectedFinger);
    for (const auto& finger : data.fingers) {
        record.Add(finger.value);
        record.Add(finger.state);
    }
    record.Add(data.lastParameter);
    return record.Bytes();
}

struct Callbacks {
    BioPinCallback onPin;
    BioUnitCallback onUnit;
    BioFingerCallback onFinger;
    BioExitCallback onExit;
    void* context;
};

class BioDlgProxy : public util::ISecureSocketProcessor {
public:
    BioDlgProxy(const std::string& name, const Callbacks& callbacks, bool showUnitChoice,
                bool showCancel)
        : m_name(name), m_callbacks(callbacks), m_showUnitChoice(showUnitChoice),
          m_showCancel(showCancel), m_client(name, *this, nullptr) {}

    bool Open() {
        if (!Start(m_program, kBioPrompter, {kBioPrompter, m_name}))
            return false;
        const pid_t pid = m_program.Pid();
        if (m_program.TryToReach(kTimeToStart, [&] { return m_client.connect(pid); }))
            return true;
        m_program.Stop();
        return false;
    }

    void BioDlgUpdate(const BIODLG_DATA& data, bool init) {
        m_selectedUnit = static_cast<int>(data.selectedUnit);
        m_selectedFinger = static_cast<int>(data.selectedFinger);
        const auto record = ToRecord(data, m_showUnitChoice, m_showCancel);
        m_client.encryptWrite(init ? BioInit : BioUpdate, record.data(), record.size());
    }

    void Close(int code) {
        if (code != kBioCancelled)
            m_client.encryptWrite(BioClose, reinterpret_cast<const unsigned char*>(&code),
                                  sizeof code);
        m_client.disconnect();
        if (!m_program.WaitForEnd(kTimeToEnd))
            m_program.Stop();
    }

    // The callbacks may close the dialog: nothing here is touched after them.
    void processMessage(unsigned char type, const unsigned char* payload,
                        unsigned int length) override {
        if (type == BioPinEntered) {
            crypto::SecretVector pin(length + 1);
            std::copy_n(payload, length, pin.begin());
            m_callbacks.onPin(m_callbacks.context, reinterpret_cast<char*>(pin.data()),
                              static_cast<int>(length));
            return;
        }
        int value = 0;
        if (length < sizeof value)
            return;
        std::memcpy(&value, payload, sizeof value);
        if (type == BioUnitSelected) {
            m_selectedUnit = value;
            m_callbacks.onUnit(m_callbacks.context, value);
        } else if (type == BioFingerSelected) {
            m_selectedFinger = value;
            m_callbacks.onFinger(m_callbacks.context, value);
        } else if (type == BioExit) {
            m_callbacks.onExit(m_callbacks.context, value);
        }
    }

    int SelectedUnit() const { return m_selectedUnit; }
    int SelectedFinger() const { return m_selectedFinger; }
    bool IsOfThisProcess() const { return m_process == getpid(); }

private:
    const pid_t m_process = getpid();
    const std::string m_name;
    const Callbacks m_callbacks;
    const bool m_showUnitChoice;
    const bool m_showCancel;
    std::atomic<int> m_selectedUnit{0};
    std::atomic<int> m_selectedFinger{0};
    ChildProgram m_program;
    util::SecureSocketClient m_client;
};

using SharedProxy = std::shared_ptr<BioDlgProxy>;

std::mutex g_opening;
std::mutex g_lock;
SharedProxy* sBioDialogProxy = nullptr; // an object would be destroyed at exit, under its thread

// The locks of a forked process may belong to threads that it doesn't have.
[[maybe_unused]] const int g_forkHandler = pthread_atfork(nullptr, nullptr, [] {
    new (&g_opening) std::mutex;
    new (&g_lock) std::mutex;
});

// A forked process has its parent's dialog in memory, but not its thread.
bool HasDialog(int handle) {
    return handle == kHandle && sBioDialogProxy != nullptr && (*sBioDialogProxy)->IsOfThisProcess();
}

SharedProxy Find(int handle) {
    const std::lock_guard<std::mutex> hold(g_lock);
    return HasDialog(handle) ? *sBioDialogProxy : nullptr;
}

SharedProxy Take(int handle) {
    const std::lock_guard<std::mutex> hold(g_lock);
    if (!HasDialog(handle))
        return nullptr;
    const std::unique_ptr<SharedProxy> taken(std::exchange(sBioDialogProxy, nullptr));
    return *taken;
}

bool PopUp(const BIODLG_DATA& data, const Callbacks& callbacks, int& handle, bool showUnitChoice,
           bool showCancel) {
    const std::unique_lock<std::mutex> opening(g_opening, std::try_to_lock);
    const std::string name = NewChannelName();
    if (!opening || Find(kHandle) || name.empty())
        return false;
    const auto proxy = std::make_shared<BioDlgProxy>(name, callbacks, showUnitChoice, showCancel);
    if (!proxy->Open())
        return false;
    { // before the program can answer, for the callbacks
        const std::lock_guard<std::mutex> hold(g_lock);
        sBioDialogProxy = new SharedProxy(proxy);
        handle = kHandle;
    }
    proxy->BioDlgUpdate(data, true);
    return true;
}

} // namespace
} // namespace VC

bool BioDlgPopUp(BIODLG_DATA* data, BioPinCallback onPin, BioUnitCallback onUnit,
                 BioFingerCallback onFinger, BioUnusedCallback, BioExitCallback onExit,
                 void* context, int* handle, bool showUnitChoice, bool showCancel) try {
    VC::AnnounceUserWait();
    return VC::PopUp(*data, {onPin, onUnit, onFinger, onExit, context}, *handle, showUnitChoice,
                     showCancel);
} catch (const std::exception&) {
    return false;
}

int BioDlgUpdate(int handle, BIODLG_DATA* data) try {
    const VC::SharedProxy proxy = VC::Find(handle);
    if (!proxy)
        return 0;
    proxy->BioDlgUpdate(*data, false);
    return 1;
} catch (const std::exception&) {
    return 0;
}

int BioDlgClose(int handle, int code) try {
    const VC::SharedProxy proxy = VC::Take(handle);
    if (!proxy)
        return 0;
    proxy->Close(code);
    return 1;
} catch (const std::exception&) {
    return 0;
}

int GetSelectedBioUnit(int handle, int* unit) {
    const VC::SharedProxy proxy = VC::Find(handle);
    if (!proxy)
        return 0;
    *unit = proxy->SelectedUnit();
    return 1;
}

int BioDlgGetSelectedFinger(int handle, int* finger) {
    const VC::SharedProxy proxy = VC::Find(handle);
    if (!proxy)
        return 0;
    *finger = proxy->SelectedFinger();
    return 1;
}

int BioModelessMsg(int messageId) try {
    VC::ChildProgram box;
    const std::string id = std::to_string(messageId);
    return VC::Start(box, VC::kBioPrompter, {VC::kBioPrompter, VC::kWithoutSocket, id}) ? box.Pid()
                                                                                        : -1;
} catch (const std::exception&) {
    return -1;
}

int VC::util::SYS_Spawn(const char* program, char** argv) {
    std::vector<std::string> arguments;
    for (; *argv != nullptr; ++argv)
        arguments.emplace_back(*argv);
    ChildProgram child;
    return Start(child, program, arguments) ? child.Pid() : -1;
}
