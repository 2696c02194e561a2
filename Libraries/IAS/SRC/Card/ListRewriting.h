// Changes the list in a directory file so that nobody ever finds half of it.
#pragma once

#include "IAS/SRC/CardFiles/CiaFile.h"

namespace IAS {

// Takes the BER-TLV objects that are to be the content of the file's window, which they must fit
// into, and fills the rest with bytes 00.
//
// Whoever reads the list after a process was killed here finds what stays in it, in order, and
// perhaps one element that is no record. Only of an object that is longer than a command takes, and
// is being written or moved just then, he may find nothing. After a failure the old list is put
// back, as far as the card still takes commands, and the failure is thrown.
//
// Reads the file, by way of its cache: clear that first if it may be wrong. The file object's own
// window stays as it is.
void RewriteList(const CCiaFile& file, const VC::ByteVector& list);

// The number of such an element that is no record; -1 when there is none.
int FindRemains(const VC::ByteVector& list);

} // namespace IAS
