/*
 * Keeps, for each application, the private key containers that one file of the card lists, and
 * answers which of them are in use, what they can do and how long their keys are. OfCard reads
 * that file when it is first needed, and the other questions draw on its list, mostly through All.
 * A container counts as used when a key record in the directory files names its reference. These
 * references are collected anew for each question, and both sides go through CardReference before
 * they are compared.
 */
#include "IAS/SRC/Card/KeyContainers.h"

#include "IAS/SRC/Card/OperationTable.h"
#include "IAS/SRC/Card/Switches.h"
#include "IAS/SRC/CardInformation/CioPublicKey.h"
#include "IAS/SRC/Commands/Failures.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <set>
#include <string>
#include <tuple>

namespace IAS {

namespace {

using VC::ByteVector;
using Rule = CCioAccessControlRule;

constexpr char kContainerFile[] = "5034";

// Of a key of a kind that this program doesn't know: the only number among what all keys have.
void AddReferenceIn(const ByteVector& record, std::set<int>& references) {
    constexpr std::size_t kOfAllKeys = 1;
    constexpr unsigned long kNumber = 0x02;
    Succeeds([&] {
        const std::vector<CBerTlv> members = CBerTlv(record).getSubTlvs();
        if (members.size() <= kOfAllKeys)
            return;
        for (const CBerTlv& number : members[kOfAllKeys].getSubTlvs(kNumber))
            references.insert(CardReference(static_cast<int>(number.asNumber())));
    });
}

// A record that can't be had as an object still counts, by way of its raw bytes: otherwise its
// container would pass for a free one. This needs the sources to be in the same order as the
// entries.
template <typename Record>
void AddReferences(const Cia::DirectoryFile& file, std::set<int>& references) {
    const auto& records = ListOf<Record>(file);
    const std::vector<ByteVector> sources = IASSCU::getConcatinatedOctets(records.source());
    for (int entry = 0; entry < records.count(); ++entry) {
        if (const Record* const record = records.object(entry))
            references.insert(CardReference(record->keyReference()));
        else if (records.isRecord(entry))
            AddReferenceIn(sources.at(static_cast<std::size_t>(entry)), references);
    }
}

// Those that the records of keys name.
std::set<int> UsedReferences(Cia& cia) {
    // Tells by the kind of list alone, before getFile, so that lists of other objects are never
    // loaded for this.
    const auto isOfKeys = [&](std::size_t file) {
        const Cia::DirectoryFile& list = cia.files()[file];
        return list.IsListOf<CCioPrivateKey>() || list.IsListOf<CCioPublicKey>();
    };
    std::set<int> references;
    for (std::size_t number = 0; number < cia.files().size(); ++number) {
        if (!isOfKeys(number))
            continue;
        const Cia::DirectoryFile& file = cia.getFile(static_cast<int>(number), false);
        if (file.IsListOf<CCioPrivateKey>())
            AddReferences<CCioPrivateKey>(file, references);
        else
            AddReferences<CCioPublicKey>(file, references);
    }
    return references;
}

// An object identifier of the card's maker says how long the numbers of a curve may be.
int EcKeySize(const CCioPrivateECKey& container) {
    const std::string prefix = "2 999 0 ";
    std::string name;
    try {
        name = VC::CObjectIdentifier(VC::CDerOctet(container.keyInfo().parameters()));
    } catch (const VC::CardFrameworkException&) { // parameters of another kind
    }
    // Stays 0 for another prefix, for one without digits after it, and when the name is empty
    // because the parameters couldn't be read. "2 999 0 384" gives 384.
    int size = 0;
    if (name.compare(0, prefix.size(), prefix) == 0)
        std::from_chars(name.data() + prefix.size(), name.data() + name.size(), size);
    return size;
}

std::pair<AsymKeyType, int> KindOf(const CCioPrivateKey& container) {
    const bool isRsa = dynamic_cast<const CCioPrivateRSAKey*>(&container) != nullptr;
    return {isRsa ? RsaKeyType : EcKeyType, SizeOf(container)};
}

std::set<CryptoOperation> OperationsOf(const Cia& cia, const CCioPrivateKey& container) {
    std::set<CryptoOperation> operations;
    for (const CCioReference& reference : container.algReference())
        operations.insert(cia.cryptoOperation(reference.getValue()));
    // Whoever can do the first is given the second as well, whatever the container's own
    // references say.
    if (operations.count(RsaPkcsSign) != 0)
        operations.insert(RsaPkcsMd5);
    return operations;
}

// Either the record itself demands consent, or the switch does so for keys that only sign.
bool NeedsUserEachTime(const CCioPrivateKey& container) {
    return container.userConsent() > 0 ||
           (container.onlySigns() && CardSwitches::enforceAlwaysAuthenticate());
}

} // namespace

// A reference above 127 may have been stored as a signed byte: -112 becomes 144 here. -1 stays as
// it is and doesn't become 255, and so do numbers below -128.
int CardReference(int reference) {
    const bool isSignedByte =
        reference < -1 && reference >= std::numeric_limits<signed char>::min();
    return isSignedByte ? static_cast<unsigned char>(reference) : reference;
}

int SizeOf(const CCioPrivateKey& container) {
    if (const auto* const rsa = dynamic_cast<const CCioPrivateRSAKey*>(&container))
        return rsa->modulusLength();
    // What isn't RSA must be an EC key here; for any other kind the cast throws std::bad_cast.
    return EcKeySize(dynamic_cast<const CCioPrivateECKey&>(container));
}

void ProtectFreeKey(CCioPrivateKey& container, const CCioSecurityCondition& user) {
    if ((container.flags() & (CCioObject::Private | CCioObject::Modifiable)) == 0)
        container.setFlags(container.flags() | CCioObject::Private);
    // Only a key that anybody may use gets the user's condition. With None for the user the rules
    // stay as they are, since that would shut the key off instead of protecting it.
    if (!IsAlways(ScOfObject(container, Rule::Execute)) ||
        user.type() == CCioSecurityCondition::None)
        return;
    // The whole first rule that covers Execute is changed, so other kinds of access that it also
    // covers then need the user, too.
    std::vector<Rule> rules = container.accessControlRules();
    std::find_if(rules.begin(), rules.end(), [](const Rule& rule) {
        return (rule.accessMode() & Rule::Execute) != 0;
    })->setSecurityCondition(user);
    container.setAccessControlRules(rules);
}

KeyContainers::List& KeyContainers::OfCard(Cia& cia) {
    List& list = m_lists[cia.index()];
    if (list.isComplete)
        return list;
    // Failures of the reader go to the caller. A lasting refusal by the card counts as its answer,
    // and the file isn't asked for again; after other failures the next call reads anew. In both
    // cases the caller gets the list as it stands, which may be empty.
    try {
        Read(cia, list);
        list.isComplete = true;
    } catch (const SCU::SCardCommException&) {
        throw;
    } catch (const SCU::IsoException& refusal) {
        list.isComplete = IsLasting(refusal);
    } catch (const VC::CardFrameworkException&) {
    }
    return list;
}

void KeyContainers::Read(Cia& cia, List& list) {
    const CCiaPath path = cia.appPath() + CCiaPath::ofFile(kContainerFile);
    CCiaFile file(m_session.card(), path, &m_session.fileCache());
    list.file = file.fileControlParameters();
    // Must be settled before the contents are read: only what everybody may read is to get into
    // the cache that the session shares.
    file.enableCaching(IsAlways(cia.fcpToSC(list.file, kReadFile)));
    list.records.load(file.readTLV());
    if (!m_session.isContactless() || !CardSwitches::pinProtectFreeKeysCtl())
        return;
    // This changes the records in memory, not those on the card. Describe and all who get
    // containers from here see the stricter protection.
    const CCioSecurityCondition user = cia.scFromProt(kUserRole);
    for (int entry = 0; entry < list.records.count(); ++entry) {
        if (CCioPrivateKey* const container = list.records.object(entry))
            ProtectFreeKey(*container, user);
    }
}

// The pointers lead into the kept list and aren't the caller's to delete. Entries without an
// object are left out.
std::vector<CCioPrivateKey*> KeyContainers::All(Cia& cia) {
    auto& records = OfCard(cia).records;
    std::vector<CCioPrivateKey*> all;
    for (int entry = 0; entry < records.count(); ++entry) {
        if (CCioPrivateKey* const container = records.object(entry))
            all.push_back(container);
    }
    return all;
}

std::vector<CCioPrivateKey*> KeyContainers::Find(Cia& cia, bool free, bool used) {
    if (!free && !used)
        return {};
    // Both together need no look at the key records, which spares reading the directory files.
    if (free && used)
        return All(cia);
    // First, as the user may be asked for something.
    const std::set<int> references = UsedReferences(cia);
    std::vector<CCioPrivateKey*> found = All(cia);
    // With references 1 and 2 in the records and containers 1, 2 and 3, `used` keeps 1 and 2, and
    // `free` keeps 3.
    const auto isOther = [&](const CCioPrivateKey* container) {
        return (references.count(CardReference(container->keyReference())) != 0) != used;
    };
    found.erase(std::remove_if(found.begin(), found.end(), isOther), found.end());
    return found;
}

// Takes the reference in either form, so -112 finds the container 144. The first match counts;
// null when there is none.
CCioPrivateKey* KeyContainers::Find(Cia& cia, int keyReference) {
    const std::vector<CCioPrivateKey*> all = All(cia);
    const auto found = std::find_if(all.begin(), all.end(), [&](const CCioPrivateKey* container) {
        return CardReference(container->keyReference()) == CardReference(keyReference);
    });
    return found != all.end() ? *found : nullptr;
}

// Any condition but None counts as writable, even if it doesn't hold at the moment.
bool KeyContainers::IsReadOnly(Cia& cia) {
    return cia.fcpToSC(OfCard(cia).file, kUpdateFile).type() == CCioSecurityCondition::None;
}

// Looks only at the key records: a reference that no container has can be in use as well.
bool KeyContainers::IsUsed(Cia& cia, int keyReference) {
    return UsedReferences(cia).count(CardReference(keyReference)) != 0;
}

std::vector<KeyPairInfo> KeyContainers::Describe(Cia& cia) {
    const std::set<int> references = UsedReferences(cia);
    std::vector<KeyPairInfo> infos;
    for (const CCioPrivateKey* const container : All(cia)) {
        KeyPairInfo info;
        std::tie(info.keyType, info.keySize) = KindOf(*container);
        // In the form that the set holds, or the search for inUse below would miss references
        // stored as negative numbers.
        info.keyReference = CardReference(container->keyReference());
        info.operations = OperationsOf(cia, *container);
        info.useProtection = cia.protFromSC(ScOfObject(*container, Rule::Execute));
        info.inUse = references.count(info.keyReference) != 0;
        const ProtectionClass update = cia.protFromSC(ScOfObject(*container, Rule::Update));
        // An update condition that fits none of the known classes counts like a forbidden one.
        info.notModifiable = update == PROT_FORBIDDEN || update == PROT_OTHER;
        info.alwaysAuthenticate = NeedsUserEachTime(*container);
        info.isPrivate = (container->flags() & CCioObject::Private) != 0;
        infos.push_back(info);
    }
    return infos;
}

std::pair<int, int> KeyContainers::KeyLengths(Cia& cia, AsymKeyType type) {
    // These starting values make `most` less than `least` when no container is of that type, which
    // gives 0, 0 at the end.
    int least = std::numeric_limits<int>::max();
    int most = 0;
    for (const CCioPrivateKey* const container : All(cia)) {
        const auto [itsType, size] = KindOf(*container);
        if (itsType != type)
            continue;
        least = std::min(least, size);
        most = std::max(most, size);
    }
    // Lowers only the lower end: containers of 2048 and 3072 bits give 1024, 3072. Without any
    // container `most` is still 0, so the switch alone makes no length available.
    if (CardSwitches::allowLowerSizeKeyGen())
        least = std::min(least, type == RsaKeyType ? 1024 : 256);
    return most < least ? std::pair(0, 0) : std::pair(least, most);
}

std::pair<int, int> KeyContainers::KeyLengths(Cia& cia, CryptoOperation operation) {
    const std::optional<AsymKeyType> type = RowOf(operation).keyType;
    if (!type)
        return {-1, -1};
    if (operation != RsaGenerate)
        return KeyLengths(cia, *type);
    constexpr int kLongest = 4096;
    const auto [least, most] = KeyLengths(cia, RsaKeyType);
    // Catches both the 0 for no containers and a card whose shortest key is beyond the limit.
    // Otherwise only the upper end is cut: 2048 to 8192 becomes 2048 to 4096.
    if (least < 1 || least > kLongest)
        return {0, 0};
    return {least, std::min(most, kLongest)};
}

} // namespace IAS
