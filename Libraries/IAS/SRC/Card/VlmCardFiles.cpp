#include "IAS/SRC/Card/VlmCardPrivate.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/Failures.h"
#include "SmartCardUtility/SRC/Readers/ApduTrace.h"

#include <algorithm>

namespace IAS {

using VC::ByteVector;
using VC::Require;

namespace {

// One attribute for the ways to use a file that are reading and changing it.
CFileControlParameters::SecurityAttributes Attributes(unsigned char read, unsigned char update) {
    constexpr int kDeleteActivateDeactivate = 0x40 | 0x10 | 0x08;
    CSecurityAttributeCompact attribute;
    attribute.setSecurityConditionByte(kDeleteActivateDeactivate | kUpdateFile, update);
    attribute.setSecurityConditionByte(kReadFile, read);
    return {attribute};
}

// In this process and in the others.
void ForgetContent(SharedSession& session, const CCiaPath& path) {
    CCiaFile(session.card(), path, &session.fileCache()).clearCache();
    session.ForgetFile(path);
}

bool HasFile(const CCioObjectValue& value) {
    return value.type() == CCioObjectValue::Indirect &&
           !CCiaPath(value.value()).efidOrPath().empty();
}

bool Contains(const ByteVector& bytes, const ByteVector& part) {
    return std::search(bytes.begin(), bytes.end(), part.begin(), part.end()) != bytes.end();
}

bool Exists(CCiaCard& card, const CCiaPath& file) {
    try {
        card.selectEF(file.aid(), file.efidOrPath(), nullptr);
    } catch (const SCU::IsoException& e) {
        if (!StatusWord::IsMissing(e.sw12()))
            throw;
        return false;
    }
    return true;
}

ByteVector ValueFileId(unsigned char high, int low) {
    ByteVector identifier(high, 1);
    identifier.Append(static_cast<unsigned char>(low));
    return identifier;
}

} // namespace

// What the records on the card say of the files in an application's folder. Looks for their
// identifiers wherever they stand: also what this program can't read may name a file.
class VlmCard::Private::FileNames {
public:
    FileNames(Private& card, int cia) : m_card(card), m_cia(card.SetUp(cia)) {}

    // As far as the lists are known; sends no command.
    bool Have(const ByteVector& identifier) const;
    // Whether no list has it now. Reads them all, the first time.
    bool Lack(const ByteVector& identifier);
    // For a file that is there: whether it belonged to nobody, and has gone.
    bool DeleteUnnamed(const ByteVector& identifier);

    CCiaPath PathOf(const ByteVector& identifier) const {
        return m_cia.dfPath() + CCiaPath(ByteVector(), identifier);
    }

private:
    void Read();

    Private& m_card;
    Cia& m_cia;
    bool m_isRead = false;
    bool m_areAllRead = false;
    ByteVector m_own;    // lists whose paths begin in this folder
    ByteVector m_others; // and those in others
};

bool VlmCard::Private::FileNames::Have(const ByteVector& identifier) const {
    const auto& files = m_cia.files();
    return std::any_of(files.begin(), files.end(), [&](const Cia::DirectoryFile& file) {
        return file.isLoaded && Contains(file.file->source(), identifier);
    });
}

void VlmCard::Private::FileNames::Read() {
    m_isRead = true;
    if (m_card.cias.size() != m_card.session.applications().size())
        return; // one of them can't be read
    m_areAllRead = Succeeds([&] {
        for (std::size_t cia = 0; cia < m_card.cias.size(); ++cia) {
            const Cia& each = m_card.SetUp(static_cast<int>(cia));
            ByteVector& lists = each.dfPath() == m_cia.dfPath() ? m_own : m_others;
            for (const Cia::DirectoryFile& file : each.files()) {
                // One of a kind that this program doesn't know names files like any other.
                if (file.file != nullptr || Exists(m_card.session.card(), file.path))
                    lists += CCiaFile(m_card.session.card(), file.path).readTLV();
            }
        }
    });
}

bool VlmCard::Private::FileNames::Lack(const ByteVector& identifier) {
    if (!m_isRead)
        Read();
    const ByteVector folder = m_cia.appPath().efidOrPath();
    ByteVector path = folder.substr(std::max(folder.size() - 2, 0), 2);
    path += identifier;
    const ByteVector aid = m_cia.dfPath().aid();
    return m_areAllRead && !Contains(m_own, identifier) && !Contains(m_others, path) &&
           (aid.empty() || !Contains(m_others, aid));
}

bool VlmCard::Private::FileNames::DeleteUnnamed(const ByteVector& identifier) {
    return Lack(identifier) && Succeeds([&] { m_card.owner.deleteFile(PathOf(identifier)); });
}

CCiaPath VlmCard::iasPath(int cia) const {
    return m_private->At(cia).dfPath();
}

CCiaPath VlmCard::cioFilePath(int cia, int file) const {
    return m_private->SetUp(cia).getFile(file, false).file->path();
}

void VlmCard::prepareChanges(int cia, int file) {
    m_private->SetUp(cia).getFile(file, true);
}

CCiaPath VlmCard::getFreeFilePath(int cia, unsigned char high) {
    Private::FileNames names(*m_private, cia);
    for (int low = 0x01; low <= 0xFF; ++low) {
        const ByteVector identifier = ValueFileId(high, low);
        if (names.Have(identifier))
            continue;
        const CCiaPath path = names.PathOf(identifier);
        if (!Exists(m_private->session.card(), path) || names.DeleteUnnamed(identifier))
            return path;
    }
    throw VC::CardFrameworkException(VC::ExcCardFull);
}

int VlmCard::deleteUnnamedFiles(int cia) {
    // New files get the lowest free number: behind so many there are hardly any others.
    constexpr int kMostMissing = 32;
    Private::FileNames names(*m_private, cia);
    int deleted = 0;
    for (const unsigned char high : {kCertificateFiles, kDataFiles}) {
        int missing = 0;
        for (int low = 0x01; low <= 0xFF && missing < kMostMissing; ++low) {
            const ByteVector identifier = ValueFileId(high, low);
            if (names.Have(identifier)) {
                missing = 0;
            } else if (!Exists(m_private->session.card(), names.PathOf(identifier))) {
                ++missing;
            } else {
                missing = 0;
                deleted += names.DeleteUnnamed(identifier) ? 1 : 0;
            }
        }
    }
    return deleted;
}

VlmCard::FileConditions VlmCard::makeFileParams(int cia, ProtectionClass read, bool readByChannel,
                                                ProtectionClass update, bool updateByChannel,
                                                CFileControlParameters& fcp) {
    Cia& application = m_private->SetUp(cia);
    const auto isUsedBy = [&](CFileControlParameters::CommunicationMode mode) {
        return !application.dfParameters().securityAttributesCompact(mode).empty();
    };
    // Nobody here could change a file for which the terminal must prove what it can't.
    const unsigned char byTerminal = application.scbFromProt(update, true, true);
    const bool isTerminalKnown =
        application.protFromSC(application.scbToSC(byTerminal)) != PROT_FORBIDDEN;
    unsigned char readByte = kNever;
    unsigned char updateByte = kNever;
    CFileControlParameters::SecurityAttributes contactless;
    CFileControlParameters::SecurityAttributes contact;
    if (isUsedBy(CFileControlParameters::Contactless)) {
        readByte = application.scbFromProt(read, true, false);
        updateByte = application.scbFromProt(update, true, isTerminalKnown);
        contactless = Attributes(readByte, updateByte);
    }
    if (isUsedBy(CFileControlParameters::Contact)) {
        readByte = application.scbFromProt(read, readByChannel, false);
        const bool needsTerminal = updateByChannel && isTerminalKnown;
        updateByte = application.scbFromProt(update, needsTerminal, needsTerminal);
        contact = Attributes(readByte, updateByte);
    }
    fcp.setSecurityAttributesCompact(contact, contactless, false);
    return {application.scbToSC(readByte), application.scbToSC(updateByte)};
}

void VlmCard::createFile(const CCiaPath& path, const ByteVector& content,
                         const CFileControlParameters& fcp) {
    Require(!content.empty() && content.size() <= 0xFFFF);
    CFileControlParameters parameters = fcp;
    parameters.setSizeInclStruct(content.size());
    parameters.setFileIdentifier(path.fid());
    const CCiaPath folder = path.parent();
    CCiaCard& card = m_private->session.card();
    card.selectDF(folder.aid(), folder.efidOrPath(), nullptr);
    card.createFile(0x00, 0x00, parameters);
    try {
        ForgetContent(m_private->session, path);
        card.selectEF(path.aid(), path.efidOrPath(), nullptr);
        const SCU::SecretExchange exchange(fcp.isPrivate());
        card.updateBinary(0, content);
    } catch (...) {
        try {
            deleteFile(path);
        } catch (...) { // the first failure tells more
        }
        throw;
    }
}

void VlmCard::deleteFile(const CCiaPath& path) {
    SharedSession& session = m_private->session;
    CCiaCard& card = session.card();
    // Before: should this process be killed, nobody takes the content for that of the next file.
    ForgetContent(session, path);
    card.selectEF(path.aid(), path.efidOrPath(), nullptr);
    card.deleteFile(0x00, 0x00);
    try {
        // The card object learns that the file isn't selected any more.
        CFileControlParameters fcp;
        card.selectEF(path.aid(), path.efidOrPath(), &fcp);
    } catch (const VC::CardFrameworkException&) { // as it should be
    }
}

std::shared_ptr<CCiaFile> VlmCard::getSharedFile(const CCiaPath& path, bool useCardCache) const {
    SharedSession& session = m_private->session;
    // Whoever doesn't share the content may be about to change it.
    if (!useCardCache)
        ForgetContent(session, path);
    return session.getSharedFile(path, useCardCache);
}

ByteVector VlmCard::readFile(const CCiaPath& path) {
    const int cia = defaultCia();
    const std::shared_ptr<CCiaFile> file = getSharedFile(path, true);
    const CCioSecurityCondition condition = fcpToSC(cia, file->fileControlParameters(), kReadFile);
    // Other processes get only what everybody may read.
    if (!IsAlways(condition))
        file->enableCaching(false);
    establishSC(cia, condition, false);
    return file->read();
}

ByteVector VlmCard::getObjectValue(int cia, const CCiaPath& base, const CCioObjectValue& value,
                                   const CCioSecurityCondition& read) {
    if (value.type() == CCioObjectValue::Direct)
        return value.value();
    Require(value.type() == CCioObjectValue::Indirect, VC::ExcNotImplemented);
    if (!HasFile(value))
        return ByteVector();
    const bool isForAll = IsAlways(read);
    const auto readFile = [&] {
        const auto file =
            m_private->session.getSharedFile(base + CCiaPath(value.value()), isForAll);
        // The user may have logged out since the last time, which only the card knows.
        if (!isForAll)
            file->enableCaching(false);
        file->setCursor(0, file->size());
        return file->read();
    };
    const bool wasAssumed = establishAssumed(cia, read);
    try {
        return readFile();
    } catch (const SCU::IsoException& refusal) {
        if (!wasAssumed || IsLasting(refusal))
            throw;
    }
    establishSC(cia, read, false);
    return readFile();
}

void VlmCard::deleteObjectValue(const CCiaPath& base, const CCioObjectValue& value) {
    if (!HasFile(value))
        return;
    try {
        deleteFile(base + CCiaPath(value.value()));
    } catch (const SCU::IsoException& e) {
        // A process that was killed may have left the record without its file.
        if (!StatusWord::IsMissing(e.sw12()))
            throw;
    }
}

} // namespace IAS
