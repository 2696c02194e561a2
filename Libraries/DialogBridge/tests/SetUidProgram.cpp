// To be made set-uid. It starts the program that its arguments say; without any it looks for
// readers. After "log" it writes into that file.

#include "DialogBridge/Process/ChildProgram.h"
#include "Platform/log_output.h"
#include "Platform/program.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"

#include <cstdio>
#include <string_view>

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
    if (std::string_view(arguments[1]) == "log")
        return VC::AppendToLog(arguments[2], "line\n") ? 0 : 1;
    VC::ChildProgram program;
    program.Start(arguments[1], {arguments + 1, arguments + count}, -1, STDOUT_FILENO);
    return program.WaitForEnd(std::chrono::seconds(20)) ? 0 : 1;
} catch (...) {
    return 1;
}
