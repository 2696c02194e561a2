// The machine's PC/SC service with virtual readers, for one test.
#pragma once

#include "CardType.h"

#include <memory>
#include <string>
#include <vector>

namespace test {

// Starts the service; the test process must not have used PC/SC before, nor have other threads.
// Where the system allows it the test gets a service, shared memory and semaphores of its own,
// which go with it; else it waits until no other test uses the service. Processes that the test
// forks see the same as the test. Throws std::runtime_error when the service can't be had.
class PcscService {
public:
    static constexpr const char* kReader = "Virtual PCD 00 00";
    static constexpr const char* kSecondReader = "Virtual PCD 00 01";
    static constexpr const char* kPluggedReader = "Plugged Reader 00 00";

    // False where the system allows this user none.
    static bool IsAllowed();

    PcscService();
    ~PcscService();
    PcscService(const PcscService&) = delete;
    PcscService& operator=(const PcscService&) = delete;

    // As when the administrator restarts it. Both return when it has happened; inserted cards are
    // in their readers again after Start.
    void Stop();
    void Start();

    // A third reader, which isn't there at first. Both return when the service has noticed.
    void PlugReader();
    void UnplugReader();

private:
    friend class InsertedCard;
    class Process;
    std::unique_ptr<Process> m_process;
};

// A card in a reader, from the construction to Pull or the end of the object. Both return when the
// service has noticed. There must be a PcscService, which lives longer.
class InsertedCard {
public:
    explicit InsertedCard(std::shared_ptr<CardType> card,
                          const std::string& reader = PcscService::kReader);
    ~InsertedCard();
    InsertedCard(const InsertedCard&) = delete;
    InsertedCard& operator=(const InsertedCard&) = delete;

    void Pull();

    // The commands that the card got since it is in the reader and its answers, as
    // "00a4040c... -> 9000", resets as "reset".
    std::vector<std::string> Log() const;
    void ClearLog();

private:
    class Connection;
    std::unique_ptr<Connection> m_connection;
};

} // namespace test
