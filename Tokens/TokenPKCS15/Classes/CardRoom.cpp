#include "TokenPKCS15/Classes/CardRoom.h"

#include "CoreLib/CardFrameworkException.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <utility>

using VC::ByteVector;
using VC::ByteVectorBase;

namespace {

constexpr char kUnusedSpace[] = "5033";
constexpr char kKeyContainers[] = "5034";

// Readers take it for a record that says nothing.
ByteVector HeadOfGap() {
    return ByteVector("3002 0400", 0);
}

bool IsFor(const CUnusedSpace& space, bool isPrivate) {
    return !space.area.path.empty() && (space.authId != 0) == isPrivate;
}

std::vector<ByteVector> ElementsOf(const EntryFile& file) {
    std::vector<ByteVector> elements;
    for (const EntryFile::Entry& entry : file.Entries()) {
        if (!entry.isGap)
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
        if (!entry.isGap && file.At(entry) == element)
            return entry.offset;
    }
    return -1;
}

// Whatever ends it on the way, the file lists no less than before or after the change.
CK_RV Rewrite(EntryFile& file, const ByteVector& wanted) {
    std::vector<ByteVector> old = ElementsOf(file);
    std::vector<ByteVector> added = ElementsOf(EntryFile(wanted, 0, nullptr));
    RemoveCommon(old, added);
    CK_RV rv = CKR_OK;
    for (; added.size() > old.size() && rv == CKR_OK; added.pop_back())
        rv = file.Append(added.back());
    for (; !added.empty() && rv == CKR_OK; added.pop_back(), old.pop_back())
        rv = file.Replace(OffsetOf(file, old.back()), added.back());
    for (; !old.empty() && rv == CKR_OK; old.pop_back())
        rv = file.Remove(OffsetOf(file, old.back()));
    return rv;
}

} // namespace

// ---- The list ----

CK_RV CardRoom::InitUnusedSpace() {
    CEFInfo file = m_directory.FileOf(kUnusedSpace);
    ByteVector content(0);
    const CK_RV rv = m_files.ReadEntries(file, content);
    if (rv != CKR_OK)
        return rv;
    m_isLoaded = true;
    return m_spaces.Decode(content) ? CKR_OK : TOK_RESULT(CKR_FUNCTION_FAILED);
}

CK_RV CardRoom::UpdateEFUnusedSpace() {
    CEFInfo file = m_directory.FileOf(kUnusedSpace);
    const ByteVector wanted = m_spaces.Encode();
    const CK_RV rv = m_files.ChangeEntries(
        file, [&](EntryFile& entries) { return Rewrite(entries, wanted); }, HeadOfGap());
    m_isLoaded = rv == CKR_OK;
    return rv;
}

const std::list<CUnusedSpace>& CardRoom::Spaces() {
    if (!m_isLoaded)
        InitUnusedSpace();
    return m_spaces.getUnusedSpaceList();
}

CK_ULONG CardRoom::FreeSpace(bool isPrivate) {
    CK_ULONG bytes = 0;
    for (const CUnusedSpace& each : Spaces()) {
        if (IsFor(each, isPrivate))
            bytes += static_cast<CK_ULONG>(each.area.length);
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
    return last != nullptr ? static_cast<CK_ULONG>(last->end()) : 0;
}

// ---- Values ----

// Whatever entries say, there are no values in the card's lists.
CK_RV CardRoom::ReadValuePlaces(std::vector<CUnusedSpace>& used) {
    CK_RV rv = m_directory.GetEFList();
    for (const CEFInfo& list : m_directory.Lists()) {
        CUnusedSpace& whole = used.emplace_back();
        whole.area = {list.getPath(), 0, kLongestFile};
    }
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

CK_RV CardRoom::FindSpace(bool isPrivate, int size, SFileReference& place) {
    std::vector<CUnusedSpace> used;
    CK_RV rv = InitUnusedSpace();
    if (rv == CKR_OK)
        rv = ReadValuePlaces(used);
    if (rv != CKR_OK)
        return rv;
    Remove(used, m_spaces);
    const auto found = m_spaces.findUnusedSpace(isPrivate, size);
    if (!found)
        return TOK_RESULT(CKR_DEVICE_MEMORY);
    place = found->area;
    if (size == 0) // an entry without an offset and a length has the whole file
        place.offset = std::max(place.offset, 1);
    return CKR_OK;
}

CK_RV CardRoom::GiveBackSpace(const SFileReference& area, unsigned char authId) {
    CUnusedSpace unused;
    unused.area = area;
    unused.authId = authId;
    Measure(unused.area);
    std::vector<CUnusedSpace> used;
    CK_RV rv = ReadValuePlaces(used);
    CEFUnusedSpace parts;
    parts.addUnusedSpace(unused);
    Remove(used, parts);
    for (const CUnusedSpace& part : parts.getUnusedSpaceList()) {
        if (rv == CKR_OK)
            rv = m_files.UpdateEFPart(CEFInfo(part.area.path), part.area.offset,
                                      ByteVector(static_cast<unsigned char>(0), part.area.length));
    }
    if (rv == CKR_OK)
        rv = InitUnusedSpace();
    if (rv != CKR_OK)
        return rv;
    Remove(used, m_spaces);
    for (const CUnusedSpace& part : parts.getUnusedSpaceList())
        m_spaces.addUnusedSpace(part);
    return UpdateEFUnusedSpace();
}

// ---- Keys ----

CK_RV CardRoom::ReadContainers(std::list<CObjKeyContainer>& containers) {
    CEFInfo file = m_directory.FileOf(kKeyContainers);
    ByteVector content(0);
    const CK_RV rv = m_files.ReadEntries(file, content);
    const EntryFile entries(std::move(content), 0, nullptr);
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

CK_RV CardRoom::getKeyContainers(std::list<CK_KEY_CONT_INFO>& infos) {
    enum Protection : unsigned char { ByPin = 1, None = 2, ByPinEachTime = 6 };
    constexpr unsigned char kIsThere = 1;
    constexpr unsigned char kHasKey = 2;
    std::list<CObjKeyContainer> containers;
    const CK_RV rv = ReadContainers(containers);
    Spaces();
    for (const CObjKeyContainer& container : containers) {
        const bool onlySigns = (container.usage & (KeyUsage::Decrypts | KeyUsage::Unwraps)) == 0;
        CK_KEY_CONT_INFO& info = infos.emplace_back();
        info.modulusLength = static_cast<std::uint64_t>(container.modulusLength);
        info.canSign = (container.usage & KeyUsage::Signs) != 0;
        info.canDecrypt = (container.usage & KeyUsage::Decrypts) != 0;
        info.usage = !container.isPrivate                  ? None
                     : container.needsConsent && onlySigns ? ByPinEachTime
                                                           : ByPin;
        info.state = IsUnused(container) ? kIsThere : kIsThere | kHasKey;
    }
    return rv;
}

CK_RV CardRoom::ReadKeyReferences(CK_OBJECT_CLASS objectClass, std::set<int>& used) {
    return m_directory.ForEachEntry(
        objectClass, [&](const DirectoryEntry& entry) { used.insert(entry.Key().keyReference); });
}

CK_RV CardRoom::FreeKeyPlaces(unsigned char exception, std::list<CObjKeyContainer>& places) {
    std::set<int> used;
    CK_RV rv = InitUnusedSpace();
    if (rv == CKR_OK)
        rv = ReadContainers(places);
    if (rv == CKR_OK)
        rv = ReadKeyReferences(CKO_PUBLIC_KEY, used);
    used.erase(exception);
    if (rv == CKR_OK)
        rv = ReadKeyReferences(CKO_PRIVATE_KEY, used);
    places.remove_if([&](const CObjKeyContainer& place) {
        return used.count(place.reference) != 0 || !IsUnused(place);
    });
    return rv;
}

CK_RV CardRoom::FreeUnusedKeyContainer(unsigned char reference, unsigned char authId) {
    CUnusedSpace place;
    place.authId = authId;
    place.keyReference = reference;
    std::set<int> used;
    CK_RV rv = ReadKeyReferences(CKO_PRIVATE_KEY, used);
    if (rv != CKR_OK || used.count(reference) != 0)
        return rv;
    rv = InitUnusedSpace();
    if (rv != CKR_OK)
        return rv;
    m_spaces.addUnusedSpace(place);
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
    const ByteVector path = m_directory.FileOf(kUnusedSpace).getShortPath();
    m_files.Card().SelectFileByPathFromRoot(path, response);
    if (isRefused("SelectFile"))
        return;
    m_files.Card().ReadBinary(static_cast<unsigned short>(0), static_cast<unsigned short>(0),
                              response);
    if (!isRefused("ReadBinary"))
        TOK_TRACE("[DumpUnusedSpaces]: %s", response.GetData().ToString().c_str());
} catch (const VC::CardFrameworkException&) { // the change that it is for meets it, too
}
