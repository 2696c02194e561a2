/*
 * Runs a shell command on a second thread while the first one moves the card as the command asks.
 * Reader takes words from one pipe and repeats each in the other once it's carried out. After the
 * command the second thread writes "end", which stops the loop.
 */
#include "WithCard.h"

#include "PcscService.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <future>
#include <optional>
#include <stdexcept>
#include <string>
#include <utility>

namespace test {

namespace {

class Reader {
public:
    explicit Reader(std::shared_ptr<CardType> card) : m_card(std::move(card)) {
        m_inserted.emplace(m_card);
    }
    ~Reader() { Pull(); }

    // Returns at the word "end".
    void Obey(std::istream& orders, std::ostream& answers) {
        for (std::string order; orders >> order && order != "end"; answers << order << std::endl) {
            // Every order takes the card out first, so "insert" also works as a change of cards.
            Pull();
            if (order == "insert")
                m_inserted.emplace(m_card);
        }
    }

private:
    void Pull() {
        // The log belongs to the inserted card and must be shown before that is gone.
        if (m_inserted && std::getenv("TEST_CARD_LOG") != nullptr)
            for (const std::string& line : m_inserted->Log())
                std::puts(line.c_str());
        m_inserted.reset();
    }

    const std::shared_ptr<CardType> m_card;
    std::optional<InsertedCard> m_inserted;
};

// Open in both directions, so that nobody waits for the other one to open it.
std::fstream NewPipe(const std::string& path) {
    unlink(path.c_str());
    if (mkfifo(path.c_str(), 0600) != 0)
        throw std::runtime_error("can't make " + path);
    return std::fstream(path);
}

} // namespace

int WithCard(const std::shared_ptr<CardType>& card, const std::string& directory,
             const char* command) {
    Reader reader(card);
    std::fstream orders = NewPipe(directory + "/reader");
    std::fstream answers = NewPipe(directory + "/moved");
    // Must follow NewPipe: opening a pipe just for writing waits until somebody has it open for
    // reading, as orders does.
    std::ofstream end(directory + "/reader");
    auto status = std::async(std::launch::async, [&] {
        const int result = std::system(command);
        end << "end" << std::endl;
        return result;
    });
    reader.Obey(orders, answers);
    return status.get() == 0 ? 0 : 1;
}

} // namespace test
