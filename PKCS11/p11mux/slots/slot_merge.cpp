/*
 * Reads the slots of all token modules and makes one list of them, in which, unless the mode is
 * NoMerge, a reader or card application that several modules report appears once. ReadModuleSlots
 * collects the raw slots; MergeSlots then numbers the readers, drops the plain slot of a reader
 * whose applications are listed, and picks one slot from each group. Numbering has to come first,
 * because IsSameReader compares a number that ReadSlot leaves at 0. Slots of different modules are
 * matched by description and number alone, which relies on the modules listing lookalike readers
 * in the same order.
 */
#include "p11mux/slots/slot_merge.h"

#include "p11mux/base/token_function.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <map>
#include <string_view>
#include <utility>

namespace {

// The field has a fixed length and no terminating zero, so all of it is taken, blanks included.
std::string DescriptionOf(const ModuleSlot& slot) {
    return {std::begin(slot.info.slotDescription), std::end(slot.info.slotDescription)};
}

// The readers of a module that look the same, in the order in which it lists them.
struct Lookalikes {
    struct Card {
        unsigned reader;
        unsigned applications = 0;
    };
    unsigned count = 0;
    std::vector<Card> withApplications;
    std::map<std::string, std::size_t> applications; // how often each name was there

    // The n-th slot with a given name belongs to the n-th card. With the names A, B, A, the first
    // A opens reader 0, B joins it as application 1, and the second A opens reader 1 as its
    // application 0. The index is never beyond the end of the list, since each earlier use of the
    // name has found or added a card.
    void Count(ModuleSlot& slot) {
        if (slot.applicationName.empty()) {
            slot.reader = count++;
            return;
        }
        // A name that comes again is on the next card.
        const std::size_t index = applications[slot.applicationName]++;
        if (index == withApplications.size())
            withApplications.push_back({count++});
        Card& card = withApplications[index];
        slot.reader = card.reader;
        slot.application = card.applications++;
    }
};

void CountReaders(std::vector<ModuleSlot>* slots) {
    // The module is part of the key, so each module counts from 0 and its first reader meets the
    // first one of another module.
    std::map<std::pair<void*, std::string>, Lookalikes> readers;
    for (ModuleSlot& slot : *slots)
        readers[{slot.module, DescriptionOf(slot)}].Count(slot);
}

// A module that tells a card's applications apart knows the card better than one that doesn't.
bool IsReplacedByApplications(const ModuleSlot& slot, const std::vector<ModuleSlot>& slots) {
    return slot.applicationName.empty() &&
           std::any_of(slots.begin(), slots.end(), [&](const ModuleSlot& other) {
               return !other.applicationName.empty() && IsSameReader(slot, other);
           });
}

// What stands for the slot at `base` and all that other modules report for it, which is taken from
// then on.
const ModuleSlot& SetMergedSlot(const std::vector<ModuleSlot>& slots, std::size_t base,
                                std::vector<bool>* isTaken, const IsRecognized& isRecognized) {
    const ModuleSlot& first = slots[base];
    const ModuleSlot* best = &first;
    for (std::size_t i = base + 1; i < slots.size(); ++i) {
        const ModuleSlot& slot = slots[i];
        if (!IsSameReader(slot, first) || slot.applicationName != first.applicationName)
            continue;
        (*isTaken)[i] = true;
        // The first slot gives way at most once: if it has no token, to the next one that has;
        // otherwise to the first later one with a token that is recognized. The callback is needed
        // only in the second case.
        if (best == &first && slot.HasToken() && (!first.HasToken() || isRecognized(slot)))
            best = &slot;
    }
    return *best;
}

CK_RV ReadSlot(void* module, CK_SLOT_ID id, ModuleSlot* slot) {
    *slot = {module, id, {}, {}};
    char name[kApplicationNameSize] = {};
    const CK_RV rv =
        TOKEN_FUNCTION(module, TOK_GetSlotInfo)(id, &slot->info, reinterpret_cast<CK_BYTE*>(name));
    // A name that fills the whole buffer has no terminating zero.
    slot->applicationName.assign(name, strnlen(name, sizeof name));
    return rv;
}

} // namespace

bool HasSameDescription(const ModuleSlot& a, const ModuleSlot& b) {
    return DescriptionOf(a) == DescriptionOf(b);
}

bool IsSameReader(const ModuleSlot& a, const ModuleSlot& b) {
    return a.reader == b.reader && HasSameDescription(a, b);
}

CK_RV ReadModuleSlots(const std::vector<void*>& modules, std::vector<ModuleSlot>* slots) {
    CK_RV result = CKR_OK;
    const auto isGood = [&](CK_RV rv) {
        // This code is kept even if later calls succeed; other failures only leave out their
        // module or slot.
        if (rv == CKR_HOST_MEMORY)
            result = rv;
        return rv == CKR_OK;
    };
    std::vector<CK_SLOT_ID> ids(1024); // more than any module has
    for (void* module : modules) {
        CK_ULONG count = ids.size();
        if (!isGood(TOKEN_FUNCTION(module, TOK_GetSlotList)(CK_FALSE, ids.data(), &count)))
            continue;
        // The count is the module's answer and could exceed the room it was offered.
        for (CK_ULONG i = 0; i < std::min(count, ids.size()); ++i) {
            ModuleSlot slot;
            if (isGood(ReadSlot(module, ids[i], &slot)))
                slots->push_back(std::move(slot));
        }
    }
    return result;
}

bool StillHasToken(const ModuleSlot& slot) {
    ModuleSlot now;
    // The reader number can't be compared here, as only a full list gives it; the description has
    // to do.
    return ReadSlot(slot.module, slot.id, &now) == CKR_OK && now.HasToken() &&
           HasSameDescription(now, slot);
}

bool IsRecognizedByModule(const ModuleSlot& slot) {
    CK_TOKEN_INFO info = {};
    CK_BYTE extraName[kExtraNameSize] = {};
    g_ulInternalError = TOKEN_FUNCTION(slot.module, TOK_GetTokenInfo)(slot.id, &info, extraName);
    return g_ulInternalError == CKR_OK;
}

std::vector<ModuleSlot> MergeSlots(std::vector<ModuleSlot> slots, MergeMode mode,
                                   const IsRecognized& isRecognized) {
    CountReaders(&slots);
    std::vector<ModuleSlot> merged;
    std::vector<bool> isTaken(slots.size());
    for (std::size_t i = 0; i < slots.size(); ++i) {
        // Plain slots give way to applications under NoMerge, too, where nothing is ever marked as
        // taken.
        if (isTaken[i] || IsReplacedByApplications(slots[i], slots))
            continue;
        merged.push_back(mode == MergeMode::NoMerge
                             ? slots[i]
                             : SetMergedSlot(slots, i, &isTaken, isRecognized));
    }
    return merged;
}

void AppendApplicationName(CK_SLOT_INFO* info, const std::string& name) {
    if (name.empty())
        return;
    const std::string suffix = " - " + name.substr(0, kApplicationNameSize);
    char* description = reinterpret_cast<char*>(info->slotDescription);
    constexpr std::size_t size = sizeof info->slotDescription;
    // For a blank description find_last_not_of gives npos, and adding 1 turns that into 0.
    const std::size_t used = std::string_view(description, size).find_last_not_of(' ') + 1;
    // A short description is filled up with blanks, a long one loses its end.
    const std::size_t start = std::min(std::max(used, suffix.size() + 2), size - suffix.size());
    // The name Sign makes a suffix of 7 characters. After a text of 20 it starts at 20; after one
    // of 62 it starts at 57 of 64 and covers the last 5 characters.
    suffix.copy(description + start, suffix.size());
}
