#include "SmartCardUtility/SRC/CardUnit/SharedDataSCCFilterV2.h"

#include "CoreLib/ByteVectorUtils.h"
#include "Platform/format_text.h"
#include "SmartCardUtility/SRC/CardUnit/SCUBase.h"
#include "SmartCardUtility/SRC/CardUnit/SecureMessagingSSCFilter.h"
#include "SmartCardUtility/SRC/Runtime/Config.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <utility>

namespace SCU {

namespace {

constexpr int kMarkerLength = 32;
constexpr int kTimeLength = sizeof "20000101000000.000Z" - 1;

// The time in UTC, filled up with zeros.
VC::ByteVector NewMarker() {
    using std::chrono::milliseconds;
    const auto now = std::chrono::duration_cast<milliseconds>(
        std::chrono::system_clock::now().time_since_epoch());
    const std::time_t seconds = now.count() / 1000;
    std::tm parts = {};
    char time[sizeof "20000101000000"] = {};
    std::strftime(time, sizeof time, "%Y%m%d%H%M%S", gmtime_r(&seconds, &parts));
    VC::ByteVector marker =
        VC::AsByteVector(VC::FormatText("%s.%.3iZ", time, static_cast<int>(now.count() % 1000)));
    marker.resize(kMarkerLength, 0);
    return marker;
}

} // namespace

// Has the marker's file selected, while the one selected by the caller waits.
class SharedDataSCCFilterV2::MarkerFile {
public:
    MarkerFile(SharedDataSCCFilterV2& filter, const char* purpose)
        : m_purpose(purpose), m_hold(filter) {
        SCU_TRACE(DEBUG, "\t\t\tSharedDataFilter: " << m_purpose << " [begin[");
        filter.m_selected = {PathInfo(filter.m_lastUpdatePath)};
    }
    ~MarkerFile() {
        SCU_TRACE(DEBUG, "\t\t\tSharedDataFilter: " << m_purpose << " ]end] (" << m_time << " ms)");
    }
    MarkerFile(const MarkerFile&) = delete;
    MarkerFile& operator=(const MarkerFile&) = delete;

private:
    const char* const m_purpose;
    const SelectionHold m_hold;
    const PerfCounter m_time{IsLogActivated()};
};

SharedDataSCCFilterV2::SharedDataSCCFilterV2(SCUBase& scu, std::unique_ptr<SmartCardComm> next)
    : SharedDataSCCFilter(scu, std::move(next)) {
    SetLastUpdateParam(VC::ByteVector(Config::CacheCounterPath("00 02").c_str()),
                       Config::CacheCounterOffset(0), Config::CacheCounterLength(32));
}

// The state tells of it only when it is done: the process may end before.
void SharedDataSCCFilterV2::CheckLastUpdate() {
    if ((m_rSCUBase.GetState_() & State_LastUpdateVerified) != 0)
        return;
    const MarkerFile file(*this, "check last update.");
    m_rSCUBase.GetContext().FollowMarker(CompareMarkers());
    m_rSCUBase.SetState_(State_LastUpdateVerified);
}

// Gives the card's marker if it proves anything. For who caches nothing that isn't worth a command.
VC::ByteVector SharedDataSCCFilterV2::CompareMarkers() {
    const VC::ByteVector cached = CachedMarker();
    const VC::ByteVector marker = m_identifier.empty() ? VC::ByteVector() : ReadMarker();
    if (!marker.empty() && marker == cached) {
        SCU_TRACE(DEBUG, "\t\t\tSharedDataFilter: last updates are equals.");
        return marker;
    }
    if (!marker.empty())
        SCU_TRACE(DEBUG, "\t\t\tSharedDataFilter: last updates are differents.");
    ForgetAllBut(Information());
    if (auto file = m_cache->GetCache(m_selected.path, m_identifier))
        file->AddToCache(m_lastUpdateOffset, marker);
    return marker;
}

// Also when it is only a part of a block, which can't be told from one that nobody has read if it
// has nothing but zeros.
VC::ByteVector SharedDataSCCFilterV2::CachedMarker() {
    const auto file = m_cache->GetCache(m_selected.path, m_identifier);
    if (!file)
        return VC::ByteVector();
    VC::ByteVector marker = file->GetCache(m_lastUpdateOffset, m_lastUpdateLength);
    if (!marker.empty() && marker.Max() == 0 &&
        !file->IsCacheInit(m_lastUpdateOffset, m_lastUpdateLength))
        marker.clear();
    return marker;
}

// Empty when the card doesn't give one that tells of each change.
VC::ByteVector SharedDataSCCFilterV2::ReadMarker() {
    ResponseApdu response;
    if (!CheckFileSelection(0, response) || !TellsOfChanges())
        return VC::ByteVector();
    CommandApdu read = MarkerCommand(Ins::ReadBinary);
    read.SetLe(m_lastUpdateLength);
    GetSmartCardComm().SendCommandAPDU(read, response);
    const bool isWhole = response.IsSuccess() && response.GetDataLength() == m_lastUpdateLength;
    return isWhole ? response.GetData() : VC::ByteVector();
}

// Not when it has no room, or when it can't be changed by everybody who can change other files.
bool SharedDataSCCFilterV2::TellsOfChanges() {
    const FCI information = Information();
    return m_lastUpdateLength >= kTimeLength &&
           information.GetFileSize() >= m_lastUpdateOffset + kMarkerLength &&
           PinOf(information.ConditionToChange()) == 0;
}

// What the card has told of the marker's file, or Distrust has put there.
FCI SharedDataSCCFilterV2::Information() {
    const auto file = m_cache->GetCache(m_selected.path, m_identifier);
    return file ? FCI(file->GetFileCtrlInfo()) : FCI();
}

void SharedDataSCCFilterV2::ForgetAllBut(const FCI& information) {
    ForgetFiles();
    if (!information.empty())
        m_cache->AddCache(m_selected.path, m_identifier, information);
}

bool SharedDataSCCFilterV2::IncrementLastUpdate() {
    if ((m_rSCUBase.GetState_() & State_LastUpdateIncremented) != 0)
        return true;
    const MarkerFile file(*this, "increment last update.");
    if (WriteMarker()) {
        m_rSCUBase.SetState_(State_LastUpdateIncremented);
        return true;
    }
    // What the card refuses now it may take after the PIN. Others have to do without a marker then.
    if (m_rSCUBase.GetContext().GetMarker().empty())
        return true;
    Distrust();
    return false;
}

bool SharedDataSCCFilterV2::WriteMarker() {
    ResponseApdu response;
    if (!CheckFileSelection(0, response))
        return false;
    // A change is announced before the channel is there that its writings need.
    SecureMessagingSSCFilter& secure = m_rSCUBase.GetSecureMessagingSSCFilter();
    const unsigned char condition = Information().ConditionToChange();
    const bool needsChannel = condition != 0 && PinOf(condition) == 0;
    const SecurityLevelSwitch channel(
        secure, needsChannel ? std::max(secure.GetSecurityLevel(), SecurityLevel{1})
                             : secure.GetSecurityLevel());
    SharedContext& context = m_rSCUBase.GetContext();
    const VC::ByteVector last = context.GetMarker();
    VC::ByteVector marker;
    do // not twice that of the same millisecond
        marker = NewMarker();
    while (!last.empty() && marker.substr(0, m_lastUpdateLength) == last);
    CommandApdu update = MarkerCommand(Ins::UpdateBinary);
    update.SetData(marker);
    SendWrite(m_lastUpdateOffset, update, response);
    if (response.IsSuccess() && !last.empty())
        context.SetMarker(marker.substr(0, m_lastUpdateLength));
    return response.IsSuccess();
}

// The card says that the file can be written, but its memory is worn out. The cache keeps that: the
// next sessions must not believe the marker either.
void SharedDataSCCFilterV2::Distrust() {
    FCI information = Information();
    information.ForbidChanges();
    ForgetAllBut(information);
    SharedContext& context = m_rSCUBase.GetContext();
    context.SetMarker({});
    context.RenewEdition();
}

CommandApdu SharedDataSCCFilterV2::MarkerCommand(unsigned char ins) const {
    return {0, ins, static_cast<unsigned char>(m_lastUpdateOffset >> 8),
            static_cast<unsigned char>(m_lastUpdateOffset)};
}

} // namespace SCU
