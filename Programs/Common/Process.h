// How a program treats its memory, and how it ends when it is told to.
#pragma once

#include <string>
#include <vector>

namespace prompter {

// Neither a debugger nor a dump gets at what the user enters.
void KeepSecretsInMemory();

// Called before Qt starts: set-uid programs show windows, too, on the screen of somebody who has
// fewer rights.
void PrepareQt();

// For the signals that ask a program to end. Sockets at which it waits at these paths don't stay
// behind. Called before there is a second thread.
void EndWhenTold(std::vector<std::string> paths);

} // namespace prompter
