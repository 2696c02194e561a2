// The same as with-ias-card, with a PKCS #15 card.
#include "P15Information.h"
#include "P15Installation.h"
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
        const auto card = test::KestrelCard::Issued();
        test::P15Information().PutOn(*card);
        const test::P15Installation installation(argv[1], argv[2]);
        return test::WithCard(card, argv[1], argv[3]);
    } catch (const std::exception& failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 3;
    }
}
