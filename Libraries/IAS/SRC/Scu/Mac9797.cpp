/*
 * Computes the retail MAC in two steps: plain DES in CBC mode over everything but the last block,
 * then triple DES over the last. setKey must come first and gives both steps their keys.
 */
#include "IAS/SRC/Scu/Mac9797.h"

#include "CoreLib/CardFrameworkException.h"

namespace IASSCU {

namespace {

constexpr int kBlock = 8;

using VC::Require;

} // namespace

void CMac9797::setKey(const VC::ByteVector& key) {
    Require(key.size() == 2 * kBlock, VC::ExcIllegalParameter);
    m_firstHalf.SetKey(VC::ByteVectorBase(key.begin(), kBlock));
    m_key.SetKey(key);
}

VC::ByteVector CMac9797::mac(const VC::ByteVector& icv, const VC::ByteVector& data) const {
    const VC::ByteVector message = AddPadding(data, CSymmetricKey::Iso9797Padding, kBlock);
    const int last = message.size() - kBlock;
    VC::ByteVector chain = icv;
    // 20 bytes are padded to 24, so 16 go through DES and its last block chains into the final
    // step. A message of one block starts from the initial value directly.
    if (last > 0) {
        const VC::ByteVector before =
            m_firstHalf.Encrypt(VC::ByteVectorBase(message.begin(), last), CSymmetricKey::Cbc,
                                CSymmetricKey::NoPadding, icv);
        chain = VC::ByteVectorBase(last - kBlock, before);
    }
    // Triple DES begins with the first half of the key too, so this continues the chain and adds
    // the two closing steps.
    return m_key.Encrypt(VC::ByteVectorBase(last, message), CSymmetricKey::Cbc,
                         CSymmetricKey::NoPadding, chain);
}

VC::ByteVector CMac9797::des(const VC::ByteVector& block, bool encrypt) const {
    Require(block.size() == kBlock, VC::ExcIllegalParameter);
    return encrypt ? m_firstHalf.Encrypt(block, CSymmetricKey::Ecb, CSymmetricKey::NoPadding)
                   : m_firstHalf.Decrypt(block, CSymmetricKey::Ecb, CSymmetricKey::NoPadding);
}

} // namespace IASSCU
