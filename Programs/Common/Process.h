// Who started a program, how it treats its memory, and how it ends when it is told to.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

namespace prompter {

// The process that started this one; still its number when it has ended.
pid_t Starter();

// Neither a debugger nor a dump gets at what the user enters.
void KeepSecretsInMemory();

// Called before Qt starts: set-uid programs show windows, too, on the screen of somebody who has
// fewer rights. Where there is no screen, Qt ends the program with one line for the user.
void PrepareQt();

// For the signals that ask a program to end. Sockets at which it waits at these paths don't stay
// behind. Called before there is a second thread.
void EndWhenTold(std::vector<std::string> paths);

} // namespace prompter
