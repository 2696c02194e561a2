// One opened IAS card, as the token layer and the user's authentication see it.
#pragma once

#include "IAS/SRC/Card/CardObjects.h"
#include "IAS/SRC/CardInformation/CiaPath.h"
#include "IAS/SRC/Commands/TransactedObject.h"
#include "IAS/SRC/SharedState/CardCache.h"

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace IAS {

class CCard;
class CFileControlParameters;
class ICard;

// Sees to it that a condition holds, and may ask the user for that. False when it can't.
class ISecurityHandler {
public:
    virtual ~ISecurityHandler() = default;
    virtual bool establish(ICard& card, int cia, const CCioSecurityCondition& condition,
                           bool force) = 0;
};

// A card has one or more applications (CIAs), numbered from 0; where a number is asked for, one
// that doesn't exist throws std::out_of_range.
//
// Used by one thread at a time, within a CTransaction on the object around commands that belong
// together: its beginning takes over what other processes have changed on the card. Lists and
// references that the object gave hold until the next one. Failures are the card's
// (SCU::IsoException), the reader's, those of the security handler, and VC::CardFrameworkExceptions
// as told below; a card that was exchanged throws "Card removed." for good.
class ICard : public CTransactedObject {
public:
    virtual ~ICard() = default;

    virtual CCard& ciaCard() = 0; // for commands of one's own
    // Lets other programs have the card during `wait`, which waits for the user, in the midst of a
    // transaction. Another one begins then: what others have changed is taken over, and commands
    // that were protected are so again. Throws what `wait` throws, and what keeps the card from
    // being had again: what the user has entered was for that one.
    virtual void leaveDuring(const std::function<void()>& wait) = 0;
    virtual std::shared_ptr<CCardCache> cardCache() const = 0;

    // Who is asked when a condition must hold; not owned. With null no condition is checked here,
    // and the card decides.
    virtual void registerSecurityHandler(ISecurityHandler* handler) = 0;
    // Throws "Access conditions not met." when the handler can't. What the handler itself needs may
    // lead back to the condition: then the card decides.
    virtual void establishSC(int cia, const CCioSecurityCondition& condition, bool force) = 0;
    // Whether the card object itself could do what the reference wants: it opens the channel.
    virtual bool establishAuthRef(int cia, const CCioAuthReference& reference) = 0;

    // Whether the signature PIN takes the place of the user's. A refusal of the handler ends it.
    virtual void setUseSignPin(bool use) = 0;
    virtual bool isUsingSignPin() const = 0;
    virtual bool hasAux0Pin(int cia) const = 0;
    virtual bool isPaceWithGlobalPinAuthentication() const = 0;
    virtual bool paceActive() const = 0;
    // Ends what was verified, with a reset of the card when nothing else does.
    virtual void logout() = 0;

    virtual int numCia() const = 0;
    virtual int defaultCia() const = 0; // the one with the user's PIN

    // What the card tells of itself. Texts are UTF-8.
    virtual std::string manufacturer(int cia) const = 0;
    virtual std::string model(int cia) const = 0;
    virtual std::string label(int cia) const = 0;
    // Throws "Attempt to update Read-Only attribute.", and what keeps the card from taking it.
    virtual void label(int cia, const std::string& text) = 0;
    virtual VC::ByteVector serialNumber(int cia) const = 0; // of the application
    virtual std::string serialNumberASCII(int cia) const = 0;
    virtual VC::ByteVector serialNumber() const = 0; // of the card
    virtual VC::ByteVector iccSerialNumber() const = 0;
    virtual std::pair<int, int> hardwareVersion() const = 0;
    virtual std::pair<int, int> firmwareVersion() const = 0; // -1, -1 when it doesn't tell
    virtual int freeMemory() const = 0;                      // in bytes; -1 when it doesn't tell
    virtual bool isReadOnly(int cia) const = 0;
    virtual bool isPublicReadOnly(int cia) const = 0; // for those who haven't authenticated
    virtual bool isLoginRequired(int cia) const = 0;
    virtual bool supportedCardFunction(int cia, CryptoOperation operation) const = 0;
    virtual std::set<CryptoOperation> supportedCardFunctions(int cia) const = 0;
    // The shortest and the longest key in bits: 0, 0 when there is none, -1, -1 for an operation
    // without keys.
    virtual std::pair<int, int> supportedKeyLengths(int cia, CryptoOperation operation) const = 0;
    virtual std::vector<KeyPairInfo> enumKeyPairSDO(int cia) const = 0;

    // What tells all processes of changes. The flags are the card's own configuration: none, or 6
    // bytes and more.
    virtual std::string lastUpdate() const = 0; // the text of a GeneralizedTime
    virtual VC::ByteVector cardCf() const = 0;
    virtual void setCardCf(const VC::ByteVector& flags) = 0;
    virtual void autoUpdateCardCf(bool on) = 0; // whether changes count in the flags; on at first
    virtual unsigned marker(MarkerCounter counter) const = 0;
    virtual unsigned updateMarker(MarkerCounter counter) const = 0;
    // For who is about to change an object: programs that share nothing with this one, as in a
    // container, tell of their changes only on the card. After any, and always on a card that can't
    // tell, the objects marker is another one, and no object keeps its identifier. Only where such
    // a card lets everybody read all lists do those in unchanged ones keep theirs.
    virtual void findUntoldChanges() const = 0;

    // Ways to authenticate. A role that the application doesn't have gives the condition that never
    // holds, and no objects; an unknown identifier gives null.
    virtual CCioSecurityCondition getRoleSC(int cia, AuthRole role) const = 0;
    virtual std::vector<std::shared_ptr<IAuth>> getRoleAuth(int cia, AuthRole role) const = 0;
    virtual std::shared_ptr<IAuth> getAuth(int cia, const VC::ByteVector& authId) const = 0;
    virtual std::vector<std::shared_ptr<IAuth>> enumAuth(int cia) const = 0;
    // What a condition takes, as bits.
    enum AuthTypes : int {
        NeedsPin = 0x01,
        NeedsFinger = 0x02,
        NeedsIris = 0x04,
        NeedsExternalAuth = 0x08,
        NeedsAuthReference = 0x10,
        NeedsOtherBio = 0x20,
    };
    virtual int authTypesOfSC(int cia, const CCioSecurityCondition& condition) const = 0;

    // The objects of an application, or of all with a negative number. Those of ACCESS_PRIVATE may
    // take the user's authentication.
    virtual std::vector<std::shared_ptr<ICertificate>>
    enumCertificates(int cia, AccessClass access) const = 0;
    virtual std::vector<std::shared_ptr<IPublicKey>> enumPublicKeys(int cia,
                                                                    AccessClass access) const = 0;
    virtual std::vector<std::shared_ptr<IPrivateKey>> enumPrivateKeys(int cia,
                                                                      AccessClass access) const = 0;
    virtual std::vector<std::shared_ptr<IDataObject>> enumDataObjects(int cia,
                                                                      AccessClass access) const = 0;

    // Objects that aren't on the card yet. Protection that can't be had throws "Illegal parameter
    // in function call.".
    virtual std::shared_ptr<ICertificate> createCertificate(int cia, ProtectionClass read,
                                                            ProtectionClass update) const = 0;
    virtual std::shared_ptr<IPublicKey> createPublicKey(int cia, ProtectionClass read,
                                                        ProtectionClass update,
                                                        AsymKeyType type) const = 0;
    virtual std::shared_ptr<IPrivateKey> createPrivateKey(int cia, ProtectionClass read,
                                                          ProtectionClass update,
                                                          AsymKeyType type) const = 0;
    virtual std::shared_ptr<IDataObject> createDataObject(int cia, ProtectionClass read,
                                                          ProtectionClass update) const = 0;

    // Deletes all objects that can be listed, but for PINs. An object that nobody may delete stays.
    // The first other failure is thrown at the end. Nothing happens on a read-only application.
    virtual void initCard(int cia) = 0;

    // Files. The parameters are given if the pointer isn't null.
    virtual void selectDF(const CCiaPath& path, CFileControlParameters* fcp) const = 0;
    virtual void selectEF(const CCiaPath& path, CFileControlParameters* fcp) const = 0;
    // Sees to the file's own condition before.
    virtual VC::ByteVector readFile(const CCiaPath& path) = 0;
};

} // namespace IAS
