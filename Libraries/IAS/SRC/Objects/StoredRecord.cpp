#include "IAS/SRC/Objects/StoredRecord.h"

#include <algorithm>
#include <vector>

namespace IAS {

namespace {

template <typename Kind>
using ObjectList = std::vector<std::shared_ptr<typename ObjectOf<Kind>::Type>>;

// The card object's operations on the records of a kind.
template <typename Kind>
struct Operations {
    Kind* (VlmCard::*get)(const ObjectHandle&) const;
    int (VlmCard::*fileForNew)(int, ProtectionClass, ProtectionClass) const;
    void (VlmCard::*checkNew)(int, int, const Kind&) const;
    void (VlmCard::*checkChanged)(const ObjectHandle&, const Kind&) const;
    ObjectHandle (VlmCard::*create)(int, int, const Kind&);
    void (VlmCard::*update)(const ObjectHandle&, const Kind&);
    void (VlmCard::*remove)(const ObjectHandle&);
    ObjectList<Kind>& (VlmCard::*list)(int, AccessClass);
};

template <typename Kind>
constexpr Operations<Kind> kOperations{};
template <>
constexpr Operations<CCioCertificate> kOperations<CCioCertificate>{
    &VlmCard::getCertificate,         &VlmCard::getFileNewCertificate,
    &VlmCard::checkCreateCertificate, &VlmCard::checkUpdateCertificate,
    &VlmCard::createCertificate,      &VlmCard::updateCertificate,
    &VlmCard::deleteCertificate,      &VlmCard::certificates};
template <>
constexpr Operations<CCioDataContainer> kOperations<CCioDataContainer>{
    &VlmCard::getDataContainer,         &VlmCard::getFileNewDataContainer,
    &VlmCard::checkCreateDataContainer, &VlmCard::checkUpdateDataContainer,
    &VlmCard::createDataContainer,      &VlmCard::updateDataContainer,
    &VlmCard::deleteDataContainer,      &VlmCard::dataObjects};
template <>
constexpr Operations<CCioPublicKey> kOperations<CCioPublicKey>{
    &VlmCard::getPublicKey,         &VlmCard::getFileNewPublicKey, &VlmCard::checkCreatePublicKey,
    &VlmCard::checkUpdatePublicKey, &VlmCard::createPublicKey,     &VlmCard::updatePublicKey,
    &VlmCard::deletePublicKey,      &VlmCard::publicKeys};
template <>
constexpr Operations<CCioPrivateKey> kOperations<CCioPrivateKey>{
    &VlmCard::getPrivateKey,         &VlmCard::getFileNewPrivateKey,
    &VlmCard::checkCreatePrivateKey, &VlmCard::checkUpdatePrivateKey,
    &VlmCard::createPrivateKey,      &VlmCard::updatePrivateKey,
    &VlmCard::deletePrivateKey,      &VlmCard::privateKeys};

AccessClass ListFor(int flags) {
    return (flags & CCioObject::Private) != 0 ? ACCESS_PRIVATE : ACCESS_PUBLIC;
}

} // namespace

template <typename Kind>
const Kind& StoredRecord<Kind>::Current() const {
    const Kind* const record = (m_card.*kOperations<Kind>.get)(m_handle);
    VC::Require(record != nullptr, VC::ExcObjectNotFound);
    return *record;
}

template <typename Kind>
Kind& StoredRecord<Kind>::Staged() const {
    VC::Require(m_staged != nullptr, VC::ExcAttributeReadOnly);
    return *m_staged;
}

template <typename Kind>
std::unique_ptr<Kind> StoredRecord<Kind>::TakeStaged() {
    Staged();
    return std::move(m_staged);
}

template <typename Kind>
int StoredRecord<Kind>::FileForNew(ProtectionClass read, ProtectionClass update) const {
    return (m_card.*kOperations<Kind>.fileForNew)(m_cia, read, update);
}

template <typename Kind>
void StoredRecord<Kind>::CheckNew(int file, const Kind& record) const {
    (m_card.*kOperations<Kind>.checkNew)(m_cia, file, record);
}

template <typename Kind>
void StoredRecord<Kind>::CheckChanged(const Kind& record) const {
    (m_card.*kOperations<Kind>.checkChanged)(m_handle, record);
}

template <typename Kind>
void StoredRecord<Kind>::Prepare(int file, int flags) const {
    m_card.prepareChanges(m_cia, file);
    (m_card.*kOperations<Kind>.list)(m_cia, ListFor(flags));
}

template <typename Kind>
void StoredRecord<Kind>::Create(int file, const Kind& record,
                                const std::shared_ptr<Object>& object) {
    m_handle = (m_card.*kOperations<Kind>.create)(m_cia, file, record);
    ChangeList(ListFor(record.flags()), [&](auto& objects) {
        // Read anew meanwhile, the list has another object for the record.
        const auto same = std::find_if(objects.begin(), objects.end(), [&](const auto& each) {
            return each->objHandle() == m_handle;
        });
        if (same != objects.end())
            *same = object;
        else
            objects.push_back(object);
    });
}

template <typename Kind>
void StoredRecord<Kind>::Update(const Kind& record) const {
    (m_card.*kOperations<Kind>.update)(m_handle, record);
}

template <typename Kind>
void StoredRecord<Kind>::Delete(const std::shared_ptr<Object>& object) const {
    const AccessClass access = ListFor(Current().flags());
    (m_card.*kOperations<Kind>.remove)(m_handle);
    ChangeList(access, [&](auto& objects) {
        objects.erase(std::remove(objects.begin(), objects.end(), object), objects.end());
    });
}

// After the card was changed, which a failure here doesn't undo: a list that can't be had isn't
// known yet, and will be read from the card.
template <typename Kind>
template <typename Change>
void StoredRecord<Kind>::ChangeList(AccessClass access, const Change& change) const noexcept {
    try {
        change((m_card.*kOperations<Kind>.list)(m_cia, access));
    } catch (...) {
    }
}

template class StoredRecord<CCioCertificate>;
template class StoredRecord<CCioDataContainer>;
template class StoredRecord<CCioPublicKey>;
template class StoredRecord<CCioPrivateKey>;

int FlagsFor(ProtectionClass read, ProtectionClass update) {
    const bool isModifiable =
        update == PROT_FREE || update == kUserRole || update == kUserOrAdministrator;
    return (isModifiable ? CCioObject::Modifiable : 0) |
           (read != PROT_FREE ? CCioObject::Private : 0);
}

} // namespace IAS
