// Tells a subclass when the card in one reader has gone.
#pragma once

#include "CardTracker/PcscThread.h"

#include <mutex>
#include <string>

// The callback runs once for every start, on a thread of the tracker, or in stop if the PC/SC
// service hangs. What it throws is dropped. It must not call stop. A subclass calls stop in its own
// destructor, because afterwards there is nothing left to call back.
class CCardRemovalTracker {
public:
    explicit CCardRemovalTracker(const std::string& reader = "");
    virtual ~CCardRemovalTracker();
    CCardRemovalTracker(const CCardRemovalTracker&) = delete;
    CCardRemovalTracker& operator=(const CCardRemovalTracker&) = delete;

    // Counts from the next start on.
    void setReader(const std::string& reader);
    std::string reader() const;

    // Starts watching, unless that goes on already. isRunning tells whether it could.
    void start();
    // Ends the watch within a second; the callback has run when it returns. The caller holds no
    // lock that the callback takes.
    void stop();
    bool isRunning() const;

protected:
    // 0: there is no usable card (any more). SCARD_E_CANCELLED: the watch was stopped. Else the
    // code with which the PC/SC service failed.
    virtual void onCardRemoval(long result);

private:
    mutable std::mutex m_mutex;
    std::string m_reader;
    PcscThread m_thread;
};
