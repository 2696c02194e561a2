// The program that the library runs in, as the logs name it.
#pragma once

#include <string>

namespace VC {

// Both are empty when the system doesn't tell.
std::string ProgramPath();
std::string ProgramName(); // the path without its directories

} // namespace VC
