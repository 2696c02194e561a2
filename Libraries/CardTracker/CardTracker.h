// Watches all readers of the machine and tells a subclass what happens to them and their cards.
#pragma once

#include "CardTracker/PcscThread.h"
#include "CardTracker/ReaderList.h"

#include <atomic>
#include <cstdint>
#include <string>

// The PC/SC service may stop and come back: its readers then go, and are reported as new ones
// later.
//
// The callbacks run on a thread of the tracker, one at a time, between start and the return of
// stop. What they throw is dropped. They must not call stop. A subclass calls stop in its own
// destructor, because afterwards there is nothing left to call back.
class CCardTracker {
public:
    CCardTracker();
    virtual ~CCardTracker();
    CCardTracker(const CCardTracker&) = delete;
    CCardTracker& operator=(const CCardTracker&) = delete;

    // Starts watching, unless that goes on already. The readers and cards that are there at the
    // start are reported only on request; else they are the result, and all that happens to them
    // from then on is reported. Throws os_error when there is no thread to be had.
    CReaderList start(bool notifyOnStart);
    // Ends the watch within a second, or when a running callback has returned; nothing is reported
    // any more then. The caller holds no lock that a callback takes.
    void stop();

    int state() const; // 0: stopped, 1: waiting for the service, 3: watching
    bool notifyCardAndReaderEvenOnStart() const;

    // How long to wait between two attempts to reach the service; 1,000 unless set.
    void setTimeoutWaitSCRM(std::uint32_t ms);

protected:
    // A card is usable when it answered the reader: present and not mute. A new reader is reported
    // before its card, and a card goes before its reader does. The state holds the reader's state
    // before the event in dwCurrentState and the new one in dwEventState.
    virtual void onCardInsertion(const std::string& reader, SCARD_READERSTATE state);
    // Anything else that changed, such as a card that doesn't answer. A card swapped however
    // quickly is a removal and an insertion.
    virtual void onCardUpdate(const std::string& reader, SCARD_READERSTATE state);
    virtual void onCardRemoval(const std::string& reader, SCARD_READERSTATE state);
    virtual void onReaderInsertion(const std::string& reader, SCARD_READERSTATE state);
    virtual void onReaderRemoval(const std::string& reader);

private:
    class Watch;

    std::atomic<bool> m_notifyOnStart{false};
    std::atomic<std::uint32_t> m_serviceWait{1000};
    PcscThread m_thread;
};
