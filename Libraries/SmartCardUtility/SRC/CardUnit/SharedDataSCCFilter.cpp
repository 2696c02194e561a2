#include "SmartCardUtility/SRC/CardUnit/SharedDataSCCFilter.h"

#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"
#include "SmartCardUtility/SRC/CardUnit/SCUBase.h"
#include "SmartCardUtility/SRC/Runtime/Config.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace SCU {

namespace {

constexpr unsigned char kEraseBinary = 0x0E;
constexpr unsigned char kSelect = 0xA4;
constexpr unsigned char kReadBinary = 0xB0;
constexpr unsigned char kUpdateBinary = 0xD6;

constexpr unsigned char kByPathFromMF = 0x08;
constexpr unsigned char kNoAnswerData = 0x0C;
constexpr unsigned char kSecureMessaging = 0x0C;
constexpr unsigned short kOk = 0x9000;

std::uint16_t Short(int number) {
    return static_cast<std::uint16_t>(number);
}

void SetOffset(CommandApdu& command, int offset) {
    command.SetP1(static_cast<unsigned char>(offset >> 8));
    command.SetP2(static_cast<unsigned char>(offset));
}

} // namespace

SharedDataSCCFilter::SharedDataSCCFilter(SCUBase& scu, std::unique_ptr<SmartCardComm> next)
    : SmartCardCommFilter(std::move(next)), m_rSCUBase(scu) {
    SetTransparentMode(!Config::CacheEnabled());
}

void SharedDataSCCFilter::SetLastUpdateParam(const VC::ByteVector& path, std::uint16_t offset,
                                             std::uint16_t length) {
    m_lastUpdatePath = path;
    m_lastUpdateOffset = offset;
    m_lastUpdateLength = length;
}

void SharedDataSCCFilter::SendCommandAPDUFilterMode(CommandApdu& command, ResponseApdu& response) {
    switch (command.GetIns()) {
    case kSelect:
        return SendSelectFileAPDU(command, response);
    case kReadBinary:
        return SendReadBinaryAPDU(command, response);
    case kUpdateBinary:
    case kEraseBinary:
        return SendUpdateBinaryAPDU(command, response);
    default:
        GetSmartCardComm().SendCommandAPDU(command, response);
    }
}

// The card unit may have to read it, and to select files for that.
VC::ByteVector SharedDataSCCFilter::CardIdentifier() {
    const PathInfo selected = m_selected;
    VC::ByteVector identifier = m_rSCUBase.GetCardIdentifier_();
    m_selected = selected;
    return SCUBase::IsIdentifier(identifier) ? identifier : VC::ByteVector(0);
}

void SharedDataSCCFilter::SendSelectFileAPDU(const CommandApdu& command, ResponseApdu& response) {
    CommandApdu select = command;
    PathInfo path;
    path.ExtractPath(select);
    if (!path.IsValid()) {
        GetSmartCardComm().SendCommandAPDU(select, response);
        if (response.IsSuccess())
            m_selected = path;
        return;
    }
    // Also an answer from the cache is one of the card that is in the reader.
    const PCSCTransaction transaction(GetSmartCardComm());
    transaction.Require();
    const bool isDataWanted = (command.GetP2() & kNoAnswerData) == 0;
    const VC::ByteVector identifier = CardIdentifier();
    if (const auto file = m_cache.GetCache(path, identifier)) {
        response = ResponseApdu(isDataWanted ? file->GetFileCtrlInfo() : VC::ByteVector(0), kOk);
        m_selected = path;
        SCU_TRACE(DEBUG, "\t\tContext                      -> LocalPath = " << path);
        return;
    }
    select.SetP2(select.GetP2() & ~kNoAnswerData);
    GetSmartCardComm().SendCommandAPDU(select, response);
    if (!response.IsSuccess())
        return;
    m_selected = path;
    m_rSCUBase.GetContext().SetSharedPath(path);
    m_cache.AddCache(path, identifier, FCI(response.GetData()));
    if (!isDataWanted)
        response = ResponseApdu({}, response.GetSw());
}

bool SharedDataSCCFilter::CheckFileSelection(unsigned char cla, ResponseApdu& response) {
    const VC::ByteVector current = m_rSCUBase.GetContext().GetSharedPath();
    if (!current.empty() && current == m_selected)
        return true;
    const PerfCounter time(IsLogActivated());
    SCU_TRACE(DEBUG,
              "\t\t\tSharedDataFilter: set file selection before accessing smart card. [begin[ ");
    const VC::ByteVector identifier = CardIdentifier();
    const bool isCached = m_cache.IsCacheExist(m_selected, identifier);
    CommandApdu select(cla & ~kSecureMessaging, kSelect, kByPathFromMF,
                       isCached ? kNoAnswerData : 0, m_selected);
    GetSmartCardComm().SendCommandAPDU(select, response);
    if (response.IsSuccess()) {
        if (!isCached)
            m_cache.AddCache(m_selected, identifier, FCI(response.GetData()));
        m_rSCUBase.GetContext().SetSharedPath(m_selected);
    }
    SCU_TRACE(DEBUG,
              "\t\t\tSharedDataFilter: set file selection before accessing smart card. ]end] ("
                  << time << " ms)");
    return response.IsSuccess();
}

// Where READ, UPDATE and ERASE BINARY begin. A short identifier selects its file.
int SharedDataSCCFilter::TakeOffset(const CommandApdu& command) {
    constexpr unsigned char kHasShortId = 0x80;
    constexpr unsigned char kShortId = 0x1F;
    constexpr int kFolder = 0x38;
    if ((command.GetP1() & kHasShortId) == 0)
        return command.GetP1() << 8 | command.GetP2();
    const VC::ByteVector identifier = CardIdentifier();
    const auto selected = m_cache.GetCache(m_selected, identifier);
    if (selected && (FCI(selected->GetFileCtrlInfo()).GetFDB() & kFolder) == kFolder)
        m_selected.Append(static_cast<unsigned short>(0)); // the file is in the folder
    m_selected.SetEFId(command.GetP1() & kShortId);
    return command.GetP2();
}

// As far as a file is known to end.
int SharedDataSCCFilter::FileLength() {
    const VC::ByteVector identifier = CardIdentifier();
    const auto file = m_cache.GetCache(m_selected, identifier);
    return file && file->GetLength() > 0 ? file->GetLength() : std::numeric_limits<int>::max();
}

void SharedDataSCCFilter::SendReadBinaryAPDU(CommandApdu& command, ResponseApdu& response) {
    const PCSCTransaction transaction(GetSmartCardComm());
    transaction.Require();
    if (!m_selected.IsValid())
        return GetSmartCardComm().SendCommandAPDU(command, response);
    CheckLastUpdate();

    // Without a length, or with the largest one, the answer is what one block has.
    const int length = std::max(command.GetLe(), 0);
    const int offset = TakeOffset(command);
    const int start = offset / s_BlockSize * s_BlockSize;
    VC::ByteVector content;
    int next = start;
    do {
        SendReadBinaryAPDUOne(command.GetCla(), next, response);
        content += response.GetData();
        next += s_BlockSize;
    } while (response.IsSuccess() && next < offset + length && next < FileLength());
    content = content.substr(offset - start, length > 0 ? length : content.size());
    response = ResponseApdu(content, response.GetSw());
}

void SharedDataSCCFilter::SendReadBinaryAPDUOne(unsigned char cla, int offset,
                                                ResponseApdu& response) {
    const VC::ByteVector identifier = CardIdentifier();
    if (const auto file = m_cache.GetCache(m_selected, identifier);
        file && file->IsCacheInit(Short(offset), s_BlockSize)) {
        response = ResponseApdu(file->GetCache(Short(offset), s_BlockSize), kOk);
        return;
    }
    if (!CheckFileSelection(cla, response))
        return;
    const int rest = FileLength() - offset;
    CommandApdu read(cla, kReadBinary, 0, 0, {},
                     rest > 0 ? std::min<int>(rest, s_BlockSize) : s_BlockSize);
    SetOffset(read, offset);
    GetSmartCardComm().SendCommandAPDU(read, response);
    if (!response.IsSuccess())
        return;
    if (auto file = m_cache.GetCache(m_selected, identifier))
        file->AddToCache(Short(offset), response.GetData());
}

void SharedDataSCCFilter::SendUpdateBinaryAPDU(CommandApdu& command, ResponseApdu& response) {
    const PCSCTransaction transaction(GetSmartCardComm());
    transaction.Require();
    if (!m_selected.IsValid()) { // it may be any file
        m_cache.FlushCache(m_rSCUBase.GetContext().GetCardIdentifier());
        return GetSmartCardComm().SendCommandAPDU(command, response);
    }
    IncrementLastUpdate();
    const int offset = TakeOffset(command);
    if (!CheckFileSelection(command.GetCla(), response))
        return;
    CommandApdu write = command;
    SetOffset(write, offset);
    SendWrite(offset, write, response);
}

void SharedDataSCCFilter::SendWrite(int offset, CommandApdu& command, ResponseApdu& response) {
    const VC::ByteVector identifier = CardIdentifier();
    VC::ByteVector data = command.GetData();
    if (command.GetIns() == kEraseBinary) {
        const int end = data.size() >= 2 ? data[0] << 8 | data[1] : FileLength();
        const bool isKnown = end != std::numeric_limits<int>::max();
        data =
            VC::ByteVector(static_cast<unsigned char>(0), isKnown ? std::max(end - offset, 0) : 0);
    }
    // The process may end before it can tell the cache what it has written.
    VC::ByteVector blocks(0);
    if (auto file = m_cache.GetCache(m_selected, identifier))
        blocks = file->TakeBlocks(Short(offset), Short(data.size()));
    GetSmartCardComm().SendCommandAPDU(command, response);
    if (!response.IsSuccess())
        return;
    const int start = blocks.empty() ? offset : offset / s_BlockSize * s_BlockSize;
    if (blocks.empty())
        blocks = data;
    else
        blocks.ReplacetAtByteVector(offset - start, data);
    if (auto file = m_cache.GetCache(m_selected, identifier))
        file->AddToCache(Short(start), blocks);
}

} // namespace SCU
