// Changes the list in a directory file so that no record is ever missing from it.
#pragma once

#include "IAS/SRC/CardFiles/CiaFile.h"

#include <set>

namespace IAS {

// Takes the BER-TLV objects that are to be the content of the file's window, which they must fit
// into, and fills the rest with bytes 00. Gives the content that the file has then. It may have
// gaps, elements that are no records: they stay where the file has no room for moving what is
// behind them.
//
// Whoever reads the list after a process was killed here, or the card pulled, finds every record
// that stays in it, and the changed one as it was or as it is to be. He may find some of them
// twice, and gaps. RepairList makes such a list whole again; until then nobody else may change it.
//
// Throws "There is no more space on the card." when the change can't be made without losing
// something. After a failure the old list is put back, as far as the card still takes commands, and
// the failure is thrown.
//
// Both read the file, by way of its cache: clear that first if it may be wrong. The file object's
// own window stays as it is.
VC::ByteVector RewriteList(const CCiaFile& file, const VC::ByteVector& list);
// Removes what a change that was cut off has left, and gaps. Gives the content like RewriteList.
VC::ByteVector RepairList(const CCiaFile& file);

// Whether there is something to repair. That may be a gap that can't be closed yet.
bool HasRemains(const VC::ByteVector& list);
// The numbers of the elements that aren't records, or records that RepairList would remove. Readers
// pass over them, and so see each record once, and as it is after the repair.
std::set<int> FindRemains(const VC::ByteVector& list);
// The number of a gap that takes a record of that size; -1 when there is none.
int FindGap(const VC::ByteVector& list, int size);

} // namespace IAS
