// How the card cache keeps records in one run of bytes: one value for each key of a type.
#pragma once

#include "IAS/SRC/Commands/BerTlv.h"

#include <optional>

namespace IAS {

// All throw VC::CardFrameworkException "Error encountered while decoding format." for bytes that
// aren't such a store. No bytes are an empty one.

// Null when there is no such record.
CBerTlv FindRecord(const VC::ByteVectorBase& store, int type, const VC::ByteVectorBase& key);

// The store with a record, in the place of the one that has that key; and without one, or without
// any of the type: nothing when it has none.
VC::ByteVector WithRecord(const VC::ByteVectorBase& store, int type, const VC::ByteVectorBase& key,
                          const CBerTlv& value);
std::optional<VC::ByteVector> WithoutRecord(const VC::ByteVectorBase& store, int type,
                                            const VC::ByteVectorBase& key);
std::optional<VC::ByteVector> WithoutRecords(const VC::ByteVectorBase& store, int type);

} // namespace IAS
