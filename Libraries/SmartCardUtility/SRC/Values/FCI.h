// What a card tells about a file when it is selected.
#pragma once

#include "CoreLib/ByteVector.h"

namespace SCU {

// The answer's data, one BER-TLV template. Data objects are looked for directly in it; bytes that
// can't be read count as an answer without any.
class FCI : public VC::ByteVector {
public:
    FCI() : ByteVector() {}
    explicit FCI(const VC::ByteVectorBase& bytes) : ByteVector(bytes) {}

    unsigned short GetFileSize() const; // 81; 0 when there is none
    unsigned short GetFileId() const;   // 83; 0 when there is none
    VC::ByteVector GetFileName() const; // 84 with tag and length; empty when there is none
    int GetFDB() const;                 // 82, the file descriptor byte; -1 when there is none
};

} // namespace SCU
