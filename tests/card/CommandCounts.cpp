/*
 * Keeps an atomic counter for each of the 256 instruction bytes in an anonymous shared mapping,
 * which a fork doesn't copy, so processes can count without a lock or messages.
 */
#include "CommandCounts.h"

#include <sys/mman.h>

#include <cerrno>
#include <system_error>

namespace test {

namespace {

constexpr unsigned kInstructions = 256;
constexpr std::size_t kSize = kInstructions * sizeof(std::atomic<unsigned>);

} // namespace

CommandCounts::CommandCounts() {
    void* const memory =
        mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED)
        throw std::system_error(errno, std::generic_category(), "mmap");
    // The kernel fills such pages with zeros, so the counters start at 0 without Clear.
    m_counts = static_cast<std::atomic<unsigned>*>(memory);
}

CommandCounts::~CommandCounts() {
    munmap(m_counts, kSize);
}

void CommandCounts::Clear() {
    for (unsigned instruction = 0; instruction < kInstructions; ++instruction)
        m_counts[instruction] = 0;
}

unsigned CommandCounts::Total() const {
    unsigned total = 0;
    for (const auto& [instruction, count] : All())
        total += count;
    return total;
}

std::map<unsigned, unsigned> CommandCounts::All() const {
    std::map<unsigned, unsigned> counts;
    // Reads each counter once, so the count that is tested is also the one stored, even while
    // another process counts on.
    for (unsigned instruction = 0; instruction < kInstructions; ++instruction)
        if (const unsigned count = m_counts[instruction])
            counts[instruction] = count;
    return counts;
}

} // namespace test
