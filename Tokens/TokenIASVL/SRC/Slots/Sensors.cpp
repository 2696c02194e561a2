/*
 * Answers whether a biometric sensor suits a login, from a list that IAS::BioUnits supplies and
 * that ForgetSensors marks as outdated.
 */
#include "TokenIASVL/SRC/Slots/Sensors.h"

#include "DialogBridge/Biometry/BioLib.h"
#include "IAS/SRC/Card/ICard.h"
#include "IAS/SRC/UserAuthentication/BioUnits.h"

#include <algorithm>
#include <atomic>
#include <exception>

namespace TokenIAS {

namespace {

std::atomic<bool> g_areForgotten{false};

std::vector<std::shared_ptr<BioUnit>> Sensors() {
    try {
        // The exchange reads and clears the flag in one step, so only one of several threads asks
        // for the new search.
        return IAS::BioUnits(g_areForgotten.exchange(false));
    } catch (const std::exception&) {
        return {};
    }
}

} // namespace

bool HasSensorFor(int kinds) {
    constexpr unsigned kOtherSensor = 3; // 1 and 2 are for fingers
    if ((kinds & (IAS::ICard::NeedsFinger | IAS::ICard::NeedsOtherBio)) == 0)
        return false;
    const auto sensors = Sensors();
    return std::any_of(sensors.begin(), sensors.end(), [&](const auto& sensor) {
        const unsigned type = sensor->sensorSubType();
        const int needed =
            type == kOtherSensor ? IAS::ICard::NeedsOtherBio : IAS::ICard::NeedsFinger;
        // The range check matters because type 0 or 4 would otherwise count as a finger sensor.
        return type >= 1 && type <= kOtherSensor && (kinds & needed) != 0;
    });
}

bool HasSensor() {
    return !Sensors().empty();
}

void ForgetSensors() {
    g_areForgotten = true;
}

} // namespace TokenIAS
