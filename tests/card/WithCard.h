// Runs a shell command for which a test card is in the machine's reader.
#pragma once

#include "CardType.h"
#include "PcscService.h"

#include <cstdio>
#include <exception>
#include <memory>
#include <string>

namespace test {

// 0 when the command succeeds. There is a PcscService. With TEST_CARD_LOG in the environment it
// also shows what the card was asked. The command moves the card with the two pipes in the
// directory:
//     echo pull >"$VC_PATH/reader"; read -r <"$VC_PATH/moved"
// and the same with "insert".
int WithCard(const std::shared_ptr<CardType>& card, const std::string& directory,
             const char* command);

// A whole program that does it. Its arguments are the directory, which gets an Installation for the
// card's users, the token module for that, and the command.
template <typename Installation, typename NewCard>
int ProgramWithCard(int argc, char** argv, NewCard newCard) try {
    if (argc != 4) {
        std::fprintf(stderr, "Usage: %s <directory for settings> <token module> <shell command>\n",
                     argv[0]);
        return 2;
    }
    const PcscService service;
    const Installation installation(argv[1], argv[2]);
    return WithCard(newCard(), argv[1], argv[3]);
} catch (const std::exception& failure) {
    std::fprintf(stderr, "%s\n", failure.what());
    return 3;
}

} // namespace test
