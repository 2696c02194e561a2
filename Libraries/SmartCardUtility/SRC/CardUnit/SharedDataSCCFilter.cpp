/*
 * Answers SELECT and READ BINARY for files named by path from a cache kept per card, and sends the
 * card what the cache lacks. A select that the cache answers doesn't reach the card: m_selected
 * holds what the caller believes selected, and CheckFileSelection brings the card to it before a
 * read or write goes out. Each of these commands runs in a transaction, and the cache is checked
 * against the card before it is used. A write counts the card's update marker up first, so that
 * others notice their copies are old, and then renews the blocks it has touched.
 */
#include "SmartCardUtility/SRC/CardUnit/SharedDataSCCFilter.h"

#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"
#include "SmartCardUtility/SRC/CardUnit/SCUBase.h"
#include "SmartCardUtility/SRC/Runtime/Config.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"

#include <algorithm>
#include <utility>

namespace SCU {

namespace {

constexpr unsigned short kOk = 0x9000;
constexpr unsigned short kMemoryFailure = 0x6581;
constexpr unsigned short kNothingSelected = 0x6986;
constexpr unsigned short kBehindEnd = 0x6B00;

// Where the blocks end that READ BINARY can name: its offsets have 15 bits.
constexpr int kEndOfBlocks = (0x7FFF / s_BlockSize + 1) * s_BlockSize;

std::uint16_t Short(int number) {
    return static_cast<std::uint16_t>(number);
}

// The high byte goes to P1 and the low one to P2: 0x0123 gives 01 and 23. An offset of 0x8000 or
// more would set the bit of P1 that TakeOffset reads as the sign of a short identifier.
void SetOffset(CommandApdu& command, int offset) {
    command.SetP1(static_cast<unsigned char>(offset >> 8));
    command.SetP2(static_cast<unsigned char>(offset));
}

// The shareable bit doesn't matter, so 0x38 and 0x78 are both folders.
bool IsFolder(const FCI& information) {
    constexpr int kShareable = 0x40;
    constexpr int kFolder = 0x38;
    return (information.GetFDB() & ~kShareable) == kFolder;
}

} // namespace

SharedDataSCCFilter::SharedDataSCCFilter(SCUBase& scu, std::unique_ptr<SmartCardComm> next)
    : SmartCardCommFilter(std::move(next)), m_rSCUBase(scu), m_isCacheOn(Config::CacheEnabled()) {}

// ReadBlock compares this path and keeps the contents of that file out of the cache.
void SharedDataSCCFilter::SetLastUpdateParam(const VC::ByteVector& path, std::uint16_t offset,
                                             std::uint16_t length) {
    m_lastUpdatePath = path;
    m_lastUpdateOffset = offset;
    m_lastUpdateLength = length;
}

void SharedDataSCCFilter::SendCommandAPDUFilterMode(CommandApdu& command, ResponseApdu& response) {
    switch (command.GetIns()) {
    case Ins::Select:
        return SendSelectFileAPDU(command, response);
    case Ins::ReadBinary:
        return SendReadBinaryAPDU(command, response);
    case Ins::UpdateBinary:
    case Ins::EraseBinary:
        return SendUpdateBinaryAPDU(command, response);
    default:
        GetSmartCardComm().SendCommandAPDU(command, response);
    }
}

// Unfinished cards share one that tells nothing.
void SharedDataSCCFilter::LearnIdentifier() {
    // With the cache off the identifier isn't fetched, and an empty one makes IsCacheVerified
    // false.
    if (!m_isCacheOn)
        return;
    m_identifier = m_rSCUBase.GetCardIdentifier_();
    // The smallest byte equals the largest only if all are the same, as in FF FF FF FF.
    if (!SCUBase::IsIdentifier(m_identifier) || m_identifier.Min() == m_identifier.Max())
        m_identifier.clear();
}

// An empty identifier doesn't count as verified, so select and read then repeat the check each
// time.
bool SharedDataSCCFilter::IsCacheVerified() const {
    return !m_identifier.empty() && m_rSCUBase.IsCacheVerified(m_identifier);
}

// Without an identifier of its own the filter takes the one in the shared context, so that entries
// which others hold for this card go, too.
void SharedDataSCCFilter::ForgetFiles() {
    m_cache->FlushCache(m_identifier.empty() ? m_rSCUBase.GetContext().GetCardIdentifier()
                                             : m_identifier);
}

void SharedDataSCCFilter::CheckFiles() {
    // Some callers hold a transaction already, so transactions nest here.
    const PCSCTransaction transaction(GetSmartCardComm());
    transaction.Require();
    LearnIdentifier();
    CheckLastUpdate();
}

void SharedDataSCCFilter::CheckFilesAnew() {
    const PCSCTransaction transaction(GetSmartCardComm());
    transaction.Require();
    // Clears only this flag. The transaction around both steps keeps another process from setting
    // it again before the check.
    m_rSCUBase.GetContext().ChangeState(~State_LastUpdateVerified, 0);
    CheckFiles();
}

// The check comes before the new marker, in the same order as in SendUpdateBinaryAPDU.
void SharedDataSCCFilter::AnnounceChange() {
    CheckFilesAnew();
    SharedContext& context = m_rSCUBase.GetContext();
    context.ChangeState(~State_LastUpdateIncremented, 0);
    context.BeginChange();
    // Without a marker there is nothing to count up, and BeginChange alone records the change.
    if (!context.GetMarker().empty())
        IncrementLastUpdate();
}

void SharedDataSCCFilter::SendSelectFileAPDU(const CommandApdu& command, ResponseApdu& response) {
    CommandApdu select = command;
    PathInfo path;
    path.ExtractPath(select);
    if (!path.IsValid()) {
        GetSmartCardComm().SendCommandAPDU(select, response);
        // After a failure the old selection stays. After a success it is emptied, and later reads
        // and writes go through SendForUnknownFile.
        if (response.IsSuccess())
            m_selected = {};
        return;
    }
    // Also an answer from the cache is one of the card that is in the reader.
    const PCSCTransaction transaction(GetSmartCardComm());
    transaction.Require();
    const bool isDataWanted = (command.GetP2() & ReturnNothing) == 0;
    if (!IsCacheVerified()) {
        LearnIdentifier();
        CheckLastUpdate();
    }
    if (const auto file = m_cache->GetCache(path, m_identifier)) {
        const FCI information(file->GetFileCtrlInfo());
        response = ResponseApdu(isDataWanted ? information : FCI(), kOk);
        // Only the filter's own selection moves here. The shared path stays as it is, because the
        // card still has the file it had before.
        m_selected = {path, IsFolder(information)};
        SCU_TRACE(DEBUG, "\t\tContext                      -> LocalPath = " << path);
        return;
    }
    // The card is asked for the file's information even if the caller doesn't want it, as the
    // cache needs it. It is taken out of the response at the end.
    select.SetP2(select.GetP2() & ~ReturnNothing);
    GetSmartCardComm().SendCommandAPDU(select, response);
    if (!response.IsSuccess())
        return;
    const FCI information(response.GetData());
    m_selected = {path, IsFolder(information)};
    m_rSCUBase.SetSharedPath_(path);
    m_cache->AddCache(path, m_identifier, information);
    if (!isDataWanted)
        response = ResponseApdu({}, response.GetSw());
}

bool SharedDataSCCFilter::CheckFileSelection(unsigned char cla, ResponseApdu& response) {
    const PathInfo& path = m_selected.path;
    const bool isCached = m_cache->IsCacheExist(path, m_identifier);
    // A file that is selected but has no entry is selected once more to get its information,
    // without which its blocks can't be stored. With no identifier that reason falls away.
    if (m_rSCUBase.IsFileSelected_(path) && (isCached || m_identifier.empty()))
        return true;
    const PerfCounter time(IsLogActivated());
    SCU_TRACE(DEBUG,
              "\t\t\tSharedDataFilter: set file selection before accessing smart card. [begin[ ");
    // The select goes out without the mark for secure messaging, even when the command that needs
    // it has one.
    CommandApdu select(cla & ~kSecureMessaging, Ins::Select, SelectByPathFromMF,
                       isCached ? ReturnNothing : ReturnFCI, path);
    GetSmartCardComm().SendCommandAPDU(select, response);
    if (response.IsSuccess()) {
        if (!isCached)
            m_cache->AddCache(path, m_identifier, FCI(response.GetData()));
        m_rSCUBase.SetSharedPath_(path);
    }
    SCU_TRACE(DEBUG,
              "\t\t\tSharedDataFilter: set file selection before accessing smart card. ]end] ("
                  << time << " ms)");
    // After a failure the response holds the card's status word, which the callers hand on as the
    // answer to their read or write.
    return response.IsSuccess();
}

// Where READ, UPDATE and ERASE BINARY begin. A short identifier selects its file; 0 is the one that
// is selected.
int SharedDataSCCFilter::TakeOffset(const CommandApdu& command) {
    constexpr unsigned char kHasShortId = 0x80;
    constexpr unsigned char kShortId = 0x1F;
    // P1 01 and P2 23 give the offset 0x0123. P1 85 and P2 10 give file 5 and the offset 16. As
    // m_selected changes before the card has agreed, callers keep a copy and put it back when the
    // selection fails.
    if ((command.GetP1() & kHasShortId) == 0)
        return command.GetP1() << 8 | command.GetP2();
    const auto file = static_cast<unsigned short>(command.GetP1() & kShortId);
    if (file != 0 && m_selected.isFolder)
        m_selected.path.Append(file);
    else if (file != 0)
        m_selected.path.SetEFId(file);
    // After a short identifier the selection is a file, so the next one replaces it instead of
    // going below it.
    m_selected.isFolder = m_selected.isFolder && file == 0;
    return command.GetP2();
}

// The card must still have what was selected in another way than by path.
void SharedDataSCCFilter::SendForUnknownFile(CommandApdu& command, ResponseApdu& response) {
    // SecureMessagingSSCFilter empties the shared path with each SELECT, and a select by path sets
    // it again. A path here means that the card has moved on to another file.
    if (m_rSCUBase.GetSharedPath_().empty())
        GetSmartCardComm().SendCommandAPDU(command, response);
    else
        response = ResponseApdu({}, kNothingSelected);
}

// 0 when it isn't known.
int SharedDataSCCFilter::FileLength() {
    const auto file = m_cache->GetCache(m_selected.path, m_identifier);
    return file ? file->GetLength() : 0;
}

void SharedDataSCCFilter::SendReadBinaryAPDU(CommandApdu& command, ResponseApdu& response) {
    const PCSCTransaction transaction(GetSmartCardComm());
    transaction.Require();
    if (!m_selected.path.IsValid())
        return SendForUnknownFile(command, response);
    if (!IsCacheVerified()) {
        LearnIdentifier();
        CheckLastUpdate();
    }

    const Selection before = m_selected;
    // Must come before the look into the cache, as a short identifier changes the path. If blocks
    // had 256 bytes, a read at 300 without a length would get up to 212.
    const int offset = TakeOffset(command);
    // Without a length, or with the largest one, the answer is what one block has.
    const int length = command.GetLe() > 0 ? command.GetLe() : s_BlockSize - offset % s_BlockSize;
    if (ReadFromCache(offset, length, response))
        return;
    if (!CheckFileSelection(command.GetCla(), response)) {
        m_selected = before;
        return;
    }
    const int fileLength = FileLength();
    // Reading by blocks needs a known end and block offsets that fit into 15 bits. Otherwise the
    // command goes out in one piece and its answer isn't stored.
    if (fileLength > 0 && std::min(offset + length, fileLength) <= kEndOfBlocks)
        return ReadFromCard(command.GetCla(), offset, length, fileLength, response);
    CommandApdu read = command;
    // The short identifier has done its work in the selection, so the plain offset replaces it.
    SetOffset(read, offset);
    GetSmartCardComm().SendCommandAPDU(read, response);
}

bool SharedDataSCCFilter::ReadFromCache(int offset, int length, ResponseApdu& response) {
    const auto file = m_cache->GetCache(m_selected.path, m_identifier);
    if (!file || file->GetLength() == 0)
        return false;
    // Of a file with 100 bytes, a read of 50 at 80 gets 20, and one at 100 gets the status for an
    // offset behind the end.
    const int available = std::min(length, file->GetLength() - offset);
    if (available <= 0) {
        response = ResponseApdu({}, kBehindEnd);
        return true;
    }
    // One missing byte is enough to leave the whole range to the card.
    if (!file->IsCacheInit(Short(offset), Short(available)))
        return false;
    response = ResponseApdu(file->GetCache(Short(offset), Short(available)), kOk);
    return true;
}

void SharedDataSCCFilter::ReadFromCard(unsigned char cla, int offset, int length, int fileLength,
                                       ResponseApdu& response) {
    // If blocks had 256 bytes, a read of 300 at 300 from a file of 600 would fetch 256 to 511 and
    // 512 to 599, and cut its answer out of these 344 bytes from place 44.
    const int end = std::min(offset + length, fileLength);
    const int start = offset / s_BlockSize * s_BlockSize;
    VC::ByteVector content;
    bool isComplete = true;
    // Remains the answer when the loop doesn't run because the block begins behind the end.
    response = ResponseApdu({}, kBehindEnd);
    for (int next = start; next < end && isComplete; next += s_BlockSize) {
        const int size = std::min<int>(s_BlockSize, fileLength - next);
        ReadBlock(cla, next, size, response);
        content += response.GetData();
        // A block that fails or comes short ends the loop, since the next one would be joined at
        // the wrong place. The caller gets what came before, with the last status word.
        isComplete = response.IsSuccess() && response.GetDataLength() == size;
    }
    response = ResponseApdu(content.substr(offset - start, length), response.GetSw());
}

void SharedDataSCCFilter::ReadBlock(unsigned char cla, int offset, int length,
                                    ResponseApdu& response) {
    if (ReadFromCache(offset, length, response))
        return;
    CommandApdu read(cla, Ins::ReadBinary, 0, 0, {}, length);
    SetOffset(read, offset);
    GetSmartCardComm().SendCommandAPDU(read, response);
    // The marker in the cache is that of the other files there, not always the newest one.
    if (response.IsSuccess() && m_selected.path != m_lastUpdatePath)
        Store(offset, response.GetData());
}

// Files that want a PIN aren't kept.
void SharedDataSCCFilter::Store(int offset, const VC::ByteVector& data) {
    // Only adds to an entry that a select has made; without one the data is dropped.
    auto file = m_cache->GetCache(m_selected.path, m_identifier);
    if (!file)
        return;
    const FCI information(file->GetFileCtrlInfo());
    // The test for empty comes first, so the read condition is asked only of information that
    // exists.
    if (information.empty() || PinOf(information.ConditionToRead()) == 0)
        file->AddToCache(Short(offset), data);
}

void SharedDataSCCFilter::SendUpdateBinaryAPDU(CommandApdu& command, ResponseApdu& response) {
    const PCSCTransaction transaction(GetSmartCardComm());
    transaction.Require();
    if (!m_selected.path.IsValid()) { // it may be any file
        m_rSCUBase.GetContext().NoteWriting();
        ForgetFiles();
        return SendForUnknownFile(command, response);
    }
    // First the check: the new marker would hide what others have changed.
    CheckFiles();
    // Without a new marker others would go on using old copies, so the write is refused before
    // anything has changed. This also precedes CheckFileSelection, so that no command for the
    // marker can move the card off the file to be written.
    if (!IncrementLastUpdate()) {
        response = ResponseApdu({}, kMemoryFailure);
        return;
    }
    const Selection before = m_selected;
    const int offset = TakeOffset(command);
    if (!CheckFileSelection(command.GetCla(), response)) {
        m_selected = before;
        return;
    }
    m_rSCUBase.GetContext().NoteWriting();
    // With the cache off there is no identifier to find and renew single blocks by, so the card's
    // entries go as a whole.
    if (!m_isCacheOn)
        ForgetFiles();
    CommandApdu write = command;
    SetOffset(write, offset);
    SendWrite(offset, write, response);
}

void SharedDataSCCFilter::SendWrite(int offset, CommandApdu& command, ResponseApdu& response) {
    VC::ByteVector data = command.GetData();
    if (command.GetIns() == Ins::EraseBinary) {
        // To the cache an erase is a write of zeros. With 01 00 as data and the offset 0x20 it has
        // 224 of them; without data it runs to the end of the file. An end before the offset gives
        // none.
        const int end = data.size() >= 2 ? data[0] << 8 | data[1] : FileLength();
        data = VC::ByteVector::Zeros(std::max(end - offset, 0));
    }
    // The process may end before it can tell the cache what it has written.
    VC::ByteVector blocks;
    if (auto file = m_cache->GetCache(m_selected.path, m_identifier))
        blocks = file->TakeBlocks(Short(offset), Short(data.size()));
    GetSmartCardComm().SendCommandAPDU(command, response);
    // After a failure nothing goes back into the cache, so the next read asks the card.
    if (!response.IsSuccess())
        return;
    // With no blocks to complete, only the written bytes are stored, at their own offset.
    if (blocks.empty())
        return Store(offset, data);
    // If blocks had 256 bytes, 3 bytes written at 300 would replace places 44 to 46 of the blocks
    // that start at 256.
    const int start = offset / s_BlockSize * s_BlockSize;
    blocks.ReplacetAtByteVector(offset - start, data);
    Store(start, blocks);
}

} // namespace SCU
