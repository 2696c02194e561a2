// The cache of card files for cards that tell when somebody has changed them.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/SharedDataSCCFilter.h"

#include <memory>

namespace SCU {

// A file on the card holds a marker. The first use of a cached file in a session compares it with
// the one in the cache, and forgets the card's files when they differ; the first writing stores a
// new one, the time. A session lasts as long as the card unit's state says, for all processes.
class SharedDataSCCFilterV2 : public SharedDataSCCFilter {
public:
    // The settings may say which file has the marker, and where.
    SharedDataSCCFilterV2(SCUBase& scu, std::unique_ptr<SmartCardComm> next);

protected:
    void CheckLastUpdate() override;
    void IncrementLastUpdate() override;

private:
    class MarkerFile;

    void CompareMarkers();
    VC::ByteVector CachedMarker();
    VC::ByteVector ReadMarker();
    CommandApdu MarkerCommand(unsigned char ins) const;
};

} // namespace SCU
