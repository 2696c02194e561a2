// What depends on the program that uses the card.
#pragma once

namespace TokenIAS {

// Some programs ask for the PIN of a key that wants it each time on their own account, and twice
// when they are told of it.
bool LogsInForEachKeyItself();

} // namespace TokenIAS
