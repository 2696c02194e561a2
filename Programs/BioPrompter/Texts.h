// The texts that the library names by numbers, in tables of what may stand at one place.
#pragma once

#include "DialogBridge/Protocol/BioProtocol.h"

#include <QCoreApplication>

#include <algorithm>
#include <iterator>

namespace prompter {

struct NumberedText {
    std::uint32_t id;
    const char* english;
};

constexpr NumberedText kWarnings[] = {
    {VC::BioNoSensor,
     QT_TR_NOOP("You need to authenticate by your fingerprint, but there is no sensor attached")},
    {VC::BioPinNotInitialized, QT_TR_NOOP("PIN is not initialized")},
    {VC::BioPinBlocked, QT_TR_NOOP("Your PIN code is blocked")},
    {VC::BioFingerBlocked, QT_TR_NOOP("The fingerprint is blocked")},
};

constexpr NumberedText kPinStates[] = {
    {VC::BioPinNotInitialized, QT_TR_NOOP("PIN is not initialized")},
    {VC::BioPinBlocked, QT_TR_NOOP("Your PIN code is blocked")},
    {8053, QT_TR_NOOP("Enter the PIN on the PIN pad")},
};

constexpr NumberedText kInstructions[] = {
    {VC::BioPlaceFinger, QT_TR_NOOP("Place your finger on the sensor:")},
    {VC::BioSwipeFinger, QT_TR_NOOP("Swipe your finger over the sensor:")},
};

// In the order in which the library counts them.
constexpr NumberedText kFingerNames[kFingers] = {
    {VC::IDS_FINGER_[0], QT_TR_NOOP("Left little finger")},
    {VC::IDS_FINGER_[1], QT_TR_NOOP("Left ring finger")},
    {VC::IDS_FINGER_[2], QT_TR_NOOP("Left middle finger")},
    {VC::IDS_FINGER_[3], QT_TR_NOOP("Left index finger")},
    {VC::IDS_FINGER_[4], QT_TR_NOOP("Left thumb")},
    {VC::IDS_FINGER_[5], QT_TR_NOOP("Right thumb")},
    {VC::IDS_FINGER_[6], QT_TR_NOOP("Right index finger")},
    {VC::IDS_FINGER_[7], QT_TR_NOOP("Right middle finger")},
    {VC::IDS_FINGER_[8], QT_TR_NOOP("Right ring finger")},
    {VC::IDS_FINGER_[9], QT_TR_NOOP("Right little finger")},
};

constexpr NumberedText kCombinations[] = {
    {8140, QT_TR_NOOP("OR")},
    {8139, QT_TR_NOOP("AND")},
};

inline QString Translate(const NumberedText& text) {
    return QCoreApplication::translate("Texts", text.english);
}

// Empty when the table doesn't have it.
template <std::size_t Size>
QString TextOf(std::uint32_t id, const NumberedText (&table)[Size]) {
    const auto* found =
        std::find_if(table, std::end(table), [id](const auto& text) { return text.id == id; });
    return found != std::end(table) ? Translate(*found) : QString();
}

} // namespace prompter
