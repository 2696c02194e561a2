// The path of the file that is selected on a card.
#pragma once

#include "SmartCardUtility/SRC/Values/Apdu.h"

namespace SCU {

// File identifiers of two bytes each, below the MF. A path that isn't valid means that the last
// selection wasn't made by path.
class PathInfo : public VC::ByteVector {
public:
    PathInfo() = default;
    explicit PathInfo(const VC::ByteVectorBase& path) : ByteVector(path), m_valid(true) {}

    bool IsValid() const { return m_valid; }
    void InvalidatePath() { m_valid = false; } // keeps the bytes

    // Puts the identifier in the place of the last one.
    void SetEFId(unsigned short fid);

    // Takes the path of a SELECT by path from the MF; any other SELECT makes this one invalid.
    void ExtractPath(const CommandApdu& select);

private:
    bool m_valid = false;
};

} // namespace SCU
