// The objects that a card keeps for its user: certificates, data and keys.
#pragma once

#include "CoreLib/Digest.h"
#include "IAS/SRC/Card/CardTypes.h"
#include "IAS/SRC/SharedState/ObjectTable.h"
#include "IAS/SRC/Values/Date.h"
#include "IAS/SRC/Values/KeyBlobs.h"

#include <cstdint>
#include <set>
#include <string>

namespace IAS {

class ICard;

// Used within card transactions, by one thread at a time. An object belongs to its card object and
// must not outlive it. Getters tell what the card has now; for an object that isn't on the card yet
// they fail.
//
// Changes are staged: beginUpdate, setters, and then endUpdate, which writes them, or cancelUpdate.
// endUpdate ends the staging also when it fails; the card then has the object as it was before, and
// nothing of one that was to be created. What can't be set throws "Attempt to update Read-Only
// attribute.", as all setters do outside of a staging.
//
// Operations see to the conditions that the card sets for them, which may ask the user. Failures
// are those of the card object.
class ICardObject {
public:
    virtual ~ICardObject() = default;

    virtual ICard& card() const = 0;
    virtual int cia() const = 0;
    // Both are the same in all processes. The number can't be had before the object is on the card,
    // the handle is empty then.
    virtual ObjectHandle objHandle() const = 0;
    virtual std::uint64_t handle() const = 0;

    virtual void beginUpdate() = 0;
    virtual void endUpdate() = 0;
    virtual void cancelUpdate() = 0;
    // Removes it from the card and from the card object's lists; nothing for one that isn't there.
    virtual void destroy() = 0;

    virtual void label(const std::string& text) = 0; // UTF-8
    virtual void modifiable(bool isModifiable) = 0;
    virtual std::string label() const = 0;
    virtual bool modifiable() const = 0;
    virtual bool destroyable() const = 0;
    virtual bool copyable() const { return false; }
    virtual bool priv() const = 0;

    // What must hold for a way to use it (CCioAccessControlRule's and FurtherAccessMode).
    virtual CCioSecurityCondition securityCondition(int accessMode) const = 0;
    // Who may read (1) and update (2) it, and use a private key (4).
    virtual ProtectionClass protectionClass(int accessMode) const = 0;
};

class ICertificate : public ICardObject {
public:
    virtual void iD(const VC::ByteVector& id) = 0;
    // The card keeps both or none.
    virtual void startDate(const Date& date) = 0;
    virtual void endDate(const Date& date) = 0;
    // These three are taken from the value once the certificate is on the card.
    virtual void issuer(const VC::ByteVector& name) = 0;
    virtual void subject(const VC::ByteVector& name) = 0;
    virtual void serialNumber(const VC::ByteVector& number) = 0;
    virtual void value(const VC::ByteVector& certificate) = 0; // only before it is on the card

    virtual VC::ByteVector iD() const = 0;
    virtual Date startDate() const = 0;
    virtual Date endDate() const = 0;
    virtual VC::ByteVector issuer() const = 0;       // DER
    virtual VC::ByteVector subject() const = 0;      // DER
    virtual VC::ByteVector serialNumber() const = 0; // an INTEGER
    virtual VC::ByteVector value() const = 0;
};

class IDataObject : public ICardObject {
public:
    virtual void application(const std::string& name) = 0;
    virtual void oid(const VC::ByteVector& der) = 0; // an OBJECT IDENTIFIER, or none
    virtual void value(const VC::ByteVector& value) = 0;

    virtual std::string application() const = 0;
    virtual VC::ByteVector oid() const = 0;
    virtual VC::ByteVector value() const = 0;
};

// What public and private keys have in common.
class ICardKey : public ICardObject {
public:
    virtual void iD(const VC::ByteVector& id) = 0;
    virtual void startDate(const Date& date) = 0;
    virtual void endDate(const Date& date) = 0;
    virtual void subject(const VC::ByteVector& name) = 0; // what isn't a name is left out
    virtual void derive(bool canDerive) = 0;
    virtual void local(bool wasMadeOnCard) = 0;

    virtual VC::ByteVector iD() const = 0;
    virtual Date startDate() const = 0;
    virtual Date endDate() const = 0;
    virtual VC::ByteVector subject() const = 0;
    virtual bool derive() const = 0;
    virtual bool local() const = 0;
};

// A new key needs its usage, and then its value.
class IPublicKey : public ICardKey {
public:
    virtual void encrypt(bool canEncrypt) = 0;
    virtual void verify(bool canVerify) = 0;
    virtual void verifyRecover(bool canRecover) = 0;
    virtual void wrap(bool canWrap) = 0;

    virtual bool encrypt() const = 0;
    virtual bool verify() const = 0;
    virtual bool verifyRecover() const = 0;
    virtual bool wrap() const = 0;
};

class IPublicRsaKey : public virtual IPublicKey {
public:
    virtual int keySizeBits() const = 0;
    // The whole key, for which a place on the card is looked for, or only its size, for a pair that
    // the card is to make.
    virtual void value(const RsaPublicKeyBlob& key) = 0;
    virtual void value(int bits) = 0;
    virtual RsaPublicKeyBlob value() const = 0; // empty when the card doesn't give it
};

class IPublicEcKey : public virtual IPublicKey {
public:
    virtual std::string curve() const = 0; // with blanks between the numbers
    // The whole key, or only its curve.
    virtual void value(const EcPublicKeyBlob& key) = 0;
    virtual void value(const std::string& curve) = 0;
    virtual EcPublicKeyBlob value() const = 0; // empty when the card doesn't give it
};

// What an operation needs beside data: PSS the first two, OAEP the first and the label.
struct CryptoParameters {
    VC::CDigest::Algorithm maskHash = VC::CDigest::SHA1; // of the mask generation
    int saltLength = 0;
    VC::ByteVector label{};
};

class IPrivateKey : public ICardKey {
public:
    virtual void alwaysAuthenticate(bool always) = 0;
    virtual void alwaysSensitive(bool isSensitive) = 0;
    virtual void cryptoOperations(const std::set<CryptoOperation>& operations) = 0;
    virtual void decrypt(bool canDecrypt) = 0;
    virtual void extractable(bool isExtractable) = 0; // throws for true
    virtual void neverExtractable(bool wasNeverExtractable) = 0;
    virtual void protectionClass(int accessMode, ProtectionClass protection) = 0; // of a new key
    virtual void sensitive(bool isSensitive) = 0; // throws for false
    virtual void sign(bool canSign) = 0;
    virtual void signRecover(bool canRecover) = 0;
    virtual void unwrap(bool canUnwrap) = 0;

    virtual bool alwaysAuthenticate() const = 0;
    virtual bool alwaysSensitive() const = 0;
    virtual std::set<CryptoOperation> cryptoOperations() const = 0;
    virtual bool decrypt() const = 0;
    virtual bool extractable() const = 0;
    virtual bool neverExtractable() const = 0;
    virtual ProtectionClass protectionClass(int accessMode) const override = 0;
    virtual bool sensitive() const = 0;
    virtual bool sign() const = 0;
    virtual bool signRecover() const = 0;
    virtual bool unwrap() const = 0;

    // Operations that take no parameters want null. What doesn't fit throws "Illegal parameter in
    // function call." before anything is sent.
    virtual bool checkCryptoParams(CryptoOperation operation,
                                   const CryptoParameters* parameters) const = 0;
    // Of a DigestInfo, of a hash for PSS and ECDSA, or of a message whose hash the card finishes.
    virtual VC::ByteVector signature(CryptoOperation operation, const CryptoParameters* parameters,
                                     const VC::ByteVector& data) = 0;
    virtual VC::ByteVector signature(CryptoOperation operation, const CryptoParameters* parameters,
                                     const VC::CDigest& digest) = 0;
    // The deciphered data, or what ECDH makes of the other side's point.
    virtual VC::ByteVector decryption(CryptoOperation operation, const CryptoParameters* parameters,
                                      const VC::ByteVector& data) = 0;
};

// A new key needs its value or a pair that the card makes in endUpdate; the last call counts.
class IPrivateRsaKey : public virtual IPrivateKey {
public:
    virtual int keySizeBits() const = 0;
    virtual void generateKeyPair(int bits, const VC::ByteVector& publicExponent) = 0;
    virtual void value(const RsaPrivateKeyBlob& key) = 0;
    virtual RsaPrivateKeyBlob value() const = 0; // its public half
};

class IPrivateEcKey : public virtual IPrivateKey {
public:
    virtual std::string curve() const = 0; // with blanks between the numbers
    virtual void generateKeyPair(const std::string& curve) = 0;
    virtual void value(const EcPrivateKeyBlob& key) = 0;
    virtual EcPrivateKeyBlob value() const = 0; // its public half
};

} // namespace IAS
