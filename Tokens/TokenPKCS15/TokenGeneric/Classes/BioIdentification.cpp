/*
 * Asks the user for a finger in a dialog and has the card verify it. IdentifyByFinger chooses a
 * finger to suggest, pauses its use of the card and runs an Identification, which joins the
 * dialog, the sensor's capture and a watch for the card's removal. The dialog and the watch can
 * end the wait early through Stop, where the first reason counts. Once all three are gone the
 * pause ends, and the sample goes to the card under the reference of the finger that was selected
 * last.
 */
#include "TokenPKCS15/TokenGeneric/Classes/BioIdentification.h"

#include "CardTracker/CardRemovalTracker.h"
#include "DialogBridge/Biometry/BioDialog.h"
#include "DialogBridge/Biometry/SensorCapture.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>
#include <utility>

namespace {

using VC::ByteVector;
using Fingers = std::vector<FINGER_DATA>;
using Units = std::vector<std::shared_ptr<BioUnit>>;

constexpr unsigned kAnyLength = 0;
constexpr int kDialog = 1;

// With which the dialog is closed.
enum DialogEnd { kByUser = 2, kIsOver = 4, kCardRemoved = 5, kWithoutSensor = 7 };

bool IsFinger(int finger) {
    return finger >= 0 && finger < static_cast<int>(kFingers);
}

// The left index finger, or the last one that the card would accept.
int DefaultFinger(const Fingers& fingers) {
    constexpr int kLeftIndex = 3;
    // The card may list fewer fingers than kFingers, so the size is checked before the entry is
    // read.
    const auto isUsable = [&](int finger) {
        return finger < static_cast<int>(fingers.size()) &&
               fingers[finger].status == FINGER_DATA::Usable;
    };
    if (isUsable(kLeftIndex))
        return kLeftIndex;
    // The search runs downwards, so of the usable fingers 1 and 2 it takes 2. Finger 0 is left to
    // the last return, which gives it even when no finger is usable.
    for (int finger = kFingers - 1; finger > 0; --finger) {
        if (isUsable(finger))
            return finger;
    }
    return 0;
}

// There must be at least one unit: the instruction goes by the first, which is also the one that
// IdentifyByFinger captures with.
BIODLG_DATA Describe(const Fingers& fingers, const Units& units) {
    BIODLG_DATA data{};
    data.title = VC::BioCapture;
    data.instruction =
        units.front()->sensorSubType() == 1 ? VC::BioSwipeFinger : VC::BioPlaceFinger;
    data.parameters[0] = 1;
    for (const std::shared_ptr<BioUnit>& unit : units) {
        if (data.unitCount == kBioUnits)
            break;
        // The copy adds no terminator. It stops one short of the field's size, so that a zero from
        // the initialization of data remains at the end.
        unit->name().copy(data.unitNames[data.unitCount++], kBioUnitNameSize - 1);
    }
    for (std::size_t i = 0; i < std::min(fingers.size(), kFingers); ++i)
        data.fingers[i] = {fingers[i].status, fingers[i].value};
    return data;
}

// A capture with its dialog. Whatever comes first ends it: the finger, the user, or the card.
class Identification : private CCardRemovalTracker {
public:
    Identification(const std::string& reader, const BIODLG_DATA& data, VC::SensorCapture& capture)
        : CCardRemovalTracker(reader), m_data(data), m_capture(capture) {}
    ~Identification() override {
        // The watch stops first, while the members that its callback uses still exist. The message
        // about the sensor waits until the dialog is closed.
        stop();
        BioDlgClose(m_dialog, m_dialogEnd);
        m_capture.End();
        if (m_dialogEnd == kWithoutSensor)
            BioModelessMsg(VC::BioNoSensor);
    }

    CK_RV Capture(int& finger, ByteVector& sample);

private:
    void onCardRemoval(long result) override {
        if (result == 0)
            Stop(CKR_DEVICE_REMOVED);
    }
    static void OnExit(void* context, int code) {
        // Other codes, such as the kIsOver with which the destructor closes the dialog, don't
        // count as the user's refusal.
        if (code == kByUser)
            static_cast<Identification*>(context)->Stop(CKR_FUNCTION_CANCELED);
    }
    static int OnFinger(void* context, int finger) {
        return static_cast<Identification*>(context)->ShowFinger(finger);
    }
    static int OnPin(void*, char*, int) { return 0; } // it isn't asked for
    static void Ignore(void*, int) {}

    void Stop(CK_RV reason);
    int ShowFinger(int finger);
    CK_RV Close(CK_RV rv, DialogEnd end) {
        m_dialogEnd = end;
        return rv;
    }

    std::mutex m_mutex; // for the data, which the dialog's thread changes, too
    BIODLG_DATA m_data;
    VC::SensorCapture& m_capture;
    std::atomic<CK_RV> m_reason{CKR_OK};
    int m_dialog = 0; // while it is 0 none was opened here
    DialogEnd m_dialogEnd = kIsOver;
};

void Identification::Stop(CK_RV reason) {
    CK_RV none = CKR_OK;
    // Only the first reason is kept: when the user cancels and then pulls the card, it stays
    // CKR_FUNCTION_CANCELED. It must be set before GiveUp, because Capture reads it as soon as its
    // wait has failed.
    m_reason.compare_exchange_strong(none, reason);
    m_capture.GiveUp();
}

int Identification::ShowFinger(int finger) {
    if (!IsFinger(finger))
        return 0;
    // Capture and the dialog's thread both come here. The lock also covers the update, which is
    // given the data itself, so BioDlgUpdate mustn't call back into this method on the same
    // thread: a std::mutex can't be locked twice.
    const std::lock_guard hold(m_mutex);
    m_data.selectedFinger = static_cast<std::uint32_t>(finger);
    m_data.fingerName = VC::IDS_FINGER_[finger];
    return BioDlgUpdate(kDialog, &m_data);
}

CK_RV Identification::Capture(int& finger, ByteVector& sample) {
    constexpr std::chrono::seconds kTimeForUser(10);
    if (!BioDlgPopUp(&m_data, OnPin, Ignore, OnFinger, Ignore, OnExit, this, &m_dialog, false,
                     false))
        return CKR_GENERAL_ERROR;
    ShowFinger(finger);
    m_capture.Start();
    // The watch begins once the capture has started, so that a removal it reports has a capture to
    // give up.
    start();
    if (!m_capture.WaitForEnd(kTimeForUser)) {
        const CK_RV reason = m_reason;
        // Nobody has called Stop, as when the 10 seconds have run out. The dialog is then closed
        // with kIsOver, the initial value.
        if (reason == CKR_OK)
            return CKR_GENERAL_ERROR;
        return Close(reason, reason == CKR_DEVICE_REMOVED ? kCardRemoved : kByUser);
    }
    // It starts as the suggestion, which stays when the dialog gives no valid answer. With 3
    // suggested and 4 selected, the caller gets 4 and looks up the reference of that finger.
    int selected = finger;
    BioDlgGetSelectedFinger(m_dialog, &selected);
    if (IsFinger(selected))
        finger = selected;
    VC::Capture capture = m_capture.TakeResult();
    if (!capture.wasConnected)
        return Close(CKR_GENERAL_ERROR, kWithoutSensor);
    sample = std::move(capture.sample);
    return sample.empty() ? CKR_GENERAL_ERROR : CKR_OK;
}

} // namespace

CK_RV IdentifyByFinger(CTokInterface& token, ByteVector& finger) {
    Units units;
    token.GetBioUnits(units);
    if (units.empty())
        return TOK_RESULT(CKR_GENERAL_ERROR);
    Fingers fingers;
    token.GetBioData(fingers);
    int chosen = DefaultFinger(fingers);
    ByteVector sample;
    // The pause spans the wait for the user. The block below ends before End is called, so that
    // dialog, capture and watch are gone by the time the card is used again.
    CTokPause pause(token);
    {
        const auto& card = token.getSCU();
        VC::SensorCapture capture(units.front(), kAnyLength,
                                  card != nullptr ? card->GetCardHandle() : 0,
                                  card != nullptr ? card->GetCardContext() : 0);
        // This is declared after the capture and so destroyed before it, which it needs because
        // its destructor still calls the capture's End.
        Identification identification(token.getStatus().strReader, Describe(fingers, units),
                                      capture);
        const CK_RV rv = identification.Capture(chosen, sample);
        if (rv != CKR_OK)
            return TOK_RESULT(rv);
    }
    if (!pause.End())
        return TOK_RESULT(CKR_DEVICE_REMOVED);
    const unsigned char reference = token.GetBioFingerReference(chosen);
    if (reference == 0)
        return TOK_RESULT(CKR_GENERAL_ERROR);
    CK_ULONG tries = CK_UNAVAILABLE_INFORMATION;
    const CK_RV rv = token.VerifyBioLib(sample, reference, tries);
    // The caller gets the reference followed by the sample even when the verification has failed,
    // so the result code must decide whether it is of use.
    finger = ByteVector(reference, 1);
    finger += sample;
    return TOK_RESULT(rv);
}
