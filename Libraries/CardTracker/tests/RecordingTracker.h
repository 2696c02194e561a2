// Trackers that write down what they are told.
#pragma once

#include "CardTracker/CardRemovalTracker.h"
#include "CardTracker/CardTracker.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

using Events = std::vector<std::string>;

// Filled by a tracker's thread and emptied by the test's, so the mutex guards each access to the
// events.
class EventLog {
public:
    void Add(const std::string& event) {
        const std::lock_guard<std::mutex> lock(m_mutex);
        m_events.push_back(event);
        m_changed.notify_all();
    }

    // The next events, in their order; fewer when they don't come.
    Events Take(std::size_t count) {
        std::unique_lock<std::mutex> lock(m_mutex);
        // The limit only matters to a failing test: after 30 seconds Take goes on with what is
        // there, and the comparison in the test shows what is missing.
        m_changed.wait_for(lock, std::chrono::seconds(30),
                           [&] { return m_events.size() >= count; });
        const auto end = m_events.begin() + std::min(count, m_events.size());
        const Events taken(m_events.begin(), end);
        m_events.erase(m_events.begin(), end);
        return taken;
    }

    // Those that nobody took.
    Events Rest() const {
        const std::lock_guard<std::mutex> lock(m_mutex);
        return m_events;
    }

private:
    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    Events m_events;
};

class RecordingTracker : public CCardTracker, public EventLog {
public:
    // The thread calls the overrides below and uses the log, so it has to end before this part of
    // the object is destroyed; a stop in the base class would come too late.
    ~RecordingTracker() override { stop(); }

    // Called by the thread that reports, after the event was added: a test may have taken the
    // event before this function ends. Set it before start().
    std::function<void(const std::string& event)> whileReporting;

private:
    void onCardInsertion(const std::string& reader, SCARD_READERSTATE state) override {
        // A length of 0 means that the card gave no ATR.
        Report(state.cbAtr != 0 ? "card+ " + reader : "card without ATR+ " + reader);
    }
    void onCardUpdate(const std::string& reader, SCARD_READERSTATE) override {
        Report("card~ " + reader);
    }
    void onCardRemoval(const std::string& reader, SCARD_READERSTATE) override {
        Report("card- " + reader);
    }
    void onReaderInsertion(const std::string& reader, SCARD_READERSTATE) override {
        Report("reader+ " + reader);
    }
    void onReaderRemoval(const std::string& reader) override { Report("reader- " + reader); }

    void Report(const std::string& event) {
        Add(event);
        if (whileReporting)
            whileReporting(event);
    }
};

class RecordingRemovalTracker : public CCardRemovalTracker, public EventLog {
public:
    using CCardRemovalTracker::CCardRemovalTracker;
    // Stops here for the same reason as RecordingTracker.
    ~RecordingRemovalTracker() override { stop(); }

private:
    void onCardRemoval(long result) override { Add(std::to_string(result)); }
};
