/*
 * Takes one fingerprint while holding the turn at the sensor, until the finger comes, time runs
 * out or someone cancels.
 */
#include "IAS/SRC/UserAuthentication/FingerCapture.h"

#include "IAS/SRC/UserAuthentication/UserTurn.h"

#include <chrono>

namespace IAS {

Capture CaptureFinger(const std::shared_ptr<BioUnit>& sensor, unsigned expectedLength,
                      Cancellation& cancellation) {
    constexpr std::chrono::seconds kTimeForUser(60);
    // A sensor's cancel ends whatever capture it has, also that of another card.
    const UserTurn turn(".vex.ias.lock.sensor", kTimeForUser, cancellation);
    VC::SensorCapture capture(sensor, expectedLength);
    bool hasAnswered = false;
    {
        const Cancellation::Wait wait(cancellation, [&] { capture.GiveUp(); });
        capture.Start();
        hasAnswered = capture.WaitForEnd(kTimeForUser);
    }
    // The wait is gone by now, so GiveUp can't run any more. Only then does Check turn a
    // cancellation into its failure.
    capture.End();
    cancellation.Check();
    return hasAnswered ? capture.TakeResult() : Capture{CaptureResult::TimedOut};
}

} // namespace IAS
