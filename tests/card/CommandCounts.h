// How often a card got which command.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>

namespace test {

// Processes that are forked from the one that made the object have the same counts. Instructions
// are those that the reader saw: each part of a chain counts, and GET RESPONSE (c0) does, too.
class CommandCounts {
public:
    CommandCounts();
    ~CommandCounts();
    CommandCounts(const CommandCounts&) = delete;
    CommandCounts& operator=(const CommandCounts&) = delete;

    void Add(std::uint8_t instruction) { ++m_counts[instruction]; }
    void Clear();

    unsigned Of(std::uint8_t instruction) const { return m_counts[instruction]; }
    unsigned Total() const;
    std::map<unsigned, unsigned> All() const; // the counts that aren't 0, by instruction

private:
    std::atomic<unsigned>* m_counts;
};

} // namespace test
