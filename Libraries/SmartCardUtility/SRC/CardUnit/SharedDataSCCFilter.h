// Reads each file of a card only once for all processes.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/SmartCardCommFilter.h"
#include "SmartCardUtility/SRC/SharedState/CacheManager.h"
#include "SmartCardUtility/SRC/Values/PathInfo.h"

#include <cstdint>
#include <memory>
#include <utility>

namespace SCU {

class SCUBase;

// Files that are selected by path from the MF come from a cache, which gets whatever is read from
// the card or written to it. On the card they are selected only when it has to be asked.
//
// After any other selection all commands go to the card. Hold a PCSCTransaction from there to the
// last one: once somebody has selected a file by path, reads and writes get 6986.
//
// The cache keeps no files that want a PIN, none of a card without an identifier, and none at all
// when the settings switch it off.
//
// A short identifier selects the file whose identifier is that number. A read that begins behind
// the end of a file gets 6B00.
class SharedDataSCCFilter : public SmartCardCommFilter {
public:
    // The card unit must outlive the filter.
    SharedDataSCCFilter(SCUBase& scu, std::unique_ptr<SmartCardComm> next);

    // The files that go with the card's session: both must belong to the same user.
    void SetCache(std::shared_ptr<CacheManager> cache) { m_cache = std::move(cache); }

    // Where the card has the marker that changes with its files, see SharedDataSCCFilterV2.
    virtual void SetLastUpdateParam(const VC::ByteVector& path, std::uint16_t offset,
                                    std::uint16_t length);

    // Finds out whether somebody else may have changed the card, as before each use of its files.
    void CheckFiles();
    // The same, also for programs that share nothing with this one, as in a container: the card's
    // session doesn't tell of them. Costs a look at the marker each time, and without one all
    // files.
    void CheckFilesAnew();
    // To be called in the transaction of a change before anything is read for it. What only a
    // marker vouches for is read anew when the card doesn't take another one: then it may be the
    // same for ever, whatever others write.
    void AnnounceChange();

protected:
    void SendCommandAPDUFilterMode(CommandApdu& command, ResponseApdu& response) override;

    // Called within a transaction: before files are used, and before one is written. The second one
    // is false when what was read until now may be out of date; nothing may rely on it then.
    virtual void CheckLastUpdate() {}
    virtual bool IncrementLastUpdate() { return true; }

    struct Selection {
        PathInfo path;
        bool isFolder = false; // as far as the card has said
    };

    // Selects the file on the card unless it is. Whether it is now; else `response` is the card's
    // refusal.
    bool CheckFileSelection(unsigned char cla, ResponseApdu& response);
    // Sends UPDATE or ERASE BINARY for the file that is selected on the card.
    void SendWrite(int offset, CommandApdu& command, ResponseApdu& response);
    // Also what other processes have in the cache.
    void ForgetFiles();

    SCUBase& m_rSCUBase;
    std::shared_ptr<CacheManager> m_cache = std::make_shared<CacheManager>();
    // What the cache knows the card by; empty, and nothing is cached, while that isn't known. Is
    // asked for at the start of each command.
    VC::ByteVector m_identifier;
    Selection m_selected; // by the layers above; the card may still have another file
    VC::ByteVector m_lastUpdatePath;
    std::uint16_t m_lastUpdateOffset = 0;
    std::uint16_t m_lastUpdateLength = 0;

private:
    friend class SelectionHold;

    bool IsCacheVerified() const; // then neither needs to be asked for
    void LearnIdentifier();
    void SendSelectFileAPDU(const CommandApdu& command, ResponseApdu& response);
    void SendReadBinaryAPDU(CommandApdu& command, ResponseApdu& response);
    void SendUpdateBinaryAPDU(CommandApdu& command, ResponseApdu& response);
    int TakeOffset(const CommandApdu& command);
    void SendForUnknownFile(CommandApdu& command, ResponseApdu& response);
    int FileLength();
    bool ReadFromCache(int offset, int length, ResponseApdu& response);
    void ReadFromCard(unsigned char cla, int offset, int length, int fileLength,
                      ResponseApdu& response);
    void ReadBlock(unsigned char cla, int offset, int length, ResponseApdu& response);
    void Store(int offset, const VC::ByteVector& data);

    const bool m_isCacheOn;
};

// Keeps what the layers above have selected, while the card unit selects something for itself.
class SelectionHold {
public:
    explicit SelectionHold(SharedDataSCCFilter& filter)
        : m_filter(filter), m_selected(filter.m_selected) {}
    ~SelectionHold() { m_filter.m_selected = m_selected; }
    SelectionHold(const SelectionHold&) = delete;
    SelectionHold& operator=(const SelectionHold&) = delete;

private:
    SharedDataSCCFilter& m_filter;
    const SharedDataSCCFilter::Selection m_selected;
};

} // namespace SCU
