// Lets the user authenticate by a finger.
#pragma once

#include "IAS/SRC/UserAuthentication/UserContext.h"

#include <memory>
#include <vector>

class BioUnit;

namespace IAS {

// The first sensor for fingers; null without one.
std::shared_ptr<BioUnit> FingerSensorAmong(const std::vector<std::shared_ptr<BioUnit>>& sensors);

// Whether it stands for a finger, or several, and the card has tries left for it.
bool IsUsableFinger(const IBio& bio);

// Takes a fingerprint and lets the card compare it. CUserAuthentication tells the failures, among
// them "The operation timed out.". What the card refuses marks the object as used.
void VerifyFinger(UserContext& context, const std::shared_ptr<BioUnit>& sensor, IBio& bio,
                  bool report);

} // namespace IAS
