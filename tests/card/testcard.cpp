// Runs a program with a PKCS #15 card and an IAS card in the readers, for trying things out, then
// shows what the cards were asked.
#include "CardInformation.h"
#include "IasCard.h"
#include "P15Information.h"
#include "PcscService.h"

#include <cstdio>
#include <cstdlib>
#include <exception>

int main(int argc, char** argv) {
    if (argc != 2) {
        std::fprintf(stderr, "Usage: %s <shell command>\n", argv[0]);
        return 2;
    }
    try {
        const test::PcscService service;
        const auto p15Card = test::KestrelCard::Issued();
        test::P15Information().PutOn(*p15Card);
        const test::InsertedCard p15(p15Card);
        const auto iasCard = test::IasCard::Issued();
        test::CardInformation().PutOn(*iasCard);
        const test::InsertedCard ias(iasCard, test::PcscService::kSecondReader);
        const int status = std::system(argv[1]);
        for (const test::InsertedCard* asked : {&p15, &ias})
            for (const std::string& line : asked->Log())
                std::puts(line.c_str());
        return status == 0 ? 0 : 1;
    } catch (const std::exception& failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 1;
    }
}
