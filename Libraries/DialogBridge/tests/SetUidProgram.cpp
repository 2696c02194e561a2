// To be made set-uid. It starts the program that its arguments say; without any it looks for
// readers.

#include "DialogBridge/Process/ChildProgram.h"
#include "Platform/program.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"

#include <cstdio>

int main(int count, char** arguments) try {
    if (!VC::HasMoreRightsThanCaller()) {
        std::puts("no rights");
        return 0;
    }
    // What it starts then is no set-uid program for the system, and believes its environment.
    if (setuid(geteuid()) != 0)
        return 1;
    if (count == 1) {
        SCU::PCSCWrapperMicrosoft().EstablishContext();
        return 0;
    }
    VC::ChildProgram program;
    program.Start(arguments[1], {arguments + 1, arguments + count}, -1, STDOUT_FILENO);
    return program.WaitForEnd(std::chrono::seconds(20)) ? 0 : 1;
} catch (...) {
    return 1;
}
