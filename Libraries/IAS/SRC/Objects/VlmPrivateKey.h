// A private key on an IAS card, and one that is to come there.
#pragma once

#include "IAS/SRC/Objects/CardKey.h"
#include "IAS/SRC/Objects/KeyOperations.h"
#include "IAS/SRC/Objects/NewKeyPair.h"

#include <memory>
#include <set>

namespace IAS {

// What RSA and EC keys share. StoredObjects.h tells what the operations do.
//
// A key that the card makes or takes gets one of the card's places for key pairs, and with it the
// place's conditions and algorithms. "There is no more space on the card." also means that no free
// place fits the key's size, usage, operations and classes.
class VlmPrivateKey : public CardKey<IPrivateKey, CCioPrivateKey> {
public:
    // For a record on the card.
    static std::shared_ptr<IPrivateKey> create(VlmCard& card, const ObjectHandle& handle);
    static std::shared_ptr<IPrivateKey> createNew(VlmCard& card, int cia, ProtectionClass read,
                                                  ProtectionClass update, AsymKeyType type);

    void beginUpdate() override;
    void endUpdate() override;
    void cancelUpdate() override;
    void destroy() override;

    void alwaysAuthenticate(bool always) override;
    void alwaysSensitive(bool isSensitive) override;
    void cryptoOperations(const std::set<CryptoOperation>& operations) override;
    void decrypt(bool canDecrypt) override;
    void extractable(bool isExtractable) override;
    using CardKey::local;
    void local(bool) override {} // endUpdate knows where the key was made
    void neverExtractable(bool wasNeverExtractable) override;
    void protectionClass(int accessMode, ProtectionClass protection) override;
    void sensitive(bool isSensitive) override;
    void sign(bool canSign) override;
    void signRecover(bool canRecover) override;
    void unwrap(bool canUnwrap) override;

    bool alwaysAuthenticate() const override;
    bool alwaysSensitive() const override;
    std::set<CryptoOperation> cryptoOperations() const override;
    bool decrypt() const override;
    bool extractable() const override;
    bool neverExtractable() const override;
    bool priv() const override { return m_isPrivateHere || CardKey::priv(); }
    CCioSecurityCondition securityCondition(int accessMode) const override;
    ProtectionClass protectionClass(int accessMode) const override;
    bool sensitive() const override;
    bool sign() const override;
    bool signRecover() const override;
    bool unwrap() const override;

    bool checkCryptoParams(CryptoOperation operation,
                           const CryptoParameters* parameters) const override;
    VC::ByteVector signature(CryptoOperation operation, const CryptoParameters* parameters,
                             const VC::ByteVector& data) override;
    VC::ByteVector signature(CryptoOperation operation, const CryptoParameters* parameters,
                             const VC::CDigest& digest) override;
    VC::ByteVector decryption(CryptoOperation operation, const CryptoParameters* parameters,
                              const VC::ByteVector& data) override;

protected:
    VlmPrivateKey(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update);
    VlmPrivateKey(VlmCard& card, const ObjectHandle& handle) : CardKey(card, handle) {}

    // The constructor of a key on the card calls it.
    void LearnProtection();

    std::unique_ptr<NewKeyPair> m_pair; // that the new key will have

private:
    virtual AsymKeyType Type() const = 0;
    virtual int SignatureBits() const = 0; // as KeyInUse has them
    virtual std::unique_ptr<CCioPrivateKey> EmptyRecord() const = 0;
    // The numbers of the public half; empty without one.
    virtual VC::ByteVector PublicNumbers(const CCioPrivateKey& record) const = 0;
    // Whether the public half says that. The hash is what was signed, padded by the card.
    virtual bool HasSigned(const CCioPrivateKey& record, CryptoOperation operation,
                           const VC::ByteVector& hash, const VC::ByteVector& signature) const = 0;

    KeyInUse InUse() const;
    VC::ByteVector KnownNumbers(const CCioPrivateKey& record) const;
    void CheckSignature(const CCioPrivateKey& record, CryptoOperation operation,
                        const VC::ByteVector& hash, const VC::ByteVector& signature) const;
    void LearnUse(const CCioPrivateKey& record);

    bool Fits(const CCioPrivateKey& record, const NewKeyPair& pair,
              const CCioPrivateKey& place) const;
    void Create(CCioPrivateKey& record, const NewKeyPair& pair);
    bool IsInRecords(int keyReference, const VC::ByteVector* id = nullptr) const;

    // What must hold before the card uses the key, and whose authentication that is.
    CCioSecurityCondition m_use;
    ProtectionClass m_useClass = PROT_ANY;
    bool m_isPrivateHere = false; // because this installation wants that, whatever the record says

    int m_file = -1; // for a new key's record
};

} // namespace IAS
