// Runs a shell command for which the IAS test card is in the machine's reader, and the PKCS#11 library
// finds it. The card's PIN is 1234. With TEST_CARD_LOG in the environment it also shows what the card was
// asked.
#include "CardInformation.h"
#include "IasInstallation.h"
#include "PcscService.h"

#include <cstdio>
#include <cstdlib>
#include <exception>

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
        const test::InsertedCard inserted(card);
        const test::IasInstallation installation(argv[1], argv[2]);
        const int status = std::system(argv[3]);
        if (std::getenv("TEST_CARD_LOG") != nullptr)
            for (const std::string& line : inserted.Log())
                std::puts(line.c_str());
        return status == 0 ? 0 : 1;
    } catch (const std::exception& failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 3;
    }
}
