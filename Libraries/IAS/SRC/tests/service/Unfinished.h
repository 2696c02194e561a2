// Stands for what isn't written yet. Goes when the last object is.
#pragma once

#include "IAS/SRC/Card/CardObjects.h"

#include <stdexcept>

namespace test::unfinished {

using namespace IAS;

// Overrides the methods of a certificate so that each throws std::logic_error, which lets a class
// that derives from this one be built and used while it has only some of them. A call that isn't
// covered yet stops with an exception instead of going on with an invented value. The class has no
// state of its own.
class UnfinishedCertificate : public IAS::ICertificate {
public:
    // The result is a reference, so there is no null to return in place of a card.
    ICard& card() const override { throw std::logic_error("unfinished"); }
    int cia() const override { throw std::logic_error("unfinished"); }
    // Any number could pass for a real handle, so none is returned.
    std::uint64_t handle() const override { throw std::logic_error("unfinished"); }
    // An update stops right here, before a setter has run. A derived class needs this together
    // with endUpdate and cancelUpdate before its setters are of use.
    void beginUpdate() override { throw std::logic_error("unfinished"); }
    void endUpdate() override { throw std::logic_error("unfinished"); }
    // Throws like the rest, so it mustn't be called from a destructor: an exception that leaves
    // one while another is under way ends the program.
    void cancelUpdate() override { throw std::logic_error("unfinished"); }
    // Setter and getter share a name. A class that overrides only one of them hides the other for
    // calls through its own type, though not for calls through the interface. The same holds for
    // the other pairs below.
    void label(const std::string&) override { throw std::logic_error("unfinished"); }
    void modifiable(bool) override { throw std::logic_error("unfinished"); }
    std::string label() const override { throw std::logic_error("unfinished"); }
    bool modifiable() const override { throw std::logic_error("unfinished"); }
    bool destroyable() const override { throw std::logic_error("unfinished"); }
    // A plain false would declare the object public, and a caller could not tell that from a real
    // answer.
    bool priv() const override { throw std::logic_error("unfinished"); }
    CCioSecurityCondition securityCondition(int) const override {
        throw std::logic_error("unfinished");
    }
    // Both 0 and -1 are in use as protection classes, so neither could stand for an unknown one.
    ProtectionClass protectionClass(int) const override { throw std::logic_error("unfinished"); }
    void iD(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    void startDate(const Date&) override { throw std::logic_error("unfinished"); }
    void endDate(const Date&) override { throw std::logic_error("unfinished"); }
    void issuer(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    void subject(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    void serialNumber(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    void value(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    // An empty result would look like a certificate that has no ID.
    VC::ByteVector iD() const override { throw std::logic_error("unfinished"); }
    Date startDate() const override { throw std::logic_error("unfinished"); }
    Date endDate() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector issuer() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector subject() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector serialNumber() const override { throw std::logic_error("unfinished"); }
    // Callers would go on to parse what they get here, so an empty value would fail later and
    // further from its cause.
    VC::ByteVector value() const override { throw std::logic_error("unfinished"); }
};

// Does for data objects what the class above does for certificates. The methods up to
// protectionClass are the same set, written out again because the two classes share no base here
// but what the interfaces have. Behind them come three pairs for application, OID and value, and
// unlike the other three classes it has no iD.
class UnfinishedDataObject : public IAS::IDataObject {
public:
    ICard& card() const override { throw std::logic_error("unfinished"); }
    int cia() const override { throw std::logic_error("unfinished"); }
    std::uint64_t handle() const override { throw std::logic_error("unfinished"); }
    // As with certificates, an update ends at its first call, so no setter can leave it half done.
    void beginUpdate() override { throw std::logic_error("unfinished"); }
    void endUpdate() override { throw std::logic_error("unfinished"); }
    void cancelUpdate() override { throw std::logic_error("unfinished"); }
    void label(const std::string&) override { throw std::logic_error("unfinished"); }
    void modifiable(bool) override { throw std::logic_error("unfinished"); }
    std::string label() const override { throw std::logic_error("unfinished"); }
    bool modifiable() const override { throw std::logic_error("unfinished"); }
    bool destroyable() const override { throw std::logic_error("unfinished"); }
    bool priv() const override { throw std::logic_error("unfinished"); }
    CCioSecurityCondition securityCondition(int) const override {
        throw std::logic_error("unfinished");
    }
    ProtectionClass protectionClass(int) const override { throw std::logic_error("unfinished"); }
    // Takes its argument by reference and never looks at it, so an empty text gives the same error
    // as any other.
    void application(const std::string&) override { throw std::logic_error("unfinished"); }
    void oid(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    void value(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    // An empty text might be a valid answer, so it can't serve as a sign that there is none.
    std::string application() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector oid() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector value() const override { throw std::logic_error("unfinished"); }
};

// Adds to the common methods those that describe a key and four uses of it: encrypt, verify,
// verifyRecover and wrap. Each use is a pair of a setter with a bool and a const getter without
// arguments, so the argument decides which one is called.
class UnfinishedPublicKey : public IAS::IPublicKey {
public:
    ICard& card() const override { throw std::logic_error("unfinished"); }
    int cia() const override { throw std::logic_error("unfinished"); }
    std::uint64_t handle() const override { throw std::logic_error("unfinished"); }
    void beginUpdate() override { throw std::logic_error("unfinished"); }
    void endUpdate() override { throw std::logic_error("unfinished"); }
    void cancelUpdate() override { throw std::logic_error("unfinished"); }
    void label(const std::string&) override { throw std::logic_error("unfinished"); }
    void modifiable(bool) override { throw std::logic_error("unfinished"); }
    std::string label() const override { throw std::logic_error("unfinished"); }
    bool modifiable() const override { throw std::logic_error("unfinished"); }
    bool destroyable() const override { throw std::logic_error("unfinished"); }
    bool priv() const override { throw std::logic_error("unfinished"); }
    CCioSecurityCondition securityCondition(int) const override {
        throw std::logic_error("unfinished");
    }
    ProtectionClass protectionClass(int) const override { throw std::logic_error("unfinished"); }
    void iD(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    void startDate(const Date&) override { throw std::logic_error("unfinished"); }
    void endDate(const Date&) override { throw std::logic_error("unfinished"); }
    void subject(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    // This pair and the next exist for private keys as well, so a derived class of either kind has
    // to supply them.
    void derive(bool) override { throw std::logic_error("unfinished"); }
    void local(bool) override { throw std::logic_error("unfinished"); }
    VC::ByteVector iD() const override { throw std::logic_error("unfinished"); }
    Date startDate() const override { throw std::logic_error("unfinished"); }
    Date endDate() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector subject() const override { throw std::logic_error("unfinished"); }
    bool derive() const override { throw std::logic_error("unfinished"); }
    bool local() const override { throw std::logic_error("unfinished"); }
    // Each use is set by a call of its own. The four are independent here, as nothing is stored
    // that could link them.
    void encrypt(bool) override { throw std::logic_error("unfinished"); }
    void verify(bool) override { throw std::logic_error("unfinished"); }
    void verifyRecover(bool) override { throw std::logic_error("unfinished"); }
    void wrap(bool) override { throw std::logic_error("unfinished"); }
    // False would mean that the key is not meant for this use, and a caller would quietly pass it
    // over. The exception keeps that apart from a missing answer.
    bool encrypt() const override { throw std::logic_error("unfinished"); }
    bool verify() const override { throw std::logic_error("unfinished"); }
    bool verifyRecover() const override { throw std::logic_error("unfinished"); }
    bool wrap() const override { throw std::logic_error("unfinished"); }
};

// The largest of the four. It repeats what public keys have up to local, and has decrypt, sign,
// signRecover and unwrap where they have encrypt, verify, verifyRecover and wrap. On top come the
// properties that guard the key and the methods that compute with it.
class UnfinishedPrivateKey : public IAS::IPrivateKey {
public:
    ICard& card() const override { throw std::logic_error("unfinished"); }
    int cia() const override { throw std::logic_error("unfinished"); }
    std::uint64_t handle() const override { throw std::logic_error("unfinished"); }
    void beginUpdate() override { throw std::logic_error("unfinished"); }
    void endUpdate() override { throw std::logic_error("unfinished"); }
    void cancelUpdate() override { throw std::logic_error("unfinished"); }
    void label(const std::string&) override { throw std::logic_error("unfinished"); }
    void modifiable(bool) override { throw std::logic_error("unfinished"); }
    std::string label() const override { throw std::logic_error("unfinished"); }
    bool modifiable() const override { throw std::logic_error("unfinished"); }
    bool destroyable() const override { throw std::logic_error("unfinished"); }
    bool priv() const override { throw std::logic_error("unfinished"); }
    CCioSecurityCondition securityCondition(int) const override {
        throw std::logic_error("unfinished");
    }
    ProtectionClass protectionClass(int) const override { throw std::logic_error("unfinished"); }
    void iD(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    void startDate(const Date&) override { throw std::logic_error("unfinished"); }
    void endDate(const Date&) override { throw std::logic_error("unfinished"); }
    void subject(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    void derive(bool) override { throw std::logic_error("unfinished"); }
    void local(bool) override { throw std::logic_error("unfinished"); }
    VC::ByteVector iD() const override { throw std::logic_error("unfinished"); }
    Date startDate() const override { throw std::logic_error("unfinished"); }
    Date endDate() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector subject() const override { throw std::logic_error("unfinished"); }
    bool derive() const override { throw std::logic_error("unfinished"); }
    bool local() const override { throw std::logic_error("unfinished"); }
    void alwaysAuthenticate(bool) override { throw std::logic_error("unfinished"); }
    void alwaysSensitive(bool) override { throw std::logic_error("unfinished"); }
    // Replaces the separate flags by a whole set of operations. A derived class that keeps both
    // has to decide how they agree, as nothing here ties them together.
    void cryptoOperations(const std::set<CryptoOperation>&) override {
        throw std::logic_error("unfinished");
    }
    void decrypt(bool) override { throw std::logic_error("unfinished"); }
    void extractable(bool) override { throw std::logic_error("unfinished"); }
    void neverExtractable(bool) override { throw std::logic_error("unfinished"); }
    // Of the four classes only this one can also set a protection class. The number of arguments
    // tells this setter from the getter above, and overriding just one hides the other in the
    // derived type.
    void protectionClass(int, ProtectionClass) override { throw std::logic_error("unfinished"); }
    void sensitive(bool) override { throw std::logic_error("unfinished"); }
    void sign(bool) override { throw std::logic_error("unfinished"); }
    void signRecover(bool) override { throw std::logic_error("unfinished"); }
    void unwrap(bool) override { throw std::logic_error("unfinished"); }
    bool alwaysAuthenticate() const override { throw std::logic_error("unfinished"); }
    bool alwaysSensitive() const override { throw std::logic_error("unfinished"); }
    // An empty set would describe a key that can do nothing, which is an answer too.
    std::set<CryptoOperation> cryptoOperations() const override {
        throw std::logic_error("unfinished");
    }
    bool decrypt() const override { throw std::logic_error("unfinished"); }
    bool extractable() const override { throw std::logic_error("unfinished"); }
    bool neverExtractable() const override { throw std::logic_error("unfinished"); }
    bool sensitive() const override { throw std::logic_error("unfinished"); }
    bool sign() const override { throw std::logic_error("unfinished"); }
    bool signRecover() const override { throw std::logic_error("unfinished"); }
    bool unwrap() const override { throw std::logic_error("unfinished"); }
    // Throws even where a caller expects no more than yes or no. The pointer isn't looked at, so
    // null makes no difference.
    bool checkCryptoParams(CryptoOperation, const CryptoParameters*) const override {
        throw std::logic_error("unfinished");
    }
    // Takes the data as bytes, while the next one takes a digest object; the type of the last
    // argument chooses between them. Neither is const, so signing needs a key that may be changed,
    // unlike checkCryptoParams.
    VC::ByteVector signature(CryptoOperation, const CryptoParameters*,
                             const VC::ByteVector&) override {
        throw std::logic_error("unfinished");
    }
    VC::ByteVector signature(CryptoOperation, const CryptoParameters*,
                             const VC::CDigest&) override {
        throw std::logic_error("unfinished");
    }
    // Has one form only, for bytes. An empty result could pass for a decrypted message of no
    // length, so nothing is returned at all.
    VC::ByteVector decryption(CryptoOperation, const CryptoParameters*,
                              const VC::ByteVector&) override {
        throw std::logic_error("unfinished");
    }
};

} // namespace test::unfinished
