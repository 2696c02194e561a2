#include "TokenPKCS15/Classes/CardRoom.h"

#include "CoreLib/CardFrameworkException.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <map>
#include <string>
#include <utility>

using VC::ByteVector;
using VC::ByteVectorBase;

namespace {

// Readers take it for a record that says nothing.
ByteVector HeadOfGap() {
    return ByteVector("3002 0400", 0);
}

bool IsFor(const CUnusedSpace& space, bool isPrivate) {
    return !space.area.path.empty() && (space.authId != 0) == isPrivate;
}

CUnusedSpace KeyPlace(int reference, unsigned char authId = 0) {
    CUnusedSpace place;
    place.authId = authId;
    place.keyReference = static_cast<unsigned char>(reference);
    return place;
}

std::vector<ByteVector> ElementsOf(const EntryFile& file) {
    std::vector<ByteVector> elements;
    for (const EntryFile::Entry& entry : file.Entries()) {
        if (file.IsCurrent(entry))
            elements.emplace_back(file.At(entry));
    }
    return elements;
}

void RemoveCommon(std::vector<ByteVector>& a, std::vector<ByteVector>& b) {
    for (auto next = a.begin(); next != a.end();) {
        const auto same = std::find(b.begin(), b.end(), *next);
        if (same == b.end()) {
            ++next;
        } else {
            b.erase(same);
            next = a.erase(next);
        }
    }
}

void Remove(const std::vector<CUnusedSpace>& used, CEFUnusedSpace& spaces) {
    for (const CUnusedSpace& each : used)
        spaces.removeUnusedSpace(each);
}

int OffsetOf(const EntryFile& file, const ByteVectorBase& element) {
    for (const EntryFile::Entry& entry : file.Entries()) {
        if (file.IsCurrent(entry) && file.At(entry) == element)
            return entry.offset;
    }
    return -1;
}

// Whatever ends it on the way, the file lists no less than before or after the change: nothing goes
// before all else is there. Only a full file must lose a record before it can get another.
CK_RV Rewrite(EntryFile& file, const ByteVector& wanted) {
    CK_RV rv = file.ReplaceAll(wanted);
    if (rv != CKR_DEVICE_MEMORY)
        return rv;
    rv = CKR_OK;
    std::vector<ByteVector> old = ElementsOf(file);
    std::vector<ByteVector> added = ElementsOf(EntryFile(wanted));
    RemoveCommon(old, added);
    while (!added.empty() && rv == CKR_OK) {
        const bool isLast = added.size() == 1 && !old.empty();
        rv = isLast ? file.Replace(OffsetOf(file, old.back()), added.back())
                    : file.Append(added.back());
        const bool isFull = rv == CKR_DEVICE_MEMORY && !old.empty();
        if (isFull)
            rv = file.Remove(OffsetOf(file, old.back()));
        else
            added.pop_back();
        if (isLast || isFull)
            old.pop_back();
    }
    for (; !old.empty() && rv == CKR_OK; old.pop_back())
        rv = file.Remove(OffsetOf(file, old.back()));
    return rv;
}

} // namespace

// ---- The list ----

CK_RV CardRoom::InitUnusedSpace() {
    CEFInfo file = m_directory.FileOf(kUnusedSpaceFile);
    ByteVector content;
    const CK_RV rv = m_files.ReadEntries(file, content);
    if (rv != CKR_OK)
        return rv;
    m_isLoaded = true;
    return m_spaces.Decode(content) ? CKR_OK : TOK_RESULT(CKR_FUNCTION_FAILED);
}

CK_RV CardRoom::UpdateEFUnusedSpace() {
    CEFInfo file = m_directory.FileOf(kUnusedSpaceFile);
    const auto rewrite = [&](EntryFile& entries) -> CK_RV {
        // FindSpace finds again what the file has no room for.
        while (m_spaces.Encode().size() > file.getFileSize()) {
            const auto dropped = m_spaces.takeSmallest();
            if (!dropped)
                return CKR_OK;
            WipeUnused(*dropped);
        }
        return Rewrite(entries, m_spaces.Encode());
    };
    const CK_RV rv = m_files.ChangeEntries(file, rewrite, HeadOfGap());
    m_isLoaded = rv == CKR_OK;
    return rv;
}

const std::list<CUnusedSpace>& CardRoom::Spaces() {
    std::vector<CUnusedSpace> used;
    if (!m_isLoaded)
        InitUnusedSpace();
    if (m_spaces.hasSpacesToWipe()) { // their entries may still be there
        ReadValuePlaces(used);
        for (CUnusedSpace& each : m_spaces.takeSpacesToWipe()) {
            each.isToWipe = false;
            m_spaces.addUnusedSpace(each);
        }
        Remove(used, m_spaces);
    }
    return m_spaces.getUnusedSpaceList();
}

CK_ULONG CardRoom::FreeSpace(bool isPrivate) {
    CK_ULONG bytes = 0;
    for (const CUnusedSpace& each : Spaces()) {
        if (IsFor(each, isPrivate) && each.area.offset < kReach)
            bytes += static_cast<CK_ULONG>(std::min(each.end(), kReach) - each.area.offset);
    }
    return bytes;
}

// Up to the end of the last free part.
CK_ULONG CardRoom::TotalSpace(bool isPrivate) {
    const CUnusedSpace* last = nullptr;
    for (const CUnusedSpace& each : Spaces()) {
        if (IsFor(each, isPrivate) && (last == nullptr || each.area.offset > last->area.offset))
            last = &each;
    }
    return last != nullptr ? static_cast<CK_ULONG>(std::min(last->end(), kReach)) : 0;
}

// ---- Values ----

// Whatever entries say, there are no values in the card's lists, and no room for any.
void CardRoom::RemoveLists(CEFUnusedSpace& spaces) {
    for (const CEFInfo& list : m_directory.Lists()) {
        CUnusedSpace whole;
        whole.area = {list.getPath(), 0, kLongestFile};
        spaces.removeUnusedSpace(whole);
    }
}

CK_RV CardRoom::ReadValuePlaces(std::vector<CUnusedSpace>& used) {
    CK_RV rv = m_directory.GetEFList();
    for (const CK_OBJECT_CLASS objectClass : {CKO_CERTIFICATE, CKO_DATA}) {
        if (rv == CKR_OK)
            rv = m_directory.ForEachEntry(objectClass, [&](const DirectoryEntry& entry) {
                CUnusedSpace& place = used.emplace_back();
                place.area = entry.ValuePlace();
                Measure(place.area);
            });
    }
    return rv;
}

// A value may have the rest of its file.
void CardRoom::Measure(SFileReference& area) {
    CEFInfo file(area.path);
    if (area.length < 0 && m_files.Select(file) == CKR_OK)
        area.length = file.getFileSize() - area.offset;
    Limit(area);
}

// The list may say of a file what isn't true, such as that all may read what is private.
CEFUnusedSpace CardRoom::UsableSpaces(unsigned char userPin) {
    std::map<std::string, CEFInfo> files;
    CEFUnusedSpace usable;
    for (CUnusedSpace each : m_spaces.getUnusedSpaceList()) {
        SFileReference& area = each.area;
        if (area.path.empty() || each.isToWipe)
            continue;
        const auto [known, isNew] = files.try_emplace(area.path.ToString(), area.path);
        CEFInfo& file = known->second;
        if (isNew && m_files.Select(file) != CKR_OK)
            file = CEFInfo();
        area.length = std::min(area.length, file.getFileSize() - area.offset);
        if (each.authId == 0 && file.getIsPrivate())
            each.authId = userPin;
        if (area.length > 0 && !file.getIsWriteProtected())
            usable.addUnusedSpace(each);
    }
    return usable;
}

CK_RV CardRoom::FindSpace(bool isPrivate, int size, unsigned char userPin, SFileReference& place) {
    std::vector<CUnusedSpace> used;
    CK_RV rv = WipeReleased(used);
    if (rv != CKR_OK)
        return rv;
    auto found = UsableSpaces(userPin).findUnusedSpace(isPrivate, size);
    if (!found) {
        FindLostSpace(used, isPrivate, userPin);
        found = UsableSpaces(userPin).findUnusedSpace(isPrivate, size);
        if (!found)
            return TOK_RESULT(CKR_DEVICE_MEMORY);
        Release({*found}); // half a value would hide it for good
        rv = UpdateEFUnusedSpace();
        if (rv != CKR_OK)
            return rv;
    }
    place = found->area;
    if (size == 0) // an entry without an offset and a length has the whole file
        place.offset = std::max(place.offset, 1);
    return CKR_OK;
}

CK_RV CardRoom::ReleaseSpace(const std::vector<SFileReference>& areas, unsigned char authId) {
    std::vector<CUnusedSpace> released;
    for (const SFileReference& area : areas) {
        CUnusedSpace& space = released.emplace_back();
        space.area = area;
        space.authId = authId;
        Measure(space.area);
    }
    const CK_RV rv = InitUnusedSpace();
    if (rv != CKR_OK)
        return rv;
    Release(released);
    return UpdateEFUnusedSpace();
}

void CardRoom::Release(const std::vector<CUnusedSpace>& places) {
    CEFUnusedSpace released;
    for (CUnusedSpace each : places) {
        each.isToWipe = true;
        if (each.area.length != 0)
            released.addUnusedSpace(each);
    }
    RemoveLists(released);
    for (const CUnusedSpace& each : released.getUnusedSpaceList()) {
        m_spaces.removeUnusedSpace(each);
        m_spaces.addUnusedSpace(each);
    }
}

CK_RV CardRoom::WipeReleased() {
    std::vector<CUnusedSpace> used;
    return WipeReleased(used);
}

// Here also ends what another change has begun.
CK_RV CardRoom::WipeReleased(std::vector<CUnusedSpace>& used) {
    CK_RV rv = InitUnusedSpace();
    if (rv == CKR_OK)
        rv = ReadValuePlaces(used);
    if (rv != CKR_OK)
        return rv;
    const ByteVector before = m_spaces.Encode();
    Remove(used, m_spaces);
    RemoveLists(m_spaces);
    for (CUnusedSpace& released : m_spaces.takeSpacesToWipe()) {
        if (rv == CKR_OK)
            rv = Wipe(released);
        if (released.area.length != 0)
            m_spaces.addUnusedSpace(released);
    }
    return rv == CKR_OK && m_spaces.Encode() != before ? UpdateEFUnusedSpace() : rv;
}

// What nobody can change now waits for a later time.
CK_RV CardRoom::Wipe(CUnusedSpace& space) {
    SFileReference& area = space.area;
    CEFInfo file(area.path);
    if (m_files.Select(file) != CKR_OK || file.getIsWriteProtected())
        return CKR_OK;
    area.length = std::clamp(area.length, 0, std::max(file.getFileSize() - area.offset, 0));
    const int end = std::min(space.end(), kReach);
    ByteVector value;
    CK_RV rv = CKR_OK;
    if (end > area.offset)
        rv = m_files.ReadEFPart(file, area.offset, end - area.offset, value);
    for (int done = 0; done < value.size() && rv == CKR_OK; done += CardFiles::kLongestWrite) {
        const int length = std::min(value.size() - done, CardFiles::kLongestWrite);
        const auto zeros = ByteVector::Zeros(length);
        if (ByteVectorBase(value.begin() + done, length) != zeros)
            rv = m_files.UpdateEFPart(file, area.offset + done, zeros);
    }
    space.isToWipe = rv != CKR_OK;
    return rv;
}

// A value that never got its entry would hide from FindLostSpace that the space is free.
void CardRoom::WipeUnused(const CUnusedSpace& space) {
    std::vector<CUnusedSpace> used;
    if (ReadValuePlaces(used) != CKR_OK)
        return;
    CEFUnusedSpace parts;
    parts.addUnusedSpace(space);
    Remove(used, parts);
    for (CUnusedSpace part : parts.getUnusedSpaceList())
        Wipe(part);
}

// ---- What the card has lost ----

// Those of the application in which it has values or room for them, each as a whole.
std::vector<CUnusedSpace> CardRoom::ValueFiles(const std::vector<CUnusedSpace>& used,
                                               unsigned char userPin) {
    constexpr int kFolder = 4;
    const ByteVector folder = m_directory.FileOf(kUnusedSpaceFile).getPath().substr(0, kFolder);
    std::vector<ByteVector> others;
    for (const CEFInfo& list : m_directory.Lists())
        others.push_back(list.getPath());
    for (const CK_OBJECT_CLASS objectClass : {CKO_PUBLIC_KEY, CKO_PRIVATE_KEY})
        m_directory.ForEachEntry(objectClass, [&](const DirectoryEntry& entry) {
            others.push_back(CEFInfo(BytesOf(entry.Key().path)).getPath());
        });
    std::vector<CUnusedSpace> places = used;
    places.insert(places.end(), m_spaces.getUnusedSpaceList().begin(),
                  m_spaces.getUnusedSpaceList().end());
    std::vector<CUnusedSpace> files;
    for (const CUnusedSpace& place : places) {
        CEFInfo file(place.area.path);
        if (file.getPath().substr(0, kFolder) != folder ||
            std::find(others.begin(), others.end(), file.getPath()) != others.end())
            continue;
        others.push_back(file.getPath());
        if (m_files.Select(file) != CKR_OK || file.getIsWriteProtected() ||
            (file.getIsPrivate() && userPin == 0))
            continue;
        CUnusedSpace& whole = files.emplace_back();
        whole.area = {file.getPath(), 0, std::min(file.getFileSize(), kReach)};
        whole.authId = file.getIsPrivate() ? userPin : 0;
    }
    return files;
}

bool CardRoom::IsEmpty(const SFileReference& area) {
    CEFInfo file(area.path);
    ByteVector value;
    return m_files.ReadEFPart(file, area.offset, area.length, value) == CKR_OK &&
           std::all_of(value.begin(), value.end(), [](unsigned char byte) { return byte == 0; });
}

// Only what was wiped: it might be somebody's who tells nobody.
void CardRoom::FindLostSpace(const std::vector<CUnusedSpace>& used, bool isPrivate,
                             unsigned char userPin) {
    if (!m_directory.KnowsAllEntries())
        return;
    CEFUnusedSpace lost;
    for (const CUnusedSpace& file : ValueFiles(used, userPin)) {
        if ((file.authId != 0) == isPrivate)
            lost.addUnusedSpace(file);
    }
    Remove(used, lost);
    for (const CUnusedSpace& known : m_spaces.getUnusedSpaceList())
        lost.removeUnusedSpace(known);
    for (const CUnusedSpace& each : lost.getUnusedSpaceList()) {
        if (IsEmpty(each.area))
            m_spaces.addUnusedSpace(each);
    }
}

CK_RV CardRoom::ReleaseAll(unsigned char userPin) {
    std::vector<CUnusedSpace> released;
    std::list<CObjKeyContainer> places;
    std::multiset<int> keys;
    CK_RV rv = InitUnusedSpace();
    if (rv == CKR_OK)
        rv = ReadValuePlaces(released);
    if (rv == CKR_OK)
        rv = ReadContainers(places);
    if (rv == CKR_OK)
        rv = ReadKeyReferences(CKO_PRIVATE_KEY, keys);
    if (rv != CKR_OK)
        return rv;
    for (CUnusedSpace& each : released) {
        CEFInfo file(each.area.path);
        m_files.Select(file);
        each.authId = file.getIsPrivate() ? userPin : 0;
    }
    const bool knowsAll = m_directory.KnowsAllEntries();
    if (knowsAll) {
        const std::vector<CUnusedSpace> files = ValueFiles(released, userPin);
        released.insert(released.end(), files.begin(), files.end());
    }
    Release(released);
    for (const CObjKeyContainer& place : places) {
        if (knowsAll || keys.count(place.reference) != 0)
            m_spaces.addUnusedSpace(KeyPlace(place.reference, place.isPrivate ? userPin : 0));
    }
    return UpdateEFUnusedSpace();
}

// ---- Keys ----

CK_RV CardRoom::ReadContainers(std::list<CObjKeyContainer>& containers) {
    CEFInfo file = m_directory.FileOf(kKeyContainersFile);
    ByteVector content;
    const CK_RV rv = m_files.ReadEntries(file, content);
    const EntryFile entries(std::move(content));
    for (const EntryFile::Entry& each : entries.Entries()) {
        const auto entry = DirectoryEntry::Decode(CKO_PRIVATE_KEY, entries.At(each));
        if (entry == nullptr)
            continue;
        const KeyInfoRecord& key = entry->Key();
        containers.push_front({static_cast<unsigned char>(std::max(key.keyReference, 0)),
                               static_cast<int>(key.modulusLength), key.usage,
                               entry->Common().authId.length != 0,
                               entry->Common().userConsent == 1});
    }
    return rv;
}

bool CardRoom::IsUnused(const CObjKeyContainer& container) const {
    const std::list<CUnusedSpace>& spaces = m_spaces.getUnusedSpaceList();
    return std::any_of(spaces.begin(), spaces.end(), [&](const CUnusedSpace& space) {
        return space.isKeyPlace() && space.keyReference == container.reference;
    });
}

CK_RV CardRoom::getKeyContainers(std::list<CK_KEY_EXT_INFO>& infos) {
    using Info = CK_KEY_EXT_INFO;
    std::list<CObjKeyContainer> containers;
    std::multiset<int> used; // which a deletion that was broken off has released
    const CK_RV rv = ReadContainers(containers);
    ReadKeyReferences(CKO_PRIVATE_KEY, used);
    Spaces();
    for (const CObjKeyContainer& container : containers) {
        const bool onlySigns = (container.usage & (KEY_DECRYPTS | KEY_UNWRAPS)) == 0;
        Info& info = infos.emplace_back();
        info.ulKeySize = static_cast<CK_ULONG>(container.modulusLength);
        info.bSign = (container.usage & KEY_SIGNS) != 0;
        info.bDecrypt = (container.usage & KEY_DECRYPTS) != 0;
        info.bKeyCode = !container.isPrivate                  ? Info::RsaPublic
                        : container.needsConsent && onlySigns ? Info::RsaConsent
                                                              : Info::RsaPrivate;
        info.bKeyBits = IsUnused(container) && used.count(container.reference) == 0
                            ? Info::IsThere
                            : Info::IsThere | Info::HasKey;
    }
    return rv;
}

CK_RV CardRoom::ReadKeyReferences(CK_OBJECT_CLASS objectClass, std::multiset<int>& used) {
    return m_directory.ForEachEntry(
        objectClass, [&](const DirectoryEntry& entry) { used.insert(entry.Key().keyReference); });
}

CK_RV CardRoom::FreeKeyPlaces(unsigned char exception, std::list<CObjKeyContainer>& places) {
    std::multiset<int> privateKeys;
    std::multiset<int> publicKeys;
    CK_RV rv = InitUnusedSpace();
    if (rv == CKR_OK)
        rv = ReadContainers(places);
    if (rv == CKR_OK)
        rv = ReadKeyReferences(CKO_PUBLIC_KEY, publicKeys);
    if (rv == CKR_OK)
        rv = ReadKeyReferences(CKO_PRIVATE_KEY, privateKeys);
    publicKeys.erase(exception);
    for (const int reference : privateKeys)
        m_spaces.removeUnusedSpace(KeyPlace(reference));
    places.remove_if([&](const CObjKeyContainer& place) {
        return publicKeys.count(place.reference) != 0 || !IsUnused(place);
    });
    return rv;
}

CK_RV CardRoom::ReleaseKeyPlace(unsigned char reference, unsigned char authId) {
    std::multiset<int> used;
    CK_RV rv = ReadKeyReferences(CKO_PRIVATE_KEY, used);
    if (rv != CKR_OK || used.count(reference) > 1)
        return rv;
    rv = InitUnusedSpace();
    if (rv != CKR_OK)
        return rv;
    m_spaces.addUnusedSpace(KeyPlace(reference, authId));
    return UpdateEFUnusedSpace();
}

// ---- Both ----

CK_RV CardRoom::NoteUse(const CUnusedSpace& used) {
    m_spaces.removeUnusedSpace(used);
    return UpdateEFUnusedSpace();
}

void CardRoom::DumpUnusedSpaces() try {
    constexpr int kNeeded =
        vex_log_param_tag::LevelBit(VEX_LOG_DEBUG) | vex_log_param_tag::LevelBit(VEX_LOG_CRITICAL);
    vex_log_param_tag settings;
    if (!IsLogging() || !g_pLoggerTokenPKCS15.load()->GetLogParams(&settings) ||
        (settings.levels & kNeeded) != kNeeded)
        return;
    SCU::ResponseApdu response;
    const auto isRefused = [&](const char* command) {
        if (!response.IsSuccess())
            TOK_TRACE("[DumpUnusedSpaces] %s failed (%04X)", command, response.GetSw());
        return !response.IsSuccess();
    };
    const ByteVector path = m_directory.FileOf(kUnusedSpaceFile).getShortPath();
    m_files.Card().SelectFileByPathFromRoot(path, response);
    if (isRefused("SelectFile"))
        return;
    m_files.Card().ReadBinary(static_cast<unsigned short>(0), static_cast<unsigned short>(0),
                              response);
    if (!isRefused("ReadBinary"))
        TOK_TRACE("[DumpUnusedSpaces]: %s", response.GetData().ToString().c_str());
} catch (const VC::CardFrameworkException&) { // the change that it is for meets it, too
}
