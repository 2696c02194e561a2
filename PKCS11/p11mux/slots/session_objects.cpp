/*
 * Runs a session's operations on objects, searches and the making of keys. Objects live in two
 * tables of the slot, one for the token's and one for those of sessions; a template's CKA_TOKEN
 * picks the table for a new object, and a handle picks it for an existing one. The tables work in
 * steps: a template is checked or an object selected first, and the next call on the same table
 * acts on that without naming it again. New keys get their object first and are then generated or
 * derived into it by CCryptoManager, with NewKey removing the object if a step fails.
 */
#include "p11mux/base/internal_error.h"
#include "p11mux/base/settings.h"
#include "p11mux/base/step_log.h"
#include "p11mux/objects/objects.h"
#include "p11mux/slots/session.h"

#include <utility>

namespace {

// Demands one exact length for the attribute types from first to last, both included.
struct LengthRule {
    CK_ATTRIBUTE_TYPE first;
    CK_ATTRIBUTE_TYPE last;
    CK_ULONG length;
};

// A range takes in the types numbered between its ends: CKA_SENSITIVE to CKA_DERIVE also covers
// CKA_ENCRYPT, CKA_SIGN and the other uses of a key.
constexpr LengthRule kLengthRules[] = {
    {CKA_CLASS, CKA_CLASS, sizeof(CK_OBJECT_CLASS)},
    {CKA_CERTIFICATE_TYPE, CKA_CERTIFICATE_TYPE, sizeof(CK_CERTIFICATE_TYPE)},
    {CKA_KEY_TYPE, CKA_KEY_TYPE, sizeof(CK_KEY_TYPE)},
    {CKA_MODULUS_BITS, CKA_MODULUS_BITS, sizeof(CK_ULONG)},
    {CKA_TOKEN, CKA_PRIVATE, sizeof(CK_BBOOL)},
    {CKA_TRUSTED, CKA_TRUSTED, sizeof(CK_BBOOL)},
    {CKA_SENSITIVE, CKA_DERIVE, sizeof(CK_BBOOL)},
    {CKA_EXTRACTABLE, CKA_ALWAYS_SENSITIVE, sizeof(CK_BBOOL)},
    {CKA_MODIFIABLE, CKA_DESTROYABLE, sizeof(CK_BBOOL)},
    {CKA_ALWAYS_AUTHENTICATE, CKA_ALWAYS_AUTHENTICATE, sizeof(CK_BBOOL)},
    {CKA_WRAP_WITH_TRUSTED, CKA_WRAP_WITH_TRUSTED, sizeof(CK_BBOOL)},
    {CKA_HAS_RESET, CKA_HAS_RESET, sizeof(CK_BBOOL)},
};

bool HasSuitableLength(const CK_ATTRIBUTE& attribute) {
    for (const LengthRule& rule : kLengthRules) {
        if (attribute.type >= rule.first && attribute.type <= rule.last)
            return attribute.ulValueLen == rule.length;
    }
    // Types without a rule, such as labels and IDs, may have any length.
    return true;
}

CK_RV CheckLengths(const CK_ATTRIBUTE* attributes, CK_ULONG count) {
    // With the check off, an empty CKA_TOKEN gets through, and ReadFlag then takes it as false.
    // With it on, the length 0 isn't sizeof(CK_BBOOL), and the template is refused.
    if (g_settings.isEmptyTemplateCheckDisabled)
        return CKR_OK;
    for (CK_ULONG i = 0; i < count; ++i) {
        if (!HasSuitableLength(attributes[i]))
            return LOGGED(CKR_ATTRIBUTE_VALUE_INVALID);
    }
    return CKR_OK;
}

// The table's own reading of a boolean: the last one counts, and an empty one is false.
std::optional<bool> ReadFlag(const CK_ATTRIBUTE* attributes, CK_ULONG count,
                             CK_ATTRIBUTE_TYPE type) {
    // Stays empty when the template doesn't have the attribute, so that callers choose the
    // default: a missing CKA_TOKEN means a session object when creating, but both tables when
    // searching.
    std::optional<bool> flag;
    // Null is tolerated because the key operations read flags before TakeTemplate has checked the
    // pointer against the count.
    for (CK_ULONG i = 0; i < count && attributes != nullptr; ++i) {
        const CK_ATTRIBUTE& attribute = attributes[i];
        if (attribute.type == type)
            flag = attribute.ulValueLen != 0 && attribute.pValue != nullptr &&
                   *static_cast<const CK_BBOOL*>(attribute.pValue) != CK_FALSE;
    }
    return flag;
}

} // namespace

// The object of a key in the making. It is removed again unless it is kept.
class CSession::NewKey {
public:
    explicit NewKey(CK_BYTE mode = CP11Object::kGenerate) : m_mode(mode) {}
    ~NewKey() {
        // After Keep the handle is 0, so the finished object is no longer named here. A destructor
        // can't return the error, hence the global.
        const CK_RV rv = m_table != nullptr ? m_table->CleanObject(&m_handle) : CKR_OK;
        if (rv != CKR_OK)
            g_ulInternalError = rv;
    }
    NewKey(const NewKey&) = delete;
    NewKey& operator=(const NewKey&) = delete;

    CK_RV Insert(CObjectTable& table, bool isReadWrite) {
        // Set before the insertion, so the destructor calls CleanObject for a failed one too, with
        // the handle that it left.
        m_table = &table;
        return table.InsertObject(&m_handle, m_mode, isReadWrite);
    }
    CK_OBJECT_HANDLE Handle() const { return m_handle; }
    CK_OBJECT_HANDLE Keep() { return std::exchange(m_handle, 0); }

private:
    const CK_BYTE m_mode;
    CObjectTable* m_table = nullptr;
    CK_OBJECT_HANDLE m_handle = 0;
};

// ---- Objects ----

CK_RV CSession::TakeTemplate(const CK_ATTRIBUTE* attributes, CK_ULONG count, CObjectTable** table) {
    if (attributes == nullptr && count != 0)
        return LOGGED(CKR_TEMPLATE_INCONSISTENT);
    // The lengths are checked before a flag is read, since the flag decides the table.
    const CK_RV rv = CheckLengths(attributes, count);
    if (rv != CKR_OK)
        return rv;
    const bool isToken = ReadFlag(attributes, count, CKA_TOKEN).value_or(false);
    *table = isToken ? m_slot.tokenObjects.get() : m_slot.sessionObjects.get();
    // Session objects are marked with the session's handle, by which the destructor of CSession
    // clears them; token objects get 0 and outlive it. The table keeps the checked template for
    // the InsertObject that follows, so nothing else may use the table in between.
    return (*table)->CheckObjectTemplate(attributes, count, isToken ? 0 : m_handle);
}

CK_RV CSession::CreateObject(CK_ATTRIBUTE* attributes, CK_ULONG count, CK_OBJECT_HANDLE* object) {
    CObjectTable* table = nullptr;
    const CK_RV rv = TakeTemplate(attributes, count, &table);
    return rv != CKR_OK ? rv : table->InsertObject(object, CP11Object::kCreate, IsReadWrite());
}

CK_RV CSession::CopyObject(CK_OBJECT_HANDLE object, CK_ATTRIBUTE*, CK_ULONG, CK_OBJECT_HANDLE*) {
    CObjectTable* table = nullptr;
    // Nothing is ever copied. The object is still looked up, so that a wrong handle gets its own
    // error before the refusal.
    const CK_RV rv = m_slot.SelectObject(object, &table);
    if (rv != CKR_OK)
        return rv;
    return LOGGED(IsReadWrite() ? CKR_ACTION_PROHIBITED : CKR_SESSION_READ_ONLY);
}

CK_RV CSession::DestroyObject(CK_OBJECT_HANDLE object) {
    CObjectTable* table = nullptr;
    // Selecting makes the object the current one of its table; RemoveObject takes no handle and
    // works on that.
    const CK_RV rv = m_slot.SelectObject(object, &table);
    return rv != CKR_OK ? rv : table->RemoveObject(IsReadWrite());
}

CK_RV CSession::GetObjectSize(CK_OBJECT_HANDLE object, CK_ULONG*) {
    CObjectTable* table = nullptr;
    const CK_RV rv = m_slot.SelectObject(object, &table);
    return rv != CKR_OK ? rv : LOGGED(CKR_FUNCTION_NOT_SUPPORTED);
}

CK_RV CSession::GetAttributeValue(CK_OBJECT_HANDLE object, CK_ATTRIBUTE* attributes,
                                  CK_ULONG count) {
    if (attributes == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    CObjectTable* table = nullptr;
    const CK_RV rv = m_slot.SelectObject(object, &table);
    return rv != CKR_OK ? rv : table->GetObjectAttributes(attributes, count, 0);
}

CK_RV CSession::SetAttributeValue(CK_OBJECT_HANDLE object, CK_ATTRIBUTE* attributes,
                                  CK_ULONG count) {
    if (attributes == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    CObjectTable* table = nullptr;
    // As in DestroyObject, the table updates the object selected here.
    const CK_RV rv = m_slot.SelectObject(object, &table);
    return rv != CKR_OK ? rv : table->UpdateObjectAttributes(attributes, count, IsReadWrite());
}

// ---- Searches ----

CK_RV CSession::FindObjectsInit(CK_ATTRIBUTE* attributes, CK_ULONG count) {
    if (attributes == nullptr && count != 0)
        return LOGGED(CKR_TEMPLATE_INCONSISTENT);
    // Built aside and moved in at the end, so a template that a table refuses leaves m_find as it
    // was.
    std::vector<TableSearch> find;
    // CKA_TOKEN set to false leaves the token's table out. The table of session objects is
    // searched in any case, and first, because FindObjects works from the back.
    if (ReadFlag(attributes, count, CKA_TOKEN).value_or(true))
        find.push_back({m_slot.tokenObjects.get(), {}});
    find.push_back({m_slot.sessionObjects.get(), {}});
    for (TableSearch& part : find) {
        const CK_RV rv = part.table->SetFindTemplate(attributes, count, &part.search);
        if (rv != CKR_OK)
            return rv;
    }
    m_find = std::move(find);
    return LOGGED(CKR_OK);
}

CK_RV CSession::FindObjects(CK_OBJECT_HANDLE* objects, CK_ULONG maxCount, CK_ULONG* count) {
    if (count == nullptr || (objects == nullptr && maxCount != 0))
        return LOGGED(CKR_ARGUMENTS_BAD);
    if (!m_find)
        return LOGGED(CKR_OPERATION_NOT_INITIALIZED);
    *count = 0;
    // With 3 matches among the session objects, 4 on the token and room for 5, the first call
    // takes 3, drops the finished table and takes 2 more. The next call goes on from part.search,
    // returns the last 2 and ends with no table left; calls after that return 0 handles.
    while (*count < maxCount && !m_find->empty()) {
        TableSearch& part = m_find->back();
        const CK_RV rv = part.table->RetrieveObject(part.search, &objects[*count]);
        if (rv != CKR_OK)
            return rv;
        // A handle of 0 says that this table has no more. It is written to the caller's array, but
        // not counted.
        if (objects[*count] != 0)
            ++*count;
        else
            m_find->pop_back();
    }
    return LOGGED(CKR_OK);
}

CK_RV CSession::FindObjectsFinal() {
    // A search that has run through all tables still counts as active: m_find then holds an empty
    // list and must be ended here.
    if (!m_find)
        return LOGGED(CKR_OPERATION_NOT_INITIALIZED);
    m_find.reset();
    return LOGGED(CKR_OK);
}

// ---- Keys ----

CK_RV CSession::CheckKeyCreation(bool isPrivate) const {
    // Objects that aren't private can be made without a login.
    const bool isRefused = isPrivate && m_slot.login == kNobodyLoggedIn;
    return isRefused ? LOGGED(CKR_USER_NOT_LOGGED_IN) : CKR_OK;
}

CK_RV CSession::InsertKey(CK_OBJECT_CLASS objectClass, const CK_MECHANISM* mechanism,
                          const CK_ATTRIBUTE* attributes, CK_ULONG count, NewKey* key) {
    CObjectTable* table = nullptr;
    CK_RV rv = TakeTemplate(attributes, count, &table);
    // The kind of key and the mechanism are added to the template that TakeTemplate left in the
    // table; Insert then makes the object from it. The order can't change.
    if (rv == CKR_OK)
        rv = table->CompleteObjectTemplate(objectClass, mechanism);
    return rv != CKR_OK ? rv : key->Insert(*table, IsReadWrite());
}

CK_RV CSession::GenerateKey(CK_MECHANISM* mechanism, CK_ATTRIBUTE* attributes, CK_ULONG count,
                            CK_OBJECT_HANDLE* key) {
    if (key == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    // A template without CKA_PRIVATE counts as private and so needs a login.
    CK_RV rv = CheckKeyCreation(ReadFlag(attributes, count, CKA_PRIVATE).value_or(true));
    if (rv != CKR_OK)
        return rv;
    // Lives until the return, so each failure below removes the object again, and the caller's
    // handle is written only on success.
    NewKey newKey;
    rv = InsertKey(CKO_SECRET_KEY, mechanism, attributes, count, &newKey);
    if (rv == CKR_OK)
        rv = m_crypto.GenerateKey(mechanism, newKey.Handle());
    if (rv == CKR_OK)
        *key = newKey.Keep();
    return rv;
}

CK_RV CSession::GenerateKeyPair(CK_MECHANISM* mechanism, CK_ATTRIBUTE* publicAttributes,
                                CK_ULONG publicCount, CK_ATTRIBUTE* privateAttributes,
                                CK_ULONG privateCount, CK_OBJECT_HANDLE* publicKey,
                                CK_OBJECT_HANDLE* privateKey) {
    if (publicKey == nullptr || privateKey == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    // Only the private key's template decides whether a login is needed.
    CK_RV rv =
        CheckKeyCreation(ReadFlag(privateAttributes, privateCount, CKA_PRIVATE).value_or(true));
    if (rv != CKR_OK)
        return rv;
    // Modules keep what the two writes say until they make the pair: no other call in between, so
    // the second key's place is made now.
    if (ReadFlag(privateAttributes, privateCount, CKA_TOKEN).value_or(false) &&
        !m_slot.tokenObjects->HasRoomFor(CKO_PRIVATE_KEY))
        return LOGGED(CKR_DEVICE_MEMORY);
    // Both are kept or neither: when the second insertion or the generation fails, the public
    // key's object goes as well.
    NewKey newPublicKey, newPrivateKey;
    rv = InsertKey(CKO_PUBLIC_KEY, mechanism, publicAttributes, publicCount, &newPublicKey);
    if (rv == CKR_OK)
        rv = InsertKey(CKO_PRIVATE_KEY, mechanism, privateAttributes, privateCount, &newPrivateKey);
    if (rv == CKR_OK)
        rv = m_crypto.GenerateKeyPair(mechanism, newPublicKey.Handle(), newPrivateKey.Handle());
    if (rv != CKR_OK)
        return rv;
    *publicKey = newPublicKey.Keep();
    *privateKey = newPrivateKey.Keep();
    return CKR_OK;
}

CK_RV CSession::DeriveKey(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE baseKey,
                          CK_ATTRIBUTE* attributes, CK_ULONG count, CK_OBJECT_HANDLE* key) {
    if (key == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    // The template isn't asked here: deriving needs a login even for a key that isn't to be
    // private.
    CK_RV rv = CheckKeyCreation(true);
    if (rv != CKR_OK)
        return rv;
    // Before an object is made on the card for nothing.
    CObjectTable* baseTable = nullptr;
    // Only the result matters; the derivation below gets the base key by its handle again.
    rv = m_slot.SelectKey(baseKey, &baseTable);
    if (rv != CKR_OK)
        return rv;
    NewKey newKey(CP11Object::kDerive);
    rv = InsertKey(CKO_SECRET_KEY, mechanism, attributes, count, &newKey);
    if (rv == CKR_OK)
        rv = m_crypto.DeriveKey(mechanism, baseKey, newKey.Handle());
    if (rv == CKR_OK)
        *key = newKey.Keep();
    return rv;
}
