#include "p11mux/slots/slot_merge.h"

#include "p11mux/base/token_function.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

constexpr CK_ULONG kMaxModuleSlots = 15;

bool IsSameReader(const ModuleSlot& a, const ModuleSlot& b) {
    return std::memcmp(a.info.slotDescription, b.info.slotDescription,
                       sizeof a.info.slotDescription) == 0;
}

// A module that tells a card's applications apart knows the card better than one that doesn't.
bool IsReplacedByApplications(const ModuleSlot& slot, const std::vector<ModuleSlot>& slots) {
    return slot.applicationName.empty() &&
           std::any_of(slots.begin(), slots.end(), [&](const ModuleSlot& other) {
               return !other.applicationName.empty() && IsSameReader(slot, other);
           });
}

// The best of what the modules report for the slot at `base`. A module may report several readers
// that look the same, so each later one gives at most one slot, which is taken from then on.
const ModuleSlot& SetMergedSlot(const std::vector<ModuleSlot>& slots, std::size_t base,
                                std::vector<bool>* isTaken, const IsRecognized& isRecognized) {
    const ModuleSlot& first = slots[base];
    const ModuleSlot* best = &first;
    const void* lastModule = first.module;
    for (std::size_t i = base + 1; i < slots.size(); ++i) {
        const ModuleSlot& slot = slots[i];
        if ((*isTaken)[i] || slot.module == lastModule || !IsSameReader(slot, first) ||
            slot.applicationName != first.applicationName)
            continue;
        (*isTaken)[i] = true;
        lastModule = slot.module;
        if (best == &first && slot.HasToken() && (!first.HasToken() || isRecognized(slot)))
            best = &slot;
    }
    return *best;
}

} // namespace

CK_RV ReadModuleSlots(const std::vector<void*>& modules, std::vector<ModuleSlot>* slots) {
    CK_RV result = CKR_OK;
    const auto isGood = [&](CK_RV rv) {
        if (rv == CKR_HOST_MEMORY)
            result = rv;
        return rv == CKR_OK;
    };
    for (void* module : modules) {
        CK_SLOT_ID ids[kMaxModuleSlots] = {};
        CK_ULONG count = kMaxModuleSlots;
        if (!isGood(TOKEN_FUNCTION(module, TOK_GetSlotList)(CK_FALSE, ids, &count)))
            continue;
        const auto getSlotInfo = TOKEN_FUNCTION(module, TOK_GetSlotInfo);
        for (CK_ULONG i = 0; i < std::min(count, kMaxModuleSlots); ++i) {
            CK_SLOT_INFO info = {};
            char name[kApplicationNameSize] = {};
            if (isGood(getSlotInfo(ids[i], &info, reinterpret_cast<CK_BYTE*>(name))))
                slots->push_back(
                    {module, ids[i], info, std::string(name, strnlen(name, sizeof name))});
        }
    }
    return result;
}

bool IsRecognizedByModule(const ModuleSlot& slot) {
    CK_TOKEN_INFO info = {};
    CK_BYTE extraName[kExtraNameSize] = {};
    g_ulInternalError = TOKEN_FUNCTION(slot.module, TOK_GetTokenInfo)(slot.id, &info, extraName);
    return g_ulInternalError == CKR_OK;
}

std::vector<ModuleSlot> MergeSlots(const std::vector<ModuleSlot>& slots, MergeMode mode,
                                   const IsRecognized& isRecognized) {
    std::vector<ModuleSlot> merged;
    std::vector<bool> isTaken(slots.size());
    for (std::size_t i = 0; i < slots.size(); ++i) {
        if (isTaken[i] || IsReplacedByApplications(slots[i], slots))
            continue;
        merged.push_back(mode == MergeMode::NoMerge
                             ? slots[i]
                             : SetMergedSlot(slots, i, &isTaken, isRecognized));
        if (mode == MergeMode::VirtualMerge)
            AppendApplicationName(&merged.back().info, merged.back().applicationName);
    }
    return merged;
}

void AppendApplicationName(CK_SLOT_INFO* info, const std::string& name) {
    if (name.empty())
        return;
    const std::string suffix = " - " + name.substr(0, kApplicationNameSize);
    char* description = reinterpret_cast<char*>(info->slotDescription);
    constexpr std::size_t size = sizeof info->slotDescription;
    const std::size_t used = std::string_view(description, size).find_last_not_of(' ') + 1;
    // A short description is filled up with blanks, a long one loses its end.
    const std::size_t start = std::min(std::max(used, suffix.size() + 2), size - suffix.size());
    suffix.copy(description + start, suffix.size());
}
