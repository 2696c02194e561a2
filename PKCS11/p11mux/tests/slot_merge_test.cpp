/*
 * Tests how the slots of several modules become one list and how the reports of a module are read.
 * Short texts describe the slots: Parse builds a slot from one, and Merge runs MergeSlots and
 * writes the outcome as text again, together with the questions asked on the way. For the last
 * test the program plays the module itself, with the TOK_ functions defined here.
 */
#include "TokenModule/token_module.h"
#include "p11mux/base/internal_error.h"
#include "p11mux/slots/slot_merge.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <algorithm>

namespace {

// "A1 Reader" is slot 1 of module A. "+" behind it means a card, "*" one that the module
// recognises, and "/App" an application's name.
ModuleSlot Parse(std::string text) {
    ModuleSlot slot = {};
    // The letter's own code serves as the module's handle, so nameOf in Merge can turn it back
    // into the letter.
    slot.module = reinterpret_cast<void*>(static_cast<std::uintptr_t>(text[0]));
    slot.id = static_cast<CK_SLOT_ID>(text[1] - '0');
    // The name goes first, since the mark for the card stands before the slash: "A1 R+/X" leaves
    // "A1 R+", whose last character is then the mark.
    if (const std::size_t slash = text.find('/'); slash != std::string::npos) {
        slot.applicationName = text.substr(slash + 1);
        text.resize(slash);
    }
    if (text.back() == '+' || text.back() == '*') {
        // The bit 0x1000 carries the star to isRecognized in Merge.
        slot.info.flags = CKF_TOKEN_PRESENT | (text.back() == '*' ? 0x1000 : 0);
        text.pop_back();
    }
    // The field has a fixed width, filled with blanks and without a closing zero. Copying starts
    // at 3 to skip "A1 ".
    std::fill_n(slot.info.slotDescription, sizeof slot.info.slotDescription, ' ');
    text.copy(reinterpret_cast<char*>(slot.info.slotDescription), 64, 3);
    return slot;
}

std::string Description(const CK_SLOT_INFO& info) {
    const std::string text(reinterpret_cast<const char*>(info.slotDescription), 64);
    // With nothing but blanks the search gives npos, and adding 1 wraps it to 0, so the result is
    // empty.
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

// Module and number of each slot in the merged list, and the modules that were asked.
std::string Merge(const std::vector<std::string>& texts, MergeMode mode) {
    std::vector<ModuleSlot> slots;
    std::transform(texts.begin(), texts.end(), std::back_inserter(slots), Parse);
    const auto nameOf = [](const ModuleSlot& slot) {
        return static_cast<char>(reinterpret_cast<std::uintptr_t>(slot.module)) +
               std::to_string(slot.id);
    };
    std::string result, asked;
    const auto isRecognized = [&](const ModuleSlot& slot) {
        asked += " ?" + nameOf(slot);
        return (slot.info.flags & 0x1000) != 0;
    };
    for (const ModuleSlot& slot : MergeSlots(slots, mode, isRecognized))
        result += (result.empty() ? "" : " ") + nameOf(slot);
    // "A1 ?B1" thus means that A1 is in the list and that only B1 was asked about.
    return result + asked;
}

TEST(SlotMergeTest, GivesOneSlotForEachReaderOrApplication) {
    const struct {
        std::vector<std::string> slots;
        // Without merging, a reader still gives way to its applications, but nobody is asked about
        // a card. With merging, questions come up only when several modules see a card in the same
        // reader, and they end at the first yes: of A1, B1* and C1* only B1 is asked. If all say
        // no, the first slot stays.
        std::string notMerged, merged;
    } cases[] = {
        {{}, "", ""},
        {{"A1 R", "A2 S", "B1 S", "B2 T"}, "A1 A2 B1 B2", "A1 A2 B2"},
        // The card decides.
        {{"A1 R+", "B1 R"}, "A1 B1", "A1"},
        {{"A1 R", "B1 R+"}, "A1 B1", "B1"},
        {{"A1 R+", "B1 R+"}, "A1 B1", "A1 ?B1"},
        {{"A1 R+", "B1 R*", "C1 R*"}, "A1 B1 C1", "B1 ?B1"},
        {{"A1 R+", "B1 R+", "C1 R*"}, "A1 B1 C1", "C1 ?B1 ?C1"},
        // Two readers that look the same stay two.
        {{"A1 R+", "A2 R+", "B1 R*", "B2 R*"}, "A1 A2 B1 B2", "B1 B2 ?B1 ?B2"},
        {{"A1 R", "B1 R", "B2 R"}, "A1 B1 B2", "A1 B2"},
        // Applications take the place of their reader, whichever module comes first.
        {{"A1 R+/X", "A2 R+/Y", "B1 R*", "B2 S"}, "A1 A2 B2", "A1 A2 B2"},
        {{"A1 R*", "B1 R+/X", "B2 R+/Y"}, "B1 B2", "B1 B2"},
        {{"A1 R+/X", "A2 R+/Y", "B1 R*/Y", "B2 R*/X"}, "A1 A2 B1 B2", "B2 B1 ?B2 ?B1"},
        // But not that of another reader that looks the same.
        {{"A1 R+/X", "A2 R", "A3 R+/Y", "B1 R", "B2 R*"}, "A1 A2 A3 B2", "A1 B2 A3"},
        {{"A1 R+", "A2 R+/X", "A3 R+/Y"}, "A1 A2 A3", "A1 A2 A3"},
        {{"A1 R+/X", "A2 R+/X", "A3 R+/Y", "B1 R", "B2 R", "B3 R"}, "A1 A2 A3 B3", "A1 A2 A3 B3"},
    };
    for (const auto& [slots, notMerged, merged] : cases) {
        SCOPED_TRACE(notMerged + ", " + merged);
        EXPECT_EQ(Merge(slots, MergeMode::NoMerge), notMerged);
        EXPECT_EQ(Merge(slots, MergeMode::RealMerge), merged);
        EXPECT_EQ(Merge(slots, MergeMode::VirtualMerge), merged);
    }
}

// The result never outgrows the 64 characters of the field. The name is cut to 20 and the
// description gives up the rest: 60 + 3 + 1 for "A", 41 + 3 + 20 for the long names.
TEST(SlotMergeTest, FitsTheNameIntoTheDescription) {
    const std::string longest(64, 'r');
    const struct {
        std::string description, name, result;
    } cases[] = {
        {"Reader", "", "Reader"},
        {"Reader", "App 1", "Reader     - App 1"},
        {"", "A", "       - A"},
        {longest, "A", longest.substr(0, 60) + " - A"},
        {longest, std::string(20, 'n'), longest.substr(0, 41) + " - " + std::string(20, 'n')},
        {longest, std::string(99, 'n'), longest.substr(0, 41) + " - " + std::string(20, 'n')},
    };
    for (const auto& [description, name, result] : cases) {
        CK_SLOT_INFO info = Parse("A1 " + description).info;
        AppendApplicationName(&info, name);
        EXPECT_EQ(Description(info), result);
    }
}

} // namespace

// This program is a module that claims too many slots, fails for the second and ends no name.
CK_RV TOK_GetSlotList(CK_BBOOL, CK_SLOT_ID* slots, CK_ULONG* count) {
    // On entry the count is the room in the array, so it has to be used before the false number
    // replaces it.
    for (CK_ULONG i = 0; i < *count; ++i)
        slots[i] = 100 + i;
    *count = 1UL << 31;
    return CKR_OK;
}

CK_RV TOK_GetSlotInfo(CK_SLOT_ID slot, CK_SLOT_INFO*, CK_BYTE* applicationName) {
    // All 20 bytes are filled, so a reader that looks for a closing zero would run past the name.
    std::fill_n(applicationName, 20, 'n');
    return slot == 101 ? CKR_DEVICE_ERROR : CKR_OK;
}

CK_RV TOK_GetTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO*, CK_BYTE*) {
    return slot == 100 ? CKR_OK : CKR_TOKEN_NOT_RECOGNIZED;
}

namespace {

TEST(SlotMergeTest, TakesWhatAModuleReportsWithCare) {
    // A null path gives a handle for the running program, through which the functions above can be
    // found.
    const std::vector<void*> modules = {dlopen(nullptr, RTLD_NOW)};
    std::vector<ModuleSlot> slots;
    EXPECT_EQ(ReadModuleSlots(modules, &slots), CKR_OK);
    ASSERT_EQ(slots.size(), 1023U);
    // Slot 101 is left out because its info fails, so 102 moves up to the second place.
    EXPECT_EQ(slots[1].id, 102U);
    EXPECT_EQ(slots[1].applicationName, std::string(20, 'n'));

    EXPECT_TRUE(IsRecognizedByModule(slots[0]));
    EXPECT_FALSE(IsRecognizedByModule(slots[1]));
    // The module's own answer for slot 102 is kept here, as the function returns only yes or no.
    EXPECT_EQ(g_ulInternalError, CKR_TOKEN_NOT_RECOGNIZED);
}

} // namespace
