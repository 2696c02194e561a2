// Recognises cards by their answer to reset, with the card types of the configuration file
// "atr.cnf".
#pragma once

#include "CoreLib/ByteVector.h"
#include "SmartCardUtility/SRC/Values/StringList.h"

#include <optional>
#include <string>
#include <vector>

namespace SCU {

// One entry of the file: the lines "Card", "ATR" and "ATRMASK" up to the next "Card". Blanks may
// stand between digits. Several entries may have one name, for cards with different ATRs.
struct CardType {
    std::string name;
    // Missing when the file doesn't give them or gives something else than hexadecimal bytes.
    std::optional<VC::ByteVector> atr;
    std::optional<VC::ByteVector> mask;

    // An entry that isn't usable fits no card.
    bool IsUsable() const { return atr && mask && atr->size() == mask->size(); }
    // Whether the ATR starts with the type's bytes, in all bits that the mask has set.
    bool FitsStartOf(const VC::ByteVectorBase& cardAtr) const;
};

// All entries in the order of the file; nothing when it can't be read.
std::optional<std::vector<CardType>> ReadCardTypes();

// Whether the ATR belongs to one of the named card types and has the length of the type's. What was
// read of a type counts until the process ends. Any thread may ask.
bool IsCardMatchAtr(const StringList& cardNames, const VC::ByteVectorBase& atr);

} // namespace SCU
