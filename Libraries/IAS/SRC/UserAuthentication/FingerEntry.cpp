/*
 * Lets the user authenticate by finger: it takes an image from the sensor, with a second attempt
 * if the first is bad, and gives the sample to the card to compare. Results of the capture other
 * than a sample become exceptions before the card is asked.
 */
#include "IAS/SRC/UserAuthentication/FingerEntry.h"

#include "CoreLib/CardFrameworkException.h"
#include "DialogBridge/Biometry/BioDialog.h"
#include "DialogBridge/Biometry/BioLib.h"
#include "DialogBridge/Dialogs/ResourceTexts.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/UserAuthentication/FingerCapture.h"
#include "IAS/SRC/UserAuthentication/UserDialog.h"
#include "Platform/config_file.h"

#include <algorithm>

namespace IAS {

namespace {

constexpr int kNoFinger = -1;

// As fingerDialogIndex counts. Of several fingers the last one that the card names.
int FingerOf(const IBio& bio) {
    // A single finger is translated by fingerDialogIndex, while the list for several is used as
    // the card object fills it. Other types leave the list empty and give kNoFinger.
    if (bio.bioType() == IBio::OneFinger)
        return fingerDialogIndex(bio.finger());
    std::vector<int> fingers;
    if (bio.bioType() == IBio::Fingers)
        bio.GetFingerIndexesFor1ToN(fingers);
    return fingers.empty() ? kNoFinger : fingers.back();
}

VC::DialogResult ShowBox(Cancellation& cancellation, VC::TextId text, VC::MessageStyle style) {
    VC::LoadTranslation();
    return AskInBox(cancellation, VC::TextOf(text), style);
}

// Once more when the first image is bad and the user wants it.
Capture CaptureWithRetry(Cancellation& cancellation, const std::shared_ptr<BioUnit>& sensor,
                         unsigned length) {
    Capture capture = CaptureFinger(sensor, length, cancellation);
    // The box appears only for a bad image; any other result goes back at once, as does a bad one
    // if the user declines.
    if (capture.result != CaptureResult::BadImage ||
        ShowBox(cancellation, VC::TextId::TakeFingerAgain, VC::RetryStyle) !=
            VC::DialogResult::Retry)
        return capture;
    // There is no third attempt. A second bad image goes back to SampleIn, which makes a failure
    // of it.
    capture = CaptureFinger(sensor, length, cancellation);
    if (capture.result == CaptureResult::BadImage)
        ShowBox(cancellation, VC::TextId::CleanSensor, VC::ConfirmStyle);
    return capture;
}

VC::ByteVector SampleIn(const Capture& capture) {
    // The message doesn't end the matter: a missing sensor then fails at the last check, like a
    // bad image or an empty sample.
    if (capture.result == CaptureResult::NoSensor)
        BioModelessMsg(VC::BioNoSensor);
    VC::Require(capture.result != CaptureResult::Cancelled, VC::ExcCancelledByUser);
    VC::Require(capture.result != CaptureResult::TimedOut, VC::ExcTimeOut);
    VC::Require(capture.result == CaptureResult::Done && !capture.sample.empty());
    return capture.sample;
}

// For programs that show the user a finger to begin with.
void Remember(int finger) {
    const VC::ConfigHandle settings(SYS_ConfigOpenCreateUserSettings("Settings/"));
    SYS_ConfigUpdateInt(settings.get(), "FingerForAuth", finger);
}

} // namespace

std::shared_ptr<BioUnit> FingerSensorAmong(const std::vector<std::shared_ptr<BioUnit>>& sensors) {
    constexpr char kFaceName[] = "3"; // with which the names of cameras begin
    constexpr unsigned kFaceType = 3;
    const auto found = std::find_if(sensors.begin(), sensors.end(), [&](const auto& sensor) {
        return sensor->name().substr(0, 1) != kFaceName && sensor->sensorSubType() != kFaceType;
    });
    return found != sensors.end() ? *found : nullptr;
}

// A caller should ask this before VerifyFinger, which doesn't check again and would remember
// kNoFinger.
bool IsUsableFinger(const IBio& bio) {
    return FingerOf(bio) != kNoFinger && bio.remainingTries() > 0;
}

void VerifyFinger(UserContext& context, const std::shared_ptr<BioUnit>& sensor, IBio& bio,
                  bool report) {
    constexpr unsigned kLegacyLength = 64;
    constexpr unsigned kLength = 82;
    const unsigned length = bio.isLegacyBio() ? kLegacyLength : kLength;
    // Only the capture, with its boxes, runs inside AskWithoutCard; the sample is checked after
    // it.
    const VC::ByteVector sample = SampleIn(AskWithoutCard(
        bio.card(), [&] { return CaptureWithRetry(context.cancellation, sensor, length); }));
    // Comes before the comparison, so a finger that the card refuses is remembered as well.
    Remember(FingerOf(bio));
    try {
        bio.verify(sample);
    } catch (const SCU::IsoException& refusal) {
        // A blocked object isn't marked as used. The refusal reaches the caller in both cases, and
        // nothing is reported then.
        if (refusal.sw12() != StatusWord::Blocked)
            bio.setUsed(true);
        throw;
    }
    if (report)
        context.report(bio, CUserAuthentication::PresentedData, sample);
}

} // namespace IAS
