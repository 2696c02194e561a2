#include "p11mux/objects/objtable.h"

#include "p11mux/base/mechanism_rules.h"
#include "p11mux/base/token_function.h"
#include "p11mux/objects/memshare.h"
#include "p11mux/objects/table_entry.h"

#include <cstring>
#include <utility>

namespace {

// False for a value of another length.
template <typename T>
bool ReadNumber(const CK_ATTRIBUTE& attribute, std::optional<T>* number) {
    if (attribute.ulValueLen != sizeof(T))
        return false;
    std::memcpy(&number->emplace(), attribute.pValue, sizeof(T));
    return true;
}

// An empty value counts as false: applications may be allowed to give one.
bool ReadBoolean(const CK_ATTRIBUTE& attribute, std::optional<bool>* boolean) {
    if (attribute.ulValueLen > sizeof(CK_BBOOL))
        return false;
    *boolean = attribute.ulValueLen != 0 && *static_cast<const CK_BBOOL*>(attribute.pValue) != 0;
    return true;
}

bool IsKeyTypeOf(CK_KEY_TYPE keyType, const std::optional<CK_OBJECT_CLASS>& objectClass) {
    switch (keyType) {
    case CKK_RSA:
    case CKK_DSA:
    case CKK_DH:
    case CKK_EC:
    case CKK_KEA:
        return !objectClass || objectClass == CKO_PUBLIC_KEY || objectClass == CKO_PRIVATE_KEY;
    default:
        if (keyType >= CKK_GENERIC_SECRET && keyType <= CKK_AES)
            return !objectClass || objectClass == CKO_SECRET_KEY;
        return (keyType & CKK_VENDOR_DEFINED) != 0;
    }
}

std::optional<CK_KEY_TYPE> KeyTypeMadeBy(const CK_MECHANISM* mechanism, bool isPair) {
    const KeyGeneration* generation =
        mechanism != nullptr ? FindKeyGeneration(mechanism->mechanism) : nullptr;
    if (generation == nullptr || generation->isPair != isPair)
        return std::nullopt;
    return generation->keyType;
}

constexpr CK_OBJECT_HANDLE kNumberBits = 0xFFFF;

CK_ULONG NextNumber() {
    static CK_ULONG next = 0;
    return next++ & kNumberBits;
}

// A handle has the table's number, 10 bits for the place, and 5 that tell apart those who had it.
constexpr CK_ULONG kOwners = 32;

CK_ULONG PlaceIn(CK_OBJECT_HANDLE handle) {
    return ((handle - 0x10000) >> 16) & 0x3FF;
}

CK_ULONG OwnerIn(CK_OBJECT_HANDLE handle) {
    return (handle >> 26) % kOwners;
}

// Takes changes of an object back unless they are kept.
class Change {
public:
    explicit Change(CP11Object& object) : m_object(object), m_before(object.GetValues()) {}
    ~Change() {
        if (!m_isKept)
            m_object.SetValues(std::move(m_before));
    }
    Change(const Change&) = delete;
    Change& operator=(const Change&) = delete;
    void Keep() { m_isKept = true; }

private:
    CP11Object& m_object;
    CP11Object::Values m_before;
    bool m_isKept = false;
};

} // namespace

CObjectTable::CObjectTable(CK_SLOT_ID slot, void* module, CSharedMemory* shared)
    : m_slot(slot), m_number(NextNumber()), m_module(module), m_shared(shared) {}

CObjectTable::~CObjectTable() = default;

// ---- Templates ----

CK_RV CObjectTable::ReadFacts(const CK_ATTRIBUTE* attributes, CK_ULONG count, Facts* facts) {
    for (CK_ULONG i = 0; i < count; ++i) {
        const CK_ATTRIBUTE& attribute = attributes[i];
        bool isValid = attribute.pValue != nullptr || attribute.ulValueLen == 0;
        if (isValid && attribute.type == CKA_CLASS)
            isValid = ReadNumber(attribute, &facts->objectClass);
        else if (isValid && attribute.type == CKA_KEY_TYPE)
            isValid = ReadNumber(attribute, &facts->keyType);
        else if (isValid && attribute.type == CKA_PRIVATE)
            isValid = ReadBoolean(attribute, &facts->isPrivate);
        else if (isValid && attribute.type == CKA_TOKEN)
            isValid = ReadBoolean(attribute, &facts->isToken);
        if (!isValid)
            return LOGGED(CKR_ATTRIBUTE_VALUE_INVALID);
    }
    if (facts->objectClass && *facts->objectClass >= CKO_VENDOR_DEFINED)
        facts->objectClass = CKO_VENDOR_DEFINED;
    else if (facts->objectClass && *facts->objectClass > CKO_SECRET_KEY)
        return LOGGED(CKR_TEMPLATE_INCONSISTENT);
    return CKR_OK;
}

CK_RV CObjectTable::CheckTemplate(const CK_ATTRIBUTE* attributes, CK_ULONG count, Facts* facts) {
    const CK_RV rv = ReadFacts(attributes, count, facts);
    if (rv != CKR_OK || !facts->keyType)
        return rv;
    // Only a class that stands before the key type is held against it.
    const CK_ATTRIBUTE* first = attributes;
    while (first->type != CKA_CLASS && first->type != CKA_KEY_TYPE)
        ++first;
    const bool isSuitable =
        IsKeyTypeOf(*facts->keyType, first->type == CKA_CLASS ? facts->objectClass : std::nullopt);
    return isSuitable ? CKR_OK : LOGGED(CKR_KEY_TYPE_INCONSISTENT);
}

CObjectTable::Range CObjectTable::RangeFor(const Facts& facts) {
    switch (facts.objectClass.value_or(CKO_DATA)) {
    case CKO_CERTIFICATE:
        return {257, 271};
    case CKO_PUBLIC_KEY:
        return {272, 286};
    case CKO_PRIVATE_KEY:
        return {287, 301};
    case CKO_SECRET_KEY:
        return {302, 316};
    case CKO_DATA:
        if (!facts.isPrivate)
            return {1, kLastIndex};
        break;
    default:
        break;
    }
    return facts.isPrivate.value_or(false) ? kPrivateObjects : kPublicObjects;
}

bool CObjectTable::IsPrivateData(CK_OBJECT_HANDLE handle) {
    const CK_ULONG index = PlaceIn(handle);
    return index >= kPrivateObjects.first && index <= kPrivateObjects.last;
}

CK_RV CObjectTable::CheckObjectTemplate(const CK_ATTRIBUTE* attributes, CK_ULONG count,
                                        CK_SESSION_HANDLE owner) {
    m_template = {};
    m_facts = {};
    m_owner = owner;
    const CK_RV rv = CheckTemplate(attributes, count, &m_facts);
    if (rv != CKR_OK)
        return rv;
    m_template = AttributeTemplate(attributes, count);
    return LOGGED(CKR_OK);
}

CK_RV CObjectTable::CompleteObjectTemplate(CK_OBJECT_CLASS objectClass,
                                           const CK_MECHANISM* mechanism) {
    if (m_facts.objectClass.value_or(objectClass) != objectClass)
        return LOGGED(CKR_TEMPLATE_INCONSISTENT);
    if (!m_facts.keyType) {
        const bool isPair = objectClass != CKO_SECRET_KEY;
        m_facts.keyType = KeyTypeMadeBy(mechanism, isPair);
        if (!m_facts.keyType && isPair)
            return LOGGED(CKR_MECHANISM_INVALID);
        if (m_facts.keyType)
            m_template.Add(CKA_KEY_TYPE, &*m_facts.keyType, sizeof(CK_KEY_TYPE));
    }
    if (!m_facts.objectClass)
        m_template.Add(CKA_CLASS, &objectClass, sizeof objectClass);
    m_facts.objectClass = objectClass;
    return LOGGED(CKR_OK);
}

// ---- New objects ----

CK_ULONG CObjectTable::FindFreePlace(const Facts& facts, CK_OBJECT_HANDLE tokenObject) {
    return FindFreePlace(RangeFor(facts), tokenObject);
}

// The object's former place, or the one that has been free for longest: who still has a handle of a
// deleted object must not get the next one with it.
CK_ULONG CObjectTable::FindFreePlace(Range range, CK_OBJECT_HANDLE tokenObject) {
    CK_ULONG found = 0;
    for (CK_ULONG i = range.first; i <= range.last; ++i) {
        if (m_entries[i] != nullptr)
            continue;
        if (tokenObject != 0 && m_former[i].tokenObject == tokenObject)
            return i;
        if (found == 0 || m_former[i].arrival < m_former[found].arrival)
            found = i;
    }
    if (found != 0)
        return found;
    for (CK_ULONG i = range.first; i <= range.last; ++i) {
        if (CheckFreshness(*m_entries[i]) == Freshness::Gone) {
            Doubt(i);
            return i;
        }
    }
    // Objects may have gone without a word to this process, as when their card was initialised.
    for (CK_ULONG i = range.first; i <= range.last; ++i) {
        if (!IsHidden(*m_entries[i]))
            Refresh(i);
        if (m_entries[i] == nullptr)
            return i;
    }
    return 0;
}

bool CObjectTable::HasRoomFor(CK_OBJECT_CLASS objectClass) {
    Facts facts;
    facts.objectClass = objectClass;
    return FindFreePlace(facts) != 0;
}

CTableEntry& CObjectTable::Place(CK_ULONG index, std::unique_ptr<CTableEntry> entry) {
    entry->arrival = ++m_newest;
    Former& former = m_former[index];
    const bool isBack = entry->tokenObject != 0 && entry->tokenObject == former.tokenObject;
    const CK_ULONG owner = isBack || former.arrival == 0 ? former.owner : former.owner + 1;
    former = {entry->arrival, entry->tokenObject, owner % kOwners};
    m_entries[index] = std::move(entry);
    return *m_entries[index];
}

CK_RV CObjectTable::CreateTokenObject(AttributeTemplate& attributes,
                                      CK_OBJECT_HANDLE* tokenObject) {
    CK_OBJECT_HANDLE created = 0;
    const CK_RV rv = TOKEN_FUNCTION(m_module, TOK_WriteObject)(m_slot, &created, attributes.Data(),
                                                               attributes.Count());
    if (rv == CKR_OK) {
        *tokenObject = created;
        return CKR_OK;
    }
    if (created != 0)
        TOKEN_FUNCTION(m_module, TOK_DestroyObject)(m_slot, created);
    return rv == CKR_FUNCTION_NOT_SUPPORTED ? CKR_TEMPLATE_INCONSISTENT : rv;
}

CK_RV CObjectTable::InsertObject(CK_OBJECT_HANDLE* handle, CK_BYTE mode, bool isReadWrite) {
    if (handle == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    if (m_template.Count() == 0)
        return LOGGED(CKR_TEMPLATE_INCOMPLETE);
    const bool isToken = m_facts.isToken.value_or(false);
    if (isToken && !isReadWrite)
        return LOGGED(CKR_SESSION_READ_ONLY);
    if (!m_facts.objectClass)
        return LOGGED(CKR_TEMPLATE_INCONSISTENT);
    const CK_ULONG index = FindFreePlace(m_facts);
    if (index == 0)
        return LOGGED(CKR_DEVICE_MEMORY);

    AttributeTemplate given = std::exchange(m_template, {}); // there may be a key in it
    auto entry = std::make_unique<CTableEntry>(*m_facts.objectClass, m_facts.keyType);
    entry->owner = m_owner;
    CK_RV rv = entry->object->SetObjectAttributes(given.Data(), given.Count(), mode);
    if (rv == CKR_OK && IsHidden(*entry))
        rv = CKR_USER_NOT_LOGGED_IN;
    if (rv == CKR_OK && isToken)
        rv = CreateTokenObject(given, &entry->tokenObject);
    if (rv != CKR_OK)
        return LOGGED(rv);

    CTableEntry& placed = Place(index, std::move(entry));
    if (isToken) {
        placed.object->ForgetSecrets();
        ShareEntry(placed);
        PublishState(placed, kObjectChanged);
        placed.isOutdated = true; // the card adds attributes of its own
    }
    *handle = HandleOf(index);
    return LOGGED(CKR_OK);
}

CK_RV CObjectTable::CleanObject(CK_OBJECT_HANDLE* handle) {
    if (*handle == 0)
        return CKR_OK;
    const CK_ULONG index = IndexOf(*handle);
    const std::unique_ptr<CTableEntry> entry = std::move(m_entries[index]);
    if (entry == nullptr || entry->tokenObject == 0) {
        *handle = 0;
        return LOGGED(CKR_OK);
    }
    const CK_RV rv = TOKEN_FUNCTION(m_module, TOK_DestroyObject)(m_slot, entry->tokenObject);
    if (rv == CKR_OK)
        PublishState(*entry, kObjectStale);
    return LOGGED(rv);
}

// ---- The current object ----

CK_ULONG CObjectTable::IndexOf(CK_OBJECT_HANDLE handle) const {
    const CK_ULONG index = PlaceIn(handle);
    const bool isOfThisTable = index <= kLastIndex && (handle & kNumberBits) == m_number;
    return isOfThisTable && OwnerIn(handle) == m_former[index].owner ? index : 0;
}

CK_OBJECT_HANDLE CObjectTable::HandleOf(CK_ULONG index) const {
    return m_former[index].owner << 26 | (index + 1) << 16 | m_number |
           (m_entries[index]->tokenObject == 0 ? kSessionObject : 0);
}

CK_RV CObjectTable::SetCurrentObject(CK_OBJECT_HANDLE handle) {
    m_current = IndexOf(handle);
    return LOGGED(Current() == nullptr ? CKR_OBJECT_HANDLE_INVALID : CKR_OK);
}

CK_RV CObjectTable::GetCurrentObjectHandle(CK_OBJECT_HANDLE* tokenObject) const {
    if (Current() == nullptr)
        return LOGGED(CKR_FUNCTION_FAILED);
    *tokenObject = Current()->tokenObject;
    return LOGGED(CKR_OK);
}

std::uint64_t CObjectTable::GetCurrentObjectNumber() const {
    return Current() != nullptr ? Current()->arrival : 0;
}

bool CObjectTable::IsHidden(const CTableEntry& entry) const {
    const bool isPrivate = entry.object->IsTrue(CKA_PRIVATE);
    TRACE("bIsPrivate = %d", isPrivate);
    return isPrivate && !m_isPrivateAllowed;
}

CK_RV CObjectTable::CheckCurrentAccess() const {
    if (Current() == nullptr)
        return LOGGED(CKR_OBJECT_HANDLE_INVALID);
    return LOGGED(IsHidden(*Current()) ? CKR_USER_NOT_LOGGED_IN : CKR_OK);
}

CK_RV CObjectTable::GetObjectAttributes(CK_ATTRIBUTE* attributes, CK_ULONG count, CK_ULONG flags) {
    if (Current() == nullptr)
        return LOGGED(CKR_OBJECT_HANDLE_INVALID);
    CTableEntry& entry = *Current();
    CK_RV first = CKR_OK;
    for (CK_ULONG i = 0; i < count; ++i) {
        CK_ATTRIBUTE& attribute = attributes[i];
        const CK_ULONG capacity = attribute.ulValueLen;
        CK_RV rv = entry.object->GetObjectAttributes(&attribute, 1, flags);
        if (rv == CKR_OK && attribute.ulValueLen == 0 && entry.tokenObject != 0) {
            rv = ReadTokenAttribute(entry, attribute.type);
            attribute.ulValueLen = rv == CKR_OK ? capacity : CK_UNAVAILABLE_INFORMATION;
            if (IsDeviceFailure(rv))
                return LOGGED(rv);
            if (rv == CKR_OK)
                rv = entry.object->GetObjectAttributes(&attribute, 1, flags);
        }
        if (first == CKR_OK)
            first = rv;
    }
    return LOGGED(first);
}

CK_RV CObjectTable::SetObjectAttributes(const CK_ATTRIBUTE* attributes, CK_ULONG count) {
    if (Current() == nullptr)
        return LOGGED(CKR_OBJECT_HANDLE_INVALID);
    return LOGGED(Current()->object->SetObjectAttributes(attributes, count, CP11Object::kStore));
}

CK_RV CObjectTable::UpdateObjectAttributes(CK_ATTRIBUTE* attributes, CK_ULONG count,
                                           bool isReadWrite) {
    if (Current() == nullptr)
        return LOGGED(CKR_OBJECT_HANDLE_INVALID);
    CTableEntry& entry = *Current();
    if (entry.tokenObject != 0 && !isReadWrite)
        return LOGGED(CKR_SESSION_READ_ONLY);
    if (IsHidden(entry))
        return LOGGED(CKR_USER_NOT_LOGGED_IN);

    Change change(*entry.object);
    CK_RV rv = entry.object->UpdateObjectAttributes(attributes, count);
    if (rv == CKR_OK && entry.tokenObject != 0) {
        CK_OBJECT_HANDLE tokenObject = entry.tokenObject;
        rv = TOKEN_FUNCTION(m_module, TOK_WriteObject)(m_slot, &tokenObject, attributes, count);
    }
    if (rv != CKR_OK)
        return LOGGED(rv);
    change.Keep();
    PublishState(entry, kObjectChanged);
    return LOGGED(CKR_OK);
}

CK_RV CObjectTable::RemoveObject(bool isReadWrite) {
    if (Current() == nullptr)
        return LOGGED(CKR_ACTION_PROHIBITED);
    const CTableEntry& entry = *Current();
    if (entry.tokenObject != 0 && !isReadWrite)
        return LOGGED(CKR_SESSION_READ_ONLY);
    const bool isDestroyable = entry.object->IsTrue(CKA_DESTROYABLE);
    TRACE("bIsDetroyable = %d", isDestroyable);
    if (!isDestroyable)
        return LOGGED(CKR_ACTION_PROHIBITED);
    if (IsHidden(entry))
        return LOGGED(CKR_USER_NOT_LOGGED_IN);
    if (entry.tokenObject != 0) {
        const CK_RV rv = TOKEN_FUNCTION(m_module, TOK_DestroyObject)(m_slot, entry.tokenObject);
        if (rv != CKR_OK)
            return LOGGED(rv);
        PublishState(entry, kObjectStale);
    }
    m_former[m_current].tokenObject = 0; // a module may give the number to the next one
    m_entries[m_current].reset();
    return LOGGED(CKR_OK);
}

// ---- The end of objects ----

void CObjectTable::CleanTable(CK_SESSION_HANDLE owner) {
    for (std::unique_ptr<CTableEntry>& entry : m_entries) {
        if (entry != nullptr && entry->owner == owner)
            entry.reset();
    }
}

void CObjectTable::CleanTable() {
    m_number = NextNumber();
    for (std::unique_ptr<CTableEntry>& entry : m_entries)
        entry.reset();
    for (Former& former : m_former)
        former.tokenObject = 0; // the next card may have the same numbers
    m_unread.clear();
    m_template = {};
    m_facts = {};
}
