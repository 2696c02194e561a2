#include "IAS/SRC/Card/VlmCardPrivate.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/Failures.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"

#include <exception>

namespace IAS {

using VC::ByteVector;

namespace {

// Who makes the object for a record.
template <typename Record>
constexpr auto kMaker = nullptr;
template <>
constexpr auto kMaker<CCioCertificate> = &ICardObjects::certificate;
template <>
constexpr auto kMaker<CCioPublicKey> = &ICardObjects::publicKey;
template <>
constexpr auto kMaker<CCioPrivateKey> = &ICardObjects::privateKey;
template <>
constexpr auto kMaker<CCioDataContainer> = &ICardObjects::dataObject;

} // namespace

// The objects that stand for the records of one kind.
template <typename Record>
class VlmCard::Private::Objects {
public:
    using List = ObjectsOf<Record>;

    explicit Objects(Private& card) : m_card(card) {}

    List& Of(int cia, AccessClass access);
    // Of all applications with a negative number.
    List OfAll(int cia, AccessClass access);
    // Gives the first failure that isn't the card's last word on an object.
    std::exception_ptr Destroy(int cia, AccessClass access);

private:
    static std::vector<int> FilesFor(const Cia& cia, AccessClass access);
    void Add(Cia& cia, int file, AccessClass access, List& objects);

    Private& m_card;
};

template <typename Record>
typename VlmCard::Private::Objects<Record>::List&
VlmCard::Private::Objects<Record>::Of(int cia, AccessClass access) {
    Cia& application = m_card.SetUp(cia);
    auto& lists = m_card.lists.Of<Record>();
    const auto known = lists.find({cia, access});
    if (known != lists.end())
        return known->second;
    // The user may be asked for something, and others change the card meanwhile.
    for (const int file : FilesFor(application, access))
        application.getFile(file, false);
    List objects;
    for (const int file : FilesFor(application, access))
        Add(application, file, access, objects);
    return lists[{cia, access}] = std::move(objects);
}

// Those that everybody may read, and then those of the user.
template <typename Record>
std::vector<int> VlmCard::Private::Objects<Record>::FilesFor(const Cia& cia, AccessClass access) {
    const int last = access == ACCESS_PUBLIC ? PROT_FREE : kUserOrAdministrator;
    std::vector<int> found;
    for (const ProtectionClass readClass : {PROT_FREE, kUserRole, kUserOrAdministrator}) {
        for (std::size_t file = 0; file < cia.files().size() && readClass <= last; ++file) {
            if (cia.files()[file].IsListOf<Record>() && cia.files()[file].readClass == readClass)
                found.push_back(static_cast<int>(file));
        }
    }
    return found;
}

template <typename Record>
void VlmCard::Private::Objects<Record>::Add(Cia& cia, int file, AccessClass access, List& objects) {
    const Cia::DirectoryFile& list = cia.getFile(file, false);
    const auto& records = ListOf<Record>(list);
    for (int entry = 0; entry < records.count(); ++entry) {
        const Record* const record = records.object(entry);
        if (record == nullptr || AccessOf(*record) != access)
            continue;
        // Left out when the table has no place for it, or no object can be made of it.
        const bool isMade = Succeeds([&] {
            const ObjectHandle handle{
                cia.index(), file, m_card.session.objectTable().sharedId(cia.index(), file, entry)};
            objects.push_back((m_card.objects.*kMaker<Record>)(m_card.owner, handle));
        });
        if (!isMade)
            SCU_TRACE(WARNING, "No object for record " << entry << " of file "
                                                       << list.path.efidOrPath().ToString());
    }
}

template <typename Record>
typename VlmCard::Private::Objects<Record>::List
VlmCard::Private::Objects<Record>::OfAll(int cia, AccessClass access) {
    if (cia >= 0)
        return Of(cia, access);
    List all;
    for (int each = 0; each < m_card.owner.numCia(); ++each) {
        const List& list = Of(each, access);
        all.insert(all.end(), list.begin(), list.end());
    }
    return all;
}

template <typename Record>
std::exception_ptr VlmCard::Private::Objects<Record>::Destroy(int cia, AccessClass access) {
    std::exception_ptr failure;
    // A copy: each object takes itself out of the list.
    for (const auto& object : List(Of(cia, access))) {
        bool canBeDeleted = true;
        try {
            canBeDeleted = object->securityCondition(CCioAccessControlRule::Delete).type() !=
                           CCioSecurityCondition::None;
            object->destroy();
        } catch (...) {
            if (canBeDeleted && !failure)
                failure = std::current_exception();
        }
    }
    return failure;
}

template <typename Record>
ObjectsOf<Record>& VlmCard::objects(int cia, AccessClass access) {
    return Private::Objects<Record>(*m_private).Of(cia, access);
}

template ObjectsOf<CCioCertificate>& VlmCard::objects<CCioCertificate>(int, AccessClass);
template ObjectsOf<CCioPublicKey>& VlmCard::objects<CCioPublicKey>(int, AccessClass);
template ObjectsOf<CCioPrivateKey>& VlmCard::objects<CCioPrivateKey>(int, AccessClass);
template ObjectsOf<CCioDataContainer>& VlmCard::objects<CCioDataContainer>(int, AccessClass);

std::vector<std::shared_ptr<ICertificate>> VlmCard::enumCertificates(int cia,
                                                                     AccessClass access) const {
    return Private::Objects<CCioCertificate>(*m_private).OfAll(cia, access);
}

std::vector<std::shared_ptr<IPublicKey>> VlmCard::enumPublicKeys(int cia,
                                                                 AccessClass access) const {
    return Private::Objects<CCioPublicKey>(*m_private).OfAll(cia, access);
}

std::vector<std::shared_ptr<IPrivateKey>> VlmCard::enumPrivateKeys(int cia,
                                                                   AccessClass access) const {
    return Private::Objects<CCioPrivateKey>(*m_private).OfAll(cia, access);
}

std::vector<std::shared_ptr<IDataObject>> VlmCard::enumDataObjects(int cia,
                                                                   AccessClass access) const {
    return Private::Objects<CCioDataContainer>(*m_private).OfAll(cia, access);
}

std::shared_ptr<ICertificate> VlmCard::createCertificate(int cia, ProtectionClass read,
                                                         ProtectionClass update) const {
    return m_private->objects.newCertificate(m_private->owner, cia, read, update);
}

std::shared_ptr<IPublicKey> VlmCard::createPublicKey(int cia, ProtectionClass read,
                                                     ProtectionClass update,
                                                     AsymKeyType type) const {
    return m_private->objects.newPublicKey(m_private->owner, cia, read, update, type);
}

std::shared_ptr<IPrivateKey> VlmCard::createPrivateKey(int cia, ProtectionClass read,
                                                       ProtectionClass update,
                                                       AsymKeyType type) const {
    return m_private->objects.newPrivateKey(m_private->owner, cia, read, update, type);
}

std::shared_ptr<IDataObject> VlmCard::createDataObject(int cia, ProtectionClass read,
                                                       ProtectionClass update) const {
    return m_private->objects.newDataObject(m_private->owner, cia, read, update);
}

void VlmCard::initCard(int cia) {
    if (isReadOnly(cia))
        return;
    std::exception_ptr failure;
    const auto note = [&](const std::exception_ptr& other) {
        if (!failure)
            failure = other;
    };
    for (const AccessClass access : {ACCESS_PUBLIC, ACCESS_PRIVATE}) {
        note(Private::Objects<CCioCertificate>(*m_private).Destroy(cia, access));
        note(Private::Objects<CCioDataContainer>(*m_private).Destroy(cia, access));
        note(Private::Objects<CCioPrivateKey>(*m_private).Destroy(cia, access));
        note(Private::Objects<CCioPublicKey>(*m_private).Destroy(cia, access));
    }
    Succeeds([&] { deleteUnnamedFiles(cia); });
    if (failure)
        std::rethrow_exception(failure);
}

std::vector<std::shared_ptr<IAuth>> VlmCard::enumAuth(int cia) const {
    std::vector<std::shared_ptr<IAuth>> all;
    for (const auto& [authId, authentication] : m_private->SetUp(cia).authentications())
        all.push_back(authentication);
    return all;
}

std::shared_ptr<IAuth> VlmCard::getAuth(int cia, const ByteVector& authId) const {
    return m_private->SetUp(cia).authentication(authId);
}

ObjectHandle VlmCard::authenticationFromId(int cia, const ByteVector& authId) const {
    Cia& application = m_private->SetUp(cia);
    for (int file = 0; file < static_cast<int>(application.files().size()); ++file) {
        const Cia::DirectoryFile& known = application.files().at(static_cast<std::size_t>(file));
        if (!known.IsListOf<CCioAuthentication>() || known.readClass != PROT_FREE)
            continue;
        const auto& list = ListOf<CCioAuthentication>(application.getFile(file, false));
        for (int entry = 0; entry < list.count(); ++entry) {
            const CCioAuthentication* const record = list.object(entry);
            if (record != nullptr && record->authId() == authId)
                return {cia, file, m_private->session.objectTable().sharedId(cia, file, entry)};
        }
    }
    throw VC::CardFrameworkException(VC::ExcFail);
}

std::vector<std::shared_ptr<IAuth>> VlmCard::getRoleAuth(int cia, AuthRole role) const {
    const auto& environments = m_private->SetUp(cia).environments();
    const auto found = environments.find(role);
    if (found == environments.end())
        return {};
    return found->second.authentications;
}

bool VlmCard::hasAux0Pin(int cia) const {
    return m_private->SetUp(cia).hasAux0Pin();
}

} // namespace IAS
