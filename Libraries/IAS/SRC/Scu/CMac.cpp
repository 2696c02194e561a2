/*
 * Computes a CMAC by changing the last block of the message with a mask made from the key, and
 * then taking the last block of an ordinary CBC encryption. Doubled makes the masks, for ciphers
 * with blocks of 8 or 16 bytes.
 */
#include "IAS/SRC/Scu/CMac.h"

#include "CoreLib/CardFrameworkException.h"

#include <openssl/crypto.h>

namespace IASSCU {

namespace {

VC::ByteVector Doubled(const VC::ByteVector& block) {
    const unsigned char reduction = block.size() == 8 ? 0x1B : 0x87;
    VC::ByteVector result = VC::ByteVector::WithRoom(block.size());
    for (int i = 0; i < block.size(); ++i) {
        // Shifts the block left by one bit. The last byte takes in the reduction if the top bit
        // fell out: 80 00 ... 00 becomes 00 ... 00 87 with 16 bytes.
        const int carry = i + 1 < block.size() ? block[i + 1] >> 7 : (block[0] >> 7) * reduction;
        result.Append(static_cast<unsigned char>(block[i] << 1 ^ carry));
    }
    return result;
}

} // namespace

VC::ByteVector CMac(const CSymmetricKey& key, const VC::ByteVector& data) {
    if (data.empty())
        throw VC::CardFrameworkException(VC::ExcIllegalParameter);
    const int length = key.BlockLength();
    VC::ByteVector mask = Doubled(
        key.Encrypt(VC::ByteVector::Zeros(length), CSymmetricKey::Ecb, CSymmetricKey::NoPadding));
    VC::ByteVector message = data;
    if (data.size() % length != 0) {
        // A filled-up block gets the second mask, so that it can't pass for data that had those
        // bytes itself.
        mask = Doubled(mask);
        message = AddPadding(data, CSymmetricKey::Iso9797Padding, length);
    }
    const int last = message.size() - length;
    for (int i = 0; i < length; ++i)
        message[last + i] ^= mask[i];
    return VC::ByteVectorBase(last,
                              key.Encrypt(message, CSymmetricKey::Cbc, CSymmetricKey::NoPadding));
}

bool IsSameMac(const VC::ByteVectorBase& a, const VC::ByteVectorBase& b) {
    return a.size() == b.size() &&
           CRYPTO_memcmp(a.begin(), b.begin(), static_cast<size_t>(a.size())) == 0;
}

} // namespace IASSCU
