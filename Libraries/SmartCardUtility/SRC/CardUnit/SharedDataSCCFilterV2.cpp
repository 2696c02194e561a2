#include "SmartCardUtility/SRC/CardUnit/SharedDataSCCFilterV2.h"

#include "CoreLib/ByteVectorUtils.h"
#include "Platform/format_text.h"
#include "SmartCardUtility/SRC/CardUnit/SCUBase.h"
#include "SmartCardUtility/SRC/Runtime/Config.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"

#include <chrono>
#include <ctime>
#include <utility>

namespace SCU {

namespace {

// The time in UTC, filled up with zeros.
VC::ByteVector NewMarker() {
    constexpr int kLength = 32;
    using std::chrono::milliseconds;
    const auto now = std::chrono::duration_cast<milliseconds>(
        std::chrono::system_clock::now().time_since_epoch());
    const std::time_t seconds = now.count() / 1000;
    std::tm parts = {};
    char time[sizeof "20000101000000"] = {};
    std::strftime(time, sizeof time, "%Y%m%d%H%M%S", gmtime_r(&seconds, &parts));
    VC::ByteVector marker =
        VC::AsByteVector(VC::FormatText("%s.%.3iZ", time, static_cast<int>(now.count() % 1000)));
    marker.resize(kLength, 0);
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
    if ((m_rSCUBase.GetState_() & State_LastUpdateVerified) != 0 || m_identifier.empty())
        return;
    const MarkerFile file(*this, "check last update.");
    CompareMarkers();
    m_rSCUBase.SetState_(State_LastUpdateVerified);
}

void SharedDataSCCFilterV2::CompareMarkers() {
    const VC::ByteVector cached = CachedMarker();
    const VC::ByteVector marker = ReadMarker();
    if (marker.empty())
        return;
    if (marker == cached) {
        SCU_TRACE(DEBUG, "\t\t\tSharedDataFilter: last updates are equals.");
        return;
    }
    SCU_TRACE(DEBUG, "\t\t\tSharedDataFilter: last updates are differents.");
    const PathInfo& path = m_selected.path;
    FCI information;
    if (const auto file = m_cache->GetCache(path, m_identifier))
        information = FCI(file->GetFileCtrlInfo());
    m_cache->FlushCache(m_identifier);
    m_cache->AddCache(path, m_identifier, information);
    if (auto file = m_cache->GetCache(path, m_identifier))
        file->AddToCache(m_lastUpdateOffset, marker);
}

// Also when it is only a part of a block.
VC::ByteVector SharedDataSCCFilterV2::CachedMarker() {
    const auto file = m_cache->GetCache(m_selected.path, m_identifier);
    return file ? file->GetCache(m_lastUpdateOffset, m_lastUpdateLength) : VC::ByteVector(0);
}

// Empty when the card doesn't give one.
VC::ByteVector SharedDataSCCFilterV2::ReadMarker() {
    ResponseApdu response;
    if (!CheckFileSelection(0, response))
        return VC::ByteVector(0);
    CommandApdu read = MarkerCommand(Ins::ReadBinary);
    read.SetLe(m_lastUpdateLength);
    GetSmartCardComm().SendCommandAPDU(read, response);
    return response.IsSuccess() ? response.GetData() : VC::ByteVector(0);
}

// What the card refuses now it may take after the PIN.
void SharedDataSCCFilterV2::IncrementLastUpdate() {
    if ((m_rSCUBase.GetState_() & State_LastUpdateIncremented) != 0)
        return;
    const MarkerFile file(*this, "increment last update.");
    ResponseApdu response;
    if (!CheckFileSelection(0, response))
        return;
    CommandApdu update = MarkerCommand(Ins::UpdateBinary);
    update.SetData(NewMarker());
    SendWrite(m_lastUpdateOffset, update, response);
    if (response.IsSuccess())
        m_rSCUBase.SetState_(State_LastUpdateIncremented);
}

CommandApdu SharedDataSCCFilterV2::MarkerCommand(unsigned char ins) const {
    return {0, ins, static_cast<unsigned char>(m_lastUpdateOffset >> 8),
            static_cast<unsigned char>(m_lastUpdateOffset)};
}

} // namespace SCU
