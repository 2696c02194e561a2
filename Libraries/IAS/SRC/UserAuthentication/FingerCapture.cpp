#include "IAS/SRC/UserAuthentication/FingerCapture.h"

#include "CoreLib/CardFrameworkException.h"
#include "DialogBridge/Biometry/BioLib.h"
#include "IAS/SRC/UserAuthentication/UserTurn.h"
#include "Platform/thread.h"

#include <openssl/crypto.h>

#include <chrono>
#include <condition_variable>
#include <exception>
#include <utility>
#include <vector>

namespace IAS {

namespace {

using std::chrono::milliseconds;

constexpr milliseconds kTimeForUser(60000);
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

Capture TakeSample(BioUnit& sensor, unsigned expectedLength) {
    constexpr unsigned kPurpose = 2;
    constexpr unsigned kFormat = 1;
    Capture capture;
    capture.result = static_cast<CaptureResult>(sensor.connect(0, 0, 0));
    if (capture.result != CaptureResult::Done)
        return capture;
    {
        Sample sample{sensor, expectedLength};
        unsigned quality = 0;
        capture.result = static_cast<CaptureResult>(
            sensor.sensorCaptureSample(kPurpose, kFormat, &sample.data, &sample.length, &quality));
        if (capture.result == CaptureResult::Done && sample.data != nullptr)
            capture.sample.SetByteBuffer(sample.data, static_cast<long>(sample.length));
    }
    sensor.disconnect();
    return capture;
}

// A capture with its threads, which share it, as they may outlast the caller.
class Job : public std::enable_shared_from_this<Job> {
public:
    Job(std::shared_ptr<BioUnit> sensor, unsigned expectedLength)
        : m_sensor(std::move(sensor)), m_expectedLength(expectedLength) {}

    void Start() { VC::Require(StartThread(&Job::TakeSample)); }
    // False when it still runs after the limit or was given up.
    bool WaitForEnd(milliseconds limit) {
        return Wait(limit, [this] { return m_running == 0 || m_isGivenUp; }) && !m_isGivenUp;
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
    std::vector<pthread_t> m_threads;

    std::mutex m_mutex; // for the flags
    std::condition_variable m_changed;
    int m_running = 0;
    bool m_isGivenUp = false;
    bool m_isLeft = false;
    Capture m_capture; // of the thread until that ends
};

bool Job::StartThread(Step step) {
    auto thread = std::make_unique<Thread>(Thread{shared_from_this(), step});
    m_threads.emplace_back();
    Change([this] { ++m_running; });
    if (VC::CreateThreadWithoutSignals(m_threads.back(), RunThread, thread.get()) == 0) {
        thread.release();
        return true;
    }
    m_threads.pop_back();
    Change([this] { --m_running; });
    return false;
}

void* Job::RunThread(void* thread) {
    const std::unique_ptr<Thread> self(static_cast<Thread*>(thread));
    Job& job = *self->job;
    try {
        (job.*self->step)();
    } catch (const std::exception&) { // the result tells it
    }
    job.Change([&job] { --job.m_running; });
    return nullptr;
}

void Job::TakeSample() {
    m_capture.result = kFailed;
    m_capture = IAS::TakeSample(*m_sensor, m_expectedLength);
}

// Again and again: a plug-in may forget what comes before the capture has begun.
void Job::Cancel() {
    do
        m_sensor->cancel();
    while (!Wait(kPause, [this] { return m_running == 1 || m_isLeft; }));
}

void Job::End() {
    const auto hasEnded = [this] { return m_running == 0; };
    if (!Wait(milliseconds(0), hasEnded))
        StartThread(&Job::Cancel);
    const bool isOver = Wait(kTimeToStop, hasEnded);
    for (const pthread_t thread : m_threads)
        isOver ? pthread_join(thread, nullptr) : pthread_detach(thread);
    if (isOver)
        return;
    VC::KeepLibrary();
    Change([this] { m_isLeft = true; });
}

} // namespace

Capture CaptureFinger(const std::shared_ptr<BioUnit>& sensor, unsigned expectedLength,
                      Cancellation& cancellation) {
    // A sensor's cancel ends whatever capture it has, also that of another card.
    const UserTurn turn(".vex.ias.lock.sensor", kTimeForUser, cancellation);
    const auto job = std::make_shared<Job>(sensor, expectedLength);
    bool hasAnswered = false;
    {
        const Cancellation::Wait wait(cancellation, [&] { job->GiveUp(); });
        job->Start();
        hasAnswered = job->WaitForEnd(kTimeForUser);
    }
    job->End();
    cancellation.Check();
    return hasAnswered ? job->TakeResult() : Capture{CaptureResult::TimedOut, VC::ByteVector(0)};
}

} // namespace IAS
