// A public key on an IAS card, and one that is to come there.
#pragma once

#include "IAS/SRC/Objects/CardKey.h"

#include <initializer_list>
#include <memory>

namespace IAS {

// What RSA and EC keys share. StoredObjects.h tells what the operations do.
//
// The record names a place for key pairs on the card, which has the key itself. A key that is given
// with its value gets the place that has this key already, or is written to a free one that fits
// its usage. The key in a place is overwritten when the last record that names it is removed.
class VlmPublicKey : public CardKey<IPublicKey, CCioPublicKey> {
public:
    // For a record on the card.
    static std::shared_ptr<IPublicKey> create(VlmCard& card, const ObjectHandle& handle);
    // Everybody may read public keys: `read` can only be PROT_FREE.
    static std::shared_ptr<IPublicKey> createNew(VlmCard& card, int cia, ProtectionClass read,
                                                 ProtectionClass update, AsymKeyType type);

    void beginUpdate() override;
    void endUpdate() override;

    void encrypt(bool canEncrypt) override { Set(CCioKey::Encrypt, canEncrypt); }
    void verify(bool canVerify) override { Set(CCioKey::Verify, canVerify); }
    void verifyRecover(bool canRecover) override { Set(CCioKey::VerifyRecover, canRecover); }
    void wrap(bool canWrap) override { Set(CCioKey::Wrap, canWrap); }

    bool encrypt() const override { return Has(CCioKey::Encrypt); }
    bool verify() const override { return Has(CCioKey::Verify | CCioKey::NonRepudiation); }
    bool verifyRecover() const override { return Has(CCioKey::VerifyRecover); }
    bool wrap() const override { return Has(CCioKey::Wrap); }

protected:
    VlmPublicKey(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update);
    using CardKey::CardKey;

    // What a place for private keys must be able to do exactly if the public key can do its part,
    // each as CCioKey's flags.
    struct Counterpart {
        int ofPlace;
        int ofKey;
    };
    // Ties the staged record to a place with the key, which takes that many bits.
    template <typename Place, typename PublicHalf>
    void PutIntoPlace(const PublicHalf& key, int bits,
                      std::initializer_list<Counterpart> counterparts);

    // What destroy does for records of the key's type.
    template <typename Record>
    void Remove();

private:
    virtual std::unique_ptr<CCioPublicKey> EmptyRecord() const = 0;

    int m_file = -1; // for a new key's record
};

} // namespace IAS
