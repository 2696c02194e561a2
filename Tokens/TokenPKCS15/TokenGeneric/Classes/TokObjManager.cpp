/*
 * Finds, reads, writes and deletes a card's objects, and keeps their handles right while other
 * programs change the same card. A table has an entry for each known object, with its handle, file
 * path, offset, length and checksum; the tokens' caches are synchronised from it. Finding and
 * reading first take in noticed changes, and compare the entries with the card's files where a
 * device is still unchecked. Changes to the card go through CheckWrite first and then Write, which
 * reads anew on failure; the table is updated and published afterwards. Attributes from one
 * ReadObject are kept for the next one only.
 */
#include "TokenPKCS15/TokenGeneric/Classes/TokObjManager.h"

#include "CoreLib/CardFrameworkException.h"
#include "CryptoTools/crypto_openssl.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCSmartCardComm.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokenChecks.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <utility>
#include <vector>

namespace {

// Fill turns these two answers into an empty value, while other errors end the reading.
bool IsMissing(CK_RV rv) {
    return rv == CKR_ATTRIBUTE_TYPE_INVALID || rv == CKR_ATTRIBUTE_VALUE_INVALID;
}

// What was listed has its value, unless that is secret or large.
CK_RV ReadAttribute(CTokObject& object, const AttributeList& listed, CK_ATTRIBUTE_TYPE type,
                    VC::ByteVector& value) {
    // A listed length that equals the size of the value shows that the value came with the list. A
    // length of 300 with no bytes means that it was left out, so the object is asked.
    const auto known = std::find_if(listed.begin(), listed.end(), [&](const CObjAttribute& each) {
        return each.getType() == type &&
               each.getLength() == static_cast<CK_ULONG>(each.getValue().size());
    });
    if (known == listed.end())
        return object.GetAttributeValue(type, value);
    value = known->getValue();
    return CKR_OK;
}

// `measured` gets the values of which only the length is wanted now.
CK_RV Fill(CTokObject& object, const AttributeList& listed, CK_ATTRIBUTE& attribute,
           AttributeList& measured) {
    VC::ByteVector value;
    const CK_RV rv = ReadAttribute(object, listed, attribute.type, value);
    // Only a question for the length, with no buffer and a length of 0, is told that an attribute
    // is missing. Otherwise the attribute gets length 0 and CKR_OK, so that the rest of the
    // template is still filled.
    const bool isForLength = attribute.pValue == nullptr && attribute.ulValueLen == 0;
    if (IsMissing(rv) && !isForLength) {
        attribute.ulValueLen = 0;
        return CKR_OK;
    }
    if (rv != CKR_OK) {
        TOK_TRACE("Attribute is %lu with rv=%lu", attribute.type, rv);
        return rv;
    }
    // The caller learns the real length even when his buffer is too small. For a value of 20 bytes
    // and room for 16, ulValueLen becomes 20, nothing is copied and the answer is
    // CKR_ARGUMENTS_BAD.
    const CK_ULONG room = std::exchange(attribute.ulValueLen, value.size());
    if (attribute.pValue == nullptr) {
        measured.emplace_back(attribute.type, value);
        return CKR_OK;
    }
    if (room < attribute.ulValueLen) {
        TOK_TRACE("%s", "Not enougth space in the given template");
        return CKR_ARGUMENTS_BAD;
    }
    if (!value.empty())
        std::memcpy(attribute.pValue, value.begin(), attribute.ulValueLen);
    return CKR_OK;
}

// Create needs the class to ask the table for room. Without a CKA_CLASS of the right size it is
// CKO_DATA, and of several the last one counts.
CK_OBJECT_CLASS ClassIn(const AttributeList& attributes) {
    CK_OBJECT_CLASS objectClass = CKO_DATA;
    for (const CObjAttribute& each : attributes) {
        if (each.getType() == CKA_CLASS && each.getValue().size() == sizeof objectClass)
            std::memcpy(&objectClass, each.getValue().begin(), sizeof objectClass);
    }
    return objectClass;
}

std::string PathOf(const SObjRefEntry& entry) {
    // The length is cut to the array, so that an entry with too large a number isn't read past its
    // end. The string holds raw bytes, and zeros within the path are kept.
    const auto length = std::min<std::uint64_t>(entry.pathLength, sizeof entry.path);
    return {entry.path, entry.path + length};
}

// The objects that one file describes.
using Described = std::vector<SObjRefEntry>;

// The limit is a subtraction, as a sum of offset and length could overflow. In a file of 100 bytes
// an object of 40 may start at 60 at the latest; one of 120 makes the limit -20, so that even
// offset 0 fails.
bool IsAt(std::int64_t offset, const SObjRefEntry& entry, const VC::ByteVector& file) {
    if (offset < 0 || entry.length < 0 || offset > file.size() - entry.length)
        return false;
    ObjectChecksum checksum;
    SYS_SHA1(file.begin() + offset, static_cast<std::size_t>(entry.length), checksum.data());
    return checksum == entry.checksum;
}

// Whether the file still has the object where it was read.
bool IsThere(const SObjRefEntry& entry, const VC::ByteVector& file) {
    return IsAt(entry.offset, entry, file);
}

// An entry holds its place only while the file still has its object there, so an outdated entry
// doesn't block the offset. Of two objects with equal bytes, the second can't be given the place
// of the first.
bool IsTaken(std::int64_t offset, const Described& objects, const VC::ByteVector& file) {
    return std::any_of(objects.begin(), objects.end(), [&](const SObjRefEntry& entry) {
        return entry.offset == offset && IsThere(entry, file);
    });
}

// Puts the new place into the entry of an object that was only moved. False for all others.
bool FindMoved(SObjRefEntry& entry, const Described& objects, const VC::ByteVector& file) {
    // The tag that starts a DER SEQUENCE. Testing for it first saves a checksum at most offsets.
    // If the object at 0 is deleted and the one from 50 moves up to 0, its checksum fits there,
    // and the old entry for 0 no longer counts as taken.
    constexpr unsigned char kSequence = 0x30;
    for (int offset = 0; offset < file.size() && !IsThere(entry, file); ++offset) {
        if (file[offset] == kSequence && IsAt(offset, entry, file) &&
            !IsTaken(offset, objects, file)) {
            entry.offset = offset;
            return true;
        }
    }
    return false;
}

} // namespace

// ---- Other processes ----

bool CTokObjManager::checkApplicationUpToDate() {
    // True tells the caller that the table had changed and that the caches of the tokens present
    // were replaced.
    if (m_table.IsUpToDate())
        return false;
    // A loop of its own before SetUpToDate: if the call ended after that, the table would count as
    // up to date while tokens still had their old entries.
    for (const auto& [id, token] : m_slots) {
        if (token->IsSlotPresent())
            token->identity(); // this may still end a look
    }
    // What changes from now on clears it again.
    const bool areHandlesGood = m_table.SetUpToDate();
    m_listed = {};
    for (const auto& [id, token] : m_slots) {
        if (token->IsSlotPresent())
            token->SynchroniseLocalCache(m_table.All(token->identity()));
        if (!areHandlesGood)
            token->setCacheRefreshed(true);
        m_unchecked.insert(token->getDeviceId());
    }
    return true;
}

// Without the card's files, so that they have to be checked.
bool CTokObjManager::NoticeChanges(CTokInterface& token) {
    // Comes first whatever the card itself says, since it brings all slots up to date. What
    // follows is for this token alone.
    const bool isTableChanged = checkApplicationUpToDate();
    if (!token.TakeCardChange())
        return isTableChanged;
    m_unchecked.insert(token.getDeviceId());
    m_listed = {};
    token.SynchroniseLocalCache(m_table.All(token.identity()));
    token.setCacheRefreshed(true); // what the caller knows may have gone or changed, too
    return true;
}

// What the table has may be out of date itself. Beside it the token would read the same objects
// once more, from where they are now.
void CTokObjManager::TakeChanges(CTokInterface& token) {
    NoticeChanges(token);
    if (m_unchecked.count(token.getDeviceId()) == 0)
        return;
    token.RequireCard();
    CheckFiles(token);
    // Only after the check, so that the device stays in the set if RequireCard throws, and the
    // next call tries again.
    m_unchecked.erase(token.getDeviceId());
}

// Who changes a card has it for himself, and tells of it before he gives it back.
void CTokObjManager::CheckLook(CTokInterface& token) {
    if (!token.isLooking())
        return;
    const bool isAsLeft =
        token.cardCondition() == SCU::CardCondition::Ready && token.getSCU()->IsAsLeft_();
    // A look counts only if the card is ready, is as it was left, and nothing has changed since.
    // NoticeChanges also takes the changes in, so it is asked last and only for a card that passed
    // the other tests.
    if (!isAsLeft || NoticeChanges(token))
        throw SCU::LookInVain();
}

// Ends all handles of this card: FindKnown refuses a handle that has no entry in the table. The
// token's own cache is emptied before the others are told.
void CTokObjManager::ForgetObjects(CTokInterface& token) {
    m_table.RemoveAll(token.identity());
    ReadAnew(token);
    m_table.Publish();
}

// Unlike ReadAllAnew this hands the token an empty list, so no handles are carried over, and the
// files aren't compared.
void CTokObjManager::ReadAnew(CTokInterface& token) {
    m_listed = {};
    token.SynchroniseLocalCache({});
    token.setCacheRefreshed(true);
}

// Programs of other users change cards, too, and share nothing with this one.
CK_RV CTokObjManager::CheckFile(CTokInterface& token, const std::string& path) {
    if (path.empty())
        return CKR_OK; // for objects that aren't described in a file
    VC::ByteVector file;
    const CK_RV rv =
        token.ReadDescriptions(VC::ByteVector(reinterpret_cast<const unsigned char*>(path.data()),
                                              static_cast<long>(path.size()), 0),
                               file);
    // A file that can't be read says nothing about its objects, so their entries stay as they are.
    if (rv != CKR_OK)
        return rv;
    FollowObjects(token, path, file);
    return CKR_OK;
}

// Works on copies of the entries, in two passes. The first gives a new offset to objects that were
// only moved, so they keep their handles. The second updates those whose contents changed and
// removes the rest. It has to come second: only then does IsTaken know the new places of all moved
// objects, and a changed one can't be given one of them.
void CTokObjManager::FollowObjects(CTokInterface& token, const std::string& path,
                                   const VC::ByteVector& file) {
    const CardIdentity& card = token.identity();
    Described objects;
    for (const SObjRefEntry& entry : m_table.All(card)) {
        if (PathOf(entry) == path)
            objects.push_back(entry);
    }
    // The right side of |= is evaluated even when the flag is already true, which || wouldn't do,
    // so no update or removal is left out.
    bool isChanged = false;
    for (SObjRefEntry& entry : objects) {
        if (FindMoved(entry, objects, file))
            isChanged |= m_table.Update(card, entry);
    }
    for (SObjRefEntry& entry : objects) {
        SObjRefEntry found = entry;
        // An entry that is still in place but was replaced goes on to Remove, as the next
        // condition asks for one that isn't there.
        if (IsThere(entry, file) && !token.IsReplaced(entry.handle))
            continue;
        // FindChanged works on a copy, which becomes the entry only if its place is free. The
        // assignment within the call also changes the list, so that later entries find this place
        // taken.
        if (!IsThere(entry, file) && token.FindChanged(file, found) &&
            !IsTaken(found.offset, objects, file))
            isChanged |= m_table.Update(card, entry = found);
        else
            isChanged |= m_table.Remove(card, entry.handle);
    }
    if (!isChanged)
        return;
    m_listed = {};
    token.SynchroniseLocalCache(m_table.All(token.identity()));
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
    // Has to come before the search, which would else work on outdated entries.
    TakeChanges(token);
    return TOK_RESULT(token.FindObject(handle, objectClass, isPrivate));
}

CK_RV CTokObjManager::FindKnown(CTokInterface& token, CK_OBJECT_HANDLE handle,
                                CTokObject*& object) {
    const CK_RV rv = CheckCard(token);
    if (rv != CKR_OK)
        return rv;
    TakeChanges(token);
    object = token.GetObjectFromHandle(handle);
    // Both have to know the handle: the token supplies the object, and the table shows that its
    // entry wasn't removed. The object may be used only after CKR_OK.
    if (object == nullptr || !m_table.Find(token.identity(), handle))
        return CKR_OBJECT_HANDLE_INVALID;
    return CheckUser(token, *object);
}

CK_RV CTokObjManager::FindForChange(CTokInterface& token, CK_OBJECT_HANDLE handle,
                                    CTokObject*& object) {
    CK_RV rv = FindKnown(token, handle, object);
    if (rv != CKR_OK)
        return rv;
    // The file is checked even if the device isn't marked as unchecked, because the write that
    // follows relies on it. CheckFile may remove the entry or renew the token's cache, so the
    // object is looked up a second time and the first pointer isn't used after that.
    const VC::ByteVector& path = object->getCurrentFileRef().path;
    rv = CheckFile(token, {path.begin(), path.end()});
    return rv == CKR_OK ? FindKnown(token, handle, object) : rv;
}

// ---- Reading ----

CK_RV CTokObjManager::ReadObject(CTokInterface& token, CK_OBJECT_HANDLE handle,
                                 CK_ATTRIBUTE* attributes, CK_ULONG& count, CK_ULONG maxCount) {
    const CTokTransaction transaction(token);
    CTokObject* object = nullptr;
    CK_RV rv = FindKnown(token, handle, object);
    // Taken after FindKnown, which empties it when it notices changes, so outdated values aren't
    // given out. It is emptied before the first return, so that only the call right after the
    // listing can use it.
    Listed listed = std::exchange(m_listed, {});
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    // A count of 0 asks which attributes there are; only types and lengths are written then.
    if (count == 0)
        return TOK_RESULT(ListAttributes(token, *object, attributes, count, maxCount));

    const bool isListed = listed.device == token.getDeviceId() && listed.object == handle;
    const AttributeList known = isListed ? std::move(listed.attributes) : AttributeList();
    // Set before the loop, as Fill adds the values whose length was asked for. A caller that asks
    // for lengths first and comes back with buffers gets them from here, without another read. The
    // loop stops at the first error, with the attributes before it already filled.
    m_listed = {token.getDeviceId(), handle, {}};
    for (CK_ULONG i = 0; i < count && rv == CKR_OK; ++i)
        rv = Fill(*object, known, attributes[i], m_listed.attributes);
    return TOK_RESULT(rv);
}

CK_RV CTokObjManager::ListAttributes(CTokInterface& token, CTokObject& object,
                                     CK_ATTRIBUTE* attributes, CK_ULONG& count, CK_ULONG maxCount) {
    AttributeList list;
    const CK_RV rv = token.RetrieveObjectAttributes(object, list);
    if (rv != CKR_OK)
        return rv;
    // Set before the test, so that the caller learns the number needed. With 30 attributes and
    // room for 20 it becomes 30, and nothing is written to the array.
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
    // The template is checked and copied before the transaction starts, so a bad one is refused
    // without the card.
    AttributeList list;
    for (const CK_ATTRIBUTE* attribute = attributes; attribute != attributes + count; ++attribute) {
        // No pointer with length 0 is an empty value; no pointer with another length is refused.
        // The limit of INT_MAX is there because the length is cast to int below.
        const bool isThere = attribute->pValue != nullptr || attribute->ulValueLen == 0;
        if (!isThere || attribute->ulValueLen > INT_MAX)
            return TOK_RESULT(CKR_ATTRIBUTE_VALUE_INVALID);
        CObjAttribute& copy = list.emplace_back(attribute->type);
        copy.setLength(attribute->ulValueLen);
        if (attribute->pValue != nullptr)
            copy.copyValue({static_cast<const unsigned char*>(attribute->pValue),
                            static_cast<int>(attribute->ulValueLen)});
    }
    const CTokTransaction transaction(token);
    const CK_RV rv = CheckWrite(token, transaction);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    // Zero isn't a handle, so it stands for a new object here, and for failure in getFreeHandle.
    return TOK_RESULT(handle == 0 ? Create(token, list, handle) : Change(token, list, handle));
}

// Without the card for itself a write could get between those of other programs.
CK_RV CTokObjManager::CheckWrite(CTokInterface& token, const CTokTransaction& transaction) {
    m_listed = {};
    const CK_RV rv = CheckCard(token);
    if (rv != CKR_OK)
        return rv;
    if (!transaction)
        return CKR_TOKEN_NOT_PRESENT;
    // Comes after the checks and before the first write. EndChange in TellOthers is the
    // counterpart after a success.
    token.AnnounceChange();
    return CKR_OK;
}

// What fails may have changed a part of the card.
template <typename Work>
CK_RV CTokObjManager::Write(CTokInterface& token, Work work) try {
    // Compared after the work to see whether the card was given up in between. A success with such
    // a pause doesn't reach TellOthers, so the other tokens aren't synchronised and EndChange
    // isn't called from here.
    const unsigned pauses = token.pauses();
    const CK_RV rv = work();
    if (rv != CKR_OK)
        ReadAllAnew(token);
    else if (pauses == token.pauses()) // else others may have changed something, too
        TellOthers(token);
    return rv;
} catch (const VC::CardFrameworkException&) {
    // Done before the exception goes on, as the callers' later steps are skipped then. The handler
    // belongs to the whole function, so it can use the parameters but not rv or pauses.
    ReadAllAnew(token);
    throw;
}

// The card's other applications may have the same files.
void CTokObjManager::TellOthers(CTokInterface& token) {
    for (const auto& [id, other] : m_slots) {
        // Slots with the same reader name are on the same card. They get their entries from the
        // table and are marked, so that their files are compared at their next use.
        if (other.get() == &token || other->getStatus().strReader != token.getStatus().strReader)
            continue;
        other->SynchroniseLocalCache(m_table.All(other->identity()));
        m_unchecked.insert(other->getDeviceId());
    }
    m_table.Publish();
    token.EndChange();
}

// The token still knows which keys and certificates its handles are for.
void CTokObjManager::ReadAllAnew(CTokInterface& token) {
    m_listed = {};
    token.SynchroniseLocalCache(m_table.All(token.identity()));
    token.setCacheRefreshed(true);
    CheckFiles(token);
}

void CTokObjManager::CheckFiles(CTokInterface& token) {
    // Several objects can be described in one file, and the set has it read once: five entries
    // with two paths make two reads. The paths are collected first because CheckFile changes the
    // table.
    std::set<std::string> paths;
    for (const SObjRefEntry& entry : m_table.All(token.identity()))
        paths.insert(PathOf(entry));
    // An exception ends the check but stays here. Write calls this after a failure, and its own
    // result or exception has to reach the caller.
    try {
        for (const std::string& path : paths)
            CheckFile(token, path);
    } catch (const VC::CardFrameworkException& e) {
        TOK_ERROR(e.GetDebugMessage(), 0);
    }
}

CK_RV CTokObjManager::Create(CTokInterface& token, const AttributeList& attributes,
                             CK_OBJECT_HANDLE& handle) {
    TakeChanges(token);
    // Asked before the card is written, or a full table would be noticed only when the object is
    // already on the card.
    if (!m_table.HasRoom(token.identity(), ClassIn(attributes))) {
        TOK_ERROR("getFreeHandle failed", CKR_HOST_MEMORY);
        return CKR_HOST_MEMORY;
    }
    CTokObject* object = nullptr;
    std::list<CTokObject*> moved;
    const auto create = [&] {
        // This may run twice, and what the failed first attempt put into the list must not be
        // noted as moved.
        moved.clear();
        return Write(token, [&] { return token.CreateObject(attributes, object, moved); });
    };
    CK_RV rv = create();
    // When the card is full, the half of a key pair that FindHalfPair gives is deleted and the
    // creation tried once more. A second failure is final.
    if (rv == CKR_DEVICE_MEMORY) {
        rv = RemoveHalfPair(token, attributes);
        if (rv == CKR_OK)
            rv = create();
    }
    if (rv != CKR_OK)
        return rv;
    handle = getFreeHandle(token, *object);
    if (handle == 0) {
        TOK_ERROR("getFreeHandle failed", CKR_HOST_MEMORY);
        return CKR_HOST_MEMORY;
    }
    object->setObjectHandle(handle);
    TOK_TRACE("WriteObject: hObject: 0x%08lX", handle);
    // Called even if nothing was moved, because it also publishes the table.
    NoteMoved(token, moved);
    return CKR_OK;
}

CK_RV CTokObjManager::RemoveHalfPair(CTokInterface& token, const AttributeList& attributes) {
    const CTokObject* const half = token.FindHalfPair(attributes);
    // Without a half to delete, the error that led here is returned again, and Create passes it
    // on.
    return half != nullptr ? Delete(token, half->getObjectHandle()) : CKR_DEVICE_MEMORY;
}

CK_RV CTokObjManager::Change(CTokInterface& token, const AttributeList& attributes,
                             CK_OBJECT_HANDLE handle) {
    CTokObject* object = nullptr;
    CK_RV rv = FindForChange(token, handle, object);
    if (rv != CKR_OK)
        return rv;
    std::list<CTokObject*> moved;
    rv = Write(token, [&] { return token.UpdateObject(*object, attributes, moved); });
    if (rv != CKR_OK)
        return rv;
    // The object's own entry is outdated as well, as its contents have changed, so it is updated
    // with those that moved.
    moved.push_back(object);
    NoteMoved(token, moved);
    return CKR_OK;
}

CK_RV CTokObjManager::DestroyObject(CTokInterface& token, CK_OBJECT_HANDLE handle) {
    const CTokTransaction transaction(token);
    CK_RV rv = CheckWrite(token, transaction);
    CTokObject* object = nullptr;
    // The object itself isn't used further; the call makes sure that the handle still holds and
    // that the user may have it. Delete goes by the handle.
    if (rv == CKR_OK)
        rv = FindForChange(token, handle, object);
    return TOK_RESULT(rv == CKR_OK ? Delete(token, handle) : rv);
}

CK_RV CTokObjManager::Delete(CTokInterface& token, CK_OBJECT_HANDLE handle) {
    std::list<CTokObject*> moved;
    const CK_RV rv = Write(token, [&] { return token.DeleteObjectFromHandle(handle, moved); });
    if (rv != CKR_OK)
        return rv;
    // The entry goes only after the card has deleted the object. After a failure it is left to the
    // check of the files in Write.
    m_table.Remove(token.identity(), handle);
    NoteMoved(token, moved);
    return CKR_OK;
}

// The table is published once, after the last update, so that the others are told of all the new
// places together.
void CTokObjManager::NoteMoved(CTokInterface& token, const std::list<CTokObject*>& moved) {
    for (const CTokObject* object : moved)
        m_table.Update(token.identity(), *object);
    m_table.Publish();
}
