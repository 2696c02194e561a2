// Runs a shell command for which the IAS test card is in the machine's reader, and the PKCS#11
// library finds it. The card's PIN is 1234. With TEST_CARD_LOG in the environment it also shows
// what the card was asked. The command moves the card with the two pipes in the directory for
// settings:
//     echo pull >"$VC_PATH/reader"; read -r <"$VC_PATH/moved"
// and the same with "insert".
#include "CardInformation.h"
#include "IasInstallation.h"
#include "PcscService.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <fstream>
#include <future>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <utility>

namespace {

class Reader {
public:
    explicit Reader(std::shared_ptr<test::IasCard> card) : m_card(std::move(card)) {
        m_inserted.emplace(m_card);
    }
    ~Reader() { Pull(); }

    // Returns at the word "end".
    void Obey(std::istream& orders, std::ostream& answers) {
        for (std::string order; orders >> order && order != "end"; answers << order << std::endl) {
            Pull();
            if (order == "insert")
                m_inserted.emplace(m_card);
        }
    }

private:
    void Pull() {
        if (m_inserted && std::getenv("TEST_CARD_LOG") != nullptr)
            for (const std::string& line : m_inserted->Log())
                std::puts(line.c_str());
        m_inserted.reset();
    }

    const std::shared_ptr<test::IasCard> m_card;
    std::optional<test::InsertedCard> m_inserted;
};

// Open in both directions, so that nobody waits for the other one to open it.
std::fstream NewPipe(const std::string& path) {
    unlink(path.c_str());
    if (mkfifo(path.c_str(), 0600) != 0)
        throw std::runtime_error("can't make " + path);
    return std::fstream(path);
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 4) {
        std::fprintf(stderr, "Usage: %s <directory for settings> <token module> <shell command>\n",
                     argv[0]);
        return 2;
    }
    try {
        const test::PcscService service;
        const auto card = test::IasCard::Issued();
        test::CardInformation().PutOn(*card);
        Reader reader(card);
        const std::string directory = argv[1];
        const test::IasInstallation installation(directory, argv[2]);
        std::fstream orders = NewPipe(directory + "/reader");
        std::fstream answers = NewPipe(directory + "/moved");
        std::ofstream end(directory + "/reader");
        auto status = std::async(std::launch::async, [&] {
            const int result = std::system(argv[3]);
            end << "end" << std::endl;
            return result;
        });
        reader.Obey(orders, answers);
        return status.get() == 0 ? 0 : 1;
    } catch (const std::exception& failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 3;
    }
}
