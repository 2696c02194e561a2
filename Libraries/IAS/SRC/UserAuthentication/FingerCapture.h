// Takes a fingerprint from a sensor.
#pragma once

#include "DialogBridge/Biometry/SensorCapture.h"
#include "IAS/SRC/UserAuthentication/Cancellation.h"

#include <memory>

namespace IAS {

using VC::Capture;
using VC::CaptureResult;

// Waits for the finger, but not for ever: TimedOut then. Throws as Cancellation::Check does, and
// "Access conditions not met." when captures for other cards don't end.
Capture CaptureFinger(const std::shared_ptr<BioUnit>& sensor, unsigned expectedLength,
                      Cancellation& cancellation);

} // namespace IAS
