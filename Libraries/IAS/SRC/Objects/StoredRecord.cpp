#include "IAS/SRC/Objects/StoredRecord.h"

#include <algorithm>

namespace IAS {

template <typename Kind>
const Kind& StoredRecord<Kind>::Current() const {
    const Kind* const record = m_card.getRecord<Kind>(m_handle);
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
    return m_card.fileForNewRecord<Kind>(m_cia, read, update);
}

template <typename Kind>
void StoredRecord<Kind>::CheckNew(int file, const Kind& record) const {
    m_card.checkNewRecord<Kind>(m_cia, file, record);
}

template <typename Kind>
void StoredRecord<Kind>::CheckChanged(const Kind& record) const {
    m_card.checkChangedRecord<Kind>(m_handle, record);
}

template <typename Kind>
void StoredRecord<Kind>::Prepare(int file, const Kind& record) const {
    m_card.prepareChanges(m_cia, file);
    m_card.objects<Kind>(m_cia, AccessOf(record));
}

template <typename Kind>
void StoredRecord<Kind>::Create(int file, const Kind& record,
                                const std::shared_ptr<Object>& object) {
    m_handle = m_card.createRecord<Kind>(m_cia, file, record);
    ChangeList(AccessOf(record), [&](auto& objects) {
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
    m_card.updateRecord<Kind>(m_handle, record);
}

template <typename Kind>
void StoredRecord<Kind>::Delete(const std::shared_ptr<Object>& object) const {
    const AccessClass access = AccessOf(Current());
    m_card.deleteRecord<Kind>(m_handle);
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
        change(m_card.objects<Kind>(m_cia, access));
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
