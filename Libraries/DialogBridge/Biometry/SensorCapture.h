// Takes a fingerprint from a sensor.
#pragma once

#include "CoreLib/ByteVector.h"
#include "DialogBridge/Biometry/BioLib.h"

#include <chrono>
#include <memory>

namespace VC {

// What plug-ins answer; other numbers are failures, too.
enum class CaptureResult : int {
    Done = 0,
    Cancelled = 3,
    BadImage = 5,
    TimedOut = 6,
    NoSensor = 8,
};

struct Capture {
    CaptureResult result = CaptureResult::Cancelled;
    ByteVector sample{};       // only when done
    bool wasConnected = false; // whether the sensor could be had at all
};

// One capture, on a thread of its own. A sensor takes one at a time.
class SensorCapture {
public:
    // The sensor is told how long the sample will be, and which card it is for (a PC/SC handle and
    // its context), if that matters.
    SensorCapture(std::shared_ptr<BioUnit> sensor, unsigned expectedLength, long cardHandle = 0,
                  long cardContext = 0);
    // Calls End.
    ~SensorCapture();
    SensorCapture(const SensorCapture&) = delete;
    SensorCapture& operator=(const SensorCapture&) = delete;

    // Throws VC::CardFrameworkException when there is no thread to be had.
    void Start();
    // False when it still runs after the limit, or was given up.
    bool WaitForEnd(std::chrono::milliseconds limit);
    // Ends the wait. From any thread, while the object lives.
    void GiveUp();
    // Ends the capture, if it still runs. A sensor that doesn't stop when it is told to is left to
    // itself, and its plug-in and this library stay loaded.
    void End();
    // After a wait that was true.
    Capture TakeResult();

private:
    class Job;
    const std::shared_ptr<Job> m_job; // the threads may outlast the object
};

} // namespace VC
