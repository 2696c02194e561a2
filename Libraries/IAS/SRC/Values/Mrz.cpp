/*
 * Cuts the document number and the two dates, each with its check digit, out of the lines and
 * hashes them in this order with SHA-1. Both layouts differ only in where the fields stand.
 */
#include "IAS/SRC/Values/Mrz.h"

#include "CoreLib/Digest.h"

namespace IAS {

using VC::ByteVector;

namespace {

constexpr int kDocumentNumber = 10; // with its check digit, like the date
constexpr int kDate = 7;

ByteVector Password(ByteVector documentNumber, const ByteVector& birth, const ByteVector& expiry) {
    // Appends to the parameter, which is a copy, so the caller's line stays as it is.
    return VC::CDigest(VC::CDigest::SHA1, (documentNumber += birth) += expiry);
}

} // namespace

ByteVector getDataFromId1MRZ(const ByteVector& line1, const ByteVector& line2,
                             const ByteVector& line3) {
    constexpr int kLength = 30;
    if (line1.size() != kLength || line2.size() != kLength || line3.size() != kLength)
        return ByteVector();
    // The character at 7, between the dates, belongs to neither and is skipped.
    return Password(line1.substr(5, kDocumentNumber), line2.substr(0, kDate),
                    line2.substr(8, kDate));
}

ByteVector getDataFromId3MRZ(const ByteVector& line1, const ByteVector& line2) {
    constexpr int kLength = 44;
    if (line1.size() != kLength || line2.size() != kLength)
        return ByteVector();
    return Password(line2.substr(0, kDocumentNumber), line2.substr(13, kDate),
                    line2.substr(21, kDate));
}

} // namespace IAS
