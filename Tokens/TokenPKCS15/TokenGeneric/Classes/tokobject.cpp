/*
 * Stores numbers as attribute bytes, hashes an object's encoding, and compares a token's object
 * with an entry of the shared table.
 */
#include "TokenPKCS15/TokenGeneric/Classes/tokobject.h"

#include "CryptoTools/crypto_openssl.h"

#include <algorithm>

void CObjAttribute::copyIntegerValue(CK_ULONG value, int length) {
    // Takes the first bytes in memory, the lowest ones on a little-endian machine: 0x0102 with
    // length 2 gives 02 01.
    m_value.SetByteBuffer(reinterpret_cast<const unsigned char*>(&value),
                          std::min<long>(length, sizeof value));
}

void CTokObject::computeObjectChecksum(const VC::ByteVectorBase& encoding) {
    SYS_SHA1(encoding.begin(), static_cast<std::size_t>(encoding.size()), m_checksum.data());
}

// The path length must fit the entry's 32 bytes before std::equal reads them. Flags compare as
// numbers: a 2 equals neither true nor false.
bool CTokObject::operator==(const SObjRefEntry& entry) const {
    const VC::ByteVector& path = m_fileRef.path;
    return entry.objectClass == m_class && entry.isModifiable == m_isModifiable &&
           entry.isPrivate == m_isPrivate && entry.isWriteProtected == m_isWriteProtected &&
           entry.pathLength == static_cast<std::uint64_t>(path.size()) &&
           entry.pathLength <= sizeof entry.path &&
           std::equal(path.begin(), path.end(), entry.path) && entry.checksum == m_checksum;
}
