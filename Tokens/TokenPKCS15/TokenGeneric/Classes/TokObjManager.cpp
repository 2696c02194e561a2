#include "TokenPKCS15/TokenGeneric/Classes/TokObjManager.h"

#include "CryptoTools/crypto_openssl.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokenChecks.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <utility>

namespace {

bool IsMissing(CK_RV rv) {
    return rv == CKR_ATTRIBUTE_TYPE_INVALID || rv == CKR_ATTRIBUTE_VALUE_INVALID;
}

// What was listed has its value, unless that is secret or large.
CK_RV ReadAttribute(CTokObject& object, const AttributeList& listed, CK_ATTRIBUTE_TYPE type,
                    VC::ByteVector& value) {
    const auto known = std::find_if(listed.begin(), listed.end(), [&](const CObjAttribute& each) {
        return each.getType() == type &&
               each.getLength() == static_cast<CK_ULONG>(each.getValue().size());
    });
    if (known == listed.end())
        return object.GetAttributeValue(type, value);
    value = known->getValue();
    return CKR_OK;
}

CK_RV Fill(CTokObject& object, const AttributeList& listed, CK_ATTRIBUTE& attribute) {
    VC::ByteVector value(0);
    const CK_RV rv = ReadAttribute(object, listed, attribute.type, value);
    const bool isForLength = attribute.pValue == nullptr && attribute.ulValueLen == 0;
    if (IsMissing(rv) && !isForLength) {
        attribute.ulValueLen = 0;
        return CKR_OK;
    }
    if (rv != CKR_OK) {
        TOK_TRACE("Attribute is %lu with rv=%lu", attribute.type, rv);
        return rv;
    }
    const CK_ULONG room = std::exchange(attribute.ulValueLen, value.size());
    if (attribute.pValue == nullptr)
        return CKR_OK;
    if (room < attribute.ulValueLen) {
        TOK_TRACE("%s", "Not enougth space in the given template");
        return CKR_ARGUMENTS_BAD;
    }
    if (!value.empty())
        std::memcpy(attribute.pValue, value.begin(), attribute.ulValueLen);
    return CKR_OK;
}

// Whether the card still has the object where it was read.
CK_RV CheckPlace(CTokInterface& token, const CTokObject& object) {
    const SFileReference& place = object.getCurrentFileRef();
    if (place.path.empty())
        return CKR_OK; // it isn't described in a file
    VC::ByteVector file(0);
    const CK_RV rv = token.ReadFullEF(place.path, file);
    if (rv != CKR_OK)
        return rv;
    if (place.offset < 0 || place.length < 0 || place.offset > file.size() - place.length)
        return CKR_OBJECT_HANDLE_INVALID;
    ObjectChecksum checksum;
    SYS_SHA1(file.begin() + place.offset, static_cast<std::size_t>(place.length), checksum.data());
    return checksum == object.getObjectChecksum() ? CKR_OK : CKR_OBJECT_HANDLE_INVALID;
}

} // namespace

// ---- Other processes ----

void CTokObjManager::checkApplicationUpToDate() {
    if (m_table.IsUpToDate())
        return;
    m_table.SetUpToDate(); // what changes from now on clears it again
    m_listed = {};
    for (const auto& [id, token] : m_slots) {
        if (token->IsSlotPresent())
            token->SynchroniseLocalCache(m_table.All(token->identity()));
    }
}

void CTokObjManager::ForgetObjects(CTokInterface& token) {
    m_listed = {};
    m_table.RemoveAll(token.identity());
    token.SynchroniseLocalCache({});
    token.setCacheRefreshed(true);
    m_table.Publish();
}

// ---- Finding ----

CK_RV CTokObjManager::FindObject(CTokInterface& token, CK_OBJECT_HANDLE& handle,
                                 const CK_OBJECT_CLASS* objectClass, const CK_BBOOL* isPrivate) {
    const CTokTransaction transaction(token);
    const CK_RV rv = CheckCard(token);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    checkApplicationUpToDate();
    return TOK_RESULT(token.FindObject(handle, objectClass, isPrivate));
}

CK_RV CTokObjManager::FindKnown(CTokInterface& token, CK_OBJECT_HANDLE handle,
                                CTokObject*& object) {
    const CK_RV rv = CheckCard(token);
    if (rv != CKR_OK)
        return rv;
    checkApplicationUpToDate();
    object = token.GetObjectFromHandle(handle);
    if (object == nullptr || !m_table.Find(token.identity(), handle))
        return CKR_OBJECT_HANDLE_INVALID;
    const bool needsLogin = object->getIsPrivate() && IsPinReference(token.GetPinID(CKU_USER));
    return needsLogin && !token.getIsLoggedElement(CKU_USER) ? CKR_USER_NOT_LOGGED_IN : CKR_OK;
}

// Another user's program may have changed the card: that must not be written over.
CK_RV CTokObjManager::FindForChange(CTokInterface& token, CK_OBJECT_HANDLE handle,
                                    CTokObject*& object) {
    CK_RV rv = FindKnown(token, handle, object);
    if (rv != CKR_OK)
        return rv;
    rv = CheckPlace(token, *object);
    if (rv == CKR_OBJECT_HANDLE_INVALID)
        ForgetObjects(token);
    return rv;
}

// ---- Reading ----

CK_RV CTokObjManager::ReadObject(CTokInterface& token, CK_OBJECT_HANDLE handle,
                                 CK_ATTRIBUTE* attributes, CK_ULONG& count, CK_ULONG maxCount) {
    const CTokTransaction transaction(token);
    CTokObject* object = nullptr;
    CK_RV rv = FindKnown(token, handle, object);
    const Listed listed = std::exchange(m_listed, {});
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    if (count == 0)
        return TOK_RESULT(ListAttributes(token, *object, attributes, count, maxCount));

    const bool isListed = listed.device == token.getDeviceId() && listed.object == handle;
    for (CK_ULONG i = 0; i < count && rv == CKR_OK; ++i)
        rv = Fill(*object, isListed ? listed.attributes : AttributeList(), attributes[i]);
    return TOK_RESULT(rv);
}

CK_RV CTokObjManager::ListAttributes(CTokInterface& token, CTokObject& object,
                                     CK_ATTRIBUTE* attributes, CK_ULONG& count, CK_ULONG maxCount) {
    AttributeList list;
    const CK_RV rv = token.RetrieveObjectAttributes(object, list);
    if (rv != CKR_OK)
        return rv;
    count = list.size();
    if (count > maxCount)
        return CKR_BUFFER_TOO_SMALL;
    for (const CObjAttribute& attribute : list) {
        attributes->type = attribute.getType();
        attributes->ulValueLen = attribute.getLength();
        ++attributes;
    }
    m_listed = {token.getDeviceId(), object.getObjectHandle(), std::move(list)};
    return CKR_OK;
}

// ---- Writing ----

CK_RV CTokObjManager::WriteObject(CTokInterface& token, CK_OBJECT_HANDLE& handle,
                                  const CK_ATTRIBUTE* attributes, CK_ULONG count) {
    AttributeList list;
    for (const CK_ATTRIBUTE* attribute = attributes; attribute != attributes + count; ++attribute) {
        if (attribute->ulValueLen > INT_MAX)
            return TOK_RESULT(CKR_ATTRIBUTE_VALUE_INVALID);
        CObjAttribute& copy = list.emplace_back(attribute->type);
        copy.setLength(attribute->ulValueLen);
        if (attribute->pValue != nullptr)
            copy.copyValue({static_cast<const unsigned char*>(attribute->pValue),
                            static_cast<int>(attribute->ulValueLen)});
    }
    const CTokTransaction transaction(token);
    m_listed = {};
    return TOK_RESULT(handle == 0 ? Create(token, list, handle) : Change(token, list, handle));
}

CK_RV CTokObjManager::Create(CTokInterface& token, const AttributeList& attributes,
                             CK_OBJECT_HANDLE& handle) {
    CK_RV rv = CheckCard(token);
    if (rv != CKR_OK)
        return rv;
    checkApplicationUpToDate();
    if (!m_table.HasRoom(token.identity())) {
        TOK_ERROR("getFreeHandle failed", CKR_HOST_MEMORY);
        return CKR_HOST_MEMORY;
    }
    CTokObject* object = nullptr;
    rv = token.CreateObject(attributes, object);
    if (rv != CKR_OK)
        return rv;
    handle = getFreeHandle(token, *object);
    if (handle == 0) {
        TOK_ERROR("getFreeHandle failed", CKR_HOST_MEMORY);
        return CKR_HOST_MEMORY;
    }
    object->setObjectHandle(handle);
    TOK_TRACE("WriteObject: hObject: 0x%08lX", handle);
    m_table.Publish();
    return CKR_OK;
}

CK_RV CTokObjManager::Change(CTokInterface& token, const AttributeList& attributes,
                             CK_OBJECT_HANDLE handle) {
    CTokObject* object = nullptr;
    CK_RV rv = FindForChange(token, handle, object);
    if (rv != CKR_OK)
        return rv;
    std::list<CTokObject*> moved;
    rv = token.UpdateObject(*object, attributes, moved);
    moved.push_back(object);
    NoteMoved(token, moved);
    return rv;
}

CK_RV CTokObjManager::DestroyObject(CTokInterface& token, CK_OBJECT_HANDLE handle) {
    const CTokTransaction transaction(token);
    m_listed = {};
    CTokObject* object = nullptr;
    CK_RV rv = FindForChange(token, handle, object);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    std::list<CTokObject*> moved;
    rv = token.DeleteObjectFromHandle(handle, moved);
    if (rv == CKR_OK)
        m_table.Remove(token.identity(), handle);
    NoteMoved(token, moved);
    return TOK_RESULT(rv);
}

// Also after a failure: the card may have done a part of it.
void CTokObjManager::NoteMoved(CTokInterface& token, const std::list<CTokObject*>& moved) {
    for (const CTokObject* object : moved)
        m_table.Update(token.identity(), *object);
    m_table.Publish();
}
