// The cache of card files for cards that tell when somebody has changed them.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/SharedDataSCCFilter.h"

#include <memory>

namespace SCU {

// A file on the card holds a marker. Each change that is announced, and the first writing in a
// session, store a new one, the time. The first use of a cached file compares it with the one in
// the cache. The card's files are forgotten unless it is the same, and one that tells of every
// change: it doesn't when there are files that can be changed without it. A session lasts as long
// as the card unit's state says, for all processes.
class SharedDataSCCFilterV2 : public SharedDataSCCFilter {
public:
    // The settings may say which file has the marker, and where.
    SharedDataSCCFilterV2(SCUBase& scu, std::unique_ptr<SmartCardComm> next);

protected:
    void CheckLastUpdate() override;
    bool IncrementLastUpdate() override;

private:
    class MarkerFile;

    VC::ByteVector CompareMarkers();
    VC::ByteVector CachedMarker();
    VC::ByteVector ReadMarker();
    bool TellsOfChanges();
    FCI Information();
    void ForgetAllBut(const FCI& information);
    bool WriteMarker();
    void Distrust();
    CommandApdu MarkerCommand(unsigned char ins) const;
};

} // namespace SCU
