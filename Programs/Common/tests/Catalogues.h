// The translations of a program's texts.
#pragma once

#include <map>
#include <string>

namespace test {

using Texts = std::map<std::string, std::string>; // English and translated

// Those of one context, or of all.
Texts ReadCatalogue(const std::string& file, const std::string& context = {});

// Expects that each catalogue in the folder `translations` has every text of the program in the
// folder above and of what it has in common with others, and that what is filled into a text stands
// in both languages.
void CheckCatalogues(const std::string& program);

} // namespace test
