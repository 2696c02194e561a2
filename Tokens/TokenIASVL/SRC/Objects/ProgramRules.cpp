/*
 * Looks once for firefox, thunderbird or soffice anywhere in the program's name and keeps the
 * answer for as long as the process runs.
 */
#include "TokenIASVL/SRC/Objects/ProgramRules.h"

#include "Platform/program.h"

#include <string>

namespace TokenIAS {

bool LogsInForEachKeyItself() {
    static const bool doesSo = [] {
        const std::string name = VC::ProgramName();
        for (const char* const program : {"firefox", "thunderbird", "soffice"})
            if (name.find(program) != std::string::npos)
                return true;
        return false;
    }();
    return doesSo;
}

} // namespace TokenIAS
