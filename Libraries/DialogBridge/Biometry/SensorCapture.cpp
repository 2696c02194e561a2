#include "DialogBridge/Biometry/SensorCapture.h"

#include "CoreLib/CardFrameworkException.h"
#include "DialogBridge/Process/UserWait.h"
#include "Platform/thread.h"

#include <openssl/crypto.h>

#include <condition_variable>
#include <mutex>
#include <utility>
#include <vector>

namespace VC {

namespace {

using std::chrono::milliseconds;

constexpr milliseconds kTimeToStop(1500);
constexpr milliseconds kPause(50);

constexpr auto kFailed = static_cast<CaptureResult>(-1);

// What a plug-in gave.
struct Sample {
    BioUnit& sensor;
    unsigned length;
    unsigned char* data = nullptr;

    ~Sample() {
        if (data == nullptr)
            return;
        OPENSSL_cleanse(data, length);
        sensor.memFree(data);
    }
};

struct Connection {
    BioUnit& sensor;
    ~Connection() { sensor.disconnect(); }
};

// From a sensor that is connected.
void ReadSample(BioUnit& sensor, unsigned expectedLength, Capture& capture) {
    constexpr unsigned kPurpose = 2;
    constexpr unsigned kFormat = 1;
    Sample sample{sensor, expectedLength};
    unsigned quality = 0;
    const auto result = static_cast<CaptureResult>(
        sensor.sensorCaptureSample(kPurpose, kFormat, &sample.data, &sample.length, &quality));
    if (result == CaptureResult::Done && sample.data != nullptr)
        capture.sample.SetByteBuffer(sample.data, static_cast<long>(sample.length));
    capture.result = result;
}

} // namespace

// A capture with its threads, which share it.
class SensorCapture::Job : public std::enable_shared_from_this<Job> {
public:
    Job(std::shared_ptr<BioUnit> sensor, unsigned expectedLength, long cardHandle, long cardContext)
        : m_sensor(std::move(sensor)), m_expectedLength(expectedLength), m_cardHandle(cardHandle),
          m_cardContext(cardContext) {}

    void Start() { Require(StartThread(&Job::TakeSample)); }
    // False when it still runs after the limit or was given up.
    bool WaitForEnd(milliseconds limit) {
        bool hasEnded = false;
        Wait(limit, [&] {
            hasEnded = m_running == 0 && !m_isGivenUp;
            return hasEnded || m_isGivenUp;
        });
        return hasEnded;
    }
    void GiveUp() {
        Change([this] { m_isGivenUp = true; });
    }
    // Ends what still runs, and the threads.
    void End();

    Capture TakeResult() { return std::move(m_capture); }

private:
    using Step = void (Job::*)();
    struct Thread {
        std::shared_ptr<Job> job;
        Step step;
    };

    bool StartThread(Step step);
    static void* RunThread(void* thread);
    void TakeSample();
    void Cancel();

    template <typename Condition>
    bool Wait(milliseconds limit, const Condition& condition) {
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, limit, condition);
    }
    template <typename Action>
    void Change(const Action& action) {
        const std::lock_guard hold(m_mutex);
        action();
        m_changed.notify_all();
    }

    const std::shared_ptr<BioUnit> m_sensor;
    const unsigned m_expectedLength;
    const long m_cardHandle;
    const long m_cardContext;
    std::vector<pthread_t> m_threads;

    std::mutex m_mutex; // for the flags
    std::condition_variable m_changed;
    int m_running = 0;
    bool m_isGivenUp = false;
    bool m_isLeft = false;
    Capture m_capture; // of the thread until that ends
};

bool SensorCapture::Job::StartThread(Step step) {
    auto thread = std::make_unique<Thread>(Thread{shared_from_this(), step});
    m_threads.emplace_back();
    Change([this] { ++m_running; });
    if (CreateThreadWithoutSignals(m_threads.back(), RunThread, thread.get()) == 0) {
        thread.release();
        return true;
    }
    m_threads.pop_back();
    Change([this] { --m_running; });
    return false;
}

void* SensorCapture::Job::RunThread(void* thread) {
    const std::unique_ptr<Thread> self(static_cast<Thread*>(thread));
    Job& job = *self->job;
    try {
        (job.*self->step)();
    } catch (...) { // the result tells it
    }
    job.Change([&job] { --job.m_running; });
    return nullptr;
}

void SensorCapture::Job::TakeSample() {
    m_capture.result = kFailed;
    const auto result =
        static_cast<CaptureResult>(m_sensor->connect(0, m_cardHandle, m_cardContext));
    m_capture.wasConnected = result == CaptureResult::Done;
    if (!m_capture.wasConnected) {
        m_capture.result = result;
        return;
    }
    const Connection connection{*m_sensor};
    ReadSample(*m_sensor, m_expectedLength, m_capture);
}

// Again and again: a plug-in may forget what comes before the capture has begun.
void SensorCapture::Job::Cancel() {
    do
        m_sensor->cancel();
    while (!Wait(kPause, [this] { return m_running == 1 || m_isLeft; }));
}

void SensorCapture::Job::End() {
    if (m_threads.empty())
        return;
    const auto hasEnded = [this] { return m_running == 0; };
    if (!Wait(milliseconds(0), hasEnded))
        StartThread(&Job::Cancel);
    const bool isOver = Wait(kTimeToStop, hasEnded);
    for (const pthread_t thread : m_threads)
        isOver ? pthread_join(thread, nullptr) : pthread_detach(thread);
    m_threads.clear();
    if (isOver)
        return;
    KeepLibrary();
    Change([this] { m_isLeft = true; });
}

SensorCapture::SensorCapture(std::shared_ptr<BioUnit> sensor, unsigned expectedLength,
                             long cardHandle, long cardContext)
    : m_job(std::make_shared<Job>(std::move(sensor), expectedLength, cardHandle, cardContext)) {}

SensorCapture::~SensorCapture() {
    End();
}

void SensorCapture::Start() {
    AnnounceUserWait();
    m_job->Start();
}

bool SensorCapture::WaitForEnd(milliseconds limit) {
    return m_job->WaitForEnd(limit);
}

void SensorCapture::GiveUp() {
    m_job->GiveUp();
}

void SensorCapture::End() {
    m_job->End();
}

Capture SensorCapture::TakeResult() {
    return m_job->TakeResult();
}

} // namespace VC
