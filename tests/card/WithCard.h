// Runs a shell command for which a test card is in the machine's reader.
#pragma once

#include "CardType.h"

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

} // namespace test
