/*
 * Keeps a list of the places on a card that can be used again, and converts it from and to its
 * PKCS #15 form. An entry is either a stretch of a file or, if its path is empty, a key reference.
 * Adding joins stretches that touch, and removing cuts out the part in use. Stretches that must be
 * wiped first stay separate and aren't offered until takeSpacesToWipe hands them out.
 * findUnusedSpace only looks, so its result stays listed until removeUnusedSpace is called,
 * whereas the two take methods remove what they return.
 */
#include "TokenPKCS15/Classes/CEFUnusedSpace.h"

#include "CoreLib/CardFrameworkException.h"
#include "P15ASN1Codec/owners.h"
#include "TokenPKCS15/Classes/CardFiles.h"
#include "TokenPKCS15/Classes/DirectoryEntry.h"

#include <algorithm>

namespace {

using VC::ByteVector;

// Neighbours count as well: 0 to 10 and 10 to 20 touch, but don't overlap. Key places have no path
// and so don't touch anything.
bool Touch(const CUnusedSpace& a, const CUnusedSpace& b) {
    return !a.area.path.empty() && a.area.path == b.area.path && a.end() >= b.area.offset &&
           b.end() >= a.area.offset;
}

bool Overlap(const CUnusedSpace& a, const CUnusedSpace& b) {
    return Touch(a, b) && std::max(a.area.offset, b.area.offset) < std::min(a.end(), b.end());
}

bool AreSameKeyPlace(const CUnusedSpace& a, const CUnusedSpace& b) {
    return a.isKeyPlace() && b.isKeyPlace() && a.keyReference == b.keyReference;
}

// Takes an end, not a length: from 4 to 10 gives a length of 6. Path, authId and the wipe mark
// stay those of the given space.
CUnusedSpace Part(CUnusedSpace space, int offset, int end) {
    space.area.offset = offset;
    space.area.length = end - offset;
    return space;
}

} // namespace

// The offset comes first because the length is limited by what remains after it. Negative values
// become 0, and offset plus length is at most kLongestFile.
void Limit(SFileReference& area) {
    area.offset = std::clamp(area.offset, 0, kLongestFile);
    area.length = std::clamp(area.length, 0, kLongestFile - area.offset);
}

void CEFUnusedSpace::addUnusedSpace(CUnusedSpace space) {
    auto place = m_spaces.end();
    for (auto next = m_spaces.begin(); next != m_spaces.end();) {
        // Moves on first, since each may be erased below.
        const auto each = next++;
        if (AreSameKeyPlace(*each, space))
            return;
        if (!Touch(*each, space) || each->isToWipe != space.isToWipe)
            continue;
        // The joined stretch goes on through the list: with 0 to 10 and 20 to 30 there, adding 10
        // to 20 gives 0 to 20, then 0 to 30.
        space = Part(*each, std::min(each->area.offset, space.area.offset),
                     std::max(each->end(), space.end()));
        // Points behind the erased entry. If that next one is erased too, place moves on with it
        // and stays valid.
        place = m_spaces.erase(each);
    }
    m_spaces.insert(place, space);
}

void CEFUnusedSpace::removeUnusedSpace(const CUnusedSpace& used) {
    for (auto next = m_spaces.begin(); next != m_spaces.end();) {
        const auto each = next++;
        if (!AreSameKeyPlace(*each, used) && !Overlap(*each, used))
            continue;
        // With 0 to 100 free and 40 to 60 used, 0 to 40 and 60 to 100 remain. Both go in before
        // each, so the loop doesn't meet them again. A key place is dropped whole.
        if (!used.isKeyPlace() && each->area.offset < used.area.offset)
            m_spaces.insert(each, Part(*each, each->area.offset, used.area.offset));
        if (!used.isKeyPlace() && each->end() > used.end())
            m_spaces.insert(each, Part(*each, used.end(), each->end()));
        m_spaces.erase(each);
    }
}

// Takes the first stretch that is long enough, not the best fit, and returns just size bytes from
// its start. An authId other than 0 marks private space.
std::optional<CUnusedSpace> CEFUnusedSpace::findUnusedSpace(bool isPrivate, int size) const {
    for (const CUnusedSpace& each : m_spaces) {
        if (!each.area.path.empty() && !each.isToWipe && (each.authId != 0) == isPrivate &&
            each.area.length >= size && each.area.offset + size <= kReach)
            return Part(each, each.area.offset, each.area.offset + size);
    }
    return {};
}

std::optional<CUnusedSpace> CEFUnusedSpace::takeSmallest() {
    const auto isInOneFile = [](const CUnusedSpace& a) {
        return [&a](const CUnusedSpace& b) { return a.area.path == b.area.path; };
    };
    auto smallest = m_spaces.end();
    for (auto each = m_spaces.begin(); each != m_spaces.end(); ++each) {
        // The count includes the entry itself, so a file with a single entry is passed over and
        // keeps it. Of equally short ones the first wins.
        if (each->area.path.empty() || each->isToWipe ||
            std::count_if(m_spaces.begin(), m_spaces.end(), isInOneFile(*each)) < 2)
            continue;
        if (smallest == m_spaces.end() || each->area.length < smallest->area.length)
            smallest = each;
    }
    if (smallest == m_spaces.end())
        return {};
    const CUnusedSpace taken = *smallest;
    m_spaces.erase(smallest);
    return taken;
}

bool CEFUnusedSpace::hasSpacesToWipe() const {
    return std::any_of(m_spaces.begin(), m_spaces.end(),
                       [](const CUnusedSpace& each) { return each.isToWipe; });
}

std::vector<CUnusedSpace> CEFUnusedSpace::takeSpacesToWipe() {
    std::vector<CUnusedSpace> taken;
    for (const CUnusedSpace& each : m_spaces) {
        if (each.isToWipe)
            taken.push_back(each);
    }
    m_spaces.remove_if([](const CUnusedSpace& each) { return each.isToWipe; });
    return taken;
}

// Drops the old list even if nothing can be read. The result tells whether the codec marked the
// list as read.
bool CEFUnusedSpace::Decode(const VC::ByteVectorBase& content) {
    OwnedP15Card card;
    m_spaces.clear();
    cc_pkcs15_parse_unusedspace(content.begin(), static_cast<std::size_t>(content.size()), &card);
    for (const UnusedSpaceRecord* record = card.unusedSpaceList; record != nullptr;
         record = record->next) {
        CUnusedSpace space;
        if (record->path.length != 0) // as values have it
            space.area = {CEFInfo(BytesOf(record->path)).getPath(), record->path.index,
                          record->path.count};
        Limit(space.area);
        if (record->authId.length != 0)
            space.authId = record->authId.value[0];
        // One number has two uses: for a key place it is the reference, kept within 0 to 255, and
        // for a stretch of a file it is the wipe mark.
        if (space.area.path.empty())
            space.keyReference = static_cast<unsigned char>(record->keyReference);
        else // where other readers don't look at it
            space.isToWipe = record->keyReference != 0;
        // Joins touching stretches and drops repeated key references that the card may hold.
        addUnusedSpace(space);
    }
    return card.unusedSpaceRead != 0;
}

ByteVector CEFUnusedSpace::Encode() const {
    OwnedP15Card card;
    for (const CUnusedSpace& each : m_spaces) {
        P15Path path = PathOf(each.area.path);
        path.index = each.area.offset;
        path.count = each.area.length;
        P15Id authId;
        authId.value[0] = each.authId;
        // Decode turns a missing authId back into 0.
        authId.length = each.authId != 0 ? 1 : 0;
        const int reference = each.isToWipe ? 1 : each.keyReference;
        VC::Require(cc_pkcs15_add_unusedspace(&card, &path, &authId, reference) == 0);
    }
    OwnedOctets encoded;
    VC::Require(cc_pkcs15_encode_unusedspace(nullptr, &card, encoded.Out(), encoded.OutLength()) ==
                0);
    return {encoded.data(), static_cast<long>(encoded.size())};
}
