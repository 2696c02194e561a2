// Reads each file of a card only once for all processes.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/SmartCardCommFilter.h"
#include "SmartCardUtility/SRC/SharedState/CacheManager.h"
#include "SmartCardUtility/SRC/Values/PathInfo.h"

#include <cstdint>
#include <memory>

namespace SCU {

class SCUBase;

// Answers from the cache of card files what it can, and keeps there what the card answers or
// stores. That needs a selection by path from the MF; after any other one all commands go to the
// card. A file is selected on the card only when something is really read or written.
//
// A file that is named by a short identifier is taken for the one with that number as its
// identifier, and is selected afterwards.
class SharedDataSCCFilter : public SmartCardCommFilter {
public:
    // Transparent when the settings switch the cache off. The card unit must outlive the filter.
    SharedDataSCCFilter(SCUBase& scu, std::unique_ptr<SmartCardComm> next);

    // Where the card has the marker that changes with its files, see SharedDataSCCFilterV2.
    virtual void SetLastUpdateParam(const VC::ByteVector& path, std::uint16_t offset,
                                    std::uint16_t length);

protected:
    void SendCommandAPDUFilterMode(CommandApdu& command, ResponseApdu& response) override;

    // Called within a transaction, with a file selected by path: before it is read, and before it
    // is written.
    virtual void CheckLastUpdate() {}
    virtual void IncrementLastUpdate() {}

    // Selects the file on the card unless it is. Whether it is now; else `response` is the card's
    // refusal.
    bool CheckFileSelection(unsigned char cla, ResponseApdu& response);

    // What the cache knows the card by; empty, and nothing is cached, while that isn't known.
    VC::ByteVector CardIdentifier();

    SCUBase& m_rSCUBase;
    CacheManager m_cache;
    PathInfo m_selected; // by the layers above; the card may still have another file
    VC::ByteVector m_lastUpdatePath{0};
    std::uint16_t m_lastUpdateOffset = 0;
    std::uint16_t m_lastUpdateLength = 0;

private:
    void SendSelectFileAPDU(const CommandApdu& command, ResponseApdu& response);
    void SendReadBinaryAPDU(CommandApdu& command, ResponseApdu& response);
    void SendReadBinaryAPDUOne(unsigned char cla, int offset, ResponseApdu& response);
    void SendUpdateBinaryAPDU(CommandApdu& command, ResponseApdu& response);
    void SendWrite(int offset, CommandApdu& command, ResponseApdu& response);
    int TakeOffset(const CommandApdu& command);
    int FileLength();
};

} // namespace SCU
