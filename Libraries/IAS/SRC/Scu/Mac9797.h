// The retail MAC: ISO/IEC 9797-1 MAC algorithm 3 with two keys of DES.
#pragma once

#include "IAS/SRC/Scu/SymmetricCrypto.h"

namespace IASSCU {

// Failures are VC::CardFrameworkExceptions: wrong lengths "Illegal parameter in function call.",
// but a wrong initial value or no key "An unknown error occurred.".
class CMac9797 {
public:
    virtual ~CMac9797() = default;

    void setKey(const VC::ByteVector& key); // 16 bytes
    // 8 bytes. With `icv` = des(X, true) it is the MAC of the block X and the data behind it.
    VC::ByteVector mac(const VC::ByteVector& icv, const VC::ByteVector& data) const;
    // One block through DES with the first half of the key.
    VC::ByteVector des(const VC::ByteVector& block, bool encrypt) const;

private:
    CDESKey m_firstHalf;
    CDESKey m_key;
};

} // namespace IASSCU
