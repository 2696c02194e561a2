// What a test tells its module: the slots, and orders for single functions.
#pragma once

#include "TestModule.h"

#include <map>

namespace testtoken {

struct Control {
    static constexpr char kFile[] = "control";

    struct Slot : test::TestModule::Slot {
        unsigned change = 0; // another number for each change of the slot

        template <typename Archive>
        void Exchange(Archive& archive) {
            archive(reader, application, card, isRecognized, change);
        }
    };

    unsigned changes = 0;    // of slots, so far
    std::vector<Slot> slots; // the first has the id 1
    std::map<std::string, int> delays;
    std::map<std::string, CK_RV> answers;

    template <typename Archive>
    void Exchange(Archive& archive) {
        archive(changes, slots, delays, answers);
    }
};

} // namespace testtoken
