// Stands in for the program of that name: it writes what it is told into the file that BIO_LOG
// names, and after the first message says what BIO_ANSWERS holds, "type:text" or "type=number"
// between blanks. "0=50" reads the next message and waits 50 milliseconds.
#include "BioPeer.h"

#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <sstream>

namespace {

std::string Setting(const char* name) {
    const char* value = std::getenv(name);
    return value != nullptr ? value : "";
}

} // namespace

int main(int argc, char** argv) {
    std::ofstream log(Setting("BIO_LOG"), std::ios::binary);
    if (argc != 2) {
        for (int i = 0; i < argc; ++i)
            log << argv[i] << '\n';
        return 0;
    }
    if (Setting("BIO_ANSWERS") == "none")
        return 1;
    if (Setting("BIO_ANSWERS") == "late")
        sleep(1);
    test::BioPeer library;
    if (!library.Listen(argv[1]) || !library.Accept())
        return 1;
    log << library.Receive() << std::flush;
    std::istringstream answers(Setting("BIO_ANSWERS"));
    for (std::string answer; answers >> answer && answer != "late";) {
        if (answer == "hang")
            pause();
        const auto type = static_cast<char>(answer[0] - '0');
        std::string value = answer.substr(2);
        if (answer[1] == '=') {
            const int number = std::stoi(value);
            value.assign(reinterpret_cast<const char*>(&number), sizeof number);
            if (type == 0) {
                log << library.Receive() << std::flush;
                usleep(static_cast<useconds_t>(number) * 1000);
                continue;
            }
        }
        library.Send(type, value);
    }
    for (std::string message = library.Receive(); !message.empty(); message = library.Receive())
        log << message << std::flush;
    return 0;
}
