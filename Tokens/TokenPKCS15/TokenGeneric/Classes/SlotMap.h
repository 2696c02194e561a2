// The tokens of the module by the numbers of their slots, 0 to 14.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/tokinterface.h"

#include <map>
#include <memory>

using SlotMap = std::map<CK_SLOT_ID, std::unique_ptr<CTokInterface>>;
