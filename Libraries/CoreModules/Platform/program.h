// The program that the library runs in.
#pragma once

#include <string>

namespace VC {

// How the logs name it. Both are empty when the system doesn't tell.
std::string ProgramPath();
std::string ProgramName(); // the path without its directories

// Whether somebody with fewer rights started it, as he can start set-uid programs and those with
// capabilities. Its environment is his, and not to be trusted. Stays true when the program becomes
// another user.
bool HasMoreRightsThanCaller();

} // namespace VC
