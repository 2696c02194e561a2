#include "SmartCardUtility/SRC/CardUnit/SharedDataSCCFilterV2.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"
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

// What is done once in a session, while the file selected by the caller waits. The state tells of
// it before it is done, because that means commands, too.
class SharedDataSCCFilterV2::Session {
public:
    Session(SharedDataSCCFilterV2& filter, SCUState state, const char* text)
        : m_filter(filter), m_state(state), m_text(text), m_selected(filter.m_selected) {
        SCU_TRACE(DEBUG, "\t\t\tSharedDataFilter: " << m_text << " [begin[");
        m_filter.m_rSCUBase.SetState_(m_state);
    }
    ~Session() {
        m_filter.m_selected = m_selected;
        if (!m_isDone)
            TryAgainLater();
        SCU_TRACE(DEBUG, "\t\t\tSharedDataFilter: " << m_text << " ]end] (" << m_time << " ms)");
    }
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;

    void SetDone() { m_isDone = true; }

private:
    void TryAgainLater() {
        try {
            m_filter.m_rSCUBase.GetContext().ChangeState(~m_state, 0);
        } catch (const VC::CardFrameworkException&) {
            // The failure that is on its way tells more.
        }
    }

    SharedDataSCCFilterV2& m_filter;
    const SCUState m_state;
    const char* const m_text;
    const PathInfo m_selected;
    const PerfCounter m_time{IsLogActivated()};
    bool m_isDone = false;
};

SharedDataSCCFilterV2::SharedDataSCCFilterV2(SCUBase& scu, std::unique_ptr<SmartCardComm> next)
    : SharedDataSCCFilter(scu, std::move(next)) {
    SetLastUpdateParam(VC::ByteVector(Config::CacheCounterPath("00 02").c_str()),
                       Config::CacheCounterOffset(0), Config::CacheCounterLength(32));
}

void SharedDataSCCFilterV2::CheckLastUpdate() {
    if ((m_rSCUBase.GetState_() & State_LastUpdateVerified) != 0)
        return;
    Session session(*this, State_LastUpdateVerified, "check last update.");
    CompareMarkers();
    session.SetDone();
}

void SharedDataSCCFilterV2::CompareMarkers() {
    m_selected = PathInfo(m_lastUpdatePath);
    const VC::ByteVector cached = CachedMarker();
    const VC::ByteVector marker = ReadMarker();
    if (marker.empty())
        return;
    if (marker == cached) {
        SCU_TRACE(DEBUG, "\t\t\tSharedDataFilter: last updates are equals.");
        return;
    }
    SCU_TRACE(DEBUG, "\t\t\tSharedDataFilter: last updates are differents.");
    const VC::ByteVector identifier = CardIdentifier();
    m_cache.FlushCache(identifier);
    if (auto file = m_cache.GetCache(m_selected, identifier))
        file->AddToCache(m_lastUpdateOffset, marker);
}

VC::ByteVector SharedDataSCCFilterV2::CachedMarker() {
    const VC::ByteVector identifier = CardIdentifier();
    const auto file = m_cache.GetCache(m_selected, identifier);
    const bool isKnown = file && file->IsCacheInit(m_lastUpdateOffset, m_lastUpdateLength);
    return isKnown ? file->GetCache(m_lastUpdateOffset, m_lastUpdateLength) : VC::ByteVector(0);
}

// Empty when the card doesn't give one.
VC::ByteVector SharedDataSCCFilterV2::ReadMarker() {
    constexpr unsigned char kReadBinary = 0xB0;
    ResponseApdu response;
    if (!CheckFileSelection(0, response))
        return VC::ByteVector(0);
    CommandApdu read(0, kReadBinary, static_cast<unsigned char>(m_lastUpdateOffset >> 8),
                     static_cast<unsigned char>(m_lastUpdateOffset), {}, m_lastUpdateLength);
    GetSmartCardComm().SendCommandAPDU(read, response);
    return response.IsSuccess() ? response.GetData() : VC::ByteVector(0);
}

void SharedDataSCCFilterV2::IncrementLastUpdate() {
    if ((m_rSCUBase.GetState_() & State_LastUpdateIncremented) != 0)
        return;
    Session session(*this, State_LastUpdateIncremented, "increment last update.");
    ResponseApdu response;
    m_rSCUBase.SelectFileByPathFromRoot_(m_lastUpdatePath, response);
    if (response.IsSuccess())
        m_rSCUBase.UpdateBinary_(m_lastUpdateOffset, NewMarker(), response);
    session.SetDone();
}

} // namespace SCU
