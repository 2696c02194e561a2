// Runs a program with a card with files and an IAS card in the readers, for trying things out, then
// shows what the cards were asked.
#include "CardInformation.h"
#include "IasCard.h"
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
        const auto card = std::make_shared<test::FileCard>();
        card->AddFile("2f00", test::FromHex("61094f07a0000000630001"));
        card->SetPin(1, "1234", "12345678");

        const test::PcscService service;
        const test::InsertedCard inserted(card);
        const auto iasCard = test::IasCard::Issued();
        test::CardInformation().PutOn(*iasCard);
        const test::InsertedCard ias(iasCard, test::PcscService::kSecondReader);
        const int status = std::system(argv[1]);
        for (const test::InsertedCard* asked : {&inserted, &ias})
            for (const std::string& line : asked->Log())
                std::puts(line.c_str());
        return status == 0 ? 0 : 1;
    } catch (const std::exception& failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 1;
    }
}
