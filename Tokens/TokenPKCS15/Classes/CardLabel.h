// How the label in a card's information is changed so that the file can be read after each command.
#pragma once

#include "CoreLib/ByteVector.h"

#include <optional>
#include <string>
#include <vector>

struct InfoStep {
    int offset;
    VC::ByteVector bytes; // for one command
};

// The file begins with an element that is whole. All other fields stay as they are, and where they
// are if the label isn't longer than before. When there is so much behind a longer one that it
// takes several commands, that comes last, and may be missing after a cut. Nothing without room.
std::optional<std::vector<InfoStep>> StepsToLabel(const VC::ByteVectorBase& file,
                                                  const std::string& label, int longestWrite);
