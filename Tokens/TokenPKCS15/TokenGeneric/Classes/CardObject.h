// The card unit of the module's tokens, which sends the commands to their card. Only here the
// module names the kind of it.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/SCUKestrelV2.h"

using CardObject = SCU::SCUKestrelV2;
