#include "IAS/SRC/Commands/CiaCard.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/FileControlParameters.h"
#include "IAS/SRC/Commands/Terminal.h"

namespace IAS {

namespace {

// P1 of SELECT: what the data name.
constexpr unsigned char kAny = 0x00;
constexpr unsigned char kChildFolder = 0x01;
constexpr unsigned char kChildFile = 0x02;
constexpr unsigned char kName = 0x04;
constexpr unsigned char kPathFromRoot = 0x08;
constexpr unsigned char kPathFromHere = 0x09;
// Takes its place where only a reset selects the root.
constexpr unsigned char kNeedsReset = 0xFE;

// P2: what the card is to answer.
constexpr unsigned char kParameters = 0x04;
constexpr unsigned char kNothing = 0x0C;

constexpr int kIdSize = 2;

VC::ByteVector MasterFile() {
    return VC::ByteVector("3F00", kIdSize);
}

unsigned char Answer(const CFileControlParameters* fcp) {
    return fcp != nullptr ? kParameters : kNothing;
}

} // namespace

// Where a caller's path leads.
struct CCiaCard::Target {
    Target(const VC::ByteVector& name, const VC::ByteVector& givenPath)
        : aid(name), path(givenPath) {
        if (path.size() % kIdSize != 0)
            throw VC::CardFrameworkException(VC::ExcIllegalParameter);
        isFromRoot = path.substr(0, kIdSize) == MasterFile();
        if (!isFromRoot)
            return;
        aid.clear();
        path = path.substr(kIdSize, path.size());
    }

    VC::ByteVector aid;
    VC::ByteVector path;
    bool isFromRoot = false;
};

void CCiaCard::selectDF(const VC::ByteVector& aid, const VC::ByteVector& path,
                        CFileControlParameters* fcp) {
    Select(&CCiaCard::SelectFolder, aid, path, fcp);
}

void CCiaCard::selectEF(const VC::ByteVector& aid, const VC::ByteVector& path,
                        CFileControlParameters* fcp) {
    Select(&CCiaCard::SelectFile, aid, path, fcp);
}

void CCiaCard::Select(Way way, const VC::ByteVector& aid, const VC::ByteVector& path,
                      CFileControlParameters* fcp) {
    try {
        (this->*way)(Target(aid, path), fcp);
    } catch (...) {
        m_selection.reset();
        throw;
    }
}

void CCiaCard::SelectFolder(const Target& target, CFileControlParameters* fcp) {
    if (fcp == nullptr && m_selection && m_selection->aid == target.aid &&
        m_selection->folder == target.path)
        return;
    std::optional<VC::ByteVector> answer =
        SelectTop(target, target.path.empty() ? Answer(fcp) : kNothing);
    if (!target.path.empty())
        answer = SelectSubfolder(target, Answer(fcp));
    if (!answer) {
        m_selection.reset();
        return;
    }
    m_selection = Selection{target.aid, target.path};
    if (fcp != nullptr && !answer->empty())
        *fcp = *answer;
}

void CCiaCard::SelectFile(const Target& target, CFileControlParameters* fcp) {
    const VC::ByteVector& path = target.path;
    if (path.empty())
        throw VC::CardFrameworkException(VC::ExcIllegalParameter);
    const int parentSize = path.size() - kIdSize;
    const VC::ByteVector parent = path.substr(0, parentSize);
    const bool isNear = m_selection && m_selection->aid == target.aid;
    if (isNear && fcp == nullptr && m_selection->file == path)
        return;
    const VC::ByteVector answer =
        isNear && m_selection->folder == parent
            ? select(kChildFile, Answer(fcp), path.substr(parentSize, kIdSize))
            : SelectPath(target, Answer(fcp));
    m_selection = Selection{target.aid, parent, path};
    if (fcp != nullptr)
        *fcp = answer;
}

VC::ByteVector CCiaCard::SelectTop(const Target& target, unsigned char p2) {
    VC::ByteVector answer;
    if (!target.aid.empty())
        answer = SelectOrReset(kName, p2, target.aid);
    else if (target.isFromRoot)
        answer = SelectOrReset(kAny, p2, MasterFile());
    else
        answer = SelectRoot(p2);
    // Should the next command open the channel again, the card is brought back to here.
    m_selection = Selection{target.aid};
    return answer;
}

// Nothing when the card refuses the folder.
std::optional<VC::ByteVector> CCiaCard::SelectSubfolder(const Target& target, unsigned char p2) {
    const unsigned char pathP1 = target.isFromRoot ? kPathFromRoot : kPathFromHere;
    try {
        return select(target.path.size() > kIdSize ? pathP1 : m_subfolderP1, p2, target.path);
    } catch (const SCU::IsoException& e) {
        if (e.sw12() != StatusWord::WrongP1P2)
            return std::nullopt;
    }
    const VC::ByteVector answer = select(kAny, p2, target.path);
    m_subfolderP1 = kAny;
    return answer;
}

VC::ByteVector CCiaCard::SelectPath(const Target& target, unsigned char p2) {
    if (target.isFromRoot)
        return SelectFromRoot(p2, target.path);
    SelectTop(target, kNothing);
    if (target.path.size() == kIdSize)
        return select(kChildFile, p2, target.path);
    // Within an application a path from the master file would lead to another file.
    const unsigned char p1 = target.aid.empty() ? m_pathP1.value_or(kPathFromHere) : kPathFromHere;
    return select(p1, p2, target.path);
}

VC::ByteVector CCiaCard::SelectRoot(unsigned char p2) {
    if (!m_rootP1)
        return FindRoot(p2);
    if (*m_rootP1 != kNeedsReset)
        return select(*m_rootP1, p2, MasterFile());
    terminal().reset();
    return CFileControlParameters();
}

VC::ByteVector CCiaCard::FindRoot(unsigned char p2) {
    for (const unsigned char p1 : {kAny, kChildFolder}) {
        try {
            const VC::ByteVector answer = select(p1, p2, MasterFile());
            m_rootP1 = p1;
            return answer;
        } catch (const SCU::IsoException& e) {
            if (e.sw12() != StatusWord::WrongP1P2)
                break;
        }
    }
    m_rootP1 = kNeedsReset;
    return SelectRoot(p2);
}

VC::ByteVector CCiaCard::SelectFromRoot(unsigned char p2, const VC::ByteVector& path) {
    const auto selectWith = [&](unsigned char p1) {
        if (p1 == kPathFromHere) {
            select(kAny, kNothing, MasterFile());
            m_rootP1 = m_rootP1.value_or(kAny);
            m_selection = Selection();
        }
        const VC::ByteVector answer = select(p1, p2, path);
        m_pathP1 = p1;
        return answer;
    };
    if (m_pathP1)
        return selectWith(*m_pathP1);
    try {
        return selectWith(kPathFromRoot);
    } catch (const SCU::IsoException& e) {
        if (e.sw12() != StatusWord::WrongP1P2)
            throw;
    }
    return selectWith(kPathFromHere);
}

// A card may find the file only after a reset.
VC::ByteVector CCiaCard::SelectOrReset(unsigned char p1, unsigned char p2,
                                       const VC::ByteVector& data) {
    try {
        return select(p1, p2, data);
    } catch (const SCU::IsoException& e) {
        if (!StatusWord::IsMissing(e.sw12()) && e.sw12() != StatusWord::WrongP1P2)
            throw;
    }
    terminal().reset();
    return select(p1, p2, data);
}

void CCiaCard::reselectCurrent() {
    if (!m_selection)
        return;
    const Selection lost = *m_selection;
    m_selection.reset();
    VC::ByteVector path = lost.aid.empty() ? MasterFile() : nodata;
    if (!lost.file.empty())
        selectEF(lost.aid, path += lost.file, nullptr);
    else if (!lost.folder.empty() || !lost.aid.empty())
        selectDF(lost.aid, path += lost.folder, nullptr);
    else if (m_rootP1 && *m_rootP1 != kNeedsReset)
        selectDF(nodata, nodata, nullptr);
}

void CCiaCard::reset() {
    m_selection.reset();
    CCard::reset();
    m_selection = Selection();
}

void CCiaCard::onBeginTransaction() {
    m_selection.reset();
}

} // namespace IAS
