// What a card tells about a file when it is selected.
#pragma once

#include "CoreLib/ByteVector.h"

namespace SCU {

// The answer's data, one BER-TLV template. Data objects are looked for directly in it; bytes that
// can't be read count as an answer without any.
class FCI : public VC::ByteVector {
public:
    FCI() = default;
    explicit FCI(const VC::ByteVectorBase& bytes) : ByteVector(bytes) {}

    unsigned short GetFileSize() const; // 81; 0 when there is none
    unsigned short GetFileId() const;   // 83; 0 when there is none
    VC::ByteVector GetFileName() const; // 84 with tag and length; empty when there is none
    int GetFDB() const;                 // 82, the file descriptor byte; -1 when there is none

    // What the card wants before it shows the file, and before it changes it. kNever when the
    // answer is too short for that.
    static constexpr unsigned char kNever = 0xFF;
    unsigned char ConditionToRead() const;
    unsigned char ConditionToChange() const;
    void ForbidChanges();
};

// The PIN that such a condition names; 0 when it takes none. kNever has a number of its own.
int PinOf(unsigned char condition);

} // namespace SCU
