/*
 * Turns the entries of a card's directory files into token objects and keeps these in step with
 * the card. GetEFList sorts the files by class, ReadObjects reads one of them, and AddObjects
 * gives its objects their places and handles; a search reads a further file only when the objects
 * at hand don't suffice. m_isListed and the read mark of each file tell what still holds:
 * SynchroniseLocalCache and Forget withdraw it, so that later calls read again. Changes pass
 * through ChangeEntries, which lets the objects follow their entries. The last functions fetch
 * values and public key numbers when an object asks for them.
 */
#include "TokenPKCS15/Classes/ObjectDirectory.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/Values/BerTLV.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokenChecks.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <utility>

using SCU::ResponseApdu;
using VC::ByteVector;
using VC::ByteVectorBase;
using VC::WithoutLeadingZeros;

namespace {

// Null for a kind of files that we have no use for.
const CK_OBJECT_CLASS* ClassOf(int directoryKind) {
    // Static, because the caller gets a pointer into this table. Three kinds lead to
    // CKO_CERTIFICATE, so all their files end up in the one list of that class.
    static constexpr std::pair<int, CK_OBJECT_CLASS> kClasses[] = {
        {DF_PRIVATE_KEYS, CKO_PRIVATE_KEY},        {DF_PUBLIC_KEYS, CKO_PUBLIC_KEY},
        {DF_CERTIFICATES, CKO_CERTIFICATE},        {DF_TRUSTED_CERTIFICATES, CKO_CERTIFICATE},
        {DF_USEFUL_CERTIFICATES, CKO_CERTIFICATE}, {DF_DATA_OBJECTS, CKO_DATA},
    };
    // Bound by reference: with a copy, the returned address would be that of a loop variable that
    // is gone after the return.
    for (const auto& [kind, objectClass] : kClasses) {
        if (kind == directoryKind)
            return &objectClass;
    }
    return nullptr;
}

// A change that was broken off may have left the entry where it was, too.
const EntryFile::Entry* FindOriginal(const EntryFile& file, int offset) {
    const EntryFile::Entry* found = nullptr;
    // The loop goes on after a match, so of two entries with the same original offset the later
    // one counts.
    for (const EntryFile::Entry& entry : file.Entries()) {
        if (!entry.isGap && entry.original == offset)
            found = &entry;
    }
    return found;
}

// Some cards tell it only through the channel. What they refuse there, too, or tell in a way that
// nobody understands, isn't known.
template <typename Ask>
ByteVector AskCard(CardObject& card, Ask ask) try {
    // The first try goes without the channel, and only the answer kNeedsPin leads to a second one.
    // The caller can't tell a refusal from an empty answer: both give an empty vector, which
    // AskPublicNumber takes for a number that isn't known.
    ResponseApdu response;
    ask(response);
    if (response.GetSw() == kNeedsPin) {
        const Protected channel(card, kWithMac);
        ask(response);
    }
    return response.IsSuccess() ? response.GetData() : ByteVector();
} catch (const SCU::SCardCommException&) {
    // A broken connection is no answer of the card, so it goes on to the caller instead of passing
    // for an unknown number.
    throw;
} catch (const VC::CardFrameworkException&) {
    return ByteVector();
}

ByteVector ReadModulus(CardObject& card, unsigned char reference) {
    return AskCard(card,
                   [&](ResponseApdu& response) { card.GetModulusPublicKey(reference, response); });
}

ByteVector ReadExponent(CardObject& card, unsigned char reference) {
    constexpr unsigned short kExponent = 0x82;
    ByteVector request("B603830100 7F49028200", 0);
    // Index 4 is the 00 behind 83 01: for reference 5 the request begins with B6 03 83 01 05.
    request.Replace(4, reference);
    const ByteVector answer =
        AskCard(card, [&](ResponseApdu& response) { card.GetDataBer(request, response); });
    // The constructor of BerTLV moves `pos` behind the object it has read; nothing else in the
    // loop does. An empty answer gives no pass at all.
    for (int pos = 0; pos < answer.size();) {
        const SCU::BerTLV object(answer, pos);
        if (const SCU::BerTLV* const exponent = object.findTag(kExponent))
            return exponent->ValueAsByteVector();
    }
    return ByteVector();
}

// Without the content, which may be private.
void LogUnreadable(const CEFInfo& file, int start, int end) {
    LogText(TOK_HERE, VEX_LOG_ERROR, "Can't decode %d bytes at offset %d of file %s", end - start,
            start, file.getPath().ToString().c_str());
}

// What is left out of the list of directory files.
void LogUnlisted(const CEFInfo& file, const ByteVector& content) {
    // Reading the list once more, entry by entry, serves the log alone, so it is spared when
    // nobody logs.
    if (!IsLogging())
        return;
    const EntryFile list(content);
    for (const EntryFile::Entry& entry : list.Entries()) {
        OwnedP15Card card;
        // GetEFList gets nothing from behind an entry that can't be parsed. So all bytes from here
        // to the end are reported, not only those of this entry.
        if (cc_pkcs15_parse_odf(list.At(entry).begin(), static_cast<std::size_t>(entry.length),
                                &card) != 0)
            return LogUnreadable(file, entry.offset, content.size());
        // The entry could be parsed but names no file, so only its own bytes are reported and the
        // loop goes on.
        if (card.dfList == nullptr)
            LogUnreadable(file, entry.offset, entry.offset + entry.length);
    }
    // The entries may all be good and still be followed by bytes that are none; these begin at
    // Used().
    if (list.IsDamaged())
        LogUnreadable(file, list.Used(), content.size());
}

} // namespace

// ---- Directory files ----

void ObjectDirectory::setApplication(const ByteVector& path) {
    // Compared before it is stored: setting the same folder again keeps the objects and their
    // handles.
    if (path != m_application)
        Forget();
    m_application = path;
}

CEFInfo ObjectDirectory::FileOf(const char* identifier) const {
    // Only the first two bytes of the application's path count, and the identifier follows them:
    // the path 5015 with kTokenInfoFile gives 50155032.
    constexpr int kFolder = 2;
    ByteVector path = m_application.substr(0, kFolder);
    path += ByteVector(identifier);
    return CEFInfo(path);
}

CK_RV ObjectDirectory::GetEFList() {
    if (m_isListed)
        return CKR_OK;
    m_token.RequireCard();
    CEFInfo directory = FileOf(kObjectDirectoryFile);
    ByteVector content;
    // A failure returns before anything is cleared. The former lists stay, and as m_isListed is
    // still false, the next call tries again.
    const CK_RV rv = m_files.ReadEntries(directory, content);
    if (rv != CKR_OK)
        return rv;
    OwnedP15Card card;
    // What stands before a damage is good.
    cc_pkcs15_parse_odf(content.begin(), static_cast<std::size_t>(content.size()), &card);
    LogUnlisted(directory, content);
    // Only the files go. The objects keep their handles, and AddObjects meets them again when
    // their file is read. The new CEFInfo bear no read mark, so each file will be read anew.
    for (Part& part : m_parts)
        part.files.clear();
    m_others.clear();
    for (const DfRecord* file = card.dfList; file != nullptr; file = file->next) {
        // A kind without a class is either the file for the PINs, of which the last one listed
        // counts, or goes to m_others. That list isn't read for objects, but KnowsAllEntries must
        // look into it.
        const CK_OBJECT_CLASS* const objectClass = ClassOf(file->type);
        if (objectClass != nullptr)
            At(*objectClass).files.emplace_back(BytesOf(file->path));
        else if (file->type == DF_AUTH_OBJECTS)
            m_authentication = CEFInfo(BytesOf(file->path));
        else
            m_others.emplace_back(BytesOf(file->path));
    }
    m_isListed = true;
    return CKR_OK;
}

std::vector<CEFInfo> ObjectDirectory::Lists() const {
    // Takes the members as they are and doesn't call GetEFList; who needs the directory files here
    // must have done that before.
    std::vector<CEFInfo> lists = {m_authentication};
    for (const char* const identifier :
         {kObjectDirectoryFile, kTokenInfoFile, kUnusedSpaceFile, kKeyContainersFile})
        lists.push_back(FileOf(identifier));
    for (const Part& part : m_parts)
        lists.insert(lists.end(), part.files.begin(), part.files.end());
    lists.insert(lists.end(), m_others.begin(), m_others.end());
    return lists;
}

void ObjectDirectory::Forget() {
    // This destroys the objects, too, so pointers from Find or Objects are invalid afterwards.
    // SynchroniseLocalCache is the milder way: it keeps those that still have a handle.
    m_parts = {};
    m_authentication = CEFInfo();
    m_publicKeys.clear();
    m_isListed = false;
}

// ---- Reading objects ----

// Cards may name lists that they don't have: those are empty.
CK_RV ObjectDirectory::ReadList(CEFInfo& file, ByteVector& content) {
    // That a file is missing may come out only in the attempt to read it, so getIsMissing is asked
    // afterwards. ReadObjects then marks such a file as read, and it isn't tried again until the
    // files are listed anew.
    const CK_RV rv = m_files.ReadEntries(file, content);
    return file.getIsMissing() ? CKR_OK : rv;
}

// The next file of the class that nobody has read. False when there is none. One that can't be
// read, or is damaged, doesn't hide the others.
bool ObjectDirectory::ReadNext(CK_OBJECT_CLASS objectClass, bool withPrivate) {
    for (CEFInfo& file : Files(objectClass)) {
        if (file.getHasBeenRead())
            continue;
        if (!withPrivate)
            m_files.Select(file); // which tells whether it is
        // getIsPrivate counts only after the Select above. A private file that is passed over
        // stays unread, so that a later search with private objects still comes to it. One file is
        // enough for a call: NextOf looks through its objects before it asks for more.
        if ((withPrivate || !file.getIsPrivate()) && ReadObjects(objectClass, file) == CKR_OK)
            return true;
    }
    return false;
}

// What the card refuses now it may give the next time.
CK_RV ObjectDirectory::ReadObjects(CK_OBJECT_CLASS objectClass, CEFInfo& file) {
    m_token.RequireCard(); // half a change would take objects their handles
    ByteVector content;
    const CK_RV rv = ReadList(file, content);
    if (rv != CKR_OK)
        return rv;
    AddObjects(objectClass, file, std::move(content));
    // Marked last: if AddObjects throws, the file is read again, and objects that already have a
    // handle take their entry instead of appearing twice.
    file.setHasBeenRead(true);
    return CKR_OK;
}

void ObjectDirectory::AddObjects(CK_OBJECT_CLASS objectClass, const CEFInfo& file,
                                 ByteVector content) {
    const EntryFile entries(std::move(content));
    CTokObjManager& manager = CTokFactory::getInstance().getTokObjectManager();
    // Nobody could do so while the file was private.
    manager.FollowObjects(m_token, {file.getPath().begin(), file.getPath().end()},
                          entries.CurrentContent());
    if (entries.IsDamaged())
        LogUnreadable(file, entries.Used(), file.getFileSize());
    for (const EntryFile::Entry& entry : entries.Entries()) {
        if (!entries.IsCurrent(entry))
            continue;
        const ByteVectorBase encoding = entries.At(entry);
        auto object = CTokObject_PKCS15::Read(objectClass, *this, encoding);
        if (object == nullptr) {
            LogUnreadable(file, entry.offset, entry.offset + entry.length);
            continue;
        }
        Place(*object, file, entry.offset, entry.length);
        // The object already has its place and flags when the manager sees it. The answer may be a
        // handle that is in use here: then this is a known object that was read again.
        const CK_OBJECT_HANDLE handle = manager.getFreeHandle(m_token, *object);
        if (handle == 0) {
            TOK_ERROR("Unable to find a free object handle.", CKR_HOST_MEMORY);
            continue; // those behind it may have one
        }
        object->setObjectHandle(handle);
        // The known object stays and takes the new encoding, so pointers to it remain valid; the
        // one just decoded is dropped.
        if (CTokObject_PKCS15* const known = Find(handle))
            known->TakeEntry(encoding);
        else
            At(objectClass).objects.push_back(std::move(object));
    }
}

void ObjectDirectory::Place(CTokObject_PKCS15& object, const CEFInfo& file, int offset,
                            int length) const {
    // Everybody may read that there is a private key, but only its user may have it.
    const bool isUsersKey =
        object.getObjectClass() == CKO_PRIVATE_KEY && object.Entry().Common().authId.length != 0;
    // In a file that everybody may read, a private key with an authId is private, and one without
    // is not. A private file makes all its objects private.
    object.setIsPrivate(file.getIsPrivate() || isUsersKey);
    object.setIsWriteProtected(file.getIsWriteProtected());
    object.setCurrentFileRef({file.getPath(), offset, length});
}

CK_RV ObjectDirectory::ReadAll(CK_OBJECT_CLASS objectClass) {
    CK_RV rv = GetEFList();
    if (rv != CKR_OK)
        return rv;
    for (CEFInfo& file : Files(objectClass)) {
        // A failure doesn't end the loop: the other files are read all the same, and the last
        // failure is returned. A file that merely needs a login is no failure, since the user may
        // not have its objects now.
        const CK_RV read = file.getHasBeenRead() ? CKR_OK : ReadObjects(objectClass, file);
        if (read != CKR_OK && read != CKR_USER_NOT_LOGGED_IN)
            rv = read;
    }
    return rv;
}

CK_RV ObjectDirectory::ForEachEntry(CK_OBJECT_CLASS objectClass, const Visit& work) {
    // A login may also end in the midst of this.
    const bool isForUser = m_token.getIsLoggedElement(CKU_USER);
    CK_RV rv = GetEFList();
    for (CEFInfo& file : Files(objectClass)) {
        ByteVector content;
        // After a failure no further file is read: `content` stays empty, and the remaining passes
        // do nothing. `work` may have been called by then, so what it has gathered counts only
        // with CKR_OK.
        if (rv == CKR_OK)
            rv = ReadList(file, content);
        if (rv == CKR_USER_NOT_LOGGED_IN && !isForUser)
            rv = CKR_OK; // its values are in private files, too
        const EntryFile entries(std::move(content));
        for (const EntryFile::Entry& each : entries.Entries()) {
            // Entries that can't be decoded are left out without a word. Who must know whether
            // there are such asks KnowsAllEntries.
            const auto entry = entries.IsCurrent(each)
                                   ? DirectoryEntry::Decode(objectClass, entries.At(each))
                                   : nullptr;
            if (entry != nullptr)
                work(*entry);
        }
    }
    return rv;
}

// Without a class: no entries at all.
bool ObjectDirectory::HasOnly(CEFInfo file, const CK_OBJECT_CLASS* objectClass) {
    // `file` is a copy, so what this read finds out about it doesn't reach the lists.
    ByteVector content;
    const CK_RV rv = ReadList(file, content);
    if (rv != CKR_OK)
        return rv == CKR_USER_NOT_LOGGED_IN; // as ForEachEntry has it
    const EntryFile entries(std::move(content));
    // Behind a damage there could be anything, so a damaged file never passes.
    return !entries.IsDamaged() &&
           std::all_of(entries.Entries().begin(), entries.Entries().end(), [&](const auto& entry) {
               // Gaps describe nothing and are fine. Without a class, each other entry makes the
               // answer false.
               return entry.isGap ||
                      (objectClass != nullptr &&
                       DirectoryEntry::Decode(*objectClass, entries.At(entry)) != nullptr);
           });
}

bool ObjectDirectory::KnowsAllEntries(CK_OBJECT_CLASS first) {
    bool knowsAll = GetEFList() == CKR_OK;
    // `knowsAll` stands first, so that after the first no the card isn't read any more.
    for (const CEFInfo& file : m_others)
        knowsAll = knowsAll && HasOnly(file, nullptr);
    // The classes are the indexes of m_parts: from CKO_CERTIFICATE on, these are 1, 2 and 3, and
    // data, at 0, are left out.
    for (CK_OBJECT_CLASS each = first; each < m_parts.size(); ++each) {
        for (const CEFInfo& file : Files(each))
            knowsAll = knowsAll && HasOnly(file, &each);
    }
    return knowsAll;
}

// ---- Finding objects ----

CTokObject_PKCS15* ObjectDirectory::NextOf(CK_OBJECT_CLASS objectClass, const CK_BBOOL* isPrivate) {
    const auto isWanted = [&](const auto& object) {
        // A search passes over objects that this user may not have, rather than failing. Any value
        // but CK_FALSE asks for private objects.
        return !object->getHasBeenReturned() && CheckUser(m_token, *object) == CKR_OK &&
               (isPrivate == nullptr || (*isPrivate != CK_FALSE) == object->getIsPrivate());
    };
    // Looks at the objects at hand first and reads one more file after each pass without success.
    // This comes to an end, because ReadNext answers true only for a file that has just got its
    // read mark.
    do {
        const ObjectList& objects = At(objectClass).objects;
        const auto found = std::find_if(objects.begin(), objects.end(), isWanted);
        if (found != objects.end())
            return found->get();
    } while (ReadNext(objectClass, isPrivate == nullptr || *isPrivate != CK_FALSE));
    return nullptr;
}

CK_RV ObjectDirectory::FindObject(CK_OBJECT_HANDLE& handle, const CK_OBJECT_CLASS* objectClass,
                                  const CK_BBOOL* isPrivate) {
    // There may be more data than handles.
    constexpr CK_OBJECT_CLASS kDataLast[] = {CKO_CERTIFICATE, CKO_PUBLIC_KEY, CKO_PRIVATE_KEY,
                                             CKO_DATA};
    // A handle of 0 together with CKR_OK tells that there is nothing more to find.
    handle = 0;
    const CK_RV rv = GetEFList();
    if (rv != CKR_OK)
        return rv;
    for (const CK_OBJECT_CLASS each : kDataLast) {
        if (objectClass != nullptr && *objectClass != each)
            continue;
        if (CTokObject_PKCS15* const object = NextOf(each, isPrivate)) {
            // The mark makes the next call go on behind this object; BeginSearch takes it away.
            object->setHasBeenReturned(true);
            handle = object->getObjectHandle();
            return CKR_OK;
        }
    }
    return rv;
}

void ObjectDirectory::BeginSearch() {
    for (const Part& part : m_parts) {
        for (const auto& object : part.objects)
            object->setHasBeenReturned(false);
    }
}

CTokObject_PKCS15* ObjectDirectory::Find(CK_OBJECT_HANDLE handle) {
    for (const Part& part : m_parts) {
        for (const auto& object : part.objects) {
            if (object->getObjectHandle() == handle)
                return object.get();
        }
    }
    return nullptr;
}

// Whether its entry was read since other processes have changed something.
bool ObjectDirectory::IsRead(const CTokObject_PKCS15& object) {
    const std::vector<CEFInfo>& files = Files(object.getObjectClass());
    // The read marks alone don't suffice: after SynchroniseLocalCache the old file list, marks
    // included, stays until GetEFList replaces it. Until then m_isListed makes each object count
    // as unread.
    return m_isListed && std::any_of(files.begin(), files.end(), [&](const CEFInfo& file) {
               return file.getHasBeenRead() && file.getPath() == object.getCurrentFileRef().path;
           });
}

CTokObject_PKCS15* ObjectDirectory::GetObjectFromHandle(CK_OBJECT_HANDLE handle) {
    CTokObject_PKCS15* const known = Find(handle);
    if (known != nullptr && IsRead(*known))
        return known;
    // A handle doesn't tell its class, so all classes are read. Their results aren't looked at:
    // what counts is whether Find has the object afterwards.
    for (CK_OBJECT_CLASS each = 0; each < m_parts.size(); ++each)
        ReadAll(each);
    return Find(handle);
}

void ObjectDirectory::SynchroniseLocalCache(const std::vector<SObjRefEntry>& entries) {
    // The next GetEFList makes new lists. Public numbers go, too, since another process may have
    // put a new key at the same reference.
    m_isListed = false;
    m_publicKeys.clear();
    for (Part& part : m_parts) {
        // The predicate, which list::remove_if calls once for each object, does two things:
        // objects without an entry under their handle go, and the others are brought up to date by
        // UpdateObject.
        part.objects.remove_if([&](const auto& object) {
            const auto entry =
                std::find_if(entries.begin(), entries.end(), [&](const SObjRefEntry& each) {
                    return each.handle == object->getObjectHandle();
                });
            if (entry != entries.end())
                UpdateObject(*entry, *object);
            return entry == entries.end();
        });
    }
}

bool ObjectDirectory::FindChanged(const ByteVector& file, SObjRefEntry& entry) {
    CTokObject_PKCS15* const object = Find(entry.handle);
    if (object == nullptr)
        return false;
    const EntryFile entries(file);
    int found = 0;
    for (const EntryFile::Entry& each : entries.Entries()) {
        const auto other = entries.IsCurrent(each)
                               ? CTokObject_PKCS15::Read(entry.objectClass, *this, entries.At(each))
                               : nullptr;
        if (other == nullptr || !object->IsSame(*other))
            continue;
        ++found;
        entry.offset = each.offset;
        entry.length = each.length;
        entry.checksum = other->getObjectChecksum();
    }
    // When two entries pass for the object, nobody can tell which is meant, and the answer is
    // false. `entry` has been overwritten by then, so callers may use it only after true.
    return found == 1;
}

bool ObjectDirectory::IsReplaced(CK_OBJECT_HANDLE handle) {
    CTokObject_PKCS15* const object = Find(handle);
    return object != nullptr && object->IsReplaced();
}

// ---- Changes ----

const EntryFile::Entry* ObjectDirectory::FindEntry(const EntryFile& entries, const CEFInfo& file,
                                                   const CTokObject_PKCS15& object) {
    const SFileReference& place = object.getCurrentFileRef();
    const EntryFile::Entry* const entry =
        place.path == file.getPath() ? FindOriginal(entries, place.offset) : nullptr;
    // The offset alone proves nothing: another program may have put a different entry there. So
    // the bytes must fit the object, too.
    return entry != nullptr && object.IsDescribedBy(entries.At(*entry)) ? entry : nullptr;
}

CTokObject_PKCS15& ObjectDirectory::Add(CK_OBJECT_CLASS objectClass, const CEFInfo& file,
                                        int offset, const ByteVectorBase& encoding) {
    auto object = CTokObject_PKCS15::Read(objectClass, *this, encoding);
    // The encoding comes from our own Encode and not from the card, so it must be readable.
    VC::Require(object != nullptr);
    Place(*object, file, offset, encoding.size());
    return *At(objectClass).objects.emplace_back(std::move(object));
}

void ObjectDirectory::Remove(const CTokObject_PKCS15& object) {
    // Compared by address, as a new object has no handle yet. The object is destroyed here, and
    // the caller's reference with it.
    At(object.getObjectClass()).objects.remove_if([&](const auto& each) {
        return each.get() == &object;
    });
}

CK_RV ObjectDirectory::ChangeEntries(CK_OBJECT_CLASS objectClass, CEFInfo& file,
                                     const std::function<CK_RV(EntryFile&)>& work,
                                     std::list<CTokObject*>& moved) {
    // Done even if the change fails: a new key may already stand in a place whose old numbers are
    // kept here.
    m_publicKeys.clear();
    return m_files.ChangeEntries(file, [&](EntryFile& entries) {
        // Objects that another user's program has moved aren't where they were read.
        std::vector<std::pair<CTokObject_PKCS15*, int>> objects;
        // The offsets are noted before `work` runs, because FindOriginal later asks for the place
        // that an entry had before the change.
        for (const auto& object : At(objectClass).objects) {
            if (FindEntry(entries, file, *object) != nullptr)
                objects.emplace_back(object.get(), object->getCurrentFileRef().offset);
        }
        const CK_RV rv = work(entries);
        // An object read at offset 120 whose entry was pushed on by 6 bytes is found by its
        // original 120 and gets 126. This is done after a failure, too, as `work` may have changed
        // some entries before it.
        for (const auto& [object, offset] : objects) {
            const EntryFile::Entry* const entry = FindOriginal(entries, offset);
            // The entry was removed. The object itself stays until somebody calls Remove.
            if (entry == nullptr)
                continue;
            const bool isChanged = !object->IsDescribedBy(entries.At(*entry));
            if (isChanged)
                object->TakeEntry(entries.At(*entry));
            if (isChanged || entry->offset != offset) {
                object->setCurrentFileRef({file.getPath(), entry->offset, entry->length});
                moved.push_back(object);
            }
        }
        return rv;
    });
}

// ---- What objects ask for ----

std::optional<ByteVector> ObjectDirectory::ReadValue(const SFileReference& place) {
    if (place.path.empty())
        return std::nullopt;
    CEFInfo file(place.path);
    ByteVector value;
    if (m_files.ReadEFPart(file, place.offset, place.length, value) != CKR_OK)
        return std::nullopt;
    CTokFactory::getInstance().getTokObjectManager().CheckLook(m_token);
    return value;
}

std::optional<ByteVector> ObjectDirectory::ReadElement(const SFileReference& place) {
    // Offset 0 with a negative length means the whole file, which is read as a file of entries.
    // Anything else is a plain range for ReadValue.
    if (place.offset != 0 || place.length >= 0)
        return ReadValue(place);
    CEFInfo file(place.path);
    ByteVector value;
    if (m_files.ReadEntries(file, value) != CKR_OK)
        return std::nullopt;
    CTokFactory::getInstance().getTokObjectManager().CheckLook(m_token);
    return value;
}

CObjCertificates_PKCS15* ObjectDirectory::FindCertificate(const ByteVectorBase& id) {
    for (const auto& object : Objects(CKO_CERTIFICATE)) {
        // An empty ID would fit each certificate without one, so it finds nothing. Only
        // certificates that were read are looked at; callers do ReadAll before.
        if (!id.empty() && BytesOf(object->Entry().Certificate().id) == id)
            return static_cast<CObjCertificates_PKCS15*>(object.get());
    }
    return nullptr;
}

std::optional<ByteVector> ObjectDirectory::FindSubject(const ByteVectorBase& id) {
    CK_RV rv = ReadAll(CKO_CERTIFICATE);
    ByteVector subject;
    // A failure of ReadAll counts only when the certificate isn't found. When all were read and
    // none has this ID, the answer is an empty subject, in contrast to nullopt for one that isn't
    // known.
    if (CObjCertificates_PKCS15* const certificate = FindCertificate(id))
        rv = certificate->GetAttributeValue(CKA_SUBJECT, subject);
    return rv == CKR_OK ? std::optional(subject) : std::nullopt;
}

const ByteVector& ObjectDirectory::AskPublicNumber(PublicNumber number, unsigned char reference) {
    // `number` picks the modulus or the exponent, so both share this code. The reference that is
    // returned holds until m_publicKeys is cleared; further keys in the map don't disturb it.
    ByteVector& known = m_publicKeys[reference].*number;
    // An empty answer isn't remembered as such: the card is asked again the next time.
    if (known.empty())
        known = WithoutLeadingZeros(number == &RsaPublicKey::modulus
                                        ? ReadModulus(m_files.Card(), reference)
                                        : ReadExponent(m_files.Card(), reference));
    return known;
}

ByteVector ObjectDirectory::AskModulus(unsigned char reference) {
    return AskPublicNumber(&RsaPublicKey::modulus, reference);
}

// The card's own key counts: its certificate may be that of the key before, until there is a new
// one.
std::optional<ByteVector> ObjectDirectory::ReadPublicNumber(PublicNumber number,
                                                            unsigned char reference,
                                                            const ByteVectorBase& id) {
    const ByteVector& known = AskPublicNumber(number, reference);
    if (!known.empty())
        return known;
    ReadAll(CKO_CERTIFICATE);
    CObjCertificates_PKCS15* const certificate = FindCertificate(id);
    const auto key = certificate != nullptr ? certificate->ReadPublicKey() : std::nullopt;
    // An exponent from a certificate counts only if its modulus is that of the card's key. The
    // inner call asks for the modulus, for which this check is skipped, so it goes no deeper than
    // one step. If the card doesn't tell its modulus either, both come from the same certificate
    // and agree.
    const bool isOther = number != &RsaPublicKey::modulus && key &&
                         ReadPublicNumber(&RsaPublicKey::modulus, reference, id) != key->modulus;
    return key && !isOther ? std::optional((*key).*number) : std::nullopt;
}
