// The cryptography of the secure channel between terminals and cards with triple DES.
#pragma once

#include "CoreLib/ByteVector.h"

namespace SCU {

class SecureMessaging {
public:
    // Each byte of the text combined with the one of the mask at the same place; bytes without one
    // stay as they are.
    static VC::ByteVector f_Xor(const VC::ByteVector& text, const VC::ByteVectorBase& mask);

    // Counts a big-endian number up; it starts again at zero.
    static void add_One(VC::ByteVector& counter);

    // The 16 bytes that a block of 8 gives with two keys of 8.
    static VC::ByteVector des3_16(const VC::ByteVectorBase& block, const VC::ByteVectorBase& keyA,
                                  const VC::ByteVectorBase& keyB);

    // Whole blocks with a key of 16 bytes, from a vector of zeros. Throw VC::CardFrameworkException
    // with that text when the cipher fails.
    static constexpr char kCipherFailed[] = "SYS_DES3_cbc failed.";
    static VC::ByteVector Encrypt(const VC::ByteVectorBase& text, const VC::ByteVectorBase& key,
                                  const char* failure = kCipherFailed);
    static VC::ByteVector Decrypt(const VC::ByteVectorBase& text, const VC::ByteVectorBase& key,
                                  const char* failure = kCipherFailed);

    // The text up to a whole block, with at least one byte more.
    static VC::ByteVector Pad(const VC::ByteVectorBase& text);

    // The 8-byte MAC of the counter and the data. Counts the 8-byte counter up before, unless it is
    // zero. Throws like Encrypt.
    static VC::ByteVector retail_MAC(const VC::ByteVectorBase& data, VC::ByteVector& ssc,
                                     const VC::ByteVectorBase& key);
};

} // namespace SCU
