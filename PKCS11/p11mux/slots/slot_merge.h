// Makes the one list of slots that applications see out of those of all token modules.
#pragma once

#include "p11mux/base/settings.h"

#include <functional>
#include <string>
#include <vector>

struct ModuleSlot {
    void* module;
    CK_SLOT_ID id; // the module's
    CK_SLOT_INFO info;
    std::string applicationName; // empty for the reader itself
    // MergeSlots counts both.
    unsigned reader = 0;      // tells readers apart that look the same
    unsigned application = 0; // on the card; 0 for the first one and for the reader itself

    bool HasToken() const { return (info.flags & CKF_TOKEN_PRESENT) != 0; }
};

bool HasSameDescription(const ModuleSlot& a, const ModuleSlot& b);
bool IsSameReader(const ModuleSlot& a, const ModuleSlot& b);

// Reads what the modules report now, in their order, slots without a token included. A module or
// slot that fails is left out. CKR_HOST_MEMORY when one of them says so, which may have a card.
CK_RV ReadModuleSlots(const std::vector<void*>& modules, std::vector<ModuleSlot>* slots);

// Whether the module has a token there now, in the same reader.
bool StillHasToken(const ModuleSlot& slot);

// Whether the slot's module can work with the card that is in it. Its answer becomes the
// g_ulInternalError.
using IsRecognized = std::function<bool(const ModuleSlot&)>;
bool IsRecognizedByModule(const ModuleSlot& slot);

// Reduces the modules' slots to one for each reader or card application, as the mode wants it. Of
// several modules with a token there, it is that of the first, unless a later one recognizes it.
std::vector<ModuleSlot> MergeSlots(std::vector<ModuleSlot> slots, MergeMode mode,
                                   const IsRecognized& isRecognized);

// Adds " - " and the name to the description. An empty name changes nothing.
void AppendApplicationName(CK_SLOT_INFO* info, const std::string& name);
