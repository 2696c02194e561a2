// The kinds of test cards, as the settings of a machine name them.
#pragma once

#include <string>

namespace test {

// Writes "atr.cnf" into the directory: "Contacts" and "Contactless" for the IAS card, and
// "Kestrel".
void NameCards(const std::string& directory);

} // namespace test
