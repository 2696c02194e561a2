// The fingerprint sensors of the machine, as far as they matter for logins.
#pragma once

namespace TokenIAS {

// Whether there is a sensor for one of the kinds (ICard::AuthTypes). Sensors that can't be listed
// aren't there. Any thread may call both.
bool HasSensorFor(int kinds);
bool HasSensor();

// Sensors may have come or gone: they are looked for at the next question.
void ForgetSensors();

} // namespace TokenIAS
