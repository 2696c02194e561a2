#include "p11mux/base/token_function.h"
#include "p11mux/objects/memshare.h"
#include "p11mux/objects/object_search.h"
#include "p11mux/objects/objtable.h"
#include "p11mux/objects/table_entry.h"

#include <algorithm>
#include <utility>

namespace {

// The module has no such attribute to give: no failure of the card.
bool IsWithoutValue(CK_RV rv) {
    return rv == CKR_ATTRIBUTE_TYPE_INVALID || rv == CKR_ATTRIBUTE_VALUE_INVALID;
}

// Modules may leave these out of the list of an object's attributes: they take the card's time.
constexpr CK_ATTRIBUTE_TYPE kToldOnRequest[] = {CKA_VALUE, CKA_SUBJECT, CKA_MODULUS,
                                                CKA_PUBLIC_EXPONENT};

bool IsToldOnRequest(const CTableEntry& entry, CK_ATTRIBUTE_TYPE type) {
    return entry.unread.count(type) != 0 ||
           std::count(std::begin(kToldOnRequest), std::end(kToldOnRequest), type) != 0;
}

// Another process may have changed them. Only the secret of a key may be known nowhere else.
void AskAnew(const CTableEntry& entry, AttributeTemplate& attributes) {
    const bool hasSecret =
        entry.objectClass == CKO_PRIVATE_KEY || entry.objectClass == CKO_SECRET_KEY;
    for (const CK_ATTRIBUTE_TYPE type : kToldOnRequest) {
        if (!attributes.Has(type) && !(type == CKA_VALUE && hasSecret))
            attributes.Add(type, nullptr, 0);
    }
}

// What the module reports. An attribute that the object's class doesn't know, or has no room for,
// is left out: the application must see the object all the same.
void Store(CP11Object& object, const AttributeTemplate& attributes) {
    for (CK_ULONG i = 0; i < attributes.Count(); ++i)
        object.SetObjectAttributes(attributes.Data() + i, 1, CP11Object::kStore);
}

} // namespace

// ---- Reading from the module ----

CK_RV CObjectTable::ReadTokenObject(CK_OBJECT_HANDLE tokenObject, AttributeTemplate* attributes,
                                    Facts* facts, Types* unread) const {
    constexpr CK_ULONG capacity = 51;
    CK_ATTRIBUTE list[capacity] = {};
    CK_ULONG count = 0;
    const auto read = TOKEN_FUNCTION(m_module, TOK_ReadObject);
    CK_RV rv = read(m_slot, tokenObject, list, &count, capacity);
    if (rv != CKR_OK)
        return LOGGED(rv);
    const CK_ATTRIBUTE* end = list + std::min(count, capacity);

    for (const CK_ATTRIBUTE* listed = list; listed != end; ++listed) {
        if (listed->ulValueLen != 0 && listed->ulValueLen != CK_UNAVAILABLE_INFORMATION)
            attributes->AddBuffer(listed->type, listed->ulValueLen);
    }
    CK_ULONG valueCount = attributes->Count();
    if (valueCount != 0)
        rv = read(m_slot, tokenObject, attributes->Data(), &valueCount, capacity);
    if (rv != CKR_OK)
        return LOGGED(rv);
    attributes->RemoveMissing();
    rv = ReadFacts(attributes->Data(), attributes->Count(), facts);

    for (const CK_ATTRIBUTE* listed = list; listed != end; ++listed) {
        if (attributes->Has(listed->type))
            continue;
        attributes->Add(listed->type, nullptr, 0);
        if (listed->ulValueLen != 0)
            unread->insert(listed->type);
    }
    return LOGGED(rv);
}

CK_RV CObjectTable::ReadTokenAttribute(CTableEntry& entry, CK_ATTRIBUTE_TYPE type) const {
    const auto read = TOKEN_FUNCTION(m_module, TOK_ReadObject);
    CK_ATTRIBUTE size{type, nullptr, 0};
    CK_ULONG count = 1;
    CK_RV rv = read(m_slot, entry.tokenObject, &size, &count, 1);
    if (rv != CKR_OK && !IsWithoutValue(rv))
        return LOGGED(rv);
    if (rv != CKR_OK || size.ulValueLen == 0 || size.ulValueLen == CK_UNAVAILABLE_INFORMATION) {
        entry.unread.erase(type);
        return CKR_OK;
    }

    AttributeTemplate value;
    value.AddBuffer(type, size.ulValueLen);
    count = 1;
    rv = read(m_slot, entry.tokenObject, value.Data(), &count, 1);
    if (rv != CKR_OK)
        return LOGGED(rv);
    value.RemoveMissing();
    if (value.Count() == 0) // it has just grown
        return LOGGED(CKR_FUNCTION_FAILED);
    Store(*entry.object, value);
    entry.unread.erase(type);
    return CKR_OK;
}

CK_RV CObjectTable::Reread(CTableEntry& entry) const {
    AttributeTemplate attributes;
    Facts facts;
    Types unread;
    const CK_RV rv = ReadTokenObject(entry.tokenObject, &attributes, &facts, &unread);
    if (rv != CKR_OK)
        return rv;
    entry.unread = std::move(unread);
    AskAnew(entry, attributes);
    Store(*entry.object, attributes);
    ShareCurrent(entry);
    return CKR_OK;
}

CK_RV CObjectTable::AddTokenObject(CK_OBJECT_HANDLE tokenObject, ObjectSearch& search) {
    // One that was made here, with what the card has added to it, or one that the module has read
    // anew. Its entry must stay: the module won't hand it out once more.
    for (CK_ULONG i = 1; i <= kLastIndex; ++i) {
        CTableEntry* const entry = m_entries[i].get();
        if (entry != nullptr && entry->tokenObject == tokenObject) {
            ShareCurrent(*entry);
            entry->isOutdated = true;
            if (search.m_found.count(i) == 0)
                search.m_changed = i;
            return CKR_OK;
        }
    }

    AttributeTemplate attributes;
    Facts facts;
    Types unread;
    m_unread.insert(tokenObject);
    const CK_RV rv = ReadTokenObject(tokenObject, &attributes, &facts, &unread);
    if (rv == CKR_OBJECT_HANDLE_INVALID && m_isPrivateAllowed)
        m_unread.erase(tokenObject); // it is gone
    if (rv != CKR_OK)
        return rv;
    if (!facts.objectClass)
        return LOGGED(CKR_TEMPLATE_INCONSISTENT);
    CK_ULONG index = FindFreePlace(facts, tokenObject);
    // What is on the card must be found, however much of its kind there is.
    if (index == 0)
        index = FindFreePlace(Range{1, kLastIndex}, tokenObject);
    if (index == 0)
        return LOGGED(CKR_DEVICE_MEMORY);
    auto entry = std::make_unique<CTableEntry>(*facts.objectClass, facts.keyType);
    entry->tokenObject = tokenObject;
    entry->unread = std::move(unread);
    Store(*entry->object, attributes);
    ShareCurrent(*entry);
    Place(index, std::move(entry));
    m_unread.erase(tokenObject);
    return CKR_OK;
}

// ---- Changes by other processes ----

void CObjectTable::ShareEntry(CTableEntry& entry) const {
    if (m_shared == nullptr)
        return;
    entry.sharedIndex = m_shared->GetObjectIndex(entry.tokenObject);
    if (entry.sharedIndex < 0)
        entry.sharedIndex = m_shared->FindFreeObjectIndex(entry.tokenObject);
    if (entry.sharedIndex < 0)
        LOGGED(CKR_DEVICE_MEMORY);
}

void CObjectTable::ShareAnew() {
    for (const std::unique_ptr<CTableEntry>& entry : m_entries) {
        if (entry == nullptr || entry->tokenObject == 0)
            continue;
        ShareEntry(*entry);
        entry->isOutdated = true;
    }
}

void CObjectTable::PublishState(const CTableEntry& entry, unsigned char state) const {
    if (entry.sharedIndex >= 0)
        m_shared->SetObjectModifiedState(entry.sharedIndex, state);
}

// For an entry that was just read.
void CObjectTable::ShareCurrent(CTableEntry& entry) const {
    ShareEntry(entry);
    unsigned char ignored = 0;
    if (entry.sharedIndex >= 0)
        m_shared->GetObjectModifiedState(entry.sharedIndex, &ignored);
    entry.isOutdated = false;
}

CObjectTable::Freshness CObjectTable::CheckFreshness(CTableEntry& entry) const {
    if (entry.tokenObject == 0)
        return Freshness::Current;
    if (entry.sharedIndex < 0)
        return Freshness::Outdated; // nobody can tell
    if (!m_shared->HasObjectIndex(entry.sharedIndex, entry.tokenObject))
        return Freshness::Gone;
    unsigned char state = kObjectChanged;
    m_shared->GetObjectModifiedState(entry.sharedIndex, &state);
    // The shared state is told once only, and the caller may not be about to use the object.
    entry.isOutdated |= state != kObjectCurrent;
    return entry.isOutdated ? Freshness::Outdated : Freshness::Current;
}

// For an entry whose object may still be there: other users can write into the shared table. The
// module won't hand it out again, so the next search asks for it once more.
void CObjectTable::Doubt(CK_ULONG index) {
    m_unread.insert(m_entries[index]->tokenObject);
    m_entries[index].reset();
}

CK_RV CObjectTable::Refresh(CK_ULONG index) {
    CTableEntry& entry = *m_entries[index];
    const Freshness freshness = CheckFreshness(entry);
    if (freshness == Freshness::Current)
        return CKR_OK;
    const CK_RV rv = freshness == Freshness::Gone ? CKR_OBJECT_HANDLE_INVALID : Reread(entry);
    if (rv != CKR_OBJECT_HANDLE_INVALID)
        return LOGGED(rv);
    // A module that has just lost the login denies private objects too.
    if (freshness == Freshness::Gone || entry.object->IsTrue(CKA_PRIVATE))
        Doubt(index);
    else
        m_entries[index].reset();
    return LOGGED(rv);
}

CK_RV CObjectTable::SetObjectHandle(CK_OBJECT_HANDLE handle) {
    m_current = IndexOf(handle);
    if (Current() == nullptr)
        return LOGGED(CKR_OBJECT_HANDLE_INVALID);
    // The module can't read a private object now; whoever wants to use it is refused for the login.
    if (IsHidden(*Current()))
        return LOGGED(CKR_OK);
    return Refresh(m_current);
}

// ---- Searches ----

CK_RV CObjectTable::SetFindTemplate(const CK_ATTRIBUTE* attributes, CK_ULONG count,
                                    ObjectSearch* search) const {
    *search = {};
    Facts facts;
    const CK_RV rv = CheckTemplate(attributes, count, &facts);
    if (rv != CKR_OK)
        return rv;
    search->m_attributes = AttributeTemplate(attributes, count);
    search->m_class = facts.objectClass;
    if (facts.isPrivate)
        search->m_isPrivate = *facts.isPrivate && m_isPrivateAllowed;
    search->m_newest = m_newest;
    search->m_unread.assign(m_unread.begin(), m_unread.end());
    return LOGGED(CKR_OK);
}

CK_ULONG CObjectTable::NextIndex(ObjectSearch& search) const {
    if (search.m_changed != 0)
        return std::exchange(search.m_changed, 0);
    while (search.m_index < kLastIndex) {
        const CTableEntry* entry = m_entries[++search.m_index].get();
        if (entry != nullptr && entry->arrival <= search.m_newest)
            return search.m_index;
    }
    CK_ULONG next = 0;
    for (CK_ULONG i = 1; i <= kLastIndex; ++i) {
        if (m_entries[i] != nullptr && m_entries[i]->arrival > search.m_newest &&
            (next == 0 || m_entries[i]->arrival < m_entries[next]->arrival))
            next = i;
    }
    if (next != 0)
        search.m_newest = m_entries[next]->arrival;
    return next;
}

CK_RV CObjectTable::NextTokenObject(ObjectSearch& search, CK_OBJECT_HANDLE* tokenObject) const {
    if (!search.m_unread.empty()) {
        *tokenObject = search.m_unread.back();
        search.m_unread.pop_back();
        return CKR_OK;
    }
    const auto find = TOKEN_FUNCTION(m_module, TOK_FindObject);
    if (!find)
        return CKR_OK;
    CK_OBJECT_CLASS objectClass = search.m_class.value_or(0);
    CK_BBOOL isPrivate = search.m_isPrivate.value_or(false) ? CK_TRUE : CK_FALSE;
    const CK_RV rv = find(m_slot, tokenObject, search.m_class ? &objectClass : nullptr,
                          search.m_isPrivate ? &isPrivate : nullptr);
    if (rv == CKR_OK)
        return CKR_OK;
    *tokenObject = 0;
    // These leave the public objects that were found; anything else must not look like "no more".
    return LOGGED(rv == CKR_PIN_EXPIRED || rv == CKR_USER_NOT_LOGGED_IN ? CKR_OK : rv);
}

// A value that wasn't read yet looks like the empty one that is wanted.
CK_RV CObjectTable::CheckEmpty(CTableEntry& entry, const AttributeTemplate& attributes) const {
    const CK_ATTRIBUTE* const end = attributes.Data() + attributes.Count();
    for (const CK_ATTRIBUTE* wanted = attributes.Data(); wanted != end; ++wanted) {
        if (wanted->ulValueLen != 0 || !IsToldOnRequest(entry, wanted->type))
            continue;
        const CK_RV rv = ReadTokenAttribute(entry, wanted->type);
        if (rv != CKR_OK)
            return rv;
    }
    return entry.object->MatchObjectAttributes(attributes.Data(), attributes.Count(), nullptr);
}

CK_RV CObjectTable::Match(CTableEntry& entry, const AttributeTemplate& attributes) const {
    const CP11Object& object = *entry.object;
    for (;;) {
        CK_ULONG mismatch = 0;
        const CK_RV rv =
            object.MatchObjectAttributes(attributes.Data(), attributes.Count(), &mismatch);
        if (entry.tokenObject == 0)
            return rv;
        if (rv == CKR_OK)
            return CheckEmpty(entry, attributes);
        const CK_ATTRIBUTE empty{attributes.Data()[mismatch].type, nullptr, 0};
        if (!IsToldOnRequest(entry, empty.type))
            return rv;
        if (object.MatchObjectAttributes(&empty, 1, nullptr) != CKR_OK)
            return rv; // the value is known and differs
        const CK_RV read = ReadTokenAttribute(entry, empty.type);
        if (read != CKR_OK)
            return read;
        if (object.MatchObjectAttributes(&empty, 1, nullptr) == CKR_OK)
            return rv; // there is none
    }
}

CK_RV CObjectTable::Examine(const ObjectSearch& search, CK_ULONG index) {
    const CTableEntry& entry = *m_entries[index];
    if (search.m_class.value_or(entry.objectClass) != entry.objectClass || IsHidden(entry))
        return CKR_ATTRIBUTE_VALUE_INVALID;
    const CK_RV rv = Refresh(index);
    return rv == CKR_OK ? Match(*m_entries[index], search.m_attributes) : rv;
}

CK_RV CObjectTable::RetrieveObject(ObjectSearch& search, CK_OBJECT_HANDLE* handle) {
    *handle = 0;
    if (search.m_isPrivate.value_or(false) && !m_isPrivateAllowed)
        return LOGGED(CKR_OK);
    for (;;) {
        while (const CK_ULONG index = NextIndex(search)) {
            const CK_RV rv = Examine(search, index);
            if (IsDeviceFailure(rv))
                return LOGGED(rv);
            if (rv != CKR_OK)
                continue;
            TRACE("Found. m_CurrentObjectIndex = %lu", index);
            search.m_found.insert(index);
            *handle = HandleOf(index);
            return LOGGED(CKR_OK);
        }
        if (m_module == nullptr)
            return LOGGED(CKR_OK);
        CK_OBJECT_HANDLE tokenObject = 0;
        CK_RV rv = NextTokenObject(search, &tokenObject);
        if (rv != CKR_OK || tokenObject == 0)
            return LOGGED(rv);
        rv = AddTokenObject(tokenObject, search);
        if (IsDeviceFailure(rv))
            return LOGGED(rv);
    }
}
