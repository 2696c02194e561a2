// Runs a shell command for which the IAS test card is in the machine's reader, and the PKCS#11
// library finds it. The card's PIN is 1234. WithCard.h tells how the command moves it.
#include "CardInformation.h"
#include "IasInstallation.h"
#include "PcscService.h"
#include "WithCard.h"

#include <cstdio>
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
        const test::IasInstallation installation(argv[1], argv[2]);
        return test::WithCard(card, argv[1], argv[3]);
    } catch (const std::exception& failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 3;
    }
}
