// Changes EF.CIAInfo so that it can always be read, and reads what others have left half written.
#pragma once

#include "IAS/SRC/CardFiles/CiaInfoFile.h"

namespace IAS {

// Loads the file like CCiaInfoFile::load. From one that is broken it takes what can be told from
// what is there; it throws when that is too little.
void LoadInfo(CCiaInfoFile& file);

// Writes the encoding `after` in the place of `before`, and bytes 00 behind it. What is as long as
// it was takes one command. Before something longer is written all that is behind it moves, piece
// by piece: LoadInfo finds the old content then. Throws "Card file is full.".
void RewriteInfo(CCiaInfoFile file, const VC::ByteVector& before, const VC::ByteVector& after);

} // namespace IAS
