// Takes a fingerprint from a sensor.
#pragma once

#include "IAS/SRC/UserAuthentication/Cancellation.h"

#include <memory>

class BioUnit;

namespace IAS {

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
    VC::ByteVector sample{0}; // only when done
};

// Waits for the finger, but not for ever: TimedOut then. Throws as Cancellation::Check does, and
// "Access conditions not met." when captures for other cards don't end.
//
// The sensor is told how long the sample will be. One that doesn't stop when it is told to is left
// to itself, and its plug-in stays loaded.
Capture CaptureFinger(const std::shared_ptr<BioUnit>& sensor, unsigned expectedLength,
                      Cancellation& cancellation);

} // namespace IAS
